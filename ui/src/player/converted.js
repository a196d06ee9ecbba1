// What plays in place of a file that the web view can't show: a stream that the program converts while one
// watches and, when that fails, a preview copy made once.
import { errorText } from '../format.js';
import { isVideoPath } from '../util.js';
import { watchStalls } from './stalls.js';

const HLS_TYPE = 'application/vnd.apple.mpegurl';
// The playlist runs a little past the last frame, so an error there is the end and not a failure.
const STREAM_END_SEC = 4;
const MOST_RESTARTS = 2; // of a stream that stands still

const HLS_OPTIONS = {
  enableWorker: false, // the page's policy allows no scripts from blob addresses
  maxBufferLength: 30,
  backBufferLength: 60,
  fragLoadPolicy: {
    default: {
      maxTimeToFirstByteMs: 35000, // after a seek a piece waits for the converter
      maxLoadTimeMs: 60000,
      timeoutRetry: { maxNumRetry: 2, retryDelayMs: 0, maxRetryDelayMs: 0 },
      errorRetry: { maxNumRetry: 3, retryDelayMs: 500, maxRetryDelayMs: 2000 },
    },
  },
};

const nearEnd = ({ duration, currentTime }) => duration > 0 && duration - currentTime < STREAM_END_SEC;

export class Converted {
  /** The file whose preview copy is being made. */
  copyOf = '';

  #player;
  #app;
  #attempt = null; // { sid } of its stream
  #stream = null; // { fallBack, hls }; without `hls` the web view plays the playlist itself

  constructor(player, app) {
    this.#player = player;
    this.#app = app;
  }

  get isStream() { return !!this.#stream; }

  /** Whatever is still to come is no longer wanted. */
  cancel({ keepCopyOf } = {}) {
    this.#leave(this.#attempt);
    this.#attempt = null;
    if (this.copyOf === keepCopyOf) return;
    this.copyOf = '';
    this.#player.update({ previewPct: null });
  }

  /** Its converter holds the file. */
  #leave(attempt) {
    if (attempt?.sid) this.#app.backend.videoStreamLeave(attempt.sid);
  }

  /** The file shows no picture. A stream or a copy that shows none either has no stand-in. */
  standIn() {
    const { isCopy, previewPct } = this.#player.state;
    if (!isCopy && previewPct === null) this.startStream();
  }

  // ---- live stream -------------------------------------------------------------------------

  /** `noNative`: the file itself must never reach the element. */
  async startStream({ noNative = false } = {}) {
    const player = this.#player;
    const { backend } = this.#app;
    const { path, src } = player.state;
    const attempt = {};
    this.#attempt = attempt;
    const isCurrent = () => this.#attempt === attempt;
    const fallBack = () => {
      if (!isCurrent()) return;
      const native = noNative ? '' : src;
      if (player.state.src !== native) player.setSource(native);
      player.update({ pictureMissing: !noNative, isCopy: noNative });
      this.makeCopy();
    };
    player.update({ pictureMissing: false, isCopy: true });
    try {
      const { sid, copy } = await backend.videoStreamOpen(path);
      attempt.sid = sid;
      if (!isCurrent()) {
        this.#leave(attempt);
        return;
      }
      if (copy) await this.#playCopy(copy, isCurrent);
      else await this.#playStream(backend.streamUrl(sid), isCurrent, fallBack);
    } catch {
      fallBack();
    }
  }

  async #playStream(playlist, isCurrent, fallBack, restarts = 0) {
    const player = this.#player;
    if (player.element.canPlayType(HLS_TYPE)) {
      player.setSource(playlist);
      this.#stream = { fallBack };
      return;
    }
    const Hls = await this.#app.backend.loadHls();
    if (!isCurrent()) return;
    if (!Hls?.isSupported()) {
      fallBack();
      return;
    }
    // A picture that is only pale stays until there is something to take its place.
    if (player.element.videoWidth) await fetch(new URL('seg0.ts', playlist)).catch(() => {});
    if (!isCurrent()) return;
    const hls = new Hls(HLS_OPTIONS);
    hls.on(Hls.Events.ERROR, (_, { fatal }) => {
      if (!fatal || this.#stream?.hls !== hls) return;
      if (nearEnd(player.element)) hls.stopLoad();
      else fallBack();
    });
    hls.loadSource(playlist);
    player.setSource(playlist, (element) => hls.attachMedia(element));
    const anew = () => (restarts < MOST_RESTARTS ? this.#playStream(playlist, isCurrent, fallBack, restarts + 1) : fallBack());
    this.#stream = { fallBack, hls, unwatch: watchStalls(player.element, anew) };
  }

  detachStream() {
    this.#stream?.unwatch?.();
    this.#stream?.hls?.destroy();
    this.#stream = null;
  }

  /** True when the error is that of a stream which the web view plays itself. */
  onElementError() {
    if (!this.#stream || this.#stream.hls) return false;
    if (!nearEnd(this.#player.element)) this.#stream.fallBack();
    return true;
  }

  // ---- preview copy ------------------------------------------------------------------------

  async makeCopy() {
    const file = this.#player.state.path;
    if (!file) return;
    this.copyOf = file;
    this.#player.update({ previewPct: 0 });
    try {
      const path = await this.#app.backend.makePreview(file);
      if (path) await this.onCopyReady({ file, path });
    } catch (message) {
      this.onCopyError({ file, message });
    }
  }

  #awaits(file) { return !!this.copyOf && (!file || file === this.copyOf); }

  onCopyProgress({ file, pct }) {
    if (this.#awaits(file)) this.#player.update({ previewPct: pct });
  }

  async onCopyReady({ file, path }) {
    const wanted = this.copyOf;
    if (this.#awaits(file)) await this.#playCopy(path, () => this.copyOf === wanted);
  }

  onCopyError({ file, message }) {
    if (!this.#awaits(file)) return;
    this.#player.update({ previewPct: null });
    this.#player.goOnWithout();
    const what = isVideoPath(this.copyOf) ? 'Ролик не подготовился к просмотру' : 'Звук не подготовился к прослушиванию';
    this.#app.addError(`${what}: ${errorText(message, 160)}`);
  }

  async #playCopy(path, isCurrent) {
    const address = await this.#app.backend.videoSrcFor(path);
    if (!isCurrent()) return;
    this.#player.update({ previewPct: null, ...(address && { pictureMissing: false, showsSource: false, isCopy: true }) });
    if (address) this.#player.setSource(address);
  }
}
