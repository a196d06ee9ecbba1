// The program with tiny models, and files with spoken words for it.
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before } from 'node:test';

import { Korvel, ROOT, removeHome } from './korvel.mjs';

export const TINY = join(ROOT, 'tests/data/tiny-speech');
export const GIGAAM = 'dornvik/gigaam-v3-onnx';
export const SETTINGS = {
  onboarding: { completed: true }, model: { asr_model: GIGAAM }, sounds: { enabled: false }, ui: { start_minimized: true },
};

/** A.wav: fifteen seconds, three voices; B.wav: two of them; V.mkv: A.wav with a picture of odd height. */
export const sounds = mkdtempSync(join(tmpdir(), 'korvel-sounds-'));
before(() => {
  const speak = (name, scene) => execFileSync('python3',
    [join(ROOT, 'tests/tools/make_tiny_speaker_models.py'), 'wav', join(sounds, name), ...scene.split(' ')]);
  speak('A.wav', '~0.5 2:1,2 ~0.5 1:3,4,5 ~0.5 2:6,7,8 ~3.5 1:9,10 ~1 2:11,12 ~1 3:13,14,15 ~0.5');
  speak('B.wav', '~0.3 1:5,6,7 ~0.5 2:3,4');
  speak('silence.wav', '~1');
  speak('other.wav', `1:${'23,24,25,26,'.repeat(15).slice(0, -1)}`);
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=size=642x482:rate=25:duration=15', '-i', join(sounds, 'A.wav'),
    '-vf', 'format=yuv420p,crop=642:481:exact=1', '-map', '0:v', '-map', '1:a', '-map', '1:a', '-c:v', 'ffv1', '-c:a', 'pcm_s16le',
    join(sounds, 'V.mkv')]);
});
after(() => rmSync(sounds, { recursive: true, force: true }));

/** The program with the tiny models and an own folder for the user's files. */
export async function start(t, { settings = {}, page = false, ...options } = {}) {
  const home = options.home || mkdtempSync(join(tmpdir(), 'korvel-jobs-'));
  const data = join(home, 'Library/Application Support/Korvel');
  if (!options.home) {
    mkdirSync(join(home, 'media'));
    cpSync(join(TINY, 'models'), join(data, 'models'), { recursive: true });
    t.after(() => removeHome(home));
  }
  const app = await Korvel.start(t, {
    ...options, home, page, settings: options.home ? undefined : { ...SETTINGS, ...settings },
    env: { KORVEL_RESOURCES: join(TINY, 'resources'), ...options.env }, args: ['--autostart'],
  });
  app.media = (name, copied = name) => {
    const file = join(home, 'media', name);
    if (!existsSync(file)) cpSync(join(sounds, copied), file);
    return file;
  };
  app.seen = () => app.events.filter(({ event }) => event.startsWith('job:'));
  app.process = async (...files) => {
    await app.call('enqueue_paths', { paths: files });
    const results = [];
    for (const file of files) results.push((await app.event('job:done', ({ key }) => key === file)).payload);
    return results;
  };
  app.record = async (file) => (await app.call('history_list')).find(({ key }) => key === file);
  return app;
}

/** As much sound again at the end of a WAV. */
export function grow(file) {
  const bytes = readFileSync(file);
  const grown = Buffer.concat([bytes, bytes.subarray(44)]);
  grown.writeUInt32LE(grown.length - 8, 4);
  grown.writeUInt32LE(grown.length - 44, 40);
  writeFileSync(file, grown);
}

export async function correct(app, key) {
  const { names, utterances } = await app.record(key);
  await app.call('update_history', { key, names, utterances: [{ ...utterances[0], text: 'исправлено' }, ...utterances.slice(1)] });
}
