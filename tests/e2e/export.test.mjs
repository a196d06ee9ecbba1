// Exports in the real program: their commands and events, and what its end leaves of them.
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

import { Korvel, newHome, until } from './korvel.mjs';
import { ffmpeg, which } from './programs.mjs';
import { filmed, streams } from './screen.mjs';
import { NUMBERING, addRecord, numbersIn, plainJob } from './videos.mjs';

// Converters give way to all other work: on a crowded machine a run of a tenth of a second takes twenty.

const isAlive = (pid) => existsSync(`/proc/${pid}`) && !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z');

test('an export outlives neither a kill nor quitting, and the next one is whole', async (t) => {
  const home = newHome(t);
  const [key, out, bin, hold, pidFile] = ['Урок.mp4', 'out', 'bin', 'hold', 'pid'].map((name) => join(home, name));
  ffmpeg('-f', 'lavfi', '-i', `color=gray:s=192x96:r=30:d=4,${NUMBERING}`, '-f', 'lavfi', '-i', 'sine=d=4', key);
  const source = readFileSync(key);

  // While the file "hold" is there, the last conversion never ends, and its result lies half written.
  [out, bin].forEach((folder) => mkdirSync(folder));
  writeFileSync(join(bin, 'ffprobe'), `#!/bin/sh\nexec ${which('ffprobe')} "$@"\n`, { mode: 0o755 });
  writeFileSync(join(bin, 'ffmpeg'), `#!/bin/sh
    case "$*" in *file:out.mp4) [ -e ${hold} ] && echo half >out.mp4 && echo $$ >${pidFile} && exec sleep 600;; esac
    exec ${which('ffmpeg')} "$@"\n`, { mode: 0o755 });
  addRecord(new Korvel(home), key, 4);

  const start = () => Korvel.start(t, { home, settings: { video: { export_dir: out } }, env: { PATH: `${bin}:${process.env.PATH}` } });
  const job = plainJob(key, 192, 96, [[1000, 1100], [3000, 3100]]);
  const workFolders = (app) => readdirSync(app.path('Правка видео')).filter((name) => name.startsWith('.korvel-'));
  async function startHeld(app) {
    rmSync(pidFile, { force: true });
    writeFileSync(hold, '');
    await app.call('video_export_start', { job: { ...job, audio: 'none' } });
    return until(() => existsSync(pidFile) && Number(readFileSync(pidFile, 'utf8')), 'the last conversion');
  }

  let app = await start();
  let converter = await startHeld(app);
  app.child.kill('SIGKILL');
  await app.ended();
  await until(() => !isAlive(converter), 'the converter to end with the program');
  assert.equal(workFolders(app).length, 1);

  app = await start();
  await until(() => !workFolders(app).length, 'the next start to clear up');
  converter = await startHeld(app);
  assert.equal((await app.call('video_export_status')).current.state, 'running');
  await app.stop();
  assert.ok(!isAlive(converter));
  assert.match(app.log(), /выход: прерываю выгрузку ролика/);
  assert.deepEqual([readdirSync(out), workFolders(app)], [[], []]);

  rmSync(hold);
  app = await start();
  const suggested = await app.call('video_export_suggest', { key, format: 'mp4' });
  const id = await app.call('video_export_start', { job: { ...job, dest_path: suggested } });
  assert.equal((await app.event('video:export')).payload.state, 'queued');
  const { payload } = await app.event('video:export', ({ state }) => ['done', 'error'].includes(state));
  assert.deepEqual([payload.id, payload.path], [id, join(out, 'Урок · правка.mp4')], app.log());
  assert.deepEqual(numbersIn(payload.path), [30, 31, 32, 90, 91, 92]);
  assert.deepEqual(readFileSync(key), source);
});

test('a real screen recording is exported, once the next one has ended', async (t) => {
  const app = await Korvel.start(t, {
    settings: { recording: { countdown: false, open_editor: false, quality: 'economy' }, sounds: { enabled: false } },
  });
  async function record() {
    await app.call('rec_start_screen');
    const { key } = (await app.event('history:added', (entry) => entry.in_progress)).payload;
    await app.event('call:video');
    return key;
  }
  const key = await record();
  await filmed(key.replace(/wav$/, 'video.mp4'), 1.5);
  await app.call('rec_stop');
  await app.event('history:added', (entry) => !entry.in_progress && !entry.video_pending);
  const { w, h } = await app.call('video_source_meta', { key });
  const job = { ...plainJob(key, w, h, [[0, 500], [1000, 1501]]), volume: { mic: 50 }, dest_path: join(app.home, 'Ролик.mp4') };

  await until(() => record().catch(() => false), 'the next recording');
  await app.call('video_export_start', { job });
  assert.equal((await app.event('video:export', ({ state }) => state === 'waiting')).payload.reason, 'идёт запись');
  await app.call('rec_stop');
  const { payload } = await app.event('video:export', ({ state }) => ['done', 'error'].includes(state));
  assert.equal(payload.state, 'done', app.log());
  const [picture, sound] = streams(payload.path);
  assert.deepEqual([picture.nb_frames, picture.color_space, sound.duration], ['31', 'bt709', '1.001000']);
  assert.deepEqual((await app.call('history_files', { key })).exports, ['Ролик.mp4']);
});
