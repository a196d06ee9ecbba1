// Where a video's sound begins late, the web view's clock leaps to the first sound and stands there until the picture has
// come that far.
import { IS_WEBKIT_GTK } from '../util.js';
import { frameTime } from './frames.js';

const LEEWAY_SEC = 0.3;

/** Gives a function that tells the element's time as the picture has it. */
export function pictureClock(element) {
  if (!IS_WEBKIT_GTK) return () => element.currentTime;
  let [from, since, stands] = [0, 0, true];
  const go = (time, paused) => { [from, since, stands] = [time, performance.now(), paused]; };
  const read = () => {
    if (stands) return from;
    const { currentTime, playbackRate } = element;
    if (currentTime <= from + ((performance.now() - since) / 1000) * playbackRate + LEEWAY_SEC) return currentTime;
    const shown = frameTime(element);
    return shown < currentTime ? shown : currentTime;
  };
  element.addEventListener('emptied', () => go(0, true));
  element.addEventListener('seeking', () => go(element.currentTime, element.paused));
  element.addEventListener('ratechange', () => go(read(), element.paused));
  element.addEventListener('play', () => go(from, false));
  element.addEventListener('pause', () => go(read(), true));
  return read;
}
