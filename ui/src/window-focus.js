// Who comes back to the window hears of it as a whole, but not where in it the keyboard is: the web view tells a screen reader
// only of a focus that moves.
import { goTo, placeNow } from './late-keys.js';

export function tellFocusOfWindow() {
  window.addEventListener('focus', () => {
    const place = placeNow();
    if (place.element === document.body) return;
    place.element.blur();
    goTo(place);
  });
}
