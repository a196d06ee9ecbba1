// The assistant in the real program: services, keys and models on the settings side, then runs on a record.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { spawnSync } from 'node:child_process';
import { test } from 'node:test';

import { Korvel, until } from './korvel.mjs';
import { installServer, startModels } from './model-servers.mjs';

const PAUSE_BETWEEN_NEWS = 400;  // ms, of a download's progress

test('a cloud service is connected with a key that only the secret service keeps', async (t) => {
  const key = 'secretkey1234';
  const cloud = await startModels(t, { key, models: ['qwen/qwen3-max', 'a/b'], balance: { balance: 12.5, spentAmount: '3' } });
  const app = await Korvel.start(t, { env: cloud.env, page: false, settings: { ai: { provider: 'proxyapi' } } });
  const service = { provider: 'proxyapi', baseUrl: null };
  await assert.rejects(app.call('ai_test', service), { message: 'Не задан API-ключ' });
  await assert.rejects(app.call('set_llm_key', { provider: 'proxyapi', key: 'a\r\nX: y' }), /лишние символы/);
  await assert.rejects(app.call('set_llm_key', { provider: 'openai', key }), { message: 'Неизвестный провайдер' });
  await app.call('set_llm_key', { provider: 'proxyapi', key: 'wrong' });
  await assert.rejects(app.call('ai_test', service), /Ключ не принят \(401\)/);
  assert.equal((await app.call('ai_balance', { provider: 'proxyapi' })).ok, false);  // no answer would be an error

  await app.call('set_llm_key', { provider: 'proxyapi', key: `  ${key} ` });
  assert.equal(app.settings().ai.keys.proxyapi_enc, 'keychain:v1');
  assert.equal(spawnSync('grep', ['-rl', key, app.home]).status, 1);
  const stored = (await app.call('ai_config')).keys.find(({ provider }) => provider === 'proxyapi');
  assert.deepEqual(stored, { provider: 'proxyapi', present: true, tail: '1234' });

  assert.deepEqual(await app.call('ai_list_models', service), ['a/b', 'qwen/qwen3-max']);
  assert.equal(await app.call('ai_test', service), 'Адрес отвечает, моделей: 2. Выберите модель — тогда проверим и ключ');
  await app.call('set_config_value', { key: 'ai.model', value: 'gone' });
  await assert.rejects(app.call('ai_test', service), { message: 'Модели «gone» на этом сервере нет — выберите другую' });
  assert.equal(cloud.chats().length, 0);
  assert.match(await app.call('ai_test', { ...service, model: 'a/b' }), /«a\/b» отвечает/);  // offered, not chosen yet
  await app.call('set_config_value', { key: 'ai.model', value: 'a/b' });
  cloud.answer({ pieces: [] });  // nothing to say within one word
  assert.equal(await app.call('ai_test', service), 'Ключ работает, модель «a/b» отвечает');
  assert.deepEqual(cloud.chats()[0], {
    max_tokens: 1, messages: [{ content: '1', role: 'user' }], model: 'a/b', reasoning_effort: 'none', stream: false, temperature: 0.2,
  });
  assert.deepEqual(await app.call('ai_balance', { provider: 'proxyapi' }), { ok: true, amount: '12.5', spent: '3', reserved: null });
  cloud.balance = null;
  assert.deepEqual(await app.call('ai_balance', { provider: 'proxyapi' }), { ok: true, amount: null });

  await app.call('set_llm_key', { provider: 'proxyapi', key: ' ' });
  assert.equal((await app.call('ai_config')).keys[1].present, false);
  const settings = app.settings();
  settings.ai.keys.proxyapi_enc = 'keychain:v1';
  app.write('config.json', JSON.stringify(settings));
  assert.equal((await app.call('ai_config')).keys[1].present, false);  // the secret itself is gone, too
});

