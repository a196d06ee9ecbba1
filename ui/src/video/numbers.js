// Small arithmetic and searches that the editor's pure functions share.
import { clamp } from '../common.js';

export const even = (n) => 2 * Math.round(n / 2);
export const evenDown = (n) => 2 * Math.floor(n / 2);
export const mix = (a, b, share) => a + (b - a) * share;

/** From 0 to 1 with neither speed nor acceleration at the ends. */
export function ease(share) {
  const u = clamp(share, 0, 1);
  return u * u * u * (u * (6 * u - 15) + 10);
}

/** Index of the last item of a sorted list that starts at or before t, or -1. */
export function lastBefore(list, t, startOf = (item) => item) {
  let low = 0;
  let high = list.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (startOf(list[middle]) <= t) low = middle + 1;
    else high = middle;
  }
  return low - 1;
}

export function blockAt(blocks, t) {
  const block = blocks[lastBefore(blocks, t, ({ from }) => from)];
  return block && t < block.to ? block : null;
}

export const laneOf = (p, name) => p.lanes[name] || [];
