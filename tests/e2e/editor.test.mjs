// The video editor in the real window: what its stage shows is what the exported file holds.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';

import { H264, choose, openRecord, seedRecording, stageSettled } from './editor.mjs';
import { Korvel, newHome, until } from './korvel.mjs';
import { ffmpeg, windowNamed, xdotool } from './programs.mjs';
import { loudness, streams } from './screen.mjs';


/** Soft shapes, and a patch whose brightness jumps with every frame: the wrong frame can't pass for the right one. */
const footage = (size, seconds, patch) => ['-f', 'lavfi', '-i', `testsrc2=${size}:30:d=${seconds},hue=s=0.3,gblur=sigma=3[shapes];`
  + `color=gray:2x2:30:d=${seconds},geq=lum='40+mod(N*67,170)':cb=128:cr=128,scale=${patch}[patch];[shapes][patch]overlay=(W-w)/2:H/8`];

/** A click of the real mouse on the element whose text or name this is. */
async function click(korvel, name) {
  const [x, y] = await until(() => korvel.evaluate(`(() => {
    const named = (button) => [button.textContent.replaceAll('\\u00a0', ' '), button.ariaLabel].includes(${JSON.stringify(name)});
    const box = [...document.querySelectorAll('button:enabled:not([aria-disabled], [inert] *)')].find((one) => named(one) && one.offsetWidth)?.getBoundingClientRect();
    return box && [box.x + box.width / 2, box.y + box.height / 2].map(Math.round);
  })()`), `the button "${name}"`);
  // Looked for once: later a tooltip has the same name.
  korvel.window ||= windowNamed('Korvel').split('\n')[0];
  xdotool('mousemove', '--window', korvel.window, x, y, 'click', 1);
}

async function exportTo(korvel, path) {
  await choose(korvel, path);
  await click(korvel, 'Выгрузить');
  const ending = await until(() => korvel.evaluate(`['done', 'error'].includes(ed.exports.of(ed.key)?.state) && ed.exports.of(ed.key)`), 'the export');
  assert.equal(ending.state, 'done', `${ending.reason}\n${korvel.log()}`);
}

const exactFrame = (number) => `select='eq(n,${number})',scale=flags=bicubic+accurate_rnd+full_chroma_int`;
const RAW = ['-frames:v', 1, '-pix_fmt', 'rgb24', '-f', 'rawvideo', '-'];

async function stagePixels(korvel) {
  const { x, y, width: w, height: h } = await korvel.evaluate(`document.querySelector('.ve-fit').getBoundingClientRect()`);
  const picture = join(korvel.home, 'stage.png');
  await korvel.snapshot(picture);
  return { w, h, pixels: ffmpeg('-i', picture, '-vf', `format=rgb24,crop=${w}:${h}:${x}:${y}`, ...RAW) };
}

/** The stage at a time of the recording, and the number of the file's frame that it stands for. */
async function still(korvel, ms) {
  await korvel.evaluate(`void ed.playback.seek(${ms})`);
  await stageSettled(korvel);
  const clipMs = await korvel.evaluate(`import('./src/video-timeline.js').then(({ toOut }) => toOut(ed.playback.moment, ed.p))`);
  return { frame: Math.round((clipMs * 30) / 1000), ...await stagePixels(korvel) };
}

/** A frame of the file as the converter decodes it, shown in the stage's place. */
async function fileFrame(korvel, file, frame) {
  const picture = ffmpeg('-i', file, '-vf', exactFrame(frame), '-frames:v', 1, '-pix_fmt', 'rgb24', '-c:v', 'png', '-f', 'rawvideo', '-');
  await korvel.evaluate(`(() => {
    window.clip ||= document.querySelector('.ve-scene').appendChild(new Image());
    clip.src = 'data:image/png;base64,${picture.toString('base64')}';
    return clip.decode();
  })()`);
  return (await stagePixels(korvel)).pixels;
}

/**
 * Without a graphics card the system's video library turns every video into colours that are 2 to 3 of 255 too dark, in
 * any page. That is measured on the bare recording, which the editor has no part in, and added back to the stage's videos.
 */
