// What the page reads when it opens: settings, statuses, the queue and the first page of the history.
import { asList } from '../common.js';
import { PLANS_TAB } from '../features.js';
import { errorText } from '../format.js';
import { releaseNotes } from '../release-notes.js';
import { shortLabelFromEntry } from '../speech-models.js';
import { isOn, readSetting, stateFromConfig } from './config.js';
import { isRunning, waitingRun } from './rows.js';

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
    if (!afterReset) this.app.setState({ aiPromptDraft: readSetting(config, 'ui.prompt_draft', null) });
    if (PLANS_TAB) this.loadPlanVotes();
    this.restoreHistory();
    this.loadBench();

    const wizard = await this.loadOnboarding();
    // Any write would replace the damaged file, which the user may want to mend.
    if (settings.damaged) this.app.addError(DAMAGED_SETTINGS, { label: 'Открыть папку', onClick: () => this.openDataDir() });
    else this.showNotesOnUpgrade(config, version, !afterReset && wizard?.returning);
    this.offerNewAsr(config, models, wizard);
    if (wizard && wizard.needed) this.prepareWizard(config);
    else this.completeComponents(components);
  },

  /** Jobs whose events were sent before the page listened. */
  async loadQueue() {
    try {
      const { pending, active, told, held, lacks_models: waiting } = await this.invoke('queue_snapshot') || {};
      const isNew = ({ key }) => !isRunning(this.app.findJob(key) || {});
      const events = asList(told).filter(([, payload]) => isNew(payload));
      // Who opens the window meanwhile isn't taken to them when their turn comes, but to what he has added himself by now.
      const add = (job, patch) => {
        if (isNew(job)) this.upsertJob(job.key, job.name, { ...waitingRun(job), ...patch, queuedFrom: 'resume' }, 'queued');
      };
      if (active) add(active, { status: 'processing', stage: 'loading' });  // first, as it is in the lists
      (pending || []).forEach((job) => add(job));
      for (const [event, payload] of events) {
        if (event === 'job:start') add(payload);
        this.hear(event, payload);
      }
      (held || []).forEach((file) => this.onHeld(file));
      if (waiting) this.quietly('enqueue_paths', { paths: waiting, again: true });  // the models may have come while there was no page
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
      youtubeIn: !!integrations.youtube,
      explorerMenu: !!integrations.context_menu,
      watchOn: !!integrations.watch_enabled,
      watchFolder: integrations.watch_folder || '',
      backendModels: models,
      savedSpeakers: asList(speakers),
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
    if (mayOpen) setTimeout(() => this.app.whenFree(() => this.openNotesOf(line)), 900);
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

  /** What is installed: the pages go by the list of models, too. */
  async refreshComponentStatus() {
    await Promise.all([
      this.quietly('models_status', {}, (componentsStatus) => ({ componentsStatus })),
      this.refreshModels(),
    ]);
  },

  async refreshModels() {
    await this.quietly('list_models', {}, (backendModels) => ({ backendModels }));
  },

  modelName(repo) {
    const entry = this.app.state.backendModels.find((model) => model.repo === repo);
    return entry ? shortLabelFromEntry(entry) : String(repo).split('/').pop();
  },
};
