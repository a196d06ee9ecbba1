// The rectangle {x, y, w, h} of the region's selection, in CSS pixels of a window of the size {w, h}.
import { clamp } from './common.js';

const SHORTEST_SIDE = 64;
const GAP = 10;
const EDGE = 8;

const even = (value) => Math.max(0, value) & ~1;
const scaled = ({ x, y, w, h }, factor) => ({
  x: Math.round(x * factor), y: Math.round(y * factor), w: Math.round(w * factor), h: Math.round(h * factor),
});

/** Between two corners, cut to the window. */
export function spanned(from, to, bounds) {
  const [left, right] = [Math.min(from.x, to.x), Math.max(from.x, to.x)].map((x) => clamp(x, 0, bounds.w));
  const [top, bottom] = [Math.min(from.y, to.y), Math.max(from.y, to.y)].map((y) => clamp(y, 0, bounds.h));
  return { x: left, y: top, w: right - left, h: bottom - top };
}

export function moved(rect, by, bounds) {
  const [w, h] = [Math.min(rect.w, bounds.w), Math.min(rect.h, bounds.h)];
  return { x: clamp(rect.x + by.x, 0, bounds.w - w), y: clamp(rect.y + by.y, 0, bounds.h - h), w, h };
}

/** `handle` names the edges that move: "n", "se". They may cross. */
export function resized({ x, y, w, h }, handle, by, bounds) {
  const shift = (edge, amount) => (handle.includes(edge) ? amount : 0);
  return spanned({ x: x + shift('w', by.x), y: y + shift('n', by.y) }, { x: x + w + shift('e', by.x), y: y + h + shift('s', by.y) }, bounds);
}

/** On the whole desktop; null for one so small that it was a stray click. */
export function desktopRegion(rect, { unit, origin }) {
  const { x, y, w, h } = scaled(rect, unit);
  return Math.min(w, h) < SHORTEST_SIDE ? null : { x: x + origin.x, y: y + origin.y, w, h };
}

/** The size in real pixels, and in the video where that is smaller. */
export function sizeTexts(rect, { px, maxHeight }) {
  const pixels = scaled(rect, px);
  const [w, h] = [even(pixels.w), even(pixels.h)];
  const shrinks = maxHeight > 0 && h > maxHeight;
  return [`${w} × ${h}`, shrinks ? ` · в ролике ${even(Math.floor((w * maxHeight) / h))} × ${even(maxHeight)}` : ''];
}

/** Under the rectangle's right corner; without room above it, else inside. */
export function barPlace(rect, bar, bounds) {
  const [below, above, inside] = [rect.y + rect.h + GAP, rect.y - bar.h - GAP, rect.y + rect.h - bar.h - GAP];
  const y = below + bar.h <= bounds.h - EDGE ? below : above >= EDGE ? above : inside;
  return { x: clamp(rect.x + rect.w - bar.w, EDGE, bounds.w - bar.w - EDGE), y: clamp(y, EDGE, bounds.h - bar.h - EDGE) };
}
