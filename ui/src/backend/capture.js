// Recording the screen, calls and dictation; keys, devices and permissions they need.
import { asList } from '../common.js';
import { errorText } from '../format.js';
import { hotkeyFailureText } from '../util.js';

const NO_CAMERAS = { devices: [], picked: '' };
// What holds when the recording information doesn't say.
const REC_SWITCHES = { countdown: true, region_instant: true, open_editor: true, one_file: false };
const PERMISSION_RELOAD_MS = 1500;
const MODEL_MISSING = 'Модель распознавания не скачана — загрузите её в разделе «Расшифровка»';

export const captureMethods = {
  // ---- screen ------------------------------------------------------------------------------

  async loadRecording() {
    this.invoke('camera_devices').catch(() => null)
      .then((recCameras) => this.app.setState({ recCameras: recCameras || NO_CAMERAS }));
    return this.quietly('recording_info', {}, (reply) => ({ recInfo: reply && { ...REC_SWITCHES, ...reply } }));
  },
  recordingOpenDir() { return this.loudly('recording_open_dir'); },
  // The recording window itself reports why a recording didn't start.
  recStartScreen() { return this.quietly('rec_start_screen'); },
  captureOpen() { return this.quietly('capture_open'); },
  recShowPick() { return this.quietly('rec_show_pick'); },
  recShowRegion() { return this.quietly('rec_show_region'); },

  // ---- calls -------------------------------------------------------------------------------

  async loadCalls() {
    this.applyCallsStatus(await this.quietly('calls_status'));
  },
  applyCallsStatus(status) {
    if (!status) return;
    this.app.setState({
      callsOn: !!status.enabled,
      callsVideoRules: status.video_rules !== false,
      callsTrigger: status.trigger || 'ask',
      callsKnownApps: asList(status.known_apps),
      callsRecording: !!status.recording,
      callsPaused: !!status.paused,
      callsVideo: !!status.recording && status.mode !== 'audio',
      callsApp: status.app || '',
      callsElapsed: status.elapsed_sec || 0,
      callsDetected: !!status.detected,
      callsIndicator: status.indicator || 'float',
      callsAppAudioOnly: !!status.app_audio_only,
      callsCleanMic: status.clean_mic !== false,
      liveFilters: !!status.live_filters,
    });
  },
  setCallsEnabled(enabled) {
    return this.loudly('set_calls_enabled', { enabled }, {
      label: 'Созвоны: ',
      done: (status) => this.applyCallsStatus(status),
      failed: () => this.app.setState({ callsOn: !enabled }),
    });
  },
  setCallRule(exes, rule) {
    return this.loudly('set_call_rule', { exes, rule }, {
      done: (status) => this.applyCallsStatus(status), failed: () => this.loadCalls(),
    });
  },
  removeCallApp(exes) {
    return this.loudly('remove_call_app', { exes }, {
      done: (status) => this.applyCallsStatus(status), failed: () => this.loadCalls(),
    });
  },
  callsStart() { return this.loudly('calls_start', { appName: null }, { label: 'Запись созвона: ' }); },
  callsStop() { return this.quietly('calls_stop'); },
  async loadMicProcesses() {
    this.app.setState({ callsMicProcesses: asList(await this.quietly('calls_mic_processes')) });
  },
  async pickExe(assign) {
    const [path] = await this.pick({}, 'Выбор программы: ');
    if (!path) return;
    const id = await this.loudly('call_app_id_for_path', { path }, { label: 'Выбор программы: ' });
    if (id) assign(id);
  },

  // ---- dictation and keys ------------------------------------------------------------------

  async loadDictation() {
    this.applyDictationStatus(await this.quietly('dictation_status'));
  },
  /** Only keys named in `announce` speak up: a key taken elsewhere is no news at every switch. */
  applyDictationStatus(status, announce = ['dictate']) {
    if (!status) return;
    const failures = status.failures || {};
    this.app.setState({
      dictationOn: !!status.enabled,
      dictationLiveInsert: !!status.live_insert,
      dictationClipboard: status.clipboard !== false,
      dictationMode: status.mode || 'hybrid',
      dictationCommands: !!status.commands,
      dictationHotkey: status.hotkey || 'ctrl+shift+space',
      hotkeyBindings: status.hotkeys || {},
      ...(status.hotkey_defaults ? { hotkeyDefaults: status.hotkey_defaults } : {}),
      dictationFailures: failures,
      hotkeyRemarks: status.remarks || {},
      dictationModelReady: status.model_ready !== false,
    });
    announce.filter((action) => failures[action])
      .forEach((action) => this.app.addError(`Горячая клавиша: ${hotkeyFailureText(failures[action])}`));
  },
  setDictationEnabled(enabled) {
    return this.loudly('set_dictation_enabled', { enabled }, {
      label: 'Диктовка: ',
      done: (status) => {
        this.applyDictationStatus(status);
        if (enabled && status && status.model_ready === false) this.app.addError(MODEL_MISSING);
      },
      failed: () => this.app.setState({ dictationOn: !enabled }),
    });
  },
  /** The combinations in use never reach the window, so they are let go while a new one is caught. */
  holdHotkeys(held) { return this.quietly('hold_hotkeys', { held }); },
  setHotkey(which, combo) {
    return this.loudly('set_hotkey', { which, combo }, {
      label: 'Горячая клавиша: ',
      done: (status) => this.applyDictationStatus(status, [which]),
      failed: () => this.loadDictation(),
    });
  },
  async startChatDictation() {
    try {
      await this.invoke('dictation_start_in_app');
    } catch (error) {
      this.app.setState({ chatMicOn: false });
      this.app._chatAwaitsText = false;
      this.app.addError(errorText(error, Infinity));
    }
  },
  stopChatDictation() { return this.quietly('dictation_stop'); },

  // ---- first run, permissions, devices -----------------------------------------------------

  loadOnboarding() {
    return this.quietly('onboarding_status', {}, (onboarding) => (
      onboarding && { onboarding, onboardingOpen: !!onboarding.needed }));
  },
  skipOnboarding() {
    return this.loudly('onboarding_skip', {}, {
      done: () => this.app.setState(({ onboarding }) => ({ onboarding: { ...onboarding, needed: false } })),
    });
  },
  async restartOnboarding() {
    const reply = await this.loudly('onboarding_restart');
    if (reply !== undefined) await this.loadOnboarding();
    return reply;
  },
  finishOnboarding() { return this.loudly('onboarding_finish'); },
  loadPermissions() {
    return this.quietly('list_permissions', {}, (permissions) => ({ permissions: permissions || [] }));
  },
  async requestPermission(id) {
    await this.loudly('request_permission', { id });
    setTimeout(() => this.loadPermissions(), PERMISSION_RELOAD_MS);
  },
  restartApp() { return this.loudly('restart_app'); },
  loadHardware() { return this.quietly('hw_probe', {}, (onbHw) => ({ onbHw })); },
  micDevices() { return this.invoke('mic_devices'); },
  micMonitorStart() { return this.invoke('mic_monitor_start'); },
  micMonitorStop() { return this.quietly('mic_monitor_stop'); },
  sysMonitorStart() { return this.invoke('sys_monitor_start'); },
  sysMonitorStop() { return this.quietly('sys_monitor_stop'); },
  async openExternal(url) {
    try {
      await this.opener.openUrl(url);
    } catch {
      // The system has no browser to open it with.
    }
  },

  // ---- icons of other programs -------------------------------------------------------------

  /** Each name is asked for once; an empty answer means "none found". */
  async ensureIcons(exes) {
    const wanted = [...new Set(exes.filter(Boolean))].filter((exe) => !this._askedIcons.has(exe));
    if (!wanted.length) return;
    wanted.forEach((exe) => this._askedIcons.add(exe));
    const found = await this.quietly('app_icons', { exes: wanted });
    const none = Object.fromEntries(wanted.map((exe) => [exe, '']));
    this.app.setState(({ appIcons }) => ({ appIcons: { ...appIcons, ...none, ...found } }));
  },
};
