import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, statSync, symlinkSync,
  utimesSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

import { until } from './korvel.mjs';
import { GIGAAM, correct, sounds, start } from './media-files.mjs';
import { startModels } from './model-servers.mjs';
import { ffmpeg, which } from './programs.mjs';
import { silence } from './silent-file.mjs';

const A_LINES = [
  [0.52, 1.04, 0, 'привет мир'],
  [2, 3.04, 1, 'это проверка один'],
  [4, 5.04, 0, 'два три четыре'],
  [9, 9.56, 1, 'hello world'],
  [11, 11.56, 0, 'this check'],
  [13, 14.04, 2, 'one two three'],
];

function assertLines(actual, expected) {
  assert.deepEqual(actual.map(({ speaker, text }) => [speaker, text]), expected.map(([, , speaker, text]) => [speaker, text]));
  actual.forEach(({ start: from, end }, i) => {
    assert.ok(Math.abs(from - expected[i][0]) <= 0.05 && Math.abs(end - expected[i][1]) <= 0.05, `line ${i}: ${from}-${end}`);
  });
}

const withoutRepeats = (list) => list.filter((item, i) => item !== list[i - 1]);

test('a file becomes a record with its speakers; they are told apart anew and named', async (t) => {
  const app = await start(t, { settings: { output: { dest: 'near' } } });
  const [a, b] = [app.media('A.wav'), app.media('B.wav')];
  await app.call('enqueue_paths', { paths: [a] });
  await until(() => app.seen().some(({ event }) => event === 'job:done'), 'the end of the job');

  const events = app.seen();
  const steps = events.map(({ event, payload }) => [event.slice(4), payload.mode, payload.stage].filter(Boolean).join(' '));
  assert.deepEqual(withoutRepeats(steps), ['queued transcribe', 'start', 'mode transcribe', 'stage audio', 'stage models', 'stage asr', 'words',
    'stage speakers', 'speakers', 'saved', 'log', 'done']);
  const words = events.filter(({ event }) => event === 'job:words').at(-1).payload;
  assert.deepEqual([words.words.length, words.pct], [15, 1]);
  const done = events.at(-1).payload;
  assertLines(done.utterances, A_LINES);
  assert.deepEqual([done.names, done.duration_sec, done.name, done.compressed],
    [['Спикер 1', 'Спикер 2', 'Спикер 3'], 15, 'A.wav', undefined]);

  const record = await app.record(a);
  assertLines(record.utterances, A_LINES);
  assert.deepEqual([record.file, record.kind, record.model, record.lang], [a, undefined, GIGAAM, 'auto']);
  const text = readFileSync(record.app_md, 'utf8');
  assert.match(record.app_md, / · A\.md$/);
  assert.ok(text.startsWith('# A\n\nДлительность: 00:15\n\n\n**Спикер 1** [00:00]\nпривет мир\n\n\n**Спикер 2** [00:02]\nэто проверка один\n\n'));
  assert.equal(readFileSync(record.saved_md, 'utf8'), text);
  assert.ok(record.saved_md.startsWith(join(app.home, 'media/')));

  app.events.length = 0;
  assert.equal(await app.call('rediarize', { file: a, numSpeakers: 2 }), false);
  const { payload: anew } = await app.event('job:done');
  assert.deepEqual(app.seen().map(({ event, payload }) => [event, payload.stage]), 
    [['job:start', undefined], ['job:mode', undefined], ['job:stage', 'speakers']]);
  assert.deepEqual(anew.utterances.map(({ speaker }) => speaker), [0, 1, 0, 1, 0, 1]);
  assert.deepEqual([anew.names.length, anew.speakers, 'saved_md' in anew, 'app_md' in anew], [2, 2, false, false]);
  const changed = await app.record(a);
  assert.deepEqual([changed.num_speakers, changed.created_at], [2, record.created_at]);
  assert.ok(!readFileSync(record.app_md, 'utf8').includes('Спикер 3'));

  const [other] = await app.process(b);
  assert.equal(other.model, GIGAAM);
  assert.deepEqual(other.utterances.map((line) => line.text), ['один два три', 'это проверка']);
  assert.equal(await app.call('rename_speaker', { file: a, speaker: 0, name: ' Анна ' }), 1);
  const named = await app.record(b);
  assert.deepEqual(named.names, ['Спикер 1', 'Анна']);
  assert.match(readFileSync(named.app_md, 'utf8'), /\*\*Анна\*\*/);
  const { embedder, speakers } = JSON.parse(app.read('speakers.json'));
  assert.equal(embedder, '3dspeaker_speech_eres2netv2_sv_zh-cn_16k-common');
  assert.deepEqual(speakers.map(({ name, count, centroid }) => [name, count, centroid.length]), [['Анна', 1, 16]]);
  assert.ok(Math.abs(Math.hypot(...speakers[0].centroid) - 1) < 0.001);
  assert.deepEqual(speakers[0].centroid.flatMap((value, i) => (value > 0.01 ? [i + 1] : [])), [9, 10]);

  // A corrected name replaces the mistaken one wherever the program has put it; a renamed voice changes its records; a known one is recognised.
  assert.equal(await app.call('rename_speaker', { file: a, speaker: 0, name: 'Анна Петрова' }), 1);
  assert.deepEqual((await app.call('list_speakers')).map(({ name, count, records }) => [name, count, records]), [['Анна Петрова', 1, 2]]);
  assert.equal(await app.call('rename_saved_speaker', { oldName: 'анна петрова', newName: 'Аня' }), 2);
  assert.equal((await app.record(a)).names[0], 'Аня');
  assert.deepEqual((await app.process(b))[0].names, ['Спикер 1', 'Аня']);
  await app.call('delete_saved_speaker', { name: 'Аня' });
  await assert.rejects(app.call('delete_saved_speaker', { name: 'Аня' }), { message: 'голос «Аня» не найден' });

  await app.call('set_setting', { key: 'num_speakers', value: 1 });
  assert.equal((await app.process(b))[0].names.length, 1);
});

