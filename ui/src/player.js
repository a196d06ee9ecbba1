// The player of the open record. It owns the page's one media element, the place in the record and what is known
// about the file. Time never passes through the App's state: what shows it subscribes here (player/views.js).
import { pictureClock } from './player/clock.js';
import { Converted } from './player/converted.js';
import { isHdr, seekFromEnd, watchFrames } from './player/frames.js';
import { playOpening } from './player/opening.js';
import { warmUp, watchClock } from './player/warm-up.js';
import { IS_WEBKIT_GTK, isVideoPath } from './util.js';

// The web view accepts broadcast and disc streams, but after a seek it shows a picture that is seconds away from its time.
const STREAM_FIRST = /\.(ts|mts|m2ts|mpg|mpeg|vob)$/i;
// Of many microphones the web view plays only the first, or it ends. For what it refuses a copy is made, and this it refuses.
const NOTHING = 'data:,';
const MAY_BE_IN_FRAGMENTS = /\.(mp4|m4v|mov)$/i;
const HEVC = /h[. ]?265|hevc/i;
const LENGTH_SLACK_SEC = 2;
const JUMP_SEC = 10; // the least by which the converter takes time stamps for wrong
const OPENING_SEC = 0.5; // the least that a picture must be late for the sound before it to be played
const SETTLE_MS = 100; // in which a drag has gone on

const NOTHING_LOADED = {
  path: '', // the record's file that plays
  src: '', // the address in the element: of that file, its stream or its preview copy
  offset: 0, // seconds by which the file starts behind the text
  opening: '', // the address of the sound that has those seconds
  showsSource: false, // the source stands in for an H.265 result
  pictureMissing: false,
  isCopy: false, // a stream or a preview copy plays, whose frame may be smaller than the file's
  previewPct: null, // of the preview copy being made
  gone: false, // none of the record's files is there
  floating: false, // shown in the small window over the screens
};

/** The files that may play for a record, best first. */
export function mediaCandidates(row, only) {
  if (only) return [{ path: only }];
  const { file, compressedPath, videoPath, videoOffsetSec } = row;
  if (videoPath) return [{ path: videoPath, offset: videoOffsetSec || 0 }, { path: file }];
  if (HEVC.test(row.compressTech || '')) {
    const showsSource = !!compressedPath && compressedPath !== file;
    return [{ path: file, showsSource }, { path: compressedPath, copyOf: file }];
  }
  return [{ path: compressedPath, copyOf: file }, { path: file }];
}

/** Changes when a record gets its video or another compressed copy, and not when the user has moved the video. */
const pictureOf = (row) => (row?.videoPath ? 'video' : row?.compressedPath);

export class Player {
  /** Changes rarely, and the page is drawn again when it does. */
  state = NOTHING_LOADED;
  /** Seconds on the text's scale. Holds while nothing is loaded and while one address gives way to another. */
  time = 0;
  playing = false;
  /** Called before playing starts; it may seek. */
  beforePlay = null;

  #app;
  #rowId = null;
  #file = '';
  #picture = '';
  #places = new Map();
  #listeners = new Set();
  #slots = [];
  #dock = document.createElement('div');
  #loading = null;
  #clock;
  #seekWaits = false;
  #isGuess = false;
  #isEndless = false;
  /** "loadedmetadata" has come. A seek before that, which the element would take, gets lost in the warm-up. */
  #isLoaded = false;
  #streamStarts = false;
  #stopWarmUp = null;
  #stopWatch = null;
  /** Loads the file anew. A stream looks after itself. */
  #renew = null;
  #playsNextSource = false;
  /** Ends the sound that plays while the picture is still to begin. */
  #endOpening = null;
  /** Runs from a seek until it is settled which of the two plays. */
  #settling = 0;
  #inspected = '';

