// The strip of thumbnails with what is trimmed, cut, sped up and selected. The whole recording is always there.
import { clamp } from '../common.js';
import { classes } from '../ds.js';
import { decimal } from '../format.js';
import { Icon, html } from '../util.js';
import { frameText } from '../video/time.js';
import { own } from './controls.js';
import { timelineLane, timelineScale, visiblePart } from './ruler.js';

const HALF_GAP = 2;
const CROWDED = 12;
const corners = (left, right) => [left, right, right, left].map((round) => (round ? 'var(--r-chip)' : '0')).join(' ');

/** Outside the kept range, so that the playhead never lies on it. */
export const trimHandle = ({ side, x, h = 48, time, dragging, onPointerDown }) => html`<div key=${side}
  class=${classes('tl-trim', side, dragging && 'on')} style=${{ left: side === 'start' ? x - 12 : x, height: h }} role="slider" data-tl-nohover
  aria-label=${side === 'start' ? 'Начало ролика' : 'Конец ролика'} aria-valuenow=${time} aria-valuetext=${frameText(time)}
  title="Потяните, чтобы подрезать" onPointerDown=${onPointerDown}></div>`;

function cutBlock({ x, w, h, label = 'вырезано', short, onRestore, radius }) {
  const text = w >= 140 ? label : w >= 72 && short;
  return html`<div class=${classes('tl-out', 'gone', w <= 32 && 'narrow')} style=${{ left: x, width: Math.max(2, w), height: h, borderRadius: radius }}>${
    onRestore && html`<button type="button" title="Вернуть кусок" aria-label=${`Вернуть: ${label}`} data-tl-nohover onPointerDown=${own()}
      onClick=${own(onRestore)}>${Icon('i-undo', 14)}</button>`}${text && html`<span>${text}</span>`}</div>`;
}

const timelinePiece = ({ x, w, h, on, label, radius }) => on && html`<div class="tl-chosen"
  style=${{ left: x, width: Math.max(2, w), height: h, borderRadius: radius }}>${label && w >= 48 && html`<span>${label}</span>`}</div>`;

const speedMark = ({ x, w, speed, mute }) => html`<div class="tl-speed" style=${{ left: x, width: w }}>${
  w >= 26 && html`<span>${speed !== 1 && `×${decimal(speed)}`}${mute && (speed === 1 || w >= 52) && Icon('i-mute', 12)}</span>`}</div>`;

/** The ends of the drawn pieces. Among crowded splits some are left out, or their gaps would leave nothing of the strip. */
function pieceBounds(splits, ms, x) {
  const bounds = [0];
  const inside = splits.filter((t) => t > 0 && t < ms).sort((a, b) => a - b);
  inside.forEach((t, i) => {
    if (x(t) - x(bounds.at(-1)) >= CROWDED || x(inside[i + 1] ?? ms) - x(t) >= CROWDED) bounds.push(t);
  });
  return [...bounds, ms];
}

/** The strip's pieces between its splits, cut to the visible part: pixels, and whether an end is rounded. */
export function stripPieces({ ms, width, splits = [], trim = { start: 0, end: ms }, view }) {
  const { x } = timelineScale(ms, width);
  const { l, r } = visiblePart(view, width);
  const bounds = pieceBounds(splits, ms, x);
  return bounds.slice(1).map((to, i) => {
    const [first, last] = [i === 0, i === bounds.length - 2];
    const [left, right] = [x(bounds[i]) + (first ? 0 : HALF_GAP), x(to) - (last ? 0 : HALF_GAP)];
    return {
      from: bounds[i], left: Math.max(left, l), right: Math.min(right, r),
      roundLeft: left >= l && !(first && trim.start <= 0), roundRight: right <= r && !(last && trim.end >= ms),
    };
  }).filter(({ left, right }) => right - left >= 1);
}

function thumbnails({ left, right }, { tiles, tileMs, tileW, still, scale }) {
  if (!tiles.length) return html`<i class="flat"></i>`;
  const first = Math.floor(left / tileW);
  return Array.from({ length: Math.ceil(right / tileW) - first }, (_, i) => {
    const slot = first + i;
    const t = scale.ms((slot + 0.5) * tileW);
    const frozen = scale.ms(slot * tileW) > still;  // all of it: the sound may end a little later than the picture
    const tile = tiles[frozen ? tiles.length - 1 : clamp(Math.floor(t / tileMs), 0, tiles.length - 1)];
    return html`<i key=${slot} class=${frozen ? 'frozen' : ''} style=${{ left: slot * tileW - left, width: tileW, backgroundImage: `url("${tile}")` }}></i>`;
  });
}

function stripPiece(piece, strip) {
  const { left, right, roundLeft, roundRight } = piece;
  const { scale, ms, h, trim, cuts, speeds, selected } = strip;
  /** Draws those of the spans that reach into this piece, in the piece's own pixels. */
  const over = (spans, draw) => spans.map((span) => {
    const [a, b] = [Math.max(scale.x(span.from), left), Math.min(scale.x(span.to), right)];
    const isInside = b > a || (b === a && a > left && b < right && span.to > span.from);
    return isInside && draw({ ...span, x: a - left, w: b - a, h, radius: corners(roundLeft && a === left, roundRight && b === right) });
  }).filter(Boolean);
  const trimmedOff = ({ x, w, radius }) => html`<div class="tl-out" style=${{ left: x, width: w, borderRadius: radius }}></div>`;
  return html`<div class="tl-piece" key=${piece.from} style=${{ left, width: right - left, borderRadius: corners(roundLeft, roundRight) }}><div
    class="tiles">${thumbnails(piece, strip)}</div>${over(speeds, speedMark)}${
    over([{ from: 0, to: trim.start }, { from: trim.end, to: ms }], trimmedOff)}${over(cuts, cutBlock)}${
    over(selected ? [{ ...selected, on: true }] : [], timelinePiece)}</div>`;
}

function stripNote({ tiles, loading, still, scale, width }, view) {
  const { l, r } = visiblePart(view, width);
  const note = (left, text) => html`<span class="tl-note" style=${{ left, width: r - left }}>${text}</span>`;
  if (!tiles.length) return loading !== false && note(l, 'Готовлю миниатюры…');
  const tail = Math.max(l, scale.x(still));
  return r - tail >= 64 && note(tail, 'стоп-кадр');
}

export function timelineStrip(o) {
  const { h = 48, tileMs = 10000, aspect = 16 / 9, cuts = [], speeds = [], splits, selected, loading, view } = o;
  const [ms, width] = [Math.max(1, o.ms), Math.max(1, o.width)];
  const trim = o.trim || { start: 0, end: ms };
  const strip = {
    ms, width, h, trim, cuts, speeds, selected, loading, tileMs, tiles: o.tiles || [], scale: timelineScale(ms, width),
    tileW: Math.max(16, Math.round(h * aspect)), still: Number.isFinite(o.stillMs) && o.stillMs < ms ? o.stillMs : Infinity,
  };
  return html`<div class=${classes('tl-strip', splits?.some((t) => t > 0 && t < ms) && 'many')} style=${timelineLane(h)}>${
    stripPieces({ ms, width, splits, trim, view }).map((piece) => stripPiece(piece, strip))}${stripNote(strip, view)}</div>`;
}
