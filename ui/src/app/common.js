// Small rules that several groups of actions share.

/** Seconds of a time label: minutes and seconds, or hours, minutes and seconds. */
export const labelSeconds = (label) => String(label || '').split(':')
  .reduce((total, part) => total * 60 + (Number(part) || 0), 0);

export const clamp = (value, low, high) => Math.min(high, Math.max(low, value));
