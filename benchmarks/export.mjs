// Export and playback in the real program, which must be a build with the test socket. Runs inside tools/session.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { availableParallelism, tmpdir } from 'node:os';
import { join } from 'node:path';

import { Korvel, click, removeHome, until } from '../tests/e2e/korvel.mjs';
import { ffmpeg, which } from '../tests/e2e/programs.mjs';
import { NUMBERING, SHOWN_NUMBER, UNPLAYABLE, addRecord, plainJob } from '../tests/e2e/videos.mjs';
import { compare, sized, value } from './measure.mjs';

const SECONDS = sized(120, 4);
const ROUNDS = sized(3, 1);
const LENGTH = sized(120, 30); // of the video that needs converting
const PLACE = LENGTH - 20;
const [W, H] = [1920, 1080];
const home = mkdtempSync(join(tmpdir(), 'korvel-bench-'));
const [video, bin, runs, result] = ['Запись.mp4', 'bin', 'runs', 'result.mp4'].map((name) => join(home, name));

async function seconds(work) {
  const start = performance.now();
  await work();
  return (performance.now() - start) / 1000;
}

function makeRecording(app) {
  const quickly = ['-preset', 'ultrafast', '-g', '60'];
  ffmpeg('-f', 'lavfi', '-i', `testsrc2=s=${W}x${H}:r=30:d=${SECONDS}`, '-f', 'lavfi', '-i', `anoisesrc=c=pink:d=${SECONDS}:a=0.1`,
    '-ac', '2', ...quickly, video);
  mkdirSync(join(home, '.korvel'));
  ffmpeg('-f', 'lavfi', '-i', `testsrc2=s=1280x720:r=30:d=${SECONDS}`, ...quickly, join(home, '.korvel/Запись.camera.mp4'));
  writeFileSync(join(home, '.korvel/Запись.camera.json'), JSON.stringify({ v: 1, w: 1280, h: 720, offset_ms: 0 }));
  const key = app.path('Созвоны/rec.wav');
  app.write('Созвоны/rec.wav', '');
  app.write('transcripts/rec.json', JSON.stringify({ key, kind: 'call', video, created_at: 1 }));
  return key;
}

/** Converter and probe, found first on the search path; while the file of runs is there, the converter notes its times. */
function timeConverters() {
  mkdirSync(bin);
  writeFileSync(join(bin, 'ffprobe'), `#!/bin/sh\nexec ${which('ffprobe')} "$@"\n`, { mode: 0o755 });
  writeFileSync(join(bin, 'ffmpeg'), `#!/bin/bash
    [ -e ${runs} ] || exec ${which('ffmpeg')} "$@"
    began=$EPOCHREALTIME; ${which('ffmpeg')} "$@"; status=$?
    echo "$began $EPOCHREALTIME" | tr , . >>${runs}; exit $status\n`, { mode: 0o755 });
}

/** Seconds during which at least one of the runs was under way. */
function busySeconds(runs) {
  let reached = 0;
  return runs.sort(([a], [b]) => a - b).reduce((sum, [from, to]) => {
    const alone = Math.max(0, to - Math.max(from, reached));
    reached = Math.max(reached, to);
    return sum + alone;
  }, 0);
}

const png = (w, h, colour) => ffmpeg('-f', 'lavfi', '-i', `color=${colour}:s=${w}x${h},format=rgba`, '-frames:v', '1', '-c:v', 'png',
  '-f', 'image2pipe', '-').toString('base64');

/** A pointer that never rests, and a zoom in and out every ten seconds. */
function dressed(job) {
  const frames = Array.from({ length: 30 * job.segments.reduce((ms, [from, to]) => ms + to - from, 0) / 1000 }, (_, frame) => frame);
  const zoomAt = (frame) => Math.max(0, Math.min(24, frame % 300, 150 - (frame % 300)));
  return {
    ...job,
    content: { x: 112, y: 64, w: 1696, h: 952 },
    backdrop_png: png(W, H, 'navy'),
    mask_png: png(1696, 952, 'white'),
    camera: frames.filter((frame) => !frame || zoomAt(frame) !== zoomAt(frame - 1))
      .map((frame) => [frame, 16 * zoomAt(frame), 8 * zoomAt(frame), W - 32 * zoomAt(frame), H - 18 * zoomAt(frame)]),
    cursor: { png: png(512, 512, 'white'), track: frames.map((frame) => [frame, (7 * frame) % W, (3 * frame) % H, 48, 1]) },
    webcam: { x: 1600, y: 760, w: 280, h: 280, crop: [280, 0, 720, 720], mask_png: png(280, 280, 'white') },
  };
}

