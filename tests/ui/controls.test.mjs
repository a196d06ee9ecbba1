// The pages of the recording controls against a scripted back end.
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { messageOf } from '../../ui/src/rec-texts.js';
import { barPlace, sizeTexts } from '../../ui/src/region-geometry.js';
import { openPage } from './app-page.mjs';

const MARKUP = '<img src=x>';
const MICROPHONES = { picked: 'usual', devices: [{ id: 'usual', name: 'Встроенный', default: true }, { id: 'usb', name: MARKUP }] };

async function open(t, file, [width, height], replies) {
  const { page, close } = await openPage(replies, { width, height, file });
  t.after(close);
  return {
    page,
    emit: (event, payload = null) => page.evaluate((news) => window.fake.emit(...news), [event, payload]),
    asked: (name) => page.evaluate((command) => window.fake.named(command), name),
    reply: (more) => page.evaluate((added) => Object.assign(window.fake.replies, added), more),
    async drag([x, y], to) {
      await page.mouse.move(x, y);
      await page.mouse.down();
      await page.mouse.move(...to);
      await page.mouse.up();
    },
  };
}

test('the size of a region, and the place of its buttons', () => {
  assert.deepEqual(sizeTexts({ x: 0, y: 0, w: 1920, h: 1200 }, { px: 2, maxHeight: 1080 }), ['3840 × 2400', ' · в ролике 1728 × 1080']);
  assert.deepEqual(sizeTexts({ x: 0, y: 0, w: 401, h: 1081 }, { px: 1, maxHeight: 1080 }), ['400 × 1080', '']);
  const place = (y, h) => barPlace({ x: 0, y, w: 100, h }, { w: 260, h: 44 }, { w: 800, h: 600 });
  assert.deepEqual([place(100, 100), place(400, 190), place(0, 600)], [{ x: 8, y: 210 }, { x: 8, y: 346 }, { x: 8, y: 546 }]);
});

test('a region starts on release, or is adjusted first; a stray click is dropped', async (t) => {
  const view = { instant: true, max_h: 1080, origin: { x: -1440, y: 0 }, top: 0, unit: 1, px: 1 };
  const { page, emit, asked, drag } = await open(t, 'region.html', [1440, 900], { rec_region_view: view });
  await page.waitForSelector('text=Выделите область для записи');
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await page.waitForFunction(() => fake.named('say').some(({ text }) => /^Выделите область для записи\s.*стрелки/.test(text)));
  await drag([100, 50], [163, 250]);
  await drag([500, 350], [100, 50]);
  assert.deepEqual(await asked('rec_start_region'), [{ x: -1340, y: 50, w: 400, h: 300 }]);

  await emit('region:reset', { ...view, instant: false });
  await drag([100, 100], [300, 300]);
  await drag([200, 200], [1430, 200]);    // stops at the edge
  await drag([1241, 101], [1141, 401]);   // the upper left handle, past the lower edge
  await page.keyboard.press('Enter');
  assert.deepEqual((await asked('rec_start_region'))[1], { x: -300, y: 300, w: 300, h: 100 });

  await drag([100, 100], [300, 300]);
  await emit('region:clear', { from: 'region-1' });
  await page.keyboard.press('Enter');
  assert.equal((await asked('rec_start_region')).length, 2);

  for (const key of ['ArrowUp', 'ArrowLeft', 'ArrowDown', 'Shift+ArrowRight', 'Shift+ArrowUp']) await page.keyboard.press(key);
  assert.deepEqual((await asked('say')).at(-1), { text: '728 × 442, слева 352, сверху 233' });
  for (let i = 0; i < 100; i += 1) await page.keyboard.press('Shift+ArrowLeft');  // one too small couldn't be recorded
  await page.keyboard.press('Enter');
  assert.deepEqual((await asked('rec_start_region'))[2], { x: -1088, y: 233, w: 64, h: 442 });
});

test('a screen reader is told how to pick a window', async (t) => {
  const { page } = await open(t, 'pick.html', [1440, 900], { capture_pick_view: { kind: 'window', hint: 'Выберите окно' } });
  await page.waitForSelector('text=Выберите окно');
  const said = await page.evaluate(() => new Promise((done) => {
    for (let i = 0; i < 2; i += 1) window.dispatchEvent(new Event('focus'));
    setTimeout(() => done(fake.named('say').map(({ text }) => text)), 300);
  }));
  assert.deepEqual([said.length, /^Выберите окно\s.*Enter/.test(said[0])], [1, true]);
});

