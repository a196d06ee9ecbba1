// What a program meets on real machines: damaged files, missing services, two impatient clicks.
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

import { Korvel, newHome, until } from './korvel.mjs';

test('damaged files cost neither the start nor the good records', async (t) => {
  const seed = new Korvel(newHome(t));
  seed.write('config.json', '{"dictation": {"enabled": tru');
  seed.write('speakers.json', '{"speakers": [{]}');
  seed.write('transcripts-index.json', '[{"file": 7}');
  seed.write('transcripts/1-broken.json', '{"key": "/a.mp4", "title": "Обор');
  seed.write('transcripts/2-good.json', '{"key": "/b.mp4", \n"title": "Целая"}');
  const odd = ['null', '{"key": "/c.mp4", "title": 7, "names": "x", "utterances": [null]}', '{"key": "/d.mp4"}\0\0\0'];
  odd.forEach((text, i) => seed.write(`transcripts/3-${i}.json`, text));
  seed.write('transcripts/.1-0.tmp', 'of a killed run');

  const app = await Korvel.start(t, { home: seed.home });
  const names = () => app.evaluate("[...document.querySelectorAll('.hrow .nm')].map((name) => name.textContent).sort()");
  await until(async () => (await names()).length, 'the records');
  assert.deepEqual(await names(), ['c.mp4', 'd.mp4', 'Целая']);
  assert.equal((await app.call('history_page', { before: null })).total, 3);
  await until(() => app.evaluate("document.body.innerText.includes('config.json.broken')"), 'a word about the settings');
  assert.equal(app.read('config.json'), '{"dictation": {"enabled": tru');
  await until(() => !app.exists('transcripts/.1-0.tmp'), 'the unfinished write to go');
  assert.equal(statSync(app.data).mode & 0o777, 0o700);
  assert.equal(app.read('config.json.broken'), '{"dictation": {"enabled": tru');
  assert.equal(app.read('speakers.json.broken'), '{"speakers": [{]}');
  assert.equal((await app.call('onboarding_status')).needed, false);
  await app.call('set_config_value', { key: 'ai.enabled', value: true });
  assert.equal(app.settings().ai.enabled, true);
});

test('without message bus and sound server only what needs them fails, and says why', async (t) => {
  const app = await Korvel.start(t, { env: { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/none', PULSE_SERVER: '/none' } });
  await assert.rejects(app.call('set_notion_key', { key: 'ntn_1234567890' }), /связка ключей не приняла ключ: нет службы паролей/);
  await app.call('play_sound', { name: 'start' });
  await app.logged('[WARN] звук Start не проигрался');
  await app.pressClose();
  assert.equal(await app.ended(), 0);
});

test('drafts of the page outlive a program that is killed', async (t) => {
  const first = await Korvel.start(t);
  await first.evaluate("localStorage.setItem('unwritten-words', 'не записано')");
  await until(() => spawnSync('grep', ['-rq', 'unwritten-words', first.home]).status === 0, 'the web view to write it down');
  first.child.kill('SIGKILL');
  await first.ended();
  const second = await Korvel.start(t, { home: first.home });
  assert.equal(await second.evaluate("localStorage.getItem('unwritten-words')"), 'не записано');
});

test('of two starts at once one runs and shows its window', async (t) => {
  const app = new Korvel(newHome(t));
  t.after(() => app.stop());
  const children = [app.launch(), app.launch()];
  app.child = await until(async () => {
    const [first, second] = await Promise.all(children.map(({ exit }) => Promise.race([exit, null])));
    return first === 0 ? children[1] : second === 0 && children[0];
  }, 'one to hand over');
  await app.connect();
  await until(async () => (await app.windows()).includes('main'), 'the window');
  assert.equal(app.log().split('старт Korvel').length, 2);
});

test('a data folder that cannot be written is told about', async (t) => {
  const app = new Korvel(newHome(t));
  writeFileSync(join(app.home, 'Library'), '');
  t.after(() => app.stop());
  app.launch();
  await until(() => /Папка данных .* недоступна для записи/.test(app.child.errors), 'the sentence');
});

test('keys that another program holds are reported and come free with it', async (t) => {
  const settings = { dictation: { enabled: true } };
  const first = await Korvel.start(t, { settings, args: ['--autostart'], page: false });
  const failures = async (app) => (await app.call('dictation_status')).failures;
  await first.logged('жду в трее');
  await first.call('set_hotkey', { which: 'dictate', combo: 'ctrl+alt+KeyK' });
  assert.deepEqual(await failures(first), {});

  const second = await Korvel.start(t, { settings, args: ['--autostart'], page: false });
  const claim = () => second.call('set_hotkey', { which: 'dictate', combo: 'ctrl+alt+KeyK' });
  assert.match((await claim()).failures.dictate, /^«ctrl\+alt\+KeyK» занята другой программой/);
  await first.stop();
  assert.deepEqual((await claim()).failures, {});
});
