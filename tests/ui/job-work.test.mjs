// Working with a record: its text, its names, its player and its answers, as a user does it.
import assert from 'node:assert/strict';
import test from 'node:test';
import { CHAT, KEY, NAMES, SUMMARY, openRecord, utterances } from './job-page.mjs';


async function withRecord(patch, work, options) {
  const tools = await openRecord(patch, options);
  try {
    await work(tools.page, tools);
    assert.deepEqual(tools.problems.filter((text) => !/404/.test(text)), []);
  } finally {
    await tools.close();
  }
}

const lastWrite = async (page) => {
  await page.waitForFunction(() => app.activeJob().saveState === 'saved');
  return page.evaluate(() => fake.named('update_history').at(-1));
};
const segments = (page) => page.getByRole('button', { name: 'По репликам' }).click();
const words = (page, index) => page.locator(`[data-idx="${index}"] p`);

test('a line is corrected in place and cut where the caret stands', () => withRecord({ utterances: utterances(5) }, async (page) => {
  await segments(page);
  await words(page, 4).click();
  await page.keyboard.press('End');
  await page.keyboard.type(' Сегодня?');
  await page.evaluate(() => fake.emit('job:start', { key: '/media/next.wav' }));  // takes the screen from nobody who writes
  assert.equal((await lastWrite(page)).utterances[4].text, 'Когда сможет выйти вторая смена? Сегодня?');
  for (let i = 0; i < 9; i += 1) await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => fake.named('say').at(-1)?.text.trim() === 'Сегодня?');
  await page.keyboard.type('А ');
  const { utterances: written } = await lastWrite(page);
  assert.deepEqual(written.slice(4).map(({ text }) => text), ['Когда сможет выйти вторая смена?', 'А Сегодня?']);
  // The caret goes on to the neighbour over the edge of a line.
  await page.keyboard.press('Home');
  await page.keyboard.press('ArrowUp');
  assert.equal(await page.evaluate(() => document.activeElement.dataset.line), '4');
  // It is where it was when a dialog gives the focus back.
  await page.keyboard.press('End');
  await page.evaluate(() => {
    const line = document.activeElement;
    document.querySelector('.play').focus();
    line.focus();
  });
  await page.keyboard.type('!');
  assert.match((await lastWrite(page)).utterances[4].text, /смена\?!$/);
  // Who comes back to the window is told of the line by the web view.
  await page.keyboard.type('а');
  assert.deepEqual(await page.evaluate(() => {
    const before = fake.named('say').length;
    window.dispatchEvent(new Event('focus'));
    return [document.activeElement.dataset.line, fake.named('say').length - before];
  }), ['4', 0]);
}));

test('speakers are told apart anew: that shows while the disk wakes up, and what fails leaves the record as it was', () => withRecord({}, async (page) => {
  await page.evaluate(() => { fake.replies.rediarize = new Promise((_, refuse) => { window.refuse = refuse; }); });
  const again = page.getByRole('button', { name: 'Разделить заново' });
  await again.click();
  await page.getByRole('button', { name: 'Пересобрать' }).click();
  await page.getByText('В очереди').first().waitFor();
  await page.evaluate(() => window.refuse('диск не отвечает'));
  await again.waitFor();
  await page.getByText('диск не отвечает').first().waitFor();
}));

test('a line that was cut by mistake is whole again, and nothing else is taken back', () => withRecord({ utterances: utterances(6) }, async (page) => {
  const texts = utterances(6).map(({ text }) => text);
  const written = async () => (await lastWrite(page)).utterances.map(({ text }) => text);
  await segments(page);
  await words(page, 1).click();
  await page.keyboard.press('End');
  await page.keyboard.type('!');
  texts[1] = await words(page, 1).textContent();
  await words(page, 4).click();
  await page.keyboard.press('Home');
  for (let i = 0; i < 6; i += 1) await page.keyboard.press('ArrowRight');
  await page.keyboard.type('с');
  texts[4] = 'Когда ссможет выйти вторая смена?';
  await page.keyboard.press('Enter');
  assert.deepEqual((await written()).slice(4, 6), ['Когда с', 'сможет выйти вторая смена?']);
  for (const key of ['x', 'Control+z', 'Control+z']) await page.keyboard.press(key);
  assert.deepEqual(await written(), texts);
  await page.keyboard.press('Delete');
  texts[4] = 'Когда сможет выйти вторая смена?';
  // Two cuts, of which the last one is taken back first.
  for (const key of ['Enter', 'ArrowRight', 'Enter', 'Control+z', 'Control+z']) await page.keyboard.press(key);
  assert.deepEqual(await written(), texts);
}));

test('a correction is taken back from another line, also between found words', () => withRecord({ utterances: utterances(5) }, async (page) => {
  await segments(page);
  await page.keyboard.press('Control+f');
  await page.keyboard.type('смена');
  await page.waitForFunction(() => document.querySelector('[data-idx="4"] mark'));
  await words(page, 4).click();
  await page.keyboard.press('Home');
  await page.keyboard.type('А');
  await words(page, 1).click();
  assert.equal((await lastWrite(page)).utterances[4].text, 'АКогда сможет выйти вторая смена?');
  await page.keyboard.press('Control+z');
  assert.equal((await lastWrite(page)).utterances[4].text, 'Когда сможет выйти вторая смена?');
  await page.waitForFunction(() => fake.named('say').at(-1)?.text === 'Когда сможет выйти вторая смена?');
}));

test('a pause, or a turn to deleting, begins a new step', () => withRecord({ utterances: utterances(3) }, async (page) => {
  const start = Date.now();
  await page.clock.setFixedTime(start);
  await segments(page);
  await words(page, 2).click();
  await page.keyboard.press('End');
  await page.keyboard.type('abc');
  await page.clock.setFixedTime(start + 60_000);
  await page.keyboard.type('def');
  for (let i = 0; i < 4; i += 1) await page.keyboard.press('Backspace');
  const seen = [];
  for (let i = 0; i < 4; i += 1) {
    seen.push((await words(page, 2).textContent()).split('.').at(-1));
    await page.keyboard.press('Control+z');
  }
  assert.deepEqual(seen, ['ab', 'abcdef', 'abc', '']);
}));