test('another model takes over a language that the chosen one does not speak', async (t) => {
  const app = await start(t);
  const file = app.media('other.wav');
  await app.process(file);
  assert.equal((await app.record(file)).model, 'dornvik/parakeet-tdt-0.6b-v3-onnx');
  assert.equal(app.settings().model.asr_model, GIGAAM);
  await app.call('set_config_value', { key: 'language', value: 'ru' });
  await app.process(file);
  assert.equal((await app.record(file)).model, GIGAAM);
});

test('the queue: a bad file stops nothing, waiting and running ones can be called off', async (t) => {
  const app = await start(t);
  const bad = join(app.home, 'media/x.mp4');
  writeFileSync(bad, Buffer.from(Array.from({ length: 1000 }, (_, i) => (i * 7919) % 251)));
  const b = app.media('B.wav');
  await app.call('enqueue_paths', { paths: [bad, b] });
  assert.equal((await app.event('job:error', ({ key }) => key === bad)).payload.message,
    'файл повреждён или это не аудио и не видео');
  await app.event('job:done', ({ key }) => key === b);
  assert.ok((await app.record(b)).batch > 1e12);
  assert.deepEqual((await app.call('queue_snapshot')).held.map(({ key }) => key), [bad]);  // for the page that isn't there yet
  await app.call('cancel_job', { file: bad });

  const note = join(app.home, 'media/note.txt');
  writeFileSync(note, '');
  await assert.rejects(app.call('enqueue_paths', { paths: [note] }), { message: 'не найдено поддерживаемых аудио- или видеофайлов' });
  const amr = app.media('phone.amr', 'B.wav');
  await assert.rejects(app.call('enqueue_paths', { paths: [note, amr] }), { message: 'не взято: «note.txt» — это не аудио и не видео' });
  await app.event('job:done', ({ key }) => key === amr);
  await assert.rejects(app.call('enqueue_paths', { paths: [app.home] }), { message: /^папку целиком взять нельзя/ });
  await app.call('set_compression', { value: true, height: 1080 });
  const v = app.media('V.mkv');
  const bare = app.media('Голос 7', 'B.wav');
  for (const paths of [[bare, v, b], [bare]]) {
    await assert.rejects(app.call('enqueue_paths', { paths }), { message: /^не взято: «Голос 7» — в имени нет расширения/ });
  }
  await app.event('job:start', ({ key }) => key === v);
  await assert.rejects(app.call('enqueue_paths', { paths: [v] }), { message: 'этот файл уже в работе' });
  await assert.rejects(app.call('enqueue_paths', { paths: [b, note] }),
    { message: 'часть файлов уже в работе, остальные не поддерживаются' });
  const { batch } = (await app.event('job:queued', ({ key }) => key === v)).payload;
  assert.ok(batch > 1e12);
  const { told, ...queue } = await app.call('queue_snapshot');
  assert.deepEqual([queue, told[0]], [
    { active: { key: v, name: 'V.mkv', mode: 'both', batch }, pending: [{ key: b, name: 'B.wav', mode: 'both', batch }] },
    ['job:start', { key: v, name: 'V.mkv' }],
  ]);
  assert.equal(await app.call('cancel_job', { file: b }), 'queued');
  assert.equal(await app.call('cancel_job', { file: v }), 'active');
  await app.event('job:cancel-requested');
  await app.event('job:cancelled', ({ key }) => key === v);
  assert.equal(await app.call('cancel_job', { file: v }), '');
  assert.deepEqual(await app.call('queue_snapshot'), { active: null, pending: [] });
  assert.deepEqual(readdirSync(join(app.home, 'media')).filter((name) => name.includes('compressed')), []);
});

