// The record list: what a line shows, its menu, and everything one can do with a record or send from
// the home screen.
import { isRunning, matchesJobKey, recordId, recordKey, waitsForModels } from '../backend/rows.js';
import { basename, errorText, fmtShortDate, fmtTime, mmss0, plural } from '../format.js';
import { serviceColor } from '../styles.js';
import { archiveQuery } from '../vals-history.js';

const PREVIEW_LINES = 5;
const PREVIEW_LENGTH = 400;
const SEARCH_DELAY_MS = 300;

const PHASES = {
  models: 'Подготовка', download: 'Скачивание', audio: 'Подготовка', asr: 'Расшифровка', speakers: 'Спикеры',
  compress: 'Сжатие',
};
const MODES = { transcribe: 'Перевод в текст', compress: 'Сжатие', both: 'Перевод в текст · Сжатие' };
const HEIGHTS = { 480: 480, 720: 720, 1080: 1080, '4k': 2160, 2160: 2160 };

/** What the program has recorded itself stays when its record goes, unless the user ticks this. */
const RECORDED = {
  video: {
    check: 'Удалить и ролик', hint: 'Ролик, дорожки звука и камера уйдут в Корзину.',
    done: 'Запись удалена, ролик — в Корзине',
  },
  sound: { check: 'Удалить и звук', hint: 'Записанный звук уйдёт в Корзину.', done: 'Запись удалена, звук — в Корзине' },
};
const recordedOf = (row) => (row.videoPath ? RECORDED.video : row.kind === 'call' && RECORDED.sound);

const bits = (...parts) => parts.filter(Boolean).join(' · ');
const voices = (n) => plural(n, 'голос', 'голоса', 'голосов');

/** The time of the record itself. A later edit moves it to another day, where its own day says more. */
const madeAt = ({ createdAt, updatedAt }) => (new Date(createdAt).toDateString() === new Date(updatedAt || createdAt).toDateString()
  ? fmtTime(createdAt) : fmtShortDate(createdAt));

/** What a running job does now and how far it is, in percent. */
export function jobPhase(row) {
  const compressPct = row.compressDone ? 100 : row.compressPct || 0;
  const progress = row.progress || 0;
  if (row.backendStage) {
    const phase = Object.hasOwn(PHASES, row.backendStage) ? PHASES[row.backendStage] : 'Обработка';
    return { phase, pct: row.backendStage === 'compress' ? compressPct : progress };
  }
  if (row.mode === 'compress') return { phase: 'Сжатие', pct: row.compressPct || progress };
  const lines = row.transcript?.length || 0;
  const share = lines ? (row.visibleCount || 0) / lines : 0;
  if (row.mode === 'both' && (share >= 1 || compressPct > 0)) return { phase: 'Сжатие', pct: compressPct };
  return { phase: 'Расшифровка', pct: lines ? share * 100 : progress };
}

