// Summaries, questions and edits of a record through a cloud service, as the page asks for them.
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { Korvel, VERSION } from './korvel.mjs';
import { startModels } from './model-servers.mjs';

const KEY = '/calls/a.wav';
const OPEN = { promptId: null, options: null, model: null };

test('a record is summarised, asked about, edited, and left alone when the user stops', async (t) => {
  const cloud = await startModels(t, { key: 'secretkey1234' });
  const app = await Korvel.start(t, { env: cloud.env, page: false, settings: { ai: { model: 'small' } } });
  app.write('transcripts/a.json', JSON.stringify({
    key: KEY, created_at: 1, names: ['Аня'], utterances: [{ start: 0, end: 1, text: 'ну привет', speaker: 0 }],
  }));
  const stored = () => JSON.parse(app.read('transcripts/a.json')).ai;
  const summarize = (options) => app.call('ai_summarize', { key: KEY, gen: 1, ...OPEN, options, body: null });
  await assert.rejects(summarize(null), { message: 'Не задан API-ключ' });
  await app.call('set_llm_key', { provider: 'polza', key: 'secretkey1234' });
  await assert.rejects(summarize({ bullets: 1 }), /invalid args `options` for command `ai_summarize`/);

  assert.equal(await summarize({ speakers: true, timestamps: true, lang: 'en' }), null);
  const { payload: summary } = await app.event('ai:done');
  assert.deepEqual([summary.ok, summary.text, summary.promptId], [true, 'Готовый ответ.', 'summary']);
  const pieces = app.events.filter(({ event }) => event === 'ai:delta').map(({ payload }) => payload);
  assert.deepEqual(pieces, ['Готовый ', 'ответ.'].map((text) => ({ gen: 1, key: KEY, kind: 'summary', text })));
  assert.equal(cloud.chats()[0].messages[1].content, '[00:00] Аня: ну привет\n\nWrite the entire answer in English only.');
  assert.equal(cloud.requests[0].headers['user-agent'], `Korvel/${VERSION}`);

  await app.call('ai_chat', { key: KEY, gen: 2, question: 'Что?', ...OPEN });
  assert.equal((await app.event('ai:done')).payload.asked, 'Что?');
  assert.equal(stored().chat.length, 2);
  cloud.answer({ pieces: ['1. Привет.'] });
  await app.call('ai_edit_transcript', { key: KEY, gen: 3, instruction: 'Поправь', model: null });
  assert.deepEqual((await app.event('ai:done')).payload.utterances, [{ start: 0, end: 1, text: 'Привет.', was: 'ну привет' }]);

  cloud.answer({ pieces: ['Начало'], stall: true });
  await app.call('ai_chat', { key: KEY, gen: 4, question: 'Ещё?', ...OPEN });
  await app.event('ai:delta', ({ text }) => text === 'Начало');
  assert.equal((await app.call('ai_status')).gen, 4);
  await app.call('ai_cancel');
  assert.equal((await app.event('ai:done')).payload.code, 'cancelled');
  assert.deepEqual(await app.call('ai_status'), { running: false, gen: 0 });

  await app.call('ai_chat_clear', { key: KEY });
  await app.call('ai_summary_clear', { key: KEY });
  assert.deepEqual(stored(), { chat: [], model: 'small', provider: 'polza' });
  await assert.rejects(app.call('ai_chat_clear', { key: 'gone' }), { message: 'запись не найдена' });

  cloud.answer({ pieces: ['Начало'], stall: true });
  await app.call('ai_chat', { key: KEY, gen: 5, question: 'Ещё?', ...OPEN });
  await app.event('ai:delta', ({ text, gen }) => text === 'Начало' && gen === 5);
  await app.call('reset_config');
  assert.equal((await app.event('ai:done')).payload.code, 'cancelled', 'nothing goes on with a key that the user has deleted');
});
