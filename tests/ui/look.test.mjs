// The window at every width its layouts change: nothing scrolls sideways, fonts are there, controls have names.
import assert from 'node:assert/strict';
import { readFile, readdir } from 'node:fs/promises';
import test from 'node:test';
import { drawn, openPage, resize } from './app-page.mjs';

const AXE = new URL('../../node_modules/axe-core/axe.min.js', import.meta.url);
const LONG = 'Оченьдлинноеимяфайлабезединогопробела'.repeat(4);

const state = (screen) => ({
  screen,
  callsRecording: true, callsApp: 'Корпоративный мессенджер «Северное сияние»', callsElapsed: 36767,
  savedSpeakers: [{ name: 'Мария Константинопольская-Белых' }, { name: LONG.slice(0, 100) }],
  toasts: [{ id: 1, kind: 'err', text: `Не удалось открыть /${LONG}/${LONG}.mp4` }],
});

/** Boxes wider than the room they have, unless they cut their text on purpose. */
function overflowing() {
  const frame = document.querySelector('.frame').getBoundingClientRect();
  return [...document.querySelectorAll('.frame *')].filter((element) => {
    const box = element.getBoundingClientRect();
    const { overflowX, visibility } = getComputedStyle(element);
    if (!box.width || visibility === 'hidden' || element.closest('svg, .edges, .aurora')) return false;
    const scrolls = ['auto', 'scroll'].includes(overflowX) && element.scrollWidth > element.clientWidth + 1;
    const cut = element.parentElement.closest('.cut, .nm, .sub');
    return scrolls || (!cut && (box.right > frame.right + 1 || box.left < frame.left - 1));
  }).map((element) => `${element.tagName}.${element.className}`);
}

test('every screen fits every width', async () => {
  const { page, problems, close } = await openPage();
  try {
    for (const width of [480, 680, 767, 768, 1040, 1360]) {
      await resize(page, width, 760);
      for (const screen of ['home', 'history', 'people']) {
        await page.evaluate(([patch, name]) => {
          app.setState(({ jobs }) => ({ ...patch, jobs: jobs.map((job, i) => (i === 0 ? { ...job, name } : job)) }));
        }, [state(screen), LONG]);
        await drawn(page);
        assert.deepEqual(await page.evaluate(overflowing), [], `${screen} at ${width}`);
      }
    }
    const fonts = await page.evaluate(async () => {
      await document.fonts.ready;
      return [...document.fonts].filter((face) => face.status === 'loaded').map((face) => face.family.replace(/"/g, ''));
    });
    assert.ok(fonts.includes('Onest') && fonts.includes('Unbounded'), fonts.join());
    assert.deepEqual(problems, []);
  } finally {
    await close();
  }
});

async function rulesLike(pattern) {
  const ui = new URL('../../ui/', import.meta.url);
  const sheets = (await readdir(ui)).filter((file) => file.endsWith('.css'));
  return (await Promise.all(sheets.map((file) => readFile(new URL(file, ui), 'utf8')))).join('').match(pattern);
}

test('narrow layouts come with large text, too: the web view zooms no pixels of these rules', async () => {
  assert.deepEqual((await rulesLike(/@container[^{]+/g)).filter((rule) => !/\d(\.\d+)?lh\)/.test(rule)), []);
});

test('a text that is cut after some lines is seen to change: with hidden overflow the web view leaves the old one', async () => {
  assert.deepEqual((await rulesLike(/[^{}]+\{[^}]*box-orient[^}]*\}/g)).filter((rule) => !rule.includes('overflow: clip;')), []);
});

test('a shorter text in a field is seen alone: without a height of its own the web view leaves the rest of the old one', async () => {
  const fields = await rulesLike(/[^{}]+ input \{[^}]*flex: 1;[^}]*\}/g);
  assert.ok(fields.length > 3);
  assert.deepEqual(fields.filter((rule) => !rule.includes('align-self: stretch;')), []);
});

