// The way of a user's files in the real window, with models that understand a speech synthesiser.
import assert from 'node:assert/strict';
import { cpSync, existsSync, mkdirSync, readFileSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

import { Korvel, ROOT, click, newHome, until } from './korvel.mjs';

const SPEECH = join(ROOT, 'tests/data/espeak-speech');
const SAID = `коллеги давайте начнем совещание кто хочет выступить первым я могу начать клиенты просят добавить поиск по тексту
  это простая задача мы сделаем ее за два дня хорошо запишем какие еще есть вопросы нам нужен новый сервер старый работает
  слишком медленно я согласна вчера программа три раза остановилась понятно сколько стоит новый сервер примерно сто пятьдесят
  тысяч рублей может быть лучше взять его в аренду хорошая мысль давайте сравним цены и решим в четверг`.split(/\s+/);

const lines = (app) => app.evaluate(`[...document.querySelectorAll('.ln > span, .sg p')].map((line) => line.textContent)`);
/** In the page and really drawn: a line that is laid out has a height. */
const shown = (app, text) => until(() => app.evaluate(`[...document.querySelectorAll('.ln, .sg')]
  .some((line) => line.offsetHeight > 20 && line.textContent.includes(${JSON.stringify(text)}))`), `the page to show "${text}"`);

test('two conversations: read, corrected, a voice named and known again after a restart, taken away, deleted', async (t) => {
  const home = newHome(t, join(SPEECH, 'models'));
  const [first, second] = [join(home, 'Планёрка.wav'), join(home, 'Звонок.wav')];
  cpSync(join(SPEECH, 'samples/6-dialogue-three.wav'), first);
  cpSync(join(SPEECH, 'samples/5-dialogue-two.wav'), second);
  const env = { KORVEL_RESOURCES: join(SPEECH, 'resources') };
  const settings = { onboarding: { completed: true }, model: { asr_model: 'dornvik/gigaam-v3-onnx' }, sounds: { enabled: false } };

  const temporary = join(tmpdir(), `korvel-${process.getuid()}`);
  const leavings = ['links-999999999', 'files/999999999-0'].map((name) => join(temporary, name));  // a killed program's
  for (const path of leavings) mkdirSync(path, { recursive: true, mode: 0o700 });

  let app = await Korvel.start(t, { home, settings, env });
  const record = async (file) => (await app.call('history_list')).find(({ key }) => key === file);
  assert.equal(await app.launch([first]).exit, 0); // opened from the file manager
  await app.event('job:done', ({ key }) => key === first);
  await shown(app, 'поиск по тексту');
  const heard = new Set((await lines(app)).join(' ').split(' '));
  const missed = SAID.filter((word) => !heard.has(word));
  assert.ok(missed.length <= SAID.length / 10, `not understood: ${missed}`);
  const { utterances, names } = await record(first);
  assert.deepEqual(utterances.map(({ speaker }) => speaker), [0, 1, 2, 0, 2, 1, 0, 2, 1, 0]);
  assert.deepEqual(names, ['Спикер 1', 'Спикер 2', 'Спикер 3']);

  await click(app, '.view:not(.on)'); // line by line, where the text can be changed
  await until(() => app.evaluate(`(() => {
    const line = document.querySelector('.sg p[data-line="8"]');
    if (!line) return false;
    line.focus();
    line.textContent = 'Может быть, лучше взять его в аренду?';
    line.dispatchEvent(new InputEvent('input', { bubbles: true }));
    line.blur();
    return true;
  })()`), 'a line that can be changed');
  await until(() => app.evaluate(`(() => {
    const field = document.querySelector('.pop input');
    if (!field) return void document.querySelector('.sg button.lab[data-line="1"]').click();
    field.value = 'Анна';
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
    return true;
  })()`), 'the field for the name');
  await until(async () => {
    const saved = await record(first);
    return saved.names[1] === 'Анна' && saved.utterances[8].text === 'Может быть, лучше взять его в аренду?';
  }, 'the changes to be saved');
  await until(() => app.exists('speakers.json') && app.read('speakers.json').includes('Анна'), 'the voice to be remembered');
  await app.stop();

  app = await Korvel.start(t, { home, env });
  await app.call('enqueue_paths', { paths: [second] });
  await app.event('job:done', ({ key }) => key === second);
  await shown(app, 'двести тысяч рублей');
  const call = await record(second);
  assert.deepEqual(call.names, ['Спикер 1', 'Анна']);
  assert.deepEqual(call.utterances.map(({ speaker }) => speaker), [0, 1, 0, 1, 0, 1, 0, 1]);

  const kept = await record(first);
  for (const [fmt, wanted] of [
    ['srt', /^1\n00:00:0\d,\d{3} --> 00:00:0\d,\d{3}\nСпикер 1: коллеги/],
    ['txt', /^\[00:0\d\] Анна: я могу начать/m],
    ['md', /^# Планёрка\n[^]*\*\*Анна\*\* \[00:2\d\]\nМожет быть, лучше взять его в аренду\?/],
    ['summary-md', /^Купить сервер\.$/],
  ]) {
    const file = await app.call('export_transcript', {
      fmt, path: join(home, fmt), utterances: kept.utterances, names: kept.names,
      options: { durationSec: kept.duration_sec, title: 'Планёрка', withTimecodes: true, summary: fmt === 'summary-md' ? 'Купить сервер.' : null },
    });
    assert.match(readFileSync(file, 'utf8'), wanted);
  }

  await app.call('delete_history', { key: first, createdAt: kept.created_at });
  assert.equal(await record(first), undefined);
  assert.ok(existsSync(first) && await record(second), 'the recording itself and other records stay');

  // The name of a file may tell who spoke about what.
  assert.match(app.read('speakers.json'), /Анна/);
  assert.doesNotMatch(app.read('speakers.json'), /Планёрка/);
  const links = join(temporary, `links-${app.child.pid}`);
  assert.notEqual(readdirSync(links).length, 0);
  await app.stop();
  for (const path of [links, ...leavings]) assert.equal(existsSync(path), false, path);
});
