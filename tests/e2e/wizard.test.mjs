// The first run in the real window: from an empty home folder to a recogniser that has been measured.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';

import { startHosts } from './hosts.mjs';
import { Korvel, ROOT, until } from './korvel.mjs';

const TINY = join(ROOT, 'tests/data/tiny-speech');
const GIGAAM = 'velmora/gigaam-v4-rnnt-onnx';
const EMBEDDERS = '/k2-fsa/sherpa-onnx/releases/download/speaker-recongition-models/';

const model = (path) => readFileSync(join(TINY, 'models', path));
const FILES = {
  ...Object.fromEntries(['v4_rnnt_encoder.int8.onnx', 'v4_rnnt_decoder.onnx', 'v4_rnnt_joint.onnx', 'v4_rnnt_e2e_vocab.txt']
    .map((name) => [`/${GIGAAM}/resolve/main/${name}`, model(`asr/${GIGAAM.replace('/', '_')}/${name}`)])),
  '/taskel/sherpa-onnx-pyannote-segmentation-3-0/resolve/main/model.onnx': model('diarization/segmentation-3.0.onnx'),
  ...Object.fromEntries(['3dspeaker_speech_eres2netv2_sv_zh-cn_16k-common.onnx', 'wespeaker_en_voxceleb_resnet34_LM.onnx']
    .map((name) => [EMBEDDERS + name, model(`diarization/${name}`)])),
};

test('an empty home folder leads through the wizard to a working recogniser', async (t) => {
  const hosts = await startHosts(t, FILES, { pause: 60 });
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

  await shows('GigaAM v4');
  await picture('1-features');
  await press('GigaAM v4');
  await shows('Whisper base');
  await picture('2-models');
  await press('Parakeet');
  await press('Parakeet');
  await press('GigaAM v4');
  await until(() => app.settings().model?.asr_model === GIGAAM, 'the chosen model in the settings');

  await press('Скачать');
  await shows('%');
  await picture('3-download');
  await press('Дальше');
  await shows('Скачиваем модели');
  await picture('4-waiting');
  assert.deepEqual((await app.event('models:done')).payload, { ok: true });
  await shows('Всё готово');
  assert.deepEqual(await app.call('models_status'), { asr: true, diar: true, ffmpeg: true, ytdlp: true });

  await press('Замерить');
  await shows('Час записи');
  await picture('5-done');
  await press('Завершить настройку');
  await until(() => app.evaluate('!document.querySelector(".wiz")'), 'the end of the wizard');
  await picture('6-home');
  assert.equal(app.settings().onboarding.completed, true);
  assert.equal((await app.call('onboarding_status')).needed, false);
});
