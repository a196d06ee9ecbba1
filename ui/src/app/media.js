// What the record screen does with the player: keeping it with the open record, moving by the text, and its windows.
import { isRunning } from '../backend/rows.js';
import { clamp, followDistance, wait } from '../common.js';
import { lineAt, lineSecond } from './reading.js';

const PLAYER = { w: 364, h: 205, minW: 280, maxW: 1200, minH: 180, maxH: 900 };
const METADATA_WAIT_MS = 1500;

const pipSupported = () => !!document.pictureInPictureEnabled;

/** Where the "previous" and "next" keys lead from a second of the text, or undefined. */
export function lineTarget(lines, now, direction) {
  const times = lines.map(lineSecond);
  if (direction > 0) return times.find((time) => time > now + 0.5);
  const current = times[lineAt(lines, now + 0.05)];
  if (current !== undefined && now - current > 3) return current;
  const before = (current ?? now) - 0.05;
  return times.findLast((time) => time < before);
}

export const media = {
  watchPlayer() {
    this.player.subscribe(() => this.centreSpokenLine(this.activeJob()));
    this.player.element.addEventListener('enterpictureinpicture', this.onVideoPip);
    this.player.element.addEventListener('leavepictureinpicture', this.onVideoPip);
  },

  /** After every drawing. */
  syncPlayer() {
    const row = this.activeJob();
    // Who has left a record can take out its disk.
    this.player.open(this.playerIsShown() ? row : null);
    // Sound ends with the last control that could stop it.
    const inControl = this.playerHasControl(row);
    if (this._playerInControl && !inControl) this.player.pause();
    this._playerInControl = inControl;
    this.loadOwnVideo(row);
  },

  playerFloats() { return this.player.state.floating || !!document.pictureInPictureElement; },
  playerIsShown() { return this.state.screen === 'job' || this.playerFloats(); },

  playerHasControl(row) {
    return this.playerFloats() || (this.state.screen === 'job' && !!row && !isRunning(row) && row.status !== 'error');
  },

  /** A record with its picture on the screen shows the first frame at once instead of a black box. */
  loadOwnVideo(row) {
    const due = this.state.screen === 'job' && row?.status === 'done' && this.vals.jobPlaysHere;
    if (due && this._videoAutoFor !== row.file) this.player.ensureLoaded({ quiet: true });
    this._videoAutoFor = due ? row.file : null;
  },

  toggleJobPlay(e) {
    this.stop(e);
    this.player.toggle();
  },

  preparePreview(e) {
    this.stop(e);
    this.player.converted.makeCopy();
  },

  // ---- moving by the text ------------------------------------------------------------------

  seekToSeconds(seconds) {
    const row = this.activeJob();
    if (!row) return;
    this.player.seek(Math.min(seconds, this.jobDuration(row) || seconds));
    const line = lineAt(row.transcript || [], seconds + 1);
    if (line >= 0) this.flashLine(line);
  },

  jumpLine(direction) {
    const target = lineTarget(this.activeJob()?.transcript || [], this.player.time, direction);
    if (target !== undefined) this.player.seek(target);
  },

  // ---- player windows ----------------------------------------------------------------------

  async openPlayer(e) {
    this.stop(e);
    const row = this.activeJob();
    if (!row) return;
    if (document.pictureInPictureElement) {
      document.exitPictureInPicture().catch(() => {});
      return;
    }
    if (this.player.state.floating) {
      this.closeVideoPlayer();
      return;
    }
    await this.player.ensureLoaded();
    if (await this.tryPip() || this.state.activeJobId !== row.id) return;
    if (row.videoPath) this.setAiMode('video');
    else this.player.update({ floating: true });
  },

  async tryPip() {
    const { element, state } = this.player;
    if (!pipSupported() || !state.src || state.pictureMissing) return false;
    if (!element.readyState) {
      const loaded = new Promise((resolve) => { element.addEventListener('loadedmetadata', resolve, { once: true }); });
      await Promise.race([loaded, wait(METADATA_WAIT_MS)]);
    }
    if (!element.videoWidth) return false;
    return element.requestPictureInPicture().then(() => true, () => false);
  },

  onVideoPip(e) {
    const inPip = e.type === 'enterpictureinpicture';
    const actions = { previoustrack: () => this.jumpLine(-1), nexttrack: () => this.jumpLine(1) };
    for (const [action, handler] of Object.entries(actions)) {
      try {
        navigator.mediaSession.setActionHandler(action, inPip ? handler : null);
      } catch { /* this web view has no such media key */ }
    }
    this.syncPlayer();
  },

  async enterPiP(e) {
    this.stop(e);
    const { element, state } = this.player;
    if (!state.src) {
      this.addInfo('Сначала запустите предпросмотр видео');
      return;
    }
    if (state.pictureMissing || !element.readyState || !element.videoWidth) {
      this.addInfo('Картинка в картинке недоступна: видеодорожка не декодируется');
      return;
    }
    if (document.pictureInPictureElement) {
      document.exitPictureInPicture().catch(() => {});
      return;
    }
    if (!pipSupported()) {
      this.openInsteadOfPip('«Картинка в картинке» недоступна в этой версии');
      return;
    }
    try {
      await element.requestPictureInPicture();
    } catch (error) {
      const reason = error.name === 'InvalidStateError' ? ': у файла нет доступной видеодорожки' : '';
      this.openInsteadOfPip(`«Картинка в картинке» недоступна${reason}`);
    }
  },

  openInsteadOfPip(refusal) {
    if (this.activeJob()?.mode !== 'compress') {
      this.addInfo(refusal);
      return;
    }
    this.player.update({ floating: true });
    this.addInfo('Системный PiP недоступен — открыли мини-плеер внутри приложения');
  },

  closeVideoPlayer(e) {
    this.stop(e);
    this.player.update({ floating: false });
  },

  videoFullscreen(e) {
    this.stop(e);
    this.player.element.requestFullscreen?.().catch(() => {});
  },

  videoResizeStart(e) {
    const { w, h } = this.state.videoSize || PLAYER;
    followDistance(e, (dx, dy) => this.setState({
      videoSize: { w: clamp(w + dx, PLAYER.minW, PLAYER.maxW), h: clamp(h + dy, PLAYER.minH, PLAYER.maxH) },
    }));
  },

  videoDragStart(e) {
    const frame = this.frameRef.current.getBoundingClientRect();
    // The grip strip is a direct child of the player's box.
    const box = e.currentTarget.parentElement.getBoundingClientRect();
    followDistance(e, (dx, dy) => this.setState({
      videoDragPos: {
        x: clamp(box.left - frame.left + dx, 0, Math.max(0, frame.width - box.width)),
        y: clamp(box.top - frame.top + dy, 0, Math.max(0, frame.height - box.height)),
      },
    }));
  },
};
