// The badge's page against a scripted back end: what it shows after which news, and what it asks for.
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { openPage, stopClock } from './app-page.mjs';

async function openBadge(t, replies) {
  const { page, close } = await openPage(replies, { width: 380, height: 320, file: 'call.html' });
  t.after(close);
  await page.waitForSelector('#card.on');
  await stopClock(page);
  return {
    page,
    emit: (event, payload = {}) => page.evaluate((news) => window.fake.emit(...news), [event, payload]),
    asked: (name) => page.evaluate((command) => window.fake.named(command), name),
    shows: async () => (await page.innerText('#card')).replace(/\s+/g, ' ').trim(),
    reply: (more) => page.evaluate((added) => Object.assign(window.fake.replies, added), more),
    press: (selector) => page.evaluate((found) => document.querySelector(found).click(), selector),
  };
}

test('a running recording: its state at loading, warnings that the other side clears, speech as text', async (t) => {
  const { page, emit, asked, shows, press } = await openBadge(t, {
    calls_status: { recording: true, paused: true, app: 'Zoom', mode: 'screen', elapsed_sec: 3725, video_bytes: 1.2e9 },
    calls_set_paused: { fails: 'Запись не идёт.' },
  });
  const line = 'Zoom 1:02:05 · 1,2 ГБ';
  const microphone = () => page.getAttribute('#mic', 'title');
  assert.equal(await microphone(), 'Микрофон пишется');
  await emit('call:state', { elapsed_sec: 3725, video_bytes: 1.2e9, muted: true });
  assert.match(await microphone(), /ваш голос в запись не попадает/);
  assert.equal(await shows(), line);
  await emit('call:warning', { kind: 'far_silent', text: '' });
  await emit('call:line', { side: 'me', text: '<b>Алло</b>' });
  assert.equal(await shows(), `${line} Собеседника не слышно.`);
  await emit('call:line', { side: 'them', text: 'Да' });
  assert.equal(await shows(), line);
  await emit('call:warning', { kind: 'mic_back', text: 'Микрофон снова пишется.' });
  await emit('call:video', { on: true });
  assert.equal(await shows(), `${line} Микрофон снова пишется.`);
  await emit('call:line', { side: 'me', text: 'Я тут' });
  assert.equal(await shows(), line);
  assert.deepEqual(await asked('call_set_expanded'), [{ expanded: false }, { expanded: false }]);

  await emit('call:warning', { kind: 'video_lost', text: 'Видео остановилось.' });
  await emit('call:line', { side: 'them', text: 'Слышно' });
  assert.equal(await shows(), `${line} Видео остановилось.`);
  await emit('call:video', { on: true });
  assert.equal(await shows(), line);
  await press('#expand');
  assert.equal(await shows(), `${line} Вы: <b>Алло</b> Собеседник: Да Вы: Я тут Собеседник: Слышно`);
  await press('#expand');
  await press('#pause');
  assert.equal(await shows(), `${line} Запись не идёт.`);
  for (const paused of [false, true]) await emit('call:paused', { paused });
  assert.deepEqual((await asked('say')).map(({ text }) => text),
    ['Собеседника не слышно.', 'Микрофон снова пишется.', 'Видео остановилось.', 'Запись идёт дальше', 'Запись на паузе']);
});

test('from the stop to the summary, under a countdown, and a failure that waits to be read', async (t) => {
  const { page, emit, asked, shows } = await openBadge(t, { calls_status: { recording: true, app: 'Экран', mode: 'screen' } });
  await emit('call:stopping');
  await emit('call:text_saved', { video: true, lines: 0 });
  assert.match(await shows(), /^Собираю видео и расшифровку…/);
  await emit('call:text_saved', { video: true, lines: 3 });
  assert.match(await shows(), /^Собираю ролик… .* Открыть$/);
  await emit('countdown:start', { left_ms: 3000, total_ms: 3000, title: 'Окно', region: false });
  await emit('call:saved', { app: 'Экран', call: false, video: true, minutes: 12, lines: 3 });
  assert.equal(await shows(), '3 Окно Отмена Esc');
  await emit('countdown:end', { keep: true });
  assert.equal(await shows(), 'Запись сохранена · Экран Видео в папке записей, расшифровка в Истории · 12 мин. Открыть Скрыть');

  await emit('call:started', { app: 'Zoom', mode: 'audio', mic: true });
  await page.clock.runFor(13_000);
  assert.equal(await shows(), 'Zoom 0:13');
  await emit('call:state', { elapsed_sec: 13, voices: 3 });
  assert.equal(await shows(), 'Zoom 0:13 · 3 голоса');
  const long = 'Переговорная комната Яндекс Телемоста';  // is cut anyway, but not for this
  await emit('call:started', { app: long, mode: 'audio', mic: true });
  await emit('call:state', { elapsed_sec: 0, voices: 3 });
  assert.equal(await shows(), `${long} 0:00`);
  await emit('call:stopping');
  await emit('call:error', { message: 'Диск полон.' });
  await page.clock.runFor(13_000);
  assert.equal(await shows(), 'Запись остановлена Диск полон. Открыть Скрыть');
  assert.deepEqual(await asked('calls_dismiss'), []);

  await emit('call:saved', { app: 'Zoom', call: true, video: null, minutes: 0, lines: 21 });
  assert.match(await shows(), /Расшифровка сохранена · 21 реплика\./);
  await page.clock.runFor(11_000);
  assert.equal((await asked('calls_dismiss')).length, 0);
  await page.clock.runFor(2000);
  assert.deepEqual(await asked('calls_dismiss'), [{ summary: true }]);
  await emit('call:saved', { app: 'Экран', video: true, minutes: 1, in_editor: true });
  await page.clock.runFor(100);
  assert.equal((await asked('calls_dismiss')).length, 2);
  await emit('call:saved', { app: 'Экран', video: true, minutes: 0, lines: 0 });
  assert.match(await shows(), /Видео в папке записей\./);

  await emit('call:started', { app: 'Экран', mode: 'screen' });
  await emit('call:warning', { kind: 'disk_full', text: 'Видео сохранено.' });
  await emit('call:stopping');
  await emit('call:saved', { app: 'Экран', video: false, video_waits: true });
  assert.match(await shows(), /Для видео не хватило места/);
  await emit('call:saved', { app: 'Экран', video: false, video_too_large: true });
  assert.match(await shows(), /не хранит файлы больше 4 ГБ/);
});

