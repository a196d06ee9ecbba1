import assert from 'node:assert/strict';
import { test } from 'node:test';

import { openPage } from './app-page.mjs';

test('the orb shows what it missed, asks to be hidden after an end, and not when a new dictation comes between', async (t) => {
  const { page, problems, close } = await openPage({ dictation_status: { orb: 'listening' }, dictation_overlay_hide: null }, { file: 'dictation.html' });
  t.after(close);
  await page.waitForSelector('#wrap.on');
  // The page's timers run when the test says so.
  const after = (...steps) => page.evaluate((list) => {
    const timers = new Map();
    let now = 0;
    let last = 0;
    window.setTimeout = (work, time) => timers.set(last += 1, [now + time, work]) && last;
    window.clearTimeout = (id) => timers.delete(id);
    for (const step of list) {
      if (typeof step === 'string') window.fake.emit('dictation:state', { phase: step });
      for (let i = 0; i < step; i += 1) {
        now += 1;
        timers.forEach(([due, work]) => due === now && work());
      }
    }
    return [document.getElementById('wrap').className, window.fake.named('dictation_overlay_hide').length];
  }, steps);
  assert.deepEqual(await after('done', 1000, 'listening', 5000), ['on', 0]);
  assert.deepEqual(await after('failed', 2599), ['on', 0]);
  assert.deepEqual(await after('done', 1120), ['', 1]);
  assert.deepEqual(problems, []);
});

test('the stand has a knob for every value, hears a microphone and resets one knob alone', async (t) => {
  const { page, problems, close } = await openPage(null, { file: 'orb-lab.html' });
  t.after(close);
  await page.waitForSelector('#gain');
  assert.deepEqual(await page.evaluate(async () => {
    navigator.mediaDevices.getUserMedia = async () => {
      const context = new AudioContext();
      const [tone, mouth] = [new OscillatorNode(context, { type: 'sawtooth' }), context.createMediaStreamDestination()];
      tone.connect(mouth);
      tone.start();
      return mouth.stream;
    };
    return Object.keys((await import('./src/orb.js')).TUNE).filter((key) => !document.getElementById(key));
  }), []);
  await page.fill('#gain', '3');
  await page.fill('#grow', '0.3');
  await page.click('[title="Вернуть 1.85"]');
  assert.match(await page.textContent('pre'), /grow: 0\.300,.*SHAPE_GAIN = 1\.85/s);
  await page.click('text=Включить микрофон');
  await page.waitForFunction(() => /уровень [1-9]/.test(document.getElementById('readout').textContent));
  if (process.env.SHOT) await page.screenshot({ path: process.env.SHOT });
  assert.deepEqual(problems, []);
});