test('at 200 % a click reaches the sections in the title bar, and what has the focus isn\'t faded out', async (t) => {
  const { page, close } = await openPage({}, { width: 680, height: 450 });
  t.after(close);
  await page.getByRole('button', { name: 'История' }).click({ timeout: 30_000 });
  await page.getByRole('region', { name: 'История' }).waitFor();
  await page.getByRole('button', { name: 'Настройки' }).click();
  const rooms = await page.locator('.spage button').evaluateAll((buttons) => buttons.slice(0, -1).map((button) => {
    button.focus();
    return button.closest('.spage').getBoundingClientRect().bottom - button.getBoundingClientRect().bottom;
  }));
  assert.ok(rooms.length > 3 && Math.min(...rooms) >= 26, String(rooms));
  await page.getByRole('button', { name: 'Сообщить о проблеме' }).click();
  for (let i = 0; i < 2; i += 1) await page.keyboard.press('Shift+Tab');  // round a dialog that is longer than the window
  assert.ok(await page.getByRole('button', { name: 'Отправить' }).evaluate((button) => button === document.activeElement
    && button.getBoundingClientRect().bottom < innerHeight));
  await page.keyboard.press('Escape');
  await resize(page, 340, 350);  // the smallest window
  await page.getByRole('button', { name: 'Главная' }).click({ timeout: 30_000 });
  assert.ok(await page.locator('.home .seg').first().evaluate((row) => row.scrollWidth <= row.clientWidth), 'a name lies over the next button');
});

test('a theme of high contrast makes quiet texts louder, in the small windows too', async (t) => {
  for (const file of ['', 'campreview.html']) {
    const { page, close } = await openPage({}, { file });
    t.after(close);
    const dim = () => page.evaluate(() => Number(getComputedStyle(document.documentElement).getPropertyValue('--dim').match(/[\d.]+(?=\)$)/)));
    const before = await dim();
    await page.emulateMedia({ contrast: 'more' });
    assert.ok(await dim() > before + 0.2);
  }
});

test('controls have names and roles', async () => {
  const { page, close } = await openPage();
  try {
    await page.evaluate(await readFile(AXE, 'utf8'));
    for (const screen of ['home', 'history', 'people']) {
      await page.evaluate((patch) => app.setState(patch), state(screen));
      await drawn(page);
      const found = await page.evaluate(() => axe.run(document, { runOnly: ['wcag2a'] }));
      assert.deepEqual(found.violations.map(({ id, nodes }) => `${id}: ${nodes[0].html.slice(0, 160)}`), [], screen);
    }
  } finally {
    await close();
  }
});

test('a list keeps its place while a record is open', async () => {
  const { page, close } = await openPage();
  try {
    await page.evaluate(() => app.setState(({ jobs }) => ({
      screen: 'history',
      jobs: Array.from({ length: 60 }, (_, i) => ({ ...jobs[1], id: `r${i}`, batchId: `b${i}`, updatedAt: Date.now() - i * 9e5 })),
    })));
    await drawn(page);
    await page.evaluate(() => { document.querySelector('.rows').scrollTop = 900; });
    await page.evaluate(() => app.setState({ screen: 'settings' }));
    await drawn(page);
    await page.evaluate(() => app.setState({ screen: 'history' }));
    await drawn(page);
    assert.equal(await page.evaluate(() => document.querySelector('.rows').scrollTop), 900);
  } finally {
    await close();
  }
});

test('the stand shows the kit, whose controls work without the App', async (t) => {
  const { page, problems, close } = await openPage();
  t.after(close);
  await page.goto(new URL('ds-lab.html', page.url()).href);
  await page.getByRole('button', { name: /^Программы: Выбрано 2/ }).press('Enter');
  for (const key of ['End', 'Enter', 'Escape']) await page.keyboard.press(key);
  await page.getByRole('button', { name: /^Программы: Выбрано 3/, expanded: false }).waitFor();
  // Who can't tell colours apart goes by the rim.
  const rims = await page.locator('.chip').evaluateAll((chips) => chips.map((chip) => `${chip.ariaPressed} ${getComputedStyle(chip).boxShadow !== 'none'}`));
  assert.deepEqual([...new Set(rims)].sort(), ['false false', 'true true']);
  assert.deepEqual(problems, []);
});

test('the demonstration takes a file to a record that plays', async (t) => {
  const { page, problems, close } = await openPage();
  t.after(close);
  await page.getByRole('button', { name: 'Выбрать файлы' }).click();
  await page.getByRole('button', { name: 'Слушать', exact: true }).click();
  await page.waitForFunction(() => app.player.time > 0);
  assert.equal(await page.locator('.job .ln').count(), 10);
  assert.deepEqual([problems, await page.evaluate(() => app.state.toasts.filter(({ kind }) => kind === 'err'))], [[], []]);
});
