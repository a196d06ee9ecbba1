// What the page reads when it opens: settings, statuses, the queue and the first page of the history.
import { PLANS_TAB } from '../features.js';
import { releaseNotes } from '../release-notes.js';
import { errorText, pct200 } from './format.js';
import { shortLabelFromEntry } from './rows.js';

/** A setting by its dotted path; missing and null give the default. */
export function readSetting(config, path, fallback) {
  let value = config;
  for (const part of path.split('.')) {
    value = value && typeof value === 'object' ? value[part] : undefined;
  }
  return value ?? fallback;
}

// ---- state field <- setting ----------------------------------------------------------------

const isOn = (value) => Number(value) >= 0.5;
const text = (value) => String(value);
const oneOf = (...allowed) => (value, fallback) => (allowed.includes(value) ? value : fallback);
const HEIGHT_MODES = { 480: '480', 720: '720', 1080: '1080', 2160: '4k' };

// [state field, setting, default, reading]
const FROM_CONFIG = [
  ['onbPermsRestarted', 'onboarding.perms_restarted', false, Boolean],
  ['transcribeOn', 'switches.transcription', 1, isOn],
  ['compressOn', 'switches.compression', 0, isOn],
  ['diarizeOn', 'switches.diarization', 1, isOn],
  ['savedOn', 'speakers.recognize_saved', 1, isOn],
  ['telemetry', 'telemetry.enabled', 1, isOn],
  ['device', 'model.device', 'auto', oneOf('auto', 'gpu', 'cpu')],
  ['codec', 'compression.codec', 'h265', oneOf('h264', 'h265', 'av1')],
  ['nvenc', 'compression.hardware', 1, isOn],
  ['autoInstall', 'update.auto', 1, isOn],
  ['soundsOn', 'sounds.enabled', 1, isOn],
  ['mixerMic', 'mixer.mic', 100, pct200],
  ['mixerSys', 'mixer.sys', 100, pct200],
  ['bgAnimated', 'ui.background_animation', 1, isOn],
  ['qualityMode', 'compression.height', 720, (height) => HEIGHT_MODES[height] || '720'],
  ['qualityDef', 'compression.height', 720, text],
  ['suffixTemplate', 'compression.suffix', '_compressed', text],
  ['namingTemplate', 'output.naming', '{date} · {name}', text],
  ['deleteSourceAfterSuccess', 'output.delete_source_after_success', 0, isOn],
  ['langMode', 'language', 'auto', oneOf('auto', 'ru', 'en')],
  ['autostartMinimized', 'ui.start_minimized', 1, isOn],
  ['watchAction', 'watch.action', 'transcribe', oneOf('transcribe', 'both', 'compress')],
  ['obsidianOn', 'integrations.obsidian.enabled', false, Boolean],
  ['obsidianPath', 'integrations.obsidian.folder', '', text],
  ['webhookOn', 'integrations.webhook.enabled', false, Boolean],
  ['webhookUrl', 'integrations.webhook.url', '', text],
  ['notionOn', 'integrations.notion.enabled', false, Boolean],
  ['notionKeyPresent', 'integrations.notion.token_present', false, Boolean],
  ['notionKeyError', 'integrations.notion.token_error', '', text],
  ['notionUrl', 'integrations.notion.parent_page', '', text],
  ['destFolder', 'output.kb_folder', '', text],
  ['aiOptTimestamps', 'ai.summary.timestamps', 1, isOn],
  ['aiOptSpeakers', 'ai.summary.speakers', 1, isOn],
  ['aiOptActions', 'ai.summary.actions', 0, isOn],
  ['aiOptAutostart', 'ai.summary.autostart', 0, isOn],
  ['aiOptSections', 'ai.summary.sections', 0, isOn],
  ['aiOptBullets', 'ai.summary.bullets', 0, isOn],
  ['aiOptLang', 'ai.summary.lang', 'ru', oneOf('ru', 'en', 'auto')],
];

export function stateFromConfig(config) {
  const state = Object.fromEntries(FROM_CONFIG.map(([field, path, fallback, read]) => (
    [field, read(readSetting(config, path, fallback), fallback)])));
  const toFolder = isOn(readSetting(config, 'output.kb_enabled', 0));
  state.destMode = oneOf('app', 'near', 'folder')(readSetting(config, 'output.dest'), toFolder ? 'folder' : 'app');
  // A stored key never reaches the field: it holds only what is being typed.
  state.notionSecret = '';
  return state;
}

const DAMAGED_SETTINGS = 'Файл настроек config.json повреждён — пока действуют обычные настройки. Его копия: config.json.broken';

const releaseLine = (version) => String(version || '').split('.').slice(0, 2).join('.');