test('what was dropped goes on at the next start, whether the program was killed or quit', async (t) => {
  // While the file "hold" is there, the converter gives no samples.
  const tools = mkdtempSync(join(tmpdir(), 'korvel-tools-')), hold = join(tools, 'hold');
  t.after(() => rmSync(tools, { recursive: true }));
  symlinkSync(which('ffprobe'), join(tools, 'ffprobe'));
  writeFileSync(join(tools, 'ffmpeg'), `#!/bin/sh
    case "$*" in *f32le*) while [ -e ${hold} ]; do sleep 0.1; done;; esac
    exec ${which('ffmpeg')} "$@"\n`, { mode: 0o755 });
  writeFileSync(hold, '');
  const env = { PATH: `${tools}:${process.env.PATH}` };
  let app = await start(t, { env });
  // A start goes on with its jobs before anybody can listen to its events.
  const begun = (file) => JSON.parse(app.read('queue.json')).find(({ path }) => path === file)?.begun;
  let before = 0;
  const endDuring = async (file, signal) => {
    await until(() => begun(file) > before, `${file} to begin`);
    app.child.kill(signal);
    await app.ended();
    before = begun(file);
    app = await start(t, { home: app.home, env });
  };
  const [first, second, unwanted] = ['A.wav', 'B.wav', 'other.wav'].map((name) => app.media(name));
  await app.call('enqueue_paths', { paths: [first, second, unwanted] });
  const heard = () => existsSync(app.path('heard.json'));  // words that only an unfinished job needs
  app.write('heard.json', '{}');
  await app.call('choose_speakers', { file: first, count: 2 });
  await app.call('cancel_job', { file: unwanted });
  assert.ok(!heard());
  for (const signal of ['SIGKILL', 'SIGTERM', 'SIGKILL']) await endDuring(first, signal);
  app.write('heard.json', '{}');
  rmSync(hold);
  for (const file of [first, second]) await app.event('job:done', ({ key }) => key === file);
  const { names, num_speakers: count } = await app.record(first);
  assert.deepEqual([names, count], [['Спикер 1', 'Спикер 2'], 2], 'as the user has told it for this run');
  assert.ok(!app.seen().some(({ payload }) => payload.key === unwanted));
  await until(() => app.read('queue.json') === '[]', 'an empty list');
  assert.ok(!heard());

  // One that the program may die of isn't tried at every start.
  writeFileSync(hold, '');
  before = 0;
  await app.call('enqueue_paths', { paths: [second] });
  for (const signal of ['SIGKILL', 'SIGKILL']) await endDuring(second, signal);
  const held = async () => (await app.call('queue_snapshot')).held;
  const isTold = async () => {
    await until(held, 'the question');
    assert.match((await held())[0].refusal, /не раз закрывалась/);
  };
  await isTold();
  app.child.kill('SIGTERM');
  await app.ended();
  app = await start(t, { home: app.home, env });
  await isTold();  // until the user decides
  await app.call('enqueue_paths', { paths: [second] });
  await until(() => begun(second) === 1, 'a new beginning');
  await app.call('cancel_job', { file: second });
  await until(() => app.read('queue.json') === '[]', 'the list without it');
});

