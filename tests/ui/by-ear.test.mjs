// The main window without a mouse and without a look at it: where the focus goes, and what a screen reader hears.
import assert from 'node:assert/strict';
import test from 'node:test';
import { resize } from './app-page.mjs';
import { record } from './job-page.mjs';
import { openSettings } from './settings-page.mjs';

test('the focus stays on a named screen, buttons name what they act on, rows of choices are one stop, and news are said', async (t) => {
  const items = ['Планёрка', 'Звонок'].map((title) => record({ title, key: `/m/${title}.wav`, file: `/m/${title}.wav` }));
  items.push(record({ key: '/m/1', file: '/m/1', kind: 'dictation', text: 'Да' }), record({ key: '/m/2', file: '/m/2', text_pending: true }));
  const { page, show, problems, close } = await openSettings({ history_page: { items, total: 4, nextCursor: null } });
  t.after(close);
  const press = (name, key = 'Enter') => page.getByRole('button', { name, exact: true }).press(key);
  const focused = (name) => page.waitForFunction((wanted) => document.activeElement.ariaLabel === wanted, name);

  // The focus has been nowhere yet: Tab begins at the title bar.
  await page.keyboard.press('Tab');
  const isInBar = () => page.evaluate(() => !!document.activeElement.closest('.titlebar'));
  assert.equal(await isInBar(), true);
  // It goes round, though the page is drawn anew at each step, as it is while something records.
  const round = [];
  for (const key of ['Shift+Tab', 'Tab']) {
    await page.keyboard.press(key);
    await page.evaluate(() => { app.setState({}); return app.stateApplied(); });
    round.push(await isInBar(), await page.evaluate(() => document.activeElement.tagName));
  }
  assert.deepEqual(round, [false, 'BUTTON', true, 'BUTTON']);
  await press('История');
  // The first key replaces a record's old name; nothing does so with the new one when one comes back from another window.
  await press('Действия: Планёрка');
  await press('Переименовать');
  await page.keyboard.type('Соз');
  await page.evaluate(() => document.activeElement.dispatchEvent(new Event('focus')));
  await page.keyboard.type('вон');
  assert.equal(await page.evaluate(() => document.activeElement.value), 'Созвон');
  await page.keyboard.press('Escape');
  // Where the title bar's button goes, no record is meant.
  const records = (patch) => page.evaluate((state) => { app.setState(state); return app.stateApplied(); }, patch);
  await page.getByRole('button', { name: 'Звонок', exact: true }).focus();
  await records({ callsRecording: true });
  await press('Стоп');
  await records({ callsRecording: false });
  await focused('История');
  assert.deepEqual(await page.locator('.hrow:visible .nm').evaluateAll((names) => names.map((name) => name.getAttribute('aria-describedby').split(' ')
    .map((id) => document.getElementById(id)).every((one) => name.closest('.hrow').contains(one) && one.textContent))),
  items.map(() => true), 'read out with the name: what kind of record, of when');
  // Who comes back to the window is told where the keyboard is.
  await page.getByRole('button', { name: 'Звонок', exact: true }).focus();
  assert.equal(await page.evaluate(() => new Promise((told) => {
    window.addEventListener('focusin', ({ target }) => told(target.textContent), { once: true, capture: true });
    window.dispatchEvent(new Event('focus'));
    told(null);
  })), 'Звонок');
  await press('Удалить: Планёрка');
  await press('Удалить');
  await page.waitForFunction(() => document.activeElement.textContent === 'Звонок');
  await page.waitForFunction(() => fake.named('say').some(({ text }) => text.startsWith('Запись удалена')));
  await press('Звонок');
  await focused('Звонок');
  await press('Переименовать: Мария Константинопольская-Белых');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+f');
  await page.keyboard.press('Escape');
  await focused('Звонок');

  await show('calls');
  const stops = await page.locator('[role="radiogroup"]').evaluateAll((rows) => rows.filter((row) => row.offsetParent)
    .map((row) => [...row.querySelectorAll('[tabindex="0"]')].map((radio) => radio.ariaChecked).join()));
  assert.ok(stops.length > 5 && stops.every((chosen) => chosen === 'true'), String(stops));
  // So is the menu of pages. To pass one isn't to open it: some begin to listen.
  await page.getByRole('tab', { name: 'Созвоны' }).focus();
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('ArrowUp');
  assert.equal(await page.evaluate(() => app.state.settingsPage), 'calls');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Tab');
  assert.deepEqual(await page.evaluate(() => [app.state.settingsPage, !!document.activeElement.closest('.spanel')]), ['hotkeys', true]);
  await page.getByRole('textbox', { name: 'Поиск по настройкам' }).fill('корзина');  // isn't on this page
  await page.keyboard.press('Tab');
  await page.keyboard.press('Tab');
  assert.equal(await page.evaluate(() => document.activeElement.role), 'tab');
  await page.keyboard.press('Escape');
  await press('Очистить');
  await focused('Поиск по настройкам');
  await resize(page, 700, 720);  // there it is a list
  await page.getByRole('button', { name: /^Раздел настроек/ }).press('Enter');
  await page.keyboard.type('план');
  await press('Очистить');
  await focused('Поиск по настройкам');
  await page.keyboard.press('Escape');
  await resize(page, 1360, 900);
  await show('calls');
  const discord = page.getByRole('radiogroup', { name: 'Discord' }).getByRole('radio');
  await discord.first().press('ArrowLeft');
  await page.waitForFunction(() => fake.named('set_call_rule').at(-1)?.rule === 'off');
  assert.equal(await discord.last().evaluate((radio) => document.activeElement === radio), true);

  await show('transcription');
  await page.evaluate(() => { fake.replies.list_models = []; });
  await page.locator('[title="Удалить Whisper base"]').press('Enter');
  await focused('Расшифровка');

  // Another kind of box would be another place to a screen reader, and what it knew in there be nowhere. Where a screen
  // begins is a new place, as it would read the old name of one that stays.
  assert.deepEqual(await page.evaluate(async () => {
    const [boxes, starts] = [new Set(), new Set()];
    for (const screen of ['home', 'history', 'job', 'people', 'settings']) {
      app.setState({ screen });
      await app.stateApplied();
      const main = document.querySelector('main');
      boxes.add(getComputedStyle(main).display);
      starts.add(main.firstChild);
    }
    return [boxes.size, starts.size];
  }), [1, 5]);
  // It reads the new name of a button, and listens to a text field that one comes back to, only if that seems to be another one.
  assert.deepEqual(await page.evaluate(() => ['.rail button', '[role="tab"][tabindex="0"]', 'input[placeholder="Поиск"]'].map((selector) => {
    const control = document.querySelector(selector);
    const changes = new MutationObserver(() => {});
    changes.observe(control, { attributeFilter: ['role'] });
    control.blur();
    control.focus();
    return [changes.takeRecords().length > 0, control.getAttribute('role')];
  })), [[true, null], [true, 'tab'], [true, null]]);

  await show('speakers');
  assert.deepEqual(await page.getByRole('slider').evaluateAll((sliders) => sliders.map((slider) => slider.ariaValueText)), ['70%', '75%']);

  await show('calls');
  // A new paragraph is read out, so the running clock must not make one.
  const change = (state) => page.evaluate(async (patch) => {
    const before = document.querySelector('.status p');
    app.setState(patch);
    await app.stateApplied();
    return !before.isConnected;
  }, state);
  assert.deepEqual([await change({ callsRecording: true }), await change({ callsElapsed: 7 }), await change({ callsPaused: true })], [true, false, true]);
  // What the window must answer holds every key up while a screen reader looks at it.
  assert.deepEqual(await page.evaluate(async () => {
    let asked = 0;
    Object.defineProperty(window, 'outerWidth', { get: () => { asked += 1; return 900; } });
    const answers = [];
    for (const event of ['focus', 'resize']) {
      window.dispatchEvent(new Event(event));
      app.setState(({ callsElapsed }) => ({ callsElapsed: callsElapsed + 1 }));
      await app.stateApplied();
      answers.push(asked);
    }
    return answers;
  }), [0, 1]);
  await show('integrations');
  await page.evaluate(() => { fake.replies.webhook_test = 'Сценарий ответил'; });
  await press('Проверить');
  await page.waitForFunction(() => fake.named('say').at(-1).text === 'Сценарий ответил');
  await page.evaluate(() => app.setState({ notionKeyError: 'Хранилище закрыто' }));  // in place of "no key"
  await page.waitForFunction(() => fake.named('say').at(-1).text === 'Хранилище закрыто');
  // Who looks something up in another window hasn't left the field: half a path isn't where his texts should go.
  const folder = page.getByRole('textbox', { name: 'Папка хранилища' });
  await folder.fill('/home');
  assert.deepEqual(await page.evaluate(() => {
    window.dispatchEvent(new Event('focus'));
    return [fake.named('say').at(-1).text, fake.named('set_config_value').filter(({ value }) => value === '/home')];
  }), ['Папка хранилища', []]);
  await folder.press('Enter');
  await page.waitForFunction(() => fake.named('set_config_value').at(-1)?.value === '/home');
  assert.equal(await page.evaluate(() => {
    const before = fake.named('say').length;
    window.dispatchEvent(new Event('focus'));
    return fake.named('say').length - before;
  }), 0, 'a saved one is told like any other control');
  // Some desktops' trays can't be reached.
  await page.keyboard.press('Control+q');
  await page.waitForFunction(() => fake.named('quit_app').length === 1);
  assert.deepEqual(problems, []);
});

