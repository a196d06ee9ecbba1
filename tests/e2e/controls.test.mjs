// From the hot key to a running screen recording, with a real mouse and keys.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { test } from 'node:test';
import { openField } from './dictation.mjs';
import { Korvel, until } from './korvel.mjs';
import { speak } from './microphone.mjs';
import { draw, escapeUntil, gone, holds, pixel, placeOf, pointAt, press, says, shown } from './panels.mjs';
import { run, xdotool } from './programs.mjs';
import { colours, filmed, makeCamera, showWindow, streams } from './screen.mjs';

const SPEECH = new URL('../data/espeak-speech/samples/3-dictation.wav', import.meta.url).pathname;

async function start(t, recording = {}, env = {}) {
  const settings = { hotkeys: { capture: 'ctrl+alt+r' }, recording: { open_editor: false, ...recording }, sounds: { enabled: false } };
  const app = await Korvel.start(t, { settings, env });
  await app.call('hold_hotkeys', { held: true }); // answers when the keys are taken
  return app;
}

const event = (app, name, fits = () => true) => app.event(name, fits).then(({ payload }) => payload);
const standsAt = (label, place) => until(() => String(placeOf(label)) === String(place), `${label} at ${place}`);
const shows = (x, y, fits) => until(() => fits(pixel(x, y)), `the pixel ${x}, ${y} to be ${fits}`);
const listeners = () => String(run('pactl', 'list', 'short', 'source-outputs')).split('\n').filter((line) => line.includes('protocol-native')).length;
const hasKeys = (app, label) => holds(app, label, 'document.hasFocus()');

test('the whole way by mouse: key, region, countdown, drag, pause, stop', async (t) => {
  const app = await start(t, { open_editor: true });
  run('xsetroot', '-solid', 'blue');
  await showWindow(t, { colour: 'red', tone: 440, x: 0, y: 0, width: 500, height: 400 });
  xdotool('key', 'ctrl+alt+r');
  await standsAt('capture', [506, 656, 588, 316]);
  await press(app, 'capture', 'Область');
  await shown('region-0');
  await shows(50, 300, ([red]) => red > 120 && red < 170); // dimmed, though no compositor runs
  await draw(app, [100, 50], [400, 250]);
  assert.equal((await event(app, 'countdown:start')).title, 'Область');
  await standsAt('regionframe', [97, 47, 306, 206]);
  const { key } = await event(app, 'history:added');
  const segment = (ending) => filmed(key.replace(/wav$/, ending), 0.4);
  await segment('video.mp4');
  await shows(97, 100, (colour) => String(colour) === '255,107,107');

  await pointAt(app, 'call', 'timer');
  xdotool('mousedown', 1, 'mousemove_relative', 500, 0);
  await until(() => { // the drag begins when the page has asked for it
    xdotool('mousemove_relative', 1, 0, 'mousemove_relative', '--', -1, 0);
    return placeOf('regionframe')?.[0] > 590;
  }, 'the frame to follow the badge');
  xdotool('mouseup', 1);
  await segment('video.2.mp4');
  await press(app, 'call', 'Пауза');
  await holds(app, 'regionframe', 'document.documentElement.className === "paused"');
  await pointAt(app, 'call', 'timer');
  xdotool('click', 1);  // or the next one would be the second half of a double click
  await press(app, 'call', 'Продолжить запись');
  await segment('video.3.mp4');
  await press(app, 'call', 'Остановить запись');
  await gone('regionframe');

  const { video } = await event(app, 'history:added', (record) => !record.in_progress && !record.video_pending);
  assert.equal((await event(app, 'video:open_editor')).key, key);
  assert.deepEqual([streams(video)[0].width, streams(video)[0].height], [300, 200]);
  const corner = colours(video, 0, 0);
  assert.ok(corner[5][2] > 220 && corner.at(-1)[1] > 220, `red, then blue: ${corner[5]}, ${corner.at(-1)}`);
});

