// The video editor in the page: mouse and keys, saving, late answers, exports and the filter window.
import assert from 'node:assert/strict';
import test from 'node:test';
import { drawn, resize } from './app-page.mjs';
import { KEY, editorInfo, openEditor, screenRecord, showVideo } from './editor-page.mjs';
import { record } from './job-page.mjs';

const sent = (page, name) => page.evaluate((command) => fake.named(command), name);
const untilSent = (page, name, count = 1) => page.waitForFunction(([command, n]) => fake.named(command).length >= n, [name, count]);
const flush = (page) => page.evaluate(() => ed.flush());
const member = (page, path) => page.evaluate((names) => names.split('.').reduce((value, name) => value[name], ed.p), path);
const footer = async (page) => (await page.textContent('.ve-export')).replaceAll('\u00a0', ' ');
const untilFooter = (page, text) => page.waitForFunction((wanted) => document.querySelector('.ve-export').textContent.replaceAll('\u00a0', ' ').includes(wanted), text);

/** Where a time stands on a row of the timeline, in the window. */
async function spot(page, row, ms) {
  await page.waitForFunction(() => ed.timeline.visible > 0);
  const { x, y, width, height } = await page.locator(row).first().boundingBox();
  return [x + (width * ms) / await member(page, 'source.ms'), y + Math.min(height / 2, 16)];
}

async function drag(page, from, ...ways) {
  await page.mouse.move(...from);
  await page.mouse.down();
  for (const to of ways) await page.mouse.move(...to, { steps: 4 });
  await page.mouse.up();
}

async function centre(page, selector) {
  const { x, y, width, height } = await page.locator(selector).boundingBox();
  return [x + width / 2, y + height / 2];
}

const near = (value, wanted, margin = 150) => assert.ok(Math.abs(value - wanted) <= margin, `${value} is not about ${wanted}`);

test('keys split, cut and undo in any layout, and leave fields and sliders alone', async (t) => {
  const page = await openEditor(t);
  const told = (text) => page.waitForFunction((wanted) => fake.named('say').at(-1)?.text.startsWith(wanted), text);
  /** With what the last key leads to: the editor's timer was set before this one. */
  const said = () => page.evaluate(() => new Promise((done) => { setTimeout(() => done(fake.named('say').map(({ text }) => text)), 300); }));
  await page.mouse.click(...await spot(page, '.tl-strip', 30000));
  await page.keyboard.press('Delete');
  await told('Удалено');
  await untilFooter(page, 'Нечего выгружать');
  await page.click('text=Вернуть всё');
  assert.deepEqual(await member(page, 'cuts'), []);

  await page.evaluate(() => ed.playback.seek(10000));
  await page.keyboard.press('Shift+ArrowRight');
  await page.keyboard.press('ArrowLeft');
  await page.evaluate(() => document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'ы', code: 'KeyS', bubbles: true })));
  await page.keyboard.press('s');
  assert.deepEqual(await member(page, 'splits'), [10967]);
  await told('Разрезано: 0:10,9');
  // The tools are for the piece under the playhead.
  const piece = () => page.evaluate(() => ed.selected?.piece.from);
  assert.equal(await piece(), 10967);
  await page.keyboard.press('ArrowLeft');
  assert.equal(await piece(), 0);
  await told('0:10,9');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Control+z');
  assert.deepEqual(await member(page, 'splits'), []);
  await told('Отменено');
  await page.keyboard.press('Control+y');
  const before = await said();
  await page.keyboard.press('s');
  assert.deepEqual(await said(), before, 'it is cut there already');
  await page.evaluate(() => {  // a key that is held
    for (const key of ['ArrowLeft', 'ArrowRight']) document.body.dispatchEvent(new KeyboardEvent('keydown', { key, code: key, bubbles: true }));
  });
  assert.equal((await said()).length, before.length + 1);

  const pad = async () => [await member(page, 'frame.pad'), Math.round(await page.evaluate(() => ed.playback.time))];
  await page.focus('[aria-label="Отступ"]');
  assert.match(await page.evaluate(() => document.activeElement.ariaValueText), /^\d+\spx$/);
  await page.keyboard.press('ArrowRight');  // as after a drag
  assert.deepEqual(await pad(), [64, 11000]);
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('ArrowRight');
  assert.deepEqual(await pad(), [65, 11000]);
  // A screen reader passes over a change that leaves the number as it was.
  const shadow = page.getByRole('group', { name: 'Тень' }).getByRole('slider', { name: 'Сдвиг тени' });
  const offset = await shadow.getAttribute('aria-valuenow');
  await shadow.press('ArrowDown');
  assert.notEqual(await shadow.getAttribute('aria-valuenow'), offset);
  await page.keyboard.press('Control+z');
  // Tab passes over a colour field in the program's web view, not over its tile.
  await page.click('[role="radio"]:text-is("Цвет")');
  await page.evaluate(() => document.querySelector('[type="color"]').addEventListener('click', (e) => { window.asked = !e.preventDefault(); }));
  await page.getByRole('button', { name: 'Свой цвет' }).press('Enter');
  assert.equal(await page.evaluate(() => window.asked), true);
  // So it is with rows of radio buttons.
  const fill = async () => [await member(page, 'background.kind'), Math.round(await page.evaluate(() => ed.playback.time))];
  await page.click('[role="radio"]:text-is("Цвет")');
  await page.keyboard.press('ArrowRight');
  assert.deepEqual(await fill(), ['color', 11033]);
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('ArrowRight');
  assert.deepEqual(await fill(), ['gradient', 11033]);
  for (let i = 0; i < 2; i += 1) await page.keyboard.press('Control+z');
  await page.evaluate(() => ed.playback.seek(20000));
  await page.click('[aria-label="Переименовать"]');
  await page.fill('.modal input', '');
  await page.keyboard.press('s');
  assert.deepEqual([await page.inputValue('.modal input'), await member(page, 'splits')], ['s', [10967]]);
  await page.keyboard.press('Escape');

  // Whatever was clicked last, Space plays; only who came to a button by Tab presses that one.
  await page.click('[role="tab"]:has-text("Звук")');
  for (const playing of [true, false]) {
    await page.keyboard.press('Space');
    await page.waitForFunction((wanted) => ed.playback.playing === wanted, playing);
    assert.equal(/^0:/.test((await said()).at(-1)), !playing, 'where it stands is told when it does');
  }
  await page.click('[role="tab"]:has-text("Эффекты")');
  await page.keyboard.press('Tab');
  await page.focus('[role="tab"]:has-text("Кадр")');
  await page.keyboard.press('Space');
  assert.deepEqual(await page.evaluate(() => [ed.vEd.tab, ed.playback.playing]), ['frame', false]);

  // A look at the text costs no step.
  await page.click('button:text-is("Текст")');
  await page.waitForFunction(() => !ed.key);
  await page.click('button:text-is("Видео")');
  await page.waitForFunction(() => ed.p);
  await page.keyboard.press('Control+z');
  assert.equal(await member(page, 'frame.pad'), 64);
});

