import { execFileSync } from 'node:child_process';

/** The program's tray menu, as the desktop uses it over the message bus. */
export function trayMenu(app) {
  const call = (dest, path, method, ...args) => execFileSync('gdbus',
    ['call', '--session', '--dest', dest, '--object-path', path, '--method', method, '--', ...args], { encoding: 'utf8', stdio: 'pipe' });
  const ask = (method, ...args) => call('org.freedesktop.DBus', '/', `org.freedesktop.DBus.${method}`, ...args);
  const isOurs = (name) => {
    try {
      return ask('GetConnectionUnixProcessID', name).includes(`uint32 ${app.child.pid},`);
    } catch { return false; }  // the one who asked for the names has gone already
  };
  const name = ask('ListNames').match(/:[\d.]+/g).find(isOurs);
  const menu = (method, ...args) =>
    call(name, '/org/ayatana/NotificationItem/app_korvel_Korvel/Menu', `com.canonical.dbusmenu.${method}`, ...args);
  let layout = '';
  try {
    layout = menu('GetLayout', '0', '-1', '[]');
  } catch { /* no items: a program that is starting isn't on the bus with its menu yet */ }
  const items = new Map([...layout.matchAll(/\((\d+), {'label': <'(.*?)'>/g)].map(([, id, text]) => [text, id]));
  return { texts: [...items.keys()], choose: (text) => menu('Event', items.get(text), 'clicked', '<0>', '0') };
}
