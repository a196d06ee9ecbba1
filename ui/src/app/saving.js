// Writing the edits of open records to disk, the journal that keeps typed text through a crash, and
// the answer to the back end when the window is about to close.
import { hasUnsavedEdit, recordId } from '../backend/rows.js';
import { errorText, plural } from '../format.js';
import { lastKeys } from '../late-keys.js';

const CLOSE_SAVE_TIMEOUT_MS = 30000;
const HEARTBEAT_MS = 1500;
const LAST_KEYS_TIMEOUT_MS = 10000;
const DRAFT = 'draft:';

/** The journal lives in the web view's local storage; without it the write to disk still runs. */
const journal = {
  keys() {
    try {
      return Object.keys(localStorage).filter((key) => key.startsWith(DRAFT));
    } catch {
      return [];
    }
  },
  read(key) {
    try {
      const entry = JSON.parse(localStorage.getItem(key));
      return entry && typeof entry.texts === 'object' && entry.texts ? entry : null;
    } catch {
      return null;
    }
  },
  write(key, entry) {
    try {
      localStorage.setItem(key, JSON.stringify(entry));
    } catch { /* storage is full or switched off */ }
  },
  remove(key) {
    try {
      localStorage.removeItem(key);
    } catch { /* as above */ }
  },
};

/** The row's lines with the draft's texts, or null when the draft is stale or changes nothing. */
export function draftTranscript(row, draft) {
  const lines = row.transcript || [];
  // The disk tells whole seconds. A draft outlives its own removal when the web view is ended right after that.
  const second = (time) => Math.floor((time || 0) / 1000);
  if (!draft || draft.count !== lines.length || second(row.updatedAt) >= second(draft.ts)) return null;
  let changed = false;
  const transcript = lines.map((line, i) => {
    const text = draft.texts[i];
    if (typeof text !== 'string' || text === line.text) return line;
    changed = true;
    return { ...line, text };
  });
  return changed ? transcript : null;
}

const within = (promise, ms, message) => {
  let timer;
  const bound = new Promise((_, reject) => { timer = setTimeout(() => reject(new Error(message)), ms); });
  return Promise.race([promise, bound]).finally(() => clearTimeout(timer));
};

