// How fast the video editor answers in the real window, and how long an hour's plan takes: `./bench editor`.
// Runs inside tools/session, with a build that has the test socket.
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { H264, openRecord, seedRecording, stageSettled } from '../tests/e2e/editor.mjs';
import { Korvel, removeHome } from '../tests/e2e/korvel.mjs';
import { ffmpeg } from '../tests/e2e/programs.mjs';
import { sized, value } from './measure.mjs';

const SECONDS = sized(12, 4);
const wandering = (ms) => Array.from({ length: ms / 20 }, (_, i) => (
  [20 * i, Math.round(960 + 700 * Math.sin(i / 100)), Math.round(540 + 350 * Math.sin(i / 65)), i % 100 === 0 ? 1 : 0, 1]));

// ---- in the page -----------------------------------------------------------------------------

/** From the project's arrival to the first frame that is drawn with it; the video has stood over the text before. */
async function firstPicture() {
  const frame = () => new Promise(requestAnimationFrame);
  while (app.player.element.readyState < 2 || !app.player.element.paused) await frame();
  const ask = app.backend.videoProjectGet;
  let arrived = 0;
  app.backend.videoProjectGet = (key) => ask(key).finally(() => { arrived = performance.now(); });
  app.setAiMode('video');
  while (!ed.p || app.player.element.readyState < 2) await frame();
  await frame();
  await new Promise((resolve) => { setTimeout(resolve); });
  return performance.now() - arrived;
}

/** Script for one frame of playing, and the time between two frames. */
async function playing() {
  const draw = ed.draw.bind(ed);
  let [spent, count] = [0, 0];
  ed.draw = () => {
    const start = performance.now();
    draw();
    spent += performance.now() - start;
    count += 1;
  };
  const start = performance.now();
  app.player.play();
  while (!ed.atEnd) await new Promise((resolve) => { setTimeout(resolve, 100); });
  delete ed.draw;
  return { script: spent / count, between: (performance.now() - start) / count };
}

/** Script from a slider's move to the stage drawn anew. */
async function sliding() {
  const slider = document.querySelector('[aria-label="Отступ"]');
  const times = [];
  for (let step = 70; step < 110; step += 1) {
    await new Promise((resolve) => { setTimeout(resolve, 50); });
    const start = performance.now();
    slider.value = step;
    slider.dispatchEvent(new Event('input', { bubbles: true }));
    await app.stateApplied();
    ed.draw();
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[times.length / 2];
}

/** The same with the painting: a slider that moves with every frame. */
async function dragging() {
  const slider = document.querySelector('[aria-label="Отступ"]');
  const start = performance.now();
  for (let step = 0; step < 40; step += 1) {
    slider.value = step;
    slider.dispatchEvent(new Event('input', { bubbles: true }));
    await new Promise(requestAnimationFrame);
    await new Promise((resolve) => { setTimeout(resolve); });
  }
  return (performance.now() - start) / 40;
}

async function planning(rows) {
  const { normalise, parseTrail } = await import('./src/video-timeline.js');
  const { exportPlan } = await import('./src/video-plan.js');
  const zoom = Array.from({ length: 240 }, (_, i) => ({ from: 15000 * i, to: 15000 * i + 10000, follow: true }));
  const p = normalise({ lanes: { zoom } }, { w: 1920, h: 1080, ms: 3600000 });
  const trail = parseTrail([{ v: 1, w: 1920, h: 1080 }, ...rows].map((row) => JSON.stringify(row)).join('\n'), p.source);
  const start = performance.now();
  await exportPlan(p, trail);
  return performance.now() - start;
}

// ---- the run ---------------------------------------------------------------------------------

const home = mkdtempSync(join(tmpdir(), 'korvel-bench-'));
seedRecording(home, {
  video: (file) => ffmpeg('-f', 'lavfi', '-i', `testsrc2=1920x1080:30:d=${SECONDS}`, ...H264, file),
  camera: (file) => ffmpeg('-f', 'lavfi', '-i', `testsrc2=640x480:30:d=${SECONDS}`, ...H264, file),
  cameraInfo: { w: 640, h: 480, offset_ms: 0 },
  trail: [{ v: 1, w: 1920, h: 1080 }, ...wandering(1000 * SECONDS)],
  project: { lanes: { zoom: [{ from: 2000, to: 9000, follow: true }], spot: [{ from: 8000, to: 11000 }] } },
});
try {
  const korvel = await Korvel.start({ after() {} }, { home });
  await openRecord(korvel);
  value('editor: first picture after the project', await korvel.evaluate(`(${firstPicture})()`), 'ms', 300);
  await stageSettled(korvel);
  const { script, between } = await korvel.evaluate(`(${playing})()`);
  value('editor: script for a frame of playing, 1080p', script, 'ms', 2);
  value('editor: from frame to frame while playing', between, 'ms');
  value('editor: a slider\'s answer', await korvel.evaluate(`(${sliding})()`), 'ms', 16);
  value('editor: from frame to frame while a slider moves', await korvel.evaluate(`(${dragging})()`), 'ms');
  value('editor: plan of an hour with 240 following zooms', await korvel.evaluate(`(${planning})((${wandering})(3600000))`), 'ms');
} finally {
  await removeHome(home);
}
