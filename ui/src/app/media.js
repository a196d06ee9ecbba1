// The one media element of the open record: which file it plays, how its time maps to the text, the
// live stream and the preview copy for files the web view can't play, and the player windows.
import { HOST_OS, isVideoPath } from '../util.js';
import { clamp, followPointer } from './common.js';
import { lineAt, lineSecond } from './transcript.js';

// The web view there accepts transport streams and then hangs the whole page without an error.
const MAC_STREAM_FIRST = /\.(ts|mts|m2ts|m2t)$/i;
const HEVC = /h[. ]?265|hevc/i;
const HLS_TYPE = 'application/vnd.apple.mpegurl';
// The playlist runs a little past the last frame, so an error there is the end and not a failure.
const STREAM_END_SEC = 4;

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

const PLAYER = { w: 460, h: 300, minW: 280, maxW: 1200, minH: 180, maxH: 900 };

const NO_MEDIA = {
  videoSrc: '', videoStream: '', showVideoPlayer: false, videoPlaybackFallback: false, videoPictureMissing: false,
};

const nearEnd = (media) => !!media && media.duration > 0 && media.duration - media.currentTime < STREAM_END_SEC;
const hasPicture = (media) => media.videoWidth > 0 && media.videoHeight > 0;
const pipSupported = () => !!document.pictureInPictureEnabled;
const wait = (ms) => new Promise((resolve) => { setTimeout(resolve, ms); });

