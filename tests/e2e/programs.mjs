// The other programs that tests and benchmarks call.
import { execFileSync, spawnSync } from 'node:child_process';

/** The bytes that it printed; throws when it fails. */
export const run = (program, ...args) => execFileSync(program, args.map(String), { maxBuffer: 1 << 30 });
export const ffmpeg = (...args) => run('ffmpeg', '-v', 'error', '-y', ...args);
export const xdotool = (...args) => String(run('xdotool', ...args)).trim();
export const which = (program) => String(run('which', program)).trim();

/** The numbers of the windows that show under this title, or of this class, one a line; '' for none. */
export function windowNamed(title, kind = '--name') {
  for (;;) {
    const { stdout, stderr } = spawnSync('xdotool', ['search', '--onlyvisible', kind, `^${title}$`]);
    if (!String(stderr).includes('X Error')) return String(stdout).trim();  // any window that closes ends the search
  }
}
