// What the pages that cover a monitor share: the picker and the selection of a region.
import { $, sayOfWindow } from './small-window.js';

export function place(element, { x, y, w, h }) {
  element.hidden = w <= 0 || h <= 0;
  Object.assign(element.style, { left: `${x}px`, top: `${y}px`, width: `${w}px`, height: `${h}px` });
}

/** `top`: the height of the desktop's bar, which the hint stays below. */
export function showHint(text, top = 0) {
  $('hint').textContent = text;
  $('tip').style.top = `${Math.max(28, top + 12)}px`;
}

/** A window without a control to focus: a screen reader would tell only its title. */
export function sayHint() {
  window.addEventListener('focus', () => sayOfWindow($('tip').innerText));
}

export function cancelWith(cancel) {
  window.addEventListener('contextmenu', (event) => event.preventDefault());
  window.addEventListener('mousedown', (event) => event.button === 2 && cancel());
  window.addEventListener('keydown', (event) => event.key === 'Escape' && cancel());
}
