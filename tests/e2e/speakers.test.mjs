import assert from 'node:assert/strict';
import { cpSync, mkdirSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

import { speakerModels, startHosts } from './hosts.mjs';
import { TINY, correct, sounds, start } from './media-files.mjs';
import { startModels } from './model-servers.mjs';

/** A record as earlier versions left it, without what was recognised. Its file is older. */
function writeOld(app, file, members) {
  utimesSync(file, 1600000000, 1600000000);
  app.write('transcripts/1700000000-old.json', JSON.stringify({
    key: file, file, created_at: 1700000000, names: ['Анна'], utterances: [{ start: 0, end: 1, text: 'старое', speaker: 0 }], ...members,
  }));
}

test('a voice is learnt from the right speaker after another one was taken out', async (t) => {
  const app = await start(t);
  const [a, b] = [app.media('A.wav'), app.media('B.wav')];
  await app.process(a);
  const { created_at: createdAt, utterances, names } = await app.record(a);
  const lines = utterances.map((line) => ({ ...line, speaker: line.speaker ? line.speaker - 1 : null }));
  await app.call('update_history', { key: a, createdAt, utterances: lines, names: names.slice(1), numSpeakers: null });
  await app.call('rename_speaker', { file: a, speaker: 0, name: 'Анна' });
  await app.process(b);
  assert.deepEqual((await app.record(b)).names, ['Анна', 'Спикер 2']);
});

test('a voice named after a restart is learnt from the recording, whose text stays', async (t) => {
  const app = await start(t);
  const [a, b] = [app.media('A.wav'), app.media('B.wav')];
  await app.process(a);
  await correct(app, a);
  const { utterances } = await app.record(a);
  await app.stop();

  const next = await start(t, { home: app.home });
  cpSync(b, a);  // a recorder uses names again
  await assert.rejects(next.call('rename_speaker', { file: a, speaker: 1, name: 'Анна' }), /под именем исходного файла теперь другой/);
  assert.equal(await next.call('allow_asset', { path: a }), true, 'the player tells it');
  cpSync(join(sounds, 'A.wav'), a);
  assert.equal(await next.call('allow_asset', { path: a }), false);
  await next.call('rename_speaker', { file: a, speaker: 1, name: 'Анна' });
  assert.deepEqual((await next.record(a)).utterances, utterances);
  await next.process(b);
  assert.deepEqual((await next.record(b)).names, ['Анна', 'Спикер 2']);
});

test('without the speaker models the text comes all the same, and the speakers as soon as they can be had', async (t) => {
  const speakers = speakerModels(join(TINY, 'models'));
  const hosted = {};
  let arrive;
  const hold = new Promise((done) => { arrive = done; });
  const app = await start(t, { env: await startHosts(t, hosted, { hold, values: speakers.values }) });
  rmSync(app.path('models/diarization'), { recursive: true });
  const file = app.media('B.wav');
  const [done] = await app.process(file);
  assert.deepEqual([done.utterances.length > 0, done.speakers ?? 0], [true, 0]);
  const { payload } = await app.event('job:log');
  assert.match(payload.message, /^Спикеры не разделены — .*нет такой модели/);
  assert.ok(payload.warning);

  Object.assign(hosted, speakers.files);
  app.events.length = 0;
  // A window that was opened meanwhile shows the text, and lets it be corrected.
  assert.equal(await app.call('rediarize', { file, numSpeakers: null }), false);
  await correct(app, file);
  arrive();
  await app.event('job:log', ({ message, warning }) => warning && message.includes('текст исправили'));
  await app.event('job:cancelled');
  assert.equal((await app.record(file)).utterances[0].text, 'исправлено');
  assert.equal(await app.call('rediarize', { file, numSpeakers: null }), false);
  const { payload: anew } = await app.event('job:done');
  assert.deepEqual(anew.utterances.map(({ speaker, text }) => [anew.names[speaker], text]),
    [['Спикер 1', 'один два три'], ['Спикер 2', 'это проверка']]);
});

test('an old record whose speakers are told apart anew keeps their names and goes nowhere, though it takes a new recognition', async (t) => {
  const cloud = await startModels(t);
  const ai = { provider: 'custom', base_url: cloud.address, model: 'small', summary: { autostart: true } };
  const app = await start(t, { env: cloud.env, settings: { ai } });
  const vault = join(app.home, 'vault');
  mkdirSync(vault);
  await app.call('set_config_value', { key: 'integrations.obsidian', value: { enabled: true, folder: vault } });
  const [old, fresh] = [app.media('B.wav'), app.media('A.wav')];
  writeOld(app, old, { corrected: true });
  for (const isWhole of [true, false]) {  // the second time the words are there
    assert.equal(await app.call('rediarize', { file: old, numSpeakers: null }), isWhole);
    assert.deepEqual((await app.event('job:done')).payload.names, ['Анна', 'Спикер 2'], 'no saved voice knows her');
    assert.ok((await app.record(old)).corrected, 'a whole new text would ask first');
  }

  await app.process(fresh);
  assert.equal((await app.event('ai:done')).payload.key, (await app.record(fresh)).record_id);
  assert.deepEqual(readdirSync(vault), ['A.md']);
});

test('a new run keeps names that no saved voice knows, and one that hears no words the old text', async (t) => {
  const app = await start(t);
  const talk = app.media('B.wav');
  writeOld(app, talk);
  await app.call('regenerate', { file: talk });
  assert.deepEqual((await app.event('job:done')).payload.names, ['Анна', 'Спикер 2']);
  await app.call('regenerate', { file: talk, replace: true });  // the question has told that corrections go
  assert.deepEqual((await app.event('job:done')).payload.names, ['Спикер 1', 'Спикер 2']);

  const file = app.media('silence.wav');
  writeOld(app, file);
  await app.call('regenerate', { file, replace: true });
  assert.match((await app.event('job:error')).payload.message, /прежний текст остался/);
  assert.equal((await app.record(file)).utterances[0].text, 'старое');
});

test('a call with one voice has nobody to tell apart, and keeps its text', async (t) => {
  const app = await start(t);
  const file = app.media('other.wav');
  writeOld(app, file, { kind: 'call', num_speakers: 2 });
  assert.equal(await app.call('rediarize', { file, numSpeakers: 2 }), true);
  assert.match((await app.event('job:error')).payload.message, /только один голос/);
  assert.equal((await app.record(file)).utterances[0].text, 'старое');
  await app.call('cancel_job', { file });  // it would be tried once more
  await app.call('regenerate', { file, replace: true });
  await app.event('job:log', ({ message, warning }) => warning && message.includes('только один голос'));
  assert.notEqual((await app.event('job:done')).payload.utterances[0].text, 'старое', 'a new text was asked for');
});

test('an old record keeps its speakers while the models that tell them apart are broken or missing, and goes nowhere when they come', async (t) => {
  const speakers = speakerModels(join(TINY, 'models'));
  const hosted = {};
  const app = await start(t, { env: await startHosts(t, hosted, { values: speakers.values }) });
  const model = 'models/diarization/segmentation-3.0.onnx';
  app.write(model, 'broken');
  await app.process(app.media('new.wav', 'B.wav'));
  await app.event('job:log', ({ message, warning }) => warning && message.startsWith('Голоса не разделены'));
  const vault = join(app.home, 'vault');
  mkdirSync(vault);
  await app.call('set_config_value', { key: 'integrations.obsidian', value: { enabled: true, folder: vault } });
  const file = app.media('B.wav');
  writeOld(app, file);
  app.write(model, 'broken');
  assert.equal(await app.call('rediarize', { file, numSpeakers: null }), true);
  assert.match((await app.event('job:error')).payload.message, /прежний текст остался/);
  await app.call('cancel_job', { file });
  rmSync(app.path('models/diarization'), { recursive: true });
  let refuse;
  const late = new Promise((done) => { refuse = done; });
  for (const path of Object.keys(speakers.files)) hosted[path] = late;
  assert.equal(await app.call('rediarize', { file, numSpeakers: null }), true);
  await app.event('job:stage', ({ stage }) => stage === 'models');
  await app.call('choose_speakers', { file, count: 2 });
  refuse();
  assert.equal((await app.event('job:error')).payload.code, 'components');
  assert.equal(JSON.parse(app.read('queue.json'))[0].speakers, 2);
  assert.deepEqual((await app.record(file)).names, ['Анна']);

  Object.assign(hosted, speakers.files);
  assert.deepEqual((await app.call('queue_snapshot')).lacks_models, [file]);
  await app.call('enqueue_paths', { paths: [file], again: true });  // as the page does when it opens, and when a model has come
  assert.equal((await app.event('job:done')).payload.names.length, 2);
  assert.deepEqual(readdirSync(vault), []);
});
