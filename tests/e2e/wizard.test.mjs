// The first run in the real window: from an empty home folder to a transcript with its speakers.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { cpSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';

import { speakerModels, startHosts } from './hosts.mjs';
import { Korvel, ROOT, until } from './korvel.mjs';

const TINY = join(ROOT, 'tests/data/tiny-speech');
const SPEAKERS = speakerModels(join(TINY, 'models'));

const model = (path) => readFileSync(join(TINY, 'models', path));
// Which one is offered first follows the machine.
const FILES = {
  ...Object.fromEntries(['large-v3-turbo', 'small', 'base'].flatMap((size) => [
    'onnx/encoder_model_int8.onnx', 'onnx/decoder_model_int8.onnx', 'onnx/decoder_with_past_model_int8.onnx',
    'vocab.json', 'added_tokens.json', 'config.json'].map((name) => [
    `/onnx-community/whisper-${size}/resolve/main/${name}`, model(`whisper-onnx/onnx-community_whisper-base/${name}`)]))),
  ...SPEAKERS.files,
};

test('an empty home folder leads through the wizard with its defaults to a transcript with speakers', async (t) => {
  let goOn;
  const hosts = await startHosts(t, FILES, { hold: new Promise((done) => { goOn = done; }), values: SPEAKERS.values });
  const app = await Korvel.start(t, { wizard: true, env: { ...hosts, KORVEL_RESOURCES: join(TINY, 'resources') } });
  const pictures = process.env.KORVEL_PICTURES;
  const picture = async (name) => {
    if (!pictures) return;
    await sleep(400);
    await app.snapshot(join(pictures, `${name}.png`));
  };
  const shows = (text) => until(() => app.evaluate(`document.querySelector('.wiz')?.innerText.includes(${JSON.stringify(text)}) ?? false`), text);
  const press = (label) => until(() => app.evaluate(`(() => {
    const button = [...document.querySelectorAll('.wiz button')].find((one) => one.innerText.includes(${JSON.stringify(label)}));
    button?.click();
    return !!button;
  })()`), `the button ${label}`);

  const best = (await app.call('list_models')).find(({ recommended }) => recommended);
  assert.ok(best.active);
  const [name] = best.label.split(' — ');
  await shows(name);
  await picture('1-features');
  await press(name);
  await shows('советуем');
  await picture('2-models');
  assert.doesNotMatch(await app.evaluate('document.body.innerText'), /GigaAM|Parakeet/);  // this build has no place for them
  await press(name);

  await press('Скачать');
  await shows('%');
  await picture('3-download');
  await press('Дальше');
  await shows('Скачиваем модели');
  await picture('4-waiting');
  goOn();
  assert.deepEqual((await app.event('models:done')).payload, { ok: true });
  await shows('Всё готово');
  assert.deepEqual(await app.call('models_status'), { asr: true, diar: true, ffmpeg: true, ytdlp: true });

  await press('Замерить');
  await shows('Час записи');
  await shows('Диктовка: текст');
  await picture('5-done');
  await press('Завершить настройку');
  await until(() => app.evaluate('!document.querySelector(".wiz")'), 'the end of the wizard');
  await picture('6-home');
  assert.equal(app.settings().onboarding.completed, true);
  assert.equal((await app.call('onboarding_status')).needed, false);

  const file = join(app.home, 'talk.wav');
  execFileSync('python3', [join(ROOT, 'tests/tools/make_tiny_speaker_models.py'), 'wav', file, '1:1,2,3,4,5,6', '2:7,8,9,10,11,12']);
  await app.call('enqueue_paths', { paths: [file] });
  const { utterances } = (await app.event('job:done')).payload;
  assert.deepEqual(utterances.map(({ speaker }) => speaker), [0, 1]);
  assert.doesNotMatch(app.log(), /\[ERROR\]/);
  assert.deepEqual(app.events.filter(({ event }) => event === 'job:error'), []);
});

test('without a network the wizard says so once, and a file waits for its model', async (t) => {
  const nowhere = { model_host: 'http://127.0.0.1:1', code_host: 'http://127.0.0.1:1' };
  const env = { ...await startHosts(t, {}, { values: nowhere }), KORVEL_RESOURCES: join(TINY, 'resources') };
  const app = await Korvel.start(t, { wizard: true, env });
  const text = () => app.evaluate('document.body.innerText.replaceAll("\\u00a0", " ")');
  const told = async () => (await text()).match(/нет интернета/gi)?.length;
  const press = (label) => until(() => app.evaluate(`(() => {
    const button = [...document.querySelectorAll('button')].find((one) => one.offsetParent && one.innerText.includes('${label}'));
    button?.click();
    return !!button;
  })()`), label);
  await press('Скачать');
  assert.equal(await until(told), 1);
  await press('Дальше');
  await press('Завершить');

  const file = join(app.home, 'talk.wav');
  cpSync(join(ROOT, 'tests/data/espeak-speech/samples/1-sentence-male.wav'), file);
  await app.call('enqueue_paths', { paths: [file] });
  await until(async () => (await text()).includes('Ждёт модели'), 'the waiting file');
  assert.equal(await told(), 1);
  await app.call('set_config_value', { key: 'dictation.enabled', value: true });  // the program outlives its window
  await app.pressClose();
  await until(async () => !(await app.windows()).includes('main'), 'the window to go');
  await app.launch().exit;
  await until(async () => (await text().catch(() => '')).includes('Ждёт модели'), 'the file in the new window');
  cpSync(join(TINY, 'models'), app.path('models'), { recursive: true });
  await press('Повторить');
  await app.event('job:done', ({ key }) => key === file);
});