test('a dragged slider is one undo step and one save, and closing the window right after it loses nothing', async (t) => {
  const page = await openEditor(t);
  await page.evaluate(() => {
    const slider = document.querySelector('[aria-label="Отступ"]');
    for (let value = 101; value <= 140; value += 1) {
      slider.value = value;
      slider.dispatchEvent(new Event('input', { bubbles: true }));
    }
    slider.dispatchEvent(new Event('change', { bubbles: true }));
    fake.emit('ui:close-requested', { requestId: 7 });
  });
  await untilSent(page, 'ui_close_ready');
  const calls = await page.evaluate(() => fake.calls.filter(({ name }) => /_save$|close_ready/.test(name)));
  assert.deepEqual(calls.map(({ name, args }) => [name, (args.project || args.defaults)?.frame.pad]).sort(),
    [['ui_close_ready', undefined], ['video_defaults_save', 140], ['video_project_save', 140]]);
  assert.equal(calls.at(-1).name, 'ui_close_ready');
  assert.deepEqual(await page.evaluate(() => ed.past.map(({ frame }) => frame.pad)), [64]);
});

test('an edit that could not be written is told, kept, and written with the next try', async (t) => {
  const page = await openEditor(t, { replies: { video_project_save: { fails: 'Правка не сохранилась: диск полон' } } });
  await page.click('[aria-label="Лагуна"]');
  await page.waitForSelector('.toast:has-text("сохранились")');
  await page.click('button:text-is("Текст")');
  await showVideo(page);
  await page.waitForSelector('.save.bad');
  assert.equal(await member(page, 'background.preset'), 'lagoon');
  await page.evaluate(() => { fake.replies.video_project_save = null; });
  await flush(page);
  await page.waitForSelector('.save:has-text("Сохранено")');
  assert.equal((await sent(page, 'video_project_save')).at(-1).project.background.preset, 'lagoon');
});

test('a late answer changes nothing; a project of a newer version and an untouched one are never saved', async (t) => {
  const other = screenRecord({ key: '/calls/b.wav', file: '/calls/b.wav', created_at: 5 });
  const page = await openEditor(t, { replies: { history_page: { items: [screenRecord(), other], total: 2, nextCursor: null } } });
  await page.evaluate((info) => {
    const { backend } = app;
    backend.videoProjectGet = (key) => (key.endsWith('b.wav') ? new Promise((resolve) => { window.answerLate = resolve; }) : Promise.resolve(info));
  }, editorInfo({ project: { newer: true }, defaults: null }));
  await showVideo(page, 1);
  await page.waitForFunction(() => window.answerLate);
  await showVideo(page, 0);
  await page.waitForSelector('.ve-line:has-text("новая версия")');
  await page.evaluate((info) => answerLate(info), editorInfo({ project: { v: 2, frame: { pad: 7 } }, source: { exists: false } }));
  await page.click('[aria-label="Лагуна"]');
  await flush(page);
  assert.deepEqual(await page.evaluate(() => [ed.key, ed.vEd.status, ed.p.frame.pad, ed.p.background.preset]), [KEY, 'ready', 64, 'lagoon']);
  assert.deepEqual([await sent(page, 'video_project_save'), await sent(page, 'video_defaults_save')], [[], []]);

  // A photo that is still being copied stays with the record that it was chosen for.
  await page.evaluate(() => {
    fake.chosen = ['/дача.jpg'];
    fake.replies.video_bg_import = new Promise((resolve) => { window.copied = resolve; });
    window.picking = ed.pickPhoto();
  });
  await untilSent(page, 'video_bg_import');
  await showVideo(page, 1);
  await page.evaluate((info) => answerLate(info), editorInfo({ project: { v: 2, frame: { pad: 7 } } }));
  await page.waitForFunction(() => ed.p?.frame.pad === 7);
  await page.evaluate(() => { copied('/data/photo.jpg'); return picking; });
  assert.equal(await member(page, 'background.image'), null);
});