test('after a voice or a speaker has gone the focus is on the one beside it, and after a new name on whom it names', async (t) => {
  const voices = ['Анна', 'Борис', 'Вера', 'Галина'].map((name) => ({ name, records: 1 }));
  const { page, problems, close } = await openSettings({
    history_page: { items: [record()], total: 1, nextCursor: null }, list_speakers: voices, rename_saved_speaker: 1,
  });
  t.after(close);
  const press = (name, key = 'Enter') => page.getByRole('button', { name, exact: true }).press(key);
  const focused = (name) => page.waitForFunction((wanted) => (document.activeElement.ariaLabel || document.activeElement.textContent) === wanted, name);
  const voicesNow = (...names) => page.evaluate((left) => { fake.replies.list_speakers = left.map((name) => ({ name, records: 1 })); }, names);

  await press('Спикеры');
  await press('Удалить голос: Борис');
  await voicesNow('Анна', 'Вера', 'Галина');
  await press('Удалить');
  await focused('Вера');
  await press('Переименовать: Анна');
  await focused('Имя');
  await voicesNow('Вера', 'Галина', 'Яна');
  await page.keyboard.type('Яна');
  await page.keyboard.press('Enter');
  await focused('Яна');
  await page.evaluate(() => { fake.replies.rename_saved_speaker = null; });
  await press('Переименовать: Яна');
  await focused('Имя');
  await page.keyboard.type('Вера');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role="dialog"]');
  await page.evaluate(() => { fake.replies.rename_saved_speaker = 1; });
  await voicesNow('Вера', 'Галина');
  await press('Один человек');
  await focused('Вера');

  await press('История');
  await page.locator('.hrow .nm:visible').press('Enter');
  // With the line that joins the speaker before it his name goes.
  await page.getByRole('button', { name: 'Спикер: Мария Константинопольская-Белых' }).first().press('Enter');
  await page.locator('.popup .opt', { hasText: 'Александр Ветров' }).first().press('Enter');
  await page.waitForFunction(() => document.activeElement.closest('.run'));
  await press('Удалить спикера: Мария Константинопольская-Белых');
  await focused('К реплике: Александр Ветров');
  await press('Больше голосов');
  await page.waitForFunction(() => fake.named('say').at(-1).text === '1');
  await press('Меньше голосов');  // there are no fewer then
  await focused('Сколько голосов: Авто');
  assert.deepEqual(problems, []);
});

