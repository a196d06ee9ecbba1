// The list of records: what its lines tell, and its search in an archive that the page holds only a part of.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import test from 'node:test';
import { CREATED, HISTORY, RECORD, withPage } from './records-page.mjs';

const [, DISK_OF_SMALL_FILES] = /kDiskOfSmallFiles = "(.+)"/.exec(readFileSync('src/screenrec/assembly.h', 'utf8'));

test('a record\'s line has the time that it is sorted by, and a tooltip only for a cut name', () => withPage({
  history_page: { ...HISTORY, items: [{ ...RECORD, created_at: CREATED - 86400, title: 'Долгое имя '.repeat(20) }, { ...RECORD, key: '/m/b', title: 'Имя' },
    { ...RECORD, key: '/m/c', title: 'Урок', kind: 'call', video_pending: true, video_error: DISK_OF_SMALL_FILES },
    { ...RECORD, key: '/m/d', title: 'Созвон', kind: 'call', call_app: 'Zoom', in_progress: true }] },
}, async (page) => {
  // Nobody can stop or open what was stopped and isn't complete yet.
  const stopped = page.locator('.hrow:visible', { hasText: 'Созвон' });
  await stopped.getByText('Запись остановлена · Zoom').waitFor();
  assert.deepEqual([await stopped.locator('.st').textContent(), await stopped.locator('.acts button').count()], ['Собираю текст…', 0]);
  await stopped.locator('.nm').click();
  const work = page.locator('footer.work');
  await work.getByText('Запись остановлена').waitFor();
  assert.equal(await work.getByRole('button').count(), 0);
  await page.evaluate(() => app.goHome());
  await page.locator('.hrow:visible', { hasText: 'Урок' }).getByText('выберите папку записей на другом диске').waitFor();
  // Without a heading above it a time of day would be taken for today's.
  assert.match(await page.locator('.hrow:visible', { hasText: /^Имя/ }).locator('.st i').textContent(), /^2\d дек/);
  await page.evaluate(() => app.goHistory());
  const [long, short] = ['Долгое', 'Имя'].map((name) => page.locator('.hrow:visible', { hasText: new RegExp(`^${name}`) }));
  const times = new Intl.DateTimeFormat('ru-RU', { hour: '2-digit', minute: '2-digit' });
  assert.equal(await short.locator('.st i').textContent(), times.format(CREATED * 1000));
  assert.equal(await long.locator('.st i').textContent(), times.format(RECORD.updated_at * 1000));
  for (const [row, title] of [[long, 'Долгое имя '.repeat(20).trim()], [short, '']]) {
    await row.locator('.nm').hover();
    assert.equal(await row.locator('.nm').getAttribute('title'), title);
  }
  await short.locator('.acts button').hover();
  assert.equal(await short.locator('.acts button').getAttribute('title'), 'Действия');
}));

test('a dictation can be renamed, and stands with its new time then', () => withPage({
  history_page: { ...HISTORY, items: [...HISTORY.items, { key: 'd', kind: 'dictation', text: 'Да', target_app: 'Gedit', created_at: CREATED - 2 * 86400 }] },
  rename_history: 'Согласие',
}, async (page) => {
  await page.evaluate(() => app.goHistory());
  await page.getByRole('button', { name: 'Действия: Gedit' }).click();
  await page.locator('.pop').getByText('Переименовать').click();
  await page.getByRole('dialog').getByRole('textbox').fill('Согласие');
  await page.getByRole('dialog').getByRole('button', { name: 'Переименовать' }).click();
  const first = page.locator('.list .hrow').first();
  await first.getByText('Согласие').waitFor();
  assert.equal(await first.locator('.st i').textContent(), await page.evaluate(() => (
    new Date(app.state.jobs.find(({ name }) => name === 'Согласие').updatedAt).toLocaleTimeString('ru-RU', { timeStyle: 'short' }))));
  assert.equal(await page.evaluate(() => fake.named('rename_history')[0].title), 'Согласие');
  await page.waitForFunction(() => document.activeElement.textContent === 'Согласие');
}));