test('the picker lights up what can be recorded, and two clicks start one recording', async (t) => {
  const app = await start(t, { countdown: false });
  const red = await showWindow(t, { colour: 'red', tone: 440, x: 50, y: 50, width: 400, height: 300 });
  await showWindow(t, { colour: 'blue', tone: 440, x: 300, y: 100, width: 119, height: 200 });
  assert.deepEqual((await app.call('rec_windows')).map(({ hwnd, title }) => [hwnd, title]), [[red.hwnd, 'scene-red']]);
  await press(app, 'main', 'Развернуть или восстановить');  // all that can be picked lies below
  await app.call('capture_open');
  await press(app, 'capture', 'Окно');
  await shown('capture-pick-0');
  for (const [x, lit] of [[100, true], [350, false], [100, true]]) {
    xdotool('mousemove', x, 200);
    await holds(app, 'capture-pick-0', lit ? 'box.offsetLeft === 50 && box.offsetWidth === 400' : 'box.hidden');
    await shows(200, 320, ([red]) => (lit ? red > 200 : red > 120 && red < 170));
    if (!lit) await app.call('capture_pick_click');
  }
  await Promise.all([app.call('capture_pick_click'), app.call('capture_pick_click')]);
  assert.equal((await event(app, 'call:started')).mode, 'window');
  await event(app, 'call:video');
  assert.equal(xdotool('getactivewindow'), String(red.hwnd));
  xdotool('key', 'ctrl+alt+r');
  await event(app, 'call:finished');

  xdotool('mousemove', 900, 700); // on nothing that can be recorded
  await app.call('capture_pick', { kind: 'window' });
  await shown('capture-pick-0');
  await holds(app, 'capture-pick-0', 'document.hasFocus() && box.hidden');
  xdotool('key', 'Right');
  await holds(app, 'capture-pick-0', 'box.offsetLeft === 50');
  xdotool('mousemove', 901, 700); // the mouse counts again
  await holds(app, 'capture-pick-0', 'box.hidden');
  xdotool('key', 'Right');
  await holds(app, 'capture-pick-0', 'box.offsetLeft === 50');
  xdotool('key', 'Return');
  assert.equal((await event(app, 'call:started')).mode, 'window');
  await app.call('rec_stop');
  await event(app, 'call:finished');

  await Promise.all([app.call('rec_start_screen'), app.call('rec_start_screen')]);
  assert.equal((await event(app, 'call:started')).mode, 'screen');
  await event(app, 'call:video');
  const place = await shown('call');
  await app.call('set_config_value', { key: 'calls.indicator', value: 'tray' });  // of sound alone
  await says(app, 'call', '');
  assert.deepEqual(placeOf('call'), place);
  await app.call('rec_stop');
  await event(app, 'call:finished');
  assert.deepEqual(app.events.filter((news) => ['rec:view', 'call:started'].includes(news.event)), []);
});

test('Escape leaves a cover whose page is stuck, and closed controls hold neither microphone nor camera', async (t) => {
  const camera = { camera: true, camera_preview_x: 500, camera_preview_y: 820 }; // where the targets are: they stay in front
  const app = await start(t, camera, { KORVEL_TEST_CAMERA: makeCamera(`${process.env.TMPDIR}/camera.mp4`) });
  await app.call('capture_open');
  await shown('campreview');
  await until(listeners, 'the meter');
  await speak(t, SPEECH);
  await event(app, 'capture:mic_level', ({ level }) => level > 0.1);
  await assert.rejects(app.call('capture_set', { key: 'countdown', on: false }), /такой настройки у панели нет/);
  await assert.rejects(app.call('rec_set_mic', { id: 'none' }), /такого микрофона нет/);
  await assert.rejects(app.call('rec_set_camera', { name: 'none' }), /такой камеры нет/);
  assert.deepEqual([app.settings().recording, app.settings().audio], [{ open_editor: false, ...camera }, undefined]);

  // Above the strip the mouse reaches the main window, until a list opens there.
  await shown('capture');
  await app.evaluate('void addEventListener("mousemove", (event) => { window.pointerY = event.screenY; }, true)');
  xdotool('mousemove', 800, 700);
  await holds(app, 'main', 'window.pointerY === 700');
  await press(app, 'capture', 'Выбрать камеру');
  await pointAt(app, 'capture', 'document.querySelector("#list .opt")');
  xdotool('click', 1);
  await until(() => app.settings().recording.camera_device, 'the camera to be pinned');

  for (const [target, cover] of [['Окно', 'capture-pick-0'], ['Область', 'region-0']]) {
    await press(app, 'capture', target);
    await shown(cover);
    await holds(app, cover, '!!window.korvel');
    app.evaluate('for (const end = Date.now() + 600_000; Date.now() < end;);', cover).catch(() => {});
    await escapeUntil(() => gone(cover));
    await shown('capture');
  }
  await shown('main');
  await press(app, 'capture', 'Закрыть · Esc');
  await gone('campreview');
  await until(() => !listeners(), 'the microphone to be free');
});

test('the key that stops what is recorded also calls off the countdown that still runs', async (t) => {
  const app = await start(t, { countdown: true });
  await app.call('rec_start_screen', { monitor: null });
  await event(app, 'countdown:start');
  await app.call('calls_start', { appName: null });
  xdotool('key', 'ctrl+alt+r');
  await until(async () => {
    const { recording, countdown } = await app.call('calls_status');
    return !recording && !countdown;
  }, 'both to end');
});

