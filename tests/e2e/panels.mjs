// The small windows under a real mouse and keys.
import { spawnSync } from 'node:child_process';
import { until } from './korvel.mjs';
import { ffmpeg, windowNamed, xdotool } from './programs.mjs';

const TITLES = {
  main: 'Korvel', call: 'Созвон', capture: 'Захват видео', rec: 'Запись', regionframe: 'Область записи', campreview: 'Вы в кадре',
  'region-0': 'Выделите область', 'capture-pick-0': 'Выбор для записи',
};

/** [x, y, width, height] in pixels of the window that shows, or null. Of one for each monitor: the leftmost. */
export function placeOf(label) {
  const about = (number) => String(spawnSync('xwininfo', ['-id', number]).stdout);
  const places = windowNamed(TITLES[label]).split('\n').filter(Boolean)
    .map((number) => [...about(number).matchAll(/(?:Absolute upper-left [XY]|Width|Height): +(-?\d+)/g)].map((found) => Number(found[1])))
    .filter((place) => place.length === 4);  // it may have gone in between
  return places.sort(([a], [b]) => a - b)[0] ?? null;
}

export const shown = (label) => until(() => placeOf(label), `the window ${label}`);
export const gone = (label) => until(() => !placeOf(label), `the window ${label} to go`);
export const holds = (app, label, script) => until(() => app.evaluate(script, label).catch(() => null), `${script} in ${label}`);
export const says = (app, label, text) => holds(app, label, `document.body.innerText.replaceAll('\\u00a0', ' ').includes(${JSON.stringify(text)})`);

/** Until the page feels the pointer on the element and its window stands still. */
export async function pointAt(app, label, element) {
  const inPage = (script) => app.evaluate(script, label).catch(() => null);
  let nudge = 0;
  let before = '';
  await until(async () => {
    const [box, scale, place] = [await inPage(`${element}?.getBoundingClientRect().toJSON()`), await inPage('devicePixelRatio'), placeOf(label)];
    if (!box || !place) return false;
    nudge = 1 - nudge;
    xdotool('mousemove', Math.round(place[0] + scale * (box.x + box.width / 2)) + nudge, Math.round(place[1] + scale * (box.y + box.height / 2)));
    const stands = String(place) === before;
    before = String(place);
    return await inPage(`${element}.matches(':hover')`) && stands && String(placeOf(label)) === before;
  }, `the pointer over ${element}`);
}

/** Clicks the button or field with this first line, title or label, once it is enabled and nothing covers it. */
export async function press(app, label, name) {
  await pointAt(app, label, `[...document.querySelectorAll('button:enabled:not([aria-disabled]), input')].find((one) => {
    const names = [one.innerText.trim().split('\\n')[0], one.title, one.ariaLabel].map((text) => text?.replaceAll('\\u00a0', ' '));
    const { x, y, width, height } = one.getBoundingClientRect();
    return names.includes(${JSON.stringify(name)}) && one.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  })`);
  xdotool('click', 1);
}

/** Drags a rectangle in the selection of a region. */
export async function draw(app, from, to) {
  await shown('region-0');
  await says(app, 'region-0', 'Выделите область');
  await pointAt(app, 'region-0', 'document.body');
  xdotool('mousemove', ...from, 'mousedown', 1, 'mousemove', ...to, 'mouseup', 1);
}

/** Holds Escape until it has had its effect: it is looked for, and a busy machine may miss a short press. */
export async function escapeUntil(effect) {
  xdotool('keydown', 'Escape');
  try {
    await effect();
  } finally {
    xdotool('keyup', 'Escape');
  }
}

/** Red, green and blue that the display shows there. */
export const pixel = (x, y) => [...ffmpeg('-f', 'x11grab', '-draw_mouse', 0, '-video_size', '2x2', '-i', `${process.env.DISPLAY}+${x},${y}`,
  '-frames:v', 1, '-pix_fmt', 'rgb24', '-f', 'rawvideo', '-').subarray(0, 3)];