test('a microphone that was filtered live is not filtered twice, and the default chain survives', async (t) => {
  const chain = [{ id: 'g', type: 'gain', on: true, db: 6 }, { id: 'p', type: 'vst3', on: true, path: '/p.vst3', cid: 'A'.repeat(32), name: 'Зал', vendor: '' }];
  const defaults = { sound: { filters: { mic: chain } } };
  const page = await openEditor(t, { info: { defaults, mic_live: { chain }, mic_clean: true }, replies: { video_defaults_get: defaults } });
  assert.deepEqual(await member(page, 'sound.filters.mic'), []);
  await page.click('[aria-label="Лагуна"]');
  await flush(page);
  const [{ key, defaults: look }] = await sent(page, 'video_defaults_save');
  assert.deepEqual([key, look.background.preset, look.sound.filters.mic], [KEY, 'lagoon', chain]);

  await page.click('[role="tab"]:has-text("Звук")');
  await page.click('[aria-label="Чистый микрофон"]');
  const [gain, plugin] = await member(page, 'sound.filters.mic');
  assert.deepEqual([gain.db, await sent(page, 'vst_state_copy')], [6, [{ fromKey: ':defaults', fromId: 'p', toKey: KEY, toId: plugin.id }]]);
  await page.click('[aria-label="Чистый микрофон"]');
  assert.deepEqual(await member(page, 'sound.filters.mic'), []);
});

test('a microphone whose live filters failed is filtered in the editor, from its clean copy, unless they were switched off since', async (t) => {
  const chain = (on) => [{ id: 'g', type: 'gain', on, db: 6 }];
  for (const [on, wanted] of [[true, [chain(true), true]], [false, [[], false]]]) {
    const info = { defaults: { sound: { filters: { mic: chain(on) } } }, mic_live: { failed_at_ms: 9000, chain: chain(true) }, mic_clean: true };
    const page = await openEditor(t, { info });
    assert.deepEqual([await member(page, 'sound.filters.mic'), await member(page, 'sound.mic_clean')], wanted);
  }
});

test('a new video starts with the filters of the settings, and its own stay with it', async (t) => {
  const gain = (id) => ({ id, type: 'gain', on: true, db: -18 });
  const defaults = { sound: { filters: { mic: [gain('a')], mix: [gain('b')] } } };
  const page = await openEditor(t, { info: { defaults }, replies: { video_defaults_get: defaults } });
  assert.deepEqual(await member(page, 'sound.filters'), { mic: [gain('a')], sys: [], mix: [] });
  await page.evaluate(() => {
    ed.filters.open('sys');
    ed.filters.add({ type: 'limiter' });
    ed.filters.close();
  });
  await flush(page);
  assert.deepEqual(await sent(page, 'video_defaults_save'), []);
  await page.click('[aria-label="Лагуна"]');
  await flush(page);
  const [{ defaults: look }] = await sent(page, 'video_defaults_save');
  assert.deepEqual([look.background.preset, look.sound.filters.mic, look.sound.filters.sys], ['lagoon', [gain('a')], []]);
  // Another photo is handed on, too, though all members are as they were.
  for (const count of [2, 3]) {
    await page.evaluate(() => {
      fake.chosen = ['/дача.jpg'];
      fake.replies.video_bg_import = '/data/photo.jpg';
      return ed.pickPhoto();
    });
    await flush(page);
    assert.equal((await sent(page, 'video_defaults_save')).length, count);
  }
});

test('a look that was tried in an old video and taken back leaves that of new recordings', async (t) => {
  const defaults = { frame: { pad: 30 } };
  const page = await openEditor(t, { info: { defaults: null, project: { v: 2, frame: { pad: 7 } } }, replies: { video_defaults_get: defaults } });
  await page.click('[aria-label="Лагуна"]');
  await flush(page);
  await page.evaluate(() => { fake.replies.video_project_get.project = fake.named('video_project_save').at(-1).project; });
  await page.click('button:text-is("Текст")');
  await showVideo(page);
  await page.waitForFunction(() => ed.past.length);
  await page.keyboard.press('Control+z');
  await flush(page);
  const looks = await sent(page, 'video_defaults_save');
  assert.deepEqual(looks.map(({ key, defaults: { frame, background } }) => [key, frame.pad, background?.preset]), [[KEY, 7, 'lagoon'], [null, 30, undefined]]);
});

test('paused in a long frame the element stands where that begins, and plays from the playhead', async (t) => {
  const page = await openEditor(t, { replies: { video_frame_steps: [0, 4000, 1000, 30] } });
  // A seek waits for the one before it.
  const untilAt = (ms) => page.waitForFunction((wanted) => Math.round(app.player.element.currentTime * 1000) === wanted, ms);
  await page.evaluate(() => ed.playback.seek(3900));
  await untilAt(2);  // the frames are asked for
  await page.evaluate(() => ed.playback.seek(4900));
  await untilAt(4002);
  await page.evaluate(() => { app.player.element.play = async () => {}; });
  await page.evaluate(() => app.player.play());
  await untilAt(4902);

  // Neither what plays in place of the file nor the next video has these frames.
  await page.evaluate(() => {
    app.player.pause();
    app.player.update({ isCopy: true });
    ed.playback.seek(4500);
  });
  await untilAt(4502);
  await page.evaluate(() => {
    app.player.update({ isCopy: false });
    fake.replies.video_frame_steps = null;
  });
  await page.click('button:text-is("Текст")');
  await page.waitForFunction(() => !ed.key);
  await page.click('button:text-is("Видео")');
  await page.waitForFunction(() => ed.p);
  await page.evaluate(() => ed.playback.seek(4700));
  await untilAt(4702);
});

