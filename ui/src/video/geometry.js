// Where everything stands on the stage, in the pixels of the exported file.
import { clamp } from '../common.js';
import { even, evenDown } from './numbers.js';
import { blockOnFrame } from './time.js';
import { lastClick, pointerAt } from './trail.js';

// ---- the stage and the recording's place on it -----------------------------------------------

const ASPECTS = { '16:9': 16 / 9, '1:1': 1, '9:16': 9 / 16, '4:3': 4 / 3 };
const LONGEST_SIDE = 4096;

/** Sizes of the look are given for a stage 1080 high. */
export const unit = (stage) => stage.h / 1080;

export const isPlain = (p) => p.background.kind === 'none';

export function stageSize(p) {
  const h = p.export.height;
  const w = h * (ASPECTS[p.frame.aspect] || p.crop.w / p.crop.h);
  const shrink = Math.min(1, LONGEST_SIDE / Math.max(w, h));
  return { w: Math.max(2, even(w * shrink)), h: Math.max(2, even(h * shrink)) };
}

export function contentRect(p, stage = stageSize(p)) {
  const plain = isPlain(p);
  const shape = p.crop.w / p.crop.h;
  if (plain && Math.abs(stage.w / stage.h - shape) < 0.01) return { x: 0, y: 0, ...stage, bar: 0, radius: 0 };
  const margin = plain ? 0 : Math.min(p.frame.pad * unit(stage), 0.4 * Math.min(stage.w, stage.h));
  const [roomW, roomH] = [stage.w - 2 * margin, stage.h - 2 * margin];
  const w = clamp(even(Math.min(roomW, roomH * shape)), 2, stage.w);
  const h = clamp(even(Math.min(roomH, roomW / shape)), 2, stage.h);
  const radius = plain ? 0 : ((p.frame.round / 100) * Math.min(w, h)) / 2;
  return { x: evenDown((stage.w - w) / 2), y: evenDown((stage.h - h) / 2), w, h, bar: 0, radius };
}

/**
 * A rounded rectangle as path text, for `clip-path` and `Path2D` alike. Smoothing (0…1) makes a corner start
 * earlier; it passes through the same point as the circle's arc.
 */
export function outline(w, h, radius, smooth = 0) {
  const half = Math.min(w, h) / 2;
  const r = Math.min(radius, half);
  if (r <= 0) return `M0 0H${w}V${h}H0Z`;
  const reach = Math.min((1 + smooth) * r, half);
  const control = Math.max(0, (2.3431 * r - reach) / 3);
  const [p, c, wp, wc, hp, hc] = [reach, control, w - reach, w - control, h - reach, h - control]
    .map((n) => Number(n.toFixed(2)));
  return `M${p} 0H${wp}C${wc} 0 ${w} ${c} ${w} ${p}V${hp}C${w} ${hc} ${wc} ${h} ${wp} ${h}`
    + `H${p}C${c} ${h} 0 ${hc} 0 ${hp}V${p}C0 ${c} ${c} 0 ${p} 0Z`;
}

// ---- pointer and click rings on the stage ----------------------------------------------------

const RING_MS = 400;
const PRESS_MS = 220;

/** Sprites as centre x, y, even side d and opacity a, in pixels of the stage; `view` is what `cameraAt` gave. */
export function fxAt(t, p, trail, view, stage = stageSize(p), content = contentRect(p, stage)) {
  const fx = { rings: [] };
  if (!trail) return fx;
  const onStage = (point) => {
    const [u, v] = [(point.x - view.x) / view.w, (point.y - view.y) / view.h];
    return u >= 0 && u <= 1 && v >= 0 && v <= 1 && { x: content.x + u * content.w, y: content.y + v * content.h };
  };
  const { show, scale, smooth, click, click_size: clickSize } = p.cursor;
  const last = lastClick(trail, t);

  const pointer = pointerAt(trail, t, smooth);
  const tip = show && pointer.inside && onStage(pointer);
  if (tip) {
    const age = click === 'press' && last >= 0 ? (t - trail.clicks[last].t) / PRESS_MS : 1;
    const squeeze = age < 1 ? 1 - 0.2 * Math.sin(Math.PI * age) : 1;
    fx.cursor = { ...tip, d: Math.max(2, even(((64 * unit(stage) * scale) / 100) * squeeze)), a: 1 };
  }

  for (let i = last; click === 'ring' && i >= 0 && t - trail.clicks[i].t < RING_MS; i -= 1) {
    const age = (t - trail.clicks[i].t) / RING_MS;
    const place = onStage(trail.clicks[i]);
    const d = even(((96 * unit(stage) * clickSize) / 100) * (0.3 + 0.7 * (1 - (1 - age) ** 3)));
    if (place) fx.rings.unshift({ t: trail.clicks[i].t, ...place, d: Math.max(2, d), a: Number((1 - age).toFixed(3)) });
  }
  return fx;
}

