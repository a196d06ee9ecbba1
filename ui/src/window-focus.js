// Who comes back to the window hears of it as a whole, but not where in it the keyboard is: the web view tells a screen reader
// only of a focus that moves. The page itself isn't told: fields are saved by leaving them.
import { goTo, placeNow } from './late-keys.js';

const NEWS = ['blur', 'focusout', 'focus', 'focusin'];
const keepBack = (event) => event.stopImmediatePropagation();

export function tellFocusOfWindow() {
  window.addEventListener('focus', () => {
    const place = placeNow();
    if (place.element === document.body) return;
    for (const name of NEWS) window.addEventListener(name, keepBack, true);
    place.element.blur();
    goTo(place);
    for (const name of NEWS) window.removeEventListener(name, keepBack, true);
  });
}
