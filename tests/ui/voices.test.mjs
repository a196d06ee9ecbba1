// Voices get names, and as many as the user says speak in a record.
import assert from 'node:assert/strict';
import test from 'node:test';
import { CREATED, HISTORY, RECORD, saved, withPage } from './records-page.mjs';

test('half a name for a voice waits in its field when a record takes the screen', () => withPage({
  list_speakers: [{ name: 'Анна' }, { name: 'Борис' }], rename_saved_speaker: 0,
}, async (page) => {
  const names = () => page.evaluate(() => fake.named('rename_saved_speaker').map(({ newName }) => newName));
  await page.getByRole('button', { name: 'Спикеры' }).click();
  // A screen reader presses buttons without leaving the field first.
  for (const name of ['Анна', 'Борис', 'Анна']) await page.getByRole('button', { name: `Переименовать: ${name}` }).evaluate((button) => button.click());
  await page.getByRole('textbox', { name: 'Имя' }).fill('Ан');
  await page.evaluate(() => { fake.emit('job:start', { key: '/m/first.wav' }); return app.stateApplied(); });
  assert.equal(await page.evaluate(() => app.state.screen), 'people', 'no record opens under the hands of who writes');
  await page.evaluate(() => {  // later another window comes to the front, and this one again
    app._typed = {};
    document.hasFocus = () => false;
    document.activeElement.blur();
    delete document.hasFocus;
    document.querySelector('.person input').focus();
    window.dispatchEvent(new Event('focus'));
    fake.emit('job:start', { key: '/m/next.wav' });
  });
  await page.getByRole('heading', { name: 'next.wav' }).waitFor();
  await page.evaluate(() => app.stateApplied());
  await page.getByRole('button', { name: 'Спикеры' }).click();
  await page.evaluate(() => {  // they waited for a model
    for (const key of ['/m/first.wav', '/m/next.wav']) fake.emit('job:error', { key, message: 'нет модели', code: 'components' });
    fake.emit('job:start', { key: '/m/next.wav' });
    return app.stateApplied();
  });
  assert.equal(await page.evaluate(() => app.state.screen), 'people', 'the next click is meant for what he has turned to');
  assert.deepEqual(await names(), []);
  await page.getByRole('button', { name: 'Сохранить' }).click();
  await page.waitForFunction(() => fake.named('rename_saved_speaker').length);
  assert.deepEqual(await names(), ['Ан']);
}));

test('a number of voices chosen during a run goes to the program, which has a text that was there told apart anew', () => withPage({}, async (page) => {
  const KEY = '/m/a.mp4';
  const heard = { key: KEY, names: ['Спикер 1', 'Спикер 2'], utterances: RECORD.utterances, duration_sec: 3725, created_at: CREATED + 1 };
  const emit = (...events) => page.evaluate(async (all) => {
    for (const [event, payload] of all) fake.emit(event, payload);
    await app.stateApplied();
  }, events);
  const choose = (count) => page.evaluate((n) => { app.setNumSpeakers(n); return app.stateApplied(); }, count);
  const begin = () => emit(['job:start', { key: KEY, name: 'a.mp4' }], ['job:mode', { key: KEY, mode: 'both' }]);
  await begin();
  await choose(3);
  assert.deepEqual(await page.evaluate(() => [fake.named('choose_speakers'), fake.named('update_history')]), [[{ file: KEY, count: 3 }], []]);
  await emit(['job:speakers', heard], ['job:saved', { key: KEY, created_at: CREATED + 1 }]);
  assert.equal(await page.evaluate(() => app.activeJob().numSpeakers), 3);
  await choose(4);
  await emit(['job:done', { ...heard, recount: true }]);
  await page.waitForFunction(() => fake.named('rediarize').length === 1);
  assert.equal(await page.evaluate(() => fake.named('rediarize')[0].numSpeakers), 4);

  // What is corrected goes only after a question, which waits for the end of a drag.
  const question = page.getByRole('dialog');
  await emit(['job:done', heard]);
  await begin();
  await emit(['job:speakers', heard], ['job:saved', { key: KEY, created_at: CREATED + 1 }]);
  await page.evaluate(() => { app.updateLineText(app.activeJob().id, 0, 'исправлено', 0); return app.stateApplied(); });
  await page.mouse.down();
  await emit(['job:done', { ...heard, recount: true }]);
  await page.evaluate(async () => { for (let turn = 0; turn < 5; turn += 1) await app.stateApplied(); });
  assert.equal(await question.count(), 0);
  await page.mouse.up();
  await question.getByText('a.mp4').waitFor();
  assert.equal(await page.evaluate(() => fake.named('rediarize').length), 1);
  await question.getByRole('button', { name: 'Пересобрать' }).click();
  await page.waitForFunction(() => fake.named('rediarize').length === 2);

  await emit(['job:done', { ...heard, recount: true, corrected: true }]);  // before this window was opened
  await question.getByRole('button', { name: 'Отмена' }).click();
  assert.equal(await page.evaluate(() => fake.named('rediarize').length), 2);

  // The words of a first run that failed are there, too.
  const first = '/m/new.mp4';
  await emit(['job:start', { key: first }], ['job:speakers', { ...heard, key: first }], ['job:error', { key: first, message: 'диск полон' }]);
  await page.evaluate(() => app.openHistoryJob(app.findJob('/m/new.mp4').id)());
  await choose(2);
  assert.deepEqual(await page.evaluate(() => fake.named('choose_speakers').at(-1)), { file: first, count: 2 });
  await page.evaluate(() => app.openHistoryJob(app.findJob('/m/a.mp4').id)());

  // The speakers told apart anew are shown.
  await emit(['job:start', { key: KEY, name: 'a.mp4' }]);
  await emit(['job:done', { key: KEY, file: KEY, names: ['Кто-то'], speakers: 1, utterances: [{ start: 0, end: 5, text: 'заново', speaker: 0 }] }]);
  assert.deepEqual(await page.evaluate(() => app.activeJob().speakers.map(({ name }) => name)), ['Кто-то']);
}));

