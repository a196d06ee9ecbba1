// A link that its site gives only to those who signed in: from the field on the page to the record.
import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

import { Korvel, ROOT, click, newHome, until } from './korvel.mjs';

const SPEECH = join(ROOT, 'tests/data/espeak-speech');
const LINK = 'https://www.youtube.com/watch?v=talk';

/** The site: its page signs in by itself once `letIn` is true. */
async function startSite(t) {
  const site = { letIn: false };
  const server = createServer((request, reply) => {
    if (request.url !== '/in') return reply.end('<title>Вход</title><script>setInterval(() => { location = "/in"; }, 300)</script>');
    if (!site.letIn) return reply.writeHead(204).end();
    return reply.writeHead(200, { 'set-cookie': 'LOGIN_INFO=me; HttpOnly; Max-Age=9999' }).end('Вы вошли');
  });
  await new Promise((done) => { server.listen(0, '127.0.0.1', done); });
  const folder = mkdtempSync(join(tmpdir(), 'korvel-site-'));
  const host = `http://127.0.0.1:${server.address().port}`;
  writeFileSync(join(folder, 'endpoints.json'), JSON.stringify({ sign_in: `${host}/`, code_host: host }));
  t.after(() => {
    server.closeAllConnections();
    server.close();
    rmSync(folder, { recursive: true });
  });
  site.env = { KORVEL_ENDPOINTS: join(folder, 'endpoints.json') };
  return site;
}

/** Stands in for the downloader, which the site refuses without cookies. */
function placeDownloader(home) {
  const file = join(home, 'bin/yt-dlp');
  mkdirSync(join(home, 'bin'));
  writeFileSync(file, `#!/bin/sh
[ "$1" != --version ] || exec echo 2099.01.01
[ "$2" != --verbose ] || exec echo yt_dlp_ejs >&2
while [ $# != 0 ]; do
  case $1 in -P) folder=$2 ;; --cookies) cookies=$2 ;; esac
  shift
done
grep -q LOGIN_INFO "$cookies" || { echo "ERROR: Sign in to confirm you're not a bot" >&2; exit 1; }
cp '${join(SPEECH, 'samples/1-sentence-male.wav')}' "$folder/sound.wav"
echo 'KV-MEDIA NA NA NA youtube "Доклад: начало"'
echo "$folder/sound.wav"
`);
  chmodSync(file, 0o755);
  return { PATH: `${join(home, 'bin')}:${process.env.PATH}` };
}

test('a link that wants a sign-in goes on by itself after it', async (t) => {
  const site = await startSite(t);
  const home = newHome(t, join(SPEECH, 'models'));
  mkdirSync(join(home, 'tmp'));
  const app = await Korvel.start(t, {
    home, settings: { model: { asr_model: 'dornvik/gigaam-v3-onnx' }, sounds: { enabled: false } },
    env: { KORVEL_RESOURCES: join(SPEECH, 'resources'), TMPDIR: join(home, 'tmp'), ...site.env, ...placeDownloader(home) },
  });
  await until(() => app.evaluate(`(() => {
    const field = document.querySelector('.linkrow input');
    if (!field) return false;
    field.value = '${LINK}';
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    return true;
  })()`), 'the field for links');
  await click(app, '.linkrow .send');
  assert.equal((await app.event('job:error')).payload.code, 'youtube_bot');
  assert.ok(!app.exists('youtube-cookies.txt'));

  await click(app, 'button', 'Войти и продолжить');
  await until(async () => (await app.windows()).includes('youtube-login'), 'the sign-in window');
  await app.pressClose('youtube-login');
  assert.deepEqual((await app.event('youtube:login')).payload, { ok: false });

  await click(app, 'button', 'Войти и продолжить');
  site.letIn = true;
  assert.deepEqual((await app.event('youtube:login')).payload, { ok: true });
  assert.equal(statSync(app.path('youtube-cookies.txt')).mode & 0o777, 0o600);
  assert.match(readFileSync(app.path('youtube-cookies.txt'), 'utf8'), /^#HttpOnly_127\.0\.0\.1\tFALSE\t\/\tFALSE\t\d+\tLOGIN_INFO\tme$/m);

  const { payload: { name, utterances } } = await app.event('job:done');
  assert.deepEqual([name, utterances.length], ['Доклад: начало', 1]);
  assert.match(utterances[0].text, /^завтра утром мы обсудим/);
  const records = await app.call('history_list');
  assert.deepEqual(records.map(({ title, link }) => [title, link]), [['Доклад: начало', LINK]]);
  assert.ok(!(await app.windows()).includes('youtube-login'));
  const [{ key, record_id: id }] = records;
  assert.ok(existsSync(key));
  await app.call('delete_history', { key: id, createdAt: null, withVideo: false });
  assert.ok(!existsSync(key), 'what was fetched goes with its record');

  for (const command of ['youtube_logout', 'reset_config']) {
    app.write('youtube-cookies.txt', 'LOGIN_INFO');
    assert.ok((await app.call('get_integrations')).youtube, 'the settings offer to sign out');
    await app.call(command);
    assert.ok(!app.exists('youtube-cookies.txt'), command);
  }
});
