// After a switch, a change or a deletion not one more word leaves the computer, whatever was running or waiting.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';

import { Korvel, ROOT, newHome, until } from './korvel.mjs';
import { startModels } from './model-servers.mjs';
import { hearNotices } from './notices.mjs';

const TINY = join(ROOT, 'tests/data/tiny-speech');
const NAMES = ['one.wav', 'two.wav', 'three.wav'];

/** The program without a window, and three talks for it. */
async function start(t, settings, env = {}) {
  const home = newHome(t, join(TINY, 'models'));
  const app = await Korvel.start(t, {
    home, page: false, args: ['--autostart'], env: { KORVEL_RESOURCES: join(TINY, 'resources'), ...env },
    settings: { onboarding: { completed: true }, sounds: { enabled: false }, ui: { start_minimized: true }, ...settings },
  });
  app.talks = NAMES.map((name) => join(home, name));
  for (const [i, file] of app.talks.entries()) {
    execFileSync('python3', [join(ROOT, 'tests/tools/make_tiny_speaker_models.py'), 'wav', file, '~0.3', `1:${i + 1},2`, '~0.5', '2:3,4']);
  }
  app.set = (key, value) => app.call('set_config_value', { key, value });
  app.transcribe = async (files) => {
    await app.call('enqueue_paths', { paths: files });
    for (const file of files) await app.event('job:done', ({ key }) => key === file);
  };
  return app;
}

test('summaries that start by themselves need no window, and end with whatever they rest on', async (t) => {
  const [cloud, other] = [await startModels(t), await startModels(t)];
  const ai = { provider: 'custom', base_url: cloud.address, model: 'small', summary: { autostart: true } };
  const app = await start(t, { ai });
  const [last, ...talks] = app.talks;
  const record = async (file) => (await app.call('history_list')).find(({ key }) => key === file);
  await app.transcribe(app.talks);
  const runs = new Set();
  for (const file of app.talks) {
    const { payload } = await app.event('ai:done');
    assert.equal((await app.event('ai:started')).payload.gen, payload.gen);
    runs.add(payload.gen);
    const { record_id: id, ai: { summary } } = await record(file);
    assert.deepEqual([payload.key, summary.text], [id, 'Готовый ответ.']);
  }
  assert.equal(runs.size, app.talks.length, 'pages tell the runs apart');
  // Who has a summary gets no other.
  await app.call('ai_summary_clear', { key: talks[0] });
  await app.transcribe([last, talks[0]]);
  assert.equal((await app.event('ai:done')).payload.key, (await record(talks[0])).record_id);

  // One is being written, the other waits.
  const cases = {
    'AI is switched off': () => app.set('ai.enabled', false),
    'the switch for such summaries is switched off': () => app.set('ai.summary.autostart', false),
    'it is off for a moment only': async () => {
      await app.set('ai.summary.autostart', false);
      await app.set('ai.summary.autostart', true);
    },
    'another service is chosen': () => app.set('ai.provider', 'ollama'),
    'the address is another one': () => app.set('ai.base_url', other.address),
    'the service gets another key': () => app.call('set_llm_key', { provider: 'custom', key: 'another' }),
    'which is replaced': () => app.call('set_llm_key', { provider: 'custom', key: 'a third' }),
    'the running one is stopped': () => app.call('ai_cancel'),
  };
  for (const [name, act] of Object.entries(cases)) {
    for (const key of app.talks) await app.call('ai_summary_clear', { key });
    const before = cloud.chats().length;
    cloud.answer({ pieces: ['Начало'], stall: true });
    await app.transcribe(talks);
    await until(() => cloud.chats().length > before, `${name}: the first request`);
    await act();
    assert.equal((await app.event('ai:done')).payload.code, 'cancelled', name);

    // The next one comes behind all that still waits.
    for (const [key, value] of Object.entries({ enabled: true, provider: 'custom', base_url: cloud.address, 'summary.autostart': true })) {
      await app.set(`ai.${key}`, value);
    }
    await app.transcribe([last]);
    assert.equal((await app.event('ai:done')).payload.key, (await record(last)).record_id, name);
    assert.deepEqual([cloud.chats().length - before, other.requests.length], [2, 0], name);
  }
});

test('summaries that the end of the program cuts off are made after the next start, if they are still wanted', async (t) => {
  const cloud = await startModels(t);
  const ai = { provider: 'custom', base_url: cloud.address, model: 'small', summary: { autostart: true } };
  let app = await start(t, { ai });
  const { talks, home, env } = app;
  const again = async (end) => {
    app.child.kill(end);
    await app.ended();
    app = Object.assign(await Korvel.start(t, { home, page: false, args: ['--autostart'], env }), { set: app.set });
    return app;
  };
  const waiting = () => readdirSync(app.path('transcripts'))
    .filter((name) => name.endsWith('.json') && app.read(`transcripts/${name}`).includes('summary_due'));
  const cutOff = async () => {
    const before = cloud.chats().length;
    cloud.answer({ pieces: ['Начало'], stall: true });
    await app.call('enqueue_paths', { paths: talks });
    for (const file of talks) await app.event('job:done', ({ key }) => key === file);
    await until(() => cloud.chats().length > before && waiting().length === talks.length, 'the first request');
  };
  await cutOff();
  await again('SIGTERM');
  // Not by its events: they may come before anybody listens.
  await until(() => waiting().length === 0, 'the summaries');
  const records = await app.call('history_list');
  assert.deepEqual(records.map((record) => record.ai.summary.text), talks.map(() => 'Готовый ответ.'));

  for (const key of talks) await app.call('ai_summary_clear', { key });
  await cutOff();
  const before = cloud.chats().length;
  app.write('config.json', JSON.stringify({ ...app.settings(), ai: { ...ai, summary: {} } }));
  await again('SIGKILL');
  await until(() => waiting().length === 0, 'no summary to wait any more');
  assert.equal(cloud.chats().length, before);
});

