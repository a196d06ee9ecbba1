// Start-up and idling of the real program. Runs inside tools/session with the folder of the built programs.
import { spawn, execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

import { compare, value } from '../measure.mjs';

const build = process.argv[2];
const program = join(build, 'korvel');
const ROUNDS = 11;
const IDLE_SECONDS = 20;

const home = mkdtempSync(join(tmpdir(), 'korvel-bench-'));
const data = join(home, 'Library/Application Support/Korvel');
mkdirSync(data, { recursive: true });
writeFileSync(join(data, 'config.json'), JSON.stringify({
  onboarding: { completed: true }, ui: { notes_seen: '3.8' }, dictation: { enabled: true },
}));
const env = { ...process.env, HOME: home };

const firstPaint = (command) => Number(execFileSync(join(build, 'bench/bench_first_paint'), [command], { env, encoding: 'utf8' }));

async function idling() {
  const child = spawn(program, ['--autostart'], { env, stdio: 'ignore' });
  const ticks = () => readFileSync(`/proc/${child.pid}/stat`, 'utf8').split(') ')[1].split(' ').slice(11, 13)
    .reduce((sum, n) => sum + Number(n), 0);
  await sleep(5000);
  const before = ticks();
  await sleep(IDLE_SECONDS * 1000);
  const percent = (ticks() - before) / IDLE_SECONDS;  // a tick is 10 ms
  const memory = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${child.pid}/smaps_rollup`, 'utf8'))[1] / 1000;
  child.kill('SIGTERM');
  return { percent, memory };
}

const times = { korvel: [], empty: [] };
for (let i = 0; i < ROUNDS; i += 1) {  // in turns, so that a busy machine slows both
  times.empty.push(firstPaint(join(build, 'bench/bench_empty_window')));
  times.korvel.push(firstPaint(program));
}
// The best round is the one that other programs disturbed least.
const [ours, empty] = [Math.min(...times.korvel), Math.min(...times.empty)];
compare('from start to the first page', ours, empty, 'ms', 1.4);
const { percent, memory } = await idling();
value('waiting in the tray, of one core', percent, '%', 0.5);
value('waiting in the tray, memory', memory, 'MB', 90);
