import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { chmodSync, copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';

import { openField } from './dictation.mjs';
import { startHosts } from './hosts.mjs';
import { Korvel, NOTES_SEEN, PROGRAM, ROOT, VERSION, click, newHome, until } from './korvel.mjs';
import { run, windowNamed, xdotool } from './programs.mjs';
import { silence } from './silent-file.mjs';
import { trayMenu } from './tray.mjs';

test('who asks for help gets it in the terminal, without a screen, too', () => {
  const { status, stdout } = spawnSync(PROGRAM, ['--help'], { encoding: 'utf8', env: {} });
  assert.deepEqual([status, stdout.split(' ')[0]], [0, 'korvel'], stdout);
});

test('a fresh start shows the page, leaves settings and log, and ends on SIGTERM', async (t) => {
  const app = await Korvel.start(t, { wizard: true });
  const { ui, ...settings } = app.settings();  // the page adds which release notes it has shown
  assert.deepEqual(settings, { ai: { prompts: [], prompts_migrated: 2 }, onboarding: { completed: false } });
  await app.logged('[INFO] интерфейс загрузился');
  assert.match(app.log(), /^\S+ \S+Z \[INFO\] первый запуск: чистая установка, показываем мастер\n.*\[INFO\] старт Korvel v/);
  assert.ok(app.log().includes(`старт Korvel v${VERSION} (`));
  assert.equal((await app.call('onboarding_status')).needed, true);
  assert.equal((await app.call('platform_info')).os, 'linux');
  assert.deepEqual(await app.windows(), ['main']);

  app.child.kill('SIGTERM');
  assert.equal(await app.ended(), 0);
});

test('calls are answered with the value or the reason', async (t) => {
  const app = await Korvel.start(t);
  assert.equal(await app.call('app_version'), VERSION);
  assert.deepEqual(await app.call('get_settings'), { clarity: 70, match_threshold: 75, num_speakers: 0 });
  for (const [name, args, window, error] of [
    ['App_version', {}, 'main', 'Command App_version not found'],
    ['rec_stop', {}, 'call', 'Command rec_stop not allowed by ACL'],
    ['history_search', {}, 'main',
      'invalid args `query` for command `history_search`: command history_search missing required key query'],
    ['set_config_value', { key: 'integrations', value: 1 }, 'main', 'ключ сохраняется отдельной командой'],
    ['plugin:store|load', {}, 'main', 'Command plugin:store|load not found'],
    ['request_permission', { id: 'Microphone' }, 'main', 'неизвестное разрешение «Microphone»'],
  ]) await assert.rejects(app.call(name, args, { window }), { message: error });

  await app.call('set_config_value', { key: 'ai.enabled', value: true });
  assert.equal(app.settings().ai.enabled, true);
  await app.call('storage_scan');
  const { payload } = await app.event('storage:done');
  assert.equal(payload.areas[0].id, 'logs');
});

test('the page saves before the window closes; the program stays in the tray or ends', async (t) => {
  const app = await Korvel.start(t, { settings: { dictation: { enabled: true } } });
  await until(() => app.log().includes('интерфейс загрузился'));
  await app.pressClose();
  await app.event('ui:close-requested');
  await until(async () => !(await app.windows()).includes('main'), 'the window to go');
  await app.logged('закрытие: интерфейс подтвердил запрос 1 (Window)');
  assert.equal(app.child.exitCode, null);

  assert.equal(await app.launch().exit, 0);  // a second launch
  await app.logged('окно поднято: второй запуск приложения');
  await until(async () => (await app.windows()).includes('main'), 'the window to come back');
  await until(() => app.log().split('интерфейс загрузился').length === 3, 'the new page');

  await app.call('set_dictation_enabled', { enabled: false });
  await until(() => app.pages().length === 1, 'the old page to be gone');
  const [page] = app.pages();
  process.kill(page, 'SIGSTOP');
  await app.pressClose();
  assert.equal(await app.launch().exit, 0);  // while it closes
  process.kill(page, 'SIGCONT');
  await until(() => app.log().split('интерфейс загрузился').length === 4, 'the window to come back');

  await app.pressClose();
  assert.equal(await app.ended(), 0);
});

test('who starts a newer version gets it unless the old one has its window open, and then reads so', async (t) => {
  const home = newHome(t), program = join(home, 'korvel');
  const install = () => copyFileSync(PROGRAM, program);
  install();
  let letModelCome;
  const hold = new Promise((done) => { letModelCome = done; });
  const hosts = await startHosts(t, { '/ours/v3/resolve/main/v3_e2e_ctc_vocab.txt': 'words' }, { hold, values: { gigaam_v3: 'ours/v3' } });
  const env = { ...hosts, KORVEL_RESOURCES: join(ROOT, 'resources') };
  const settings = { dictation: { enabled: true }, model: { asr_model: 'dornvik/gigaam-v3-onnx' } };
  const app = await Korvel.start(t, { home, program, env, settings });
  const starts = () => app.log().split('старт Korvel').length - 1;
  const launches = [];
  const launch = async () => {
    launches.push(app.launch());
    assert.equal(await launches.at(-1).exit, 0);
  };
  await launch();
  renameSync(program, `${program}.old`);  // as linkers do
  rmSync(`${program}.old`);
  install();
  await launch();
  const closeWindow = async () => {
    await app.pressClose();
    await until(async () => !(await app.windows()).includes('main'), 'the window to go');
  };
  await until(() => launches[1].errors.includes('прежний Korvel'), 'the terminal to tell');
  await closeWindow();
  await launch();  // a model is still on its way
  await until(() => launches[2].errors.includes('прежний Korvel'), 'the terminal to tell');
  // The new page wants the model, too: asked later, it would come once more.
  await until(() => app.evaluate("document.body.textContent.includes('начинаю загрузку')").catch(() => false), 'the window to come back');
  await app.call('models_status');
  letModelCome();
  await app.event('models:done');
  await closeWindow();
  assert.equal(starts(), 1);
  await launch();
  await until(() => starts() === 2, 'the new version');
  await app.connect();
  await until(async () => (await app.windows()).includes('main'), 'its window');
  assert.deepEqual([launches[0].errors, launches[3].errors], ['', '']);
});

test('a newer version that lies elsewhere takes over, too, if it can', async (t) => {
  const home = newHome(t);
  const app = await Korvel.start(t, {
    home, settings: { watch_folder: home }, env: { KORVEL_RESOURCES: join(ROOT, 'resources') }, args: ['--autostart'], page: false,
  });
  const newer = VERSION.replace(/^\d/, '9');
  app.program = join(home, 'korvel.bin');  // as a package has it
  writeFileSync(app.program, readFileSync(PROGRAM, 'latin1').replaceAll(`${VERSION}\0`, `${newer}\0`), { encoding: 'latin1', mode: 0o755 });
  const script = join(home, 'korvel');
  writeFileSync(script, '#!/bin/sh\nexec "$0.bin" "$@"\n');
  assert.deepEqual(await app.windows(), []);
  const isRefused = async () => {
    const launch = app.launch();
    assert.equal(await launch.exit, 0);
    await until(() => launch.errors.includes('прежний Korvel'), 'the terminal to tell');
  };
  await isRefused();  // nothing would run
  await until(async () => (await app.windows()).includes('main'), 'the window');
  chmodSync(script, 0o755);
  await isRefused();
  await app.event('models:done');  // the first start wants one, and there is no internet
  await app.pressClose();
  await until(async () => !(await app.windows()).includes('main'), 'the window to go');
  assert.equal(await app.launch().exit, 0);
  await app.logged(`старт Korvel v${newer}`);

  await until(() => app.log().split('компоненты обработки не готовы').length === 3, 'its download to end');
  await app.connect();
  rmSync(app.program);  // it was only tried
  app.program = PROGRAM;
  await app.pressClose();
  await until(async () => !(await app.windows()).includes('main'), 'the window to go');
  assert.equal(await app.launch().exit, 0);
  await until(() => app.log().split(`старт Korvel v${VERSION}`).length === 3, 'the one before');
});

test('without a tray the window waits minimised, without its page, after login and when it is closed', async (t) => {
  const app = await Korvel.start(t, { settings: { calls: { enabled: true } }, tray: false, page: false, args: ['--autostart'] });
  const button = '[aria-label="Выйти из Korvel"]';
  await until(async () => (await app.windows()).includes('main'), 'the minimised window');
  assert.deepEqual(app.pages(), []);
  await app.launch().exit;
  const window = await until(() => windowNamed('Korvel'), 'the window');
  const bringsBack = [() => xdotool('windowmap', window), () => app.launch().exit];
  for (const [times, bringBack] of bringsBack.entries()) {
    await until(() => app.evaluate(`Boolean(document.querySelector('${button}'))`));
    await app.evaluate("addEventListener('keydown', () => { window.hears = true; })");
    await until(() => {
      xdotool('key', 'Shift_L');
      return app.evaluate('!!window.hears');
    }, 'the page to hear the keyboard');
    await app.pressClose();
    await app.logged(`закрытие: интерфейс подтвердил запрос ${times + 1} (Window)`);
    await until(() => !app.pages().length, 'the page to go');
    assert.equal(windowNamed('Korvel'), '');
    assert.deepEqual(await app.windows(), ['main']);
    await bringBack();
    await until(() => windowNamed('Korvel') === window, 'the window to come back');
  }
  assert.equal(app.log().split('окно развёрнуто, страница загружается').length, 2, 'once, by hand');
  await click(app, button);
  assert.equal(await app.ended(), 0);
});

test('a page that hangs does not hold the program', async (t) => {
  const app = await Korvel.start(t);
  await app.logged('интерфейс загрузился');
  app.evaluate("korvel.invoke('set_config_value', { key: 'sounds.enabled', value: false }); for (;;) ;").catch(() => {});
  await until(() => app.settings().sounds, 'the last word of the page');
  await app.pressClose();
  assert.equal(await app.ended(), 0);
  assert.match(app.log(), /закрытие: интерфейс не ответил за 5 с — закрываю без него \(Window\)/);
});

test('a page that hangs comes back after a click', async (t) => {
  const app = await Korvel.start(t);
  await app.logged('интерфейс загрузился');
  const [window] = windowNamed('Korvel').split('\n');
  app.evaluate('for (;;);').catch(() => {});
  await until(async () => {
    xdotool('mousemove', '--window', window, 5, 300, 'click', 1); // the first one may come before the loop
    await sleep(500);
    return app.log().includes('страница окна «main» не отвечает');
  }, 'the page to be ended');
  await until(() => app.log().split('интерфейс загрузился').length === 3, 'the new page');
  assert.equal(await app.evaluate('document.title'), 'Korvel');
});

test('who goes on in another program while ours starts keeps the keyboard', async (t) => {
  const home = newHome(t);
  const field = await openField(t, { home });
  const { data } = new Korvel(home);
  const settings = join(data, 'config.json');
  mkdirSync(data, { recursive: true });
  writeFileSync(settings, JSON.stringify({ onboarding: { completed: true }, ui: { notes_seen: NOTES_SEEN } }));
  const disk = await silence(t, settings);
  const starting = Korvel.start(t, { home });
  await disk.awaited;
  xdotool('key', 'a');
  await until(() => field.text() === 'a');
  disk.answer();
  await starting;
  await until(() => windowNamed('Korvel'));
  xdotool('key', 'b');
  await until(() => field.text() === 'ab');
});

test('login starts stay in the tray; restarts begin anew', async (t) => {
  const app = await Korvel.start(t, { args: ['--autostart'], page: false });
  await app.logged('автозапуск: окно не открываю, жду в трее');
  assert.deepEqual(await app.windows(), []);
  assert.doesNotMatch(readFileSync(`/proc/${app.child.pid}/maps`, 'utf8'), /libwebkit/, 'no page, no web view');
  await app.call('restart_app');
  await until(() => app.log().split('старт Korvel').length === 3, 'the second start');
  await app.connect();
  await until(async () => (await app.windows()).includes('main'), 'the window');
});

test('the settings page switches the start at login', async (t) => {
  const app = await Korvel.start(t);
  const entry = `${app.home}/.config/autostart/app.korvel.Korvel.desktop`;
  await app.call('set_autostart', { enabled: true });
  assert.match(readFileSync(entry, 'utf8'), /^Exec=".*korvel" --autostart$/m);
  const written = readFileSync(entry, 'utf8');
  await app.stop();

  let again;
  for (const old of [written.replace(' --autostart', ''), written.replace(/Exec=".*"/, 'Exec="/gone/korvel"')]) {
    writeFileSync(entry, old);
    await again?.stop();
    again = await Korvel.start(t, { home: app.home });
    await until(() => readFileSync(entry, 'utf8') === written, 'the entry to start this program in the tray');
  }
  assert.equal((await again.call('get_integrations')).autostart, true);
  writeFileSync(entry, 'Hidden=true\n', { flag: 'a' });  // as the desktop's own settings switch it off
  assert.equal((await again.call('get_integrations')).autostart, false);
  await again.call('set_autostart', { enabled: false });
  assert.throws(() => readFileSync(entry));
});

test('"Open with" names the program after the players, and a copy that was installed takes over', async (t) => {
  const home = newHome(t);
  const env = { XDG_DATA_DIRS: `${home}/system:/usr/share` };
  const system = `${home}/system/applications`;
  const own = `${home}/.local/share/applications/app.korvel.Korvel.desktop`;
  mkdirSync(system, { recursive: true });
  writeFileSync(join(system, 'player.desktop'), '[Desktop Entry]\nType=Application\nName=Player\nExec=true %U\nMimeType=audio/ogg;video/mp4;\n');
  spawnSync('update-desktop-database', [system]);

  const app = await Korvel.start(t, { home, env });
  for (const kind of ['audio/ogg', 'audio/x-opus+ogg', 'video/mp4']) {
    const programs = () => spawnSync('gio', ['mime', kind], { env: app.env, encoding: 'utf8' }).stdout.match(/[\w.]+\.desktop/g);
    await until(() => programs()?.includes('app.korvel.Korvel.desktop'), `the program to open ${kind}`);
    assert.equal(programs()[0], 'player.desktop', `a double click on ${kind}`);
  }
  await app.stop();

  copyFileSync(join(ROOT, 'resources/app.korvel.Korvel.desktop'), join(system, 'app.korvel.Korvel.desktop'));
  const installed = await Korvel.start(t, { home, env });
  assert.ok(!existsSync(own), 'it would hide the installed one');
  await installed.stop();

  copyFileSync(join(system, 'app.korvel.Korvel.desktop'), own);
  await Korvel.start(t, { home, env });
  assert.ok(existsSync(own), 'the user has made it');
});

test('the tray brings the window and ends the program after the page has saved', async (t) => {
  const app = await Korvel.start(t, { args: ['--autostart'], page: false });
  await app.logged('жду в трее');
  const tray = await trayMenu(app, 'Выход');
  assert.deepEqual(tray.texts, ['Открыть', 'Папка расшифровок', 'Захват видео', 'Записать только звук', 'Выход']);
  tray.choose('Папка расшифровок');
  await until(() => app.exists('Расшифровки'));
  tray.choose('Открыть');
  await app.logged('окно поднято: пункт «Открыть» в трее');
  await app.logged('интерфейс загрузился');
  tray.choose('Выход');
  assert.equal(await app.ended(), 0);
  assert.match(app.log(), /интерфейс подтвердил запрос 1 \(Exit\)/);
});
