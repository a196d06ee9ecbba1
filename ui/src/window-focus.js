// Who comes back to the window hears of it as a whole, but not where in it the keyboard is: the web view tells a screen reader
// only of a focus that moves. The page itself isn't told: fields are saved by leaving them.
import { goTo, placeNow } from './late-keys.js';
import { invokeQuietly } from './native.js';

const NEWS = ['blur', 'focusout', 'focus', 'focusin'];
const keepBack = (event) => event.stopImmediatePropagation();

let halfTyped = null;  // the field that would save its text (event "change") if it was left now

function tellFocus() {
  const place = placeNow();
  if (place.element === document.body) return;
  if (place.element === halfTyped) {
    invokeQuietly('say', { text: halfTyped.ariaLabel });
    return;
  }
  for (const name of NEWS) window.addEventListener(name, keepBack, true);
  place.element.blur();
  goTo(place);
  for (const name of NEWS) window.removeEventListener(name, keepBack, true);
}

export function tellFocusOfWindow() {
  window.addEventListener('input', ({ target }) => { halfTyped = target.matches('input, textarea') ? target : null; }, true);
  window.addEventListener('change', () => { halfTyped = null; }, true);
  window.addEventListener('focus', tellFocus);
}
