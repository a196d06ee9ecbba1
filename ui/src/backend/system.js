// Settings, integrations, models, storage, speed, updates and feedback.
import { asList } from '../common.js';
import { errorText, fmtBytes } from '../format.js';
import { choiceFromConfig } from './config.js';

export const NO_LINE = 'нет интернета — жду связи';

/** Whether a download waits for the internet, be it half-way or before its first byte. */
export const waitsForLine = ({ componentError, lineGone }) => (componentError ? componentError === NO_LINE : lineGone);

/** The download that was asked for runs already, begun by a watched folder, say. */
export const downloadRuns = (error) => errorText(error, Infinity).includes('другая модель уже скачивается');

const SCAN_RUNS = 'уже идёт';
const LINE_PAUSE_MS = 15_000;
const SCREENSHOTS = ['png', 'jpg', 'jpeg', 'webp', 'bmp'];

export const systemMethods = {
  // ---- settings ----------------------------------------------------------------------------

  /** Resolves after the write, so that a command reading the key can follow it. */
  setConfig(key, value) {
    this._configWrite = this.loudly('set_config_value', { key, value }, { failed: () => this.showStored(key) });
    return this._configWrite;
  },
  /** On a full disk, say, a switch or choice goes back: it would promise what isn't done, that nothing is sent even. */
  showStored(key) {
    if (/^ai\.(?!summary\.)/.test(key)) return this.loadAi();
    if (key === 'model.asr_model') return this.refreshModels();
    if (key === 'audio.mic_device_id') return this.app.watchMicDevices();
    return this.quietly('get_config', {}, (config) => choiceFromConfig(config, key));
  },
  /** Writes keep their order, but a command of another area may overtake them: one that reads settings waits here. */
  async afterWrites(command) {
    await this._configWrite;
    return command();
  },
  setSetting(key, value) { return this.loudly('set_setting', { key, value }); },
  setAutostart(enabled) {
    return this.loudly('set_autostart', { enabled }, {
      label: 'Автозапуск: ', failed: () => this.app.setState({ autostart: !enabled }),
    });
  },
  setContextMenu(enabled) {
    return this.loudly('set_context_menu', { enabled }, {
      label: 'Меню Проводника: ', failed: () => this.app.setState({ explorerMenu: !enabled }),
    });
  },
  loadWatchProblem() { return this.quietly('watch_problem', {}, (watchProblem) => ({ watchProblem })); },
  setWatchFolder(folder) { return this.loudly('set_watch_folder', { folder }, { done: () => this.loadWatchProblem() }); },
  setWatchEnabled(enabled) {
    // That no folder is chosen yet is no failure: the field that asks for it has just appeared.
    if (enabled && !this.app.state.watchFolder) return this.quietly('set_watch_enabled', { enabled });
    return this.loudly('set_watch_enabled', { enabled }, {
      done: () => this.loadWatchProblem(), failed: () => this.app.setState({ watchOn: !enabled }),
    });
  },
  setCompression(on, height) {
    return this.loudly('set_compression', { value: on, height: height || null }, {
      failed: () => this.showStored('switches.compression'),
    });
  },
  resetConfig() {
    const reload = () => this.loadInitial({ afterReset: true });
    return this.loudly('reset_config', {}, {
      done: () => {
        this.app.addToast('Настройки сброшены');
        reload();
      },
      failed: reload,  // some of them may be reset
    });
  },

  // ---- integrations ------------------------------------------------------------------------

  webhookTest(url) {
    const finish = (webhookTestResult) => this.app.setState({ webhookTesting: false, webhookTestResult });
    this.app.setState({ webhookTesting: true, webhookTestResult: '' });
    return this.loudly('webhook_test', { url }, {
      done: (reply) => finish(String(reply ?? '')), failed: () => finish(''),
    });
  },
  notionTest() {
    const { notionSecret, notionUrl } = this.app.state;
    if (notionSecret.trim()) {
      this.app.addError('Сначала сохраните новый ключ Notion.');
      return undefined;
    }
    return this.loudly('notion_test', { parentPage: notionUrl }, {
      label: 'Notion: ', done: (title) => this.app.addToast(`Notion: доступ к «${title}»`),
    });
  },

  // ---- models ------------------------------------------------------------------------------

  async retryComponents() {
    this.app.setState({ componentError: '' });
    try {
      await this.invoke('download_models');
    } catch (error) {
      if (!downloadRuns(error)) this.app.setState({ componentError: errorText(error) });
    }
  },
  /** The download goes on by itself when the internet is back, unless the user has done something about it. */
  tryComponentsLater() {
    clearTimeout(this._componentsTimer);
    this._componentsTimer = setTimeout(() => {
      if (this.app.state.componentError === NO_LINE) this.quietly('download_models');
    }, LINE_PAUSE_MS);
  },
  downloadModel(repo) {
    const { modelDownloading, toolDownload } = this.app.state;
    if (modelDownloading || toolDownload) {
      this.app.addInfo('Дождитесь окончания текущей загрузки модели');
      return undefined;
    }
    this.app.setState({ modelDownloading: repo, modelDownloadProgress: 0 });
    return this.loudly('download_model', { repo }, { failed: () => this.app.setState({ modelDownloading: null }) });
  },
  selectModel(repo) {
    this.app.setState((state) => ({
      backendModels: state.backendModels.map((entry) => ({ ...entry, active: entry.repo === repo })),
    }));
    return this.setConfig('model.asr_model', repo);
  },
  deleteModel(repo) {
    return this.loudly('delete_model', { repo }, {
      done: () => {
        this.app.addToast('Модель удалена');
        this.refreshModels();
      },
    });
  },

  // ---- storage and speed -------------------------------------------------------------------

  loadStorage() {
    const scansBefore = this._scansEnded;
    return this.quietly('storage_quick', {}, (reply) => ({
      storageOff: asList(reply.off), storageKnown: asList(reply.known),
      // A scan that ended meanwhile knows better than this answer.
      ...(this._scansEnded === scansBefore && { storage: asList(reply.areas), storageAt: reply.at || 0, storageScanning: !!reply.scanning }),
    }));
  },
  async storageScan() {
    this.app.setState({ storageScanning: true });
    try {
      await this.invoke('storage_scan');
    } catch (error) {
      const text = errorText(error, Infinity);
      if (text.includes(SCAN_RUNS)) return;
      this.app.setState({ storageScanning: false });
      this.app.addError(errorText(error));
    }
  },
  storageOpen(id) { return this.loudly('storage_open', { id }); },
  async storageClear(id) {
    this.app.setState({ storageBusy: id });
    const freed = await this.loudly('storage_clear', { id });
    this.app.setState({ storageBusy: '' });
    if (freed === undefined) return;
    this.app.addToast(freed ? `Освободилось ${fmtBytes(freed)}` : 'Чистить было нечего');
    await this.storageScan();
  },

  loadBench() { return this.quietly('bench_status', {}, (bench) => ({ bench })); },
  async benchRun(repos) {
    this.app.setState({ benchRows: [], benchRunning: true, benchNow: '', benchError: '' });
    try {
      await this.invoke('bench_run', { repos });
    } catch (error) {
      this.app.setState({ benchRunning: false, benchError: errorText(error) });
    }
  },
  benchCancel() { return this.quietly('bench_cancel'); },

  // ---- updates, bug reports, votes ---------------------------------------------------------

  checkUpdate() {
    return this.loudly('check_update_now', {}, { failed: () => this.app.setState({ updateStage: 'idle' }) });
  },
  async updateBusyReason() { return await this.quietly('update_busy_reason') || ''; },
  applyUpdate() { return this.loudly('apply_update', {}, { label: 'Обновление: ' }); },

  pickBugScreens() {
    return this.pick({ multiple: true, filters: [{ name: 'Изображения', extensions: SCREENSHOTS }] }, 'Выбор скриншотов: ');
  },
  async bugScreenSrc(path) {
    try {
      return this.fileSrc(await this.invoke('bug_screen_preview', { path }) || path);
    } catch {
      return '';
    }
  },
  sendBug(text, includeLogs, screenshots) {
    return this.invoke('send_bug_report', { text, includeLogs, screenshots });
  },

  async loadPlanVotes() {
    this.quietly('fetch_my_plan_votes', {}, (keys) => (
      { planVoted: Object.fromEntries(asList(keys).map((key) => [key, true])) }));
    await this.quietly('fetch_plan_votes', {}, (rows) => (
      { planVotes: Object.fromEntries(rows.map(({ plan_key: key, votes }) => [key, votes])) }));
  },
  async setPlanVote(key, voted) {
    await this.loudly('set_plan_vote', { planKey: key, voted }, { label: 'Голос не сохранился: ', length: 140 });
    await this.loadPlanVotes();
  },
};
