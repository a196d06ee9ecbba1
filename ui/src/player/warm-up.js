// The sound library of Debian 12 (libpulse 16.1) lets the clock of a stream run that was opened paused: an element that
// is first played a minute after it was loaded stands still for a minute. One that has played once is safe.

// A stream that is paused again sooner than this now and then keeps a clock that is wrong for good.
const PLAYED_SEC = 0.2;
const LIMIT_MS = 15000;  // for what can't play at all; a busy machine needs some seconds
const POLL_MS = 10;
const FALLING_SILENT_MS = 80;

/**
 * Plays a freshly loaded element without sound for a moment, pauses it and calls `done`.
 * The function that it returns ends this early, without either.
 */
export function warmUp(element, done) {
  const [from, began] = [element.currentTime, performance.now()];
  let timer = 0;
  const stop = () => {
    clearTimeout(timer);
    element.muted = false;
  };
  const finish = () => {
    stop();
    done();
  };
  const watch = () => {
    const goesOn = element.currentTime < from + PLAYED_SEC && element.readyState && !element.ended && performance.now() - began < LIMIT_MS;
    if (!goesOn) element.pause();
    timer = goesOn ? setTimeout(watch, POLL_MS) : setTimeout(finish, FALLING_SILENT_MS);
  };
  element.muted = true;
  element.play().catch(() => {});
  watch();
  return stop;
}