test('what lies on a disk that is mounted only after the login goes on, too', async (t) => {
  const app = await start(t);
  const there = app.media('A.wav');
  await app.stop();
  const disk = join(app.home, 'disk');
  const [sound, video] = ['B.wav', 'V.mkv'].map((name) => join(disk, name));
  app.write('queue.json', JSON.stringify([sound, there].map((path) => ({ path, begun: 0 }))));
  app.write('compressing.json', JSON.stringify([{ src: video, part: join(disk, 'V_compressed.part.mp4'), height: 240, stamp: '' }]));

  cpSync(sounds, `${disk}-image`, { recursive: true });
  const next = await start(t, { home: app.home, page: false });
  await until(() => /диска ещё нет.*\.wav/.test(next.log()), 'the program to miss the disk');
  renameSync(`${disk}-image`, disk);
  for (const file of [there, sound, video]) await next.event('job:done', ({ key }) => key === file);
  assert.ok(existsSync(join(disk, 'V_compressed.mp4')));
});

const probe = (file) => JSON.parse(execFileSync('ffprobe',
  ['-v', 'error', '-of', 'json', '-show_entries', 'stream=codec_type,codec_name,width,height:format=duration', file]));

test('a video gets its transcript first and then a smaller copy', async (t) => {
  const app = await start(t, { settings: { switches: { compression: true } } });
  const file = app.media('V.mkv');
  await app.call('enqueue_paths', { paths: [file] });
  await until(() => app.seen().some(({ event }) => event === 'job:done'), 'the end of the job');
  const events = app.seen();
  const position = (name, stage) => events.findIndex(({ event, payload }) => event === name && payload.stage === stage);
  assert.ok(position('job:saved') < position('job:stage', 'compress'));

  const done = events.at(-1).payload;
  assertLines(done.utterances, A_LINES);
  assert.equal(done.compressed, join(app.home, 'media/V_compressed.mp4'));
  assert.equal(done.compress_tech, 'H.264 · CPU');
  assert.equal(done.compressed_bytes, statSync(done.compressed).size);
  const { streams, format } = probe(done.compressed);
  assert.deepEqual(streams.map((stream) => stream.codec_name), ['h264', 'aac', 'aac']);
  assert.deepEqual([streams[0].width, streams[0].height], [640, 480]);
  assert.ok(Math.abs(format.duration - 15) <= 0.1);
  assert.deepEqual(JSON.parse(app.read('compressing.json')), []);

  // The record stays on its day, however often its file is transcribed.
  const [record] = readdirSync(app.path('transcripts'));
  app.write(`transcripts/${record}`, app.read(`transcripts/${record}`).replace(/"created_at":\d+/, '"created_at":1700000000'));
  app.events.length = 0;
  const [again] = await app.process(file);
  assert.equal(again.created_at, 1700000000);
  assert.equal(again.compressed, join(app.home, 'media/V_compressed (2).mp4'));
  assert.deepEqual(readdirSync(join(app.home, 'media')).sort(), ['V.mkv', 'V_compressed (2).mp4', 'V_compressed.mp4']);

  // A record that is deleted meanwhile doesn't come back.
  app.events.length = 0;
  await app.call('enqueue_paths', { paths: [file] });
  await app.event('job:saved');
  await app.call('delete_history', { key: file });
  await app.event('job:gone');
  assert.equal(await app.call('history_total'), 0);
});

