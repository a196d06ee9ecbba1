// Edits: each takes a project and gives a new one that shares what it didn't change, or the same one when there is
// nothing to do.
import { clamp } from '../common.js';
import { blockAt, even } from './numbers.js';
import {
  LANES, LIMITS, LOOK, MIN_BLOCK_MS, MIN_KEPT_MS, readBlock, readCuts, readSpeeds, readSplits,
} from './project.js';
import { onFrame, outSegments, pieceAt, songEnd, speedAt } from './time.js';
import { aimOf } from './zoom.js';

export const NEW_BLOCK_MS = 3000;

export const sameValue = (a, b) => a === b || JSON.stringify(a) === JSON.stringify(b);

export function withMembers(p, members) {
  const changed = Object.entries(members).filter(([name, value]) => !sameValue(p[name], value));
  return changed.length ? { ...p, ...Object.fromEntries(changed) } : p;
}

/** Sets members of one part of the project, such as `frame`; those of the look are kept in their ranges. */
export function withPart(p, part, values) {
  const read = Object.entries(values).map(([name, value]) => [name, LOOK[part] ? LOOK[part][name](value) : value]);
  const next = withMembers(p[part], Object.fromEntries(read));
  return next === p[part] ? p : { ...p, [part]: next };
}

export const withinLimits = (p) => ['cuts', 'splits', 'speed'].every((name) => p[name].length <= LIMITS[name])
  && LANES.every((lane) => p.lanes[lane].length <= LIMITS.blocks)
  && outSegments(p).length <= LIMITS.segments;

// ---- pieces ----------------------------------------------------------------------------------

/** The nearest frame; the recording's very end counts as one. */
export const snapTime = (t, p) => (t >= p.source.ms ? p.source.ms : clamp(onFrame(t), 0, p.source.ms));

export function trimmed(p, side, time) {
  const { start, end } = p.trim;
  const least = Math.min(MIN_KEPT_MS, p.source.ms);
  const t = snapTime(time, p);
  const trim = side === 'start' ? { start: Math.min(t, end - least), end } : { start, end: Math.max(t, start + least) };
  return withMembers(p, { trim, cuts: readCuts(p.cuts, trim), splits: readSplits(p.splits, trim) });
}

export function canSplit(p, time) {
  const t = onFrame(time);
  const piece = pieceAt(t, p);
  return !!piece && t - piece.from >= MIN_KEPT_MS && piece.to - t >= MIN_KEPT_MS;
}

export const splitAt = (p, time) => (canSplit(p, time) ? { ...p, splits: readSplits([...p.splits, onFrame(time)], p.trim) } : p);

export const withoutPiece = (p, { from, to }) => withMembers(p, {
  cuts: readCuts([...p.cuts, { from, to }], p.trim), splits: p.splits.filter((t) => t !== from && t !== to),
});

export const withoutCut = (p, { from }) => withMembers(p, { cuts: p.cuts.filter((cut) => cut.from !== from) });

export const restoredAll = (p) => withMembers(p, { cuts: [], trim: { start: 0, end: p.source.ms } });

/** Gives a piece another `speed` or `mute`; entries that reach beyond it keep the rest of their time. */
export function withSpeed(p, { from, to }, change) {
  const around = p.speed.flatMap((entry) => [{ ...entry, to: Math.min(entry.to, from) }, { ...entry, from: Math.max(entry.from, to) }]);
  return withMembers(p, { speed: readSpeeds([...around, { from, to, ...speedAt(from, p), ...change }], p.source.ms) });
}

// ---- blocks ----------------------------------------------------------------------------------

export const findBlock = (p, lane, id) => p.lanes[lane]?.find((block) => block.id === id) || null;

const withLane = (p, lane, blocks) => ({ ...p, lanes: { ...p.lanes, [lane]: [...blocks].sort((a, b) => a.from - b.from) } });

/**
 * Where a new block would stand that starts at `from` and wants to reach `to`: {from, to}, or {refusal} with
 * "taken" or "short".
 */
export function roomFor(p, lane, time, wantedEnd = time + NEW_BLOCK_MS) {
  const from = snapTime(time, p);
  if (blockAt(p.lanes[lane], from)) return { refusal: 'taken' };
  const next = p.lanes[lane].find((block) => block.from > from)?.from ?? p.source.ms;
  const to = Math.min(next, Math.max(snapTime(wantedEnd, p), from + MIN_BLOCK_MS));
  return to - from < MIN_BLOCK_MS ? { refusal: 'short' } : { from, to };
}

export function freeBlockId(p, lane) {
  let n = p.lanes[lane].length + 1;
  while (findBlock(p, lane, `${lane}${n}`)) n += 1;
  return `${lane}${n}`;
}

