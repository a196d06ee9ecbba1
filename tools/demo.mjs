// ./run --demo: a sample conversation is transcribed before your eyes, with small speech models that understand a
// speech synthesiser. The program runs with a home folder of its own in .cache/demo. The text also goes to the terminal;
// without a screen to look at, pictures of the window are saved.
import { cpSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

import { Korvel, ROOT } from '../tests/e2e/korvel.mjs';

const SPEECH = join(ROOT, 'tests/data/espeak-speech');
const home = join(ROOT, '.cache/demo');
const unseen = Boolean(process.env.KORVEL_SESSION);

rmSync(home, { recursive: true, force: true });
mkdirSync(home, { recursive: true });
cpSync(join(SPEECH, 'models'), join(home, 'Library/Application Support/Korvel/models'), { recursive: true });
const file = join(home, 'Планёрка.wav');
cpSync(join(SPEECH, 'samples/6-dialogue-three.wav'), file);

const ends = [];
const app = await Korvel.start({ after: (end) => ends.push(end) }, {
  home, tray: false, env: { KORVEL_RESOURCES: join(SPEECH, 'resources') },
  settings: { onboarding: { completed: true }, model: { asr_model: 'dornvik/gigaam-v3-onnx' }, output: { dest: 'near' } },
});
const picture = async () => {
  if (!unseen) return;
  await sleep(8000); // notices have gone by then
  await app.evaluate(`document.querySelector('.scroll')?.scrollTo(0, 0)`);
  await app.snapshot(join(home, 'window.png'));
  console.log(`Снимок окна: ${join(home, 'window.png')}`);
};

console.log(`Расшифровываю ${file}\n`);
await app.call('enqueue_paths', { paths: [file] });
const { payload: record } = await app.event('job:done', ({ key }) => key === file, 120_000);
const time = (seconds) => new Date(seconds * 1000).toISOString().slice(14, 19);
for (const { start, speaker, text } of record.utterances) console.log(`[${time(start)}] ${record.names[speaker]}: ${text}`);

const subtitles = await app.call('export_transcript', {
  fmt: 'srt', path: join(home, 'Планёрка'), utterances: record.utterances, names: record.names,
  options: { durationSec: record.duration_sec, title: 'Планёрка', withTimecodes: true, summary: null },
});
console.log(`\nТекст: ${record.saved_md}\nСубтитры: ${subtitles}`);
await picture();

if (!unseen) {
  console.log('\nЗакройте программу, чтобы закончить.');
  await app.ended();
}
for (const end of ends) await end();
