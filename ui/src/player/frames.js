// The web view calls a seek done before the frame is there: on a busy machine that comes half a second later. And of the
// seeks that follow a pause one is lost now and then. So a paused element is watched until it holds the frame of its time.
import { IS_WEBKIT_GTK } from '../util.js';

const LOOK_EVERY_MS = 30;
const LOST_AFTER = 30; // looks
const STUCK_AFTER_MS = 2000;
const MOST_REPEATS = 2; // behind a video's last frame no seek finds one
const TOLERANCE_SEC = 0.005;
const FAR_SEC = 0.5; // where pictures are reordered, the right one's time stamp is a little later than its time

/** The time in seconds of the frame that an element holds, which after a seek is the time sought; NaN while there is none. */
export function frameTime(element) {
  try {
    const frame = new VideoFrame(element);
    const { timestamp } = frame;
    frame.close();
    return timestamp / 1e6;
  } catch {
    return NaN;
  }
}

/** The web view shows such a video pale. Null while there is no frame, which on a busy machine may come after "canplay". */
export function isHdr(element) {
  if (!window.VideoFrame) return false;
  try {
    const frame = new VideoFrame(element);
    const { transfer } = frame.colorSpace;
    frame.close();
    return transfer === 'pq' || transfer === 'hlg';
  } catch {
    return null;
  }
}

/**
 * At its end a paused film puts a seek off until it plays, unless the same place is asked for again. The web view leaves out a second
 * `currentTime` as needless, but not after a `fastSeek`.
 */
export function seekFromEnd(element, time) {
  // Another film may have come meanwhile: then that one's own place is asked for twice.
  element.addEventListener('seeking', () => { element.currentTime += 0; }, { once: true });
  element.fastSeek(time);
}

/**
 * Sends "frameshown" when a frame has come after a seek, and repeats a seek that was lost. The web view doesn't find a picture
 * that stands for seconds: it shows the next one, or keeps the one before where there is none. And a seek from a pause where only
 * the sound or only the picture is left may never end. "framemissed" tells both, and may be wrong.
 */
export function watchFrames(element) {
  if (!IS_WEBKIT_GTK) return;
  let timer = 0;
  let wanted = 0;
  let repeats = 0;
  let left = NaN; // the time of the frame that was there before the seek
  const tell = (event) => element.dispatchEvent(new Event(event));
  const look = (looks, before) => {
    const { paused, videoWidth, currentTime, duration } = element;
    const time = frameTime(element);
    if (time !== before) tell('frameshown');
    const isLater = time > currentTime + FAR_SEC;
    const wasThere = time >= left && time < left + 1; // a moment more may have been played before the seek
    if (isLater && !wasThere) {
      tell('framemissed');
      return;
    }
    if (!videoWidth || (paused ? Math.abs(time - wanted) < TOLERANCE_SEC : !isLater)) return;
    if (looks < LOST_AFTER) {
      timer = setTimeout(look, LOOK_EVERY_MS, looks + 1, time);
    } else if (paused && repeats < MOST_REPEATS) {
      repeats += 1;
      element.currentTime = wanted;
    } else if (paused && Math.abs(time - wanted) > FAR_SEC && wanted < duration - FAR_SEC) {
      tell('framemissed');
    }
  };
  element.addEventListener('seeking', () => {
    clearTimeout(timer);
    const { currentTime } = element;
    if (currentTime !== wanted) repeats = 0;
    wanted = currentTime;
    left = frameTime(element);
    timer = setTimeout(tell, STUCK_AFTER_MS, 'framemissed');
  });
  element.addEventListener('seeked', () => {
    clearTimeout(timer);
    look(0, NaN);
  });
  element.addEventListener('emptied', () => clearTimeout(timer));
}
