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

/**
 * Gives the function that shows a microphone's level by how much of the bar is to be seen. Without news it falls to 0. As a
 * custom property each level would cost 40 kB that the web view keeps.
 */
export function levelShower(bar) {
  let fade = 0;
  return function show(level) {
    const shown = Math.min(1, Math.sqrt(Math.max(0, Number(level) || 0)) * 1.25);
    bar.style.clipPath = `inset(${Math.round(100 - 100 * shown)}% 0 0)`;
    clearTimeout(fade);
    if (level) fade = setTimeout(show, LEVEL_FADE_MS, 0);
  };
}