async function undoLibrarysDarkening(korvel, recording) {
  const frame = Math.floor(await korvel.evaluate('app.player.element.currentTime') * 30);
  const exact = ffmpeg('-i', recording, '-vf', exactFrame(frame), ...RAW);
  const shown = await korvel.evaluate(`(() => {
    const video = app.player.element;
    const pen = Object.assign(document.createElement('canvas'), { width: video.videoWidth, height: video.videoHeight }).getContext('2d');
    pen.drawImage(video, 0, 0);
    const { data } = pen.getImageData(0, 0, video.videoWidth, video.videoHeight);
    return data.reduce((sum, value, i) => (i % 4 < 3 ? sum + value : sum), 0);
  })()`);
  const darker = (exact.reduce((sum, value) => sum + value, 0) - shown) / exact.length;
  assert.ok(Math.abs(darker) < 3, `the web view shows the recording ${darker} of 255 darker`);
  const grey = Array(3).fill(Math.round(darker));
  const rules = `.ve-source::after, .ve-camera::after { content: ''; position: absolute; inset: 0; background: rgb(${grey}); mix-blend-mode: plus-lighter }
    .ve-spot, .ve-camera > canvas { z-index: 1 }`;
  await korvel.evaluate(`void (document.head.appendChild(document.createElement('style')).textContent = ${JSON.stringify(rules)})`);
  return darker;
}

/** Mean differences of 255: over the whole picture, and in the worst of its small squares. The stage's rounded rim is left out. */
function difference({ w, h, pixels }, other) {
  const [RIM, SIDE] = [6, 24];
  const squares = [];
  for (let top = RIM; top + SIDE <= h - RIM; top += SIDE) {
    for (let left = RIM; left + SIDE <= w - RIM; left += SIDE) {
      let sum = 0;
      for (let y = top; y < top + SIDE; y += 1) {
        for (let i = 3 * (y * w + left); i < 3 * (y * w + left + SIDE); i += 1) sum += Math.abs(pixels[i] - other[i]);
      }
      squares.push(sum / (3 * SIDE * SIDE));
    }
  }
  return { mean: squares.reduce((a, b) => a + b) / squares.length, worst: Math.max(...squares) };
}

const rect = { x: 120, y: 300, w: 520, h: 280 };
const PROJECT = {
  trim: { start: 200, end: 7800 },
  cuts: [{ from: 1000, to: 1500 }],
  speed: [{ from: 7000, to: 7800, speed: 2 }],
  background: { kind: 'wallpaper', wallpaper: 'vibrant-vista-006', blur: 12 },
  frame: { round: 14, shadow: 0.8 },
  cursor: { scale: 250, click_size: 200 },
  webcam: { size: 36, border: 10, border_color: '#ffd45c' },
  lanes: {
    zoom: [{ from: 1600, to: 3600, ease: 600, level: 2, x: 400, y: 300 }, { from: 5500, to: 6500, ease: 200, follow: true }],
    blur: [{ from: 3700, to: 4200, rect }, { from: 4200, to: 4700, rect, kind: 'pixel', amount: 100 }, { from: 5500, to: 6500, rect, amount: 100 }],
    spot: [{ from: 4800, to: 5400, rect, round: 50 }],
    camera: [{ from: 6600, to: 7000, layout: 'center', shape: 'rect' }],
  },
};
const MOMENTS = {
  'plain, with a click': 700, 'a zoom on its way': 1900, zoomed: 2600, blurred: 3900, pixelated: 4400, spotlit: 5100,
  'blurred under a following zoom': 6000, 'the camera large': 6800, fast: 7400,
};

test('the exported frames show what the stage showed', async (t) => {
  const home = newHome(t);
  const path = Array.from({ length: 400 }, (_, i) => [20 * i, 300 + 2 * i, 200 + i, i === 30 ? 1 : 0, 1]);
  const recording = seedRecording(home, {
    video: (file) => ffmpeg(...footage('1280x720', 8, '200:120'), ...H264, file),
    camera: (file) => ffmpeg(...footage('320x240', 8, '120:90'), ...H264, file),
    cameraInfo: { w: 320, h: 240, offset_ms: 300 },
    trail: [{ v: 1, w: 1280, h: 720 }, ...path],
    project: PROJECT,
  });
  const korvel = await Korvel.start(t, { home });
  await openRecord(korvel);
  await click(korvel, 'Видео');
  await stageSettled(korvel);
  t.diagnostic(`the video library darkens by ${(await undoLibrarysDarkening(korvel, recording.file)).toFixed(2)}`);
  const stills = {};
  for (const [name, ms] of Object.entries(MOMENTS)) stills[name] = await still(korvel, ms);

  const file = join(home, 'Готово.mp4');
  await exportTo(korvel, file);
  assert.deepEqual(streams(file).map(({ width, height, nb_frames: frames }) => [width, height, frames]), [[1280, 720, '201']]);
  const found = [];
  for (const [name, shown] of Object.entries(stills)) found.push({ name, ...difference(shown, await fileFrame(korvel, file, shown.frame)) });
  found.forEach(({ name, mean, worst }) => t.diagnostic(`${name}: ${mean.toFixed(2)}, at worst ${worst.toFixed(1)}`));
  assert.deepEqual(found.filter(({ mean, worst }) => mean > 2 || worst > 16), []);
  const { zoomed } = stills;
  assert.ok(difference(zoomed, await fileFrame(korvel, file, zoomed.frame + 1)).worst > 16, 'the next frame must not pass');
});

