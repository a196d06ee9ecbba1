// Words and numbers of the screens, and the order of the history.
import assert from 'node:assert/strict';
import test from 'node:test';
import { nbsp, meterPct, ringDash } from '../../ui/src/ds.js';
import * as format from '../../ui/src/format.js';
import { releaseNotes } from '../../ui/src/release-notes.js';
import { serviceColor } from '../../ui/src/styles.js';
import { batchRuns, historyOrder, isFound } from '../../ui/src/vals-history.js';

const records = (n) => format.plural(n, 'запись', 'записи', 'записей');

test('numbers are written the Russian way', () => {
  const lastYear = new Date().getFullYear() - 1;
  for (const [written, wanted] of [
    [records(1), '1 запись'], [records(21), '21 запись'], [records(22), '22 записи'], [records(12), '12 записей'],
    [records(112), '112 записей'], [records(0), '0 записей'],
    [format.fmtDurationWords(59), '< 1 мин'], [format.fmtDurationWords(3599), '1 ч'], [format.fmtDurationWords(7170), '2 ч'],
    [format.fmtDurationWords(2144), '36 мин'], [format.fmtDurationWords(0, ''), ''],
    [format.fmtDuration(0, '218:12'), '3:38:12'], [format.fmtDuration(400), '6:40'],
    [format.benchTime(60 / 91), '40 с'], [format.benchTime(73 / 60), '1 мин 13 с'], [format.benchTime(3569 / 60), '59 мин'],
    [format.benchTime(3570 / 60), '1 ч'], [format.benchTimes(12.4), '12'], [format.benchTimes(2.04), '2'], [format.benchTimes(null), '—'],
    [format.fmtShortDate(new Date(lastYear, 8, 14).getTime()), `14 сен ${lastYear}`], [format.fmtShortDate(0), '—'],
  ]) assert.equal(written, wanted);
});

test('a short word or a number never ends a line, a dash never begins one', () => {
  assert.equal(nbsp('и в тексте — 20 секунд'), 'и\u00a0в\u00a0тексте\u00a0— 20\u00a0секунд');
  assert.equal(nbsp('до 5 км'), 'до\u00a05\u00a0км');
  assert.equal(nbsp(20), 20);
});

test('the news begin with what this build has', () => {
  const begins = (...models) => releaseNotes('linux', models.map((repo) => ({ repo })))[0].text.split(':')[0];
  assert.deepEqual([begins('whisper-small'), begins('whisper-small', 'gigaam-v4-rnnt')],
    ['Быстрая запись', 'Новая модель расшифровки GigaAM v4']);
});

test('meters and rings stay inside their scale', () => {
  assert.deepEqual([0.001, 5, NaN].map(meterPct), [0, 100, 0]);
  assert.ok(Math.abs(meterPct(0.5) - 89.97) < 0.01);
  assert.deepEqual([64, 150, -5].map(ringDash), ['38.2 59.69', '59.7 59.69', '0.0 59.69']);
});

test('a program keeps its colour whatever the case of its name', () => {
  assert.equal(serviceColor('ZOOM.EXE'), '#2D8CFF');
  assert.equal(serviceColor('', 'Созвон'), serviceColor(null, 'Созвон'));
  assert.equal(serviceColor('', ''), 'hsl(0 55% 52%)');
});

test('unfinished records stand first as queued, then what was touched last', () => {
  const jobs = [
    { id: 'old', createdAt: 1, updatedAt: 10 }, { id: 'second', createdAt: 8 }, { id: 'edited', createdAt: 1, updatedAt: 20 },
    { id: 'first', createdAt: 5 },
  ];
  assert.deepEqual(jobs.sort(historyOrder).map((job) => job.id), ['first', 'second', 'edited', 'old']);
});

test('a record is found by its name, its program and who speaks in it', () => {
  const call = { kind: 'call', name: 'Рабочая планёрка'.normalize('NFD'), callApp: 'Zoom', speakers: [{ name: 'Анна Ветрова' }] };
  const found = ['планерка', 'планёрка', 'созвон zoom', 'ветрова', 'мария'].map((query) => isFound(call, query));
  assert.deepEqual(found, [true, true, true, true, false]);
});

test('three files added together fold into one line, two do not', () => {
  const files = (n, batchId) => Array.from({ length: n }, (_, i) => ({ createdAt: 1000 + i * 500, batchId }));
  const sizes = (jobs) => batchRuns(jobs).map((run) => run.length);
  assert.deepEqual(sizes(files(3)), [3]);
  assert.deepEqual(sizes(files(2)), [1, 1]);
  assert.deepEqual(sizes([...files(3, 'a'), ...files(3, 'b')]), [3, 3]);
  assert.deepEqual(sizes([...files(2), { kind: 'call', createdAt: 1000 }, ...files(2)]), [1, 1, 1, 1, 1]);
});
