// The record list: its search, and everything one can do with a record or send from the home screen.
import { findRow, hasFailed, isRunning, isStored, recordId, waitsForModels } from '../backend/rows.js';
import { errorText } from '../format.js';
import { archiveQuery } from '../vals-history.js';
import { QUALITIES } from '../vals-home.js';
import { isUnderWay } from '../video/exports.js';

const SEARCH_DELAY_MS = 300;

/** What the program has recorded itself stays when its record goes, unless the user ticks this. */
const RECORDED = {
  video: {
    check: 'Удалить и ролик', hint: 'Ролик, дорожки звука и камера уйдут в Корзину.',
    done: 'Запись удалена, ролик — в Корзине',
  },
  sound: { check: 'Удалить и звук', hint: 'Записанный звук уйдёт в Корзину.', done: 'Запись удалена, звук — в Корзине' },
};
const recordedOf = (row) => (row.videoPath ? RECORDED.video : row.kind === 'call' && RECORDED.sound);

export const history = {
  // ---- the list ----------------------------------------------------------------------------

  toggleBatch(key) {
    return (e) => {
      this.stop(e);
      this.setState(({ openBatches }) => ({ openBatches: { ...openBatches, [key]: !openBatches[key] } }));
    };
  },

  setHistorySearch(e) {
    const historySearch = e.target.value;
    this.setState({ historySearch });
    clearTimeout(this._historySearchTimer);
    this._historySearchTimer = setTimeout(() => this.searchArchive(), SEARCH_DELAY_MS);
  },

  setHistoryKind(historyKind) {
    this.setState({ historyKind }, () => this.searchArchive());
  },

  searchArchive() {
    const query = archiveQuery(this.state);
    if (query !== null) this.backend.searchHistory(query);
  },

  findInHistory(text) {
    this.setState({ screen: 'history', historyKind: 'all' });
    this.setHistorySearch({ target: { value: text } });
  },

  copyDictation(text) {
    return this.copyText(text, 'Текст скопирован');
  },

  // ---- actions on a record -----------------------------------------------------------------

  cancelHistoryJob(id) {
    return async (e) => {
      this.stop(e);
      const key = this.findJob(id)?.file;
      const reply = key && await this.backend.cancelJob(key).catch(() => '');
      if (!reply && !this.findJob(id)) return;  // the first of two clicks has removed it
      if (!reply) {
        this.addInfo('Задача уже завершилась или не найдена');
      } else if (reply === 'queued') {
        this.backend.dropJob(key);
        this.addToast('Задача убрана из очереди');
      }
    };
  },

  cancelActiveJob(e) {
    return this.cancelHistoryJob(this.state.activeJobId)(e);
  },

  removeJobState(state, id) {
    const gone = findRow(state.jobs, id);
    return this.jobsPatch(state, state.jobs.filter((row) => row !== gone));
  },

  /** The patch for a list that is shorter now; a screen is never left without its record. */
  jobsPatch({ activeJobId, screen }, jobs) {
    if (activeJobId === null || jobs.some((row) => row.id === activeJobId)) return { jobs };
    return { jobs, activeJobId: null, ...(screen === 'job' ? { screen: 'history' } : {}) };
  },

  renameHistoryJob(id) {
    const row = this.findJob(id);
    if (!row) return;
    this.askConfirm({
      title: 'Переименовать запись',
      text: 'Имя видно в Истории и в поиске. Файлы на диске не переименуются. Оставьте поле пустым, чтобы вернуть '
        + 'прежнее имя.',
      input: { value: row.name, placeholder: row.defaultName || 'Имя записи' },
      confirmLabel: 'Переименовать',
      cancelLabel: 'Отменить',
      onConfirm: async (_, text) => {
        const title = await this.backend.renameHistory(row, text);
        if (title === undefined) return;
        this.updateJob(recordId(row), (now) => ({
          ...now, name: title || now.defaultName || now.name, customTitle: title || '', updatedAt: Date.now(),
        }));
        this.addToast(title ? 'Запись переименована' : 'Вернул прежнее имя');
        await this.stateApplied();
        this.followRow(this.findJob(recordId(row))?.name);
      },
    });
  },

  deleteHistoryJob(id) {
    return (e) => {
      this.stop(e);
      const row = this.findJob(id);
      if (!row) return;
      // A failed first run left nothing on disk; its key alone could name an older record of the same file.
      if (!isStored(row)) {
        this.forgetRow(row);
        return;
      }
      const recorded = recordedOf(row);
      const folder = this.folderAmongNamesakes(row);
      const isExported = isUnderWay(this.videoEd.exports.of(row.file));
      const staying = [!recorded && !row.link && 'Исходник и сжатое видео останутся на месте.',
        row.savedMd && 'Копия расшифровки в вашей папке останется.'].filter(Boolean);
      this.askConfirm({
        title: 'Удалить запись из истории?',
        text: row.kind === 'dictation' ? 'Надиктованный текст пропадёт из истории. Там, куда он вставлен, он останется.'
          : [`«${row.name}»${folder && ` из папки «${folder}»`}: правки имён и текста будут потеряны, файл расшифровки в папке приложения удалится.`,
            ...staying].join(' '),
        danger: true,
        confirmLabel: 'Удалить',
        ...(recorded && { check: recorded.check, checkHint: recorded.hint + (isExported ? ' Выгрузка ролика прервётся.' : '') }),
        onConfirm: (withVideo) => this.deleteRecord(row, withVideo),
      });
    };
  },

  async deleteRecord(row, withVideo, forGood = false) {
    const now = this.findJob(recordId(row));
    if (now && isRunning(now)) await this.backend.cancelJob(now.file);  // its run would bring the record back
    const deleted = await this.backend.deleteHistory(row, withVideo, forGood);
    if (deleted === null) this.offerWithoutTrash(row);
    if (deleted === null || deleted === undefined) return;
    if (withVideo) this.videoEd.exports.cancel(row.file);
    this.forgetRow(row);
    this.addToast(withVideo && !forGood ? recordedOf(row).done : 'Запись удалена из истории');
  },

  /** Some disks have no trash, and a full one has no room for it. */
  offerWithoutTrash(row) {
    this.askConfirm({
      title: 'Удалить мимо Корзины?',
      text: `Корзина не приняла файлы записи «${row.name}». Можно удалить их сразу, но вернуть их потом не получится.`,
      danger: true,
      confirmLabel: 'Удалить насовсем',
      onConfirm: () => this.deleteRecord(row, true, true),
    });
  },

  forgetRow(row) {
    const key = recordId(row);
    if (hasFailed(row)) this.backend.cancelJob(row.file);  // nothing of it is for another try
    clearTimeout(this._textPersistTimers.get(key));
    this._textPersistTimers.delete(key);
    this.clearDraft(row);
    this.wipeJournal();
    this.setState((state) => this.removeJobState(state, key));
  },

  /** Its record stays as it is. What waits for a model is called off: the button says so. */
  hideFailure(row) {
    if (waitsForModels(row)) this.backend.cancelJob(row.file);
    this.backend.dropJob(row.id);
  },

  /** An explicit new run may replace the text; what was typed so far is written first. Nothing when the record is deleted meanwhile. */
  async releaseEdits(row) {
    await this.flushHistoryEdits(row.id).catch(() => {});
    this.updateJob(row.id, { edited: false });
    await this.stateApplied();
    return this.findJob(recordId(row));
  },

  /** Another number of voices was chosen when the text was there already. */
  async takeNumSpeakers(id, corrected) {
    await this.stateApplied();
    const row = this.findJob(id);
    if (!row) return;
    if (corrected || row.edited) this.whenFree(() => this.askToRebuildLines(id, `Для «${row.name}» вы выбрали другое число голосов. `));
    else await this.rebuildLines(id);
  },

  /** A job begins anew with its own stages, which needn't be those that are switched on now. A text that is saved stays. */
  retryActiveJob() {
    const row = this.activeJob();
    if (row && waitsForModels(row)) return this.backend.enqueue([row.file], true);
    const { mode } = row?.run || row || {};
    if (mode === 'speakers') return row.edited ? this.askToRebuildLines(row.id) : this.rebuildLines(row.id);
    const action = { compress: `compress_${this.qualityHeight()}`, both: 'both' }[mode];
    return action ? this.backend.regenerate(row, action) : this.redoActiveJob();
  },

  async redoActiveJob() {
    const row = this.activeJob();
    const now = row && await this.releaseEdits(row);
    if (now) await this.backend.regenerate(now);
  },

  async redoActiveJobWithModel(model) {
    const row = this.activeJob();
    this.closeAnchored();
    const now = row && await this.releaseEdits(row);
    if (now) await this.backend.regenerateWithModel(now, model);
  },

  regenerateSpeakers(e) {
    this.stop(e);
    this.askToRebuildLines(this.state.activeJobId);
  },

  askToRebuildLines(id, reason = '') {
    const key = recordId(this.findJob(id));
    this.askConfirm({
      title: 'Пересобрать реплики?',
      text: `${reason}Реплики соберутся заново из распознанного текста. Если вы правили текст этой записи, правки пропадут.`,
      danger: true,
      confirmLabel: 'Пересобрать',
      onConfirm: () => this.rebuildLines(key),
    });
  },

  async rebuildLines(id) {
    const row = this.findJob(id);
    const now = row && await this.releaseEdits(row);
    if (now) await this.backend.rediarize(now);
  },

  showInFolder() {
    return this.backend.showInFolder(this.activeJob());
  },

  openRecordingsFolder() {
    const row = this.activeJob();
    if (row) this.backend.showInFolder({ videoPath: row.videoPath, file: row.file });
  },

  openCapture() {
    this.backend.captureOpen();
  },

  // ---- home screen -------------------------------------------------------------------------

  onLinkChange(e) {
    this.setState({ linkText: e.target.value });
  },

  pickFiles() {
    return this.backend.pickFiles();
  },

  onSend(e) {
    this.stop(e);
    return this.backend.onSend();
  },

  toggleTranscribe() { this.toggleJobPart('transcribeOn', 'compressOn'); },
  toggleCompress() { this.toggleJobPart('compressOn', 'transcribeOn'); },

  /** One of the two parts is always on: switching off the last one switches the other on. */
  toggleJobPart(part, other) {
    const flip = (state) => ({ [part]: !state[part], ...(state[part] && !state[other] ? { [other]: true } : {}) });
    this.setState(flip, () => {
      const { transcribeOn, compressOn } = this.state;
      this.backend.setConfig('switches.transcription', transcribeOn);
      this.backend.setCompression(compressOn, this.qualityHeight());
    });
  },

  /** The settings may hold a height that nobody is offered. */
  qualityHeight() {
    const { qualityDef } = this.state;
    return QUALITIES.some(([height]) => height === qualityDef) ? Number(qualityDef) : 720;
  },

  // ---- the video site's sign-in ------------------------------------------------------------

  loginYoutube() {
    this.backend.youtubeLogin();
  },

  onYoutubeLogin({ ok, error }) {
    if (!ok) {
      if (error) this.addError(`Вход в YouTube: ${errorText(error)}`);
      return;
    }
    this.setState({ youtubeIn: true });
    const blocked = this.state.jobs.filter((row) => row.run?.errorCode === 'youtube_bot');
    blocked.forEach((row) => this.backend.retryUrl(row.file));
    this.addToast(blocked.length ? 'Вы вошли в YouTube — скачиваю ещё раз' : 'Вы вошли в YouTube');
  },
};
