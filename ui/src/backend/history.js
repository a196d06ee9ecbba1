// The bridge's side of the list `jobs`: job results, pages of the history, edits on their way to disk.
import { basename, errorText, fmtBytes } from '../format.js';
import { plainText, withoutSheet } from '../md.js';
import {
  doneRow, exportFolder, exportStem, findRow, historyRows, isStored, recordId, refreshedRow, sameSource, touchedAt,
  upsertJobPatch, utterancesOf, withRecord, withoutJob,
} from './rows.js';

const HEAD_SYNC_MIN_MS = 1500;

const FILTER_NAMES = { md: 'Markdown', txt: 'Текст', srt: 'Субтитры SRT' };

/** Pages begin with what was changed last; the cursor tells that time. */
const isOlder = (cursor, time) => !cursor || cursor.createdAt < time;
const placeInPages = (row) => (row.histTs ? Math.floor(touchedAt(row) / 1000) : Infinity);

export const historyMethods = {
  // ---- jobs --------------------------------------------------------------------------------

  upsertJob(key, name, patch, source) {
    const row = this.app.findJob(key);
    const stays = this.app.keepsScreen(row?.id, row?.createdAt);
    this.app.setState((state) => upsertJobPatch(state, key, name, patch, stays ? 'queued' : source));
  },

  onDone(payload) {
    const { key } = payload;
    const before = this.app.findJob(key) || {};
    this.upsertJob(key, payload.name || basename(key), { status: 'processing' }, 'queued');
    this.app.changeRow(key, (row) => doneRow(row, payload));
    if (payload.recount) this.app.takeNumSpeakers(key, payload.corrected);
    this.app.say(`Готово: ${before.name || payload.name || basename(key)}`);
    // Only a record without a text shows by itself what has become of its video.
    const isCompressed = before.backendStage === 'compress' && payload.compressed && payload.compressed !== before.compressedPath;
    if (isCompressed && payload.utterances?.length) this.tellSmaller(key, payload);
  },

  tellSmaller(key, { compressed, compressed_bytes: now, compressed_source_bytes: before }) {
    const text = `${now < before ? 'Видео сжато' : 'Меньше не стало'}: было ${fmtBytes(before)}, стало ${fmtBytes(now)}`;
    this.app.addToast(this.fileOfNotice(key) + text, 'ok', { label: 'Показать в папке', onClick: () => this.reveal(compressed) });
  },

  /** What failed may be a new run over a record that stands so far down in the history that the list didn't have it. */
  async lookForRecord(key) {
    await this.app.stateApplied();
    const { jobs } = this.app.state;
    const row = findRow(jobs, key);
    if (!row || isStored(row)) return;
    const found = await this.quietly('history_search', { query: basename(key), before: null, kind: null });
    this.mergeRecords(found?.items, jobs, {}, false);
  },

  /** Says which file failed, unless its own screen stands open and says why. */
  async tellFailure(key, message) {
    await this.app.stateApplied();
    const row = this.app.findJob(key);
    const isShown = this.app.state.screen === 'job' && row === this.app.activeJob() && row?.aiMode !== 'video';
    const text = `${row ? `«${row.name}»: ` : ''}${errorText(message)}`;
    if (isShown) this.app.say(text);
    else this.app.addError(text);
  },

  /** The beginning of a notice that tells neither by its words nor by the open record which of many files it is about. */
  fileOfNotice(key, message = '') {
    const row = this.app.findJob(key);
    const isShown = this.app.state.screen === 'job' && row === this.app.activeJob();
    return !row || isShown || message.includes(basename(key).replace(/\.[^.]+$/, '')) ? '' : `«${row.name}»: `;
  },

  /** The row of a job that was called off: its record comes back as saved, a row without one goes. */
  dropJob(key) {
    this.app.setState((state) => this.app.jobsPatch(state, withoutJob(state.jobs, key)));
  },

  // ---- reading the history -----------------------------------------------------------------

  restoreHistory() {
    return this.loadHistoryPage(true);
  },

  async loadHistoryPage(refresh = false) {
    if (this._historyLoading) {
      this._historyWanted ||= refresh;  // what has changed since that began may be missing in it
      return;
    }
    this._historyLoading = true;
    this.app.setState({ historyLoading: true, historyLoadError: '' });
    try {
      const seen = this.app.state.jobs;
      const { historyNext } = this.app.state;
      const page = await this.invoke('history_page', { before: refresh ? null : historyNext });
      if (!refresh || historyNext === undefined) this.app.setState({ historyNext: page.nextCursor || null });
      this.tellUnreadable(page.unreadable);
      this.mergeRecords(page.items, seen, { historyTotal: page.total, historyKinds: page.kinds || [] });
      if (refresh) await this.refreshOlder(page.nextCursor, seen);
    } catch (error) {
      this.app.setState({ historyLoadError: errorText(error) });
      this.app.addError(`Не удалось загрузить историю: ${errorText(error, Infinity)}`);
    } finally {
      this._historyLoading = false;
      this.app.setState({ historyLoading: false });
    }
    if (!this._historyWanted) return;
    this._historyWanted = false;
    await this.restoreHistory();
  },

  /** After a backup was unpacked by another account, say: the list would pass for all that there is. */
  tellUnreadable(count) {
    if (!count || this._toldUnreadable) return;
    this._toldUnreadable = true;
    this.app.addError(`В истории не читаются файлы (${count}). Они на месте, но у вас нет на них прав: верните их себе `
      + 'и запустите программу снова');
  },

  // A voice recognised in other records changes them on disk, however far down the list they stand.
  async refreshOlder(next, seen) {
    const oldest = Math.min(...seen.map(placeInPages));
    for (let cursor = next; cursor && !isOlder(cursor, oldest);) {
      const page = await this.invoke('history_page', { before: cursor });
      this.mergeRecords(page.items, seen, {}, false);
      cursor = page.nextCursor;
    }
  },

  /** Unknown records join the list; known ones are brought up to date unless the user is ahead of the disk. */
  mergeRecords(records, seen, patch, addsUnknown = true) {
    const fresh = historyRows(records);
    this.app.setState((state) => {
      const jobs = state.jobs.map((row) => {
        const record = fresh.find((candidate) => sameSource(candidate, row));
        return record ? refreshedRow(row, record, seen.find((old) => old.id === row.id)) : row;
      });
      const unknown = addsUnknown ? newRows(fresh, jobs, seen) : [];
      return { ...patch, jobs: [...jobs, ...unknown] };
    });
    this.app.stateApplied().then(() => this.app.restoreDrafts());
  },

  /** Asked whenever records come or go: the list may hold only a part of them. */
  countHistory() {
    return this.quietly('history_total', {}, (total) => Number.isInteger(total) && { historyTotal: total });
  },

  /** The whole archive's records with these words, of the kind that the list shows. */
  async searchHistory(query, before = null) {
    const { historyKind: kind, jobs: seen } = this.app.state;
    const text = String(query || '').trim();
    if (!text && kind === 'all') return;
    const answered = ({ matches = 0, nextCursor: next = null }) => ({ historyFound: { query: text.toLowerCase(), kind, matches, next } });
    const number = this._searches += 1;  // an answer may come behind that of the next search
    try {
      const found = await this.invoke('history_search', { query: text, before, kind: kind === 'all' ? null : kind });
      if (number === this._searches) this.mergeRecords(found.items, seen, answered(found));
    } catch (error) {
      if (number !== this._searches) return;
      this.app.addError(`Поиск по истории: ${errorText(error)}`);
      this.app.setState(({ historyFound }) => answered({ matches: historyFound?.matches, nextCursor: before }));  // it can be asked again
    }
  },

  /** The next ones that the words of the search fit. */
  async loadMoreFound() {
    const { query, next } = this.app.state.historyFound;
    this.app.setState({ historyLoading: true });
    await this.searchHistory(query, next);
    this.app.setState({ historyLoading: false });
  },

  /** The window came back into view: records made meanwhile by calls and dictation join at the front. */
  async syncHistoryHead() {
    if (this._headSyncing || Date.now() - this._headSyncAt < HEAD_SYNC_MIN_MS) return;
    this._headSyncing = true;
    this._headSyncAt = Date.now();
    try {
      const seen = this.app.state.jobs;
      const page = await this.invoke('history_page', { before: null });
      const fresh = historyRows(page.items);
      this.app.setState((state) => headPatch(state, fresh, seen, page.total));
    } catch {
      // The next event or start repairs the list.
    } finally {
      this._headSyncing = false;
    }
  },

  // ---- writing -----------------------------------------------------------------------------

  /** One write per record at a time: an older snapshot must never land after a newer one. */
  updateHistoryFromJob(record) {
    if (!record.transcript) return Promise.resolve();
    const key = recordId(record);
    const names = this.app.writtenNames(record);
    const send = () => this.invoke('update_history', {
      key, createdAt: record.histTs || null, utterances: utterancesOf(record), names, numSpeakers: Number(record.numSpeakers) || 0,
    });
    const write = (this._historyWrites.get(key) || Promise.resolve()).catch(() => {}).then(send);
    this._historyWrites.set(key, write);
    const forget = () => { if (this._historyWrites.get(key) === write) this._historyWrites.delete(key); };
    write.then(forget, (error) => {
      forget();
      this.app.addError(`Не удалось сохранить все правки: ${errorText(error, 300)}`);
    });
    return write;
  },

  async exportTranscript(row, format) {
    const summaryOnly = format === 'summary-md';
    if (!row || (!row.transcript && !summaryOnly)) return;
    const ext = summaryOnly ? 'md' : format;
    const summary = row.ai?.summary?.text;
    try {
      const path = await this.dialog.save({
        defaultPath: `${exportFolder(row)}${exportStem(row.name)}${summaryOnly ? ' — конспект' : ''}.${ext}`,
        filters: [{ name: FILTER_NAMES[ext] || ext, extensions: [ext] }],
      });
      if (!path) return;
      const written = await this.invoke('export_transcript', {
        fmt: format, path, utterances: utterancesOf(row), names: (row.speakers || []).map((speaker) => speaker.name),
        options: {
          key: row.file, title: row.name, durationSec: row.durationSec || 0, withTimecodes: true,
          summary: summary ? (format === 'txt' ? plainText : withoutSheet)(summary).trim() : null,
        },
      });
      this.app.addToast(`Экспортировано: ${basename(typeof written === 'string' ? written : path)}`);
    } catch (error) {
      this.app.addError(`Экспорт: ${errorText(error)}`);
    }
  },
};

// A known row gives way only when it still waits for what the disk already has.
const isStale = (row, fresh) => (row.status === 'recording' && fresh.status !== 'recording')
  || (row.videoPending && !fresh.videoPending);

/** What the list lacks. `seen` is the list when the reading began: a record that has gone since then doesn't come back. */
const newRows = (fresh, jobs, seen) => fresh.filter((row) => ![...jobs, ...seen].some((job) => sameSource(job, row)));

function headPatch(state, fresh, seen, total) {
  const stale = fresh.filter((record) => state.jobs.some((row) => sameSource(row, record) && isStale(row, record)));
  const news = [...newRows(fresh, state.jobs, seen), ...stale];
  return news.length ? { ...news.reduce(withRecord, state), historyTotal: total } : null;
}
