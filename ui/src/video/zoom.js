// Which part of the recording is shown at a time.
import { clamp } from '../common.js';
import { ease, even, lastBefore, mix } from './numbers.js';
import { STEP_FPS } from './time.js';
import { pointerAt } from './trail.js';

const easeOf = (block) => Math.min(block.ease, (block.to - block.from) / 2);

function viewAround(crop, level, x, y) {
  const [w, h] = [crop.w / level, crop.h / level];
  return { x: clamp(x - w / 2, crop.x, crop.x + crop.w - w), y: clamp(y - h / 2, crop.y, crop.y + crop.h - h), w, h };
}

const SPRING = 6;   // 1/s, critically damped
const followPaths = new WeakMap();   // an edit makes a new block or crop, never changes one

/**
 * The centre of a following block, one point per 1/30 s: it moves only as far as needed to keep the pointer in the
 * middle half of the view. Being a table, it gives the same answers in any order of questions.
 */
function followPath(block, crop, trail) {
  const known = followPaths.get(block);
  if (known?.crop === crop && known.trail === trail) return known.points;
  const [w, h] = [crop.w / block.level, crop.h / block.level];
  const centre = (x, y) => {
    const view = viewAround(crop, block.level, x, y);
    return [view.x + w / 2, view.y + h / 2];
  };
  const first = pointerAt(trail, block.from + easeOf(block), 60);
  let aim = centre(first.x, first.y);
  let place = aim;
  let speed = [0, 0];
  const points = [];
  const count = Math.ceil(((block.to - block.from) * STEP_FPS) / 1000) + 2;
  for (let i = 0; i < count; i += 1) {
    points.push(place);
    const { x, y, inside } = pointerAt(trail, block.from + (i * 1000) / STEP_FPS + 200, 60);
    if (inside) aim = centre(clamp(aim[0], x - w / 4, x + w / 4), clamp(aim[1], y - h / 4, y + h / 4));
    speed = speed.map((v, axis) => v + (SPRING ** 2 * (aim[axis] - place[axis]) - 2 * SPRING * v) / STEP_FPS);
    place = place.map((at, axis) => at + speed[axis] / STEP_FPS);
  }
  followPaths.set(block, { crop, trail, points });
  return points;
}

function targetView(block, t, crop, trail) {
  const since = clamp(t, block.from, block.to) - block.from;
  const between = (a, b, share) => viewAround(crop, block.level, mix(a[0], b[0], share), mix(a[1], b[1], share));
  if (block.follow && trail) {
    const points = followPath(block, crop, trail);
    const step = (since * STEP_FPS) / 1000;
    return between(points[Math.floor(step)], points[Math.floor(step) + 1], step % 1);
  }
  if (!block.pts?.length) return viewAround(crop, block.level, block.x, block.y);
  const i = lastBefore(block.pts, since, ([ms]) => ms);
  const [from, ...a] = block.pts[Math.max(i, 0)];
  const [to, ...b] = block.pts[Math.min(i + 1, block.pts.length - 1)];
  return between(a, b, to > from ? ease((since - from) / (to - from)) : 0);
}

/** The centre of the view that a block aims at, once it has come all the way in. */
export function aimOf(block, t, p) {
  const { x, y, w, h } = targetView(block, t, p.crop, null);
  return { x: Math.round(x + w / 2), y: Math.round(y + h / 2) };
}

/** Sizes move as powers and the place in step with the size: one point of the picture stands still. */
function blend(a, b, share) {
  const [w, h] = [a.w * (b.w / a.w) ** share, a.h * (b.h / a.h) ** share];
  const moved = Math.abs(a.w - b.w) > 1e-6 ? (a.w - w) / (a.w - b.w) : share;
  return { x: mix(a.x, b.x, moved), y: mix(a.y, b.y, moved), w, h };
}

/** Blocks that touch hand the view over without going back to the whole picture. */
function viewAt(t, { crop, lanes: { zoom } }, trail) {
  const i = lastBefore(zoom, t, ({ from }) => from);
  const block = zoom[i];
  if (!block || t >= block.to) return crop;
  const span = easeOf(block);
  const target = targetView(block, t, crop, trail);
  if (t - block.from < span) {
    const start = zoom[i - 1]?.to === block.from ? targetView(zoom[i - 1], block.from, crop, trail) : crop;
    return blend(start, target, ease((t - block.from) / span));
  }
  const goesBack = zoom[i + 1]?.from !== block.to && block.to - t < span;
  return goesBack ? blend(target, crop, 1 - ease((block.to - t) / span)) : target;
}

/** The part of the recording that is shown, in even pixels. */
export function cameraAt(t, p, trail) {
  const { crop } = p;
  const view = viewAt(t, p, trail);
  const [w, h] = [clamp(even(view.w), 2, crop.w), clamp(even(view.h), 2, crop.h)];
  return {
    x: clamp(even(view.x + (view.w - w) / 2), crop.x, crop.x + crop.w - w),
    y: clamp(even(view.y + (view.h - h) / 2), crop.y, crop.y + crop.h - h),
    w,
    h,
  };
}
