import { spawn } from 'node:child_process';
import { until } from './korvel.mjs';

/** Listens to what programs tell through the desktop's notifications; `await told(text)` waits for one that holds the text. */
export async function hearNotices(t) {
  const bus = spawn('dbus-monitor', ['--session', 'member=Notify']);
  t.after(() => bus.kill('SIGKILL'));
  let heard = '';
  bus.stdout.setEncoding('utf8').on('data', (text) => { heard += text; });
  await until(() => heard.includes('NameLost'), 'the monitor of the bus');
  return (text) => until(() => heard.includes(text), `the notification "${text}"`);
}