/** `block` holds id, from, to and whatever is not to be the default. */
export function withNewBlock(p, lane, block) {
  const shown = lane === 'music' && !p.shown.includes(lane) ? [...p.shown, lane] : p.shown;
  return { ...withLane(p, lane, [...p.lanes[lane], readBlock(p, lane, block)]), shown };
}

export function withBlock(p, lane, id, values) {
  const block = findBlock(p, lane, id);
  const next = block && readBlock(p, lane, { ...block, ...values });
  return sameValue(block, next) ? p : withLane(p, lane, p.lanes[lane].map((other) => (other === block ? next : other)));
}

export const withoutBlock = (p, lane, id) => (findBlock(p, lane, id) ? withLane(p, lane, p.lanes[lane].filter((block) => block.id !== id)) : p);

/** The stretches of a lane that the other blocks leave free. */
function gapsAround(p, lane, block) {
  const others = p.lanes[lane].filter((other) => other !== block);
  return [0, ...others.map(({ to }) => to)].map((from, i) => ({ from, to: others[i]?.from ?? p.source.ms }));
}

/** Drags a block's "body", "start" or "end" by `shift` ms. A body takes the nearest free place, also beyond a neighbour. */
export function draggedBlock(p, lane, id, part, shift) {
  const block = findBlock(p, lane, id);
  if (!block) return p;
  const gaps = gapsAround(p, lane, block);
  if (part === 'body') {
    const length = block.to - block.from;
    const wanted = onFrame(block.from + shift);
    const [from] = gaps.filter((gap) => gap.to - gap.from >= length).map((gap) => clamp(wanted, gap.from, gap.to - length))
      .sort((a, b) => Math.abs(a - wanted) - Math.abs(b - wanted));
    return withBlock(p, lane, id, { from, to: from + length });
  }
  const gap = gaps.find(({ from, to }) => from <= block.from && block.to <= to);
  // Music ends with its song, that of old projects may not.
  const latest = (from) => Math.min(gap.to, Math.max(from + MIN_BLOCK_MS, Math.round(songEnd(from, block, p))));
  if (part === 'end') return withBlock(p, lane, id, { to: clamp(snapTime(block.to + shift, p), block.from + MIN_BLOCK_MS, latest(block.from)) });
  const from = clamp(onFrame(block.from + shift), gap.from, block.to - MIN_BLOCK_MS);
  // A zoom's points count from its start, and stay with their moments.
  return withBlock(p, lane, id, { from, to: Math.min(block.to, latest(from)), pts: block.pts?.map(([ms, x, y]) => [ms + block.from - from, x, y]) });
}

// ---- on the stage ----------------------------------------------------------------------------

/** Moves what a zoom block looks at: its own aim, or its point that is nearest to the time. */
export function aimedZoom(p, id, t, dx, dy) {
  const block = findBlock(p, 'zoom', id);
  // An aim beyond the picture's edge would swallow the first pixels of the drag.
  const centre = (x, y) => aimOf({ ...block, x, y, pts: [] }, t, p);
  const moved = (x, y) => centre(centre(x, y).x + dx, centre(x, y).y + dy);
  if (!block.pts.length) return withBlock(p, 'zoom', id, moved(block.x, block.y));
  const distance = ([ms]) => Math.abs(block.from + ms - t);
  const nearest = block.pts.reduce((best, point) => (distance(point) < distance(best) ? point : best));
  const { x, y } = moved(nearest[1], nearest[2]);
  return withBlock(p, 'zoom', id, { pts: block.pts.map((point) => (point === nearest ? [point[0], x, y] : point)) });
}

/** Makes the view at a time a point of the block. */
export function withZoomPoint(p, id, t) {
  const block = findBlock(p, 'zoom', id);
  const { x, y } = aimOf(block, t, p);
  const ms = clamp(onFrame(t), block.from, block.to) - block.from;
  return withBlock(p, 'zoom', id, { pts: [...block.pts.filter((point) => point[0] !== ms), [ms, x, y]] });
}

/** Drags a rectangle inside `frame` by a handle ("n", "se", …) or, without one, as a whole. */
export function draggedRect(rect, handle, dx, dy, frame, least) {
  const axis = (at, size, shift, total, [lowHandle, highHandle]) => {
    const min = Math.min(least, total);
    if (!handle) return [clamp(even(at + shift), 0, total - size), size];
    const low = handle.includes(lowHandle) ? clamp(even(at + shift), 0, at + size - min) : at;
    const high = handle.includes(highHandle) ? clamp(even(at + size + shift), at + min, total) : at + size;
    return [low, high - low];
  };
  const [x, w] = axis(rect.x, rect.w, dx, frame.w, 'we');
  const [y, h] = axis(rect.y, rect.h, dy, frame.h, 'ns');
  return { x, y, w, h };
}