export const saving = {
  /** Schedules a write of the record's edits. Typing (a delay is given) doesn't wait for a drawing. */
  persistJobHistory(id, delay = 0) {
    const row = this.findJob(id);
    if (!row) return;
    const key = recordId(row);
    this._historyVersions.set(key, (this._historyVersions.get(key) || 0) + 1);
    this.updateJob(id, { edited: true, saveState: 'saving' }, delay > 0);
    clearTimeout(this._textPersistTimers.get(key));
    if (delay > 0 && row.saveState !== 'saving') this.drawSoon();
    // Not by the row's id: the record may have another row when it is written.
    this._textPersistTimers.set(key, setTimeout(() => {
      this._textPersistTimers.delete(key);
      this.saveHistoryJob(key).catch(() => {});
    }, delay));
  },

  async saveHistoryJob(id) {
    const row = this.findJob(id);
    if (!row) return;
    const key = recordId(row);
    const version = this._historyVersions.get(key);
    const isCurrent = () => this._historyVersions.get(key) === version;
    const mark = (saveState) => { if (isCurrent()) this.updateJob(key, { saveState }); };
    try {
      await this.backend.updateHistoryFromJob(row.record);
    } catch (error) {
      mark('error');
      throw error;
    }
    mark('saved');
    if (!isCurrent()) return;
    this.clearDraft(row);
    this.updateJob(key, { updatedAt: Date.now() });  // as on the disk: it moves up in the history
  },

  // ---- drafts ------------------------------------------------------------------------------

  draftKey(row) {
    return DRAFT + recordId(row);
  },

  noteDraft(row, index, text) {
    const key = this.draftKey(row);
    const count = row.transcript.length;
    const entry = journal.read(key);
    // After a split the old entry counts lines differently; its texts would land in the wrong ones.
    const texts = entry?.count === count ? entry.texts : {};
    const now = Date.now();
    // What is typed into a record is younger than it, also when the clock has been set back.
    const ts = row.updatedAt > now ? row.updatedAt + 1000 : now;
    journal.write(key, { texts: { ...texts, [index]: text }, count, ts });
  },

  /** Also what was typed before the record had its name: at the next start it would take the place of newer words. */
  clearDraft(row) {
    [row.file, row.recordId].forEach((name) => journal.remove(DRAFT + name));
  },

  /** The web view's files go on holding the words of removed drafts. */
  wipeJournal() {
    if (!journal.keys().length) this.backend.quietly('forget_drafts');
  },

  restoreDrafts() {
    let restored = 0;
    for (const key of journal.keys()) {
      const record = this.findJob(key.slice(DRAFT.length))?.record;  // what a run has heard so far is another text
      // Rows of later pages keep their drafts, and so does a line that is being typed right now.
      if (!record || hasUnsavedEdit(record)) continue;
      const transcript = draftTranscript(record, journal.read(key));
      if (!transcript) {
        journal.remove(key);
        continue;
      }
      this.updateJob(record.id, { transcript });
      this.persistJobHistory(record.id);
      restored += 1;
    }
    if (restored) {
      this.addToast(`Восстановлены несохранённые правки: ${plural(restored, 'запись', 'записи', 'записей')}`);
    }
  },

  // ---- finishing writes --------------------------------------------------------------------

  /** Resolves when the edits of one record, or of all of them, are on disk. */
  async flushHistoryEdits(id) {
    await this.stateApplied();
    const rows = id === undefined ? this.state.jobs.filter((row) => row.edited) : [this.findJob(id)].filter(Boolean);
    const writes = [];
    for (const row of rows) {
      const key = recordId(row);
      clearTimeout(this._textPersistTimers.get(key));
      this._textPersistTimers.delete(key);
      if (hasUnsavedEdit(row)) writes.push(this.saveHistoryJob(row.id));
    }
    writes.push(...this.backend._historyWrites.values());
    await Promise.all(writes);
  },

  /** Remembers a settings field that is written later: after a pause, on leaving it, or at the close. */
  writeLater(name, write, delay) {
    const waiting = this._fieldWrites.get(name);
    clearTimeout(waiting?.timer);
    const timer = delay && setTimeout(() => this.writeField(name), delay);
    this._fieldWrites.set(name, { write, timer });
  },

  writeField(name) {
    const waiting = this._fieldWrites.get(name);
    if (!waiting) return undefined;
    clearTimeout(waiting.timer);
    this._fieldWrites.delete(name);
    return this.holdWindowFor(waiting.write());
  },

  /** The window doesn't close before this is done. */
  holdWindowFor(write) {
    const running = Promise.resolve(write).finally(() => this._runningWrites.delete(running));
    this._runningWrites.add(running);
    return running;
  },

  /** Resolves when the settings are written, also those whose field was left a moment ago. */
  flushFields() {
    for (const name of [...this._fieldWrites.keys()]) this.writeField(name);
    return Promise.all([...this._runningWrites, this.backend.afterWrites(() => {})]);
  },

  // ---- closing -----------------------------------------------------------------------------

  async onNativeCloseRequested(requestId, ask) {
    if (this._closingRequest !== null) return;
    if (ask === 'export' && !this._exportAsked) {
      this.askAboutExport(requestId);
      return;
    }
    this._closingRequest = requestId;
    const stopHeartbeat = this.startCloseHeartbeat(requestId);
    const cleanUp = () => {
      stopHeartbeat();
      this._closingRequest = null;
      this.setState({ closing: false });
    };
    // They are on their way for as long as the page is busy.
    await within(lastKeys(() => this.backend.invoke('ui_close_keys').catch(() => {})), LAST_KEYS_TIMEOUT_MS).catch(() => {});
    // Leaving the field commits what is being typed in it.
    document.activeElement?.blur?.();
    this.setState({ closing: true });
    try {
      const all = Promise.all([this.flushFields(), this.flushHistoryEdits(), this.videoEd.flush(), this.leaveWizard()]);
      await within(all, CLOSE_SAVE_TIMEOUT_MS, 'сохранение не завершилось за 30 секунд');
    } catch (error) {
      this.setState({ closing: false });
      this.askToCloseUnsaved(requestId, error, cleanUp);
      return;
    }
    try {
      const isClosing = await this.backend.invoke('ui_close_ready', { requestId });
      stopHeartbeat();
      if (isClosing !== false) return;
      cleanUp();
      this.askAboutExport(requestId);  // it was handed over just now
    } catch (error) {
      this.addError(errorText(error, 300));
      await this.cancelClose(requestId);
      cleanUp();
    }
  },

  startCloseHeartbeat(requestId) {
    const timer = setInterval(() => {
      this.backend.invoke('ui_close_busy', { requestId }).catch(() => {});
    }, HEARTBEAT_MS);
    return () => clearInterval(timer);
  },

  cancelClose(requestId) {
    return this.backend.invoke('ui_close_cancel', { requestId }).catch(() => {});
  },

  askAboutExport(requestId) {
    this._exportAsked = true;
    const stopHeartbeat = this.startCloseHeartbeat(requestId);
    const answered = () => {
      stopHeartbeat();
      this._exportAsked = false;
    };
    this.askConfirm({
      isAboutExport: true,
      title: 'Прервать выгрузку?',
      text: 'Ролик ещё выгружается. Если выйти сейчас, выгрузка прервётся, и её придётся начать заново.',
      danger: true,
      confirmLabel: 'Прервать',
      cancelLabel: 'Продолжить',
      onConfirm: () => {
        answered();
        this.onNativeCloseRequested(requestId);
      },
      onCancel: () => {
        answered();
        this.cancelClose(requestId);
      },
    }, { atOnce: true });
  },

  /** Whether to quit is still to be answered; only what spoke against it has gone. */
  onExportsEnded() {
    this.setState(({ confirm }) => (confirm?.isAboutExport ? {
      confirm: {
        ...confirm,
        title: 'Закрыть Korvel?',
        text: 'Выгрузка уже закончилась.',
        danger: false,
        confirmLabel: 'Закрыть',
        cancelLabel: 'Остаться',
      },
    } : null));
  },

  askToCloseUnsaved(requestId, error, cleanUp) {
    this.askConfirm({
      title: 'Правки не сохранились',
      text: `Не удалось завершить сохранение: ${errorText(error)}. Можно остаться и повторить, а можно `
        + 'закрыть — тогда несохранённые правки пропадут.',
      danger: true,
      confirmLabel: 'Закрыть без сохранения',
      onConfirm: async () => {
        let isClosing;
        try {
          isClosing = await this.backend.invoke('ui_close_ready', { requestId });
        } catch (failure) {
          this.addError(`Не удалось закрыть окно: ${errorText(failure)}`);
        }
        cleanUp();
        if (isClosing === false) this.askAboutExport(requestId);
      },
      onCancel: async () => {
        await this.cancelClose(requestId);
        cleanUp();
      },
    }, { atOnce: true });
  },
};
