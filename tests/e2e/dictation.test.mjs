// Dictation from the real key through the real sound server into another program's field.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { test } from 'node:test';

import { VOICE, keyDown, keyUp, openField, startDictating } from './dictation.mjs';
import { until } from './korvel.mjs';
import { speak } from './microphone.mjs';
import { hearNotices } from './notices.mjs';
import { windowNamed, xdotool } from './programs.mjs';

const WORDS = /день|коллег|будет|готов|отчет/;
const phase = async (app, ...names) => (await app.event('dictation:state', (state) => names.includes(state.phase))).payload;
const outcome = (app) => phase(app, 'done', 'failed');
const clipboard = () => execFileSync('xclip', ['-o', '-selection', 'clipboard'], { encoding: 'utf8' });
const orbWindow = () => windowNamed('Диктовка');

test('a held key brings the words into the field and the history, while a call is recorded', async (t) => {
  const app = await startDictating(t, { mode: 'hold' });
  await app.call('calls_start');
  const field = await openField(t, app);
  keyDown();
  await phase(app, 'listening');
  await until(orbWindow, 'the orb');
  await speak(t, VOICE);
  await app.event('dictation:level', ({ level, bands }) => level > 0.1 && bands.some((band) => band > 0.3));
  assert.equal(xdotool('getactivewindow'), field.window);
  keyUp();

  const { text, note } = await outcome(app);
  assert.equal(note, '');
  assert.match(text, WORDS);
  await until(() => field.text() === text, 'the text in the field');
  assert.equal(clipboard(), text);
  const { payload: record } = await app.event('history:added', ({ kind }) => kind === 'dictation');
  assert.deepEqual([record.text, record.inserted], [text, true]);
  await until(() => !orbWindow(), 'the orb to go');
  await until(() => app.evaluate(`document.body.innerText.includes(${JSON.stringify(text.slice(0, 12))})`), 'the row of the dictation');

  await app.call('calls_stop');
  await app.event('call:finished');
  const call = (await app.call('history_list')).find(({ kind }) => kind === 'call');
  assert.match(call.utterances.map((line) => line.text).join(' '), WORDS);
});

test('a click on the orb ends a latched dictation; with the focus gone its text is kept', async (t) => {
  const app = await startDictating(t, { mode: 'toggle', clipboard: false });
  await app.call('rec_start_screen');
  await app.event('call:video');
  const first = await openField(t, app);
  keyDown();
  keyUp();
  await phase(app, 'listening');
  await speak(t, VOICE);
  await app.call('rec_stop');  // a shorter recording would be dropped
  assert.equal((await app.event('call:saved')).payload.in_editor, undefined, 'it would take the keyboard');
  const second = await openField(t, app);
  let nudge = 0;
  await until(() => {
    nudge = 1 - nudge;
    xdotool('mousemove', '--window', orbWindow(), 94 + nudge, 94);
    return app.evaluate('document.querySelector("#orb.shader:hover") !== null', 'dictation');
  }, 'the pointer over the orb');
  xdotool('click', 1);

  const state = await outcome(app);
  assert.deepEqual([state.phase, state.note], ['failed', 'Не вставилось: фокус ушёл в другое окно. Текст в Истории']);
  const { payload: record } = await app.event('history:added', ({ kind }) => kind === 'dictation');
  assert.match(record.text, WORDS);
  assert.equal(record.inserted, false);
  assert.deepEqual([first.text(), second.text(), xdotool('getactivewindow')], ['', '', second.window]);

  await app.call('set_dictation_enabled', { enabled: false });
  await until(async () => (await app.call('dictation_status')).loaded === null && !(await app.windows()).includes('dictation'),
    'model and orb to be let go');
});

const LOCKER = `
import gi
gi.require_version('Gtk', '3.0')
from gi.repository import GLib, Gtk
GLib.set_prgname('i3lock')
Gtk.Window(type=Gtk.WindowType.POPUP).show()
Gtk.main()`;

test('a locked screen ends a latched dictation: what is said in the room then is not for it', async (t) => {
  const app = await startDictating(t, { mode: 'toggle' });
  await openField(t, app);
  const signal = (who, active) => ['--type=signal', '/org/gnome/Desktop', `org.gnome.${who}.ActiveChanged`, `boolean:${active}`];
  for (const lock of [['dbus-send', signal('ScreenSaver', true)], ['/usr/bin/python3', ['-c', LOCKER]]]) {
    keyDown();
    keyUp();
    await phase(app, 'listening');
    execFileSync('dbus-send', signal('Overview', true));
    execFileSync('dbus-send', signal('ScreenSaver', false));
    await speak(t, VOICE);
    const locker = spawn(...lock);
    t.after(() => locker.kill());
    // Without a word it would end by itself, too, but later than this waits.
    await until(async () => !(await app.call('dictation_status')).active, 'the end of the dictation');
    assert.match((await outcome(app)).text, WORDS);
  }
});

test('a question that is dictated in the window ends with it, or with its page: nothing else would show that the microphone is on', async (t) => {
  const app = await startDictating(t);
  const listens = () => String(execFileSync('pactl', ['list', 'source-outputs'])).includes('Korvel');
  await app.call('mic_monitor_start');
  await app.call('dictation_start_in_app');
  assert.ok(listens());
  await until(() => app.evaluate('true', 'dictation').catch(() => false), 'the page of the orb');
  for (const pid of app.pages()) process.kill(pid, 'SIGKILL');
  await until(() => !listens(), 'the microphone to be let go');

  await app.call('dictation_start_in_app');
  await app.pressClose();
  await until(async () => !(await app.windows()).includes('main'), 'the window to close');
  await until(async () => !(await app.call('dictation_status')).active, 'the end of the dictation');
});

test('quitting in the middle of a dictation still delivers it', async (t) => {
  const app = await startDictating(t, { mode: 'toggle' });
  const field = await openField(t, app);
  keyDown();
  keyUp();
  await phase(app, 'listening');
  await speak(t, VOICE);
  app.child.kill('SIGTERM');
  assert.equal(await app.ended(), 0);
  await until(() => WORDS.test(field.text()), 'the text in the field');
});

test('without a microphone the orb turns red, the desktop is told why, and nothing sticks', async (t) => {
  const told = await hearNotices(t);
  const app = await startDictating(t, {}, { PULSE_SERVER: 'unix:/nowhere' });
  keyDown();
  const { phase: end, note } = await outcome(app);
  assert.equal(end, 'failed');
  await told(note);
  await until(() => app.evaluate('document.getElementById("wrap").dataset.phase === "failed"', 'dictation').catch(() => false), 'a red orb');
  await until(() => !orbWindow(), 'the orb to go');
  await assert.rejects(app.call('dictation_start_in_app'), { message: note });
});
