// Pure functions of the record screen.
import assert from 'node:assert/strict';
import test from 'node:test';
import { sameName } from '../../ui/src/app/speakers.js';
import { suggestNames } from '../../ui/src/screens/job/speaker-menu.js';
import { shortNames } from '../../ui/src/screens/job/text.js';
import { foundPieces } from '../../ui/src/screens/job/text-part.js';
import { isStale } from '../../ui/src/vals-job-ai.js';
import { lanesOf, stepsOf, talkOf } from '../../ui/src/vals-job.js';

const line = (speakerIdx, start, end, text = '') => ({ speakerIdx, start, end, text });

test('every voice has its time and its stretches on the map', () => {
  const voices = talkOf([line(0, 0, 10), line(0, 10.1, 20), line(1, 20, 50), line(undefined, 60, undefined), line(0, 90, 100)], 100);
  assert.deepEqual([voices.get(0).seconds, voices.get(1).seconds, voices.get(-1).seconds].map(Math.round), [30, 30, 30]);
  assert.deepEqual(voices.get(0).spans, [{ from: 0, to: 0.2 }, { from: 0.9, to: 1 }]);
  // Of a call at work nobody knows the length yet.
  assert.deepEqual(talkOf([line(0, 3, 3), line(1, 9, 9)], 0).get(0), { seconds: 6, lines: 1, spans: [] });
  const eight = Array.from({ length: 8 }, () => ({ color: '#ff8a75' }));
  assert.deepEqual(lanesOf(new Map([[0, { spans: ['a'] }], [6, { spans: ['b'] }]]), eight).map(({ spans }) => spans.length), [2, 0, 0, 0, 0, 0]);
});

test('a job goes through the steps it was asked for', () => {
  const steps = (job, withSpeakers = false) => stepsOf(job, 40, withSpeakers).map((step) => `${step.name}${step.done ? ' ✓' : step.active ? ` ${step.pct}` : ''}`);
  assert.deepEqual(steps({ file: '/a.mp4', mode: 'both', backendStage: 'speakers' }, true),
    ['Подготовка ✓', 'Расшифровка ✓', 'Спикеры 40', 'Сжатие видео']);
  assert.deepEqual(steps({ file: 'https://a/b', mode: 'transcribe', backendStage: 'download' }),
    ['Скачивание 40', 'Подготовка', 'Расшифровка']);
  assert.deepEqual(steps({ file: '/a.mp4', mode: 'compress', status: 'queued' }), ['Подготовка', 'Сжатие видео']);
});

test('names are short while they stay clear, and suggested by any of their words', () => {
  const names = (...list) => shortNames(list.map((name) => ({ name })));
  assert.deepEqual(names('Анна Белова', 'Олег Ким', 'Спикер 3', 'Респондент 2'), ['Анна', 'Олег', 'Спикер 3', 'Респондент 2']);
  assert.deepEqual(names('Анна Белова', 'Анна Ким'), ['Анна Белова', 'Анна Ким']);
  const known = ['Мария Белых', 'Марина Осипова', 'Ольга Белых'];
  assert.deepEqual(suggestNames(known, 'мар'), ['Мария Белых', 'Марина Осипова']);
  assert.deepEqual(suggestNames(known, 'Бел'), ['Мария Белых', 'Ольга Белых']);
  assert.deepEqual([suggestNames(known, ' '), suggestNames(known, 'ольга белых')], [[], []]);
  assert.deepEqual(suggestNames(['Фёдор'], 'федор'), ['Фёдор']);
  assert.ok(sameName('Фёдор', 'федор '));  // or there would be two of him
});

test('found places are cut out of a line, the current one marked', () => {
  const found = [{ start: 0, end: 2 }, { start: 3, end: 5 }];
  assert.deepEqual(foundPieces('да да!', found, found[1]), [['да', false], ' ', ['да', true], '!']);
});

test('a summary grows old with more than 15 % of its text', () => {
  const text = (length) => [line(0, 0, 1, ` ${'а'.repeat(length)} `)];
  assert.deepEqual([1160, 1140, 840].map((length) => isStale({ source_chars: 1000 }, text(length))), [true, false, true]);
  assert.equal(isStale({ source_chars: 0 }, text(10)), false);
});
