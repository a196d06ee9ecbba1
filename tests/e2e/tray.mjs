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
  const menu = (name, method, ...args) =>
    call(name, '/org/ayatana/NotificationItem/app_korvel_Korvel/Menu', `com.canonical.dbusmenu.${method}`, ...args);
  const layoutOf = (name) => {
    try {
      const isOurs = ask('GetConnectionUnixProcessID', name).includes(`uint32 ${app.child.pid},`);
      return isOurs ? menu(name, 'GetLayout', '0', '-1', '[]') : '';
    } catch { return ''; }  // the one who asked for the names has gone already, or a program that is starting has no menu yet
  };
  // The program may have more than one connection: it keeps the desktop awake by another, which has no menu.
  for (const name of ask('ListNames').match(/:[\d.]+/g)) {
    const items = new Map([...layoutOf(name).matchAll(/\((\d+), {'label': <'(.*?)'>/g)].map(([, id, text]) => [text, id]));
    if (items.size) return { texts: [...items.keys()], choose: (text) => menu(name, 'Event', items.get(text), 'clicked', '<0>', '0') };
  }
  return { texts: [] };
}
