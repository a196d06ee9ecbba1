// call.mjs BUILD: how long the real program's badge takes to paint a line after its event. bench_call then adds
// that to its own figure, and measures the rest.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { Korvel, ROOT, newHome, until } from '../../tests/e2e/korvel.mjs';
import { speak } from '../../tests/e2e/microphone.mjs';
import { press } from '../../tests/e2e/panels.mjs';

const build = process.argv[2];
const SPEECH = join(ROOT, 'tests/data/espeak-speech');

// A timer that is set in a frame runs when that frame is painted.
const NOTE_PAINTS = `window.painted = [];
  new MutationObserver(() => requestAnimationFrame(() => setTimeout(() => painted.push(Date.now()))))
    .observe(document.getElementById('script'), { childList: true })`;

async function slowestPaint(t) {
  const app = await Korvel.start(t, {
    home: newHome(t, join(SPEECH, 'models')), args: ['--autostart'], page: false,
    settings: { model: { asr_model: 'dornvik/gigaam-v3-onnx' } }, env: { KORVEL_RESOURCES: join(SPEECH, 'resources') },
  });
  const sent = [];
  app.socket.on('data', (text) => text.includes('"call:line"') && sent.push(Date.now()));
  await app.call('calls_start', { appName: null });
  await press(app, 'call', 'Показать текст разговора');
  await app.evaluate(`${NOTE_PAINTS}, true`, 'call');
  await speak(t, join(SPEECH, 'samples/5-dialogue-two.wav'));
  const times = sent.slice();
  if (!times.length) throw new Error('no line was recognised');
  await until(async () => await app.evaluate('painted.length', 'call') >= times.length, 'the lines on the badge');
  const painted = await app.evaluate('painted', 'call');
  return Math.max(...times.map((time, line) => painted[line] - time));
}

const endings = [];
const badge = await slowestPaint({ after: (ending) => endings.push(ending) }).finally(async () => {
  for (const ending of endings) await ending();
});
process.exitCode = spawnSync(join(build, 'bench/bench_call'), [String(badge)], { stdio: 'inherit' }).status ?? 1;