/** The files that may play for a record, best first. */
export function mediaCandidates(row, only) {
  if (only) return [{ path: only }];
  const { file, compressedPath, videoPath, videoOffsetSec } = row;
  if (videoPath) return [{ path: videoPath, offset: videoOffsetSec || 0 }, { path: file }];
  if (HEVC.test(row.compressTech || '')) {
    const isFallback = !!compressedPath && compressedPath !== file;
    return [{ path: file, fallback: isFallback }, { path: compressedPath }];
  }
  return [{ path: compressedPath }, { path: file }];
}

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
  // ---- choosing and loading ----------------------------------------------------------------

  async loadVideoSrc(row, only) {
    if (!row || !this.backend) return '';
    this._videoLoadRequest += 1;
    const request = this._videoLoadRequest;
    const isCurrent = () => request === this._videoLoadRequest && this.state.activeJobId === row.id;
    const tried = new Set();
    for (const { path, offset = 0, fallback = false } of mediaCandidates(row, only)) {
      if (!path || tried.has(path)) continue;
      tried.add(path);
      const address = await this.backend.videoSrcFor(path, true);
      if (!isCurrent()) return '';
      if (address) return this.playFile(row, { path, address, offset, fallback });
    }
    if (isCurrent()) this.addInfo('Плеер: видеофайл больше не найден');
    return '';
  },

  playFile(row, { path, address, offset, fallback }) {
    this._mediaJobId = row.id;
    const streamFirst = HOST_OS === 'macos' && MAC_STREAM_FIRST.test(path);
    this._videoWarningSrc = '';
    this._videoPlayingPath = path;
    const otherCopy = this._previewFile && this._previewFile !== path;
    if (otherCopy) this._previewFile = '';
    this.detachStream();
    this._fallbackToastSrc = fallback && !streamFirst ? address : '';
    this.setState({
      videoSrc: streamFirst ? '' : address, videoStream: '', videoPlaybackFallback: fallback,
      videoPictureMissing: false, videoIsPreviewCopy: false, videoOffsetSec: offset,
      ...(otherCopy ? { previewPct: null } : {}),
    });
    if (streamFirst) this.startStream(path, { noNative: true });
    return address;
  },

  /** Another record was opened: nothing of the old one may play or arrive late. */
  resetMedia() {
    this._videoLoadRequest += 1;
    this._streamReq += 1;
    this._videoWarningSrc = '';
    this._videoAutoFor = null;
    this._videoPlayingPath = '';
    this._mediaJobId = null;
    this._pendingSeek = null;
    this.detachStream();
    const { state } = this;
    const loaded = state.videoSrc || state.showVideoPlayer || state.videoPlaybackFallback || state.videoPictureMissing;
    if (loaded) this.setState(NO_MEDIA);
    return !!loaded;
  },

  /** A record with its picture on the screen shows the first frame at once instead of a black box. */
  loadOwnVideo(row) {
    const picture = row.videoPath || row.mode === 'compress';
    const due = this.state.screen === 'job' && row.status === 'done' && picture && !this.state.videoSrc
      && this._videoAutoFor !== row.id;
    if (!due) return;
    this._videoAutoFor = row.id;
    this.loadVideoSrc(row);
  },

  // ---- live stream -------------------------------------------------------------------------

  async startStream(file, { noNative = false } = {}) {
    if (!this.backend || !file) return;
    this._streamReq += 1;
    const request = this._streamReq;
    const isCurrent = () => request === this._streamReq && this._videoPlayingPath === file;
    const nativeSrc = noNative ? '' : this.state.videoSrc;
    this.setState({ videoPictureMissing: false, videoIsPreviewCopy: true });
    const fallBack = () => {
      if (!isCurrent()) return;
      this.detachStream();
      this.setState({
        videoStream: '', videoSrc: nativeSrc, videoPictureMissing: !noNative, videoIsPreviewCopy: noNative,
      });
      this.preparePreview();
    };
    try {
      const { sid, copy } = await this.backend.videoStreamOpen(file);
      if (!isCurrent()) return;
      if (copy) await this.playCopy(copy, isCurrent);
      else if (this.playsHls()) this.playNativeStream(this.backend.streamUrl(sid), fallBack);
      else await this.playHls(this.backend.streamUrl(sid), isCurrent, fallBack);
    } catch {
      fallBack();
    }
  },

  playsHls() {
    return !!(this.videoRef.current || document.createElement('video')).canPlayType(HLS_TYPE);
  },

  async playCopy(path, isCurrent) {
    const address = await this.backend.videoSrcFor(path, true);
    if (!isCurrent()) return;
    this.detachStream();
    this.setState({
      videoSrc: address, videoStream: '', videoPictureMissing: false, videoIsPreviewCopy: true, previewPct: null,
    });
  },

  playNativeStream(playlist, fallBack) {
    this.detachStream();
    this._nativeStream = playlist;
    this._nativeStreamFallback = fallBack;
    const element = this.videoRef.current;
    const wasPlaying = !!element && !element.paused;
    if (element?.currentTime > 0 && this._pendingSeek === null) {
      const { off, total } = this.mediaTimeline(this.activeJob(), element);
      this._pendingSeek = (element.currentTime + off) / total;
    }
    this.setState({ videoSrc: playlist, videoStream: '', previewPct: null }, () => {
      if (wasPlaying) this.videoRef.current?.play().catch(() => {});
    });
  },

  async playHls(playlist, isCurrent, fallBack) {
    const Hls = await this.backend.loadHls();
    if (!isCurrent()) return;
    if (!Hls?.isSupported()) {
      fallBack();
      return;
    }
    const element = this.videoRef.current;
    const at = element?.currentTime || 0;
    const play = !!element && !element.paused;
    this.detachStream();
    this._streamResume = { at, play };
    const player = new Hls({ ...HLS_OPTIONS, startPosition: at });
    player.on(Hls.Events.ERROR, (_, { fatal }) => {
      if (!fatal || this._hls !== player) return;
      if (nearEnd(player.media)) player.stopLoad();
      else fallBack();
    });
    player.loadSource(playlist);
    this._hls = player;
    this.setState({ videoStream: playlist, videoSrc: playlist, previewPct: null }, this.syncStream);
  },

  detachStream() {
    this._hls?.destroy();
    this._hls = null;
    this._nativeStream = '';
    this._nativeStreamFallback = null;
  },

  /** The text and the video tab draw an element each; the stream goes on in the one on screen. */
  syncStream() {
    const player = this._hls;
    if (!player) return;
    if (!this.state.videoStream) {
      this.detachStream();
      return;
    }
    const element = this.videoRef.current;
    if (!element || player.media === element) return;
    const old = player.media;
    const { at, play } = old ? { at: old.currentTime, play: !old.paused } : this._streamResume || { at: 0, play: false };
    this._streamResume = null;
    player.detachMedia();
    player.attachMedia(element);
    if (!at && !play) return;
    element.addEventListener('loadedmetadata', () => {
      element.currentTime = at;
      if (play) element.play().catch(() => {});
    }, { once: true });
  },

  // ---- preview copy ------------------------------------------------------------------------

  async preparePreview(e) {
    this.stop(e);
    const file = this.playingPath();
    if (!file || !this.backend) return;
    this._previewFile = file;
    this.setState({ previewPct: 0 });
    await this.backend.makePreview(file);
  },

  // ---- time --------------------------------------------------------------------------------

  /** How far the video starts behind the text, and the length of the text's scale, in seconds. */
  mediaTimeline(row, element) {
    const off = this.state.videoOffsetSec || 0;
    const own = Number.isFinite(element?.duration) ? element.duration : 0;
    if (!off) return { off, total: own };
    return { off, total: (row && this.jobDuration(row)) || own + off };
  },

  onVideoTime(e) {
    const element = e?.currentTarget || this.videoRef.current;
    const row = this.activeJob();
    if (!row || !element || !Number.isFinite(element.duration) || !element.duration) return;
    // The old record's element reports once more after another one was opened.
    if (row.id !== this._mediaJobId) return;
    const { off, total } = this.mediaTimeline(row, element);
    if (this._pendingSeek !== null) {
      element.currentTime = Math.max(0, this._pendingSeek * total - off);
      this._pendingSeek = null;
    }
    const patch = {
      playhead: Math.min(1, (element.currentTime + off) / total), playing: !element.paused, durationSec: total,
    };
    this.updateJob(row.id, (now) => (
      Object.keys(patch).every((name) => now[name] === patch[name]) ? now : { ...now, ...patch }));
  },

  seekJob(fraction) {
    const row = this.activeJob();
    if (!row) return;
    const element = this.videoRef.current;
    const { off, total } = this.mediaTimeline(row, element);
    if (element && total && this.state.videoSrc) element.currentTime = Math.max(0, fraction * total - off);
    else this._pendingSeek = fraction;
    this.updateJob(row.id, { playhead: fraction });
    if (!this.state.videoSrc) this.loadVideoSrc(row);
  },

  seekToSeconds(seconds) {
    const row = this.activeJob();
    if (!row) return;
    const duration = this.jobDuration(row);
    if (duration > 0) this.seekJob(clamp(seconds / duration, 0, 1));
    const line = lineAt(row.transcript || [], seconds + 1);
    if (line >= 0) this.flashLine(line);
  },

  async toggleJobPlay(e) {
    this.stop(e);
    const row = this.activeJob();
    if (!row) return;
    if (!this.backend) {
      this.updateJob(row.id, { playing: !row.playing });
      return;
    }
    if (!this.state.videoSrc) {
      const address = await this.loadVideoSrc(row);
      await this.stateApplied();
      if (address) this.videoRef.current?.play().catch(() => {});
      return;
    }
    const element = this.videoRef.current;
    if (!element) return;
    if (element.paused) element.play().catch(() => {});
    else element.pause();
  },

  jumpLine(direction) {
    const lines = this.activeJob()?.transcript;
    const element = this.videoRef.current;
    if (!lines || !element) return;
    const off = this.state.videoOffsetSec || 0;
    const target = lineTarget(lines, element.currentTime + off, direction);
    if (target !== undefined) element.currentTime = Math.max(0, target - off);
  },

  // ---- what the element reports ------------------------------------------------------------

  playingPath() {
    const row = this.activeJob();
    return this._videoPlayingPath || row?.compressedPath || row?.file;
  },

  onVideoCanPlay(e) {
    const element = e?.currentTarget || this.videoRef.current;
    if (!element) return;
    this.onVideoTime(e);
    const path = this.playingPath();
    if (!isVideoPath(path)) return;
    const { videoSrc, videoStream, videoPictureMissing, previewPct } = this.state;
    const missing = !hasPicture(element);
    if (missing !== videoPictureMissing) this.setState({ videoPictureMissing: missing });
    if (!missing && this._fallbackToastSrc && this._fallbackToastSrc === videoSrc) {
      this._fallbackToastSrc = '';
      this.addInfo('H.265 сохранён; для предпросмотра используем совместимый исходник');
    }
    if (!missing || this._videoWarningSrc === videoSrc) return;
    this._videoWarningSrc = videoSrc;
    const copyUnderWay = typeof previewPct === 'number';
    if (!copyUnderWay && !videoStream && this._nativeStream !== videoSrc) this.startStream(path);
  },

  onVideoError(e) {
    const element = e?.currentTarget || this.videoRef.current;
    if (!element?.error) return;
    if (this._nativeStream && this._nativeStream === this.state.videoSrc) {
      if (nearEnd(element)) return;
      const fallBack = this._nativeStreamFallback;
      this._nativeStream = '';
      this._nativeStreamFallback = null;
      fallBack?.();
      return;
    }
    if (isVideoPath(this.playingPath())) this.onVideoCanPlay(e);
    else this.addInfo('Плеер: этот звук здесь не воспроизводится');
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
    if (!row.videoPath && this.state.showVideoPlayer) {
      this.setState({ showVideoPlayer: false });
      return;
    }
    if (!this.state.videoSrc) await this.loadVideoSrc(row);
    if (await this.tryPip()) return;
    if (row.videoPath) this.setAiMode('video');
    else this.setState({ showVideoPlayer: true });
  },

  async tryPip() {
    if (!this.videoRef.current && this.state.videoSrc) await wait(30);
    const element = this.videoRef.current;
    if (!pipSupported() || !element || this.state.videoPictureMissing) return false;
    if (!element.readyState) {
      const loaded = new Promise((resolve) => { element.addEventListener('loadedmetadata', resolve, { once: true }); });
      await Promise.race([loaded, wait(1500)]);
    }
    if (!element.videoWidth) return false;
    return element.requestPictureInPicture().then(() => true, () => false);
  },

  onVideoPip(e) {
    const inPip = e.type === 'enterpictureinpicture';
    this.setState({ videoInPip: inPip });
    const actions = { previoustrack: () => this.jumpLine(-1), nexttrack: () => this.jumpLine(1) };
    for (const [action, handler] of Object.entries(actions)) {
      try {
        navigator.mediaSession.setActionHandler(action, inPip ? handler : null);
      } catch { /* this web view has no such media key */ }
    }
  },

  async enterPiP(e) {
    this.stop(e);
    const element = this.videoRef.current;
    if (!element || !this.state.videoSrc) {
      this.addInfo('Сначала запустите предпросмотр видео');
      return;
    }
    if (this.state.videoPictureMissing || !element.readyState || !element.videoWidth) {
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
    const row = this.activeJob();
    if (row?.mode !== 'compress') {
      this.addInfo(refusal);
      return;
    }
    this._pendingSeek = row.playhead || null;
    this.setState({ showVideoPlayer: true });
    this.addInfo('Системный PiP недоступен — открыли мини-плеер внутри приложения');
  },

  closeVideoPlayer(e) {
    this.stop(e);
    const row = this.activeJob();
    if (row?.mode === 'compress') this._pendingSeek = row.playhead || null;
    this.setState({ showVideoPlayer: false });
  },

  videoFullscreen(e) {
    this.stop(e);
    this.videoRef.current?.requestFullscreen?.().catch(() => {});
  },

  videoResizeStart(e) {
    const { w, h } = this.state.videoSize || PLAYER;
    followPointer(e, (dx, dy) => this.setState({
      videoSize: { w: clamp(w + dx, PLAYER.minW, PLAYER.maxW), h: clamp(h + dy, PLAYER.minH, PLAYER.maxH) },
    }));
  },

  videoDragStart(e) {
    const frame = this.frameRef.current.getBoundingClientRect();
    // The grip strip is a direct child of the player's box.
    const box = e.currentTarget.parentElement.getBoundingClientRect();
    followPointer(e, (dx, dy) => this.setState({
      videoDragPos: {
        x: clamp(box.left - frame.left + dx, 0, Math.max(0, frame.width - box.width)),
        y: clamp(box.top - frame.top + dy, 0, Math.max(0, frame.height - box.height)),
      },
    }));
  },

  // ---- the video editor --------------------------------------------------------------------

  /** A finished recording asks to be edited; its row in the history may arrive later than the request. */
  async openEditorRequest() {
    const key = await this.backend?.invoke('video_take_open_request').catch(() => null);
    if (!key) return;
    for (let attempt = 0; attempt < 40; attempt += 1) {
      const row = this.state.jobs.find((job) => job.videoPath && (job.file === key || job.baseKey === key));
      if (row) {
        this.openHistoryJob(row.id)();
        await this.stateApplied();
        this.setAiMode('video');
        return;
      }
      await wait(250);
    }
  },
};
