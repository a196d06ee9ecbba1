import { spawn } from 'node:child_process';

const HOLD = `
import fcntl, signal, sys, time
signal.signal(signal.SIGIO, lambda *_: print("awaited", flush=True))
file = open(sys.argv[1], "r+")
while True:
    try:
        fcntl.fcntl(file, fcntl.F_SETLEASE, fcntl.F_WRLCK)
        break
    except BlockingIOError:  # somebody still reads it
        time.sleep(0.01)
print("held", flush=True)
sys.stdin.read()`;

/**
 * Puts the file on a disk that doesn't answer: whoever opens it waits until `answer()`, or for the 45 s that the system allows.
 * `awaited` resolves once somebody does.
 */
export async function silence(t, path) {
  const holder = spawn('/usr/bin/python3', ['-c', HOLD, path], { stdio: ['pipe', 'pipe', 'inherit'] });
  t.after(() => holder.kill());
  const told = (word) => new Promise((done) => { holder.stdout.on('data', (text) => { if (`${text}`.includes(word)) done(); }); });
  const awaited = told('awaited');
  await told('held');
  return { awaited, answer: () => holder.stdin.end() };
}
