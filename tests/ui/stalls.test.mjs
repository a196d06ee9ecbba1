import assert from 'node:assert/strict';
import { test } from 'node:test';

import { stallLook } from '../../ui/src/player/stalls.js';

/** What ten seconds of looking do to an element that `step` moves, or doesn't. */
function watch(state, step = () => {}) {
  const element = { HAVE_CURRENT_DATA: 2, readyState: 4, currentTime: 5, buffered: { length: 1, start: () => 0, end: () => 30 }, ...state };
  const done = [];
  const look = stallLook(element, () => done.push('anew'));
  for (let i = 0; i < 40; i += 1) {
    const before = element.currentTime;
    look();
    if (element.currentTime !== before) done.push('nudge');
    step(element, done);
  }
  return done;
}

test('a stream that stands still with a full buffer is nudged, then started anew', () => {
  assert.deepEqual(watch({}), ['nudge', 'nudge', 'anew']);
  assert.deepEqual(watch({ paused: true, seeking: true }), ['nudge', 'nudge', 'anew']);
  assert.deepEqual(watch({}, (element, done) => { element.currentTime += done.length && 0.25; }), ['nudge']);
  assert.deepEqual(watch({ readyState: 1, paused: true }), ['anew'], 'no seek before the first frame');
});

test('one that is paused or waits for the converter is left alone', () => {
  assert.deepEqual(watch({ paused: true }), []);
  assert.deepEqual(watch({ currentTime: 84, seeking: true }), []);
});