test('a voice has its new name at once, and the page says that its records follow', () => withPage(
  { list_speakers: [{ name: 'Анна' }] },
  async (page) => {
    await page.evaluate(() => {
      fake.replies.rename_saved_speaker = new Promise((done) => { window.finish = done; });
      app.setState({ screen: 'people' });
      app.backend.renameSavedSpeaker('Анна', 'Аня');
    });
    await page.getByRole('button', { name: 'Аня', exact: true }).waitFor();
    await page.getByText('Заменяю имя на «Аня» во всех записях').waitFor();
    await page.evaluate(() => {
      fake.replies.list_speakers = [{ name: 'АНЯ' }];
      window.finish(5000);
    });
    await page.getByText('имя заменено в 5000 записях').waitFor();
    await page.getByRole('button', { name: 'Записи: АНЯ', exact: true }).waitFor();  // his, however they spell him
    await page.getByText('Эти голоса приложение узнаёт').waitFor();
    await page.evaluate(() => app.setState({ savedOn: false }));
    await page.getByText('Узнавание знакомых голосов выключено').waitFor();
  },
));

test('a known voice gets a new name; two people become one only when the user says so', () => withPage(
  {
    history_page: { ...HISTORY, items: [{ ...RECORD, names: [...RECORD.names, 'Олег'] }] }, rename_saved_speaker: null,
    list_speakers: [{ name: 'Анна', records: 7, last: CREATED + 9 * 86400 }, { name: 'Олег' }],
  },
  async (page) => {
    await page.evaluate(() => app.setState({ screen: 'people', historyKind: 'dictation' }));
    // A voice knows of more and later records than the list holds, and leads to them.
    await page.getByRole('button', { name: 'Записи: Анна' }).click();
    await page.getByRole('button', { name: 'Анна', exact: true, expanded: true }).waitFor();  // opens them, too, and tells so
    assert.match((await page.locator('.prow:visible .num').allTextContents()).join(), /7,[34] янв/);
    await page.getByRole('button', { name: 'Остальные — в Истории' }).click();
    await page.waitForFunction(() => app.state.historyKind === 'all' && fake.named('history_search').at(-1)?.query === 'анна');
    await page.evaluate(() => app.setState({ screen: 'people' }));
    const rename = async (name) => {
      await page.getByRole('button', { name: 'Переименовать' }).first().click();
      await page.waitForFunction(() => document.activeElement.getAttribute('aria-label') === 'Имя');
      await page.keyboard.type(name.slice(0, 2));
      await page.getByRole('textbox', { name: 'Имя' }).click();  // a look at what stands there leaves it alone
      await page.keyboard.press('End');
      await page.keyboard.type(name.slice(2));
      await page.keyboard.press('Enter');
    };
    const answer = (label) => page.getByRole('dialog').getByRole('button', { name: label }).click();
    const asked = () => page.evaluate(() => fake.named('rename_saved_speaker').map((call) => `${call.newName} ${call.samePerson}`));
    await rename('Олег');
    await answer('Разные люди');
    assert.deepEqual(await page.evaluate(() => app.state.jobs[0].speakers.map(({ name }) => name)), ['Анна', 'Спикер 2', 'Олег']);
    await rename('Олег');
    await page.evaluate(() => { fake.replies.rename_saved_speaker = 1; });
    await answer('Один человек');
    await page.getByText('Голос переименован, имя заменено в 1 записи').waitFor();
    assert.deepEqual(await asked(), ['Олег false', 'Олег false', 'Олег true']);
    assert.deepEqual(await page.evaluate(() => app.state.jobs[0].speakers.map(({ name }) => name)), ['Олег', 'Спикер 2']);

    await page.mouse.down();  // what asks by itself waits for the end of a drag
    await page.evaluate(() => {
      fake.replies.rename_saved_speaker = null;
      return app.backend.renameSavedSpeaker('Олег', 'Марк').then(() => app.stateApplied());
    });
    assert.equal(await page.getByRole('dialog').count(), 0);
    await page.mouse.up();
    await answer('Разные люди');
  },
));