test('an imported video gets a photo and music, is cut, exported, and found as it was left after a restart', async (t) => {
  const home = newHome(t);
  const [video, photo, song, file] = ['Доклад.mp4', 'фон.png', 'Тёплый вечер.wav', 'Готово.mp4'].map((name) => join(home, name));
  ffmpeg('-f', 'lavfi', '-i', 'color=gray:320x180:30:d=4', '-f', 'lavfi', '-i', 'sine=300:d=4:r=48000', ...H264, video);
  ffmpeg('-f', 'lavfi', '-i', 'sine=2000:d=6', song);
  const seed = new Korvel(home);
  seed.write('transcripts/1766000000-Доклад.json', JSON.stringify({ key: video, file: video, created_at: 1766000000, utterances: [], names: [] }));
  let korvel = await Korvel.start(t, { home, settings: { sounds: { enabled: false } } });
  await openRecord(korvel);
  for (const name of ['Видео', 'Фото']) await click(korvel, name);

  const corner = (channel) => korvel.evaluate(`document.querySelector('.ve-backdrop').getContext('2d').getImageData(1, 1, 1, 1).data[${channel}]`);
  // The second photo comes under the first one's path.
  for (const [colour, button, channel] of [['blue', 'Выбрать фото', 2], ['red', 'Заменить фото', 0]]) {
    ffmpeg('-f', 'lavfi', '-i', `color=${colour}:64x64`, '-frames:v', 1, photo);
    await choose(korvel, photo);
    await click(korvel, button);
    await until(async () => await corner(channel) > 200, colour);
  }
  await choose(korvel, song);
  for (const name of ['Звук', 'Добавить музыку']) await click(korvel, name);
  await until(() => korvel.evaluate('ed.p.lanes.music[0]?.dur === 6000'), 'the music');

  // Three seconds on, a split; the rest goes, comes back and goes again.
  xdotool('key', 'shift+Right', 'shift+Right', 'shift+Right', 's');
  await until(() => korvel.evaluate('ed.p.splits[0] === 3000'), 'the split');
  await korvel.evaluate(`void ed.set({ sel: { kind: 'piece', from: 3000, to: ed.p.source.ms } })`);
  for (const [key, cuts] of [['Delete', 1], ['ctrl+z', 0], ['ctrl+shift+z', 1]]) {
    xdotool('key', key);
    await until(() => korvel.evaluate(`ed.p.cuts.length === ${cuts}`), key);
  }
  await exportTo(korvel, file);
  const [red, green] = ffmpeg('-i', file, '-vf', 'crop=2:2:0:0', ...RAW);
  assert.ok(red > 200 && green < 40, `the corner is ${red}, ${green}`);
  assert.equal(streams(file)[0].nb_frames, '90');
  assert.ok(loudness(file, 300) > 0.05 && loudness(file, 2000) > 0.005);

  const project = await korvel.evaluate(`(ed.edit((p) => ({ ...p, splits: [1000] })), ed.p)`);
  await korvel.pressClose();
  await until(async () => korvel.child.exitCode !== null || !(await korvel.windows().catch(() => [])).includes('main'), 'the window to close');
  await korvel.stop();
  korvel = await Korvel.start(t, { home });
  await openRecord(korvel);
  await click(korvel, 'Видео');
  assert.deepEqual(await until(() => korvel.evaluate('ed.p'), 'the project'), project);
});
