// The video editor of the open record: its project, undo, opening and leaving, and what the keys and tools do.
// The page's state holds only `vEd`; the project, and all that moves with every frame, stay here.
import { ARROWS } from './common.js';
import { timeText } from './ds-video.js';
import { FilterChains, cloneFilter } from './filter-chains.js';
import { basename, errorText } from './format.js';
import { IS_MAC, TEXT_FIELDS } from './util.js';
import { DEFAULTS_KEY } from './video-defaults.js';
import {
  MIN_BLOCK_MS, STEP_FPS, findBlock, firstShown, freeBlockId, isOfAnotherVideo, lookOf, parseTrail, pieceAt, piecesOf, projectFor, roomFor, sameValue, songEnd, splitAt, withBlock,
  withMembers, withNewBlock, withPart, withSpeed, withinLimits, withoutBlock, withoutPiece,
} from './video-timeline.js';
import { Exports } from './video/exports.js';
import { normaliseChain } from './video/filter-types.js';
import { Playback } from './video/playback.js';
import { LookSaver, ProjectSaver } from './video/saving.js';
import {
  BackgroundPicture, NO_THUMBNAILS, loadThumbnails, measureVideo, releaseThumbnails, soundLength,
} from './video/sources.js';
import { Stage } from './video/stage.js';
import { Timeline } from './video/timeline.js';

const UNDO_STEPS = 100;
const TELL_MS = 300;
const UNREADABLE = 'Ролик не читается — возможно, запись оборвалась.';

/** `vEd` between two records; `rev` and `exp` live on. */
const CLOSED = {
  status: 'none', problem: '', newer: false, save: null, tab: 'frame', sel: null, crop: null, openSel: null, tlZoom: 1, tlLeft: 0,
  allWallpapers: false,
};

const withChain = (p, track, chain) => withPart(p, 'sound', { filters: { ...p.sound.filters, [track]: chain } });
const withoutIds = (chain) => chain.map(({ id, ...filter }) => filter);

export class VideoEditor {
  vEd = { ...CLOSED, rev: 0, exp: {} };
  key = null;
  p = null;
  info = null;
  trail = null;
  cam = null;
  tracks = null;
  thumbnails = NO_THUMBNAILS;
  /** Paths of the record's music, by file name. */
  music = new Map();
  past = [];
  future = [];
  /** The look that the video came with, and the one that new recordings started with by then. */
  found = null;

  #app;
  /** Stands for this opening of the record: a reply that comes under an older one is dropped. */
  #token = null;
  /** The undo steps of the record that was left: who only looks at its text comes back to them. */
  #left = {};
  #group = null;
  /** Tab has moved the focus since the last click: Space then works the control that has it. */
  #tabbed = false;
  #frame = 0;
  #telling = 0;
  #listeners = new Set();
  #projects;
  #looks;

