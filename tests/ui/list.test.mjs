// Lists that open from a button: focus, keys and closing, and the name that is typed in one.
import assert from 'node:assert/strict';
import test from 'node:test';
import { NAMES, openRecord } from './job-page.mjs';

test('lists', async (t) => {
  const { page, problems, close } = await openRecord({});
  t.after(close);
  const list = page.locator('.popup');
  const gone = () => list.waitFor({ state: 'detached' });
  const focused = () => page.evaluate(() => document.activeElement.getAttribute('aria-label') || document.activeElement.textContent);
  const after = async (...keys) => {
    for (const key of keys) await page.keyboard.press(key);
    return focused();
  };
  const names = () => page.evaluate(() => [app.activeJob().speakers[0].name, fake.named('rename_speaker').map(({ name }) => name)]);
  const typeName = async (name) => {
    await page.locator('.who').first().click();
    await page.keyboard.type(name);
  };

  await t.test('arrows and Tab stay inside, Escape gives the focus back', async () => {
    await page.getByRole('button', { name: 'Действия' }).click();
    assert.equal(await after('ArrowDown'), 'Показать в папке');
    await after('Escape');
    await page.getByRole('button', { name: 'Действия' }).press('Enter');
    assert.equal(await focused(), 'Показать в папке');  // a screen reader would pass over the list itself
    // With the focus gone, and the page drawn anew, the list hears the keys all the same.
    await page.evaluate(() => {
      document.activeElement.blur();
      app.forceUpdate();
      return app.stateApplied();
    });
    assert.equal(await after('ArrowUp'), 'Удалить запись');
    assert.equal(await after('Tab'), 'Показать в папке');
    assert.equal(await after('End', 'Shift+Tab'), 'Расшифровать заново');
    assert.equal(await after('Escape'), 'Действия');
    await gone();
    await page.getByRole('button', { name: /^Сколько голосов/ }).click();
    assert.equal(await focused(), 'Определить автоматически');
    await after('Escape');
    // A record's files have to be looked for.
    await page.evaluate(() => {
      fake.replies.history_files = new Promise((resolve) => { window.answer = resolve; });
      app.goHistory();
    });
    await page.getByRole('button', { name: /^Действия: / }).press('Enter');
    await list.getByText('Ищу файлы записи…').waitFor();
    await page.evaluate(() => answer(null));
    await page.waitForFunction(() => document.activeElement.closest('.popup button'));
    await after('Escape');
    await page.evaluate(() => app.openHistoryJob(app.state.jobs[0].id)());
  });

  await t.test("the page's scrolling moves a list, the user's closes it and takes a half-typed name along", async () => {
    await typeName('Ko');
    const top = () => list.evaluate((element) => parseFloat(element.style.top));
    const before = await top();
    await page.evaluate(() => { app.transcriptScrollRef.current.scrollTop = 20; });
    await page.waitForFunction((old) => parseFloat(document.querySelector('.popup').style.top) === old - 20, before);
    await page.locator('.player').hover();
    await page.mouse.wheel(0, 40);
    await gone();
    await page.evaluate(() => app.stateApplied());
    assert.deepEqual(await names(), [NAMES[0], []]);
  });

  await t.test('a name counts once the user leaves the field or picks a known one', async () => {
    await typeName('Ольга');
    await page.locator('h1.nm').click();
    await gone();
    await typeName('Мари');
    await list.getByRole('button', { name: 'Марина Осипова' }).click();
    await page.waitForFunction(() => fake.named('rename_speaker').length >= 2);
    assert.deepEqual(await names(), ['Марина Осипова', ['Ольга', 'Марина Осипова']]);
  });

  await t.test('a list outlives the beginning of a file, and goes with its record', async () => {
    await page.evaluate(() => app.goHome());
    await page.getByRole('button', { name: /^Запуск доставки/ }).first().click();
    await page.locator('.who').first().click();
    await page.evaluate(() => { fake.emit('job:start', { key: '/m/next.m4a' }); return app.stateApplied(); });
    assert.equal(await page.locator('.popup').count(), 1);
    await page.evaluate(() => fake.emit('history:removed', { key: app.activeJob().id }));
    await gone();
  });
  assert.deepEqual(problems, []);
});