test('who writes elsewhere keeps the keyboard when a recording fails to start, and can turn to the message', async (t) => {
  const app = await start(t, { countdown: true });
  const { hwnd, pid, close } = await showWindow(t, { colour: 'red', tone: 440, x: 0, y: 0, width: 400, height: 300 });
  const field = await openField(t, app);
  const write = async (text) => {
    xdotool('type', text);
    await until(() => field.text().endsWith(text), `${text} in the field`);
  };
  const failed = assert.rejects(app.call('rec_start_window', { hwnd, pid }));
  await event(app, 'countdown:start');
  app.child.kill('SIGSTOP');  // the countdown waits for his letters
  await close();
  await write('first');
  app.child.kill('SIGCONT');
  await failed;
  await says(app, 'rec', 'Запись не началась');
  await shown('rec');
  await app.call('rec_fit', { height: 300 });
  await until(() => placeOf('rec')?.[3] === 300, 'the window manager, which sees to the focus first');
  await write('second');
  xdotool('key', 'alt+Tab');
  await hasKeys(app, 'rec');
  xdotool('key', 'Escape');
  await gone('rec');
});

test('two monitors under a compositor: a screen is picked, a region is adjusted, an error leads on', async (t) => {
  run('xrandr', '--setmonitor', 'left', '800/200x1000/250+0+0', 'screen');
  run('xrandr', '--setmonitor', 'right', '800/200x1000/250+800+0', 'none');
  const compositor = spawn('picom', ['--backend', 'xrender', '--config', '/dev/null'], { stdio: 'ignore' });
  t.after(() => {
    compositor.kill();
    run('xrandr', '--delmonitor', 'left');
  });
  const app = await start(t, { countdown: false, region_instant: false });
  assert.deepEqual((await app.call('rec_monitors')).map(({ x, w }) => [x, w]), [[0, 800], [800, 800]]);
  xdotool('mousemove', 1200, 20);
  await app.call('capture_open');
  await standsAt('capture', [906, 656, 588, 316]);
  await press(app, 'capture', 'Экран');
  await says(app, 'capture-pick-1', 'Экран 2');
  await pointAt(app, 'capture-pick-0', 'document.body');
  xdotool('click', 3);
  await press(app, 'capture', 'Область');

  await draw(app, [100, 100], [300, 300]);
  await says(app, 'region-0', '200 × 200');
  xdotool('mousemove', 900, 50, 'mousedown', 1, 'mousemove', 1300, 350, 'mouseup', 1);
  await holds(app, 'region-0', 'box.hidden');
  await holds(app, 'region-1', '!bar.hidden');
  await hasKeys(app, 'region-1');
  xdotool('key', 'Return');
  await standsAt('regionframe', [897, 47, 406, 306]);
  await app.call('rec_stop');

  await assert.rejects(app.call('rec_start_window', { hwnd: 1, pid: 1 }));
  await holds(app, 'rec', 'innerHeight === card.offsetHeight + 2');
  for (const [height, taken] of [[1000, 480], [100, 140]]) {
    await app.call('rec_fit', { height });
    await until(() => String(placeOf('rec')?.slice(2)) === `400,${taken}`, `a height of ${taken}`);
  }
  await press(app, 'rec', 'Выбрать другое окно');
  await says(app, 'rec', 'Открытых окон нет');
  await hasKeys(app, 'rec');
  xdotool('key', 'Escape');
  await gone('rec');
  await app.call('rec_open_settings');
  await says(app, 'main', 'Записать область…');

  await app.call('capture_open');
  await standsAt('capture', [906, 656, 588, 316]);
  run('xrandr', '--delmonitor', 'right');
  await standsAt('capture', [212, 656, 588, 316]);
});

test('large text enlarges the main page, and panels as wholes', async (t) => {
  execFileSync('xrdb', ['-merge'], { input: 'Xft.dpi: 144\n' });
  t.after(() => run('xrdb', '-remove'));
  const app = await start(t);
  await app.call('capture_open');
  await shown('capture');
  assert.ok(await app.evaluate('innerWidth') < 1000);
  assert.equal(await app.evaluate('getComputedStyle(document.querySelector(".rail")).flexDirection'), 'column', 'its layout is that of its width');
  assert.deepEqual([await app.evaluate('innerWidth', 'capture'), placeOf('capture')[2]], [588, 882]);
  await app.call('capture_close');
  await app.call('calls_start', { appName: null });
  await shown('call');
  assert.deepEqual([await app.evaluate('innerWidth', 'call'), placeOf('call')[2]], [332, 498]);
});