test('the mouse trims, adds, moves and aims, and every drag is one undo step', async (t) => {
  const page = await openEditor(t, { info: { project: { v: 2, cuts: [{ from: 8000, to: 10000 }] } } });
  const [, y] = await spot(page, '.tl-strip', 0);
  const [handle] = await centre(page, '.tl-trim.start');
  const [[zero], [far], [back]] = await Promise.all([0, 20000, 5000].map((ms) => spot(page, '.tl-strip', ms)));
  await drag(page, [handle, y], [handle + far - zero, y], [handle + back - zero, y]);
  near(await member(page, 'trim.start'), 5000);
  assert.deepEqual(await member(page, 'cuts'), [{ from: 8000, to: 10000 }]);

  await drag(page, await spot(page, '.tl-lane', 20000), await spot(page, '.tl-lane', 30000));
  assert.equal(await page.textContent('[role="menuitem"][aria-disabled]'), 'Камеранет камеры');
  await page.click('[role="menuitem"]:has-text("Размытие")');
  await page.waitForFunction(() => /^Добавлено: 0:[12]/.test(fake.named('say').at(-1)?.text));
  assert.match(await page.getAttribute('.tl-out button', 'aria-label'), /^Вернуть: вырезано 0:02/);
  await drag(page, await spot(page, '.tl-lane', 25000), await spot(page, '.tl-lane', 35000));
  const before = await member(page, 'lanes.blur.0');
  near(before.from, 30000);
  near(before.to, 40000);
  await page.waitForSelector('.ve-handles:not([hidden])');
  const corner = await centre(page, '[data-handle="se"]');
  await drag(page, corner, [corner[0] + 900, corner[1] + 900]);
  const { x, w } = await member(page, 'lanes.blur.0.rect');
  assert.deepEqual([x, x + w], [before.rect.x, 320]);
  // Where the picture has no blur, there is none to take hold of.
  await page.evaluate(() => ed.playback.seek(50000));
  await page.waitForSelector('.ve-handles', { state: 'hidden' });

  await page.click('[aria-label="Назад к списку"]');
  await page.click('.ve-rows button:has-text("Приближение")');
  await page.waitForSelector('.ve-stage.aims');
  const middle = await centre(page, '.ve-stage');
  await drag(page, [middle[0], middle[1] - 100], [middle[0] + 100, middle[1] - 100]);
  assert.ok(await member(page, 'lanes.zoom.0.x') < 150);
  assert.equal(await page.evaluate(() => ed.past.length), 6);

  await page.click('[role="tab"]:has-text("Кадр")');
  await page.click('text=Обрезать');
  await page.waitForFunction(() => document.querySelector('.ve-handles').offsetWidth >= document.querySelector('.ve-fit').offsetWidth);
  await drag(page, await centre(page, '[data-handle="w"]'), middle);
  await page.click('.ve-tools button:has-text("Готово")');
  assert.deepEqual(await member(page, 'crop'), { x: 160, y: 0, w: 160, h: 180 });
});

test('the arrow keys move and size a hidden area that Tab has led to', async (t) => {
  const rect = { x: 100, y: 60, w: 80, h: 40 };
  const page = await openEditor(t, { info: { project: { v: 2, lanes: { blur: [{ id: 'b', from: 0, to: 9000, rect }] } } } });
  await page.evaluate(() => ed.set({ sel: { kind: 'blur', id: ed.p.lanes.blur[0].id } }));
  await page.waitForSelector('.ve-handles:not([hidden])');
  await page.focus('.ve-handles');
  await page.keyboard.press('ArrowRight');  // as after a click: the next frame
  assert.deepEqual([await member(page, 'lanes.blur.0.rect'), await page.evaluate(() => ed.playback.time > 0)], [rect, true]);
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  for (const key of ['ArrowLeft', 'ArrowDown', 'Shift+ArrowRight', 'Shift+ArrowUp']) await page.keyboard.press(key);
  const { x, y, w, h } = await member(page, 'lanes.blur.0.rect');
  assert.deepEqual([x < 100, y > 60, w > 80, h < 40], [true, true, true, true], `${[x, y, w, h]}`);
});

test('the arrow keys move the selected block, and with Shift its end', async (t) => {
  const page = await openEditor(t, { info: { project: { v: 2, lanes: { blur: [{ id: 'b', from: 9000, to: 20000 }, { id: 'c', from: 30000, to: 60000 }] } } } });
  await page.click('[role="tab"]:has-text("Эффекты")');
  await page.click('.ve-rows button:has-text("0:09")');
  const block = page.getByRole('slider', { name: /^Размытие: стрелки/ });
  while (!await block.evaluate((element) => element === document.activeElement)) await page.keyboard.press('Shift+Tab');
  const span = () => member(page, 'lanes.blur.0').then(({ from, to }) => [from, to]);
  await page.keyboard.press('ArrowRight');
  const [from, to] = await span();
  assert.ok(from > 9000 && to - from === 11000, `${from} – ${to}`);
  assert.equal(await block.getAttribute('aria-valuetext'), await page.evaluate(([a, b]) => import('./src/video-timeline.js')
    .then(({ frameText }) => `${frameText(a)} – ${frameText(b)}`), [from, to]));
  assert.equal(await block.getAttribute('aria-valuenow'), String(to));
  // It sticks to the next block's edge, as under the mouse: between them a frame would show the name.
  for (let i = 0; i < 60; i += 1) await page.keyboard.press('Shift+ArrowRight');
  assert.deepEqual(await span(), [from, 30000]);
  await page.keyboard.press('Shift+ArrowLeft');
  assert.ok((await span())[1] < 30000);
  await page.keyboard.press('Control+KeyZ');
  assert.deepEqual(await span(), [9000, 20000]);
  await page.keyboard.press('Delete');
  await page.waitForSelector('[role="tabpanel"]:focus');

  await page.evaluate(() => ed.addBlock('zoom', 0, 9000));
  await page.waitForSelector('.ve-stage[tabindex="0"]');
  const before = await member(page, 'lanes.zoom.0');
  await page.focus('.ve-stage');
  for (const key of ['ArrowLeft', 'ArrowDown']) await page.keyboard.press(key);
  const after = await member(page, 'lanes.zoom.0');
  assert.deepEqual([after.x < before.x, after.y > before.y], [true, true]);

  await page.getByRole('tab', { name: 'Кадр' }).press('Enter');
  await page.getByText('Сохранено').waitFor();  // nothing else is drawn then, which would help the focus on
  await page.getByRole('button', { name: 'Обрезать' }).press('Enter');
  await page.waitForSelector('.ve-tools button:text-is("Весь кадр"):focus');
});

