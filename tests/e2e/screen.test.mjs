// Screen recordings of the real display, with the real sound server.
import assert from 'node:assert/strict';
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { test } from 'node:test';
import { Korvel, PROGRAM, newHome, until } from './korvel.mjs';
import { hearNotices } from './notices.mjs';
import { shown } from './panels.mjs';
import { which, xdotool } from './programs.mjs';
import { colours, filmed, loudness, makeCamera, showWindow, streams } from './screen.mjs';

const RED = [63, 102, 240];

function start(t, recording = {}, options = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'korvel-camera-'));
  t.after(() => rmSync(folder, { recursive: true }));
  return Korvel.start(t, {
    settings: { recording: { countdown: false, open_editor: false, ...recording }, sounds: { enabled: false } },
    ...options,
    env: { KORVEL_TEST_CAMERA: makeCamera(join(folder, 'camera.mp4')), ...options.env },
  });
}

/** Waits for the picture, and answers the paths of the recording's working files. */
async function running(app) {
  const { key } = (await app.event('history:added', (record) => record.in_progress)).payload;
  await app.event('call:video');
  return (ending) => key.replace(/\.wav$/, `.${ending}`);
}

const saved = async (app) => (await app.event('history:added', (record) => !record.in_progress && !record.video_pending)).payload;
const companion = (video, ending) => join(dirname(video), '.korvel', basename(video).replace(/mp4$/, ending));
const workingFiles = (app) => readdirSync(app.path('Созвоны')).filter((name) => /\.(mp4|pcm|log|txt)$/.test(name));
const near = (colour, expected) => colour.every((value, i) => Math.abs(value - expected[i]) <= 2);
const showsPicture = (app) => app.evaluate('!picture.hidden && picture.naturalWidth === 640', 'campreview').catch(() => false);

test('the screen with the camera becomes one video, without the preview and the pointer', async (t) => {
  const app = await start(t, { camera: true, quality: 'economy' });
  assert.deepEqual(await app.call('camera_devices').then(({ devices, picked }) => [devices.length, devices[0].name === picked]), [1, true]);
  await showWindow(t, { colour: 'red', tone: 440, x: 0, y: 600, width: 600, height: 400 });
  xdotool('mousemove', 500, 800);
  await app.call('rec_start_screen');
  const file = await running(app);
  await until(() => showsPicture(app), 'the preview');
  await assert.rejects(app.call('rec_start_region', { x: 0, y: 0, w: 100, h: 100 }), /^Error: запись уже идёт$/);

  xdotool('mousedown', 3);
  await until(() => readFileSync(file('cursor.jsonl'), 'utf8').includes(',240,384,2,1,0]'), 'the click in the trail');
  xdotool('mouseup', 3);
  await app.call('calls_set_paused', { paused: true });
  await until(() => app.evaluate('msg.textContent === "Пауза" && picture.hidden', 'campreview'));
  await app.call('calls_set_paused', { paused: false });
  await until(() => showsPicture(app), 'the preview again');
  await app.call('campreview_close', {}, { window: 'campreview' });
  await until(() => app.settings().recording.camera_preview_x === 24, 'its place to be saved');
  await filmed(file('video.2.mp4'), 1);
  await filmed(file('camera.2.mp4'), 0.4);
  await app.call('rec_stop');

  const record = await saved(app);
  assert.equal(dirname(record.video), join(app.home, 'Movies/Korvel'));
  const [picture, ...sounds] = streams(record.video);
  assert.deepEqual([picture.codec_name, picture.width, picture.height, picture.color_space], ['h264', 768, 480, 'bt709']);
  assert.deepEqual(sounds.map((sound) => sound.tags.handler_name), ['Общая', 'Звук компьютера', 'Микрофон']);
  for (const [x, y] of [[80, 430], [242, 388]]) { // under the preview, under the pointer
    assert.deepEqual(colours(record.video, x, y).filter((colour) => !near(colour, RED)), []);
  }
  assert.ok(loudness(companion(record.video, 'sys.m4a'), 440) > 0.1);
  assert.ok(loudness(companion(record.video, 'mic.m4a'), 440) < 0.01);
  assert.equal(streams(companion(record.video, 'camera.mp4'))[0].width, 320);
  assert.deepEqual([record.video_mode, record.video_segments.length, record.camera_segments.length], ['screen', 2, 2]);
  assert.deepEqual(workingFiles(app), []);

  const { key } = record;
  await app.call('video_project_save', { key, project: { v: 2 } });
  const thumbs = await app.call('video_thumbs', { key, count: 3 });
  await app.call('video_stream_open', { file: record.video });
  await app.call('delete_history', { key, withVideo: true });
  const folders = ['Созвоны', 'Копии для просмотра', 'Расшифровки'].map((name) => app.path(name));
  assert.deepEqual([...folders, dirname(record.video)].flatMap((folder) => readdirSync(folder)), []);
  assert.ok(!existsSync(thumbs.path));
});

