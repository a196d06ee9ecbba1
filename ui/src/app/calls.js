// Recording of calls: on and off, and the rule of every meeting program.
import { onbRuleOf } from '../vals-wizard.js';

const MIC_PROCESSES_MS = 2000;

export const calls = {
  startCallRecording() { this.backend.callsStart(); },
  stopCallRecording(e) {
    this.stop(e);
    this.backend.callsStop();
  },

  toggleCalls() {
    const on = this.flipSwitch('callsOn', (value) => this.backend.setCallsEnabled(value));
    if (on) this.askPermissionFor('calls');
  },

  setCallRule(exes, rule) {
    this.setState(({ callsKnownApps }) => ({
      callsKnownApps: callsKnownApps.map((app) => (exes.includes(app.exe) ? { ...app, rule, on: rule !== 'off' } : app)),
    }));
    this.backend.setCallRule(exes, rule);
  },

  removeCallApp(exes) {
    const removed = this.state.callsKnownApps.filter((app) => exes.includes(app.exe));
    this.setState(({ callsKnownApps }) => ({
      callsKnownApps: callsKnownApps.filter((app) => !exes.includes(app.exe)),
    }));
    this.backend.removeCallApp(exes);
    this.addInfo(`${removed[0]?.title || exes[0]} убран из списка`, {
      label: 'Вернуть',
      onClick: () => this.restoreCallApps(removed),
    });
  },

  /** One write for each earlier rule. */
  restoreCallApps(removed) {
    this.setState(({ callsKnownApps }) => ({ callsKnownApps: [...callsKnownApps, ...removed] }));
    const byRule = new Map();
    removed.forEach(({ exe, rule }) => byRule.set(rule || 'ask', [...(byRule.get(rule || 'ask') || []), exe]));
    byRule.forEach((exes, rule) => this.setCallRule(exes, rule));
  },

  // ---- adding a program --------------------------------------------------------------------

  openCallsPicker(e) {
    this.stop(e);
    this.setState({ callsPickerOpen: true, callsPickerTab: 'mic' });
    this.watchMicProcesses();
  },
  closeCallsPicker() { this.setState({ callsPickerOpen: false }); },

  setCallsPickerTab(tab) {
    this.setState({ callsPickerTab: tab });
    if (tab === 'mic') this.watchMicProcesses();
  },

  /** A program that takes the microphone appears by itself, for as long as the list is open. */
  watchMicProcesses() {
    this.backend.loadMicProcesses();
    clearTimeout(this._micProcessesTimer);
    this._micProcessesTimer = setTimeout(() => {
      if (this.state.callsPickerOpen && this.state.callsPickerTab === 'mic') this.watchMicProcesses();
    }, MIC_PROCESSES_MS);
  },

  /**
   * Never "video": an added program may be a browser, and any tab that uses the microphone would then
   * record the screen unasked.
   */
  newAppRule() {
    return this.state.onboardingOpen && onbRuleOf(this.state) === 'audio' ? 'audio' : 'ask';
  },

  addCallsApp(exe) {
    this.closeCallsPicker();
    this.backend.setCallRule([exe], this.newAppRule());
  },

  pickCallsExe() {
    this.backend.pickExe((exe) => {
      this.addCallsApp(exe);
      this.addToast(`Добавлено: ${exe}`);
    });
  },

  // ---- the wizard's one rule for all programs ----------------------------------------------

  onbSetCallRule(rule) {
    const callsTrigger = rule === 'audio' ? 'auto' : 'ask';
    this.setState({ onbCallRule: rule, callsTrigger });
    this.backend.setConfig('calls.trigger', callsTrigger);
    const marked = this.state.callsKnownApps.filter((app) => app.on !== false).map((app) => app.exe);
    if (marked.length) this.setCallRule(marked, rule);
  },

  onbToggleCallApp(exes, on, rule) {
    this.setCallRule(exes, on ? 'off' : rule);
  },

  onbToggleCallAppsPop(e) { this.toggleFlagPop('onbCallAppsPop')(e); },
};