  constructor(app) {
    this.#app = app;
    this.#projects = new ProjectSaver(app, (key, save) => key === this.key && save !== this.vEd.save && this.set({ save }));
    this.#looks = new LookSaver(app);
    this.playback = new Playback(this, app);
    this.stage = new Stage(this, app.player.element);
    this.timeline = new Timeline(this, app);
    this.exports = new Exports(this, app);
    this.background = new BackgroundPicture(app, () => this.redraw());
    this.filters = new FilterChains(app, {
      get: () => this.p?.sound.filters,
      set: (track, chain, group) => this.edit((p) => withChain(p, track, chain), group),
      commit: () => this.endGroup(),
      key: () => this.key,
      at: () => this.playback.time,
      beforePreview: () => this.playback.pause(),
    });
    // A slider that is let go where it was taken reports no change, and its step is over all the same.
    window.addEventListener('pointerup', () => this.endGroup());
    window.addEventListener('pointerdown', () => { this.#tabbed = false; });
    // An arrow after a click would else choose the next radio button, too.
    window.addEventListener('keydown', (e) => ARROWS[e.code]?.[0] && this.onKey(e) && e.stopPropagation(), true);
  }

  get atEnd() { return this.playback.atEnd; }

  set(patch) {
    this.vEd = { ...this.vEd, ...patch };
    this.#app.setState({ vEd: this.vEd });
    this.redraw();
  }

  closeList() {
    if (this.vEd.openSel) this.set({ openSel: null });
  }

  // ---- what moves --------------------------------------------------------------------------

  /** For the few parts of the screen that show the playhead's time; returns the function that ends it. */
  subscribe(listener) {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  tell() { this.#listeners.forEach((listener) => listener()); }

  draw() {
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
    if (!this.key) return;
    const { time, playing } = this.playback;
    if (playing) this.timeline.reveal(time);
    this.stage.draw();
    this.timeline.drawPlayhead(time);
    this.tell();
  }

  /** Draws before the next frame is shown, however often it is asked until then. */
  redraw() {
    if (this.key) this.#frame ||= requestAnimationFrame(() => this.draw());
  }

  // ---- opening and leaving -----------------------------------------------------------------

  /** After every render: the editor follows the record whose video is on the screen. */
  sync() {
    const row = this.#app.vals.jobVideoTab ? this.#app.activeJob() : null;
    const key = row ? row.file : null;
    if (key !== this.key) {
      this.#leave();
      if (row) this.#open(row, key);
    }
    this.timeline.afterRender();
    this.playback.prepare();
  }

  /** Writes what waits to be written; rejects when a project stays unsaved. */
  flush() { return Promise.all([this.#projects.flush(), this.#looks.flush()]); }

  #leave() {
    if (!this.key) return;
    this.flush().catch(() => {});
    this.filters.leave();
    this.playback.end();
    this.stage.clear();
    this.background.follow();
    releaseThumbnails(this.thumbnails);
    if (this.p) this.#left = { key: this.key, source: this.p.source, steps: { past: this.past, future: this.future, found: this.found } };
    Object.assign(this, {
      key: null, p: null, info: null, trail: null, cam: null, tracks: null, thumbnails: NO_THUMBNAILS, music: new Map(), past: [], future: [],
    });
    this.#token = null;
    this.#group = null;
    this.set(CLOSED);
  }

  async #open(row, key) {
    const token = {};
    this.#token = token;
    this.key = key;
    this.thumbnails = { tiles: [], loading: true };
    this.#app.player.update({ floating: false });
    this.set({ status: 'loading' });
    /** Goes on only while this record is still the open one. */
    const ours = (reply) => Promise.resolve(reply).then((value) => (this.#token === token ? value : new Promise(() => {})));
    try {
      await this.#load(row, key, ours);
    } catch (error) {
      if (this.#token === token) this.set({ status: 'broken', problem: errorText(error, 300) });
    }
  }

  async #load(row, key, ours) {
    const { backend, videoDefaults } = this.#app;
    const optional = (reply) => reply.catch(() => null);
    await ours(optional(this.flush()));
    const info = await ours(backend.videoProjectGet(key));
    this.info = info;
    if (!info.source.exists) {
      this.set({ status: 'missing' });
      return;
    }
    ours(optional(backend.videoAudioTracks(key))).then((tracks) => {
      this.tracks = tracks;
      this.set({});
    });
    const [measures, camera, trailText, defaults] = await ours(Promise.all([
      measureVideo(this.#app, row, key, info),
      optional(backend.videoCameraInfo(key)),
      info.cursor && optional(backend.videoCursorRead(key)),
      videoDefaults.present(),
    ]));
    if (!measures) throw new Error(UNREADABLE);

    // An edit that couldn't be written is newer than the file.
    const unsaved = this.#projects.unsaved(key);
    const stored = unsaved || info.project;
    const facts = { ...info.source, ...measures };
    this.p = projectFor({ ...info, project: stored }, facts, info.defaults || defaults);
    this.found = { look: lookOf(this.p), defaults };
    if (this.#left.key === key && sameValue(this.#left.source, this.p.source)) Object.assign(this, this.#left.steps);
    this.trail = trailText ? parseTrail(trailText, this.p.source) : null;
    this.cam = camera && { url: backend.fileSrc(camera.path), w: camera.w, h: camera.h, offset_ms: camera.offset_ms };
    this.music = new Map((info.music || []).map((path) => [basename(path), path]));
    this.background.renewPhoto();
    this.background.follow(this.p.background);
    this.playback.begin();
    ours(optional(backend.videoFrameSteps(key))).then((steps) => steps && this.playback.knowFrames(steps));
    const newer = !!info.project?.newer;
    const isAnother = isOfAnotherVideo(stored, facts);
    const isNew = !info.project || newer || isAnother;
    this.set({ status: 'ready', newer, save: unsaved ? 'error' : isNew ? null : 'saved' });
    if (isAnother) {
      this.#app.addInfo('В файле теперь другое видео, поэтому правка начинается заново. Прежняя отложена и не пропадёт.');
    }
    await this.#showThumbnails(key, info);
  }

  async #showThumbnails(key, info) {
    const thumbnails = await loadThumbnails(this.#app.backend, key, this.p.source.ms).catch(() => NO_THUMBNAILS);
    if (this.info === info) this.thumbnails = thumbnails;
    else releaseThumbnails(thumbnails);
    this.set({});
  }

  // ---- editing -----------------------------------------------------------------------------

  /** The one way to change the project. Edits of one `group` are one undo step until the group ends. */
  edit(change, group = null) {
    const next = this.p && change(this.p);
    if (next === this.p) return;
    if (!withinLimits(next) && withinLimits(this.p)) {
      this.#app.addInfo('Слишком много кусков для одного ролика');
      return;
    }
    if (!group || group !== this.#group) this.past = [...this.past, this.p].slice(-UNDO_STEPS);
    this.#group = group;
    this.future = [];
    this.#take(next);
  }

  endGroup() { this.#group = null; }

  undo() { this.#travel(this.past, this.future, 'Отменено'); }
  redo() { this.#travel(this.future, this.past, 'Возвращено'); }

  #travel(from, to, told) {
    if (!from.length) return;
    this.endGroup();
    to.push(this.p);
    this.#take(from.pop());
    this.#tell(told);
  }

  /** What only the picture and the strip show, for a screen reader. Keys that are held change it many times a second. */
  #tell(text) {
    clearTimeout(this.#telling);
    this.#telling = setTimeout(() => this.#app.say(text), TELL_MS);
  }

  #tellTime(before = '') { this.#tell(before + timeText(this.playback.time, true)); }

  #take(p) {
    const before = this.p;
    this.p = p;
    this.playback.onEdit();
    this.background.follow(p.background);
    this.exports.forget(this.key);
    if (!this.vEd.newer) this.#projects.soon(this.key, p);
    if (!sameValue(lookOf(before), lookOf(p))) this.#saveLook();
    this.set({ rev: this.vEd.rev + 1 });
  }

  /** New recordings start with the look that was chosen last. One that was only tried, and taken back, wasn't chosen. */
  #saveLook({ newPhoto = false } = {}) {
    if (!this.p || this.vEd.newer) return;
    const look = lookOf(this.p);
    if (!newPhoto && sameValue(look, this.found.look)) this.#looks.soon(null, this.found.defaults);
    else this.#looks.soon(this.key, look, newPhoto);
  }

  // ---- selection and tools -----------------------------------------------------------------

  /** What is selected and still exists: {kind "piece", piece} or {kind: a lane, block}; else null. */
  get selected() {
    const { p, vEd: { sel } } = this;
    if (!p || !sel) return null;
    if (sel.kind === 'piece') {
      const piece = piecesOf(p).find(({ from, to }) => from === sel.from && to === sel.to);
      return piece ? { kind: 'piece', piece } : null;
    }
    const block = findBlock(p, sel.kind, sel.id);
    return block && { kind: sel.kind, block };
  }

  select(kind, id, { seeks = true } = {}) {
    this.set({ sel: { kind, id }, tab: kind === 'music' ? 'sound' : 'fx' });
    const block = this.selected?.block;
    const { time, segments } = this.playback;
    const first = block && firstShown(block, this.p, segments);
    if (!seeks || !block || (time > block.from && time >= first && time < block.to)) return;
    // A zoom is seen only once it has come in.
    this.playback.seek(block.ease ? block.from + Math.min(block.ease, (block.to - block.from) / 2) : first);
    this.timeline.reveal(this.playback.time);
  }

  togglePlay() {
    if (!this.playback.segments.length) return;
    if (this.playback.playing) this.#tellTime();
    this.#app.player.toggle();
  }

  split() {
    const before = this.p;
    this.edit((p) => splitAt(p, this.playback.time));
    this.#selectHere();
    if (this.p !== before) this.#tellTime('Разрезано: ');
  }

  /** As a click on the strip does: in a video that is cut, the piece under the playhead. A selected effect stays selected. */
  #selectHere() {
    const piece = piecesOf(this.p).length > 1 && !this.selected?.block && pieceAt(this.playback.time, this.p);
    if (piece) this.set({ sel: { kind: 'piece', ...piece } });
  }

  remove() {
    const { kind, piece, block } = this.selected || {};
    if (!kind) return;
    this.edit((p) => (piece ? withoutPiece(p, piece) : withoutBlock(p, kind, block.id)));
    this.set({ sel: null });
    this.#tell('Удалено');
  }

  setSpeed(change) {
    const piece = this.selected?.piece;
    if (piece) this.edit((p) => withSpeed(p, piece, change));
  }

  addBlock(kind, time, end, values) {
    const room = roomFor(this.p, kind, time, end);
    if (room.refusal) return;
    const id = freeBlockId(this.p, kind);
    this.edit((p) => withNewBlock(p, kind, { ...values, ...room, id }));
    this.select(kind, id);
    this.#tell(`Добавлено: ${timeText(room.from, true)} – ${timeText(room.to, true)}`);
  }

  #step(frames) {
    this.playback.pause();
    this.playback.seek(this.playback.time + (frames * 1000) / STEP_FPS);
    this.timeline.reveal(this.playback.time);
    this.#selectHere();
    this.#tellTime();
  }

  startCrop() {
    this.playback.pause();
    this.#app.closeJobSidebar();
    this.set({ crop: this.p.crop, sel: null });
  }

  endCrop(applies) {
    const { crop } = this.vEd;
    if (applies) this.edit((p) => withMembers(p, { crop }));
    this.set({ crop: null });
  }

  // ---- files of the user -------------------------------------------------------------------

  /** Asks for a file and copies it beside the record. Null when the user gave up, it was refused, or the record was left. */
  async #bring(pick, copy) {
    const { key } = this;
    const token = this.#token;
    try {
      const from = await pick();
      const reply = from && await copy(key, from);
      return this.#token === token ? reply : null;
    } catch (error) {
      this.#app.addError(errorText(error, 300));
      return null;
    }
  }

  async pickPhoto() {
    const { backend } = this.#app;
    const image = await this.#bring(() => backend.pickImage(), (key, from) => backend.videoBgImport(key, from));
    if (!image) return;
    // The photo before is gone from the disk, so undo must not ask for it.
    const renamed = (p) => withPart(p, 'background', { image });
    this.edit((p) => withPart(p, 'background', { kind: 'image', image }));
    this.past = this.past.map(renamed);
    this.future = this.future.map(renamed);
    this.background.renewPhoto();
    this.background.follow(this.p.background);
    this.#saveLook({ newPhoto: true });
    this.set({});
  }

  async #pickMusic() {
    const { backend } = this.#app;
    const music = await this.#bring(() => backend.pickAudio(), async (key, from) => {
      const copy = await backend.videoMusicImport(key, from);
      return { ...copy, dur: await soundLength(backend.fileSrc(copy.path)) };
    });
    if (music) this.music.set(music.file, music.path);
    return music && { file: music.file, name: music.name, dur: music.dur, offset: 0 };
  }

  /** Without an end the music fills the free time from there on. */
  async addMusic(time, end) {
    const music = await this.#pickMusic();
    if (!music) return;
    const free = end ?? (time < this.p.trim.end ? this.p.trim.end : Infinity);
    this.addBlock('music', time, Math.min(free, songEnd(time, music, this.p)), music);
  }

  async replaceMusic(id) {
    const music = await this.#pickMusic();
    const block = this.p && findBlock(this.p, 'music', id);
    if (!music || !block) return;
    const end = Math.max(block.from + MIN_BLOCK_MS, Math.round(songEnd(block.from, music, this.p)));
    this.edit((p) => withBlock(p, 'music', id, { ...music, to: Math.min(block.to, end) }));
  }

  /** The clean copy lacks the filters that worked during the recording, so they move into the chain, and out again. */
  setMicClean(on) {
    const live = normaliseChain(this.info.mic_live?.chain);
    const { mic } = this.p.sound.filters;
    let chain = mic;
    if (on && !mic.length) chain = live.map((filter) => cloneFilter(this.#app, filter, DEFAULTS_KEY, this.key));
    if (!on && sameValue(withoutIds(mic), withoutIds(live))) chain = [];
    this.edit((p) => withPart(withChain(p, 'mic', chain), 'sound', { mic_clean: on }));
  }

  // ---- export ------------------------------------------------------------------------------

  onExport(payload, quiet = false) { this.exports.onEvent(payload, quiet); }
  clearExportFail() { this.exports.forget(this.key, ['error']); }

  // ---- keys --------------------------------------------------------------------------------

  /** True when the key was the editor's. Keys go by their place, so that any layout works. */
  onKey(e) {
    if (e.code === 'Tab') this.#tabbed = true;
    const target = e.target.closest ? e.target : document.body;
    const isElsewhere = target.closest(TEXT_FIELDS) || this.#app.state.anchorPop || document.querySelector('[aria-modal="true"]');
    const action = this.p && !e.isComposing && !e.altKey && !isElsewhere && this.#keyAction(e, target);
    if (!action) return false;
    e.preventDefault();
    action();
    return true;
  }

  #keyAction({ code, ctrlKey, metaKey, shiftKey, repeat }, target) {
    const { openSel, crop } = this.vEd;
    if (ctrlKey || metaKey) return !crop && { KeyZ: () => (shiftKey ? this.redo() : this.undo()), KeyY: () => this.redo() }[code];
    if (code === 'Escape') {
      if (openSel) return () => this.closeList();
      return crop ? () => this.endCrop(false) : this.selected && (() => this.set({ sel: null }));
    }
    const push = this.#tabbed && ARROWS[code];
    if (push && target.closest('.ve-handles, .ve-stage.aims')) return () => this.stage.push(push, shiftKey);
    const direction = ARROWS[code]?.[0];
    if (push && direction && target.closest('.tl-block')) return () => this.timeline.push(direction, shiftKey);
    // A control that the mouse was on keeps the focus.
    const isControls = this.#tabbed && target.closest('[type="range"], [role="slider"], [role="radio"]');
    if (direction) return !isControls && (() => this.#step(direction * (shiftKey ? STEP_FPS : 1)));
    if (crop) return null;
    if (code === 'KeyS') return () => this.split();
    if (code === 'Space') return !openSel && !this.#tabbed && (() => repeat || this.togglePlay());
    return (code === 'Delete' || (IS_MAC && code === 'Backspace')) && (() => this.remove());
  }
}