  constructor(app) {
    this.#app = app;
    this.converted = new Converted(this, app);
    this.element = Object.assign(document.createElement('video'), { playsInline: true, ariaLabel: 'Видео' });
    const handlers = {
      loadedmetadata: () => this.#onMetadata(),
      durationchange: () => this.#reportDuration(),
      loadeddata: () => {
        if (!this.element.videoWidth) this.#onPictureMissed();
        this.#onFirstFrame();
      },
      canplay: () => this.#inspectPicture(),
      resize: () => this.#inspectPicture(),
      frameshown: () => this.#inspectPicture(),
      framemissed: () => this.#onPictureMissed(),
      timeupdate: () => {
        this.#reportDuration(); // on a busy machine it was 0 at first, and no event tells the change
        this.#inspectPicture();
        this.#readTime();
      },
      seeked: () => (this.#seekWaits && this.#takesSeeks() ? this.#applySeek() : this.#readTime()),
      play: () => this.#followElement(),
      pause: () => this.#followElement(),
      error: () => this.#onError(),
    };
    for (const [event, handler] of Object.entries(handlers)) this.element.addEventListener(event, handler);
    this.element.audioTracks?.addEventListener('addtrack', () => this.#inspectPicture());
    watchFrames(this.element);
    this.#clock = pictureClock(this.element);
    // An element outside the document stops playing, so it waits here while no screen shows it.
    this.#dock.hidden = true;
    this.#dock.append(this.element);
    document.body.append(this.#dock);
  }

  update(patch) {
    if (Object.keys(patch).every((name) => this.state[name] === patch[name])) return;
    this.state = { ...this.state, ...patch };
    this.#app.forceUpdate();
  }

  /** Hears every change of `time` and `playing`; returns the function that ends it. */
  subscribe(listener) {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  #tell() { this.#listeners.forEach((listener) => listener()); }

  // ---- the record and its file -------------------------------------------------------------

  /** Nothing of the record before may play or arrive late. Each record is taken up where it was left. */
  open(row) {
    const isNew = pictureOf(row) !== this.#picture;
    this.#picture = pictureOf(row);
    const isSame = (row?.id ?? null) === this.#rowId;
    if (isSame && (!row || row.file === this.#file)) {
      if (isNew && this.#loading) this.load(row, null, { quiet: true });
      return;
    }
    const place = this.element.ended ? 0 : this.time;
    this.#places.set(this.#file, place);
    if (isSame) this.#places.set(row.file, place);  // the recording has another name now
    this.#rowId = row?.id ?? null;
    this.#file = row?.file;
    this.#loading = null;
    this.time = this.#places.get(this.#file) || 0;
    this.pause();
    this.converted.cancel();
    this.setSource('');
    this.update(NOTHING_LOADED);
    this.#tell();
    this.lookForSound();
  }

  /** Of a link's record, which isn't kept for long: that it is gone is told before somebody wants to listen. */
  async lookForSound() {
    const row = this.#app.activeJob();
    if (!row?.link || row.id !== this.#rowId) return;
    const file = await this.#firstAllowed(mediaCandidates(row));
    if (row.id === this.#rowId) this.update({ gone: !file });
  }

  /** Loads the best file of the open record, or `only` that one. Resolves with its address; empty when there is none. */
  load(row, only, { quiet = false } = {}) {
    if (!row || row.id !== this.#rowId) return Promise.resolve('');
    const files = mediaCandidates(row, only);
    const loading = this.#find(row, files).then(async (file) => {
      if (file?.offset > OPENING_SEC) file.opening = await this.#app.backend.videoSrcFor(row.file, true);
      if (this.#loading !== loading) return '';
      if (file) return this.#take(file);
      this.#loading = null;
      this.#setPlaying(false);
      this.update({ gone: true });
      if (!quiet && !row.link) this.#app.addInfo(`Плеер: ${files.some(({ path }) => isVideoPath(path)) ? 'видеофайл' : 'звуковой файл'} больше не найден`);
      return '';
    });
    this.#loading = loading;
    return loading;
  }

  /** The load that was made or is under way, else a new one. */
  ensureLoaded(options) { return this.#loading || this.load(this.#app.activeJob(), null, options); }

  async #find(row, files) {
    const found = await this.#firstAllowed(files);
    if (!row.videoPath || files[0].path !== row.videoPath || found?.path === row.videoPath) return found;
    const videoPath = (await this.#app.backend.historyFiles(row).catch(() => null))?.video;  // it may have been moved
    return videoPath ? this.#firstAllowed(mediaCandidates({ ...row, videoPath })) : found;
  }

  async #firstAllowed(candidates) {
    const tried = new Set();
    for (const candidate of candidates) {
      if (!candidate.path || tried.has(candidate.path)) continue;
      tried.add(candidate.path);
      const address = await this.#app.backend.videoSrcFor(candidate.path, true, candidate.copyOf);
      if (address) return { ...candidate, address, isEndless: await this.#app.backend.isEndless(candidate.path) };
    }
    return null;
  }

  #take({ path, address, offset = 0, opening = '', showsSource = false, isEndless }) {
    const streamFirst = STREAM_FIRST.test(path);
    this.converted.cancel({ keepCopyOf: path });
    this.#inspected = '';
    this.#isEndless = isEndless;
    this.update({ path, offset, opening, showsSource, pictureMissing: false, isCopy: false, gone: false });
    if (streamFirst) this.#streamOnly();
    else this.setSource(isEndless && /\.wav$/i.test(path) ? NOTHING : address);
    return address;
  }

  #streamOnly() {
    this.setSource('');
    this.converted.startStream({ noNative: true });
  }

  /** Another address for the same record: it goes on from the same place. `attach` hands it over in place of `src`. */
  setSource(src, attach) {
    const { element } = this;
    this.#stopWarmUp?.();
    this.#stopWarmUp = null;
    this.converted.detachStream();
    element.removeAttribute('src');
    element.load();
    // The web view stretches the first frame over the whole box until it has told the picture's size.
    element.style.visibility = 'hidden';
    this.#isLoaded = false;
    this.#streamStarts = !!attach;
    this.#renew = attach ? null : () => this.setSource(src);
    this.update({ src });
    if (!src) return;
    if (attach) attach(element);
    else element.src = src;
    if (this.playing || this.#playsNextSource) this.#start();
  }

  // ---- playing and time --------------------------------------------------------------------

  play() {
    if (this.#rowId === null) return;
    if (this.beforePlay) this.beforePlay();
    else if (this.state.opening && this.element.ended) this.seek(0); // by itself it begins with the picture
    this.#setPlaying(true);
    // Its disk may be back. While a copy is made, that will play.
    if (this.element.error && this.state.previewPct === null) this.#renew?.();
    else if (this.state.src) this.#start();
    else this.ensureLoaded();
  }

  pause() {
    this.#playsNextSource = false;
    if (!this.#stopWarmUp) this.element.pause();
    this.#setPlaying(false);
  }

  toggle() {
    if (this.playing) this.pause();
    else this.play();
  }

  #start() {
    if (this.#awaitsCopy()) return;
    if (this.#isBeforePicture()) {
      this.#playOpening();
      return;
    }
    if (this.#streamStarts || this.#stopWarmUp) return; // it would play from its beginning
    this.#playsNextSource = false;
    // An abort only says that a pause or another address came first; of a file that can't play, an event tells.
    this.element.play().catch(({ name }) => !['AbortError', 'NotSupportedError'].includes(name) && this.#setPlaying(false));
  }

  /** The editor has only what was filmed. */
  #isBeforePicture() { return !!this.state.opening && this.time < this.state.offset && !this.beforePlay; }

  #playOpening() {
    if (!this.#stopWarmUp) this.element.pause();
    if (this.#endOpening) return;
    this.#playsNextSource = false;
    const { opening, offset } = this.state;
    const goTo = (time) => {
      this.time = time;
      this.#tell();
    };
    this.#endOpening = playOpening(opening, this.time, offset, {
      onTime: goTo,
      onPause: () => this.pause(),
      onEnd: () => {
        this.#endOpening = null;
        goTo(offset);
        this.#start();
      },
    });
    this.#setPlaying(true);
  }

  #stopOpening() {
    this.#endOpening?.();
    this.#endOpening = null;
  }

  /** A seek may lead from the sound before the picture into that, or back, and a drag there again and again. */
  #changeOver() {
    const { element } = this;
    if (!this.state.opening || !this.playing) return;
    if (this.#isBeforePicture() && !this.#stopWarmUp && !element.seeking) element.pause();
    clearTimeout(this.#settling);
    // It waits for no event: an element that has ended seeks only when it plays again.
    this.#settling = setTimeout(() => {
      this.#settling = 0;
      if (element.ended && !this.#isBeforePicture()) this.#setPlaying(false);
      else if (this.playing) this.#start();
    }, SETTLE_MS);
  }

  #followElement() {
    if (this.#stopWarmUp || this.#settling || this.#awaitsCopy()) return;
    const plays = !this.element.paused;
    if (!this.#isBeforePicture()) this.#setPlaying(plays);
    else if (plays) this.#start();
  }

  #setPlaying(playing) {
    if (playing === this.playing) return;
    this.playing = playing;
    if (!playing) this.#stopOpening();
    this.#stopWatch?.();
    this.#stopWatch = playing && IS_WEBKIT_GTK ? watchClock(this.element, () => this.#renew?.()) : null;
    this.#tell();
  }

  /** Seconds of the file; exact at any moment, where `time` follows some times a second. */
  get mediaTime() { return this.#isPlaced() ? this.#clock() : Math.max(0, this.time - this.state.offset); }

  /** One seek is under way at a time and the newest target waits, so that a drag never piles them up. */
  seek(seconds) {
    this.time = Math.max(0, seconds);
    this.#stopOpening();
    this.#changeOver();
    this.#seekWaits = true;
    if (this.#takesSeeks() && !this.element.seeking) this.#applySeek();
    this.ensureLoaded();
    this.#tell();
  }

  seekMedia(seconds) { this.seek(seconds + this.state.offset); }

  /** The file would play another place than the chosen one, which only its copy will know. */
  #awaitsCopy() { return this.#isGuess && this.#seekWaits && this.state.previewPct !== null; }

  #applySeek() {
    if (this.#awaitsCopy()) {
      this.element.pause();
      return;
    }
    this.#seekWaits = false;
    const time = Math.max(0, this.time - this.state.offset);
    const { ended, paused, videoWidth, duration } = this.element;
    if (IS_WEBKIT_GTK && this.#renew && ended && paused && videoWidth && time < duration) seekFromEnd(this.element, time);
    else this.element.currentTime = time;
  }

  /** A seek in a stream that hasn't shown its first frame can hang the whole web view. */
  #takesSeeks() { return this.#isLoaded && !this.#streamStarts && !this.#stopWarmUp; }

  /** In sound whose length the web view can't tell, it knows no place either: both are infinite. */
  #isPlaced() { return this.#isLoaded && !this.#seekWaits && Number.isFinite(this.element.currentTime); }

  #readTime() {
    if (!this.#isPlaced() || this.element.seeking || this.#isBeforePicture()) return;
    this.time = this.#clock() + this.state.offset;
    this.#tell();
  }

  // ---- what the element reports ------------------------------------------------------------

  #onMetadata() {
    this.#isLoaded = true;
    this.#seekWaits = this.time > this.state.offset;
    this.#reportDuration();
    if (!this.#streamStarts) this.#warmUp();
  }

  #onFirstFrame() {
    if (!this.#streamStarts) return;
    this.#streamStarts = false;
    this.#warmUp();
  }

  #warmUp() {
    if (!IS_WEBKIT_GTK || ((this.playing || this.#playsNextSource) && !this.#isBeforePicture())) {
      this.#takeUp();
      return;
    }
    this.#seekWaits = true;
    this.#stopWarmUp = warmUp(this.element, () => this.#takeUp());
  }

  /** There will be no copy: the file's own guess has to do. */
  goOnWithout() {
    if (this.#seekWaits && this.#takesSeeks()) this.#takeUp();
  }

  /** The new source goes on where and how the record was. */
  #takeUp() {
    this.#stopWarmUp = null;
    if (this.#seekWaits) this.#applySeek();
    if (this.playing || this.#playsNextSource) this.#start();
  }

  /**
   * Some recorders write sound without a table of its places: its length is only guessed, and seeks lead elsewhere. So they do in
   * a broadcast stream whose time stamps jump. Of a video in fragments the web view doesn't count the last one, nor seeks there.
   */
  #isGuessed({ durationSec, videoPath }) {
    const { path, isCopy } = this.state;
    const more = this.element.duration - durationSec;
    if (!(durationSec > 0)) return false;
    if (isCopy) return this.converted.isStream && STREAM_FIRST.test(path) && Math.abs(more) > JUMP_SEC;
    if (isVideoPath(path)) return !videoPath && MAY_BE_IN_FRAGMENTS.test(path) && more < -LENGTH_SLACK_SEC;
    return this.#isEndless || Math.abs(more) > LENGTH_SLACK_SEC;
  }

  /** The file knows its length best, unless it covers only a part of the text. */
  #reportDuration() {
    const { duration } = this.element;
    const { offset } = this.state;
    const row = this.#app.activeJob();
    if (row?.id !== this.#rowId || !duration) return;
    this.#isGuess = this.#isGuessed(row);
    if (this.#isGuess) {
      if (!this.state.isCopy && isVideoPath(this.state.path)) this.#streamOnly();
      else if (!this.converted.copyOf) this.converted.makeCopy();
      return;
    }
    if (!Number.isFinite(duration)) return;
    const durationSec = (offset && this.#app.jobDuration(row)) || duration + offset;
    if (durationSec !== row.durationSec) this.#app.updateJob(row.id, { durationSec });
  }

  /** On a busy machine the web view is ready to play before it has told what the file holds. */
  #knowsPicture() {
    const { videoWidth, error, videoTracks, audioTracks } = this.element;
    return videoWidth > 0 || !!error || !audioTracks || (audioTracks.length > 0 && !videoTracks.length);
  }

  /**
   * Of slides the web view shows the wrong one after a seek, or none, and a stream stands in. On a busy machine an ordinary film's
   * picture is only late, so the file itself is asked.
   */
  async #onPictureMissed() {
    const { path, src, isCopy } = this.state;
    if (isCopy || !isVideoPath(path)) return;
    const { seeking, currentTime } = this.element;
    // A seek may also take long because the disk is slow: that shouldn't have to look for the picture, too.
    const isNeeded = await this.#app.backend.needsStream(path, seeking ? null : currentTime);
    if (isNeeded && this.state.src === src) this.converted.standIn();
  }

  /**
   * A video of which only the sound plays is in a format that the web view lacks. For that, for HDR and for a browser's
   * recording, where seeks land seconds away, a stream stands in.
   */
  #inspectPicture() {
    const { path, src, showsSource } = this.state;
    if (!this.#knowsPicture()) return;
    this.element.style.visibility = '';
    if (!isVideoPath(path)) return;
    const pictureMissing = !this.element.videoWidth;
    this.update({ pictureMissing });
    if (this.#inspected === src) return;
    const hdr = !pictureMissing && isHdr(this.element);
    if (hdr === null) return;
    this.#inspected = src;
    if (pictureMissing || hdr || this.#isEndless) this.converted.standIn();
    else if (showsSource) this.#app.addInfo('H.265 сохранён; для предпросмотра используем совместимый исходник');
  }

  #onError() {
    if (!this.element.error) return;
    this.#playsNextSource = this.playing;
    this.#setPlaying(false);
    if (this.converted.onElementError()) return;
    if (isVideoPath(this.state.path)) this.#inspectPicture();
    else if (this.state.isCopy) this.#app.addInfo('Плеер: этот звук здесь не воспроизводится');
    else {
      this.#app.addInfo('Готовлю звук к прослушиванию…');
      this.converted.makeCopy();
    }
  }

  // ---- where the picture is ----------------------------------------------------------------

  /** Shows the element in `box` until the returned function is called. A floating box wins, else the newest. */
  showIn(box, { floating = false } = {}) {
    const slot = { box, floating };
    this.#slots.push(slot);
    this.#place();
    return () => {
      this.#slots = this.#slots.filter((other) => other !== slot);
      this.#place();
    };
  }

  #place() {
    const slot = this.#slots.find(({ floating }) => floating) || this.#slots.at(-1);
    const home = slot?.box || this.#dock;
    this.element.controls = !!slot?.floating;
    if (this.element.parentElement !== home) home.append(this.element);
  }
}