test('a window is recorded alone, with the sound of its program, until it closes; the video waits for its disk', async (t) => {
  const stick = mkdtempSync(join(tmpdir(), 'korvel-stick-'));
  t.after(() => rmSync(stick, { recursive: true, force: true }));
  const app = await start(t, { mic: false, dir: stick, open_editor: true });
  const red = await showWindow(t, { colour: 'red', tone: 440, x: 50, y: 50, width: 320, height: 240 });
  await showWindow(t, { colour: 'blue', tone: 1000, x: 100, y: 100, width: 320, height: 240 });
  await app.call('rec_start_window', { hwnd: red.hwnd, pid: red.pid });
  await filmed((await running(app))('video.mp4'), 3);
  rmSync(stick, { recursive: true });
  await red.close();
  await app.event('history:added', (record) => record.video_error === `нет папки «${stick}»`);
  await app.call('capture_open'); // for the next one, which the editor would cover
  mkdirSync(stick);

  const { video, video_mode: mode } = await saved(app);
  assert.equal(dirname(video), stick);
  assert.deepEqual([mode, ...streams(video).map((stream) => stream.width ?? stream.channels)], ['window', 320, 2]);
  assert.ok(near(colours(video, 200, 200)[75], RED));
  assert.ok(loudness(video, 440) > 0.1);
  assert.ok(loudness(video, 1000) < 0.03);
  await assert.rejects(app.call('rec_start_window', { hwnd: red.hwnd, pid: red.pid }), /Этого окна уже нет/);
  assert.ok(!app.events.some(({ event }) => event === 'video:open_editor'));
});

test('after kill -9 the next start makes the video, with the main window, the camera and the tracks', async (t) => {
  const killed = await start(t, { camera: true });
  await killed.call('rec_start_region', { x: 640, y: 380, w: 321, h: 240 });
  const file = await running(killed);
  await filmed(file('video.mp4'), 3);
  await filmed(file('camera.1.mp4'), 1);
  killed.child.kill('SIGKILL');
  await killed.ended();

  const app = await Korvel.start(t, { home: killed.home });
  await app.logged('прошлый запуск оборвался на записи');
  const [{ video, video_mode: mode }] = await app.call('history_list');
  const [picture, ...sounds] = streams(video);
  assert.deepEqual([mode, picture.width, sounds.length], ['region', 320, 3]);
  assert.ok(picture.duration >= 3);
  assert.ok(colours(video, 160, 120).at(-1)[0] > 16, 'not the bare black desktop');
  assert.ok(['camera.mp4', 'camera.json', 'mic.m4a', 'sys.m4a'].every((ending) => existsSync(companion(video, ending))));
  assert.deepEqual(workingFiles(app), []);
});

test('without a converter a recording is refused at once; one beside the program serves', async (t) => {
  const folder = join(newHome(t), 'app');
  const tools = join(folder, 'tools/ffmpeg/bin');
  mkdirSync(tools, { recursive: true });
  copyFileSync(PROGRAM, join(folder, 'korvel'));
  const app = await start(t, {}, { program: join(folder, 'korvel'), env: { PATH: folder } });
  await app.call('rec_start_screen');
  await app.event('rec:view', ({ text }) => /^FFmpeg не найден — установите пакет ffmpeg/.test(text));

  for (const tool of ['ffmpeg', 'ffprobe']) symlinkSync(which(tool), join(tools, tool));
  await app.call('rec_start_screen');
  await filmed((await running(app))('video.mp4'), 1);
  await app.call('rec_stop');
  assert.equal(streams((await saved(app)).video)[0].codec_name, 'h264');
});

