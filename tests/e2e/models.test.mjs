import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { test } from 'node:test';

import { startHosts } from './hosts.mjs';
import { Korvel, newHome, until } from './korvel.mjs';

/** Takes connections for other computers, and none through. */
async function startProxy(t) {
  const asked = new Set();
  const server = createServer().on('connect', ({ url }, socket) => {
    asked.add(url);
    socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
  });
  await new Promise((done) => { server.listen(0, '127.0.0.1', done); });
  t.after(() => server.close());
  return { asked, port: server.address().port };
}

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
  const unknown = 'dornvik/parakeet-tdt-0.6b-v3-onnx';
  await app.call('download_model', { repo: unknown });
  const failed = await app.event('models:done');
  assert.deepEqual(failed.payload, { ok: false, repo: unknown, error: 'эта сборка не знает, откуда скачать эту модель' });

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

test('models and links come through the proxy that the desktop names, as in its browser', async (t) => {
  const proxy = await startProxy(t);
  const home = newHome(t);
  const settings = join(home, '.config/glib-2.0/settings');
  mkdirSync(settings, { recursive: true });
  writeFileSync(join(settings, 'keyfile'),
    `[system/proxy]\nmode='manual'\n[system/proxy/https]\nhost='127.0.0.1'\nport=${proxy.port}\n`);
  const env = await startHosts(t, {}, { values: { model_host: 'https://models.example' } });
  const app = await Korvel.start(t, {
    home, settings: { model: { asr_model: 'whisper-base' } },
    env: { ...env, GSETTINGS_BACKEND: 'keyfile', XDG_CURRENT_DESKTOP: 'GNOME' },
  });
  await until(() => proxy.asked.has('models.example:443'), 'the download of the missing models');
  await app.call('transcribe_url', { url: 'https://talks.example/one' });
  await until(() => proxy.asked.has('talks.example:443'), 'the link');
});