test('a batch tells of the runs that failed, also over good records, and waits for models', () => withPage({
  history_page: { ...HISTORY, items: ['1', '2', '3'].map((name) => ({ ...RECORD, key: `/m/${name}`, file: `/m/${name}`, title: name, batch: 7 })) },
}, async (page) => {
  await page.evaluate(() => {
    app.goHistory();
    for (const key of ['/m/1', '/m/3']) {
      fake.emit('job:start', { key });
      fake.emit('job:error', { key, message: 'сжатие не удалось' });
    }
  });
  await page.getByText('1 готово, 2 с ошибкой').waitFor();
  await page.getByRole('button', { name: '3 файла' }).click();
  assert.deepEqual(await page.locator('.inset .st').allTextContents().then((all) => all.map((text) => text === 'Ошибка')), [true, false, true]);
  await page.evaluate(() => {
    fake.emit('job:start', { key: '/m/1' });
    fake.emit('job:error', { key: '/m/1', message: 'модель не скачалась', code: 'components' });
  });
  await page.getByText('Обработано 1 из 3').waitFor();
}));

test('files added together stay unfolded while one is taken out', () => withPage({ cancel_job: 'queued' }, async (page) => {
  await page.evaluate(async () => {
    app.setState({ screen: 'history' });
    for (const name of ['1', '2', '3', '4']) await fake.emit('job:queued', { key: `/m/${name}`, name, batch: 7 });
  });
  await page.getByRole('button', { name: '4 файла' }).click();
  await page.locator('.inset').getByRole('button', { name: 'Отменить' }).nth(1).click();
  await page.getByRole('button', { name: '3 файла', expanded: true }).waitFor();
  await page.evaluate(async () => {
    fake.replies.cancel_job = '';
    await app.cancelHistoryJob('/m/2')(new Event('click'));  // the second of two clicks
  });
  assert.equal(await page.getByText('Задача уже завершилась').count(), 0);
  await page.evaluate(async () => {
    for (const [name, batch] of [['5'], ['6', 7], ['7', 7], ['8', 7]]) await fake.emit('job:queued', { key: `/m/${name}`, name, batch });
  });
  await page.getByRole('button', { name: '3 файла', expanded: false }).waitFor();
  assert.equal(await page.getByRole('button', { name: '3 файла', expanded: true }).count(), 1);
}));

const DAY = 86400;
const ON_DAYS = [['воскресенье', 0], ['понедельник', 0], ['раз', 1, 'x'], ['два', 1, 'x'], ['три', 1, 'x'], ['среда', 2], ['четверг', 3]].map(([name, day, batch]) => (
  { ...RECORD, key: `/m/${name}`, file: `/m/${name}`, batch_id: batch, created_at: CREATED - day * DAY, updated_at: CREATED - day * DAY }));

test('who deletes or loads records by keys stays near, though the day, the group or the button goes', () => withPage({
  history_page: { items: ON_DAYS, total: 9, nextCursor: { createdAt: 5, file: 'f' } },
}, async (page) => {
  const button = (name) => page.getByRole('button', { name, exact: true });
  const isOn = (name) => page.waitForFunction((wanted) => document.activeElement.matches('.hrow .nm')
    && document.activeElement.textContent === wanted, name);
  const remove = async (name, next) => {
    await button(`Удалить: ${name}`).press('Enter');
    await button('Удалить').press('Enter');
    await isOn(next);
  };
  await remove('воскресенье', 'понедельник');  // on the home screen, where another one joins at the end
  await page.evaluate(() => app.goHistory());
  await button('3 файла').press('Enter');
  for (const step of [['понедельник', '3 файла'], ['два', 'три'], ['среда', 'четверг'], ['четверг', 'три']]) await remove(...step);
  await page.evaluate(() => { fake.replies.history_page = { hangs: true }; });
  await button('Загрузить ещё').press('Enter');
  await isOn('три');
}));

test('a list that was loaded to its end stays whole when it is read again', () => withPage({}, async (page) => {
  const [newer, older] = [{ ...RECORD, title: 'Новая' }, { ...RECORD, key: '/m/old', file: '/m/old', title: 'Старая', created_at: 100, updated_at: 100 }];
  await page.evaluate(async ([first, rest]) => {
    Object.defineProperty(fake.replies, 'history_page', { get: () => (fake.named('history_page').at(-1).before ? rest : first) });
    app.setState({ historyNext: first.nextCursor });
    await app.stateApplied();
    await app.backend.loadHistoryPage();
    await app.backend.restoreHistory();  // a voice was renamed
    app.goHistory();
  }, [{ items: [newer], total: 2, nextCursor: { createdAt: 500, file: 'f' } }, { items: [older], total: 2, nextCursor: null }]);
  await page.locator('.list').getByText('Старая').waitFor();
  assert.equal(await page.getByRole('button', { name: 'Загрузить ещё' }).count(), 0);
}));