/** A sprite's left, top and side in whole pixels, as the converter lays it. */
export const spritePlace = ({ x, y, d }) => [Math.round(x - d / 2), Math.round(y - d / 2), d];

// ---- the camera's picture --------------------------------------------------------------------

const SHAPES = { circle: 1, square: 1, rect: 16 / 9, tall: 3 / 4 };
export const CORNERS = { tl: [0, 0], tr: [1, 0], bl: [0, 1], br: [1, 1] };

function placeCamera(stage, camera, { shape, at, size, margin, radius, border, full }) {
  if (Math.min(stage.w, stage.h) < 16) return null;
  const edge = full ? 0 : Math.floor((margin / 100) * stage.h);
  const wantedH = full ? stage.h : even((size / 100) * stage.h);
  const wantedW = full ? stage.w : even(wantedH * SHAPES[shape]);
  const shrink = Math.min(1, (stage.w - 2 * edge) / wantedW, (stage.h - 2 * edge) / wantedH);
  const [w, h] = [wantedW, wantedH].map((side) => Math.max(16, evenDown(side * shrink)));
  const cropW = Math.min(camera.w, camera.h * (w / h));
  const cropH = cropW / (w / h);
  const circle = shape === 'circle' && !full;
  const half = Math.min(w, h) / 2;
  return {
    x: clamp(even(edge + (stage.w - w - 2 * edge) * at[0]), 0, stage.w - w),
    y: clamp(even(edge + (stage.h - h - 2 * edge) * at[1]), 0, stage.h - h),
    w,
    h,
    crop: [(camera.w - cropW) / 2, (camera.h - cropH) / 2, cropW, cropH].map((n) => Math.max(0, Math.floor(n))),
    circle,
    radius: circle ? half : Math.round(((full ? 0 : radius) / 100) * half),
    border: full ? 0 : Math.round(border * unit(stage)),
  };
}

/** `camera` is the size of the camera's frame, or null when none was recorded. */
export const webcamRect = (p, camera, stage = stageSize(p)) => (
  p.webcam.show && camera ? placeCamera(stage, camera, p.webcam) : null);

export function webcamRectAt(t, p, camera, stage = stageSize(p)) {
  const block = camera && blockOnFrame(p.lanes.camera, t, p);
  if (!block) return webcamRect(p, camera, stage);
  const { layout, shape, size, corner } = block;
  if (layout === 'hide') return null;
  const at = layout === 'corner' ? CORNERS[corner] : [0.5, 0.5];
  return placeCamera(stage, camera, { ...p.webcam, shape, size, at, full: layout === 'full' });
}

/** The `at` that puts the camera's corner at (x, y) of the stage. */
export function webcamAt(x, y, p, place) {
  const stage = stageSize(p);
  const edge = Math.floor((p.webcam.margin / 100) * stage.h);
  const share = (at, free) => (free > 0 ? Number(clamp((at - edge) / free, 0, 1).toFixed(3)) : 1);
  return [share(x, stage.w - place.w - 2 * edge), share(y, stage.h - place.h - 2 * edge)];
}

export const webcamKey = (place) => (place
  ? [place.x, place.y, place.w, place.h, ...place.crop, place.radius, place.circle ? 1 : 0, place.border].join()
  : 'none');

// ---- blurred and spotlit areas ---------------------------------------------------------------

export const blurAt = (t, p) => blockOnFrame(p.lanes.blur, t, p);
export const spotAt = (t, p) => blockOnFrame(p.lanes.spot, t, p);

/** Kind 0 blurs with the radius `size`, kind 1 draws squares of that side. */
export function blurSpec({ rect, kind, amount }, p) {
  const short = Math.min(rect.w, rect.h);
  const strength = (amount / 100) * p.source.h;
  return kind === 'pixel'
    ? { ...rect, kind: 1, size: clamp(Math.round(2 + strength / 27), 2, short) }
    : { ...rect, kind: 0, size: clamp(Math.round(strength / 36), 1, Math.max(1, Math.floor(short / 4) - 1)) };
}

export const spotSpec = ({ rect, dim, round }) => (
  { ...rect, dim: dim / 100, radius: Math.round(((round / 100) * Math.min(rect.w, rect.h)) / 2) });

/** The export blurs with two box passes of this radius; CSS `blur()` looks the same with this deviation. */
export const sigma = (radius) => Math.sqrt((2 * radius * (radius + 1)) / 3);

// ---- rows of the effects lane ----------------------------------------------------------------

export const EFFECTS = ['zoom', 'camera', 'blur', 'spot'];

/** Kind after kind, each block goes into the first row that is free over its whole length. */
export function packRows(lanes) {
  const rows = [];
  const items = EFFECTS.flatMap((kind) => lanes[kind].map((block) => {
    let row = 0;
    while (rows[row]?.some(({ from, to }) => from < block.to && block.from < to)) row += 1;
    (rows[row] ||= []).push(block);
    return { kind, row, block };
  }));
  return { rows: Math.max(1, rows.length), items };
}
