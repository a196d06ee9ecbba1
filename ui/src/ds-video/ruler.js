// The timeline's scale, ruler, time tip and playhead. Times are ms of the recording, places whole pixels from the
// track's left edge. With `view` {l, r} a builder leaves out whatever lies outside those pixels.
import { clamp } from '../common.js';
import { clockLabel } from '../format.js';
import { html } from '../util.js';
import { STEP_FPS, frameText } from '../video/time.js';

const FRAME = 1000 / STEP_FPS;

/** Steps in ms with the number of their minor divisions. */
const RULER_STEPS = [[FRAME, 1], [2 * FRAME, 2], [5 * FRAME, 5], [10 * FRAME, 2], [15 * FRAME, 3], [1000, 6], [2000, 4], [5000, 5],
  [10000, 5], [15000, 3], [30000, 3], [60000, 4], [120000, 4], [300000, 5], [600000, 5], [1800000, 3], [3600000, 4]];
const RULER_GAP = 72;
const RULER_HIDE_PX = 52;
const CHAR_PX = 6.5;

export function timeText(ms, tenths = false) {
  const t = ms > 0 ? ms : 0;
  return tenths ? `${clockLabel(t)},${Math.floor(t / 100) % 10}` : clockLabel(t);
}

export function timelineScale(ms, width) {
  const total = Math.max(1, Number(ms) || 0);
  const px = Math.max(1, Number(width) || 0);
  return {
    perMs: px / total,
    x: (t) => Math.round((clamp(t, 0, total) * px) / total),
    ms: (x) => Math.round((clamp(x, 0, px) * total) / px),
  };
}

export const timelineLane = (h) => ({ position: 'relative', width: '100%', height: h, flex: 'none' });

export const visiblePart = (view, width) => ({ l: Math.max(0, view?.l ?? 0), r: Math.min(width, view?.r ?? width) });

const markText = (t) => (Math.round(t / FRAME) % STEP_FPS ? frameText(t) : timeText(Math.round(t)));

export function rulerMarks({ ms, width, hideAt, view }) {
  const { perMs, x: xOf } = timelineScale(ms, width);
  const [step, parts] = RULER_STEPS.find(([s]) => s * perMs >= RULER_GAP && (s >= 1000 || 1000 * perMs > 240)) || RULER_STEPS.at(-1);
  const { l, r } = visiblePart(view, width);
  const [major, minor] = [[], []];
  // Counted, not added up: a frame's length is a fraction.
  for (let i = Math.floor(l / perMs / step); i * step <= Math.min(ms, r / perMs) + 1e-6; i += 1) {
    const [x, text] = [xOf(i * step), markText(i * step)];
    const turned = x > width - 20;
    const crowded = turned && i > 0 && x - 4 - CHAR_PX * text.length < xOf((i - 1) * step) + 8 + CHAR_PX * markText((i - 1) * step).length;
    const underTip = Number.isFinite(hideAt) && Math.abs(hideAt - (turned ? x - 24 : x + 24)) < RULER_HIDE_PX;
    major.push({ x, text, turned, hidden: crowded || underTip });
    for (let k = 1; k < parts && (i + k / parts) * step < ms; k += 1) minor.push(xOf((i + k / parts) * step));
  }
  return { major, minor };
}

export function timelineRuler(o) {
  const { major, minor } = rulerMarks(o);
  const { l, r } = visiblePart(o.view, o.width);
  const ticks = (places, top) => places.map((x) => `M${x - l} ${top}h1V20h-1z`).join('');
  return html`<div class="tl-ruler" style=${timelineLane(20)} aria-hidden="true"><svg style=${{ left: l }} width=${Math.max(0, r - l) + 1} height="20"><path
    class="major" d=${ticks(major.map(({ x }) => x), 0)} /><path d=${ticks(minor, 16)} /></svg>${major.map(({ x, text, turned, hidden }) => html`<b
    key=${text} data-tl-label class=${turned ? 'turned' : ''} style=${{ left: turned ? x - 4 : x + 4, visibility: hidden ? 'hidden' : undefined }}>${text}</b>`)}</div>`;
}

export function timelineTip({ x, text, width, lo = 0, hi = width, stem }) {
  const middle = Math.round(clamp(x, Math.max(0, lo) + 30, Math.min(width, hi) - 30));
  return html`<span class="tl-tip" style=${{ left: middle }}>${text}</span>${
    stem && html`<i class="tl-stem" style=${{ left: Math.round(x), background: stem }}></i>`}`;
}

/** Sizes in CSS pixels that land on whole device pixels; line and triangle share a parity, so the apex is on the line. */
export function playheadGeom(dpr = globalThis.devicePixelRatio || 1) {
  const line = Math.max(1, Math.round(2 * dpr));
  const wanted = Math.round(12 * dpr);
  const triangle = wanted - ((wanted - line) % 2);
  return { dpr, lw: line / dpr, tw: triangle / dpr, th: Math.round(8 * dpr) / dpr, tl: -(triangle - line) / 2 / dpr };
}

function playheadLeft(x) {
  const { dpr, lw } = playheadGeom();
  return Math.round(x * dpr - (lw * dpr) / 2) / dpr;
}

/** Without `x` it stands at 0, and the screen moves it. */
export function timelinePlayhead({ x, h, onPointerDown }) {
  const { lw, tw, th, tl } = playheadGeom();
  return html`<div class="tl-playhead" style=${{ left: x === undefined ? 0 : playheadLeft(x), width: lw, height: h }}><i
    style=${{ left: tl, width: tw, height: th }}></i><span title="Потяните, чтобы перемотать" data-tl-nohover style=${{ left: lw / 2 - 8 }}
    onPointerDown=${onPointerDown}></span></div>`;
}