test('a correction is taken back and made again whatever came between, and nothing older comes back', () => withRecord({
  utterances: utterances(5).with(0, { start: 0, end: 9, speaker: 0, text: `${utterances(3)[2].text}A` }),  // as another one will be
}, async (page) => {
  const [, , first, , last] = utterances(5).map(({ text }) => text);
  const written = async () => {
    const { utterances: lines } = await lastWrite(page);
    return [lines[2].text, lines.slice(4).map(({ text }) => text).join('|')];
  };
  const whoSays = async () => (await lastWrite(page)).utterances[2].speaker;
  const press = async (...keys) => { for (const key of keys) await page.keyboard.press(key); };
  await segments(page);
  await words(page, 2).click();
  await press('End', 'A');
  // A field's own letters are none of the text's.
  await page.locator('.lab').first().click();
  await page.keyboard.type('Анна');
  await press('Enter');
  await page.evaluate(() => app.reassignLineSpeaker(app.state.activeJobId, 2, 2));
  await words(page, 4).click();
  await press('Home', 'Control+ArrowRight', 'b', 'Control+z', 'Enter');
  const cut = last.replace(' ', '|');
  assert.deepEqual(await written(), [`${first}A`, cut]);
  await press('Control+z');
  assert.deepEqual(await written(), [`${first}A`, last]);
  await page.getByRole('button', { name: 'Сплошной' }).click();
  assert.equal(await whoSays(), 2);
  await press('Control+z');
  assert.deepEqual([await whoSays(), ...await written()], [1, `${first}A`, last]);
  await press('Control+z', 'Control+z');
  assert.deepEqual([(await lastWrite(page)).names[0], ...await written()], [NAMES[0], first, last]);
  await press('Control+Shift+z', 'Control+y', 'Control+y', 'Control+y');
  assert.deepEqual([await whoSays(), ...await written()], [2, `${first}A`, cut]);
  await press(...Array(4).fill('Control+z'), 'c', 'Control+Shift+z');
  assert.deepEqual(await written(), [`${first}c`, last]);
  // Who was elsewhere meanwhile begins anew, even at the same place.
  await press('d', 'ArrowDown', 'Backspace', 'ArrowUp', 'End', 'e', 'Control+z');
  assert.deepEqual(await written(), [`${first}cd`, last]);
  await press('e', 'Control+a', 'f', 'Control+z');
  assert.deepEqual(await written(), [`${first}cde`, last]);
  await press('End', 'f');
  await page.keyboard.insertText(' pasted');
  await press('Control+z');
  assert.deepEqual(await written(), [`${first}cdef`, last]);
  // The caret stays in its line while a name is dragged.
  await press('g');
  await page.evaluate(() => app.reassignLineSpeaker(app.state.activeJobId, 2, 0));
  await press('h', 'Control+z');
  assert.deepEqual([await whoSays(), ...await written()], [0, `${first}cdefg`, last]);
  await press('Control+z', 'Control+z');
  // Nothing is taken back behind a question or another screen, nor in a text that is written anew.
  await page.evaluate(() => app.askConfirm({ title: 'Удалить?' }));
  await press('Control+z', 'Escape');
  const show = (screen, event) => page.evaluate((now) => {
    app.setState({ screen: now[0] });
    if (now[1]) fake.emit(now[1], { key: app.activeJob().file });
  }, [screen, event]);
  await show('history');
  await press('Control+z');
  await show('job', 'job:start');
  await press('Control+z');
  await show('job', 'job:cancelled');
  assert.deepEqual(await written(), [`${first}cdef`, last]);
  // What was corrected in an earlier text is no step of the new one.
  await page.evaluate((lines) => {
    const key = app.activeJob().file;
    fake.emit('job:start', { key });
    fake.emit('job:speakers', { key, names: ['Анна'], utterances: lines });
    fake.emit('job:saved', { key });
    fake.emit('job:cancelled', { key });
    return app.stateApplied();
  }, utterances(5).map((line) => ({ ...line, speaker: 0 })));
  await press('Control+z');
  assert.equal(await page.evaluate(() => app.activeJob().transcript[2].text), first);
}));

test('a letter that was typed before a click belongs where one wrote until then', () => withRecord({ utterances: utterances(5) }, async (page) => {
  await segments(page);
  await words(page, 1).click();
  await page.keyboard.press('End');
  await page.evaluate(() => addEventListener('pointerdown', ({ timeStamp }) => { window.clicked = performance.timeOrigin + timeStamp; }, true));
  const beforeClick = async () => (await page.evaluate(() => clicked) - 1) / 1000;
  await words(page, 4).click();
  const timestamp = await beforeClick();
  await page.keyboard.press('Home');
  const keys = await page.context().newCDPSession(page);
  // The web view tells of a key that had to wait after the click, but with the time when it was pressed.
  for (const text of ['o', 'h']) await keys.send('Input.dispatchKeyEvent', { type: 'keyDown', text, key: text, timestamp });
  await page.waitForFunction(() => document.activeElement.dataset.line === '4');
  await page.keyboard.press('A');
  const { utterances: written } = await lastWrite(page);
  const texts = utterances(5).map(({ text }) => text);
  assert.deepEqual([written[1].text, written[4].text], [`${texts[1]}oh`, `A${texts[4]}`]);
  // With a field that the click has closed, they go.
  await page.locator('.lab').first().click();
  await page.keyboard.type('О');
  await page.locator('h1.nm').click();
  await page.locator('.popup').waitFor({ state: 'detached' });
  await page.evaluate(() => document.addEventListener('keydown', () => { window.isHeard = true; }));
  await keys.send('Input.dispatchKeyEvent', { type: 'keyDown', text: ' ', key: ' ', timestamp: await beforeClick() });
  assert.equal(await page.evaluate(() => window.isHeard), undefined);
}));

test('a click on a busy page leads away only behind the letters that were typed before it', () => withRecord({ utterances: utterances(2) }, async (page) => {
  await segments(page);
  await words(page, 1).click();
  await page.keyboard.press('End');
  const { x, y, width, height } = await page.getByRole('button', { name: 'Главная' }).boundingBox();
  const input = await page.context().newCDPSession(page);
  const timestamp = await page.evaluate(() => {
    const { invoke } = korvel;
    korvel.invoke = async (name, args) => {
      if (name === 'ui_close_keys') await new Promise((done) => { window.allCame = done; });
      return invoke(name, args);
    };
    const now = performance.now();
    while (performance.now() < now + 200);
    return (performance.timeOrigin + now) / 1000;
  });
  for (const type of ['mousePressed', 'mouseReleased']) {
    await input.send('Input.dispatchMouseEvent', { type, x: x + width / 2, y: y + height / 2, button: 'left', clickCount: 1, timestamp });
  }
  await page.waitForFunction(() => window.allCame);
  for (const text of ['o', 'h']) await input.send('Input.dispatchKeyEvent', { type: 'keyDown', text, key: text, timestamp: timestamp - 0.001 });
  assert.equal(await page.evaluate(() => app.state.screen), 'job');
  await page.evaluate(() => window.allCame());
  await page.waitForFunction(() => app.state.screen === 'home');
  assert.equal((await lastWrite(page)).utterances[1].text, `${utterances(2)[1].text}oh`);
}));