export const startMethods = {
  async loadInitial({ afterReset = false } = {}) {
    let replies;
    try {
      replies = await Promise.all([
        this.invoke('get_config'),
        this.invoke('get_settings'),
        this.invoke('get_integrations'),
        this.invoke('list_models'),
        this.invoke('models_status'),
        this.invoke('app_version').catch(() => ''),
        this.invoke('list_speakers').catch(() => []),
        this.invoke('platform_info').catch(() => null),
      ]);
    } catch (error) {
      this.app.addError(`Не удалось загрузить настройки: ${errorText(error)}`);
      return;
    }
    const [config, settings, integrations, models, components, version, speakers, platform] = replies;
    this.loadQueue();
    this.loadStatuses();
    this.applyPlatform(platform);
    this.applySettings({ config, settings, integrations, models, components, version, speakers });
    if (PLANS_TAB) this.loadPlanVotes();
    this.restoreHistory();
    this.loadBench();

    const wizard = await this.loadOnboarding();
    // Any write would replace the damaged file, which the user may want to mend.
    if (settings.damaged) this.app.addError(DAMAGED_SETTINGS, { label: 'Открыть папку', onClick: () => this.openDataDir() });
    else this.showNotesOnUpgrade(config, version, !afterReset && !wizard?.needed);
    this.offerNewAsr(config, models, wizard);
    if (wizard && wizard.needed) this.prepareWizard(config);
    else this.completeComponents(components);
  },

  /** Jobs whose events were sent before the page listened. */
  async loadQueue() {
    try {
      const { pending, active, held } = await this.invoke('queue_snapshot') || {};
      (pending || []).forEach(({ key, name }) => this.upsertJob(key, name, { status: 'queued' }, 'queued'));
      if (active) this.upsertJob(active.key, active.name, { status: 'processing', stage: 'loading' }, 'queued');
      (held || []).forEach((file) => this.onHeld(file));
    } catch {
      // Their next events make the rows.
    }
  },

  loadStatuses() {
    this.loadDictation();  // with the keys of the recordings
    this.loadCalls();
    this.app.videoEd.exports.replay();
    this.loadPermissions();
    this.loadAi();
    this.resumeAi();
    this.ensureIntegrationIcons();
  },

  applyPlatform(platform) {
    if (!platform) return;
    this.app.setState((state) => ({
      platform,
      settingsPage: platform.calls === false && state.settingsPage === 'calls' ? 'general' : state.settingsPage,
    }));
  },

  applySettings({ config, settings, integrations, models, components, version, speakers }) {
    const state = stateFromConfig(config);
    if (state.notionKeyError) this.app.addError(state.notionKeyError);
    this.app.setState({
      ...state,
      ...(version ? { appVersion: version } : {}),
      clusterThreshold: settings.clarity,
      voiceThreshold: settings.match_threshold,
      numSpeakers: settings.num_speakers || 0,
      autostart: !!integrations.autostart,
      explorerMenu: !!integrations.context_menu,
      watchOn: !!integrations.watch_enabled,
      watchFolder: integrations.watch_folder || '',
      backendModels: models,
      savedSpeakers: Array.isArray(speakers) ? speakers : [],
      componentsStatus: components,
    });
  },

  prepareWizard(config) {
    const enabled = (feature) => isOn(readSetting(config, `${feature}.enabled`, 0));
    this.loadHardware();
    this.loadOllamaCatalog();
    this.app.setState({ onbFeatures: { dict: enabled('dictation'), calls: enabled('calls'), ai: enabled('ai') } });
  },

  async completeComponents({ asr, diar, ffmpeg }) {
    if (asr !== false && diar !== false && ffmpeg !== false) return;
    this.app.addInfo('Компоненты обработки не готовы — начинаю загрузку…');
    await this.retryComponents();
  },

  /** A release with notes of its own shows them once; a patch release shows none. */
  showNotesOnUpgrade(config, version, mayOpen) {
    const line = releaseLine(version);
    if (!line || String(readSetting(config, 'ui.notes_seen', '')).trim() === line) return;
    if (mayOpen) setTimeout(() => this.openNotesOf(line), 900);
    this.setConfig('ui.notes_seen', line);
  },

  openNotesOf(line) {
    const [newest] = releaseNotes(this.app.state.platform.os);
    if (releaseLine(newest.version.slice(1)) === line) {
      this.app.setState({ patchnotesOpen: true, patchnotesTab: 'news' });
    }
  },

  offerNewAsr(config, models, wizard) {
    if ((wizard && wizard.needed) || readSetting(config, 'ui.asr_v4_dismissed', false)) return;
    const active = models.find((model) => model.active);
    const offered = models.find(({ repo }) => /gigaam/i.test(repo) && /rnnt/i.test(repo));
    if (active && offered && !offered.downloaded && active.repo.includes('gigaam-v3')) {
      this.app.setState({ asrOfferRepo: offered.repo });
    }
  },

  dismissAsrOffer() {
    this.setConfig('ui.asr_v4_dismissed', true);
    this.app.setState({ asrOfferRepo: '' });
  },

  /** An update event may have been sent before the page listened. */
  async syncUpdateStatus() {
    try {
      const { stage, version, notes } = await this.invoke('get_update_status') || {};
      if (!['checking', 'downloading', 'ready'].includes(stage)) return;
      const { updateStage, updateVersion } = this.app.state;
      const isNews = stage === 'ready' && !(updateStage === 'ready' && updateVersion === version);
      this.app.setState({ updateStage: stage, updateVersion: version || '', updateNotes: notes || '' });
      if (isNews) this.announceUpdate(version);
    } catch {
      // The next event brings the state.
    }
  },

  async refreshComponentStatus() {
    await this.quietly('models_status', {}, (componentsStatus) => ({ componentsStatus }));
  },

  async refreshModels() {
    await this.quietly('list_models', {}, (backendModels) => ({ backendModels }));
  },

  modelName(repo) {
    const entry = this.app.state.backendModels.find((model) => model.repo === repo);
    return entry ? shortLabelFromEntry(entry) : String(repo).split('/').pop();
  },
};
