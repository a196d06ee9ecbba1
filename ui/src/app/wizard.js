// The first-run wizard: its way from step to step, the downloads and the end.
import { downloadRuns } from '../backend/system.js';
import { errorText } from '../format.js';
import { onbWants } from '../vals-wizard.js';

const OPTIONAL = { dict: 'dictation.enabled', calls: 'calls.enabled', ai: 'ai.enabled' };
const ALREADY_RUNS = 'Загрузка уже идёт';
const CLOSED_POPS = {
  onbAsrPop: false, onbCallAppsPop: false, onbMicPop: false, onbLocalPop: false, onbCloudModelPop: false,
};

export const wizard = {
  /** The step that shows the microphone's level. */
  micStep() {
    return onbWants(this.state, 'dict') ? 'dict' : 'calls';
  },

  /** The path after the first screen, as the last frame showed it. */
  onbFlowKeys() {
    return (this.vals?.onbFlow || []).map((step) => step.key);
  },

  onbGo(step) {
    const { onbStep, onbFeatures } = this.state;
    if (step === onbStep) return;
    if (onbStep === 'features') {
      // A user who touched nothing gets what the screen showed.
      for (const feature of Object.keys(OPTIONAL)) this.writeFeature(feature, !!onbFeatures[feature]);
    }
    // Who has just skipped dictation finds the microphone in the step about calls.
    this.setState({ onbStep: step, ...CLOSED_POPS }, () => (step === this.micStep() ? this.startMicMonitor() : this.stopMicMonitor()));
  },

  onbStepShift(direction) {
    const flow = this.onbFlowKeys();
    const { onbStep } = this.state;
    if (onbStep === 'features') return direction > 0 ? flow[0] : 'features';
    const at = flow.indexOf(onbStep);
    if (at < 0) return flow[0];
    if (at + direction < 0) return 'features';
    return flow[Math.min(at + direction, flow.length - 1)];
  },
  onbNext() { this.onbGo(this.onbStepShift(1)); },
  onbBack() { this.onbGo(this.onbStepShift(-1)); },

  /** "I don't need this": the feature is switched off and its step leaves the path. */
  onbSkipStep() {
    const { onbStep } = this.state;
    const next = this.onbStepShift(1);
    if (Object.hasOwn(OPTIONAL, onbStep)) {
      this.setState(({ onbFeatures }) => ({ onbFeatures: { ...onbFeatures, [onbStep]: false } }));
      this.writeFeature(onbStep, false);
    }
    this.onbGo(next);
  },

  onbToggleFeature(feature) {
    const on = !this.state.onbFeatures[feature];
    this.setState(({ onbFeatures }) => ({ onbFeatures: { ...onbFeatures, [feature]: on } }));
    this.writeFeature(feature, on);
  },

  writeFeature(feature, on) {
    if (feature === 'ai') this.enableAi(on);
    else this.backend.setConfig(OPTIONAL[feature], on);
  },

  loadHardware() { return this.backend.loadHardware(); },

  // ---- permissions -------------------------------------------------------------------------

  /** The mark is a setting, so that the wizard doesn't offer the restart again after it. */
  async onbRestart() {
    // After it the wizard goes on, so it must not end with this window.
    this.setState(({ onboarding }) => ({ onbPermsRestarted: true, onboarding: { ...onboarding, returning: false } }));
    await this.backend.setConfig('onboarding.perms_restarted', true);
    this.backend.restartApp();
  },

  onbSkipPerms(step) {
    this.setState({ onbPermsSkipped: true });
    this.onbGo(step);
  },

  // ---- downloads ---------------------------------------------------------------------------

  onbToggleAsrPop(e) { this.toggleFlagPop('onbAsrPop')(e); },
  onbToggleMicPop(e) { this.toggleFlagPop('onbMicPop')(e); },

  async onbPickModel(repo) {
    const { onbDlStarted, componentError } = this.state;
    if (onbDlStarted && !componentError) {
      this.addInfo(ALREADY_RUNS);
      return;
    }
    // Another model may be there where the first one wasn't: the downloads begin anew.
    this._onbDownloading = false;
    this.setState({ onbModel: repo, onbAsrPop: false, componentError: '', onbDlStarted: false, onbDlParts: {} });
    // Readiness is told for the active model, so the status is asked after the write.
    await this.backend.setConfig('model.asr_model', repo);
    this.backend.refreshComponentStatus();
  },

  async onbStartDownloads() {
    if (this._onbDownloading) {
      this.addInfo(ALREADY_RUNS);
      return;
    }
    this._onbDownloading = true;
    this.setState({ onbDlStarted: true, onbAsrPop: false, componentError: '' });
    try {
      await this.backend.invoke('download_models');
    } catch (error) {
      this._onbDownloading = false;
      this.setState({ componentError: downloadRuns(error) ? 'Загрузка уже идёт — дождитесь её окончания' : errorText(error) });
    }
  },

  onbDownloadFinished(arrived) {
    this._onbDownloading = false;
    if (arrived && arrived === this._onbLighter && this.state.onboardingOpen) this.onbBenchRun();
  },

  onbRetry() {
    this._onbDownloading = false;
    this.setState({ componentError: '', onbDlParts: {} });
    this.backend.retryComponents();
  },

  // ---- the end and a new beginning ---------------------------------------------------------

  async onbBenchRun() {
    this.setState({ onbBenchStarted: true, benchRunning: true });
    await this.backend.refreshModels();  // the chosen model may have come just now
    await this.stateApplied();
    this.benchStart(this.state.backendModels.filter(({ downloaded }) => downloaded).map(({ repo }) => repo));
  },

  /** The lighter model that the measurement led to; one that has to come first is measured, too. */
  onbTakeLighter(repo) {
    this.setState({ onbModel: '' });  // the active one from now on
    if (this.state.backendModels.some((entry) => entry.repo === repo && entry.downloaded)) {
      this.selectModel(repo);
      return;
    }
    this._onbLighter = repo;
    this.downloadModel(repo);
  },

  async onbFinish() {
    this.stopMicMonitor();
    if (this.state.onbStep === 'done' && onbWants(this.state, 'ai')) this.chooseShown();
    const { asr, diar, ffmpeg } = this.state.componentsStatus || {};
    // Unfinished downloads go on in the background.
    const isReady = asr && diar && ffmpeg;
    if (await (isReady ? this.backend.finishOnboarding() : this.backend.skipOnboarding()) === undefined) return false;
    this.setState({ onboardingOpen: false, onbStep: 'features' });
    this.showBugHint();
    this.afterOnboarding();
    return true;
  },

  /** The wizard wrote the switches of the features directly; their states are read again. */
  afterOnboarding() {
    const { backend } = this;
    backend.refreshComponentStatus();
    backend.loadStatuses();
  },

  async onbFinishThen(page) {
    if (await this.onbFinish()) this.goSettingsPage(page);
  },

  /** While it is open nothing listens for calls or keys. Who only looked into it again means all that to go on in the tray. */
  leaveWizard() {
    return this.state.onboardingOpen && this.state.onboarding?.returning && this.backend.skipOnboarding();
  },

  async restartOnboarding() {
    if (await this.backend.restartOnboarding() === undefined) return;
    this.setState((state) => ({
      ...CLOSED_POPS,
      onboardingOpen: true,
      onboarding: { ...state.onboarding, returning: true },
      onbStep: 'features',
      onbFeatures: { dict: !!state.dictationOn, calls: !!state.callsOn, ai: !!state.ai?.enabled },
      onbMicHeard: false, onbMicError: '', aiWhere: '', onbModel: '', onbBenchStarted: false,
      onbCallAppsTried: false, onbCallRule: '', onbDlStarted: false, onbDlParts: {}, onbPermsSkipped: false,
    }));
    this.turnToAnswering();
    this.loadHardware();
    this.backend.loadOllamaCatalog();
  },
};
