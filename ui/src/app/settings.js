// Settings are written through at once: a handler changes the field the page shows and writes the key in
// the same step. There is no "Save" and no local copy to reconcile.
import { settingOf } from '../backend/config.js';
import { isRunning } from '../backend/rows.js';
import { clamp } from '../common.js';
import { errorText } from '../format.js';

const STORAGE_TTL_SEC = 300;
const HIGHLIGHT_MS = 2600;
const PERMISSION_OF = { dictation: 'accessibility', calls: 'screen' };

/** A switch that flips a state field and writes its setting. */
const configToggle = (field) => function toggle() { return this.flipSwitch(field); };

/** A service gets what is ready from now on, also what was begun while its switch was off, on purpose maybe. */
const serviceToggle = (field, name) => function toggle() {
  const isAwaited = (row) => row.status === 'recording' || (isRunning(row) && row.mode !== 'compress');
  if (!this.flipSwitch(field) || !this.state.jobs.some(isAwaited)) return;
  this.addInfo(`То, что сейчас записывается или расшифровывается, тоже уйдёт в ${name}`);
};

/** One of several values. */
const configChoice = (field) => function choose(value) {
  this.setState({ [field]: value });
  this.backend.setConfig(settingOf(field), value);
};

/** A switch of the screen recording. */
const recordingToggle = (name) => function toggle() { this.toggleRecPref(name); };

/** A text field that writes every input. */
const configField = (field) => function change(e) {
  this.setState({ [field]: e.target.value });
  this.backend.setConfig(settingOf(field), e.target.value);
};

/** Where texts are sent: half a typed address may be somebody else's, so it is written when the user leaves the field. */
const addressField = (field) => function change(e) {
  const { value } = e.target;
  this.setState({ [field]: value, webhookTestResult: '' });
  this.writeLater(field, () => this.backend.setConfig(settingOf(field), value.trim()));
};

/** A folder field: half a typed path is a folder too, so it is written when the user leaves the field. */
const folderField = (field, write) => function change(e) {
  const value = e.target.value.trim();
  this.setState({ [field]: e.target.value, badFolder: '' });
  this.writeLater(field, async () => {
    // Refused: what stands in the field is not what is stored.
    if (await write(this.backend, value) === undefined) this.setState({ badFolder: field });
  });
  if (e.type !== 'input') this.writeField(field);
};

/** A percentage slider: moving shows the number, releasing stores it. */
const thresholdInput = (field) => function input(e) { this.setState({ [field]: Number(e.target.value) }); };
const thresholdCommit = (field, key) => function commit() { this.backend.setSetting(key, this.state[field]); };

