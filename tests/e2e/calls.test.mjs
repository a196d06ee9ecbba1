// Calls through the real sound server: a browser with a WebRTC call to itself, two synthetic voices, the badge under a real mouse.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { mkdirSync, readFileSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { test } from 'node:test';

import { Korvel, ROOT, newHome, until } from './korvel.mjs';
import { joinMeeting } from './meeting.mjs';
import { speak } from './microphone.mjs';
import { startModels } from './model-servers.mjs';
import { hearNotices } from './notices.mjs';
import { gone, placeOf, pointAt, press, shown } from './panels.mjs';
import { windowNamed, xdotool } from './programs.mjs';
import { chooseInTray } from './tray.mjs';

const SPEECH = join(ROOT, 'tests/data/espeak-speech');
const [THEIR_VOICE, MY_VOICE] = ['1-sentence-male.wav', '3-dictation.wav'].map((name) => join(SPEECH, 'samples', name));

function startKorvel(t, home, calls, more) {
  const settings = { onboarding: { completed: true }, model: { asr_model: 'dornvik/gigaam-v3-onnx' }, calls, ...more };
  return Korvel.start(t, { home, settings, env: { KORVEL_RESOURCES: join(SPEECH, 'resources') } });
}

const inBadge = (app, script) => app.evaluate(script, 'call').catch(() => null);
const badgeSays = (app, text) => until(async () => (await inBadge(app, 'document.body.innerText'))?.includes(text), `the badge to say "${text}"`);
const badgeIs = (app, size) => until(async () => await inBadge(app, 'innerWidth + "x" + innerHeight') === size, `a badge of ${size}`);
const badgeWindow = () => windowNamed('Созвон');

test('a call in a browser is offered, recorded from the badge, shown while it is said and saved when it ends', async (t) => {
  const home = newHome(t, join(SPEECH, 'models'));
  const models = await startModels(t);
  const told = await hearNotices(t);
  const app = await startKorvel(t, home, { enabled: true, rules: { chromium: 'ask' } }, {
    ai: { provider: 'custom', base_url: models.address, model: 'small', summary: { autostart: true } },
    integrations: { obsidian: { enabled: true, folder: join(home, 'missing') } },
  });
  const leave = await joinMeeting(t, THEIR_VOICE);
  const { payload: offer } = await app.event('call:detected');
  assert.equal(offer.exe, 'chromium');
  assert.deepEqual((await app.call('calls_mic_processes')).map(({ exe, known }) => [exe, known]), [['chromium', true]]);
  await badgeSays(app, 'Похоже, идёт созвон в Chromium');
  await badgeIs(app, '380x128');
  await app.call('calls_dismiss', { summary: true });  // the last call's went when this one was offered
  await press(app, 'call', 'Только звук');
  await app.event('call:started');
  await badgeIs(app, '332x56');
  assert.notEqual(xdotool('getwindowfocus', '-f'), badgeWindow());

  await speak(t, MY_VOICE);
  await app.evaluate('void korvel.dialog.open()');
  await until(() => windowNamed('Выбрать файл'), 'the dialog, which leaves the badge alone');
  await press(app, 'call', 'Показать текст разговора');
  await badgeIs(app, '380x320');
  await badgeSays(app, 'Вы: ');
  await badgeSays(app, 'Собеседник: ');
  await app.event('call:line', ({ side, text }) => side === 'them' && /план|работ|недел/.test(text));

  leave();
  await app.event('call:finished');
  await told('Obsidian не удалось: папки нет');
  await badgeSays(app, 'Созвон закончен · Chromium');
  const [record] = await app.call('history_list');
  assert.equal(record.names[0], 'Вы');
  assert.ok(record.utterances.some(({ speaker, text }) => speaker > 0 && /план|работ|недел/.test(text)));
  assert.ok(record.utterances.every(({ speaker, text }) => speaker > 0 || !/план работы/.test(text)), 'the other side is not in the microphone');
  const stem = basename(record.key, '.wav');
  assert.deepEqual(readdirSync(app.path('Созвоны')).sort(), ['mic.wav', 'sys.wav', 'voices.json', 'wav'].map((end) => `${stem}.${end}`));
  assert.match(app.log(), /шум микрофона убран/);
  const { payload: summary } = await app.event('ai:done');
  assert.deepEqual([summary.key, summary.ok], [record.record_id, true]);
  await app.call('calls_dismiss');
  await until(() => !badgeWindow(), 'the badge to go');
});