test('a blur that seems to cover all of the clip does: not one frame at its ends shows the name', async (t) => {
  const page = await openEditor(t, { info: { project: { v: 2, trim: { start: 5000 }, cuts: [{ from: 20000, to: 25000 }] } } });
  const beside = async (ms, pixels) => {
    const [x, y] = await spot(page, '.tl-lane', ms);
    return [x + pixels, y];
  };
  const blurred = async () => {
    const { from, to } = await member(page, 'lanes.blur.0');
    return [from, to];
  };
  await drag(page, await beside(5000, 4), await beside(60000, -4));
  await page.click('[role="menuitem"]:has-text("Размытие")');
  assert.deepEqual(await blurred(), [5000, 60000]);
  await drag(page, await beside(60000, -2), await beside(20000, -5));
  assert.deepEqual(await blurred(), [5000, 20000]);
  await drag(page, await beside(10000, 0), await beside(30000, 2));
  assert.deepEqual(await blurred(), [25000, 40000]);
  await page.evaluate(() => ed.playback.seek(50000));
  await drag(page, await beside(40000, -2), await beside(50000, -4));
  assert.deepEqual(await blurred(), [25000, 50000]);
  // Its own edge holds it nowhere, and a step to another frame leaves it selected.
  await page.evaluate(() => ed.playback.seek(0));
  await drag(page, await beside(50000, -2), await beside(50000, 2));
  assert.notEqual((await blurred())[1], 50000);
  await page.keyboard.press('ArrowRight');
  assert.equal(await page.evaluate(() => !!ed.selected?.block), true);
});

test('playing leaves out cuts, stops at the end and starts over; leaving gives the element back', async (t) => {
  const end = 3_001_000;  // so far away that the test can look on, however slow it is
  const project = { v: 2, trim: { start: 1000, end }, cuts: [{ from: 1500, to: 50000 }], speed: [{ from: 50000, to: end, speed: 2, mute: true }] };
  const page = await openEditor(t, { seconds: 3600, info: { project } });
  await page.click('.ve-tools .play');
  await page.waitForFunction(() => ed.playback.time > 50000 && app.player.element.playbackRate === 2 && app.player.element.volume === 0);
  assert.equal(await page.evaluate((t) => {
    const { element } = app.player;
    const { set } = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, 'currentTime');
    // The program's web view tells the time before a seek for a moment longer.
    Object.defineProperty(element, 'currentTime', { get: () => 50, set, configurable: true });
    ed.playback.seek(t - 500);
    const { time } = ed.playback;
    delete element.currentTime;
    return time;
  }, end), end - 500);
  await page.waitForFunction(() => ed.atEnd);
  assert.equal(await page.evaluate(() => ed.playback.time), end);
  assert.deepEqual(await sent(page, 'make_preview'), []);  // though it isn't as long as its sound
  assert.equal(await page.evaluate(() => {
    app.toggleJobPlay();
    const { time } = ed.playback;
    app.goHistory();
    return Math.round(time / 100);
  }), 10);
  await page.waitForFunction(() => !ed.key);
  assert.deepEqual(await page.evaluate(() => ['paused', 'playbackRate', 'volume'].map((name) => app.player.element[name])), [true, 1, 1]);
});

test('an hour at the highest zoom draws only what is seen, wherever it is scrolled', async (t) => {
  const zoom = Array.from({ length: 400 }, (_, i) => ({ from: i * 9000, to: i * 9000 + 8000 }));
  const page = await openEditor(t, { seconds: 3600, info: { project: { v: 2, splits: zoom.map(({ to }) => to), lanes: { zoom } } } });
  await page.mouse.move(...await spot(page, '.tl-strip', 1800000));
  await page.keyboard.down('Control');
  while (await page.isEnabled('[aria-label="Крупнее"]')) await page.mouse.wheel(0, -120);
  const seen = () => page.evaluate(() => {
    const box = document.querySelector('.tl').getBoundingClientRect();
    const reach = (selector) => {
      const parts = [...document.querySelectorAll(selector)].map((part) => part.getBoundingClientRect());
      return parts[0].left <= box.left + 26 && parts.at(-1).right >= box.right - 12;
    };
    return { whole: reach('.tl-piece') && reach('.tl-ruler svg'), few: document.querySelectorAll('.tl *').length < 300 };
  });
  assert.equal(await page.evaluate(() => ed.timeline.width), 2160000);
  near(await page.evaluate(() => document.querySelector('.tl').scrollLeft / 0.6), 1800000, 6000);
  for (const left of [0, 300, 700, 1500000, 2160000]) {
    await page.evaluate((x) => { document.querySelector('.tl').scrollLeft = x; }, left);
    await drawn(page);
    assert.deepEqual(await seen(), { whole: true, few: true }, `at ${left}`);
  }
});