test('a deleted record is read no further, and nothing that was made of it stays', async (t) => {
  const cloud = Object.assign(await startModels(t), { context: 2000, manner: 'refuses' });
  const app = await start(t, { ai: { provider: 'custom', base_url: cloud.address, model: 'small' } });
  const utterances = Array.from({ length: 300 }, (_, i) => ({ start: i, end: i + 1, text: `${i} слово и ещё несколько слов о том о сём` }));
  app.write('transcripts/a.json', JSON.stringify({ key: '/m/a.wav', created_at: 1, utterances }));
  const part = { pieces: ['Пересказ.'] };
  cloud.answer(part, part, { stall: true });
  await app.call('ai_summarize', { key: '/m/a.wav', gen: 1, promptId: null, options: null, model: null, body: null });
  await until(() => !cloud.answers.length, 'the third part');
  const sent = cloud.chats().length;
  assert.equal(readdirSync(app.path('words')).length, 1);
  await app.call('delete_history', { key: '/m/a.wav', createdAt: 1, withVideo: false });
  assert.equal((await app.event('ai:done')).payload.code, 'cancelled');
  assert.deepEqual([cloud.chats().length, readdirSync(app.path('words')), readdirSync(app.path('transcripts'))], [sent, [], []]);

  const [file] = app.talks;
  await app.transcribe([file]);
  app.events.length = 0;
  await app.call('enqueue_paths', { paths: [file] });
  await app.event('job:stage', ({ stage }) => stage === 'asr');
  await app.call('delete_history', { key: file, createdAt: null, withVideo: false });
  await until(async () => !(await app.call('queue_snapshot')).active, 'the end of its job');
  assert.deepEqual([readdirSync(app.path('words')), readdirSync(app.path('transcripts'))], [[], []]);
});

test('a text goes to the services that are switched on when its turn comes, at their address of that moment', async (t) => {
  const asked = [];
  let answerNotion;
  let sent;
  const server = createServer((request, reply) => {
    asked.push(request.url);
    text(request).then((body) => { sent = body; });
    if (request.url.startsWith('/v1/')) answerNotion = () => reply.end('{"id":"new","url":"there"}');
    else reply.end();
  });
  await new Promise((done) => { server.listen(0, '127.0.0.1', done); });
  t.after(() => server.close());
  const host = `http://127.0.0.1:${server.address().port}`;
  const services = {
    notion: { enabled: true, parent_page: '0123456789abcdef0123456789abcdef', token: 'ntn_1' },
    webhook: { enabled: true, url: `${host}/old` },
  };
  const endpoints = join(mkdtempSync(join(tmpdir(), 'korvel-sending-')), 'endpoints.json');  // goes with the session
  writeFileSync(endpoints, JSON.stringify({ notion: host }));
  const app = await start(t, {}, { KORVEL_ENDPOINTS: endpoints });
  const [file] = app.talks;

  // Each happens while the first service takes its time, which the last ones don't wait for.
  const GIVEN_UP = true;
  const cases = [
    ['nothing', () => {}, ['/old']],
    ['the text is corrected', () => app.call('update_history', {
      key: file, createdAt: null, utterances: [{ start: 0, end: 1, text: 'Исправлено', speaker: null }], names: [], numSpeakers: null,
    }), ['/old']],
    ['the next one is switched off', () => app.set('integrations.webhook.enabled', false), []],
    ['its address changes', () => app.set('integrations.webhook.url', `${host}/new`), ['/new']],
    ['the first one is switched off', () => app.set('integrations.notion.enabled', false), ['/old'], GIVEN_UP],
    ['the settings are reset', () => app.call('reset_config'), [], GIVEN_UP],
    ['the record is deleted', () => app.call('delete_history', { key: file, createdAt: null, withVideo: false }), [], GIVEN_UP],
  ];
  for (const [name, act, expected, isGivenUp] of cases) {
    const settings = app.settings();
    app.write('config.json', JSON.stringify({ ...settings, integrations: services }));
    asked.length = 0;
    await app.call('enqueue_paths', { paths: [file] });
    await until(() => asked.length, `${name}: the first service`);
    await act();
    if (!isGivenUp) answerNotion();
    await app.event(name === 'the record is deleted' ? 'job:gone' : 'job:done');
    assert.deepEqual(asked, ['/v1/pages', ...expected], name);
    if (name === 'the text is corrected') {
      await until(() => sent.includes('"text":"Исправлено"'), 'the new text');
      await app.call('delete_history', { key: file, createdAt: null, withVideo: false });  // else the next run would ask
    }
  }
  assert.doesNotMatch(app.log(), /сервер замолчал/);

  // No page can tell that one of them failed.
  const told = await hearNotices(t);
  app.write('config.json', JSON.stringify({ ...app.settings(), integrations: { obsidian: { enabled: true, folder: '/missing' } } }));
  await app.call('enqueue_paths', { paths: [file] });
  await told('Obsidian не удалось: папки нет');

  // The next start wouldn't send it.
  app.write('config.json', JSON.stringify({ ...app.settings(), integrations: services }));
  asked.length = 0;
  await app.call('enqueue_paths', { paths: [file] });
  await until(() => asked.length, 'the first service before the quit');
  await app.call('quit_app');
  await app.logged('жду, пока текст уйдёт в сервисы');
  answerNotion();
  await app.ended();
  assert.deepEqual(asked, ['/v1/pages', '/old']);
  assert.doesNotMatch(app.log(), /не успел уйти/);
});