test('a key stays with the server that it was typed for', async (t) => {
  const [ours, other] = [await startModels(t), await startModels(t)];
  const app = await Korvel.start(t, { page: false, settings: { ai: { provider: 'custom', base_url: ours.address, model: 'small' } } });
  const present = async () => (await app.call('ai_config')).keys.find(({ provider }) => provider === 'custom').present;
  const turnTo = (server) => app.call('set_config_value', { key: 'ai.base_url', value: server.address });
  const keysSeen = (server) => [...new Set(server.requests.splice(0).map(({ headers }) => headers.authorization))];
  const test = (baseUrl = null) => app.call('ai_test', { provider: 'custom', baseUrl });

  await app.call('set_llm_key', { provider: 'custom', key: 'ours' });
  const settings = app.settings();
  delete settings.ai.keys.custom_server;  // as earlier versions left it
  app.write('config.json', JSON.stringify(settings));
  assert.equal(await present(), true);
  await test(other.address);  // still being typed
  await turnTo(other);
  assert.equal(await present(), false);
  await test();
  assert.deepEqual(keysSeen(other), [undefined]);
  await turnTo(ours);
  assert.equal(await present(), true);
  await test();
  assert.deepEqual(keysSeen(ours), ['Bearer ours']);

  await turnTo(other);
  await app.call('set_llm_key', { provider: 'custom', key: 'theirs' });
  await test();
  await turnTo(ours);
  await test();
  assert.deepEqual([keysSeen(other), keysSeen(ours)], [['Bearer theirs'], [undefined]]);
});

test('the local server is started where it is expected; models come and go', async (t) => {
  const bin = installServer(t);
  const first = await startModels(t, { local: true });
  first.stop();  // its port is free now
  const port = Number(new URL(first.host).port);
  const app = await Korvel.start(t, {
    page: false, env: { PATH: `${bin}:${process.env.PATH}` },
    settings: { ai: { provider: 'ollama', ollama: { base_url: `${first.host}/v1/`, model: 'small' } } },
  });
  const before = (await app.call('ai_config')).ollama;
  assert.deepEqual([before.reachable, before.installed, before.models], [false, true, []]);
  const wakes = [app.call('ollama_wake'), app.call('ollama_wake')];
  await until(() => spawnSync('test', ['-s', join(bin, 'starts')]).status === 0, 'the start');
  const local = await startModels(t, { local: true, port, models: ['small'], pulls: { 'qwen3:4b-instruct': 60 } });
  // The second call may find it running already.
  const woken = await Promise.all(wakes);
  assert.deepEqual(woken.find(({ started }) => started), { reachable: true, started: true, installed: true });
  assert.ok(woken.every(({ reachable }) => reachable));
  assert.equal(readFileSync(join(bin, 'starts'), 'utf8'), `serve 127.0.0.1:${port}\n`);

  const began = Date.now();
  await app.call('ollama_pull', { model: 'qwen3:4b-instruct' });
  const { payload: done } = await app.event('ollama:pull-done');
  assert.deepEqual(done, { model: 'qwen3:4b-instruct', ok: true, error: '' });
  const shown = app.events.filter(({ event }) => event === 'ollama:pull').map(({ payload }) => payload.pct);
  assert.ok(shown.length <= 3 + (Date.now() - began) / PAUSE_BETWEEN_NEWS, `told ${shown}`);
  assert.deepEqual([shown, shown.at(-1)], [[...shown].sort((a, b) => a - b), 100]);
  assert.equal((await app.call('ollama_catalog')).items[0].installed, true);
  await app.call('ollama_pull', { model: 'unknown' });
  assert.equal((await app.event('ollama:pull-done')).payload.error, 'Такой модели нет в реестре Ollama');
  local.cutsPull = true;
  await app.call('ollama_pull', { model: 'qwen3:4b-instruct' });
  assert.match((await app.event('ollama:pull-done')).payload.error, /^Загрузка оборвалась/);

  await app.call('ollama_remove', { model: 'small' });
  await assert.rejects(app.call('ollama_remove', { model: 'small' }), { message: 'такой модели уже нет' });
  await assert.rejects(app.call('ai_test', { provider: 'ollama', baseUrl: null }), /Модели «small» на этом сервере нет/);
});