test('an export goes from the dialog to its end', async (t) => {
  const spotlight = (from, round) => ({ from, to: from + 1000, round });
  const project = { v: 2, background: { kind: 'none' }, lanes: { spot: [spotlight(0, 20), spotlight(2000, 0), spotlight(4000, 20)] } };
  const replies = { video_export_suggest: '/d/Урок.mp4', video_export_start: 5, recording_info: { export_dir: '/d', export_next_dir: '/d/Уроки' } };
  const page = await openEditor(t, { info: { project }, replies });
  const emit = (event) => page.evaluate((payload) => fake.emit('video:export', payload), { id: 5, key: KEY, ...event });
  const formats = '[aria-label^="Формат выгрузки"]';
  await page.press(formats, 'Enter');
  for (const key of ['ArrowDown', 'Escape']) await page.keyboard.press(key);
  assert.equal(await page.locator(formats).evaluate((button) => document.activeElement === button), true);
  await page.click(formats);
  await page.click('.ve-export [title="/d/Уроки"]');  // where the next one goes
  await page.click('.ve-export button:has-text("Выгрузить")');
  await untilSent(page, 'video_export_suggest');
  assert.match(await footer(page), /^Выгрузить/);

  await page.evaluate(() => { fake.chosen = '/d/ролик.mp4'; });
  await page.press('.ve-export button:has-text("Выгрузить")', 'Enter');
  await untilSent(page, 'video_export_start');
  await emit({ state: 'queued', pct: 0 });
  await untilFooter(page, 'Ждёт: идёт другая выгрузка');
  await page.waitForFunction(() => document.activeElement.role === 'tabpanel'); // another Enter cancels nothing
  const [{ job }, ...more] = await sent(page, 'video_export_start');
  assert.deepEqual([more, job.key, job.dest_path, job.backdrop_png, job.mask_png], [[], KEY, '/d/ролик.mp4', null, null]);
  assert.deepEqual([job.spot.runs.map((run) => run.at(-1)), job.spot.masks.length], [[0, -1, 0], 1]);

  await emit({ state: 'running', pct: 0.42, eta_sec: 70 });
  await page.evaluate(() => ed.edit((p) => ({ ...p, splits: [5000] })));
  await untilFooter(page, 'Выгружаю… 42 % · осталось около минуты');
  await page.click('text=Отменить');
  assert.deepEqual(await sent(page, 'video_export_cancel'), [{ id: 5 }]);
  await emit({ state: 'error', reason: 'Error while filtering: Invalid argument' });
  await untilFooter(page, 'Не выгрузилось. Подробности — в журнале.');
  await emit({ key: '/d/другой.mp4', state: 'error', reason: 'Кончилось место на диске.' });
  await page.waitForSelector('.toast:has-text("Ролик не выгрузился. Кончилось место на диске.")');
  await resize(page, 900, 800);  // the panel is a drawer now, and closed
  await emit({ state: 'error', reason: 'Ролик не читается' });
  await page.waitForSelector('.toast:has-text("Ролик не выгрузился. Ролик не читается")');
  await page.evaluate(() => {
    fake.replies.video_export_start = { fails: 'Не хватает места' };
    return ed.exports.start();
  });
  await page.waitForSelector('.toast:has-text("Ролик не выгрузился. Не хватает места")');
  await resize(page, 1280, 800);
  await emit({ state: 'done', pct: 1, path: '/d/ролик.mp4' });
  await page.waitForSelector('.toast:has-text("Ролик выгружен")');
  await emit({ state: 'done', pct: 1, path: '/home/ролик.mp4', reason: 'Ролик сохранён в другой папке.' });
  await page.waitForSelector('.toast:has-text("Ролик сохранён в другой папке.")');
  await page.keyboard.press('Control+z');
  await page.waitForSelector('.ve-export .msg', { state: 'detached' });

  await page.evaluate(async () => {
    const starting = ed.exports.start();
    while (ed.exports.of(ed.key)?.state !== 'preparing') await Promise.resolve();
    ed.exports.cancel(ed.key);
    await starting;
  });
  assert.equal((await sent(page, 'video_export_start')).length, 2);

  await page.evaluate(async () => {
    fake.replies.video_export_start = 7;
    await ed.exports.start();
    ed.exports.cancel(ed.key);  // its number is still to come
  });
  for (const state of ['queued', 'cancelled']) await emit({ id: 7, state });
  assert.deepEqual(await sent(page, 'video_export_cancel'), [{ id: 5 }, { id: 7 }]);

  // A window that is closed right after the start waits until the program has taken it over.
  assert.deepEqual(await page.evaluate(async () => {
    fake.replies.video_export_start = new Promise((resolve) => { window.take = resolve; });
    ed.exports.start();
    while (fake.named('video_export_start').length < 4) await app.stateApplied();
    fake.emit('ui:close-requested', { requestId: 3 });
    for (let i = 0; i < 100; i += 1) await app.stateApplied();
    return [app.state.closing, fake.named('ui_close_ready')];
  }), [true, []]);
  await page.evaluate(() => {
    fake.replies.ui_close_ready = false;  // the program would end now, and the export with it
    take(6);
  });
  await page.getByText('Прервать выгрузку?').waitFor();
  await page.evaluate(() => { delete fake.replies.ui_close_ready; });
  await page.getByRole('button', { name: 'Прервать', exact: true }).click();
  await page.waitForFunction(() => fake.named('ui_close_ready').length === 2);
});

