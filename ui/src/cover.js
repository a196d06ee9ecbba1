// What the pages that cover a monitor share: the picker and the selection of a region.
import { $ } from './small-window.js';

function place(element, { x, y, w, h }) {
  element.hidden = w <= 0 || h <= 0;
  Object.assign(element.style, { left: `${x}px`, top: `${y}px`, width: `${w}px`, height: `${h}px` });
}

/** Dims all but the rectangle; null: everything. */
export function showBox(rect) {
  const { x, y, w, h } = rect ?? { x: 0, y: 0, w: 0, h: 0 };
  const [right, bottom] = [x + w, y + h];
  const around = [
    { x: 0, y: bottom, w: innerWidth, h: innerHeight - bottom }, { x: 0, y: 0, w: innerWidth, h: y },
    { x: 0, y, w: x, h }, { x: right, y, w: innerWidth - right, h },
  ];
  place($('box'), { x, y, w, h });
  around.forEach((part, i) => place($('shade').children[i], part));
}

/** `top`: the height of the desktop's bar, which the hint stays below. */
export function showHint(text, top = 0) {
  $('hint').textContent = text;
  $('tip').style.top = `${Math.max(28, top + 12)}px`;
}

export function cancelWith(cancel) {
  window.addEventListener('contextmenu', (event) => event.preventDefault());
  window.addEventListener('mousedown', (event) => event.button === 2 && cancel());
  window.addEventListener('keydown', (event) => event.key === 'Escape' && cancel());
}
