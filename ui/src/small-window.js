// What the pages of the small windows share.
import { invokeQuietly } from './native.js';

const LEVEL_FADE_MS = 350;
const WINDOWS_STAND_MS = 300;

export const $ = (id) => document.getElementById(id);

let soon = 0;

/** Through the screen reader, once the windows stand: it breaks off when another one comes to the front. */
export function sayOfWindow(text) {
  clearTimeout(soon);
  soon = setTimeout(() => invokeQuietly('say', { text }), WINDOWS_STAND_MS);
}

/** Gives the function that shows a microphone's level as `--level` of the element. Without news it falls to 0. */
export function levelShower(element) {
  let fade = 0;
  return function show(level) {
    element.style.setProperty('--level', Math.min(1, Math.sqrt(Math.max(0, Number(level) || 0)) * 1.25).toFixed(2));
    clearTimeout(fade);
    if (level) fade = setTimeout(show, LEVEL_FADE_MS, 0);
  };
}
