// What was said before a call's picture began is only in the record's own sound.
const NEAR_SEC = 0.5;

/**
 * Plays a sound from one second to another, tells its time and calls `onEnd`. Returns the function that ends it early.
 * Each time it is loaded anew: of an element that waits paused, the clock may go wrong (see warm-up.js).
 */
export function playOpening(address, from, until, { onTime, onPause, onEnd }) {
  const sound = new Audio(address);
  const watching = new AbortController();
  let timer = 0;
  const stop = () => {
    watching.abort();
    clearTimeout(timer);
    sound.pause();
    sound.removeAttribute('src');
    sound.load();
  };
  const end = () => {
    stop();
    onEnd();
  };
  const handlers = {
    timeupdate: () => {
      const left = until - sound.currentTime;
      clearTimeout(timer);
      if (left < NEAR_SEC) timer = setTimeout(end, left * 1000);
      onTime(sound.currentTime);
    },
    pause: () => sound.ended || onPause(),  // by a media key
    ended: end,
    error: end,
  };
  for (const [event, handler] of Object.entries(handlers)) sound.addEventListener(event, handler, { signal: watching.signal });
  sound.currentTime = from;
  sound.play().catch(() => {});
  return stop;
}