test('a long record is read by small servers, whatever they do with what is too long', async (t) => {
  const app = await Korvel.start(t, { page: false, settings: { ai: { provider: 'custom', model: 'small' } } });
  const utterances = Array.from({ length: 300 }, (_, i) => ({ start: i, end: i + 1, text: `${i} слово и ещё несколько слов о том о сём` }));
  app.write('transcripts/a.json', JSON.stringify({ key: '/m/a.wav', file: '/m/a.wav', title: 'Планёрка', created_at: 1766700000, utterances }));
  const says = (messages) => (/^Ты правишь/.test(messages[0].content) ? messages[1].content.replaceAll('слово', 'Слово') : 'Ответ.');
  let gen = 0;
  const run = async (command, args) => {
    gen += 1;
    await app.call(command, { key: '/m/a.wav', gen, model: null, ...args });
    const { payload } = await app.event('ai:done');
    assert.equal(payload.ok, true, payload.error);
    return payload;
  };
  for (const manner of ['refuses', 'is silent', 'cuts']) {
    const cloud = Object.assign(await startModels(t), { context: 2000, manner, says });
    await app.call('set_config_value', { key: 'ai.base_url', value: cloud.address });
    const busy = { status: 429, headers: { 'retry-after': '1' } };
    cloud.answer(busy, { pieces: ['Начало.'] }, busy);
    assert.equal((await run('ai_summarize', { promptId: null, options: null, body: null })).text, 'Ответ.');
    assert.equal((await run('ai_chat', { question: 'О чём говорили?', promptId: null, options: null })).text, 'Ответ.');
    assert.equal((await run('ai_edit_transcript', { instruction: 'Поправь' })).changed, 300);
  }
});

test('an answer streams into the record, also into a window opened meanwhile', async (t) => {
  const cloud = await startModels(t);
  const app = await Korvel.start(t, {
    env: cloud.env,
    settings: { dictation: { enabled: true }, ai: { provider: 'custom', base_url: cloud.address, model: 'small' } },
  });
  app.write('transcripts/a.json', JSON.stringify({
    key: '/m/a.wav', file: '/m/a.wav', title: 'Планёрка', created_at: 1766700000, names: ['Аня'],
    utterances: [{ start: 0, end: 1, text: 'привет', speaker: 0 }],
  }));
  const press = (label) => until(() => app.evaluate(`(() => {
    const button = [...document.querySelectorAll('button')].find((one) => one.offsetParent && !one.disabled
      && [one.innerText.trim().split('\\n')[0], one.title].includes(${JSON.stringify(label)}));
    button?.click();
    return !!button;
  })()`).catch(() => false), `the button ${label}`);
  const shows = (text) => until(() => app.evaluate(`document.querySelector('.side')?.innerText.includes(${JSON.stringify(text)}) ?? false`)
    .catch(() => false), text);
  const openRecord = async () => {
    await press('Планёрка');
    await press('Конспект');
  };
  await app.pressClose();  // the record is read with the next page
  await until(async () => !(await app.windows()).includes('main'), 'the window to go');
  await app.launch().exit;

  await openRecord();
  const pieces = Array.from({ length: 60 }, (_, i) => `слово${i} `);
  let letEnd;
  cloud.answer({ reasoning: ['Так.'], pieces, pause: 100, hold: new Promise((done) => { letEnd = done; }) });
  await press('Сделать конспект');
  await shows('слово3');
  await app.pressClose();
  await until(async () => !(await app.windows()).includes('main'), 'the window to go');
  await app.launch().exit;
  await openRecord();
  await shows('Остановить');
  letEnd();
  assert.equal((await app.event('ai:done')).payload.ok, true);
  await shows('слово0 слово1');
  await shows('Сделать новый');
});