test('the next recording takes the page only from who has not gone on working', async (t) => {
  const next = screenRecord({ key: '/calls/Второй.wav', file: '/calls/Второй.wav' });
  const page = await openEditor(t, { replies: {
    history_page: { items: [screenRecord(), next], total: 2, nextCursor: null }, video_take_open_request: next.key,
  } });
  const finish = () => page.evaluate(() => fake.emit('video:open_editor', {}));
  const opened = (key) => page.waitForFunction((wanted) => ed.key === wanted, key);
  await page.keyboard.press('s');
  await page.evaluate(() => fake.emit('call:stopping', {}));
  await finish();
  await opened(next.key);

  await showVideo(page);
  await page.keyboard.press('s');
  await finish();
  const offer = page.locator('.toast', { hasText: 'ролик записан' }).locator('button', { hasText: 'Открыть' });
  await offer.waitFor();
  await opened(KEY);
  await offer.click();
  await opened(next.key);

  await page.evaluate(() => app.setAiMode('chat'));
  await page.keyboard.press('Shift');
  await finish();
  await page.waitForFunction(() => app.activeJob().aiMode === 'video');
});

test('a finished recording opens in the editor, but not under the hands of who is at work', async (t) => {
  const page = await openEditor(t, { replies: { video_take_open_request: KEY } });
  const finish = () => page.evaluate(() => fake.emit('video:open_editor', {}));
  const offered = async (count) => {
    await finish();
    await page.waitForFunction((wanted) => [...document.querySelectorAll('.toast')]
      .filter((toast) => toast.textContent.includes('ролик записан')).length === wanted, count);
    assert.equal(await page.evaluate(() => app.state.screen), 'home');
  };
  await page.click('button:has-text("Главная")');
  await page.getByRole('textbox', { name: 'Ссылка' }).type('https://');
  await offered(1);
  await page.focus('button:has-text("История")');
  await page.mouse.move(400, 20);
  await page.mouse.down();  // a drag
  await offered(2);
  await page.mouse.up();
  await page.evaluate(() => app.toggleBugModal());
  await offered(3);
  await page.keyboard.press('Escape');
  await page.evaluate(() => { app.setState({ toasts: [] }); return document.documentElement.requestFullscreen(); });
  await offered(1);
  await page.evaluate(() => { app.player.playing = true; return document.exitFullscreen(); });
  await offered(2);
  await page.evaluate(() => { app.player.playing = false; });

  const opensAfter = async (list, work) => {
    await page.click(`button:has-text("${list}")`);
    await work();
    await finish();
    await page.waitForFunction(() => app.state.screen === 'job');
  };
  const link = page.getByRole('textbox', { name: 'Ссылка' });
  await opensAfter('Главная', () => link.fill(''));
  await opensAfter('Главная', async () => {
    await link.fill('https://');
    await page.evaluate(() => { app._typed.at -= 60_000; });
  });
  for (const end of ['pointermove', 'pointercancel']) {  // the button is let go outside of the window; a finger scrolls
    await opensAfter('История', async () => {
      await page.mouse.down();
      await page.evaluate((event) => window.dispatchEvent(new PointerEvent(event)), end);
    });
  }

  await page.evaluate(() => app.setAiMode('chat'));
  await page.getByRole('button', { name: 'На весь экран' }).press('Enter');
  await page.waitForFunction(() => document.fullscreenElement === app.player.element && document.activeElement === document.body);
  await page.evaluate(() => document.exitFullscreen());
  await page.waitForFunction(() => document.activeElement.closest('.vid'));
});

test('a toast stands over the stage and beside the panel, where no control is', async (t) => {
  const page = await openEditor(t);
  await page.evaluate(() => app.setState({
    jobSidebarOpen: true, toasts: [{ id: 1, kind: 'err', text: 'Ролик не подготовился к просмотру: на диске не осталось места.' }],
  }));
  for (const width of [680, 768, 1040, 1360]) {
    await resize(page, width, 700);
    const [toast, room, panel] = await Promise.all(['.toast', '.ve-room', '.ve-side'].map((part) => page.locator(part).boundingBox()));
    const clear = [toast.x >= room.x, toast.y >= room.y, toast.x + toast.width <= panel.x, toast.y + toast.height <= room.y + room.height];
    assert.deepEqual(clear, [true, true, true, true], `at ${width}`);
  }
});

test('where everything is twice as large the page scrolls to the last lane', async (t) => {
  const page = await openEditor(t);
  await resize(page, 683, 384);
  const [card, lanes] = await Promise.all(['.job > .main', '.tl'].map((part) => page.locator(part).boundingBox()));
  assert.ok(lanes.y + lanes.height <= card.y + card.height, 'within the card');
  assert.ok(await page.locator('.tl').evaluate((all) => all.scrollHeight <= all.clientHeight));
});

test('a video that is gone says so, and an imported one has one channel and neither pointer nor camera', async (t) => {
  const page = await openEditor(t, {
    info: { source: { path: '/home/anna/Планёрка.mp4', exists: false } }, status: 'missing',
    replies: { history_page: { items: [record()], total: 1, nextCursor: null }, video_source_meta: { w: 1080, h: 1920, ms: 59000 } },
  });
  assert.match(await page.textContent('.main .say'), /Ролик не найден.*~\/Планёрка\.mp4/);
  assert.match(await footer(page), /Ролика нет на диске/);

  await page.click('button:text-is("Текст")');
  await page.evaluate((info) => { fake.replies.video_project_get = info; }, editorInfo({ imported: true }));
  await page.click('button:text-is("Видео")');
  for (const [tab, text] of [['Курсор', 'следа мыши'], ['Камера', 'снималась']]) {
    await page.click(`[role="tablist"]:not([inert]) [role="tab"]:has-text("${tab}")`);
    await page.waitForSelector(`.ve-hint:has-text("${text}")`);
    assert.equal(await page.locator('.ve-group:not([inert]) :is(button, input)').count(), 0);
  }
  await page.click('[role="tab"]:has-text("Звук")');
  assert.deepEqual([await page.locator('.channel').count(), await member(page, 'source.h')], [1, 1920]);
});

