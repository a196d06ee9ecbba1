// What the back end reports by itself, event by event. A handler reads the payload and changes the state
// in one update, computed from the state of that moment.
import { errorText } from '../format.js';
import { chunkWords, failedRow, findRow, historyRow, liveLinePatch, textOf, withChange, waitingRun, withRecord, withSavedText } from './rows.js';
import { NO_LINE } from './system.js';

const STAGE_LABELS = {
  models: 'Готовим модели…',
  download: 'Скачиваем по ссылке…',
  audio: 'Извлекаем аудио…',
  asr: 'Распознаём речь…',
  speakers: 'Определяем спикеров…',
  compress: 'Сжимаем видео…',
};

const CANCELLING = 'Отмена запрошена';

const percent = (share) => (share || 0) * 100;

// ---- jobs ----------------------------------------------------------------------------------

const jobEvents = {
  'job:queued'({ source, ...job }) {
    this.upsertJob(job.key, job.name, { ...waitingRun(job), queuedFrom: source || null }, 'queued');
  },
  'job:start'({ key, name }) {
    this.upsertJob(key, name, { status: 'processing', stage: 'loading' });
  },
  'job:mode'({ key, mode }) {
    if (mode !== 'compress') this.beginTranscript(key);
    this.app.updateRun(key, {
      ...(['transcribe', 'both'].includes(mode) && { model: '' }),  // the one that is chosen now
      mode, progress: 0, backendStage: null, stageLabel: '',
    });
  },
  'job:stage'({ key, stage, pct, note, name }) {
    this.app.updateRun(key, {
      ...(name ? { name } : {}),
      backendStage: stage,
      stageLabel: note || (Object.hasOwn(STAGE_LABELS, stage) ? STAGE_LABELS[stage] : ''),
      progress: percent(pct),
      unmeasured: pct === null,
      ...(stage === 'compress' ? { stage: null } : {}),  // the text is on the disk already
    });
  },
  'job:words'({ key, words, pct }) {
    this.app.updateRun(key, { stage: 'streaming', text: { transcript: chunkWords(words) }, progress: percent(pct) });
  },
  'job:speakers'(payload) {
    this.app.updateRun(payload.key, { stage: 'loading', text: textOf(payload) });  // it can be corrected once it is saved
  },
  'job:saved'(payload) {
    this.app.changeRow(payload.key, (row) => withSavedText(row, payload));
    this.countHistory();
  },
  'job:done'(payload) {
    this.onDone(payload);
  },
  'job:cancel-requested'({ key }) {
    this.app.updateRun(key, { status: 'cancelling' });
    this.app.addToast(CANCELLING);
  },
  'job:cancelled'({ key }) {
    this.dropJob(key);
    this.app.setState(({ toasts }) => ({ toasts: toasts.filter(({ text }) => text !== CANCELLING) }));  // one notice for one job
    this.app.addToast('Задача отменена');
  },
  /** A link's sound is there: its file goes on in the link's place. Without a file the record was deleted meanwhile. */
  'job:gone'({ key, file }) {
    this.app.setState((state) => {
      const [gone, next] = [key, file].map((each) => findRow(state.jobs, each)?.id);
      const follow = (id) => (id === gone && next ? next : id);
      const now = { activeJobId: follow(state.activeJobId), followedJobId: follow(state.followedJobId) };
      return { ...now, ...this.app.removeJobState({ ...state, ...now }, key) };
    });
  },
  'sound:progress'({ key, pct, note }) {
    this.app.setState((state) => ({ soundsFetched: { ...state.soundsFetched, [key]: { pct: percent(pct), note } } }));
  },
  'sound:done'({ key, error }) {
    this.app.setState(({ soundsFetched: { [key]: ended, ...others } }) => ({ soundsFetched: others }));
    if (error) this.app.addError(`Звук не скачался: ${errorText(error)}`);
    this.app.player.lookForSound();
  },
  'job:error'({ key, message, code }) {
    this.app.changeRow(key, (row) => failedRow(row, message, code));
    this.lookForRecord(key);
    // What is missing was told when its download failed.
    if (code !== 'components') this.tellFailure(key, message);
  },
  'job:held'(file) {
    this.onHeld(file);
  },
  'job:log'({ key, message, warning }) {
    const about = this.fileOfNotice(key, message);
    if (warning) {
      this.app.addWarn(about + message);
      return;
    }
    // Of a copy ("Markdown: /home/…/name.md") the name says enough; the button of the record opens its folder.
    this.app.addInfo(about + errorText(String(message).replace(/^(\S+: )\/.*\//, '$1'), 140));
  },
};

// ---- history, calls and recordings ---------------------------------------------------------

const recordEvents = {
  'history:added'(record) {
    this.app.setState((state) => withRecord(state, historyRow(record)));
    this.countHistory();
  },
  'history:removed'({ key }) {
    // The user may be reading it: the screen must not stay without its record.
    this.app.setState((state) => this.app.removeJobState(state, key));
    this.countHistory();
  },
  'history:error'({ message }) {
    this.app.addError(errorText(message) || 'История не сохранилась');
  },
  'call:started'({ app, video }) {
    this.app.setState({ callsRecording: true, callsPaused: false, callsVideo: !!video, callsApp: app || '', callsElapsed: 0 });
  },
  'call:paused'({ paused, elapsed_sec: elapsed }) {
    this.app.setState({ callsPaused: !!paused, callsElapsed: elapsed || 0 });
  },
  'call:settings'(status) {
    this.applyCallsStatus(status);
  },
  'call:state'({ elapsed_sec: elapsed }) {
    this.app.setState({ callsElapsed: elapsed || 0 });
  },
  'call:detected'({ app }) {
    this.app.setState({ callsDetected: true, callsApp: app || '' });
  },
  'call:gone'() {
    this.app.setState({ callsDetected: false });
  },
  'call:stopping'() {
    this.app._stoppedAt = Date.now();
    // Its row goes on showing the length until the record is complete.
    this.app.setState({ callsRecording: false, callsPaused: false, callsVideo: false });
    // The call may be over, or go on without a recording.
    this.quietly('calls_status', {}, ({ detected }) => ({ callsDetected: !!detected }));
  },
  'call:finished'() {
    this.loadCalls(); // the next recording may have begun meanwhile
  },
  'call:line'({ side, text, at, end }) {
    const spoken = String(text || '').trim();
    if (!spoken) return;
    this.app.setState((state) => {
      const live = state.jobs.find((row) => row.kind === 'call' && row.recording);
      if (!live) return null;
      const next = withChange(live, (record) => ({ ...record, ...liveLinePatch(record, { side, text: spoken, at, end }) }));
      return { jobs: state.jobs.map((row) => (row === live ? next : row)) };
    });
  },
  'call:text_saved'({ call, video, lines }) {
    const whose = call ? 'созвона' : video ? 'записи экрана' : 'записи';
    if (video && !lines) return;  // what is saved is the video, and that tells of itself
    this.app.addToast(lines ? `Расшифровка ${whose} сохранена` : `Звук ${whose} сохранён`);
  },
  'call:error'({ message }) {
    this.app.addError(errorText(message));  // of a screen recording, too
  },
  'recording:prefs'() {
    this.loadRecording();
    if (this.app._micListShown) this.app.watchMicDevices();  // the panel may have chosen another one
  },
  'video:export'(payload) {
    this.app.videoEd.onExport(payload);
  },
  'vst:edit'(payload) {
    for (const chains of [this.app.videoEd.filters, this.app.defFilters]) chains.onPluginEvent(payload);
  },
  'video:open_editor'() {
    this.app.openEditorRequest();
  },
  'video:one_file_ready'({ path, key }) {
    if (!path) return;
    this.app.addToast('Готово: ролик записан', 'ok',
      { label: 'Открыть', onClick: () => this.historyOpen(key, 'video') },
      { label: 'Показать в папке', onClick: () => this.reveal(path) });
  },
};

// ---- preview copies ------------------------------------------------------------------------

const previewEvents = {
  'preview:progress'({ file, pct }) { this.app.player.converted.onCopyProgress({ file, pct: Math.round(percent(pct)) }); },
  'preview:ready'(copy) { this.app.player.converted.onCopyReady(copy); },
  'preview:error'(failure) { this.app.player.converted.onCopyError(failure); },
};

// ---- updates, models, storage, speed -------------------------------------------------------

/** The wizard, the home screen and a file that waits for them tell of missing components themselves. */
const showsComponents = (app) => app.state.onboardingOpen || app.state.screen === 'home'
  || (app.state.screen === 'job' && app.activeJob()?.status === 'queued');

/** The wizard and the page about speed tell of a failed measurement themselves. */
const showsBench = ({ state }) => state.onboardingOpen || (state.screen === 'settings' && state.settingsPage === 'bench');

const systemEvents = {
  'update:checking'() {
    this.app.setState({ updateStage: 'checking' });
  },
  'update:none'() {
    this.app.setState({ updateStage: 'idle' });
    this.app.addToast('У вас последняя версия');
  },
  'update:downloading'({ version, notes }) {
    this.app.setState({ updateStage: 'downloading', updateVersion: version || '', updateNotes: notes || '' });
  },
  'update:ready'({ version, notes }) {
    this.app.setState({ updateStage: 'ready', updateVersion: version || '', updateNotes: notes || '' });
    this.announceUpdate(version);
  },
  'update:error'({ message }) {
    this.app.setState(({ updateStage }) => (
      ['checking', 'downloading'].includes(updateStage) ? { updateStage: 'idle' } : null));
    this.app.addError(`Обновления: ${errorText(message, 160)}`);
    this.syncUpdateStatus();  // an earlier download may still be there
  },
  'models:line'({ gone }) {
    this.app.setState({ lineGone: gone });
  },
  /** Without a `part` of the components it is a model that the user chose. */
  'models:progress'({ part, repo, file, done, total, failed }) {
    const pct = total ? (done / total) * 100 : 0;
    const determinate = total > 0;
    const modelDownload = { modelDownloading: repo || null, modelDownloadProgress: pct };
    if (!part) {
      this.app.setState({ ...modelDownload, toolDownload: null });
      return;
    }
    // The next part begins when the one before it is in its place.
    if (part !== this._loadingPart) this.refreshComponentStatus();
    this._loadingPart = part;
    // Models have names; their files' ones say nothing to the user.
    const name = repo ? this.modelName(repo) : part === 'diar' ? 'модель голосов' : file || 'компоненты';
    this.app.setState(({ onbDlParts }) => ({
      ...modelDownload, toolDownload: { name, pct, determinate }, componentError: '',
      onbDlParts: { ...onbDlParts, [part]: failed ? { failed: true, pct: 0 } : { pct, determinate } },
    }));
  },
  'models:done'({ ok, repo, error, offline }) {
    const waited = this.app.state.componentError === NO_LINE;
    // The end of a model that the user chose is none of the components', which go on waiting.
    const waits = repo ? waited : !!offline;
    this.app.setState({
      modelDownloading: null, modelDownloadProgress: 0, lineGone: false, ...(!ok && { toolDownload: null }),
      componentError: waits ? NO_LINE : ok || repo ? '' : error || 'Неизвестная ошибка загрузки',
    });
    if (waits) this.tryComponentsLater();
    // Until it is known what has come, home would offer to download it.
    this.refreshComponentStatus().then(() => ok && this.app.setState({ toolDownload: null }));
    this.app.onbDownloadFinished(ok && repo);
    if (ok) {
      this.app.addToast(repo ? `Модель «${this.modelName(repo)}» готова` : 'Компоненты обработки готовы');
      this.resumeWaitingFiles();
    } else if (error && (repo || !((waits && waited) || showsComponents(this.app)))) {
      this.app.addError(`${repo ? 'Загрузка модели' : 'Загрузка компонентов'}: ${errorText(error)}`);
    }
  },
  'ollama:pull'({ model, pct, note, done, total }) {
    this.app.setState({ ollamaPull: { model, pct: pct || 0, note: note || '', done: done || 0, total: total || 0 } });
  },
  'ollama:pull-done'({ model, ok, error }) {
    this.app.setState({ ollamaPull: null, ollamaBusy: '' });
    if (ok) this.app.addToast(`Модель готова: ${model}`);
    else this.app.addError(errorText(error) || 'Скачать не удалось');
    this.loadOllamaCatalog();
    this.loadAi();
  },
  'storage:area'({ area }) {
    this.app.setState((state) => ({
      storage: [...(state.storage || []).filter((old) => old.id !== area.id), area], storageScanning: true,
    }));
  },
  'storage:done'({ areas, at }) {
    this._scansEnded += 1;
    this.app.setState({ storage: areas || [], storageAt: at || 0, storageScanning: false });
  },
  'bench:progress'({ label, index, total }) {
    this.app.setState({ benchRunning: true, benchNow: label, benchIndex: index + 1, benchTotal: total });
  },
  'bench:row'(row) {
    this.app.setState((state) => ({ benchRows: [...state.benchRows, row] }));
  },
  'bench:done'({ rows, cancelled }) {
    const failed = cancelled ? [] : (rows || []).filter(({ error }) => error);
    const benchError = failed.map(({ label, error }) => `Замер не вышел: ${label} — ${errorText(error)}`).join('. ');
    // What was stopped has no result of its own: the one before counts.
    this.app.setState(({ benchRows }) => ({
      benchRunning: false, benchNow: '', benchError, benchRows: cancelled ? benchRows.filter(({ error }) => !error) : benchRows,
    }));
    this.loadBench();
    this.refreshModels();  // the recommended one follows the measurement
    if (cancelled) return;
    if (!benchError) this.app.addToast('Замер закончен');
    else if (!showsBench(this.app)) this.app.addError(benchError);
  },
};

// ---- assistant, dictation, levels, window --------------------------------------------------

const level = ({ level: value }) => Number(value) || 0;

const liveEvents = {
  'ai:started'(run) {
    this.app.followAi(run);
  },
  'ai:progress'(payload) {
    if (payload.gen === this.app._aiGen) this.app.onAiProgress(payload);
  },
  'ai:delta'(payload) {
    if (payload.gen === this.app._aiGen) this.app.pushAiDelta(payload);
  },
  'ai:done'(payload) {
    if (payload.gen !== this.app._aiGen) return;
    if (payload.kind === 'edit' && payload.ok) this.app.onAiEditDone(payload);
    else this.app.finishAi(payload);
  },
  'dictation:state'({ phase, text, interim, note, for_page: forPage }) {
    // The same event reports dictation into other programs, also one that still delivers its text.
    if (forPage === false || (!this.app.state.chatMicOn && !this.app._chatAwaitsText)) return;
    if (phase !== 'done' && phase !== 'failed') {
      const draft = [text, interim].filter(Boolean).join(' ');
      if (draft) this.app.setChatDictated(draft);
      return;
    }
    this.app.setChatDictated(text || '', true);
    if (!this.app._chatAwaitsText) this.app.setState({ chatMicOn: false });
    this.app._chatAwaitsText = false;
    if (phase === 'failed' && note) this.app.addError(note);
  },
  'mic:level'(payload) {
    this.app.onMicLevel(level(payload));
  },
  'sys:level'(payload) {
    this.app.onSysLevel(level(payload));
  },
  'tray:changed'({ tray }) {
    this.app.setState(({ platform }) => ({ platform: { ...platform, tray } }));
  },
  /** A Wayland desktop, or its user, has decided about keys or about typing. */
  'access:changed'() {
    this.loadPermissions();
    this.loadDictation();
  },
  navigate(payload) {
    this.navigate(payload);
  },
  'youtube:login'(payload) {
    this.app.onYoutubeLogin(payload);
  },
};

const EVENTS = { ...jobEvents, ...recordEvents, ...previewEvents, ...systemEvents, ...liveEvents };

const EDITOR_REQUEST_DELAY_MS = 1500;

export const eventMethods = {
  subscribe() {
    this.answerEarlyClose(this.listen('ui:close-requested', ({ payload }) => {
      this.app.onNativeCloseRequested(payload.requestId, payload.ask);
    }));
    for (const name of Object.keys(EVENTS)) this.listen(name, ({ payload }) => this.hear(name, payload || {}));
    this.webview.onDragDrop(({ payload }) => this.onDragDrop(payload));
    setTimeout(() => this.app.openEditorRequest(), EDITOR_REQUEST_DELAY_MS);
    this.takeNavigation();
    document.addEventListener('visibilitychange', () => { if (!document.hidden) this.syncHistoryHead(); });
    window.addEventListener('focus', () => this.syncHistoryHead());
  },

  hear(event, payload) { EVENTS[event].call(this, payload); },

  /** A window closed before this page was ready still waits for its answer. */
  async answerEarlyClose(subscribed) {
    try {
      await subscribed;
      const requestId = await this.invoke('ui_close_pending');
      if (requestId !== null && requestId !== undefined) this.app.onNativeCloseRequested(requestId);
    } catch (error) {
      this.app.addError(`Не удалось подготовить сохранение перед выходом: ${errorText(error, Infinity)}`);
    }
  },

  takeNavigation() {
    const request = window.__KV_NAV;
    window.__KV_NAV = null;
    if (request) this.navigate(request);
  },

  async navigate({ screen, page }) {
    if (!screen) return;
    this.app.closePops();  // a list that is hidden with its screen would go on taking the keys
    await this.app.stateApplied();
    this.app.setState({ screen });
    if (screen === 'settings' && page) this.app.selectSettingsPage(page);
  },

  onDragDrop({ type, paths }) {
    const busy = this.app.state.onboardingOpen;
    const hasFiles = !!(paths && paths.length);
    // While the pointer moves the paths may be missing; text dragged inside the page never has any.
    if (type !== 'over') this._dragsFiles = type === 'enter' && hasFiles;
    if (type === 'drop') {
      this.setDragOver(false);
      if (busy) this.app.addInfo('Сначала закончите настройку — потом добавим файлы');
      else if (hasFiles) this.enqueue(paths);
    } else if (!busy) {
      this.setDragOver(type !== 'leave' && (hasFiles || this._dragsFiles));
    }
  },

  setDragOver(dragOver) {
    if (this.app.state.dragOver !== dragOver) this.app.setState({ dragOver });
  },

  /** A new text is on its way: what the user changed in the old one is written first, then it may be replaced. */
  async beginTranscript(key) {
    const row = this.app.findJob(key);
    if (!row || !row.edited) return;
    await this.app.flushHistoryEdits(row.id).catch(() => {});
    this.app.updateJob(key, { edited: false });
  },

  announceUpdate(version) {
    this.app.addToast(`Обновление v${version} скачано — нажмите «Перезапустить»`);
  },
};
