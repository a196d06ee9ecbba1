// The page's own rules that need no page: splitting lines, drafts, finding, choosing files and models.
import assert from 'node:assert/strict';
import test from 'node:test';
import { pickLatest } from '../../ui/src/app/ai-models.js';
import { findMatches } from '../../ui/src/app/find.js';
import { jobPhase } from '../../ui/src/app/history-lines.js';
import { lineTarget } from '../../ui/src/app/media.js';
import { lineAt } from '../../ui/src/app/reading.js';
import { draftTranscript } from '../../ui/src/app/saving.js';
import { withoutSpeaker } from '../../ui/src/app/speakers.js';
import { splitLines, transcript } from '../../ui/src/app/transcript.js';
import { labelSeconds } from '../../ui/src/format.js';
import { aiReady } from '../../ui/src/language-models.js';
import { anchorGeometry } from '../../ui/src/list.js';
import { mediaCandidates } from '../../ui/src/player.js';

test('time labels read minutes past an hour and hours alike', () => {
  for (const [label, seconds] of [['0:07', 7], ['61:40', 3700], ['1:02:05', 3725], ['', 0], [undefined, 0]]) {
    assert.equal(labelSeconds(label), seconds, String(label));
  }
});

test('a line is cut where the caret stands, by the share of its text', () => {
  const lines = [{ start: 2, end: 6, time: '00:02', text: `${'а'.repeat(10)}${'б'.repeat(30)}`, speakerIdx: 1 }, { start: 9, text: 'в' }];
  const [head, tail, next] = splitLines(lines, 0, 10);
  assert.deepEqual([head.end, tail.start, tail.end, tail.time, tail.speakerIdx], [3, 3, 6, '00:03', 1]);
  assert.equal(next, lines[1]);
  assert.equal(splitLines(lines, 0, 0), null);
  assert.equal(splitLines(lines, 0, 40), null);
  assert.equal(splitLines([{ start: 1, end: 2, text: 'а бв' }], 0, 1)[1].start, 1.333, 'as the disk keeps it');
  const interrupted = [{ start: 10, end: 20, text: 'абвг' }, { start: 12, end: 13, text: 'ага' }];
  assert.deepEqual(splitLines(interrupted, 0, 3).map(({ start }) => start), [10, 12, 12], 'in the order of their times');
  const late = splitLines([{ start: 3690, end: 3710, text: 'абвг' }], 0, 2);
  assert.equal(late[1].time, '61:40');
  assert.equal(lineAt(late, 3700), 1);
});

test('a copied text has no lines that were emptied', async () => {
  const lines = [['один', '00:01'], [' ', '00:02'], ['два', '00:03']].map(([text, time]) => ({ text, time, speakerIdx: 0 }));
  const copied = [];
  const job = { transcript: lines, speakers: [{ name: 'Анна' }] };
  await { ...transcript, activeJob: () => job, toClipboard: (text) => copied.push(text) }.copyTranscript();
  assert.deepEqual(copied, ['Анна (00:01): один\nАнна (00:03): два']);
});

test('without a speaker later ones move up and the lines belong to nobody', () => {
  const row = withoutSpeaker({
    speakers: [{ name: 'А' }, { name: 'Б' }, { name: 'В' }],
    transcript: [0, 1, 2, -1].map((speakerIdx) => ({ speakerIdx })),
  }, 1);
  assert.deepEqual(row.transcript.map((line) => line.speakerIdx), [0, -1, 1, -1]);
  assert.equal(row.speakerCount, 2);
});

test('a draft is applied only to the record it was typed into', () => {
  const row = { updatedAt: 1000, transcript: [{ text: 'раз' }, { text: 'два' }] };
  const draft = { texts: { 1: 'два с правкой' }, count: 2, ts: 2000 };
  assert.deepEqual(draftTranscript(row, draft).map((line) => line.text), ['раз', 'два с правкой']);
  for (const [why, stale] of [
    ['other line count', { ...draft, count: 3 }], ['older than the record', { ...draft, ts: 900 }],
    ['written within the same second', { ...draft, ts: 1900 }],
    ['changes nothing', { ...draft, texts: { 1: 'два' } }], ['unreadable', null],
  ]) assert.equal(draftTranscript(row, stale), null, why);
});

test('find sees every occurrence, also of a sentence that is quoted with other marks or goes on in the next lines', () => {
  const lines = [{ text: 'Склад на складе' }, { text: 'ещё' }, { text: 'нет. СКЛАД' }];
  const found = (query) => findMatches(lines, query).map(({ line, start, end }) => [line, start, end]);
  assert.deepEqual(found(' склад '), [[0, 0, 5], [0, 9, 14], [2, 5, 10]]);
  assert.deepEqual(found('складе еще нет'), [[0, 9, 15]]);
  assert.deepEqual(found('Еще'), [[1, 0, 3]]);
  assert.deepEqual(found('нет склад'), [[2, 0, 10]]);
  assert.deepEqual(found('«Ещё — нет», склад!'), [[1, 0, 3]]);
  assert.deepEqual(found('нет. '), [[2, 0, 4]]);
  assert.deepEqual(found('. (+'), []);
  assert.deepEqual(found('  '), []);
});