test('an offer tells which key records, if one does, and is said: the badge never has the keyboard', async (t) => {
  const { page, emit, asked, reply, shows } = await openBadge(t, {
    calls_status: { detected: true, app: 'Zoom' }, dictation_status: { hotkeys: { record_sound: 'ctrl+alt+KeyR' }, failures: {} },
  });
  const said = (count) => page.waitForFunction((least) => fake.named('say').length === least && fake.named('say').at(-1).text, count)
    .then((text) => text.jsonValue());
  assert.equal(await said(1), 'Похоже, идёт созвон в Zoom. Записать? С клавиатуры — Ctrl + Alt + R.');
  assert.match(await shows(), /С клавиатуры — Ctrl \+ Alt \+ R\./);
  await reply({ dictation_status: { hotkeys: { record_sound: 'ctrl+alt+KeyR' }, failures: { record_sound: 'занята' } } });
  await emit('call:detected', { app: 'Teams', ask: true });
  assert.equal(await said(2), 'Похоже, идёт созвон в Teams. Записать? Клавишу для этого можно назначить в настройках.');
  // What was answered meanwhile is offered no more.
  await page.evaluate(() => { window.fake.replies.dictation_status = new Promise((done) => { window.tellKeys = done; }); });
  await emit('call:detected', { app: 'Zoom', ask: true });
  await emit('call:started', { app: 'Zoom' });
  await page.evaluate(() => window.tellKeys({ hotkeys: {}, failures: {} }));
  assert.equal((await asked('say')).length, 2);
});

test('a double click starts or pauses one recording; a drag is remembered by the lower edge, and neither a click nor scrolling is one', async (t) => {
  const { page, emit, asked, press } = await openBadge(t, { calls_status: { detected: true, app: 'Zoom' }, calls_start: { hangs: true } });
  await page.dblclick('text=Только звук');
  assert.deepEqual(await asked('calls_start'), [{ appName: 'Zoom' }]);

  await page.evaluate(() => { window.korvel.window.outerPosition = async () => window.place; });
  for (const [from, to] of [[[10, 20], [10, 20]], [[10, 20], [300, 400]]]) {
    const stand = ([x, y]) => page.evaluate((place) => { window.place = place; }, { x, y });
    await stand(from);
    await page.locator('#title').hover();
    await page.mouse.down();
    await stand(to);
    await page.mouse.up();
    await page.clock.runFor(5000);
  }
  assert.deepEqual(await asked('overlay_save_pos'), [{ label: 'call', x: 300, y: 400 + 320 - 56 }]);

  await emit('call:started', { app: 'Zoom', mode: 'audio' });
  await page.dblclick('#pause');
  assert.deepEqual(await asked('calls_set_paused'), [{ paused: true }]);
  await press('#expand');
  for (let line = 0; line < 30; line += 1) await emit('call:line', { side: 'me', text: 'Да' });
  const bar = await page.evaluate(() => {
    window.drags = 0;
    window.korvel.window.startDragging = () => { window.drags += 1; };
    const { right, bottom } = document.getElementById('script').getBoundingClientRect();
    return [right - 5, bottom - 30];
  });
  for (const [x, y] of [bar, [bar[0] - 100, bar[1]]]) {
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.up();
  }
  assert.equal(await page.evaluate('drags'), 1);
});