test('a video whose source went to the trash has one record, whichever of the two files is given', async (t) => {
  const app = await start(t, { settings: { switches: { compression: true }, output: { delete_source_after_success: true } } });
  const file = app.media('V.mkv');
  const files = () => readdirSync(join(app.home, 'media')).sort();
  const [{ record_id: record, compressed }] = await app.process(file);
  assert.deepEqual(files(), ['V_compressed.mp4']);
  assert.equal(await app.call('allow_asset', { path: compressed, copyOf: file }), false);
  await assert.rejects(app.call('allow_asset', { path: join(sounds, 'B.wav'), copyOf: file }), /не найден/, "another video's");
  assert.equal((await app.process(compressed))[0].record_id, record);
  assert.deepEqual(files(), ['V_compressed.mp4'], 'not made smaller once more');

  app.media('V.mkv');  // taken back out of the trash
  assert.equal((await app.process(file))[0].record_id, record);
  assert.deepEqual(files(), ['V.mkv', 'V_compressed (2).mp4', 'V_compressed.mp4']);
  assert.equal(await app.call('history_total'), 1);
});

test('a folder that is taken away in the middle costs no transcript', async (t) => {
  const app = await start(t, { settings: { switches: { compression: true } } });
  const file = app.media('V.mkv');
  await app.call('enqueue_paths', { paths: [file] });
  await app.event('job:saved');
  renameSync(join(app.home, 'media'), join(app.home, 'elsewhere'));
  assertLines((await app.event('job:done')).payload.utterances, A_LINES);
  await app.event('job:log', ({ message, warning }) => warning && /^Сжатие не удалось: .*исходный файл не найден/.test(message));
  // It may have been taken away before anything was begun.
  if (app.exists('compressing.json')) assert.deepEqual(JSON.parse(app.read('compressing.json')), []);
});

/** Ends the program and everything it started, as a power cut would. */
async function kill(app) {
  const children = spawnSync('pgrep', ['-P', String(app.child.pid)]).stdout.toString().trim().split('\n').filter(Boolean);
  app.child.kill('SIGKILL');
  children.forEach((pid) => { try { process.kill(Number(pid), 'SIGKILL'); } catch { /* it ended by itself */ } });
  await app.ended();
}

test('a compression that a crash ended goes on at the next start', async (t) => {
  const first = await start(t, { settings: { switches: { compression: true } } });
  // Long enough to be caught in the middle.
  const file = join(first.home, 'media/V.mkv');
  execFileSync('ffmpeg', ['-v', 'error', '-stream_loop', '7', '-i', join(sounds, 'V.mkv'), '-map', '0', '-c', 'copy', file]);
  await first.call('enqueue_paths', { paths: [file] });
  await first.event('job:stage', ({ stage, pct }) => stage === 'compress' && pct > 0);
  const before = await first.record(file);
  await kill(first);
  const unfinished = [{ src: file, part: '', height: 720 }];
  assert.deepEqual(JSON.parse(first.read('compressing.json')), unfinished);

  const second = await start(t, { home: first.home });
  await second.event('job:start');
  await kill(second);
  assert.deepEqual(JSON.parse(second.read('compressing.json')), unfinished);
  // Left by an earlier version. What can't be compressed is tried once.
  const sound = second.media('B.wav');
  const copy = { src: sound, part: `${sound}.part.mp4`, height: 720 };
  cpSync(sound, copy.part);
  second.write('compressing.json', JSON.stringify([copy, ...unfinished]));

  const third = await start(t, { home: first.home });
  await third.event('job:error', ({ key }) => key === sound);
  await third.event('job:done');
  assert.deepEqual(await third.windows(), []);
  await until(() => !readdirSync(join(first.home, 'media')).some((name) => name.startsWith('.')), 'what the killed ones left to go');
  assert.match(third.log(), /задача: в очередь ‹....›\.mkv \(resume\)/);
  const record = await third.record(file);
  assert.deepEqual([record.utterances, record.names, record.created_at], [before.utterances, before.names, before.created_at]);
  assert.equal(record.compressed, join(first.home, 'media/V_compressed.mp4'));
  assert.ok(probe(record.compressed).format.duration > 115);
  assert.deepEqual(JSON.parse(third.read('compressing.json')), []);
});