test('the line keys walk by lines, and go back inside a long one', () => {
  const lines = [0, 10, 20].map((start) => ({ start }));
  for (const [now, direction, target] of [[12, -1, 0], [15, -1, 10], [12, 1, 20], [25, 1, undefined], [1, -1, undefined]]) {
    assert.equal(lineTarget(lines, now, direction), target, `${now} ${direction}`);
  }
});

test('the player prefers what the web view can show', () => {
  const paths = (row, only) => mediaCandidates(row, only).map(({ path }) => path);
  assert.deepEqual(paths({ file: 'a.mov', compressedPath: 'b.mp4' }), ['b.mp4', 'a.mov']);
  assert.deepEqual(paths({ file: 'a.mov', compressedPath: 'b.mp4', compressTech: 'H.265 · 720p' }), ['a.mov', 'b.mp4']);
  assert.deepEqual(paths({ file: 'a.wav', videoPath: 'screen.mp4', videoOffsetSec: 2 }), ['screen.mp4', 'a.wav']);
  assert.deepEqual(paths({ file: 'a.mov' }, 'only.mp4'), ['only.mp4']);
});

test('a running job tells its own stage', () => {
  for (const [row, phase, pct] of [
    [{ mode: 'both', backendStage: 'asr', progress: 40 }, 'Расшифровка', 40],
    [{ mode: 'both', backendStage: 'compress', progress: 30 }, 'Сжатие', 30],
    [{ mode: 'both', progress: 25 }, 'Расшифровка', 25],
    [{ mode: 'compress', progress: 70 }, 'Сжатие', 70],
    [{ mode: 'transcribe', backendStage: 'new-stage', progress: 3 }, 'Обработка', 3],
  ]) assert.deepEqual(jobPhase(row), { phase, pct }, JSON.stringify(row));
});

test('a list opens upwards only where there is more room, and stays inside the frame', () => {
  const frame = { left: 0, top: 0, right: 700, bottom: 600, width: 700, height: 600 };
  const button = (left, top) => ({ left, top, right: left + 40, bottom: top + 30, width: 40 });
  const down = anchorGeometry(button(100, 100), frame, { minWidth: 250 });
  assert.deepEqual([down.left, down.top, down.bottom, down.width], [100, 136, null, 250]);
  const up = anchorGeometry(button(640, 500), frame, { minWidth: 250, alignRight: true });
  assert.deepEqual([up.left, up.top, up.bottom, up.maxH], [430, null, 106, 482]);
  assert.equal(anchorGeometry(button(0, 100), frame, { minWidth: 900 }).width, 676);
  assert.equal(anchorGeometry(button(2, 100), frame, {}).left, 12);
});

test('the newest middle model of a vendor is picked', () => {
  const models = ['qwen/qwen3-235b', 'qwen/qwen3-32b', 'qwen/qwen3-coder', 'qwen/qwen-plus-2025-07-28', 'qwen/qwen-plus',
    'google/gemini-2.5-pro', 'google/gemini-2.5-flash', 'google/gemini-3-image', 'openai/gpt-4o-mini', 'openai/gpt-5'];
  assert.equal(pickLatest(models, 'qwen'), 'qwen/qwen3-32b');
  assert.equal(pickLatest(['qwen/qwen-plus-2025-07-28', 'qwen/qwen-plus'], 'qwen'), 'qwen/qwen-plus');
  assert.equal(pickLatest(models, 'google', /flash/i), 'google/gemini-2.5-flash');
  assert.equal(pickLatest(models, 'openai', /chat|mini/i), 'openai/gpt-4o-mini');
  assert.equal(pickLatest(models, 'anthropic', /haiku/i), undefined);
});

test('a model is ready with a key or where none is needed', () => {
  const presets = [{ id: 'polza', needs_key: true }, { id: 'custom', needs_key: false }];
  const ready = (ai) => aiReady({ ai: { presets, keys: [], ...ai } });
  assert.equal(ready({ provider: 'polza', model: 'm' }), false);
  assert.equal(ready({ provider: 'polza', model: 'm', keys: [{ provider: 'polza', present: true }] }), true);
  assert.equal(ready({ provider: 'custom', model: 'm' }), true);
  assert.equal(ready({ provider: 'custom', model: 'm', enabled: false }), false);
  assert.equal(ready({ provider: 'ollama', model: 'm', ollama: { model: '' } }), false);
  assert.equal(aiReady({ ai: null }), false);
});
