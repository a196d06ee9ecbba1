// The pointer's trail that the recorder left, and the pointer's place at a time.
import { clamp } from '../common.js';
import { lastBefore, mix } from './numbers.js';

/** The drawn arrow in fractions of its height, tip at (0, 0). */
export const ARROW = [[0, 0], [0, 0.81], [0.19, 0.64], [0.315, 0.95], [0.445, 0.895], [0.32, 0.595], [0.57, 0.575]];

function parseLine(line) {
  try {
    return JSON.parse(line);
  } catch {
    return null;
  }
}

/** Columns of the trail in pixels of `source`, and its clicks. Damaged rows and rows going back in time are skipped. */
export function parseTrail(text, source) {
  const [header, ...rows] = text.split('\n').map(parseLine);
  if (header?.v !== 1 || !(header.w > 0 && header.h > 0)) return null;
  const trail = { t: [], x: [], y: [], inside: [], clicks: [] };
  let held = 0;
  for (const row of rows) {
    if (!Array.isArray(row) || row.length < 5 || !row.slice(0, 5).every(Number.isFinite)) continue;
    const [t, rawX, rawY, buttons, inside] = row;
    if (t < (trail.t.at(-1) ?? 0)) continue;
    const [x, y] = [(rawX * source.w) / header.w, (rawY * source.h) / header.h];
    if (inside && buttons & ~held) trail.clicks.push({ t, x, y });
    held = inside ? buttons : 0;
    trail.t.push(t);
    trail.x.push(x);
    trail.y.push(y);
    trail.inside.push(!!inside);
  }
  return trail;
}

export const lastClick = (trail, t) => lastBefore(trail.clicks, t, (click) => click.t);

/** A row holds until 20 ms before the next one; then the pointer is on its way. */
function rawPointer(trail, t) {
  const i = lastBefore(trail.t, t);
  if (i < 0) return { x: trail.x[0] ?? 0, y: trail.y[0] ?? 0, inside: false };
  const next = Math.min(i + 1, trail.t.length - 1);
  const leaves = Math.max(trail.t[i], trail.t[next] - 20);
  const moves = trail.inside[i] && trail.inside[next] && trail.t[next] > leaves;
  const share = moves ? clamp((t - leaves) / (trail.t[next] - leaves), 0, 1) : 0;
  return { x: mix(trail.x[i], trail.x[next], share), y: mix(trail.y[i], trail.y[next], share), inside: trail.inside[i] };
}

/** The smoothed pointer. Near a click the smoothing fades, so that the tip hits what was clicked. */
export function pointerAt(trail, t, smooth) {
  const raw = rawPointer(trail, t);
  const i = lastClick(trail, t);
  const toClick = Math.min(t - (trail.clicks[i]?.t ?? -Infinity), (trail.clicks[i + 1]?.t ?? Infinity) - t);
  const reach = 1.6 * smooth * Math.min(toClick / 150, 1);
  if (reach < 4) return raw;
  let [x, y] = [0, 0];
  for (let k = -4; k <= 4; k += 1) {
    const around = rawPointer(trail, t + (k * reach) / 4);
    // Where the pointer is while it is off the picture must not pull at it.
    const sample = around.inside ? around : raw;
    const weight = (5 - Math.abs(k)) / 25;
    x += sample.x * weight;
    y += sample.y * weight;
  }
  return { x, y, inside: raw.inside };
}
