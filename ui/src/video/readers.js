// Readers turn whatever a stored file holds into a value that may be used: a number is clamped and rounded,
// anything else that doesn't fit becomes the default. A reader also tells a control its range.
import { asRecord, clamp } from '../common.js';

export function number(min, max, fallback, decimals = 0) {
  // Adding 0 turns −0 into 0.
  const read = (value) => Number(clamp(Number.isFinite(value) ? value : fallback, min, max).toFixed(decimals)) + 0;
  return Object.assign(read, { min, max });
}

export const choice = (values, fallback = values[0]) => (value) => (values.includes(value) ? value : fallback);
export const flag = (fallback) => (value) => (typeof value === 'boolean' ? value : fallback);
export const colour = (fallback) => (value) => (typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value) ? value.toLowerCase() : fallback);

export const text = (longest, fallback = '') => (value) => (
  typeof value === 'string' ? [...value.replace(/\p{Cc}/gu, ' ')].slice(0, longest).join('') : fallback);

/** Reads the members that `readers` names, and no others. */
export const readAll = (readers, stored) => Object.fromEntries(
  Object.entries(readers).map(([name, read]) => [name, read(asRecord(stored)[name])]));