test('the panel: a refused switch jumps back, a chosen device is switched on, Escape closes the list first', async (t) => {
  const { page, asked, emit, reply } = await open(t, 'capture.html', [588, 316], {
    capture_state: { system_audio: true, mic: false, camera: true, desktop_picks: true }, capture_set: { fails: 'нет' }, capture_pick: { hangs: true },
    mic_devices: MICROPHONES, camera_devices: { devices: [], picked: '' },
  });
  await page.waitForSelector('#camgroup.none:not(.on)');
  // Where the desktop asks for the window, it doesn't tell whose sound to take.
  assert.deepEqual(await page.evaluate(() => [...document.querySelectorAll('[data-kind=window], #sound button')].map(({ title }) => title).sort()),
    ['Звук компьютера пишется', 'Рабочий стол спросит, какое окно']);
  await page.click('#camgroup button');
  await page.click('#sound button');
  await page.waitForSelector('#sound.on');
  assert.deepEqual(await asked('capture_set'), [{ key: 'system_audio', on: false }]);

  await reply({ capture_set: { mic: true }, camera_devices: { devices: [{ name: 'Logitech' }], picked: '' }, capture_state: { camera: true, one_file: true } });
  await emit('capture:open');
  await page.waitForSelector('[title="Камера пишется прямо в ролик"]');
  await page.click('[title="Выбрать микрофон"]');
  assert.deepEqual(await page.locator('#list .opt .cut').allTextContents(), ['Встроенный', MARKUP]);
  assert.equal(await page.textContent('#list .on .note'), 'из системы');
  const { list } = (await asked('capture_list')).at(-1);
  assert.equal(list.y + list.h, 250);
  for (const key of ['ArrowUp', 'Enter']) await page.keyboard.press(key);
  await page.waitForSelector('#micgroup.on');
  assert.deepEqual([await asked('rec_set_mic'), (await asked('capture_list')).at(-1)], [[{ id: 'usb' }], { list: null }]);

  for (const key of ['ArrowUp', 'Escape']) await page.keyboard.press(key);
  assert.equal((await asked('capture_close')).length, 0);
  await page.keyboard.press('Escape');
  assert.equal((await asked('capture_close')).length, 1);
  await page.dblclick('text=Окно');
  assert.deepEqual(await asked('capture_pick'), [{ kind: 'window' }]);
});

test('the panel: the list of cameras that are slow to answer opens when they do, and Tab closes it; the focus is seen', async (t) => {
  const { page, emit, asked } = await open(t, 'capture.html', [588, 316], { camera_devices: { hangs: true } });
  await page.waitForFunction(() => window.fake.named('camera_devices').length);
  await page.evaluate(() => {
    window.fake.replies.camera_devices = new Promise((answer) => { window.answer = answer; });
  });
  await emit('capture:open');
  await page.click('[title="Выбрать камеру"]');
  await page.evaluate(() => window.answer({ devices: [{ name: 'Первая' }, { name: 'Вторая' }], picked: '' }));
  await page.waitForSelector('.opt:focus:has-text("Первая")');
  await page.keyboard.press('Tab');
  assert.deepEqual((await asked('capture_list')).at(-1), { list: null });
  await page.keyboard.press('Shift+Tab');
  assert.equal(await page.evaluate(() => getComputedStyle(document.activeElement.closest('.dev > button')).outlineOffset), '-2px',
    'the ring lies inside: the group cuts off the rest');
  await emit('capture:open');  // another time: keys begin anew
  await page.waitForFunction(() => document.activeElement.id === 'card');
});

test('the recording window: titles are text, a choice that is gone is cleared, a warning stays under Escape', async (t) => {
  const windows = [{ hwnd: 1, pid: 10, app: MARKUP, title: MARKUP }, { hwnd: 2, pid: 20, app: 'учёт', title: '' }];
  const { page, emit, asked, reply } = await open(t, 'rec.html', [420, 560], { rec_view: { view: 'pick' }, rec_windows: windows, mic_devices: MICROPHONES });
  await page.click('.win:has-text("учёт")');
  assert.equal(await page.locator('img').count(), 0);
  await page.keyboard.press('Enter');
  await page.click('#micbox .field');
  for (const key of ['Escape', 'Enter', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  assert.deepEqual([await asked('rec_set_mic'), await asked('rec_start_window')], [[{ id: 'usb' }], [{ hwnd: 2, pid: 20 }]]);
  await reply({ rec_windows: windows.slice(0, 1) });
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await page.waitForFunction(() => document.querySelectorAll('.win').length === 1 && document.querySelector('.primary').disabled);

  await emit('rec:view', { view: 'low_disk', phase: 'running', minutes: 21, disk: '«Данные»', free_gb: 3.4, need_gb: 5, recording: 7 });
  await page.waitForFunction(() => window.fake.named('rec_fit').length);
  assert.match(await page.textContent('#text'), /осталось\s3,4\sГБ.*около\s21\sминуты/);
  await page.waitForFunction(() => window.fake.named('say').some(({ text }) => text.startsWith('Мало места на диске. На диске')));
  await page.keyboard.press('Escape');
  await page.click('text=Остановить запись');
  assert.deepEqual([await asked('rec_close'), await asked('rec_stop')], [[], [{ recording: 7 }]]);
});

test('an error offers what mends it', () => {
  const first = (view) => messageOf({ view: 'error', text: '', ...view }).buttons[0].command;
  assert.deepEqual([{ retry_pick: true }, { text: 'Папки для записей нет.' }, { text: 'Область мала.' }].map(first),
    ['rec_show_pick', 'rec_open_settings', 'rec_close']);
});
