import { spawn } from 'node:child_process';

/**
 * Says a sound file (WAV, FLAC, Ogg) into the microphone of tools/session, in real time. None of it counts as the
 * computer's sound. Resolves at its end; the voice breaks off with the test.
 */
export function speak(t, file) {
  const room = process.env.KORVEL_ROOM;
  if (!room) throw new Error('no microphone: run the test in tools/session');
  const voice = spawn('paplay', [`--server=${room}`, '--latency-msec=500', file], { stdio: 'ignore' });
  t.after(() => voice.kill('SIGKILL'));
  return new Promise((done, fail) => {
    voice.on('error', fail).on('exit', (code) => (code ? fail(new Error(`${file} didn't play`)) : done()));
  });
}