test('a killed program finds its call again, and one that is told to quit saves it first', async (t) => {
  const home = newHome(t, join(SPEECH, 'models'));
  const recordSpeech = async (app, appName) => {
    await app.call('calls_start', { appName });
    const { payload: { key } } = await app.event('history:added', (record) => record.in_progress);
    await speak(t, THEIR_VOICE);
    await app.event('call:line', ({ side }) => side === 'me');
    await until(() => statSync(key.replace(/wav$/, 'mic.wav')).size > 5 * 32_000, 'five seconds on the disk');
    return key;
  };
  const spoken = async (app, key) => (await app.call('history_list')).find((record) => record.key === key).utterances.map(({ text }) => text).join(' ');

  let app = await startKorvel(t, home, {});
  const killed = await recordSpeech(app, '<i>Планёрка</i>');
  await badgeSays(app, '<i>Планёрка</i>');
  app.child.kill('SIGKILL');
  await app.ended();

  app = await startKorvel(t, home, { indicator: 'tray' });
  await until(async () => /план|работ|недел/.test(await spoken(app, killed)), 'the transcript of the killed call');
  const quit = await recordSpeech(app, null);
  assert.equal(badgeWindow(), '');
  assert.ok(readFileSync(quit.replace(/wav$/, 'sys.wav')).subarray(44).every((byte) => byte === 0), 'our own start sound is not the other side');
  app.child.kill('SIGTERM');
  await app.ended();

  // There is no trash that the sound of this one could go to.
  const name = 'Созвоны/Созвон 1.wav';
  app.write(name, 'RIFF');
  app.write('transcripts/1.json', JSON.stringify({ key: app.path(name), file: app.path(name), kind: 'call', created_at: 1 }));
  mkdirSync(join(home, '.local/share'), { recursive: true });
  writeFileSync(join(home, '.local/share/Trash'), '');
  app = await startKorvel(t, home, {});
  const remove = (forGood) => app.call('delete_history', { key: '1.json', createdAt: null, withVideo: true, forGood });
  assert.deepEqual([await remove(false), app.exists(name), await remove(true), app.exists(name)], [null, true, true, false]);
  assert.match(await spoken(app, quit), /план|работ|недел/);
  assert.deepEqual((await app.call('history_list')).map(({ kind, interrupted }) => [kind, interrupted]), [['call', false], ['call', false]]);
});

test('the badge keeps no memory for each level that it shows', async (t) => {
  const app = await Korvel.start(t);
  const pages = app.pages();
  await app.call('calls_start', { appName: null });
  await until(() => inBadge(app, "!!document.querySelector('.rec-on')"), 'the badge of the recording');
  const [page] = app.pages().filter((pid) => !pages.includes(pid));
  const megabytes = () => Number(readFileSync(`/proc/${page}/smaps_rollup`, 'utf8').match(/Private_Dirty: *(\d+)/)[1]) / 1024;
  const show = (times) => app.evaluate(`for (let i = 0; i < ${times}; i += 1) {
    __korvelReceive([['call:mic_level', { level: Math.random() }]]);
    getComputedStyle(document.querySelector('.level')).height;  // it is styled
  }`, 'call');
  const sizes = [megabytes()];
  do {  // it may just be making room for something else
    await show(2000);
    sizes.push(megabytes());
    assert.ok(sizes.length < 6, `MB: ${sizes}`);
  } while (sizes.at(-1) > sizes.at(-2) + 30);
});

test('the level meters hear the microphone and end with their stop', async (t) => {
  const app = await Korvel.start(t);
  assert.deepEqual(await app.call('mic_devices'), { picked: '', devices: [{ id: 'microphone', name: 'Microphone', default: true }] });
  await app.call('mic_monitor_start');
  await app.call('sys_monitor_start');
  await speak(t, THEIR_VOICE);
  await app.event('mic:level', ({ level }) => level > 0.02);
  await app.event('sys:level', ({ level }) => level === 0);
  await app.call('mic_monitor_stop');
  await app.call('sys_monitor_stop');
  const listeners = () => execFileSync('pactl', ['list', 'source-outputs'], { encoding: 'utf8' });
  await until(() => !listeners().includes('Korvel'), 'the microphone to be let go');
});