export const settings = {
  toggleAutostartMinimized: configToggle('autostartMinimized'),
  toggleBgAnimated: configToggle('bgAnimated'),
  toggleDeleteSource: configToggle('deleteSourceAfterSuccess'),
  toggleNvenc: configToggle('nvenc'),
  toggleDiarize: configToggle('diarizeOn'),
  toggleSaved: configToggle('savedOn'),
  toggleTelemetry: configToggle('telemetry'),
  toggleDictationClipboard: configToggle('dictationClipboard'),
  toggleDictationLiveInsert: configToggle('dictationLiveInsert'),
  toggleDictationCommands: configToggle('dictationCommands'),
  toggleCallsAppAudioOnly: configToggle('callsAppAudioOnly'),
  toggleLiveFilters: configToggle('liveFilters'),
  toggleCallsCleanMic: configToggle('callsCleanMic'),
  toggleObsidian: configToggle('obsidianOn'),
  toggleWebhook: serviceToggle('webhookOn', 'n8n'),
  toggleNotion: serviceToggle('notionOn', 'Notion'),

  toggleAutostart() { this.flipSwitch('autostart', (on) => this.backend.setAutostart(on)); },
  toggleExplorer() { this.flipSwitch('explorerMenu', (on) => this.backend.setContextMenu(on)); },
  toggleWatch() { this.flipSwitch('watchOn', (on) => this.backend.setWatchEnabled(on)); },

  flipSwitch(field, write = (on) => this.backend.setConfig(settingOf(field), on)) {
    const on = !this.state[field];
    this.setState({ [field]: on });
    write(on);
    return on;
  },

  toggleSounds() {
    const on = this.flipSwitch('soundsOn');
    if (on) this.backend.invoke('play_sound', { name: 'start' }).catch(() => {});
  },

  toggleAutoInstall() {
    const on = this.flipSwitch('autoInstall');
    if (on) this.checkUpdate();
  },

  toggleDictation() {
    const on = this.flipSwitch('dictationOn', (value) => this.backend.setDictationEnabled(value));
    if (on) this.askPermissionFor('dictation');
  },

  // ---- text fields and choices -------------------------------------------------------------

  setLanguage: configChoice('langMode'),
  setDevice: configChoice('device'),
  setCodec: configChoice('codec'),
  setWatchAction: configChoice('watchAction'),
  setDictationMode: configChoice('dictationMode'),
  setCallsIndicator: configChoice('callsIndicator'),
  setAiLang: configChoice('aiOptLang'),

  onNamingChange: configField('namingTemplate'),
  onSuffixChange: configField('suffixTemplate'),
  onNotionUrlChange: addressField('notionUrl'),
  onWebhookUrlChange: addressField('webhookUrl'),

  onDestFolderChange: folderField('destFolder', (backend, folder) => backend.setConfig('output.kb_folder', folder)),
  onObsidianPathChange: folderField('obsidianPath',
    (backend, folder) => backend.setConfig('integrations.obsidian.folder', folder)),
  onWatchFolderChange: folderField('watchFolder',
    (backend, folder) => (backend.app.state.watchOn ? backend.setWatchFolder(folder) : null)),

  /** Leaving any field (or Enter in it) writes what waited for that. */
  onFieldLeft() {
    for (const [name, { timer }] of [...this._fieldWrites]) if (!timer) this.writeField(name);
  },

  onClusterThresholdChange: thresholdInput('clusterThreshold'),
  commitClusterThreshold: thresholdCommit('clusterThreshold', 'clarity'),
  onVoiceThresholdChange: thresholdInput('voiceThreshold'),
  commitVoiceThreshold: thresholdCommit('voiceThreshold', 'match_threshold'),

  mixerInput(channel) {
    return (e) => this.setState({ [channel === 'mic' ? 'mixerMic' : 'mixerSys']: Number(e.target.value) || 0 });
  },

  mixerCommit(channel) {
    return (e) => {
      const level = clamp(Math.round(Number(e.target.value) || 0), 0, 200);
      this.setState({ [channel === 'mic' ? 'mixerMic' : 'mixerSys']: level });
      this.backend.setConfig(`mixer.${channel}`, level);
    };
  },

  // ---- the extra copy of a transcript ------------------------------------------------------

  setDest(mode) {
    this.setState({ destMode: mode });
    this.backend.setConfig('output.dest', mode);
    this.backend.setConfig('output.kb_enabled', mode === 'folder');
  },
  selectDestApp() { this.setDest('app'); },
  selectDestNear() { this.setDest('near'); },

  /** Never a "folder" mode without a folder: a cancelled dialog leaves the mode as it was. */
  selectDestFolder() {
    if (this.state.destFolder) {
      this.setDest('folder');
      return;
    }
    this.backend.pickFolder((destFolder) => {
      this.setState({ destFolder });
      this.backend.setConfig('output.kb_folder', destFolder);
      this.setDest('folder');
    });
  },

  // ---- Notion key --------------------------------------------------------------------------

  onNotionSecretChange(e) {
    this.setState({ notionSecret: e.target.value });
  },

  forgetNotionKey() {
    this.askConfirm({
      title: 'Удалить ключ?',
      text: 'Сохранённый ключ будет стёрт с этого компьютера, а отправка в Notion выключится.',
      danger: true,
      confirmLabel: 'Удалить',
      onConfirm: () => this.saveNotionKey(''),
    });
  },

  async saveNotionKey(key) {
    if (this.state.notionSaving) return;
    this.setState({ notionSaving: true });
    try {
      const present = await this.backend.invoke('set_notion_key', { key });
      this.setState({ notionKeyPresent: !!present, notionSecret: '', notionKeyError: '' });
      if (!present && this.state.notionOn) this.flipSwitch('notionOn');
      this.addToast(present ? 'Ключ Notion сохранён' : 'Ключ Notion удалён');
    } catch (error) {
      this.addError(`${key ? 'Ключ Notion не сохранён' : 'Notion'}: ${errorText(error, Infinity)}`);
    }
    this.setState({ notionSaving: false });
  },

  // ---- the whole document ------------------------------------------------------------------

  resetSettings() {
    this.askConfirm({
      title: 'Сбросить все настройки?',
      text: 'Вернутся значения по умолчанию: модели, папки, шаблоны имён, горячие клавиши, диктовка, созвоны и запись '
        + 'экрана. Интеграции и ИИ-сервисы отключатся, их адреса и ключи сотрутся. Записи, голоса и промпты останутся.',
      danger: true,
      confirmLabel: 'Сбросить',
      onConfirm: () => this.backend.resetConfig(),
    });
  },

  downloadModel(repo) { return this.backend.downloadModel(repo); },
  selectModel(repo) { return this.backend.selectModel(repo); },
  deleteModel(repo) { return this.backend.deleteModel(repo); },

  async activateModel(repo) {
    await this.backend.setConfig('model.asr_model', repo);
    await this.backend.refreshModels();
    await this.stateApplied();
    if (this.state.backendModels.some((model) => model.repo === repo && model.active)) this.addToast('Модель активна');
  },

  goToAutostart() {
    clearTimeout(this._highlightTimer);
    this.setState({ screen: 'settings', settingsPage: 'general', highlight: 'autostart' });
    this._highlightTimer = setTimeout(() => this.setState({ highlight: '' }), HIGHLIGHT_MS);
  },

  // ---- screen recording --------------------------------------------------------------------

  /** How many hours fit on the disk depends on what was written, so the information is read again. */
  async setRecConfig(key, value) {
    await this.backend.setConfig(key, value);
    await this.backend.loadRecording();
  },

  setRecQuality(quality) {
    this.setState(({ recInfo }) => ({ recInfo: { ...recInfo, quality } }));
    return this.setRecConfig('recording.quality', quality);
  },

  toggleRecPref(name) {
    const on = !this.state.recInfo[name];
    this.setState(({ recInfo }) => ({ recInfo: { ...recInfo, [name]: on } }));
    return this.setRecConfig(`recording.${name}`, on);
  },
  toggleRecCountdown: recordingToggle('countdown'),
  toggleRecRegionInstant: recordingToggle('region_instant'),
  toggleRecOpenEditor: recordingToggle('open_editor'),
  toggleRecOneFile: recordingToggle('one_file'),

  pickRecDir() { this.backend.pickFolder((folder) => this.setRecConfig('recording.dir', folder)); },
  resetRecDir() { return this.setRecConfig('recording.dir', ''); },
  pickExportDir() {
    this.backend.pickFolder((folder) => {
      this.videoEd.clearExportFail();
      return this.setExportDir(folder);
    });
  },
  resetExportDir() { return this.setExportDir(''); },
  /** Also for the next question where to save, which else begins in the last file's folder. */
  async setExportDir(folder) {
    await this.backend.setConfig('video.last_export_dir', '');
    await this.setRecConfig('video.export_dir', folder);
  },
  openRecDir() { this.backend.recordingOpenDir(); },
  startScreenRec() { this.backend.recStartScreen(); },
  startWindowRec() { this.backend.recShowPick(); },
  startRegionRec() { this.backend.recShowRegion(); },

  // ---- updates -----------------------------------------------------------------------------

  checkUpdate() {
    const { updateStage } = this.state;
    if (updateStage === 'ready') this.applyUpdateRestart();
    else if (updateStage !== 'checking' && updateStage !== 'downloading') this.backend.checkUpdate();
  },

  async applyUpdateRestart() {
    const install = () => {
      this.addInfo('Перезапускаемся для установки…');
      this.backend.applyUpdate();
    };
    const reason = await this.backend.updateBusyReason();
    if (!reason) {
      install();
      return;
    }
    this.askConfirm({
      title: 'Точно перезапустить?',
      text: `${reason} Обновление можно установить позже — оно уже скачано и никуда не денется.`,
      danger: true,
      confirmLabel: 'Всё равно перезапустить',
      onConfirm: install,
    });
  },

  // ---- permissions -------------------------------------------------------------------------

  /** Asked when the user switches a feature on, not earlier. Linux desktops ask by themselves. */
  askPermissionFor(feature) {
    if (this.state.platform.os === 'linux') return;
    const permission = this.state.permissions.find(({ id }) => id === PERMISSION_OF[feature]);
    if (permission?.granted === false) this.openPermissions(feature);
  },
  openPermissions(feature) { this.setState({ permissionsFor: feature }); },

  closePermissions() {
    this.setState({ permissionsFor: null });
    this.backend.loadPermissions();
  },

  requestPermission(id) {
    this.setState(({ permissionsAsked }) => ({ permissionsAsked: { ...permissionsAsked, [id]: true } }));
    this.backend.requestPermission(id);
  },

  // ---- storage and benchmark ---------------------------------------------------------------

  async openStorage() {
    const reply = await this.backend.loadStorage();
    if (!reply || reply.scanning) return;
    if (!reply.at || Date.now() / 1000 - reply.at > STORAGE_TTL_SEC) this.backend.storageScan();
  },

  rescanStorage() { this.backend.storageScan(); },
  openStorageArea(id) { this.backend.storageOpen(id); },

  clearStorage(id, label) {
    this.askConfirm({
      title: `Очистить: ${label || id}?`,
      text: id === 'bugreports' ? 'Ваши отчёты о проблемах будут стёрты с диска вместе со скриншотами. Вернуть их не получится.'
        : 'Файлы будут стёрты с диска. Приложение создаст их заново, когда понадобится.',
      danger: true,
      confirmLabel: 'Очистить',
      onConfirm: () => this.backend.storageClear(id),
    });
  },

  toggleStorageArea(id) {
    const { storageOff } = this.state;
    const next = storageOff.includes(id) ? storageOff.filter((area) => area !== id) : [...storageOff, id];
    this.setState({ storageOff: next });
    this.backend.setConfig('storage.off', next);
  },

  benchStart(repos) {
    this.backend.benchRun(repos);
  },
  benchCancel() { this.backend.benchCancel(); },
};