test('another recording under the same path gets a record of its own; the earlier one keeps what it had', async (t) => {
  const notes = mkdtempSync(join(tmpdir(), 'korvel-notes-'));
  t.after(() => rmSync(notes, { recursive: true, force: true }));
  const app = await start(t, { settings: { integrations: { obsidian: { enabled: true, folder: notes } } } });
  const file = app.media('REC001.wav', 'B.wav');
  await app.process(file);
  await app.process(file);
  assert.deepEqual(readdirSync(notes), ['REC001.md']);
  const before = await app.record(file);
  await app.call('rename_history', { key: file, title: 'Понедельник' });
  await app.call('update_history', { key: file, names: before.names, utterances: [{ ...before.utterances[0], text: 'исправлено' }] });

  cpSync(join(sounds, 'A.wav'), file);
  app.events.length = 0;
  await app.process(file);
  const records = await app.call('history_list');  // two of the same second come in either order
  assert.equal(records.length, 2);
  const now = records.find(({ key }) => key === file);
  const earlier = records.find(({ key }) => key !== file);
  assert.deepEqual([now.title, now.utterances.length], [undefined, 6]);
  assert.deepEqual([earlier.title, earlier.utterances.map(({ text }) => text)], ['Понедельник', ['исправлено']]);
  assert.match(earlier.file, /media\/REC001 \(\d{4}-\d\d-\d\d\)\.wav$/);
  assert.equal(app.events.find(({ event }) => event === 'history:added').payload.key, earlier.key);
  assert.deepEqual(readdirSync(notes).sort(), ['REC001 (2).md', 'REC001.md']);
  await app.call('update_history', { key: earlier.key, names: earlier.names, utterances: [{ ...earlier.utterances[0], text: 'ещё раз' }] });
  assert.match(readFileSync(earlier.app_md, 'utf8'), /ещё раз/);
  assert.match(readFileSync(now.app_md, 'utf8'), /hello world/);

  cpSync(join(sounds, 'other.wav'), file);
  await app.process(file);
  assert.deepEqual(readdirSync(notes).sort(), ['REC001 (2).md', 'REC001 (3).md', 'REC001.md']);

  // Only the time has changed, so it is the same recording.
  utimesSync(file, new Date(), new Date());
  rmSync(notes, { recursive: true });
  await app.process(file);
  assert.equal(await app.call('history_total'), 3);
  await app.event('job:log', ({ message, warning }) => warning && message.startsWith('Obsidian не удалось'));
});

test('a corrected record keeps its recording whatever becomes of the file', async (t) => {
  const app = await start(t);
  const folder = join(app.home, 'media');
  const tagged = join(folder, 'talk.mp3');
  const tag = (title, ...more) => ffmpeg('-i', join(sounds, 'B.wav'), ...more, '-metadata', `title=${title}`, tagged);
  const asks = async (file) => {
    app.events.length = 0;
    await app.call('enqueue_paths', { paths: [file] });
    assert.equal((await app.event('job:held')).payload.key, file);
    await app.call('cancel_job', { file });
  };
  const card = app.media('REC001.wav', 'B.wav');
  tag('one');
  await app.process(card, tagged);
  for (const file of [card, tagged]) await correct(app, file);

  // Another title and a picture's worth of tags.
  tag('two', '-metadata', `comment=${'x'.repeat(5000)}`);
  await asks(tagged);

  // Two memory cards in turn.
  cpSync(join(sounds, 'A.wav'), card);
  await app.process(card);
  cpSync(join(sounds, 'B.wav'), card);
  await asks(card);
  cpSync(join(sounds, 'A.wav'), card);
  await app.process(card);
  assert.equal(await app.call('history_total'), 3);

  await app.call('set_watch_folder', { folder });
  await until(() => app.exists('watched.json'), 'the first look at the folder');
  app.events.length = 0;
  const renamed = join(folder, 'Интервью.mp3');
  renameSync(tagged, renamed);
  await app.event('history:added');
  assert.equal((await app.record(renamed)).utterances[0].text, 'исправлено');
  await until(() => app.read('watched.json').includes('Интервью'), 'the file to be settled');
  assert.deepEqual(app.events.filter(({ event }) => event === 'job:queued'), []);
});