test('hot keys and the tray record, pause and stop; a changed default microphone is followed', async (t) => {
  const pactl = (...words) => execFileSync('pactl', words, { encoding: 'utf8' }).trim();
  const hotkeys = { record_sound: 'ctrl+alt+r', rec_pause: 'ctrl+alt+p', rec_stop: 'ctrl+alt+s' };
  const app = await Korvel.start(t, { settings: { hotkeys, calls: { only_my_side: true }, overlay: { call_pos: [2500, 300] } } });
  await app.call('hold_hotkeys', { held: true }); // answers when the keys are taken
  const headset = pactl('load-module', 'module-sine-source', 'source_name=headset');
  t.after(() => pactl('unload-module', headset));

  xdotool('key', hotkeys.record_sound);
  await app.event('call:started');
  const badge = await until(badgeWindow, 'the badge');
  await until(() => xdotool('getwindowgeometry', badge).includes('1244,928'), 'the usual corner, since its monitor is gone');
  const card = "document.getElementById('card')";
  await pointAt(app, 'call', card);
  const program = spawn('/usr/bin/python3', ['-c', `import gi
gi.require_version('Gdk', '3.0')
gi.require_version('Gtk', '3.0')
from gi.repository import Gdk, Gtk
window = Gtk.Window(title='Somebody calls', type=Gtk.WindowType.POPUP, type_hint=Gdk.WindowTypeHint.NOTIFICATION,
                    default_width=300, default_height=120)
window.move(1300, 880)
window.show()
Gtk.main()`]);
  t.after(() => program.kill());
  await until(() => windowNamed('Somebody calls'), 'a call that rings');
  await until(() => inBadge(app, `${card}.matches(':hover')`), 'the badge in front');
  assert.equal(placeOf('call')[1], 928, 'not from under the pointer');
  xdotool('mousemove', 0, 0);
  await until(() => placeOf('call')?.[1] === 824, 'the badge above its buttons');
  xdotool('windowmove', windowNamed('Somebody calls'), 1300, 800);
  await until(() => placeOf('call')?.[1] === 744, 'the badge above them again, though it was in front');
  await app.event('call:mic_level', ({ level }) => level === 0);
  pactl('set-default-source', 'headset');
  await app.event('call:mic_level', ({ level }) => level > 0.2);
  xdotool('key', hotkeys.rec_pause);
  await app.event('call:paused', ({ paused }) => paused);
  await chooseInTray(app, 'Продолжить запись');
  await app.event('call:paused', ({ paused }) => !paused);
  xdotool('key', hotkeys.rec_stop);
  await app.event('call:finished');

  const main = windowNamed('Korvel');
  xdotool('windowmove', main, 0, 0, 'windowsize', main, 1600, 1000);
  await until(() => placeOf('main')?.[2] === 1600, 'the large window');
  await chooseInTray(app, 'Записать только звук');
  const [, top, , height] = placeOf('main');
  await until(() => {
    const place = placeOf('call');
    return place && place[1] + place[3] <= top + height - 96;
  }, 'the badge above the main button');

  // «Индикатор записи» holds at once, and the badge comes back with what it showed.
  const indicate = (value) => app.call('set_config_value', { key: 'calls.indicator', value });
  await press(app, 'call', 'Показать текст разговора');
  await badgeIs(app, '380x320');
  const open = placeOf('call');
  await indicate('float');
  await inBadge(app, '1');
  assert.deepEqual(placeOf('call'), open);
  await indicate('tray');
  await gone('call');
  await indicate('float');
  await until(() => placeOf('call')?.[3] === 320, 'the badge with its text');
  await indicate('tray');
  await gone('call');
  await app.call('reset_config');
  await shown('call');
  await chooseInTray(app, 'Остановить запись');
  await app.event('call:finished');
});
