import { execFileSync } from 'node:child_process';

import { until } from './korvel.mjs';

const LIMIT_SEC = 120;

/** The program's tray menu, as the desktop uses it over the message bus, once it has the item. */
export const trayMenu = (app, item) => until(() => [readMenu(app)].find(({ texts }) => texts.includes(item)), `"${item}" in the tray`);

export const chooseInTray = async (app, item) => (await trayMenu(app, item)).choose(item);

function readMenu(app) {
  const call = (dest, path, method, ...args) => execFileSync('gdbus',
    ['call', '--session', '--timeout', LIMIT_SEC, '--dest', dest, '--object-path', path, '--method', method, '--', ...args], { encoding: 'utf8', stdio: 'pipe' });
  const ask = (method, ...args) => call('org.freedesktop.DBus', '/', `org.freedesktop.DBus.${method}`, ...args);
  const isOurs = (name) => {
    try {
      return ask('GetConnectionUnixProcessID', name).includes(`uint32 ${app.child.pid},`);
    } catch { return false; }  // the one who asked for the names has gone already
  };
  const name = ask('ListNames').match(/:[\d.]+/g).find(isOurs);
  if (!name) return { texts: [] };
  const menu = (method, ...args) =>
    call(name, '/org/ayatana/NotificationItem/app_korvel_Korvel/Menu', `com.canonical.dbusmenu.${method}`, ...args);
  let layout = '';
  try {
    layout = menu('GetLayout', '0', '-1', '[]');
  } catch { /* no items: a program that is starting isn't on the bus with its menu yet */ }
  const items = new Map([...layout.matchAll(/\((\d+), {'label': <'(.*?)'>/g)].map(([, id, text]) => [text, id]));
  return { texts: [...items.keys()], choose: (text) => menu('Event', items.get(text), 'clicked', '<0>', '0') };
}