test('the text is copied as the button copies it, however much is selected', () => withRecord({ ai: { summary: SUMMARY } }, async (page) => {
  const copied = async () => {
    await page.evaluate(() => window.addEventListener('copy', (e) => { window.copied = e.clipboardData.getData('text/plain'); }, { once: true }));
    await page.keyboard.press('Control+c');
    return page.evaluate(() => window.copied.split('\n'));
  };
  const first = 'Екатерина Преображенская (00:00): Коллеги, доброе утро.';
  await page.keyboard.press('Control+a');
  const all = await copied();
  assert.deepEqual([all.length, all[0].startsWith(first)], [60, true]);
  // The window around the text isn't selected, and a field selects its own.
  assert.equal(await page.evaluate(() => getSelection().containsNode(document.querySelector('.titlebar'), true)), false);
  await page.keyboard.press('Control+f');
  for (const text of ['склад', 'курьеры']) {
    await page.keyboard.type(text);
    await page.keyboard.press('Control+a');
  }
  assert.equal(await page.getByLabel('Найти в тексте').inputValue(), 'курьеры');
  await page.keyboard.press('Escape');

  await page.evaluate(() => {
    const [from, to] = [1, 2].map((index) => document.querySelector(`[data-idx="${index}"] > span`).firstChild);
    getSelection().setBaseAndExtent(from, 5, to, 5);
  });
  assert.deepEqual(await copied(), ['Александр Ветров (00:14): удивились. Но есть обратная сторона: курьеров хватает только до шести вечера.',
    'Александр Ветров (00:21): Потом']);
  // Words of one line keep the space before them.
  await page.evaluate(() => {
    const words = document.querySelector('[data-idx="1"] > span').firstChild;
    getSelection().setBaseAndExtent(words, 4, words, 14);
  });
  assert.deepEqual(await copied(), [' удивились']);
  await page.getByRole('tab', { name: 'Конспект' }).click();
  await page.evaluate(() => getSelection().selectAllChildren(document.querySelector('.md .item')));
  const item = '• Сегодня сократить вечерний радиус до 5 км 01:04';
  assert.deepEqual(await copied(), [item]);
  await page.evaluate(() => { app.toClipboard = (text) => { window.copied = text; }; });
  await page.locator('.made').getByRole('button', { name: 'Скопировать' }).click();
  const summary = await page.evaluate(() => window.copied);
  assert.equal(summary.includes(item.replace('01:04', '[01:04]')) && !/[*#]/.test(summary), true, summary);
  // Where nothing is selected that one sees, the clipboard keeps what it has.
  for (const leaves of [false, true]) {
    await page.keyboard.press('Control+a');
    await page.evaluate(async (goes) => {
      if (goes) app.goHistory();
      else getSelection().collapseToStart();
      await app.stateApplied();
      window.addEventListener('copy', () => { window.copied = 'anew'; });
    }, leaves);
    await page.keyboard.press('Control+c');
    assert.equal(await page.evaluate(() => window.copied), summary);
  }
}));

test('the second of two clicks means nothing where the first one has changed what lies there', () => withRecord({}, async (page) => {
  await page.evaluate(() => {
    window.now = 0;
    Object.defineProperty(Event.prototype, 'timeStamp', { get: () => window.now });
  });
  const clickAfter = async (ms) => {
    await page.evaluate((more) => { window.now += more; }, ms);
    await page.mouse.down();
    await page.mouse.up();
    return page.evaluate(() => app.stateApplied().then(() => [app.state.screen, document.activeElement.isContentEditable]));
  };
  await segments(page);
  await words(page, 4).hover();
  await page.evaluate(() => app.goHistory());
  await clickAfter(1000);
  await page.evaluate(() => app.openHistoryJob(app.state.jobs[0].id)());
  assert.deepEqual(await clickAfter(450), ['job', false]);
  assert.deepEqual(await clickAfter(1000), ['job', true]);

  await page.evaluate(() => app.goHistory());
  const record = page.locator('.hrow .nm >> visible=true').first();
  for (const meant of [
    () => clickAfter(1000),
    () => record.press('Enter'),
    () => record.hover({ position: { x: 5, y: 5 } }).then(() => clickAfter(100)),  // elsewhere
  ]) {
    await page.evaluate(() => app.goHistory());
    await record.hover();
    await page.evaluate(() => app.openHistoryJob(app.state.jobs[0].id)());
    await clickAfter(1000);
    await page.evaluate(() => app.goHistory());
    for (let i = 0; i < 2; i += 1) assert.equal((await clickAfter(450))[0], 'history');
    await meant();
    assert.equal(await page.evaluate(() => app.stateApplied().then(() => app.state.screen)), 'job');
  }

  // Nor is it for the record under a list, or for a recording that the first one has begun.
  await page.evaluate(() => app.goHome());
  await page.getByTitle('Язык распознавания').click();
  await page.getByRole('button', { name: 'English' }).dblclick();
  assert.equal(await page.evaluate(() => app.stateApplied().then(() => app.state.screen)), 'home');
  await page.evaluate(() => app.goSettingsPage('calls'));
  await page.getByRole('button', { name: 'Записать сейчас' }).hover();
  await clickAfter(1000);
  await page.evaluate(() => app.setState({ callsRecording: true }));
  await clickAfter(100);
  assert.deepEqual(await page.evaluate(() => ['calls_start', 'calls_stop'].map((name) => fake.named(name).length)), [1, 0]);

  // A wizard's button stands where it was: a double click means one step, quick clicks one each.
  await page.evaluate(() => app.setState({ onboardingOpen: true, onbStep: 'ai', onbFeatures: { dict: true, calls: true, ai: true } }));
  const step = () => page.evaluate(() => app.stateApplied().then(() => app.state.onbStep));
  await page.getByRole('button', { name: 'Назад' }).dblclick();
  assert.equal(await step(), 'calls');
  await clickAfter(1000);
  await clickAfter(500);
  assert.equal(await step(), 'features');
}));

test('a click into the running text and F2 lead to where it can be corrected', () => withRecord({}, async (page) => {
  const height = () => page.locator('[data-idx="4"]').evaluate((line) => line.getBoundingClientRect().top);
  const isCaretIn = (line) => page.waitForFunction((index) => document.activeElement.dataset.line === index, line);
  const at = (word) => page.evaluate((wanted) => {
    const { firstChild } = document.querySelector('[data-idx="4"] > span');
    const texts = document.createTreeWalker(firstChild.parentElement, NodeFilter.SHOW_TEXT);
    while (!texts.nextNode().data.includes(wanted));
    const range = document.createRange();
    range.setStart(texts.currentNode, texts.currentNode.data.indexOf(wanted));
    const { x, y, height } = range.getBoundingClientRect();
    return [x + 1, y + height / 2];
  }, word);
  assert.deepEqual(...await page.evaluate(() => [
    [...document.querySelectorAll('.who')].slice(0, 3).map((name) => getComputedStyle(name).color),
    app.activeJob().speakers.map(({ color }) => `rgb(${color.match(/\w\w/g).map((part) => parseInt(part, 16)).join(', ')})`),
  ]));
  await page.keyboard.press('Control+f');
  await page.keyboard.type('сможет');  // what is found stands in elements of its own
  await page.locator('mark.cur').waitFor();
  // Who selects words, or ends a selection, only reads.
  await page.mouse.move(...await at('выйти'));
  await page.mouse.down();
  await page.mouse.move(...await at('смена'));
  await page.mouse.up();
  await page.mouse.click(...await at('Когда'));
  assert.equal(await page.evaluate(() => app.activeJob().viewMode), 'solid');
  const before = await height();
  await page.mouse.click(...await at('вторая'));
  await isCaretIn('4');
  await page.waitForFunction((top) => Math.abs(document.querySelector('[data-idx="4"]').getBoundingClientRect().top - top) < 2, before);
  await page.keyboard.type('наша');
  await page.keyboard.press('F2');  // the caret is where it is needed
  await page.keyboard.type(' ');
  assert.equal((await lastWrite(page)).utterances[4].text, 'Когда сможет выйти наша вторая смена?');
  await page.getByRole('button', { name: 'Сплошной' }).click();
  // Of a double click, the first one leads there and the second one selects the word that was meant.
  await page.mouse.dblclick(...await at('вторая'));
  await page.locator('.lab').first().dispatchEvent('click', { detail: 2 });  // a name may lie there now
  await page.keyboard.type('третья');
  assert.equal((await lastWrite(page)).utterances[4].text, 'Когда сможет выйти наша третья смена?');
  await words(page, 4).click({ clickCount: 3 });
  await page.keyboard.type('Когда?');
  assert.equal((await lastWrite(page)).utterances[4].text, 'Когда?');
  await page.getByRole('button', { name: 'Сплошной' }).click();
  // A text behind a list, a question or another screen is left alone.
  await page.getByRole('button', { name: 'Действия' }).click();
  for (const key of ['F2', 'Control+z', 'Escape']) await page.keyboard.press(key);
  await page.evaluate(() => {
    app.askConfirm({ title: 'Удалить?' });
    return app.stateApplied();
  });
  await page.keyboard.press('F2');
  await page.keyboard.press('Escape');
  const back = await page.evaluate(() => {
    const { activeJobId } = app.state;
    getSelection().removeAllRanges();
    app.goHistory();
    return app.stateApplied().then(() => activeJobId);
  });
  for (const key of ['F2', 'Control+a']) await page.keyboard.press(key);
  assert.equal(await page.evaluate(() => getSelection().isCollapsed), true);
  await page.evaluate((id) => {
    app.openHistoryJob(id)();
    return app.stateApplied();
  }, back);
  assert.equal(await page.evaluate(() => app.activeJob().viewMode), 'solid');
  await page.evaluate(() => { app.transcriptScrollRef.current.scrollTop = 0; });
  await page.keyboard.press('F2');
  await isCaretIn('0');
  await page.getByRole('button', { name: 'Сплошной' }).click();
  await page.locator('[data-idx="2"] .tm').focus();
  await page.keyboard.press('F2');
  await isCaretIn('2');
  // Emptied, it keeps the room of its time, which would stand over the next one.
  for (const key of ['Control+a', 'Delete']) await page.keyboard.press(key);
  await page.getByRole('button', { name: 'Сплошной' }).click();
  const emptied = page.locator('.ln', { hasText: /^[\d:]+$/ });
  assert.ok(await emptied.evaluate((line) => line.offsetHeight >= line.querySelector('.tm').offsetHeight));
}));

test('a text is followed while it is written, and then read from its beginning', () => withRecord({}, async (page) => {
  const tell = (event, payload) => page.evaluate(([name, told]) => {
    fake.emit(name, told);
    return app.stateApplied();
  }, [event, { key: KEY, ...payload }]);
  const place = () => page.getByRole('region', { name: 'Текст записи' }).evaluate((element) => element.scrollTop);
  await tell('job:start');
  await tell('job:mode', { mode: 'transcribe' });
  await tell('job:words', { words: utterances(60, 6.6).map(({ text, start }) => ({ text, start })) });
  assert.ok(await place() > 300);
  // It can't be corrected yet.
  await page.locator('.ln > span').last().click();
  assert.equal(await page.evaluate(() => app.activeJob().viewMode), 'solid');
  await tell('job:speakers', { utterances: utterances(60, 6.6), names: NAMES });
  assert.equal(await place(), 0);

  // Also when it was finished behind another screen.
  await tell('job:mode', { mode: 'transcribe' });
  await tell('job:words', { words: utterances(60, 6.6).map(({ text, start }) => ({ text, start })) });
  assert.ok(await place() > 300);
  await page.evaluate(() => { app.goHome(); return app.stateApplied(); });
  await tell('job:speakers', { utterances: utterances(60, 6.6), names: NAMES });
  await page.evaluate(() => { app.openHistoryJob(app.state.activeJobId)(); return app.stateApplied(); });
  assert.equal(await place(), 0);

  // Who has scrolled away reads on where he is.
  await tell('job:mode', { mode: 'transcribe' });
  for (const count of [50, 55]) {
    await tell('job:words', { words: utterances(count, 6.6).map(({ text, start }) => ({ text, start })) });
    await page.getByRole('region', { name: 'Текст записи' }).evaluate((element) => new Promise((done) => {
      element.addEventListener('scroll', () => requestAnimationFrame(done), { once: true });
      element.scrollTop = element.scrollTop === 200 ? 201 : 200;
    }));
  }
  await tell('job:words', { words: utterances(60, 6.6).map(({ text, start }) => ({ text, start })) });
  assert.equal(await place(), 201);
  await tell('job:speakers', { utterances: utterances(60, 6.6), names: NAMES });
  assert.ok(await place() > 100);
}));

test('a voice is named once, from the known ones', () => withRecord({ names: [NAMES[0], 'Спикер 1', 'Спикер 3'] }, async (page) => {
  await page.locator('.who', { hasText: 'Спикер 3' }).first().click();
  await page.keyboard.type('Мари');
  await page.getByRole('button', { name: 'Мария Константинопольская-Белых' }).waitFor();
  await page.evaluate(() => app.persistJobHistory(app.state.activeJobId));  // a correction from before
  assert.equal((await lastWrite(page)).names[2], 'Спикер 3');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  assert.equal(await page.locator('.pop').count(), 0);
  await lastWrite(page);
  const named = await page.evaluate(() => fake.named('rename_speaker'));
  assert.equal(named.length, 1);
  assert.equal(await page.evaluate(() => app.activeJob().speakers[2].name), named[0].name);

  // What was typed counts while no suggestion is chosen, also when the first voice is found in other records meanwhile.
  await page.locator('.who', { hasText: named[0].name }).first().click();
  await page.keyboard.type('Мар');
  await page.evaluate(async () => {
    await app.backend.restoreHistory();
    await app.stateApplied();
  });
  await page.keyboard.type('и');
  await page.getByRole('button', { name: 'Марина Осипова' }).waitFor();
  await page.keyboard.press('Enter');
  assert.equal(await page.evaluate(() => fake.named('rename_speaker').at(-1).name), 'Мари');

  // Escape gives the name back.
  await page.locator('.who').first().click();
  await page.keyboard.type('Кто-то');
  await page.keyboard.press('Escape');
  assert.equal(await page.evaluate(() => app.activeJob().speakers[0].name), NAMES[0]);
  assert.equal(await page.evaluate(() => fake.named('rename_speaker').length), 2);

  // Without a name the speaker has a number again that nobody else has, and the voice isn't known by it.
  await page.locator('.who').first().click();
  await page.keyboard.press('Delete');
  await page.keyboard.press('Enter');
  assert.equal((await lastWrite(page)).names[0], 'Спикер 2');
  assert.equal(await page.evaluate(() => fake.named('rename_speaker')[2].name), 'Спикер 2');
  assert.equal(await page.getByText('Голос «Спикер 2»').count(), 0);
}));

test('one name is one speaker, or the user says who is who', () => withRecord({ utterances: utterances(6) }, async (page) => {
  const startNaming = async (before = NAMES[1]) => {
    await page.locator('.who', { hasText: before }).first().click();
    await page.keyboard.type(NAMES[0].toUpperCase());
    await page.keyboard.press('Enter');
    await page.getByRole('dialog').waitFor();
  };
  const nameAs = async (answer, before) => {
    await startNaming(before);
    await page.getByRole('button', { name: answer }).click();
  };
  const speakers = () => page.evaluate(() => app.activeJob().speakers.map((speaker) => speaker.name));
  for (const dismiss of [() => page.keyboard.press('Escape'), () => page.locator('.modal-shade').click({ position: { x: 9, y: 9 } })]) {
    await startNaming();
    await dismiss();
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    assert.deepEqual([await speakers(), await page.evaluate(() => fake.named('rename_speaker'))], [NAMES, []]);
  }
  await nameAs('Разные люди');
  await nameAs('Разные люди', NAMES[2]);
  assert.deepEqual(await speakers(), [NAMES[0], ...[2, 3].map((number) => `${NAMES[0].toUpperCase()} (${number})`)]);
  await page.evaluate((names) => [1, 2].forEach((i) => app.commitSpeakerName(app.activeJob().id, i, names[i])), NAMES);
  const before = await page.evaluate(() => app.activeJob().transcript.map((line) => line.speakerIdx));
  // His voice is known by his number, so it is learnt before the numbers change.
  await page.evaluate(() => { fake.replies.rename_speaker = new Promise((done) => { window.learnt = done; }); });
  await nameAs('Один человек');
  await page.waitForFunction((name) => fake.named('rename_speaker').at(-1).name === name, NAMES[0].toUpperCase());
  assert.equal(await page.evaluate(() => app.activeJob().speakers.length), 3);
  await page.evaluate(() => fake.emit('ui:close-requested', { requestId: 5, ask: null }));
  await page.waitForFunction(() => fake.named('ui_close_busy').length + fake.named('ui_close_ready').length);
  assert.deepEqual(await page.evaluate(() => fake.named('ui_close_ready')), [], 'the window waits for it');
  await page.evaluate(() => window.learnt(0));
  await page.waitForFunction(() => app.activeJob().speakers.length === 2);
  await page.waitForFunction(() => fake.named('ui_close_ready').length);
  assert.equal(await page.evaluate(() => fake.named('update_history').at(-1).names.length), 2);
  assert.deepEqual(await speakers(), [NAMES[0], NAMES[2]]);
  assert.deepEqual(await page.evaluate(() => app.activeJob().transcript.map((line) => line.speakerIdx)), before.map((one) => [0, 0, 1][one]));
}));

test('a name is given to one line by its list, to many by dragging', () => withRecord({ utterances: utterances(9) }, async (page) => {
  const speakers = () => page.evaluate(() => app.activeJob().transcript.map((line) => line.speakerIdx).join(''));
  await page.locator('.who').first().click();
  await page.getByRole('button', { name: 'Новый спикер' }).click();
  assert.equal(await speakers(), '311201201');
  const name = await page.locator('.who', { hasText: 'Спикер 4' }).boundingBox();
  const end = await page.locator('[data-idx="3"]').boundingBox();
  await page.mouse.move(name.x + 5, name.y + 5);
  await page.mouse.down();
  await page.mouse.move(end.x + 40, end.y + 10, { steps: 4 });
  assert.equal(await page.locator('.ln.now').count(), 4);
  await page.mouse.up();
  assert.equal(await speakers(), '333301201');
  assert.equal(await page.locator('.pop').count(), 0);
  const back = async (key = 'Control+z') => {
    await page.keyboard.press(key);
    return speakers();
  };
  assert.deepEqual([await back(), await back('Control+y')], ['311201201', '333301201']);

  // The next click on a name isn't the drag's any more. Who comes after a deleted speaker is nobody's double.
  const known = () => page.evaluate(() => app.activeJob().speakers.map((speaker) => speaker.name));
  await page.getByRole('button', { name: 'Удалить спикера: Александр Ветров' }).dblclick();
  await page.getByText('Спикер «Александр Ветров» удалён. Вернуть: Ctrl+Z').waitFor();
  assert.equal(await speakers(), '22220-110-1');
  // A name is a step like any other, and the voice follows it.
  const voice = () => page.evaluate(() => fake.named('rename_speaker').at(-1));
  await page.evaluate(() => {
    fake.replies.rename_speaker = new Promise((done) => { window.heard = done; });
    app.commitSpeakerName(app.state.activeJobId, 2, 'Ян');
  });
  assert.deepEqual([await back(), await known(), (await voice()).name], ['22220-110-1', [NAMES[0], NAMES[2], 'Спикер 4'], 'Ян'], 'it is still being heard');
  // Whoever else is named meanwhile has his number and his name of now.
  await page.evaluate(() => { app.backend.renameSpeakerCommit(app.activeJob(), 0, 'Анна'); });
  assert.equal((await voice()).name, 'Анна');
  await page.evaluate(() => window.heard(0));
  await page.waitForFunction(() => fake.named('rename_speaker').at(-1).name === 'Спикер 4');
  assert.deepEqual([await back(), await known()], ['333301201', [...NAMES, 'Спикер 4']]);
  assert.deepEqual([await back(), await back(), await known()], ['311201201', '011201201', NAMES]);
  for (let i = 0; i < 4; i += 1) await back('Control+y');
  assert.deepEqual([await known(), (await voice()).name], [[NAMES[0], NAMES[2], 'Ян'], 'Ян']);
  // Among the voices of all records another one may have got the name of the deleted one.
  await page.evaluate((name) => app.renameSpeaker(app.state.activeJobId, 1, name), NAMES[1]);
  await back();
  await back();
  assert.deepEqual(await known(), [NAMES[0], `${NAMES[1]} (2)`, NAMES[1], 'Спикер 4']);
  await back('Control+y');
  await page.evaluate((name) => [name, 'Спикер 4'].forEach((each, i) => app.commitSpeakerName(app.state.activeJobId, i + 1, each)), NAMES[2]);
  await page.locator('.who').first().click();
  await page.getByRole('button', { name: 'Новый спикер' }).click();
  assert.deepEqual(await known(), [NAMES[0], NAMES[2], 'Спикер 4', 'Спикер 5']);
  assert.equal(await page.evaluate(() => new Set(app.activeJob().speakers.map((speaker) => speaker.color)).size), 4);
  // Two halves of one voice become one under either's number.
  const withNew = await speakers();
  await page.locator('.who', { hasText: 'Спикер 5' }).click();
  await page.keyboard.type('Спикер 4');
  await page.keyboard.press('Enter');
  await page.getByText(/второй будет называться .Спикер 5/).waitFor();
  await page.getByRole('button', { name: 'Один человек' }).click();
  await page.waitForFunction(() => app.activeJob().speakers.length === 3);
  // That is a step, too, and not in the way of those before it.
  assert.deepEqual([await back(), (await known())[3]], [withNew, 'Спикер 5']);
  await page.waitForFunction(() => fake.named('rename_speaker').at(-1).name === 'Спикер 5');
  await back();
  assert.deepEqual(await known(), [NAMES[0], NAMES[2], 'Спикер 4']);
  assert.ok(await page.evaluate(() => {
    for (let i = 0; i < 16; i += 1) app.createSpeakerForLine(app.state.activeJobId, 0);
    return app.stateApplied().then(() => app.activeJob().speakers.every(({ color }) => color));
  }), 'there are fewer colours');
}));

test('the first line of nobody is found and its list opened', () => withRecord({
  utterances: utterances(80).map((line, i) => (i === 70 ? { ...line, speaker: null } : line)),
}, async (page) => {
  await page.getByRole('button', { name: 'Сплошной' }).click();
  await page.getByRole('button', { name: 'Без спикера 1 реплика' }).click();
  await page.getByText('Эту реплику говорит').waitFor();
  await page.locator('.pop').getByRole('button', { name: NAMES[0] }).click();
  assert.equal(await page.evaluate(() => app.activeJob().transcript[70].speakerIdx), 0);
  assert.equal(await page.evaluate(() => app.activeJob().viewMode), 'solid');
}));

test('in a record whose speakers nobody has told apart the list opens line by line, where the names stand', () => withRecord({
  names: [], utterances: utterances(3).map((line) => ({ ...line, speaker: null })),
}, async (page) => {
  await page.getByRole('button', { name: 'Без спикера 3 реплики' }).press('Enter');
  await page.getByText('Эту реплику говорит').waitFor();
}));

test('with text twice as large a record still shows six lines, and notices leave them alone', () => withRecord({ key: '/media/a.wav', file: '/media/a.wav' }, async (page) => {
  await page.evaluate(() => app.addInfo('Скопировано'));
  const { y, height } = await page.getByRole('region', { name: 'Текст записи' }).boundingBox();
  const toast = await page.locator('.toast').boundingBox();
  assert.ok(height >= 6 * 24, `${height}`);
  assert.ok(toast.y >= y + height || toast.y + toast.height <= y, 'beside the text');
}, { size: { width: 680, height: 400 } }));

test('any place of a long text is reached at once', () => withRecord({
  utterances: utterances(3000), duration_sec: 10800, key: '/media/Лекция.mp3', file: '/media/Лекция.mp3',
}, async (page) => {
  const seen = (index) => page.waitForFunction((at) => {
    const row = document.querySelector(`[data-idx="${at}"]`)?.getBoundingClientRect();
    const box = app.transcriptScrollRef.current.getBoundingClientRect();
    return row && row.top >= box.top - 1 && row.bottom <= box.bottom + 1;
  }, index);
  await page.evaluate(() => app.seekToSeconds(10000));
  const index = await page.evaluate(() => app.state.flashLineIdx);
  assert.ok(index > 2700);
  await seen(index);
  await segments(page);
  await seen(index);
  await page.waitForFunction(() => document.querySelectorAll('.job [data-idx]').length === 3000);
  await seen(index);
  assert.equal(await page.locator('.job [data-line][tabindex="0"]').evaluateAll((all) => new Set(all.map((one) => one.dataset.line)).size), 1);
  // A long way is scrolled, and what changes meanwhile doesn't stop it.
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  for (const seconds of [1000, 9000]) {
    await page.evaluate((time) => app.seekToSeconds(time), seconds);
    await seen(await page.evaluate(() => app.state.flashLineIdx));
  }
  // Another record begins at its first line.
  await page.evaluate(() => app.setState(({ jobs }) => ({ jobs: [...jobs, { ...jobs[0], id: 'next', file: 'next' }] })));
  await page.evaluate(() => app.openHistoryJob('next')());
  await seen(0);
}));

test('the player is worked by the keyboard, a time in the text by a click', () => withRecord({}, async (page) => {
  const slider = page.getByRole('slider', { name: 'Место в записи' });
  await slider.press('PageUp');
  await slider.press('ArrowRight');
  assert.equal(await slider.getAttribute('aria-valuetext'), '0:35 из 6:40');
  await page.getByRole('button', { name: 'Слушать с 01:04' }).click();
  assert.equal(await slider.getAttribute('aria-valuenow'), '64');
  assert.match(await page.locator('.ln.now').textContent(), /^01:04Согласна/);
}));

test('an answer grows in its place and stays with the record', () => withRecord({ ai: { chat: CHAT.slice(0, 2) } }, async (page) => {
  await page.getByRole('tab', { name: 'Конспект' }).click();
  await page.getByRole('button', { name: 'Ключевые моменты' }).click();
  await page.getByRole('button', { name: 'Сделать конспект' }).dblclick();  // the button that stops it lies there then
  await page.waitForFunction(() => fake.named('ai_summarize').length);
  const run = await page.evaluate(() => fake.named('ai_summarize')[0]);
  assert.deepEqual([run.key, run.promptId], [KEY, 'key']);
  const say = (event, payload) => page.evaluate(([name, data]) => fake.emit(name, data), [event, { key: KEY, kind: 'summary', gen: run.gen, ...payload }]);
  await say('ai:delta', { reasoning: 'Кто что решил?' });
  await page.getByText('Кто что решил?').waitFor();
  await say('ai:delta', { text: '## Итог\nСклад открыт [00:21].' });
  await page.getByRole('heading', { name: 'Итог' }).waitFor();
  assert.deepEqual(await page.locator('.md .at').evaluate((code) => {
    const stop = document.createRange();
    stop.selectNode(code.nextSibling);
    return Array.from({ length: 200 }, (_, i) => 80 + i).filter((width) => {
      code.closest('.md').style.width = `${width}px`;
      return stop.getBoundingClientRect().left < code.getBoundingClientRect().right - 1;
    });
  }), [], 'the full stop begins a line');
  await say('ai:done', { ok: true, text: SUMMARY.text, model: 'deepseek/deepseek-chat', sourceChars: 10 });
  await page.getByText('он мог устареть').waitFor();
  await page.getByRole('button', { name: /Конспект собран за/ }).click();
  await page.getByText('Пишет конспект').waitFor();
  await page.getByRole('button', { name: '01:43' }).first().click();
  await page.locator('.ln.now', { hasText: 'Обещаем пятнадцатое' }).waitFor();

  await page.getByRole('tab', { name: 'Чат' }).click();
  await page.getByLabel('Вопрос о записи').fill('Когда открытие?');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => fake.named('ai_chat').length);
  await page.getByText('Когда открытие?').waitFor();
  await page.getByRole('button', { name: 'Остановить' }).click();
  await page.getByRole('button', { name: 'Отправить' }).waitFor();
  // A command leaves no question to send, so the button that stopped it rests.
  await page.getByLabel('Вопрос о записи').fill('');
  await page.getByRole('button', { name: 'Цифры и факты' }).click();
  await page.getByRole('button', { name: 'Остановить' }).press('Enter');
  await page.waitForFunction(() => document.activeElement.ariaLabel === 'Вопрос о записи');
}));

test('a first answer that was stopped leaves a line, a later one that failed or a deleted one nothing', () => withRecord({}, async (page) => {
  for (const [tab, ask, command, kind] of [['Конспект', 'Сделать конспект', 'ai_summarize', 'summary'], ['Чат', 'Цифры и факты', 'ai_chat', 'chat']]) {
    const end = (how) => page.evaluate((done) => fake.emit('ai:done', { ...done, gen: app._aiGen }), { key: KEY, kind, ...how });
    await page.getByRole('tab', { name: tab }).click();
    await page.getByRole('button', { name: ask }).press('Enter');
    await page.getByRole('button', { name: 'Остановить' }).press('Enter');
    await page.getByRole('button', { name: /Остановлено через/ }).waitFor();
    await page.getByRole('button', { name: ask }).press('Enter');
    await page.waitForFunction((name) => fake.named(name).length === 2, command);
    await end({ ok: true, text: 'Итог' });
    await page.getByRole('button', { name: /^(Ответ|Конспект собран) за/ }).waitFor();
    await page.evaluate((asked) => app.startAi(asked, { promptId: 'key' }), kind);
    await end({ ok: false, error: 'Ключ не принят', code: 'auth' });
    await page.getByRole('alert').filter({ hasText: 'Ключ не принят' }).waitFor();
    assert.equal(await page.locator('.lastrun').count(), 0, 'it would seem to be the old answer\'s');
    await page.getByRole('button', { name: /^(Очистить чат|Удалить конспект)$/ }).press('Enter');
    await page.getByRole('dialog').getByRole('button', { name: /^(Очистить|Удалить)$/ }).click();
    await page.waitForFunction(() => !document.querySelector('.lastrun'));
  }
}));

test('why a summary that started by itself has failed is told on its tab', () => withRecord({}, async (page) => {
  await page.evaluate((key) => {
    const run = { key, kind: 'summary', gen: 2 ** 33 };
    fake.emit('ai:started', run);
    fake.emit('ai:done', { ...run, ok: false, error: 'Ключ не принят', code: 'auth' });
  }, KEY);
  await page.getByRole('tab', { name: 'Чат' }).click();
  await page.getByLabel('Вопрос о записи').waitFor();
  assert.equal(await page.getByRole('alert').filter({ hasText: 'Ключ не принят' }).count(), 0);
  await page.getByRole('tab', { name: 'Конспект' }).click();
  await page.getByRole('alert').filter({ hasText: 'Ключ не принят' }).waitFor();
}));

test('a chat and a summary are deleted only after a question', () => withRecord({ ai: { chat: CHAT, summary: SUMMARY } }, async (page) => {
  for (const [tab, button, answer, command] of [
    ['Чат', 'Очистить чат', 'Очистить', 'ai_chat_clear'], ['Конспект', 'Удалить конспект', 'Удалить', 'ai_summary_clear'],
  ]) {
    await page.getByRole('tab', { name: tab }).click();
    await page.getByRole('button', { name: button }).click();
    const question = page.getByRole('dialog');
    await question.waitFor();
    assert.deepEqual(await page.evaluate((name) => fake.named(name), command), []);
    await question.getByRole('button', { name: answer }).click();
    await page.getByRole('button', { name: button }).waitFor({ state: 'detached' });
  }
}));

test('an edit by the model shows what it changes, is applied and taken back', () => withRecord({
  record_id: 'talk.json', utterances: utterances(3), ai: { chat: [{ role: 'assistant', content: 'Ответ.\n\n'.repeat(60) }] },
}, async (page) => {
  await page.getByRole('tab', { name: 'Чат' }).click();
  const row = page.locator('.commands');
  await row.locator('button').last().focus();
  assert.ok(await row.evaluate((element) => element.scrollLeft) > 0);
  await page.getByLabel('Вопрос о записи').focus();
  assert.equal(await row.evaluate((element) => element.scrollLeft), 0, 'a mouse can\'t scroll back to the first button');
  await page.getByRole('button', { name: 'Все команды' }).click();
  await page.locator('.pop').getByRole('button', { name: 'Убрать слова-паразиты' }).click();
  await page.waitForFunction(() => fake.named('ai_edit_transcript').length);
  assert.equal(await page.locator('.think .asked').textContent(), 'Убрать слова-паразиты');
  await page.evaluate(() => fake.emit('ai:done', {
    key: 'talk.json', kind: 'edit', gen: app._aiGen, ok: true, changed: 2, skipped: 0, total: 3,
    utterances: app.activeJob().transcript.map(({ text: was }, i) => ({ was, text: ['Короче', was, was.replace('часа', 'дня')][i] })),
  }));
  await page.getByText('Реплик изменится: 2 из 3.').waitFor();
  assert.match((await page.locator('.change').allTextContents()).join('\n'), /^Коллеги, доброе утро.*…Короче\n….*полтора часа\.….*полтора дня\.$/);
  await page.evaluate(() => {
    document.querySelector('.talks').parentElement.scrollTop = 0;
    [...document.querySelectorAll('button')].find((button) => button.textContent === 'Применить').click();
  });
  await page.locator('.ln', { hasText: 'Короче' }).waitFor();
  await page.waitForFunction(() => {
    const [line, panel] = ['.applied', '[role="tabpanel"]:has(.applied)'].map((name) => document.querySelector(name).getBoundingClientRect());
    return line.bottom <= panel.bottom;
  });
  await page.getByRole('button', { name: 'Отменить' }).click();
  await page.locator('.ln', { hasText: 'Коллеги, доброе утро' }).waitFor();
  await page.keyboard.press('Control+Shift+z');
  await page.locator('.ln', { hasText: 'Короче' }).waitFor();
  // Behind a later correction the link could only refuse.
  await page.evaluate(() => app.reassignLineSpeaker(app.state.activeJobId, 0, 2));
  await page.locator('.applied').waitFor({ state: 'detached' });
  await page.keyboard.press('Control+z');
  await page.locator('.applied').waitFor();
  // Its file has got another name, the record is the same.
  await lastWrite(page);
  await page.evaluate(() => {
    const { utterances: lines } = fake.named('update_history').at(-1);
    fake.emit('history:added', { ...fake.replies.history_page.items[0], key: '/media/b.mp4', file: '/media/b.mp4', utterances: lines });
  });
  await page.keyboard.press('Control+z');
  await page.locator('.ln', { hasText: 'Коллеги, доброе утро' }).waitFor();
  // What was corrected since then is made again, not the edit before it.
  await page.evaluate(() => app.updateLineText(app.state.activeJobId, 0, 'Доброе утро!', 0, { from: 0, to: 0 }));
  for (const key of ['Control+z', 'Control+Shift+z']) await page.keyboard.press(key);
  assert.equal((await lastWrite(page)).utterances[0].text, 'Доброе утро!');
}));

test('beside a record: shares, an answer\'s table, an unsent question, and the place of the reader', () => withRecord({
  model: 'onnx-community/whisper-small', ai: { summary: { ...SUMMARY, text: '| срок | что |\n'.repeat(60) } },
}, async (page) => {
  const shares = (await page.locator('.spk .pc').allTextContents()).map((label) => Number(/(\d+)%/.exec(label)[1]));
  assert.ok(Math.abs(shares.reduce((sum, share) => sum + share) - 100) <= 1, `${shares}`);

  const box = page.getByRole('region', { name: 'Текст записи' });
  await box.evaluate((element) => { element.scrollTop = 300; });
  for (const [event, payload] of [['job:start', {}], ['job:done', { utterances: utterances(60, 6.6), names: NAMES }]]) {
    await page.evaluate(([name, told]) => {
      fake.emit(name, told);
      return app.stateApplied();
    }, [event, { key: KEY, ...payload }]);
  }
  assert.equal(await box.evaluate((element) => element.scrollTop), 300);

  await page.getByRole('tab', { name: 'Конспект' }).click();
  assert.ok((await page.locator('.md tr').first().boundingBox()).height >= 20);

  await page.getByRole('tab', { name: 'Чат' }).click();
  await page.getByLabel('Вопрос о записи').fill('Кто обещал?');
  const questionAt = (key) => page.evaluate(async (id) => {
    app.openHistoryJob(app.findJob(id).id)();
    await app.stateApplied();
    await app.stateApplied();
    return app.activeJob().aiChatInput || '';
  }, key);
  // Done anew with the model that the button names, whichever heard the record.
  await page.getByRole('tab', { name: 'Экспорт' }).click();
  await page.getByRole('button', { name: 'Модель распознавания: GigaAM v4' }).waitFor();

  await page.evaluate(() => fake.emit('history:added', { key: '/media/b.wav', created_at: 1 }));
  await page.waitForFunction(() => app.findJob('/media/b.wav'));
  assert.equal(await questionAt('/media/b.wav'), '');
  assert.equal(await questionAt(KEY), 'Кто обещал?');
  // The record of a running job comes later, and the question stays.
  assert.equal(await page.evaluate(async (key) => {
    app.updateJob(key, { recordId: 'later.json' });
    await app.stateApplied();
    await app.stateApplied();
    return app.activeJob().aiChatInput || '';
  }, KEY), 'Кто обещал?');
}));

test("the chat keeps to its service, and its microphone doesn't outlive it", () => withRecord({}, async (page) => {
  await page.evaluate(() => {
    app.pickCloudProvider('proxyapi');  // only looked at in the settings
    app.setAiMode('chat');
  });
  await page.getByRole('button', { name: /^Модель:/ }).click();
  await page.getByRole('button', { name: 'qwen3-max' }).click();
  assert.deepEqual(await page.evaluate(() => fake.named('set_config_value')), [{ key: 'ai.model', value: 'qwen/qwen3-max' }]);

  await page.getByRole('button', { name: 'Надиктовать' }).click();
  await page.getByRole('button', { name: 'Главная' }).click();
  await page.waitForFunction(() => fake.named('dictation_stop').length === 1);
}));
