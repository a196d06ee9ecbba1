// Live levels of the microphone and of the computer's sound. A monitor holds the device open, and a busy
// microphone looks like a call, so it runs only while its level is on screen.
import { errorText } from '../backend/format.js';
import { HOST_OS } from '../util.js';

const HEARD_LEVEL = 0.02;
const DEVICES_GUARD_MS = 3000;
const PICKER_PAGES = ['calls', 'recording', 'dictation'];

// There the computer's sound comes through screen capture and would ask for that permission.
const HAS_SYSTEM_LEVEL = HOST_OS !== 'macos';

export const monitors = {
  async startMicMonitor() {
    if (this._micOn) return;
    this._micOn = true;
    this.setState({
      onbMicError: '', onbMicHeard: false, onbMicLevel: 0, micMonitorSince: Date.now(), micLastHeard: 0,
    });
    this.loadMicDevices();
    try {
      await this.backend.micMonitorStart();
    } catch (error) {
      this.stopMicMonitor();
      this.setState({ onbMicError: errorText(error) });
    }
  },

  stopMicMonitor() {
    if (!this._micOn) return;
    this._micOn = false;
    this.setState({ micMonitorSince: 0, onbMicLevel: 0 });
    this.backend.micMonitorStop();
  },

  async loadMicDevices() {
    try {
      const { devices, picked } = await this.backend.micDevices();
      this.setState({ onbMicDevices: devices || [], onbMicPicked: picked || '' });
    } catch {
      this.setState({ onbMicDevices: [] });
    }
  },

  /** Both levels come many times a second; they share one drawing. */
  onMicLevel(level) {
    const heard = level > HEARD_LEVEL ? { onbMicHeard: true, micLastHeard: Date.now() } : {};
    this.patchQuietly({ onbMicLevel: level, ...heard });
    this.drawSoon();
  },

  onSysLevel(level) {
    this.patchQuietly({ sysLevel: level });
    this.drawSoon();
  },

  /** The lists of the other pages only need to know the devices, not their level. */
  primeMicDevices() {
    if (this.state.onbMicDevices || Date.now() - this._micPriming < DEVICES_GUARD_MS) return;
    this._micPriming = Date.now();
    this.loadMicDevices();
  },

  async pickMic(id) {
    this.setState({ onbMicPicked: id, onbMicHeard: false });
    await this.backend.setConfig('audio.mic_device_id', id);
    if (!this._micOn) return;
    this.stopMicMonitor();
    this.startMicMonitor();
  },

  syncAudioMic() {
    const { screen, settingsPage, onboardingOpen, docHidden, callsRecording } = this.state;
    const inSettings = screen === 'settings' && !onboardingOpen && !docHidden;
    if (inSettings && PICKER_PAGES.includes(settingsPage)) this.primeMicDevices();
    const visible = inSettings && settingsPage === 'audio';
    const wanted = visible && !callsRecording;
    if (visible && !this._micListAsked && !wanted) this.loadMicDevices();
    this._micListAsked = visible;
    if (wanted === this._audioMicOn) return;
    this._audioMicOn = wanted;
    if (wanted) {
      this.startMicMonitor();
      if (HAS_SYSTEM_LEVEL) this.backend.sysMonitorStart().catch(() => {});
      return;
    }
    if (!onboardingOpen) this.stopMicMonitor();
    if (HAS_SYSTEM_LEVEL) this.backend.sysMonitorStop();
    this.setState({ sysLevel: 0 });
  },
};
