// Live levels of the microphone and of the computer's sound. A monitor holds the device open, and a busy
// microphone looks like a call, so it runs only while its level is on screen.
import { errorText } from '../format.js';
import { HOST_OS } from '../util.js';

const HEARD_LEVEL = 0.02;
const DEVICES_MS = 2000;

// There the computer's sound comes through screen capture and would ask for that permission.
const HAS_SYSTEM_LEVEL = HOST_OS !== 'macos';

export const monitors = {
  async startMicMonitor() {
    if (this._micOn) return;
    this._micOn = true;
    this.setState({
      onbMicError: '', onbMicHeard: false, onbMicLevel: 0, micMonitorSince: Date.now(), micLastHeard: 0,
    });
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

  /** A microphone that is plugged in appears by itself, for as long as the list is on screen. */
  async watchMicDevices(again = false) {
    clearTimeout(this._micDevicesTimer);
    const { devices = [], picked = '' } = await this.backend.micDevices().catch(() => null) || {};
    this._micDevicesTimer = setTimeout(() => this._micListShown && this.watchMicDevices(true), DEVICES_MS);
    const { onbMicDevices: known, callsRecording } = this.state;
    if (again && JSON.stringify(devices) === JSON.stringify(known)) return;
    this.setState({ onbMicDevices: devices, ...(!again && { onbMicPicked: picked }) });
    // Without a microphone there was no level to show.
    if (again && this._micListShown && !callsRecording) this.startMicMonitor();
  },

  /** Both levels come many times a second; they share one drawing. */
  onMicLevel(level) {
    if (!this._micOn) return;  // it was on its way
    const heard = level > HEARD_LEVEL ? { onbMicHeard: true, micLastHeard: Date.now() } : {};
    this.patchQuietly({ onbMicLevel: level, ...heard });
    this.drawSoon();
  },

  onSysLevel(level) {
    if (!this._audioMicOn) return;
    this.patchQuietly({ sysLevel: level });
    this.drawSoon();
  },

  async pickMic(id) {
    this.setState({ onbMicPicked: id, onbMicHeard: false });
    await this.backend.setConfig('audio.mic_device_id', id);
    if (!this._micOn) return;
    this.stopMicMonitor();
    this.startMicMonitor();
  },

  syncAudioMic() {
    const { screen, settingsPage, onboardingOpen, onbStep, isLeft, callsRecording } = this.state;
    const visible = screen === 'settings' && settingsPage === 'audio' && !onboardingOpen && !isLeft;
    const listShown = visible || (onboardingOpen && onbStep === this.micStep());
    if (listShown !== this._micListShown) {
      this._micListShown = listShown;
      if (listShown) this.watchMicDevices();
    }
    const wanted = visible && !callsRecording;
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
