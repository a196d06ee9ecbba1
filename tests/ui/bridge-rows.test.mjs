// How payloads of jobs and records of the history become rows, without a browser.
import assert from 'node:assert/strict';
import { readFileSync, readdirSync } from 'node:fs';
import test from 'node:test';
import { history } from '../../ui/src/app/history.js';
import { pct200, readSetting, stateFromConfig } from '../../ui/src/backend/config.js';
import {
  chunkWords, doneRow, exportStem, failedRow, findRow, historyRow, liveLinePatch, MEMBERS, newestPerSource,
  refreshedRow, rowOf, timing, upsertJobPatch, utterancesOf, withRecord, withSavedText, withoutJob,
} from '../../ui/src/backend/rows.js';
import { fmtBytes, mmss, mmss0 } from '../../ui/src/format.js';

const RECORD = {
  key: '/m/a.mp4', file: '/m/a.mp4', created_at: 100, names: ['Анна'], duration_sec: 9,
  utterances: [{ start: 5, end: 9, text: 'два', speaker: null }, { start: 0, end: 6, text: 'раз', speaker: 0 }],
};

test('pages call only commands that there are', () => {
  const root = new URL('../../', import.meta.url);
  const table = readFileSync(new URL('src/commands/table.cpp', root), 'utf8');
  const commands = new Set([...table.matchAll(/^ *\{"([^"]+)"/gm)].map(([, name]) => name));
  const pages = readdirSync(new URL('ui/src/', root), { recursive: true }).filter((file) => file.endsWith('.js'));
  const called = pages.flatMap((file) => [...readFileSync(new URL(`ui/src/${file}`, root), 'utf8')
    .matchAll(/\b(?:invoke|invokeQuietly|loudly|quietly)\('([^']+)'/g)].map(([, name]) => name));
  assert.ok(called.length > 100);
  assert.deepEqual(called.filter((name) => !commands.has(name)), []);
});

test('members of a record have the types that the back end gives them', () => {
  const page = readFileSync(new URL('../../src/record_files/members.cpp', import.meta.url), 'utf8');
  const stored = Object.fromEntries([...page.matchAll(/^ *\{"(\w+)", (\w+),/gm)].map(([, name, type]) => [name, type]));
  const known = (names) => names.filter((name) => name !== 'record_id').map((name) => stored[name]);  // the file's name tells that one
  assert.deepEqual([known(MEMBERS.string), known(MEMBERS.number)].map((types) => [...new Set(types)]), [['text'], ['number']]);
});

test('numbers of payloads', () => {
  assert.deepEqual([13092, 75, -3, undefined].map(mmss), ['3:38:12', '1:15', '0:00', '0:00']);
  assert.deepEqual([425.9, 4503].map(mmss0), ['07:05', '75:03']);
  assert.deepEqual([250, -5, 'громко', 100.4, undefined].map(pct200), [200, 0, 100, 100, 100]);
  assert.deepEqual([1.5e9, 2.4e6, 1500, 999, null].map(fmtBytes), ['1,5 ГБ', '2 МБ', '2 КБ', '999 Б', null]);
  assert.deepEqual(timing({ elapsed_sec: 10, duration_sec: 124 }), { transcribeTime: '0:10', speedFactor: '12.4x' });
  assert.deepEqual(timing({ elapsed_sec: 10, duration_sec: 30 }).speedFactor, '3x');
  assert.deepEqual(timing({}, { speedFactor: '3x' }), { transcribeTime: null, speedFactor: '3x' });
});

test('words join lines until a pause or twelve seconds', () => {
  const words = (...starts) => starts.map((start) => ({ text: String(start), start }));
  assert.deepEqual(chunkWords(words(0, 0.5, 2)).map((line) => line.text), ['0 0.5', '2']);
  const steady = chunkWords(words(...Array.from({ length: 14 }, (_, i) => i)));
  assert.deepEqual(steady.map((line) => line.start), [0, 13]);
  // A line that has grown too long ends with a sentence, else with a clause.
  const begins = (text) => chunkWords(text.split(' ').map((word, start) => ({ text: word, start }))).map((line) => line.text.split(' ')[0]);
  assert.deepEqual(begins('Что ж, я, т. е. мы, в этом году не поедем. Вы тогда где?'), ['Что', 'Вы']);
  assert.deepEqual(begins('Нет, в этом году читать вслух нам будут не А. С. Пушкина, а кого тогда?'), ['Нет,', 'а']);
  assert.deepEqual(begins('что ж, я, т. е. мы, в этом году не поедем никуда до зимы'), ['что', 'в']);
  const unmarked = Array.from({ length: 14 }, (_, i) => ({ text: 'да', start: i, end: i + (i === 5 ? 0.1 : 0.5) }));
  assert.deepEqual(chunkWords(unmarked).map((line) => line.start), [0, 6]);
});

test('records are named by what they are', () => {
  const name = (record) => historyRow({ key: '/m/x.wav', ...record }).name;
  const cases = [
    [{}, 'x.wav'], [{ title: ' Итог ' }, 'Итог'],
    [{ kind: 'call', call_app: 'Созвон' }, 'Созвон'], [{ kind: 'call', call_app: 'Zoom' }, 'Созвон в Zoom'],
    [{ kind: 'call', call_app: 'Firefox', video_mode: 'window', video_call: false }, 'Запись окна · Firefox'],
    [{ kind: 'call', call_app: 'Окно', video_mode: 'window', video_call: false }, 'Запись окна'], [{ kind: 'call', call_app: 'Экран', video_mode: 'screen' }, 'Запись экрана'],
    [{ kind: 'call', call_app: 'Zoom', video_mode: 'screen' }, 'Созвон в Zoom'],
    [{ kind: 'dictation', target_app: 'Gedit' }, 'Gedit'],
  ];
  for (const [record, expected] of cases) assert.equal(name(record), expected);
});

test('lines stand in time order and go back with an end each', () => {
  const row = historyRow(RECORD);
  assert.deepEqual(row.transcript.map((line) => line.text), ['раз', 'два']);
  const streamed = { durationSec: 9, transcript: [{ speakerIdx: -1, text: 'а', start: 0 }, { speakerIdx: 1, text: 'б', start: 4 }] };
  assert.deepEqual(utterancesOf(streamed), [
    { start: 0, end: 4, speaker: null, text: 'а' }, { start: 4, end: 9, speaker: 1, text: 'б' },
  ]);
});

test('a path and its letter case decide what is one source', () => {
  const row = historyRow(RECORD);
  assert.deepEqual(['/m/a.mp4', '/M/a.mp4', '', null].map((key) => !!findRow([row], key)), [true, false, false, false]);
  const [kept, ...others] = newestPerSource([{ ...row, histTs: 200 }, row]);
  assert.deepEqual([kept.histTs, others.length], [200, 0]);
});

test('the screen follows the user\'s own jobs only', () => {
  const state = { jobs: [], backendModels: [], transcribeOn: true, screen: 'home' };
  const follows = (from, source) => upsertJobPatch({ ...state, ...from }, '/m/a', '', { status: 'processing' }, source).screen === 'job';
  const row = (id, run, record) => rowOf({ id, file: id, ...record }, run);
  const watched = row('/m/a', { queuedFrom: 'watch-catchup' });
  assert.deepEqual([
    follows({}), follows({}, 'queued'), follows({ jobs: [watched] }), follows({ screen: 'job', jobBackTo: 'history' }),
    ...['history', 'home'].flatMap((screen) => [follows({ screen }), follows({ screen, jobs: [row('/m/a', null, { histTs: 1 })] })]),
  ], [true, false, false, false, true, false, true, true]);

  // Of files that were added together, the next one opens only where the last one left nothing to read.
  const done = row('/m/first');
  const next = { jobs: [done, row('/m/a', { status: 'queued' })], followedJobId: done.id, screen: 'job', jobBackTo: 'home', activeJobId: done.id };
  assert.deepEqual([
    follows(next), follows({ ...next, screen: 'home' }), follows({ ...next, activeJobId: '/m/other' }),
    follows({ ...next, jobs: [row(done.id, null, { transcript: [{ text: 'читается' }] }), next.jobs[1]] }), follows({ ...next, screen: 'home', jobs: [done] }),
  ], [true, false, false, false, true]);
  const read = { ...state, jobs: [done, next.jobs[1]], screen: 'job', jobBackTo: 'history', activeJobId: '/m/old' };
  const left = { ...read, ...upsertJobPatch(read, '/m/first', '', { status: 'processing' }), screen: 'settings' };
  assert.equal(follows(left), false, 'nor does it after he has read a record of the history');
});

test('a record that is run again survives the run', () => {
  const saved = historyRow(RECORD);
  const state = { jobs: [saved, rowOf({ id: '/m/new.mp4', file: '/m/new.mp4' }, { status: 'queued' })], backendModels: [] };
  const step = (now, status) => ({ ...now, ...upsertJobPatch(now, '/m/a.mp4', '', { status }, 'queued') });
  const { jobs } = ['queued', 'processing'].reduce(step, state);
  const ai = { summary: { text: 'Итоги' } };
  const { record, run } = jobs[0];
  const running = rowOf({ ...record, name: 'Банк', customTitle: 'Банк', ai }, { ...run, stage: 'streaming', text: { transcript: [{ text: 'обрывок' }] } });
  assert.deepEqual([running.status, running.transcript[0].text, running.name], ['processing', 'обрывок', 'Банк']);

  const [restored, ...rest] = withoutJob([running, jobs[1]], '/m/a.mp4');
  assert.deepEqual([restored.status, restored.transcript, restored.name, restored.ai], ['done', saved.transcript, 'Банк', ai]);
  assert.equal(rest.length, 1);
  assert.deepEqual(withoutJob(jobs, '/m/new.mp4').map((row) => row.id), [jobs[0].id]);

  const failed = failedRow(running, 'нет места', 'disk');
  assert.deepEqual([failed.status, failed.run.error, failed.transcript, failed.name, failed.ai], ['done', 'нет места', saved.transcript, 'Банк', ai]);
  assert.equal(failedRow(jobs[1], 'нет места').status, 'error', 'there is nothing but the failure');
});

test('a run that goes on after a start is the one of its record, which comes later', () => {
  const call = historyRow({ ...RECORD, kind: 'call', call_app: 'Zoom', batch: 7 });
  const begun = (patch) => upsertJobPatch({ jobs: [], backendModels: [] }, '/m/a.mp4', '', { ...patch, queuedFrom: 'resume' }, 'queued').jobs[0];
  const shown = ({ status, name, callApp, updatedAt, transcript }) => [status, name, callApp, updatedAt, transcript];
  const waiting = refreshedRow(begun({ status: 'queued' }), call);
  assert.deepEqual(shown(waiting), ['queued', 'Созвон в Zoom', 'Zoom', 100e3, call.transcript]);
  const [{ mode, batchId }] = withoutJob([waiting], '/m/a.mp4');
  assert.deepEqual([mode, batchId], ['transcribe', 7], 'whatever is switched on now, among those that it came with');
  const { stage } = refreshedRow(begun({ status: 'processing', stage: 'loading' }), call);
  assert.equal(stage, 'loading', 'who corrects the old text now would lose that');
  const heard = [{ text: 'новый' }];
  const running = refreshedRow(begun({ status: 'processing', stage: 'streaming', text: { transcript: heard } }), call);
  assert.deepEqual(shown(running), ['processing', 'Созвон в Zoom', 'Zoom', 100e3, heard]);
  assert.deepEqual(withoutJob([running], '/m/a.mp4')[0].transcript, call.transcript);
});

test('a record has one line under whatever path it comes, and what is in work goes on', () => {
  const at = (key, more) => historyRow({ ...RECORD, key, file: key, record_id: 'a.json', ...more });
  const list = (...steps) => steps.reduce((state, step) => ({ ...state, ...step(state) }), { jobs: [at('/m/a')], screen: 'home', activeJobId: null });
  const job = (key, status, more) => (state) => upsertJobPatch(state, key, '', { status, ...more }, status === 'queued' && 'queued');
  const told = (record) => (state) => withRecord(state, record);
  const shown = ({ jobs }) => jobs.map((row) => [row.file, row.status, row.recordId || '', row.transcript?.[0].text]);

  // Its file has another name, which is found out when the file's own line stands in the list.
  for (const status of ['queued', 'processing']) {
    const state = list(job('/m/b', status), told(at('/m/b', { batch: 7 })));
    assert.deepEqual([shown(state), state.jobs[0].batchId], [[['/m/b', status, 'a.json', 'раз']], 7]);
    assert.equal(state.activeJobId, status === 'queued' ? null : state.jobs[0].id);
    const calledOff = withoutJob(state.jobs, '/m/b');
    assert.deepEqual([shown({ jobs: calledOff }), calledOff[0].id], [[['/m/b', 'done', 'a.json', 'раз']], state.jobs[0].id], 'the screen stays with it');
  }
  // Another recording lies there by now, and is in work.
  const steps = [job('/m/a', 'queued', { batchId: 7 }), told(at('/m/a (1)')), job('/m/a', 'processing')];
  const apart = list(...steps);
  assert.deepEqual(shown(apart), [['/m/a (1)', 'done', 'a.json', 'раз'], ['/m/a', 'processing', '', undefined]]);
  assert.deepEqual([apart.activeJobId, apart.jobs[1].batchId], [apart.jobs[1].id, 7], 'it was given just now');
  const open = (state) => ({ screen: 'job', jobBackTo: 'history', activeJobId: state.jobs[0].id });
  const read = list(open, ...steps);
  assert.equal(read.activeJobId, read.jobs[0].id);

  // Who corrects a text keeps the field he types in, whatever its file is called by now: the field goes by the row's id.
  const heardNow = list(() => ({ jobs: [] }), job('/m/a', 'processing')).jobs[0];
  for (const first of [at('/m/a'), doneRow(heardNow, { ...RECORD, record_id: 'a.json' })]) {
    for (const found of [[], [job('/m/b', 'queued')]]) {
      const moved = list(() => ({ jobs: [first] }), open, ...found, told(at('/m/b')), job('/m/a', 'queued'));
      assert.deepEqual([moved.jobs[0].id, moved.jobs[0].file, moved.activeJobId], [first.id, '/m/b', first.id]);
      assert.equal(moved.jobs.length, 2, 'another recording that gets its old name is none of its business');
    }
  }

  // Its video has been put together meanwhile.
  const call = { kind: 'call', video_pending: true };
  const words = { stage: 'streaming', text: { transcript: [{ text: 'обрывок' }] } };
  const running = list(told(at('/m/a', call)), job('/m/a', 'processing'), job('/m/a', 'processing', words),
    told(at('/m/a', { kind: 'call', video: '/m/a.mp4' })));
  assert.deepEqual([shown(running), running.jobs[0].hasVideo], [[['/m/a', 'processing', 'a.json', 'обрывок']], true]);
  assert.deepEqual(shown({ jobs: withoutJob(running.jobs, '/m/a') }), [['/m/a', 'done', 'a.json', 'раз']]);
  // From `job:saved` on the new text is the record's, with what is corrected in it while it is handed on.
  const saved = withSavedText(running.jobs[0], { created_at: 100 });
  const typed = rowOf({ ...saved.record, edited: true, saveState: 'saving' }, saved.run);
  const { jobs: [handedOn] } = withRecord({ jobs: [typed] }, at('/m/a', { kind: 'call' }));
  assert.equal(withoutJob([handedOn], '/m/a')[0].transcript[0].text, 'обрывок');
});

test('a recording that waits for a speech model has not failed, whichever comes first, its record or its job', () => {
  const saved = historyRow({ ...RECORD, kind: 'call', utterances: [], names: [], text_pending: true });
  const [running] = upsertJobPatch({ jobs: [saved], backendModels: [] }, '/m/a.mp4', '', { status: 'queued' }, 'queued').jobs;
  const fail = (row) => failedRow(row, 'нет интернета', 'components');
  const unknown = rowOf({ id: '/m/a.mp4', file: '/m/a.mp4' }, { status: 'queued' });
  for (const row of [fail(running), fail(refreshedRow(unknown, saved)), refreshedRow(fail(unknown), saved)]) {
    assert.deepEqual([row.status, row.textPending, row.histTs], ['done', true, 100]);
  }
  // Who has opened it meanwhile would else look at an empty screen.
  for (const row of [fail(refreshedRow(unknown, saved)), refreshedRow(fail(unknown), saved)]) assert.equal(row.id, unknown.id);
});

test('a finished job keeps what the user changed and what it does not mention', () => {
  const row = historyRow({ ...RECORD, saved_md: '/m/a.md' });
  const done = (record, payload, run) => doneRow(rowOf(record, run), payload);
  const payload = { created_at: 300, utterances: [{ start: 0, text: 'новый' }], names: ['Пётр'], duration_sec: 9 };
  const fresh = doneRow(row, payload);
  assert.deepEqual([fresh.transcript[0].text, fresh.speakers[0].name, fresh.savedMd, fresh.createdAt], ['новый', 'Пётр', '/m/a.md', 300e3]);
  assert.equal(done({ ...row.record, kind: 'call' }, payload).updatedAt, 300e3, 'a call stays on its day');
  const edited = done({ ...row.record, edited: true }, { ...payload, compressed: '/m/a_c.mp4', compressed_bytes: 2e6 });
  assert.deepEqual([edited.speakers[0].name, edited.compressedInfo], ['Анна', '2 МБ']);
  assert.equal(doneRow(row, { ...payload, saved_md: null }).savedMd, null);
  const ai = { summary: { text: 'Итоги' } };
  const old = done({ name: 'a.mp4' }, { ...payload, title: 'Банк', ai, num_speakers: 2 });  // the list didn't have its record
  assert.deepEqual([old.name, old.defaultName, old.ai, old.numSpeakers], ['Банк', 'a.mp4', ai, 2]);
  const now = done({ name: 'Моё', customTitle: 'Моё', numSpeakers: 0 }, { ...payload, title: 'Банк', num_speakers: 2 }, { numSpeakers: 0 });
  assert.deepEqual([now.name, now.numSpeakers], ['Моё', 0]);
  assert.equal(done({ mode: 'compress' }, { ...payload, compressed: 'a_compressed.mp4' }).mode, 'both', 'as the next start finds it');
});

test('reading a record again never undoes what the user is doing', () => {
  const row = historyRow(RECORD);
  const fresh = historyRow({ ...RECORD, names: ['Анна Котова'] });
  const but = (patch) => rowOf({ ...row.record, ...patch });
  const name = (seen, now = seen) => refreshedRow(now, fresh, seen).speakers[0].name;
  assert.equal(name(but({ viewMode: 'segments' })), 'Анна Котова');
  assert.equal(refreshedRow(but({ viewMode: 'segments' }), fresh, row).viewMode, 'segments');
  assert.equal(name(but({ edited: true, saveState: 'saving' })), 'Анна');
  assert.equal(name(row, but({ speakers: [{ name: 'Аня' }], edited: true, saveState: 'saved' })), 'Аня');
  assert.equal(name(but({ histTs: 500 })), 'Анна');
  const live = historyRow({ ...RECORD, kind: 'call', in_progress: true });
  assert.equal(refreshedRow(live, historyRow({ ...RECORD, in_progress: true, utterances: [] }), live), live);

  const unsaved = { edited: true, saveState: 'saving', transcript: [{ text: 'правка' }] };
  const announced = (patch) => withRecord({ jobs: [but(patch)] }, fresh).jobs[0];
  assert.equal(announced(unsaved).transcript[0].text, 'правка');
  assert.equal(announced({ viewMode: 'segments' }).viewMode, 'segments');
  assert.equal(announced({ ...unsaved, recording: true }).transcript, fresh.transcript);
});

test('a recording call keeps its last four hundred phrases', () => {
  let row = { transcript: null, speakers: [] };
  for (let at = 0; at <= 400; at += 1) row = { ...row, ...liveLinePatch(row, { side: at % 2 ? 'me' : 'them', text: `${at}`, at }) };
  assert.deepEqual([row.transcript.length, row.transcript[0].text, row.speakers.map((one) => one.name)], [400, '1', ['Вы', 'Собеседник']]);
});

test('a proposed file name loses only a media extension, what some disk refuses and what would hide it', () => {
  assert.deepEqual(['Отчёт 2.0 ?', 'созвон.MP4', 'Итоги/план: "да"?', '', 'a.b.wav', '"...и вот"', `a${'ж'.repeat(199)}`].map(exportStem),
    ['Отчёт 2.0', 'созвон', 'Итоги-план- да', 'transcript', 'a.b', 'и вот', `a${'ж'.repeat(99)}`]);
});

test('settings that no page offers fall back to ones it does', () => {
  const read = (config) => stateFromConfig(config);
  assert.equal(history.qualityHeight.call({ state: read({ compression: { height: 1440 } }) }), 720);
  assert.equal(read({ compression: { codec: 'vp9' } }).codec, 'h265');
  assert.equal(read({ language: 'de' }).langMode, 'auto');
  assert.deepEqual(['yes', true, 0, null].map((transcription) => read({ switches: { transcription } }).transcribeOn), [false, true, false, true]);
  assert.deepEqual([1, 0].map((kb) => read({ output: { kb_enabled: kb } }).destMode), ['folder', 'app']);
  assert.equal(readSetting({ a: 'text' }, 'a.b.c', 7), 7);
});
