// Small rules that several groups of actions share.

/** Seconds of a time label: minutes and seconds, or hours, minutes and seconds. */
export const labelSeconds = (label) => String(label || '').split(':')
  .reduce((total, part) => total * 60 + (Number(part) || 0), 0);

export const clamp = (value, low, high) => Math.min(high, Math.max(low, value));

export const isRecord = (value) => !!value && typeof value === 'object' && !Array.isArray(value);
export const asList = (value) => (Array.isArray(value) ? value : []);

export const wait = (ms) => new Promise((resolve) => { setTimeout(resolve, ms); });

/** Tells how far the pointer has gone until its button is released. */
export function followPointer(e, onMove) {
  e.preventDefault();
  e.stopPropagation();
  const { clientX, clientY } = e;
  const move = (now) => onMove(now.clientX - clientX, now.clientY - clientY);
  const end = () => {
    window.removeEventListener('mousemove', move);
    window.removeEventListener('mouseup', end);
  };
  window.addEventListener('mousemove', move);
  window.addEventListener('mouseup', end);
}