test('a search tells how much it has found, and loads more of that', () => withPage({ history_page: { ...HISTORY, total: 9 } }, async (page) => {
  const found = (name) => ({ ...RECORD, key: `/m/${name}.wav`, file: `/m/${name}.wav` });
  await page.evaluate((first) => {
    fake.replies.history_search = { items: [first], matches: 2, nextCursor: { createdAt: 5, file: 'f' } };
    app.setState({ screen: 'history' });
  }, found('планёрка 1'));
  await page.getByRole('textbox', { name: 'Поиск по истории' }).fill('планёрка');
  await page.getByText('Показано 1 из 2 найденных записей').waitFor();
  await page.locator('.count').getByText('2 записи').waitFor();
  await page.evaluate((second) => { fake.replies.history_search = { items: [second], matches: 2, nextCursor: null }; },
    { ...found('планёрка 2'), text_pending: true });
  await page.getByRole('button', { name: 'Загрузить ещё' }).click();
  await page.locator('.hrow', { hasText: 'планёрка 2' }).getByText('Расшифрована не вся').waitFor();
  await page.getByRole('button', { name: 'Загрузить ещё' }).waitFor({ state: 'detached' });
  assert.deepEqual((await page.evaluate(() => fake.named('history_search'))).map(({ before }) => before), [null, { createdAt: 5, file: 'f' }]);
  await page.evaluate(() => fake.emit('history:removed', { key: '/m/планёрка 1.wav' }));
  await page.locator('.count').getByText('1 запись').waitFor();
  // The first of two searches is answered last.
  await page.evaluate(async () => {
    const answers = [];
    Object.defineProperty(fake.replies, 'history_search', { get: () => new Promise((answer) => { answers.push(answer); }) });
    const searches = ['ю', 'юг'].map((words) => app.backend.searchHistory(words));
    app.setState({ historySearch: 'юг' });
    for (const answer of answers.reverse()) {
      answer({ items: [], matches: 0, nextCursor: null });
      await new Promise(requestAnimationFrame);
    }
    await Promise.all(searches);
  });
  await page.getByText('Ничего не нашл').waitFor();
}));

test('records of a kind are shown however far down they stand', () => withPage({
  history_page: { items: [RECORD], total: 900, nextCursor: { createdAt: CREATED, file: 'f' }, kinds: ['file', 'call'] },
}, async (page) => {
  const reply = (name, nextCursor) => page.evaluate((found) => { fake.replies.history_search = found; }, {
    items: [{ ...RECORD, kind: 'call', title: name, key: `/m/${name}.wav`, file: `/m/${name}.wav`, created_at: CREATED - 9e6, updated_at: 0 }], matches: 2, nextCursor,
  });
  await reply('планёрка', { createdAt: 5, file: 'f' });
  await page.evaluate(() => app.setState({ screen: 'history' }));
  await page.getByRole('button', { name: 'Созвоны' }).click();
  await page.getByText('планёрка').first().waitFor();
  await page.locator('.count').getByText('2 записи').waitFor();
  await reply('смета', null);
  await page.getByRole('button', { name: 'Загрузить ещё' }).click();
  await page.getByText('смета').first().waitFor();
  assert.deepEqual(await page.evaluate(() => fake.named('history_search')), [
    { query: '', before: null, kind: 'call' }, { query: '', before: { createdAt: 5, file: 'f' }, kind: 'call' }]);
}));

test('what a search found far down stands in the list only once the list has got there', () => withPage({
  history_page: { items: [RECORD], total: 3, nextCursor: { createdAt: CREATED, file: 'f' } },
}, async (page) => {
  const old = (name, at) => ({ ...RECORD, key: `/m/${name}.wav`, file: `/m/${name}.wav`, created_at: at, updated_at: at });
  const [found, neighbour] = [old('планёрка', CREATED - 9e6), old('смета', CREATED - 8e6)];
  await page.evaluate((record) => {
    fake.replies.history_search = { items: [record], matches: 1, nextCursor: null };
    app.setState({ screen: 'history' });
  }, found);
  const names = () => page.locator('.list .nm').allTextContents();
  await page.getByRole('textbox', { name: 'Поиск по истории' }).fill('планёрка');
  await page.getByText('планёрка.wav').first().waitFor();
  await page.getByRole('textbox', { name: 'Поиск по истории' }).fill('');
  await page.getByText('Загружено 1 запись из 3').waitFor();
  assert.deepEqual(await names(), ['a.mp4']);
  await page.evaluate((items) => { fake.replies.history_page = { items, total: 3, nextCursor: null }; }, [neighbour, found]);
  await page.getByRole('button', { name: 'Загрузить ещё' }).click();
  await page.getByText('смета.wav').first().waitFor();
  assert.deepEqual(await names(), ['a.mp4', 'смета.wav', 'планёрка.wav']);
}));