export const history = {
  // ---- view models -------------------------------------------------------------------------

  historyRowVM(row) {
    if (row.kind === 'dictation') return this.dictationRowVM(row);
    const isCall = row.kind === 'call';
    const isRecording = isCall && row.status === 'recording';
    const isError = row.status === 'error';
    const isProcessing = isRunning(row);
    const isVideoPending = isCall && !isRecording && !isProcessing && !!row.videoPending;
    const { phase, pct } = jobPhase(row);
    const status = [
      [isRecording, () => `${this.state.callsPaused ? 'Пауза' : 'Запись'} · ${mmss0(this.state.callsElapsed)}`],
      [isError, () => (waitsForModels(row) ? 'Ждёт модели' : 'Ошибка')],
      [row.status === 'cancelling', () => 'Отмена…'],
      [row.status === 'queued', () => 'В очереди'],
      [isProcessing, () => (row.unmeasured ? row.stageLabel : `${phase} · ${Math.round(pct)}%`)],
      [isVideoPending, () => 'Собираю ролик…'],
      [row.textPending, () => (row.speakerCount ? 'Расшифрована не вся' : 'Ждёт расшифровки')],
      [row.interrupted, () => 'Оборвана'],
      [true, () => 'Готово'],
    ];
    return {
      id: row.id,
      name: row.name,
      iconCombo: !isCall && row.mode === 'both',
      iconFilm: !isCall && row.mode === 'compress',
      iconProfile: !isCall && row.mode !== 'both' && row.mode !== 'compress',
      iconCall: isCall,
      ...(isCall ? this.callMark(row) : { screenIcon: '', badge: null }),
      modeLabel: isCall ? this.callModeLabel(row) : MODES[row.mode] || MODES.transcribe,
      hasVideo: !!row.hasVideo,
      dateLabel: madeAt(row),
      sizeBits: bits(row.audioDuration, row.compressedInfo),
      statusLabel: status.find(([applies]) => applies)[1](),
      progressPct: Math.round(pct),
      isProcessing,
      isQueued: row.status === 'queued',
      isCancelling: row.status === 'cancelling',
      isNotProcessing: !isProcessing,
      isError,
      isRecording,
      isTextPending: !!row.textPending,
      isInterrupted: !!row.interrupted,
      isVideoPending,
      onClick: this.openHistoryJob(row.id),
      onIconClick: isRecording ? this.stopCallRecording
        : isProcessing ? this.cancelHistoryJob(row.id) : this.deleteHistoryJob(row.id),
      ...this.historyMenuVM(row.id),
    };
  },

  callModeLabel(row) {
    if (row.status === 'recording') return bits(this.state.callsPaused ? 'Запись на паузе' : 'Идёт запись', row.callApp);
    const [, folder] = /^нет папки «(.+)»$/.exec(row.videoError) || [];
    if (row.videoTrouble === 'waits') {
      if (row.videoError === 'диск не хранит файлы больше 4 ГБ') return 'Видео больше 4 ГБ — выберите папку записей на другом диске';
      return folder ? `Видео ждёт папку «${basename(folder)}»` : 'Видео не собралось — попробую при следующем запуске';
    }
    if (row.videoTrouble) return 'Видео не собралось — звук сохранён';
    if (row.interrupted) return `Запись прервалась — ${row.hasVideo ? 'видео и звук сохранены' : 'звук сохранён'}`;
    const video = (row.hasVideo || row.videoPending) && 'Видео';
    return row.speakerCount ? bits(video, voices(row.speakerCount)) : video || 'Запись созвона';
  },

  /** The mark of a call: the program's badge, or the screen or region a button recorded. */
  callMark(row) {
    const app = (row.callApp || '').trim();
    const known = this.state.callsKnownApps;
    const exe = row.callExe
      || known.find((program) => program.title === row.callApp)?.exe
      || known.find((program) => program.exe.toLowerCase().replace(/\.exe$/, '') === app.toLowerCase())?.exe
      || '';
    if (row.videoByButton && !exe) {
      return { screenIcon: row.videoMode === 'region' ? 'i-region' : 'i-monitor', badge: null };
    }
    return { screenIcon: '', badge: this.programBadge(exe, row.callApp, 'С') };
  },

  /** The icon of a program that is being drawn. Those not known yet are asked for once the page stands. */
  iconOf(exe) {
    this._shownPrograms.add(exe);
    return this.state.appIcons[exe] || '';
  },

  programBadge(exe, title, emptyLetter) {
    return {
      icon: this.iconOf(exe),
      exe,
      color: serviceColor(exe, title || ''),
      letter: (title || '').trim().charAt(0).toUpperCase() || emptyLetter,
    };
  },

  dictationRowVM(row) {
    const facts = bits(row.words && plural(row.words, 'слово', 'слова', 'слов'), row.wpm && `${row.wpm} сл/мин`);
    const fullText = (row.dictationText || '').trim();
    const lines = fullText.split('\n');
    const isLong = lines.length > PREVIEW_LINES || fullText.length > PREVIEW_LENGTH;
    const toggle = (e) => {
      this.stop(e);
      this.setState((state) => ({ historyOpenId: state.historyOpenId === row.id ? null : row.id }));
    };
    return {
      id: row.id,
      name: row.name,
      isDictation: true,
      iconMic: true,
      badge: this.programBadge(row.targetExe || '', row.targetApp, 'Д'),
      preview: isLong ? `${lines.slice(0, PREVIEW_LINES).join('\n').slice(0, PREVIEW_LENGTH).trimEnd()}…` : fullText,
      fullText,
      isLong,
      modeLabel: facts || 'Диктовка',
      dateLabel: fmtTime(row.createdAt),
      sizeBits: row.audioDuration || '',
      statusLabel: row.inserted ? 'Готово' : 'Не вставилось',
      isError: !row.inserted,
      isProcessing: false,
      isQueued: false,
      isCancelling: false,
      isNotProcessing: true,
      open: this.state.historyOpenId === row.id,
      onClick: toggle,
      onToggle: toggle,
      onCopy: (e) => {
        this.stop(e);
        this.copyDictation(fullText);
      },
      onIconClick: this.deleteHistoryJob(row.id),
      ...this.historyMenuVM(row.id),
    };
  },

  historyDayLabel(date) {
    const day = new Date(date);
    const today = new Date();
    const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
    if (day.toDateString() === today.toDateString()) return 'Сегодня';
    if (day.toDateString() === yesterday.toDateString()) return 'Вчера';
    const year = day.getFullYear() === today.getFullYear() ? {} : { year: 'numeric' };
    return day.toLocaleDateString('ru-RU', { day: 'numeric', month: 'long', ...year });
  },

  // ---- the "⋯" menu ------------------------------------------------------------------------

  historyMenuVM(id) {
    const kind = `historyMenu:${id}`;
    return {
      menuOpen: this.state.anchorPop?.kind === kind,
      onMenu: (e, render) => {
        this.stop(e);
        if (this.state.anchorPop?.kind !== kind) this.openHistoryMenu(id);
        this.openAnchored(kind, e, render, { minWidth: 250, alignRight: true });
      },
    };
  },

  /** Asked on every opening: the files may have moved since. */
  async openHistoryMenu(id) {
    const none = { video: null, exports: [] };
    const row = this.findJob(id);
    const key = row?.baseKey || row?.file || '';
    this.setState({ historyMenuFor: { id, key, files: key ? null : none } });
    if (!key) return;
    const files = await this.backend.historyFiles(key).catch(() => none);
    // Another record's menu may be open by now.
    this.setState(({ historyMenuFor: menu }) => (
      menu?.id === id ? { historyMenuFor: { id, key, files: files || none } } : null));
  },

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
      const key = recordKey(this.findJob(id) || { id });
      const reply = await this.backend.cancelJob(key).catch(() => '');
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

  /** The patch that takes a record's rows out of the list; a screen is never left without its record. */
  removeJobState(state, id) {
    const jobs = state.jobs.filter((row) => row.id !== id && !matchesJobKey(row, id));
    if (state.activeJobId === null || jobs.some((row) => row.id === state.activeJobId)) return { jobs };
    return { jobs, activeJobId: null, ...(state.screen === 'job' ? { screen: 'history' } : {}) };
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
        let title;
        try {
          title = await this.backend.renameHistory(row, text);
        } catch (error) {
          this.addError(`Не удалось переименовать: ${errorText(error, 180)}`);
          return;
        }
        this.updateJob(id, (now) => ({
          ...now, name: title || now.defaultName || now.name, customTitle: title || '', updatedAt: Date.now(),
        }));
        this.addToast(title ? 'Запись переименована' : 'Вернул прежнее имя');
      },
    });
  },

  deleteHistoryJob(id) {
    return (e) => {
      this.stop(e);
      const row = this.findJob(id);
      if (!row) return;
      // A failed first run left nothing on disk; its key alone could name an older record of the same file.
      if (!row.baseKey && !row.histTs && !row.historySaved) {
        this.forgetRow(row);
        return;
      }
      const recorded = recordedOf(row);
      this.askConfirm({
        title: 'Удалить запись из истории?',
        text: row.kind === 'dictation' ? 'Надиктованный текст пропадёт из истории. Там, куда он вставлен, он останется.'
          : `«${row.name}»: правки имён и текста будут потеряны, файл расшифровки в папке приложения удалится.${
            recorded ? '' : ' Исходник и сжатое видео останутся на месте.'}`,
        danger: true,
        confirmLabel: 'Удалить',
        ...(recorded && { check: recorded.check, checkHint: recorded.hint }),
        onConfirm: (withVideo) => this.deleteRecord(row, withVideo),
      });
    };
  },

  async deleteRecord(row, withVideo) {
    const now = this.findJob(row.id);
    if (now && isRunning(now)) await this.backend.cancelJob(recordKey(now));  // its run would bring the record back
    try {
      await this.backend.deleteHistory(row, withVideo);
    } catch (error) {
      this.addError(`Не удалось удалить запись: ${errorText(error, 180)}`);
      return;
    }
    this.forgetRow(row);
    this.addToast(withVideo ? recordedOf(row).done : 'Запись удалена из истории');
  },

  forgetRow(row) {
    const key = recordId(row);
    if (waitsForModels(row)) this.backend.cancelJob(recordKey(row));  // it would be tried again at the next start
    clearTimeout(this._textPersistTimers.get(key));
    this._textPersistTimers.delete(key);
    this.clearDraft(row);
    this.setState((state) => this.removeJobState(state, row.id));
  },

  /** An explicit new run may replace the text; what was typed so far is written first. */
  async releaseEdits(row) {
    await this.flushHistoryEdits(row.id).catch(() => {});
    this.updateJob(row.id, { edited: false });
  },

  /** The number of voices that was chosen before the record was there. */
  async takeNumSpeakers(id, corrected) {
    await this.stateApplied();
    const row = this.findJob(id);
    if (!row?.numSpeakers || !row.speakers?.length || row.numSpeakers === row.speakers.length) return;
    if (corrected) this.askToRebuildLines(id, `Для «${row.name}» вы выбрали другое число голосов. `);
    else await this.rebuildLines(id);
  },

  /** A failed job begins anew with all its stages, which needn't be those that are switched on now. */
  retryActiveJob() {
    const row = this.activeJob();
    const action = { compress: `compress_${this.qualityHeight(this.state.qualityMode)}`, both: 'both' }[row?.mode];
    return action ? this.backend.regenerate(row, action) : this.redoActiveJob();
  },

  async redoActiveJob() {
    const row = this.activeJob();
    if (!row) return;
    await this.releaseEdits(row);
    await this.backend.regenerate(row);
  },

  async redoActiveJobWithModel(model) {
    const row = this.activeJob();
    this.closeAnchored();
    if (!row) return;
    await this.releaseEdits(row);
    await this.backend.regenerateWithModel(row, model);
  },

  regenerateSpeakers(e) {
    this.stop(e);
    this.askToRebuildLines(this.state.activeJobId);
  },

  askToRebuildLines(id, reason = '') {
    this.askConfirm({
      title: 'Пересобрать реплики?',
      text: `${reason}Реплики соберутся заново из распознанного текста. Если вы правили текст этой записи, правки пропадут.`,
      danger: true,
      confirmLabel: 'Пересобрать',
      onConfirm: () => this.rebuildLines(id),
    });
  },

  async rebuildLines(id) {
    const row = this.findJob(id);
    if (!row) return;
    await this.releaseEdits(row);
    await this.backend.rediarize(this.findJob(id) || row);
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
      const { transcribeOn, compressOn, qualityMode } = this.state;
      this.backend.setConfig('switches.transcription', transcribeOn);
      this.backend.setCompression(compressOn, this.qualityHeight(qualityMode));
    });
  },

  qualityHeight(mode) {
    return HEIGHTS[mode] || 720;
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
    const blocked = this.state.jobs.filter((row) => row.status === 'error' && row.errorCode === 'youtube_bot');
    blocked.forEach((row) => this.backend.retryUrl(row.id));
    this.addToast(blocked.length ? 'Вы вошли в YouTube — скачиваю ещё раз' : 'Вы вошли в YouTube');
  },
};