test('a search ends at the found line, which is read out as questions and news are, and a panel over the text has the focus', async (t) => {
  const key = '/m/Планёрка.wav';
  const { page, problems, close } = await openSettings({ history_page: { items: [record({ title: 'Планёрка', key, file: key })], total: 1, nextCursor: null } });
  t.after(close);
  const press = (name) => page.getByRole('button', { name, exact: true }).press('Enter');
  const focused = (name) => page.waitForFunction((wanted) => (document.activeElement.ariaLabel || document.activeElement.textContent) === wanted, name);
  const description = () => page.evaluate(() => document.getElementById(document.activeElement.closest('[aria-describedby]')
    .getAttribute('aria-describedby')).textContent);

  const said = (text) => page.waitForFunction((wanted) => fake.named('say').at(-1)?.text.replace(/\s+/g, ' ') === wanted, text);
  await page.evaluate(() => fake.emit('models:done', { ok: false, error: 'нет места' }));
  await said('Не удалось скачать компоненты Нет места');
  await page.evaluate(() => fake.emit('models:done', { ok: false, error: 'нет связи' }));
  await said('Нет связи');
  await press('История');
  await page.getByRole('textbox', { name: 'Поиск по истории' }).fill('отпуск');
  await said('0 записей');
  await press('Очистить');
  await focused('Поиск по истории');
  await page.keyboard.type('отпуск');
  await page.keyboard.press('Escape');
  await press('Планёрка');
  await page.keyboard.press('Control+f');
  await page.keyboard.type('радиус сокращаем');
  await page.waitForFunction(() => /^1\sиз\s\d$/.test(fake.named('say').at(-1)?.text));
  await page.keyboard.press('Escape');
  await focused('Слушать с 01:04');
  assert.match(await description(), /Радиус сокращаем сегодня/);
  await page.evaluate(() => { app.player.play = () => { window.plays = Math.round(app.player.time); }; });
  await page.keyboard.press('Enter');
  assert.equal(await page.evaluate(() => window.plays), 64);
  await page.keyboard.press('F2');  // to be corrected
  await page.waitForFunction(() => /Радиус сокращаем сегодня/.test(fake.named('say').at(-1).text));
  await press('К реплике: Мария Константинопольская-Белых');
  await page.waitForFunction(() => /^\d\d:\d\d \S/.test(fake.named('say').at(-1).text));
  await press('Разделить заново');
  await focused('Отмена');
  assert.match(await description(), /правки пропадут/);
  await page.keyboard.press('Escape');
  await page.evaluate((file) => fake.emit('job:done', { key: file, file, names: [], utterances: [{ start: 0, end: 1, text: 'Да.' }] }), key);
  await page.waitForFunction(() => fake.named('say').some(({ text }) => text.startsWith('Готово: Планёрка')));

  await resize(page, 900, 700);
  await press('Панель записи');
  await focused('Спикеры');
  await page.keyboard.press('Shift+Tab');
  assert.equal(await page.evaluate(() => !!document.activeElement.closest('.side')), true, 'nobody sees what has the focus behind it');
  await page.keyboard.press('Tab');
  await focused('Спикеры');
  await page.keyboard.press('Escape');
  await focused('Панель записи');
  await press('Панель записи');
  await press('Действия');
  await page.keyboard.press('Control+f');
  await page.waitForFunction(() => document.activeElement.ariaLabel === 'Найти в тексте' && !document.querySelector('.job.drawer, .pop'));
  // The tray leads elsewhere while the list of settings is open; hidden, it would take all keys.
  await page.evaluate(() => { app.goSettings(); return app.stateApplied(); });
  await page.getByRole('button', { name: /^Раздел настроек/ }).press('Enter');
  await page.evaluate(() => fake.emit('navigate', { screen: 'history' }));
  await focused('История');
  assert.deepEqual(problems, []);
});