test('a folder that does not answer costs only its copies', async (t) => {
  const app = await start(t, { settings: { output: { dest: 'near' } } });
  const file = app.media('B.wav');
  const [{ saved_md: copy, app_md: own }] = await app.process(file);
  const disk = await silence(t, copy);
  const edit = correct(app, file);
  await disk.awaited;
  assert.equal((await app.call('history_list'))[0].utterances[0].text, 'исправлено');
  await app.process(app.media('A.wav'));
  await edit;
  assert.match((await app.event('job:log', ({ warning }) => warning)).payload.message, /^История сохранена, но .* не отвечает/);
  assert.match(readFileSync(own, 'utf8'), /исправлено/);
});

test('a kill while another recording takes its name leaves a record its notes', async (t) => {
  const app = await start(t);
  const file = app.media('REC001.wav', 'B.wav');
  await app.process(file);
  await correct(app, file);
  const { app_md: note } = await app.record(file);
  cpSync(join(sounds, 'A.wav'), file);
  const [owner] = readdirSync(app.path('copy-owners'));
  // Where the new recording's note finds its name taken.
  const disk = await silence(t, app.path(`copy-owners/${owner}`));
  app.launch([file]);
  await disk.awaited;
  await app.windows();  // they don't wait for the disk
  app.child.kill('SIGKILL');
  await app.ended();
  disk.answer();

  const next = await start(t, { home: app.home });
  await next.event('job:done', ({ key }) => key === file);
  assert.match(readFileSync(note, 'utf8'), /исправлено/);
  assert.equal(await next.call('history_total'), 2);
});

test('a copy that was moved away leaves its name to another record, which keeps it', async (t) => {
  const app = await start(t);
  for (const folder of ['1', '2']) mkdirSync(join(app.home, 'media', folder));
  const [one, two] = [app.media('1/audio.wav', 'A.wav'), app.media('2/audio.wav', 'B.wav')];
  const [{ app_md: copy }] = await app.process(one);
  renameSync(copy, join(app.home, 'kept.md'));
  await app.call('set_config_value', { key: 'speakers.recognize_saved', value: false });
  const [{ app_md: second }] = await app.process(two);
  const text = readFileSync(second, 'utf8');
  await app.call('rename_speaker', { file: one, speaker: 0, name: 'Анна' });
  await app.call('delete_history', { key: one });
  assert.equal(readFileSync(second, 'utf8'), text);
});

test('a text that the disk did not take is saved by the next try, without a second recognition', async (t) => {
  const app = await start(t);
  const file = app.media('B.wav');
  app.write('transcripts', 'no folder');
  await app.call('enqueue_paths', { paths: [file] });
  await app.event('job:error');
  rmSync(app.path('transcripts'));
  app.events.length = 0;
  await app.call('regenerate', { file });
  assert.equal((await app.event('job:done')).payload.utterances.length, 2);
  assert.ok(!app.seen().some(({ payload }) => payload.stage === 'asr'));
});

