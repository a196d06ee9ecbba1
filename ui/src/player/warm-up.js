import { frameTime } from './frames.js';

// The sound library of Debian 12 (libpulse 16.1) lets the clock of a stream run that was opened paused: an element that
// is first played a minute after it was loaded stands still for a minute. One that has played once is safe.

// A stream that is paused again sooner than this now and then keeps a clock that is wrong for good.
const PLAYED_SEC = 0.2;
const LIMIT_MS = 15000;  // for what can't play at all; a busy machine needs some seconds
const POLL_MS = 10;
const FALLING_SILENT_MS = 80;

// Without a graphics card the video library waits for the page to paint a frame. A pause at that moment waits for the library,
// and the page stands still for good. So it comes right after a frame that was in time: the next one isn't due yet.
const IN_TIME_SEC = 0.015;
const FRAME_LIMIT_MS = 500;

const LOOK_EVERY_MS = 500;
const STANDS_MS = 3000;

/**
 * Plays a freshly loaded element without sound for a moment, pauses it and calls `done`.
 * The function that it returns ends this early, without either.
 */
export function warmUp(element, done) {
  const [from, began] = [element.currentTime, performance.now()];
  let timer = 0;
  let movedAt = Infinity;  // the wrong clock leaps ahead at its start: what it shows isn't what was played
  let playedAt = Infinity;
  let shown = NaN;
  const stop = () => {
    clearTimeout(timer);
    element.muted = false;
  };
  const finish = () => {
    stop();
    done();
  };
  const mayPause = (now) => {
    if (!element.videoWidth || now >= playedAt + FRAME_LIMIT_MS) return true;
    const before = shown;
    shown = frameTime(element);
    return shown > before && Math.abs(element.currentTime - shown) < IN_TIME_SEC;
  };
  const watch = () => {
    const now = performance.now();
    if (element.currentTime > from) movedAt = Math.min(movedAt, now);
    const hasPlayed = element.currentTime >= from + PLAYED_SEC && now >= movedAt + PLAYED_SEC * 1000;
    if (hasPlayed) playedAt = Math.min(playedAt, now);
    const goesOn = !(hasPlayed && mayPause(now)) && element.readyState && !element.ended && now - began < LIMIT_MS;
    if (!goesOn) element.pause();
    timer = goesOn ? setTimeout(watch, POLL_MS) : setTimeout(finish, FALLING_SILENT_MS);
  };
  element.muted = true;
  element.play().catch(() => {});
  watch();
  return stop;
}

/**
 * Calls `renew` when the element should play and stands still all the same: neither a seek nor a pause mends such a clock.
 * Returns the function that ends the watch.
 */
export function watchClock(element, renew) {
  let time = NaN;
  let frame = NaN;
  let since = 0;
  const look = () => {
    const { currentTime, readyState, seeking, paused, ended } = element;
    // Before a late sound only the picture moves. After a seek from its end the element doesn't tell of enough data again.
    const before = frame;
    frame = currentTime === time ? frameTime(element) : NaN;
    const stands = currentTime === time && (frame === before || Number.isNaN(before + frame)) && readyState >= element.HAVE_FUTURE_DATA && !seeking && !paused && !ended;
    const now = performance.now();
    if (stands && now - since < STANDS_MS) return;
    [time, since] = [currentTime, now];
    if (stands) renew();
  };
  const timer = setInterval(look, LOOK_EVERY_MS);
  return () => clearInterval(timer);
}