test('the filter window builds a chain, and what fails stands at its filter', async (t) => {
  const plugins = [{ path: '/p.vst3', cid: 'A'.repeat(32), name: 'Зал', vendor: 'Мы', format: 'VST3' }];
  const page = await openEditor(t, { replies: { vst_list: { plugins, failed: [] } } });
  const names = () => page.locator('.flt-row .name').allTextContents();
  await page.click('[role="tab"]:has-text("Звук")');
  await page.click('.channel .ib');
  for (const name of ['Компрессор', 'Зал']) {
    await page.click('text=Добавить фильтр');
    await page.click(`.flt-kinds button:has-text("${name}")`);
  }
  await page.press('.flt-row [aria-label="Включить: Компрессор"][aria-pressed="true"]', 'Enter');
  await page.press('.flt-row [aria-label="Включить: Компрессор"][aria-pressed="false"]', 'Enter');
  // As the program's web view tells of the menu key: below the row.
  await page.focus('.flt-row:has-text("Зал")');
  await page.dispatchEvent('[role="listbox"]', 'contextmenu', { button: 2, clientX: 500, clientY: 400 });
  await page.keyboard.press('ArrowDown');
  assert.equal(await page.evaluate(() => document.activeElement.textContent), 'Дублировать');
  await page.keyboard.press('Escape');
  assert.equal(await page.evaluate(() => document.activeElement.ariaLabel), 'Зал');
  await page.click('.flt-row:has-text("Зал")', { button: 'right' });
  await page.click('text=Дублировать');
  await page.dblclick('.flt-row >> nth=2');
  await page.keyboard.type('Эхо');
  await page.keyboard.press('Escape');
  await page.keyboard.press('F2');
  await page.waitForSelector('.flt-row input');
  assert.equal(await page.inputValue('.flt-row input'), 'Зал');
  await page.keyboard.type('Большой ');
  await page.evaluate(() => {  // another window comes to the front, and this one again
    document.hasFocus = () => false;
    document.activeElement.dispatchEvent(new Event('blur'));
    delete document.hasFocus;
  });
  await page.keyboard.type('зал');
  await page.keyboard.press('Enter');
  await page.dragAndDrop('.flt-row >> nth=2', '.flt-row >> nth=0');
  await page.waitForFunction(() => ed.p.sound.filters.mix[0].label);
  assert.deepEqual(await names(), ['Большой зал', 'Компрессор', 'Зал']);
  const [copy, , original] = await member(page, 'sound.filters.mix');
  assert.deepEqual(await sent(page, 'vst_state_copy'), [{ fromKey: KEY, fromId: original.id, toKey: KEY, toId: copy.id }]);

  await page.evaluate((id) => { fake.replies.audio_filters_preview = { error: 'Плагин упал.', id }; }, original.id);
  await page.click('text=Прослушать');
  await page.waitForSelector('.flt-error:has-text("Плагин упал.")');
  assert.equal(await page.textContent('.flt-row.on:has(.alert) .name'), 'Зал');
  await page.click('text=Открыть окно');

  await page.evaluate(() => { fake.replies.vst_list = { plugins: [], failed: [], user_dir: '/home/.vst3' }; });
  await page.click('text=Добавить фильтр');
  await page.click('[title="Обновить список"]');
  await page.waitForSelector('[title="Открыть папку плагинов: /home/.vst3"]');
  assert.deepEqual(await page.locator('.flt-row:has(.alert) .name').allTextContents(), ['Большой зал', 'Зал'], 'their plug-in is gone');
  await page.keyboard.press('Escape');
  for (const name of ['Большой зал', 'Зал']) {
    await page.press(`.flt-row[aria-label="${name}"]`, 'Delete');
    await page.waitForFunction(() => document.activeElement.ariaLabel === 'Компрессор');
  }
  await page.click('.flt-window button:has-text("Готово")');
  await page.click('button:text-is("Текст")');
  await untilSent(page, 'vst_edit_close_all');
});

test('the settings edit the default filters and let one hear the test with and without them', async (t) => {
  const page = await openEditor(t, { replies: {
    video_defaults_get: { frame: { pad: 9 } }, filters_test_record: { mic: true, sys: false, secs: 5 }, audio_filters_preview: { path: '/piece.wav' },
  } });
  await page.evaluate(() => app.goSettingsPage('audio'));
  await page.click('[aria-label="Фильтры: микрофон"]');
  await page.click('text=Добавить фильтр');
  await page.click('.flt-kinds button:has-text("Лимитер")');
  await page.click('.flt-window button:has-text("Готово")');
  await untilSent(page, 'video_defaults_save');
  const [{ key, defaults }] = await sent(page, 'video_defaults_save');
  assert.deepEqual([key, defaults.frame, defaults.sound.filters.mic[0].type], [null, { pad: 9 }, 'limiter']);
  await page.waitForSelector('.chan:has-text("1 фильтр")');

  await page.click('button:text-is("Проверить")');
  await page.waitForFunction(() => app.state.defTest?.phase === 'playing');
  await page.click('button:text-is("Без фильтров")');
  await page.waitForFunction(() => app.state.defTest.phase === 'playing' && !app.state.defTest.withFilters);
  assert.deepEqual((await sent(page, 'audio_filters_preview')).map((ask) => [ask.key, ask.track, ask.filters.length]), [[':defaults', 'mic', 1], [':defaults', 'mic', 0]]);
  await page.evaluate(() => app.goHome());
  await page.waitForFunction(() => !app.state.defTest.phase);
});
