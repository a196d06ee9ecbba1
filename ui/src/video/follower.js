// A media element that runs beside the recording's: a sound track, music, the camera.
import { clamp } from '../video-timeline.js';

const TOLERANCE_MS = 80;
// After a seek an element needs a moment until its time means something.
const SETTLING_MS = 700;
const LONGEST_LEAD_MS = 400;

export class Follower {
  #soughtAt = -Infinity;
  #standsAt = null;
  /** A seek takes time while the leader runs on, so it aims ahead by what the last one fell short. */
  #lead = 0;
  #isMeasured = true;

  constructor(element) { this.element = element; }

  pause() {
    if (!this.element.paused) this.element.pause();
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
    if (!element.readyState || element.seeking) return;
    if (ms >= element.duration * 1000 - TOLERANCE_MS) {
      this.pause();
      return;
    }
    this.#standsAt = null;
    if (element.playbackRate !== rate) element.playbackRate = rate;
    const behind = (ms - element.currentTime * 1000) / rate;
    const hasSettled = performance.now() - this.#soughtAt > SETTLING_MS;
    if (hasSettled && !this.#isMeasured && !element.paused) this.#lead = clamp(this.#lead + behind, 0, LONGEST_LEAD_MS);
    this.#isMeasured ||= hasSettled || element.paused;
    if (Math.abs(behind) > TOLERANCE_MS && (hasSettled || element.paused)) {
      element.currentTime = (ms + this.#lead * rate) / 1000;
      this.#soughtAt = performance.now();
      this.#isMeasured = false;
    }
    if (element.paused) element.play().catch(() => {});
  }
}
