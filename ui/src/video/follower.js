// A media element that runs beside the recording's: a sound track, music, the camera.
import { clamp } from '../common.js';
import { warmUp } from '../player/warm-up.js';
import { IS_WEBKIT_GTK } from '../util.js';

const TOLERANCE_MS = 80;
// After a seek an element needs a moment until its time means something.
const SETTLING_MS = 700;
const LONGEST_LEAD_MS = 400;
const JUMP_MS = 1500;

export class Follower {
  #soughtAt = -Infinity;
  #standsAt = null;
  /** A seek takes time while the leader runs on, so it aims ahead by what the last one fell short. */
  #lead = 0;
  #isMeasured = true;
  #misses = 0;
  #stopWarmUp = null;

  constructor(element) {
    this.element = element;
    if (!IS_WEBKIT_GTK || !(element instanceof HTMLAudioElement)) return;
    element.addEventListener('loadedmetadata', () => {
      this.#stopWarmUp = warmUp(element, () => { this.#stopWarmUp = null; });
    });
  }

  pause() {
    if (!this.element.paused && !this.#stopWarmUp) this.element.pause();
  }

  /** Shows the frame of a time; the newest wish waits for a seek that is under way. */
  stand(ms) {
    const { element } = this;
    this.pause();
    if (!element.readyState || element.seeking || this.#standsAt === ms) return;
    this.#standsAt = ms;
    element.currentTime = ms / 1000;
  }

  run(ms, rate) {
    const { element } = this;
    if (!element.readyState || element.seeking || this.#stopWarmUp) return;
    if (ms >= element.duration * 1000 - TOLERANCE_MS) {
      this.pause();
      return;
    }
    this.#standsAt = null;
    if (element.playbackRate !== rate) element.playbackRate = rate;
    this.#keepUp(ms, rate);
    if (element.paused) element.play().catch(() => {});
  }

  #keepUp(ms, rate) {
    const { element } = this;
    const behind = (ms - element.currentTime * 1000) / rate;
    const startsAnew = element.paused || Math.abs(behind) > JUMP_MS;
    // On a busy machine seeks keep missing; the longer waits between them let it be heard all the same.
    if (!startsAnew && performance.now() - this.#soughtAt < SETTLING_MS * 2 ** Math.min(this.#misses, 3)) return;
    if (!startsAnew && !this.#isMeasured) this.#lead = clamp(this.#lead + behind, 0, LONGEST_LEAD_MS);
    this.#isMeasured = Math.abs(behind) <= TOLERANCE_MS;
    this.#misses = this.#isMeasured || startsAnew ? 0 : this.#misses + 1;
    if (this.#isMeasured) return;
    element.currentTime = (ms + this.#lead * rate) / 1000;
    this.#soughtAt = performance.now();
  }
}
