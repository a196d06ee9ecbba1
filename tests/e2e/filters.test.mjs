// Sound filters and other makers' effects, as the pages use them.
import assert from 'node:assert/strict';
import { copyFileSync, existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { test } from 'node:test';

import { Korvel, PROGRAM, until } from './korvel.mjs';
import { speak } from './microphone.mjs';
import { ffmpeg, run, windowNamed, xdotool } from './programs.mjs';
import { filmed } from './screen.mjs';
import { plainJob } from './videos.mjs';

// Effects of tests/vst_host/plugin.
const [PLAIN, CRASHING, HANGING] = [1, 5, 6];

/** The left channel of a file's sound. */
function samples(file) {
  const bytes = ffmpeg('-i', file, '-af', 'pan=mono|c0=c0', '-ar', 48000, '-f', 'f32le', '-');
  return new Float32Array(Uint8Array.from(bytes).buffer);
}
const peak = (sound) => sound.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
const near = (value, wanted, what) => assert.ok(Math.abs(value / wanted - 1) < 0.05, `${what}: ${value}, not ${wanted}`);

async function start(t, options) {
  const app = await Korvel.start(t, { env: { KORVEL_PLUGIN_LIBRARY: '/nonexistent' }, ...options });
  mkdirSync(join(app.home, '.vst'), { recursive: true });
  copyFileSync(join(dirname(PROGRAM), 'tests/misbehaving.so'), join(app.home, '.vst/own.so'));
  return app;
}

const own = (app, id, effect) => ({
  id, type: 'vst3', name: 'Свой', path: join(app.home, '.vst/own.so'), cid: `565354320000000${effect}${'0'.repeat(16)}`,
});

/** Twelve seconds whose mix, computer's sound and microphone are tones with the peaks 0.4, 0.2 and 0.1. */
function addRecording(app) {
  const key = app.path('Созвоны/Запись.wav'), video = join(app.home, 'Запись.mov');
  const tone = (peak, layout) => ['-f', 'lavfi', '-i', `aevalsrc=${peak}*sin(2*PI*440*t):s=48000:c=${layout}`];
  ffmpeg('-f', 'lavfi', '-i', 'color=s=320x180:r=5', ...tone(0.4, 'stereo'), ...tone(0.2, 'stereo'), ...tone(0.1, 'mono'),
    ...[0, 1, 2, 3].flatMap((input) => ['-map', input]), '-t', 12, '-c:a', 'pcm_s16le', video);
  mkdirSync(dirname(key), { recursive: true });
  app.write('transcripts/1-Запись.json', JSON.stringify({ key, file: 'Запись', kind: 'call', created_at: 1, video, utterances: [] }));
  return key;
}

/** A tone with the peak 0.4 goes into the microphone from now to the end of the test. */
async function hum(t, app) {
  const tone = join(app.home, 'tone.wav');
  ffmpeg('-f', 'lavfi', '-i', 'aevalsrc=0.4*sin(2*PI*440*t):s=48000', '-t', 180, tone);
  speak(t, tone);
  await app.call('mic_monitor_start');
  await app.event('mic:level', ({ level }) => level > 0.3);
  await app.call('mic_monitor_stop');
}

test('a piece of each track is heard with its filters', async (t) => {
  const app = await start(t);
  const key = addRecording(app);
  const preview = (track, filters, atMs = 0) => app.call('audio_filters_preview', { key, track, filters, atMs });

  const quieter = [{ id: 'a', type: 'gain', db: -6 }, own(app, 'b', PLAIN), { id: 'c', type: 'gain', db: 30, on: false }];
  for (const [track, level] of [['mix', 0.4], ['sys', 0.2], ['mic', 0.1]]) {
    const sound = samples((await preview(track, quieter)).path);
    assert.equal(sound.length, 480_000);
    near(peak(sound), level / 4, track);
  }
  const { path } = await preview('mic', [], 99_000);
  const seconds = await app.evaluate(`new Promise((done, fail) => {
    const audio = new Audio(korvel.fileUrl(${JSON.stringify(path)}, 'kvvideo'));
    Object.assign(audio, { onloadedmetadata: () => done(audio.duration), onerror: () => fail(audio.error.message) });
  })`);
  assert.equal(seconds, 1, 'the page plays the last second');

  assert.deepEqual(await preview('mic', [own(app, 'x', CRASHING)]), { id: 'x', error: 'Плагин «Свой» упал при обработке звука.' });
  assert.deepEqual(await preview('mic', [{ ...own(app, 'y', PLAIN), path: '/usr/lib/vst/ZamEQ2-vst.so' }]),
    { id: 'y', error: 'Плагин «Свой» не найден в папке плагинов.' });
  await assert.rejects(preview('mic', [{ id: 'a' }]), /Фильтры не читаются/);
  await assert.rejects(preview('../mic', []), /Дорожка не найдена/);

  const older = preview('mic', [own(app, 'h', HANGING)]);
  await until(() => readdirSync(dirname(path)).some((name) => name.startsWith('run-')));
  for (let i = 0; i < 5; i += 1) assert.ok((await preview('mic', [], 11_000)).path);
  assert.deepEqual(await older, { cancelled: true });
  assert.equal(readdirSync(dirname(path)).length, 8, 'the newest pieces stay, and nothing else');

  await app.stop();
  await start(t, { home: app.home });
  await until(() => !existsSync(dirname(path)), 'the next start to remove the pieces');
});

test('the default filters are tried on a few seconds of the microphone', async (t) => {
  const app = await start(t);
  const preview = (track, filters) => app.call('audio_filters_preview', { key: ':defaults', track, filters, atMs: 0 });
  await assert.rejects(preview('mic', []), /Сначала нажмите «Проверить»/);

  await hum(t, app);
  assert.deepEqual(await app.call('filters_test_record', { secs: 2 }), { mic: true, sys: true, secs: 2 });
  const plain = samples((await preview('mic', [])).path);
  assert.ok(peak(plain) > 0.3);
  assert.equal(plain.length, 96_000);
  near(peak(samples((await preview('mic', [{ id: 'a', type: 'gain', db: -20 }])).path)), peak(plain) / 10, 'filtered');
  assert.equal(peak(samples((await preview('sys', [])).path)), 0);

  writeFileSync(app.path('work/filter-test/mic.wav'), 'RIFF');
  await assert.rejects(preview('mic', []), /Запись «Проверить» не читается/);

  const isGone = () => !existsSync(app.path('work/filter-test'));
  await app.call('set_config_value', { key: 'dictation.enabled', value: true });  // the program outlives its window
  await app.pressClose();
  await until(isGone, 'the recording to go with the window');
  app.write('work/filter-test/mic.wav', '');
  await app.stop();
  assert.ok(isGone());
  app.write('work/filter-test/mic.wav', '');
  await start(t, { home: app.home });
  await until(isGone, 'what a killed run has left to go');
});

test("a knob turned in a plug-in's own window is heard in the export; a window whose program is gone still saves", async (t) => {
  const app = await start(t);
  const key = addRecording(app);
  copyFileSync('/usr/lib/vst/ZaMaximX2-vst.so', join(app.home, '.vst/maximiser.so'));
  const { plugins, failed } = await app.call('vst_list', { force: false });
  assert.deepEqual(failed, []);
  const { path, cid, name } = plugins.find((plugin) => plugin.name === 'ZaMaximX2');
  const heard = (state) => app.event('vst:edit', (event) => event.state === state);
  const exported = async (filter) => {
    const job = { ...plainJob(key, 320, 180, [[0, 2000]]), fps: 5, audio: 'mic', filters: { mic: [filter] }, dest_path: join(app.home, `${filter.id}.mp4`) };
    const id = await app.call('video_export_start', { job });
    return (await app.event('video:export', (event) => event.id === id && ['done', 'error'].includes(event.state))).payload;
  };

  await app.call('vst_edit', { key, track: 'mic', id: 'a', path, cid, name });
  assert.deepEqual((await heard('open')).payload, { key, track: 'mic', id: 'a', state: 'open', error: null });
  const window = await until(() => windowNamed('korvel-plugin', '--classname'), 'the plug-in\'s window');
  await until(() => {
    const own = /^ +(0x\w+)/m.exec(run('xwininfo', '-children', '-id', window));
    return own && run('xwininfo', '-id', own[1]).includes('IsViewable');
  }, 'the plug-in to show itself');
  xdotool('windowactivate', '--sync', window, 'mousemove', '--window', window, 213, 68, 'mousedown', 1, 'mousemove_relative', 0, 100, 'mouseup', 1);
  await heard('saved');
  await app.call('vst_edit_close_all');
  await heard('closed');
  assert.equal(await app.call('vst_state_copy', { fromKey: key, fromId: 'a', toKey: key, toId: 'b' }), true);
  const done = await exported({ id: 'b', type: 'vst3', path, cid, name });
  near(peak(samples(done.path).subarray(24_000, 72_000)), 0.1 * 10 ** (-15 / 20), 'the export');
  assert.deepEqual((await exported(own(app, 'x', CRASHING))).filter, { track: 'mic', id: 'x', crashed: true });

  await app.call('vst_edit', { key, track: 'mic', id: 'c', path, cid, name });
  await heard('open');
  app.child.kill('SIGKILL');
  await until(() => app.exists('Созвоны/Запись.video-vst-c.state'), 'the window to save and close by itself');
});

test('a plug-in crashes in the middle of a recording, and the track goes on without it', async (t) => {
  const settings = { recording: { countdown: false, open_editor: false, quality: 'economy' }, audio: { live_filters: true } };
  const app = await start(t, { settings });
  const chain = [{ id: 'a', type: 'invert' }, own(app, 'b', CRASHING)];
  app.write('video-defaults/defaults.json', JSON.stringify({ sound: { filters: { mic: chain } } }));
  await hum(t, app);

  await app.call('rec_start_region', { x: 0, y: 0, w: 320, h: 240 });
  const { key } = (await app.event('history:added', (record) => record.in_progress)).payload;
  await app.logged('живые фильтры: Плагин «Свой» упал');
  await filmed(key.replace(/wav$/, 'video.mp4'), 4);
  await app.call('rec_stop');
  const { video, mic_live: live } = (await app.event('history:added', (record) => !record.in_progress && !record.video_pending)).payload;
  assert.deepEqual([live.reason, live.id, live.chain], ['Плагин «Свой» упал', 'b', chain]);

  // The plug-in halves the sound for as long as it lives.
  const [track, clean] = ['mic.m4a', 'mic.clean.m4a'].map((ending) => samples(join(dirname(video), '.korvel', basename(video).replace(/mp4$/, ending))));
  const gains = [];
  for (let at = 0; at + 4800 < Math.min(track.length, clean.length); at += 4800) {
    const [heard, said] = [track, clean].map((sound) => Math.hypot(...sound.subarray(at, at + 4800)));
    if (said > 10) gains.push(heard / said);
  }
  assert.ok(Math.min(...gains) > 0.45, String(gains));
  near(gains.at(-1), 1, 'the end');
});