test('files that are not what they seem', async (t) => {
  const app = await start(t, { settings: { output: { dest: 'near' } } });
  // A page shows three notices: news of the copies must not push this one out.
  const lastWords = (file) => app.events.splice(0).filter(({ event, payload }) => event === 'job:log' && payload.key === file).at(-1).payload;
  const [a, media] = [app.media('A.wav'), join(app.home, 'media')];

  writeFileSync(join(media, 'list.mp4'), 'ffconcat version 1.0\nfile A.wav\n');
  await app.call('enqueue_paths', { paths: [join(media, 'list.mp4')] });
  assert.match((await app.event('job:error')).payload.message, /это не аудио и не видео/);

  // A telephone's: eight seconds of sound, then silence, of which the converter gives nothing.
  const [call, sound] = [join(media, 'call.amr'), Buffer.from([0x3c, ...Array(31).fill(0x15)])];
  writeFileSync(call, Buffer.concat([Buffer.from('#!AMR\n'), ...Array(400).fill(sound), Buffer.alloc(350, 0x7c)]));
  const phone = ['-i', call, '-map', '1', '-c', 'copy', '-movflags', '+faststart'];
  for (const [name, ...options] of [['cut.flac'], ['cut.wav'], ['cut.avi'], ['cut.mp3'], ['cut.m4a', '-movflags', '+faststart'],
    ['cut.3gp', ...phone]]) {
    const file = join(media, name);
    ffmpeg('-i', a, ...options, file);
    writeFileSync(file, readFileSync(file).subarray(0, statSync(file).size / 2));
    await app.process(file);
    const { message, warning } = lastWords(file);
    assert.match(message, /оборван.* из 0:15$/);
    assert.ok(warning);
  }
  const silentEnd = join(media, 'call.3gp');
  ffmpeg('-i', a, ...phone, silentEnd);
  await app.process(silentEnd);
  assert.equal(lastWords(silentEnd).warning, undefined);

  const whole = readFileSync(a), copy = join(media, 'copy.wav');
  const copying = await open(copy, 'w');
  await copying.write(whole, 0, whole.length / 2);
  await app.call('enqueue_paths', { paths: [copy] });
  await app.event('job:log', ({ key, message }) => key === copy && /ещё записывается/.test(message));
  await app.launch([copy]).exit;
  await until(async () => (await app.windows()).includes('main'), 'the window with the file in work');
  await copying.write(whole, whole.length / 2);
  await copying.close();
  assert.equal(Math.round((await app.event('job:done', ({ key }) => key === copy)).payload.duration_sec), 15);

  const film = join(media, 'film.mkv');
  ffmpeg('-i', a, '-i', a, '-map', '0', '-map', '1', '-metadata:s:a:0', 'language=rus', '-metadata:s:a:1', 'language=eng', film);
  await app.process(film);
  assert.match(lastWords(film).message, /расшифрована только основная$/);

  await app.call('enqueue_paths', { paths: [`${media}/./A.wav`] });
  await app.event('job:done', ({ key }) => key === a);
  assert.ok(!app.events.some(({ payload }) => payload?.warning));

  writeFileSync(join(media, 'secret.txt'), '');
  symlinkSync('secret.txt', join(media, 'link.mp4'));
  for (const path of [join(media, 'link.mp4'), `${join(media, 'secret.txt')}\0.mp4`]) {
    await assert.rejects(app.call('allow_asset', { path }), /не найден/);
  }

  // A video without sound has no words, but can be edited. A browser's states no length either.
  const silent = join(media, 'silent.webm');
  ffmpeg('-f', 'lavfi', '-i', 'testsrc2=size=320x240:rate=25:duration=2', '-c:v', 'libvpx', '-live', '1', silent);
  assert.equal((await app.process(silent))[0].duration_sec, 2);
  assert.equal((await app.call('video_project_get', { key: silent })).source.path, silent);

  await app.call('enqueue_paths', { paths: [join(media, '\uFFFD.wav')] });
  await app.event('job:held', ({ refusal }) => refusal.includes('UTF-8'));

  // Two seconds of frames, a minute apart.
  const gaps = join(media, 'gaps.mkv');
  ffmpeg('-f', 'lavfi', '-i', 'testsrc2=size=320x240:rate=25:duration=2', '-vf', "setpts='PTS+gte(N,25)*60/TB'", '-c:v', 'ffv1', gaps);
  await app.call('set_compression', { value: true });
  const [{ compressed }] = await app.process(gaps);
  assert.equal(Number(execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'stream=nb_frames', '-of', 'csv=p=0', compressed])), 50);
});

test('new texts get their summaries one after another, without a window, too', async (t) => {
  const cloud = await startModels(t);
  const ai = { provider: 'custom', base_url: cloud.address, model: 'small', summary: { autostart: true } };
  const app = await start(t, { env: cloud.env, settings: { ai } });
  const files = [app.media('A.wav'), app.media('B.wav')];
  let letEnd;
  cloud.answer({ pieces: ['Первый.'], hold: new Promise((done) => { letEnd = done; }) }, { pieces: ['Второй.'] });
  await app.process(app.media('silence.wav', 'silence.wav'), ...files);
  letEnd();
  for (const file of files) assert.equal((await app.event('ai:done')).payload.key, (await app.record(file)).record_id);
  assert.deepEqual(await Promise.all(files.map(async (file) => (await app.record(file)).ai.summary.text)), ['Первый.', 'Второй.']);

  await app.call('set_config_value', { key: 'ai.model', value: '' });
  await app.process(app.media('C.wav', 'B.wav'));
  assert.match((await app.event('ai:done')).payload.error, /Не выбрана модель/);
});
