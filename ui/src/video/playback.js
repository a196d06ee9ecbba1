// Plays the clip out of the recording: jumps over cuts, changes the speed, and keeps stage and sound at the moment.
import { INTO_FRAME_MS, STEP_FPS, blockAt, exportMoment, frameStart, outSegments, snapTime } from '../video-timeline.js';
import { Sound } from './sound.js';

const FRAME_MS = 1000 / STEP_FPS;
// A hidden window draws no frames, and its sound must leave out the cuts all the same.
const LONGEST_WAIT_MS = 60;

export class Playback {
  /** Of the project as it is now. */
  segments = [];

  #editor;
  #player;
  #sound;
  #leave = null;
  #running = false;
  #cancelTick = null;
  /** The playhead while paused; the element stands at the export's frame nearest to it. */
  #held = 0;
  #sought = null;
  /** Where frames last unequally long: when each begins. */
  #frames = null;
  #jumpedTo = null;

  constructor(editor, app) {
    this.#editor = editor;
    this.#player = app.player;
    this.#sound = new Sound(editor, app);
  }

  get playing() { return this.#running; }
  get time() {
    if (!this.#running) return this.#held;
    // The element tells the time before a seek for a moment longer.
    return this.#player.element.seeking && this.#sought !== null ? this.#sought : this.#player.mediaTime * 1000;
  }
  get atEnd() { return !this.#running && this.#held > (this.segments.at(-1)?.to ?? 0) - 2 * FRAME_MS; }

  /** The time whose picture the stage shows. */
  get moment() { return this.#running ? this.time : exportMoment(this.#held, this.#editor.p, this.segments); }

  begin() {
    const { p } = this.#editor;
    this.#held = Math.max(p.trim.start, snapTime(this.#player.mediaTime * 1000, p));
    this.#sought = null;
    this.#player.beforePlay = () => {
      if (this.atEnd) this.seek(this.segments[0]?.from ?? 0);
      if (this.#sought < this.#held - FRAME_MS) this.#place(this.#held);
    };
    this.#leave = this.#player.subscribe(() => this.#onPlayer());
    this.onEdit();
    this.#onPlayer();
  }

  end() {
    this.#leave?.();
    this.#leave = null;
    this.#cancelTick?.();
    this.#running = false;
    this.#held = 0;
    this.#frames = null;
    this.#player.beforePlay = null;
    this.#player.pause();
    this.#player.element.playbackRate = 1;
    this.#sound.close();
  }

  onEdit() {
    this.segments = outSegments(this.#editor.p);
    if (!this.#running) this.#stand();
  }

  /** `steps` are the ms from each frame to the next, beginning at 0. */
  knowFrames(steps) {
    let t = 0;
    this.#frames = Float64Array.from(steps, (step) => { t += step; return t; });
    if (!this.#running) this.#stand();
  }

  prepare() {
    if (this.#leave && !this.#running) this.#sound.prepare(this.#held);
  }

  pause() { this.#player.pause(); }

  seek(t) {
    this.#held = snapTime(t, this.#editor.p);
    this.#jumpedTo = null;
    if (this.#running) this.#place(this.#held);
    else this.#stand();
    this.#editor.redraw();
  }

  #place(t) {
    this.#sought = t;
    // At the very end the element would count as ended and show nothing new.
    this.#player.seekMedia(Math.min(t + INTO_FRAME_MS, this.#editor.p.source.ms - FRAME_MS / 2) / 1000);
  }

  /** A seek into a frame that lasts longer than others ends at the next one, so it goes to where the frame begins. */
  #stand() {
    const { moment } = this;
    // What plays in place of the file has even frames.
    const t = this.#frames && !this.#player.state.isCopy ? frameStart(this.#frames, moment) : moment;
    if (t !== this.#sought) this.#place(t);
  }

  #onPlayer() {
    if (this.#player.playing === this.#running) return;
    const { time } = this;
    this.#running = this.#player.playing;
    this.#cancelTick?.();
    if (this.#running) {
      this.#tick();
    } else {
      this.#sound.pause();
      this.#sought = null;
      this.seek(time);
    }
  }

  /** The segment that plays at `t`. Between two it jumps on, a frame early so that nothing of a cut is seen. */
  #advance(t) {
    const here = blockAt(this.segments, t);
    if (here && t + FRAME_MS * here.speed < here.to) return here;
    const next = this.segments.find(({ from }) => from > t);
    if (next && next.from === here?.to) return here;
    if (!next) {
      this.#player.pause();
      this.seek(this.segments.at(-1)?.to ?? t);
    } else if (this.#jumpedTo !== next.from) {
      // The element may land a little early; that is no reason to jump again.
      this.#jumpedTo = next.from;
      this.#place(next.from);
    }
    return next;
  }

  #tick() {
    const { element } = this.#player;
    if (!element.seeking) this.#sought = null;
    const segment = element.seeking ? blockAt(this.segments, this.time) : this.#advance(this.time);
    if (!this.#running) return;
    if (segment && element.playbackRate !== segment.speed) element.playbackRate = segment.speed;
    this.#sound.follow(this.time, segment);
    this.#editor.draw();
    this.#awaitFrame();
  }

  /** Not by the video's own frames: a still screen has none, and without a graphics card the web view never tells of them. */
  #awaitFrame() {
    const tick = () => {
      this.#cancelTick();
      this.#tick();
    };
    const frame = requestAnimationFrame(tick);
    const timer = setTimeout(tick, LONGEST_WAIT_MS);
    this.#cancelTick = () => {
      clearTimeout(timer);
      cancelAnimationFrame(frame);
    };
  }
}
