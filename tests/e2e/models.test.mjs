import assert from 'node:assert/strict';
import { test } from 'node:test';

import { startHosts } from './hosts.mjs';
import { Korvel } from './korvel.mjs';

const REPO = 'dornvik/gigaam-v3-onnx';

test('a model chosen on the page arrives, becomes the active one and stays', async (t) => {
  const env = await startHosts(t, {
    '/ours/v3/resolve/main/v3_e2e_ctc_vocab.txt': 'words',
    '/ours/v3/resolve/main/v3_e2e_ctc.onnx': 'model',
  }, { values: { gigaam_v3: 'ours/v3' } });
  const app = await Korvel.start(t, { env, settings: { model: { asr_model: 'whisper-base' } } });
  assert.equal((await app.event('models:done')).payload.ok, false);  // the page has asked for all that is missing
  assert.deepEqual(await app.call('models_status'), { asr: false, diar: false, ffmpeg: true, ytdlp: true });

  await assert.rejects(app.call('download_model', { repo: 'a/../b' }), /нужен безопасный id/);
  await app.call('download_model', { repo: 'dornvik/parakeet-tdt-0.6b-v3-onnx' });
  const failed = await app.event('models:done');
  assert.deepEqual(failed.payload, { ok: false, error: 'эта сборка не знает, откуда скачать эту модель' });

  await app.call('download_model', { repo: REPO });
  const { payload } = await app.event('models:done');
  assert.deepEqual(payload, { ok: true, repo: REPO });
  assert.equal(app.settings().model.asr_model, REPO);
  assert.equal((await app.call('models_status')).asr, true);
  const active = (await app.call('list_models')).filter((row) => row.active);
  assert.deepEqual(active.map(({ repo, downloaded }) => [repo, downloaded]), [[REPO, true]]);
  await assert.rejects(app.call('delete_model', { repo: REPO }), { message: 'модель активна — сначала выберите другую' });
  assert.equal(app.read('models/asr/dornvik_gigaam-v3-onnx/v3_e2e_ctc.onnx'), 'model');
});
