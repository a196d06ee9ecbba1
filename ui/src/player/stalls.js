// The web view sometimes stands still in a stream although it holds what comes next, most often when a seek meets
// the arrival of a segment. It says nothing then, so this looks for itself.

const LOOK_EVERY_MS = 250;
const ENOUGH_AHEAD_SEC = 0.5;
const NUDGE_SEC = 0.001;

// After so many looks without a move. They grow apart: on a slow machine a seek must still be able to finish.
const NUDGE_AT = [4, 12];
const GIVE_UP_AT = 32;

function holdsWhatComes({ buffered, currentTime }) {
  return Array.from({ length: buffered.length }, (_, i) => i)
    .some((i) => buffered.start(i) <= currentTime + ENOUGH_AHEAD_SEC && buffered.end(i) >= currentTime + ENOUGH_AHEAD_SEC);
}

/** One look at the element. `giveUp` is called when nudging doesn't help. */
export function stallLook(element, giveUp) {
  let place = 0;
  let looks = 0;
  let hadFrame = false;
  return () => {
    hadFrame ||= element.readyState >= element.HAVE_CURRENT_DATA;
    const wantsToMove = !hadFrame || element.seeking || (!element.paused && !element.ended);
    if (!wantsToMove || Math.abs(element.currentTime - place) > 10 * NUDGE_SEC) {
      place = element.currentTime;
      looks = 0;
    } else if (holdsWhatComes(element)) {
      looks += 1;
      if (hadFrame && NUDGE_AT.includes(looks)) element.currentTime += NUDGE_SEC;
      if (looks === GIVE_UP_AT) giveUp();
    }
  };
}

/** Returns the function that ends it. */
export function watchStalls(element, giveUp) {
  const timer = setInterval(stallLook(element, giveUp), LOOK_EVERY_MS);
  return () => clearInterval(timer);
}