test('a computer without a microphone records its screen, also without the main window, and says what is missing', async (t) => {
  const app = await start(t, {}, { env: { PULSE_SERVER: process.env.KORVEL_ROOM } });
  await app.call('rec_start_region', { x: 0, y: 0, w: 200, h: 200 });
  await app.event('call:warning', ({ kind }) => kind === 'mic_denied');
  const file = await running(app);
  await app.pressClose(); // to have the window out of the picture
  await until(async () => !(await app.windows()).includes('main'), 'the window to go');
  await filmed(file('video.mp4'), 1.5);
  await app.call('rec_stop');
  assert.equal(streams((await saved(app)).video)[0].width, 200);
});

// As on a FAT32 stick, but there it takes 4 GB.
test('a video that its disk cannot hold is told about, and waits', async (t) => {
  const home = newHome(t);
  const [stick, bin] = ['stick', 'bin'].map((name) => join(home, name));
  [stick, bin].forEach((folder) => mkdirSync(folder));
  writeFileSync(join(bin, 'ffprobe'), `#!/bin/sh\nexec ${which('ffprobe')} "$@"\n`, { mode: 0o755 });
  writeFileSync(join(bin, 'ffmpeg'), `#!/bin/sh
    for last; do :; done
    case "$(readlink -f "\${last#file:}")" in ${stick}/*) echo 'av_interleaved_write_frame(): File too large' >&2; exit 1;; esac
    exec ${which('ffmpeg')} "$@"\n`, { mode: 0o755 });
  const env = { PATH: `${bin}:${process.env.PATH}` };
  const app = await start(t, { dir: stick }, { home, env });
  await app.call('rec_start_region', { x: 0, y: 0, w: 200, h: 200 });
  await filmed((await running(app))('video.mp4'), 1.5);
  await app.call('rec_stop');
  assert.equal((await app.event('call:saved')).payload.video_too_large, true);
  await app.call('set_config_value', { key: 'recording.dir', value: '' });
  await app.stop();

  const told = await hearNotices(t);
  await Korvel.start(t, { home, env, page: false });
  await told(`«${stick}» не хранит таких больших файлов`);
});

test('a start that can only fail says why, and a call then is recorded as sound', async (t) => {
  const app = await start(t, { dir: '/no/such/folder' });
  const area = { x: 0, y: 0, w: 200, h: 200 };
  await assert.rejects(app.call('rec_start_region', { ...area, w: 63 }), /Область слишком маленькая/);
  await assert.rejects(app.call('rec_start_region', area), /Папки для записей нет/);
  await app.call('rec_start_screen', { monitor: 123456 });
  await app.logged('запись экрана не началась: Этого экрана больше нет');
  await shown('main');  // it had gone out of the picture

  await app.call('calls_start_video');
  assert.equal((await app.event('call:started')).payload.video, false);
  await app.event('call:warning', ({ kind }) => kind === 'video_failed');
  await app.call('calls_stop');
  await app.event('call:finished');

  const refused = join(app.home, '50%');
  mkdirSync(refused);
  for (const key of ['recording.dir', 'video.export_dir']) {
    await assert.rejects(app.call('set_config_value', { key, value: refused }), /есть знак «%»/);
  }
  await app.call('set_config_value', { key: 'recording.dir', value: '' });
  await app.call('calls_start_video');
  assert.equal((await app.event('call:started')).payload.mode, 'screen');
  await app.stop();

  const wayland = await start(t, {}, { env: { WAYLAND_DISPLAY: 'wayland-0', GDK_BACKEND: 'x11' } });
  await assert.rejects(wayland.call('rec_start_region', area), /В сеансе Wayland экран не записывается/);
});
