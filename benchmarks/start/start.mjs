// Start-up and idling of the real program. Runs inside tools/session with the folder of the built programs.
import { spawn, execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

import { NOTES_SEEN, until } from '../../tests/e2e/korvel.mjs';
import { compare, memory, processorTime, sized, value } from '../measure.mjs';

const build = process.argv[2];
const program = join(build, 'korvel');
const trayHost = fileURLToPath(new URL('../../tests/support/tray_host.py', import.meta.url));
const ROUNDS = sized(11, 1);
const SETTLING_SECONDS = sized(25, 0); // a tray is awaited, the orb's page loads, and collects the garbage of that
const IDLE_SECONDS = sized(30, 1);

const home = mkdtempSync(join(tmpdir(), 'korvel-bench-'));
const data = join(home, 'Library/Application Support/Korvel');
mkdirSync(data, { recursive: true });
const configure = (dictation) => writeFileSync(join(data, 'config.json'), JSON.stringify({
  onboarding: { completed: true }, ui: { notes_seen: NOTES_SEEN }, dictation: { enabled: dictation },
  calls: { enabled: true, rules: { chromium: 'ask' } },
}));
const env = { ...process.env, HOME: home };

const firstPaint = (command) => Number(execFileSync(join(build, 'bench/bench_first_paint'), [command], { env, encoding: 'utf8' }));

// Something plays meanwhile, so that the call detector has a program to look at.
async function idling({ dictation = false, tray = true }) {
  configure(dictation);
  const host = tray && spawn('/usr/bin/python3', [trayHost], { stdio: ['ignore', 'pipe', 'inherit'] });
  if (host) await once(host.stdout, 'data');
  const music = spawn('pacat', ['/dev/zero'], { stdio: 'ignore' });
  const child = spawn(program, ['--autostart'], { env, stdio: 'ignore' });
  await sleep(SETTLING_SECONDS * 1000);
  const before = processorTime(child.pid);
  await sleep(IDLE_SECONDS * 1000);
  const percent = (processorTime(child.pid) - before) / IDLE_SECONDS;
  const megabytes = memory(child.pid);
  await until(() => execFileSync('pactl', ['list', 'clients'], { encoding: 'utf8' }).includes(`"${child.pid}"`),
    'the call detector to ask the sound server');
  child.kill('SIGTERM');
  music.kill('SIGTERM');
  await once(child, 'exit');
  if (host) host.kill();
  return { percent, megabytes };
}

configure(true);
const times = { korvel: [], empty: [] };
for (let i = 0; i < ROUNDS; i += 1) {  // in turns, so that a busy machine slows both
  times.empty.push(firstPaint(join(build, 'bench/bench_empty_window')));
  times.korvel.push(firstPaint(program));
}
// The best round is the one that other programs disturbed least.
const [ours, empty] = [Math.min(...times.korvel), Math.min(...times.empty)];
compare('from start to the first page', ours, empty, 'ms', 1.4);
for (const [place, tray] of [['in the tray', true], ['minimised, without a tray', false]].slice(0, sized(2, 1))) {
  value(`waiting ${place}, memory`, (await idling({ tray })).megabytes, 'MB', 90);
  const { percent, megabytes } = await idling({ tray, dictation: true });
  value('  with dictation on, whose orb is kept ready', megabytes, 'MB');
  value('  with dictation and detector on, of one core', percent, '%', 0.5);
}