async function exportsAgainstTheConverter(app, job) {
  const ended = (id) => app.event('video:export', (event) => event.id === id && ['done', 'error', 'cancelled'].includes(event.state));
  const exported = (sent) => seconds(async () => {
    const { payload } = await ended(await app.call('video_export_start', { job: sent }));
    if (payload.state !== 'done') throw new Error(app.log());
  });
  const [[from, to]] = job.segments;
  const threads = String(Math.max(1, Math.min(4, availableParallelism() - 1)));
  const bare = () => seconds(() => execFileSync('nice', ['-n', '10', 'ffmpeg', '-v', 'error', '-y', '-ss', `${from}ms`, '-t', `${to - from}ms`,
    '-i', video, '-c:v', 'libx264', '-preset', 'veryfast', '-crf', '20', '-profile:v', 'high', '-threads', threads, '-pix_fmt', 'yuv420p',
    '-g', '60', '-c:a', 'aac', '-b:a', '160k', '-movflags', '+faststart', result]));
  const times = { ours: [], bare: [] };
  for (let i = 0; i < ROUNDS; i += 1) { // in turns; the best round is the one that other programs disturbed least
    times.bare.push(await bare());
    times.ours.push(await exported(job));
  }
  compare(`a cut of ${(to - from) / 1000} s in 1080p`, Math.min(...times.ours), Math.min(...times.bare), 's', 1.15);

  const rich = dressed(job);
  writeFileSync(runs, '');
  const whole = await exported(rich);
  const converting = busySeconds(readFileSync(runs, 'utf8').trim().split('\n').map((line) => line.split(' ').map(Number)));
  rmSync(runs);
  compare('with backdrop, zoom, pointer and camera', whole, converting, 's', 1.1);
  value('  times real time', (to - from) / 1000 / whole, '×');

  const id = await app.call('video_export_start', { job: rich });
  await app.event('video:export', (event) => event.id === id && event.state === 'running');
  value('a cancel takes effect', 1000 * await seconds(() => app.call('video_export_cancel', { id }).then(() => ended(id))), 'ms', 300);
}

/** Sent by the page itself: 30 MiB of pictures and as much of a pointer's rows. */
async function largeJob(app, job) {
  const longest = await app.evaluate(`(async () => {
    const track = Array.from({ length: 1_430_000 }, (_, frame) => [frame, frame % 1920, frame % 1080, 48, 1]);
    const job = { ...${JSON.stringify(job)}, frames: 1, cursor: { png: '', track }, backdrop_png: 'x'.repeat(30 << 20) };
    let answered = false, longest = 0, last = performance.now();
    korvel.invoke('video_export_start', { job }).catch(() => { answered = true; });
    for (; !answered; last = performance.now()) {
      await fetch('./tokens.css'); // is answered by the program's main thread
      longest = Math.max(longest, performance.now() - last);
    }
    return longest;
  })()`);
  value('a job of 60 MiB holds the window up', longest, 'ms', 250);
}

async function playback(app) {
  // In a new home folder the web view first lists its decoders.
  await app.evaluate('document.createElement("video").canPlayType("video/mp4")');
  value('a video that needs converting: first frame', await seconds(async () => {
    await click(app, 'button.nm', UNPLAYABLE.name);
    await click(app, '.play');
    await until(async () => await app.evaluate(SHOWN_NUMBER) !== null);
  }), 's', 1.5);
  await click(app, '.play');
  value('  a seek', await seconds(async () => {
    await app.evaluate(`void (document.querySelector("video").currentTime = ${PLACE})`);
    await until(async () => await app.evaluate(SHOWN_NUMBER) > 30 * PLACE - 10);
  }), 's', 1.5);
}

const seed = new Korvel(home);
const key = makeRecording(seed);
ffmpeg('-f', 'lavfi', '-i', `color=gray:s=1280x720:r=30:d=${LENGTH},${NUMBERING}`, '-f', 'lavfi', '-i', `sine=d=${LENGTH}`, ...UNPLAYABLE.options,
  join(home, UNPLAYABLE.name));
addRecord(seed, join(home, UNPLAYABLE.name), LENGTH);
timeConverters();
const app = await Korvel.start({ after() {} }, { home, settings: {}, env: { PATH: `${bin}:${process.env.PATH}` } });
try {
  const job = { ...plainJob(key, W, H, [[1000, 1000 * SECONDS - 1000]]), dest_path: result };
  await playback(app);
  await exportsAgainstTheConverter(app, job);
  await largeJob(app, job);
} finally {
  await removeHome(home);
}
