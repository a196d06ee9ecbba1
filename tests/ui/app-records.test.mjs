// Records in the page with a scripted back end: edits reach the disk, survive a crash and hold the window open.
import assert from 'node:assert/strict';
import test from 'node:test';
import { until } from '../e2e/korvel.mjs';
import { stopClock } from './app-page.mjs';
import { CREATED, HISTORY, RECORD, saved, withPage } from './records-page.mjs';

/** The same record as it is known by its own name, which isn't its file's. */
const NAMED = { history_page: { ...HISTORY, items: [{ ...RECORD, record_id: 'a.json' }] } };

const openRecord = (page) => page.evaluate(() => app.openHistoryJob(app.state.jobs[0].id)());
const writes = (page) => page.evaluate(() => fake.named('update_history'));

test('typing is written once after a pause, and no key waits for the page', () => withPage({}, async (page) => {
  await openRecord(page);
  // No timer runs between the keys, so the pause can't end among them.
  const [draws, drafts] = await page.evaluate(async () => {
    await app.stateApplied();
    const id = app.state.jobs[0].id;
    let count = 0;
    const draw = app.render;
    app.render = function counted(...args) { count += 1; return draw.apply(this, args); };
    for (const text of ['р', 'ра', 'раз!']) {
      app.updateLineText(id, 0, text, 350);
      await app.stateApplied();
    }
    return [count, localStorage.length];
  });
  assert.deepEqual([draws, drafts], [0, 1]);
  await saved(page);
  const [only, ...more] = await writes(page);
  assert.equal(more.length, 0);
  assert.deepEqual([only.key, only.createdAt, only.utterances[0].text], ['/m/a.mp4', CREATED, 'раз!']);
  assert.equal(await page.evaluate(() => Object.keys(localStorage).length), 0);
}));

test('a draft of a crashed page comes back; one of a deleted record goes', () => withPage(NAMED, async (page) => {
  // It was typed before the record was written.
  await page.evaluate(() => localStorage.setItem('draft:/m/a.mp4', JSON.stringify({
    texts: { 1: 'два, но лучше' }, count: 3, ts: Date.now(),
  })));
  // Its file is being heard anew by now, with as many lines so far.
  await page.evaluate(() => {
    const words = [0, 60, 120].map((start) => ({ start, end: start + 1, text: 'новое' }));
    fake.emit('job:start', { key: '/m/a.mp4' });
    fake.emit('job:words', { key: '/m/a.mp4', words });
    return app.stateApplied();
  });
  await page.evaluate(() => app.restoreDrafts());
  await page.getByText('Восстановлены несохранённые правки: 1 запись').waitFor();
  await saved(page);
  assert.deepEqual((await writes(page))[0].utterances.map(({ text }) => text), ['раз', 'два, но лучше', 'три']);
  await page.evaluate(() => { fake.emit('job:cancelled', { key: '/m/a.mp4' }); return app.stateApplied(); });

  // The computer's clock was set back since the record was written.
  await page.evaluate(() => {
    const row = { ...app.state.jobs[0], updatedAt: Date.now() + 3_600_000 };
    app.noteDraft(row, 1, 'два и ещё слово');
    app.setState({ jobs: [row] }, () => app.restoreDrafts());
  });
  await page.waitForFunction(() => localStorage.length === 0);
  assert.equal((await writes(page)).at(-1).utterances[1].text, 'два и ещё слово');

  await page.evaluate(() => {
    fake.replies.update_history = { fails: 'диск полон' };
    app.updateLineText(app.state.jobs[0].id, 1, 'не запишется');
  });
  await page.waitForFunction(() => app.state.jobs[0].saveState === 'error');
  assert.equal(await page.evaluate(() => localStorage.length), 1);
  await page.evaluate(() => localStorage.setItem('draft:/m/b.mp4', '{}'));
  await page.evaluate(() => app.deleteHistoryJob(app.state.jobs[0].id)());
  await page.getByRole('dialog').getByRole('button', { name: 'Удалить' }).click();
  await page.waitForFunction(() => app.state.jobs.length === 0);
  assert.deepEqual(await page.evaluate(() => [Object.keys(localStorage), fake.named('forget_drafts')]), [['draft:/m/b.mp4'], []]);
}));

test('the second of two clicks neither answers nor closes what the first one has opened', () => withPage({}, async (page) => {
  const dialog = page.getByRole('dialog');
  const question = 'app.deleteHistoryJob(app.state.jobs[0].id)()';
  for (const [open, under] of [[question, '.modal-shade'], [question, '.modal .danger'], ['app.openAiSetup()', '.shade'],
    ['app.openIconPicker()', '.modal-shade']]) {
    await page.evaluate(open);
    await dialog.waitFor();
    await page.locator(under).dispatchEvent('click', { detail: 2 });
    await page.evaluate(() => app.stateApplied());
    assert.equal(await dialog.isVisible(), true, `${open} ${under}`);
    await dialog.dispatchEvent('click', { detail: 1 });  // who has seen it may click as quickly as he likes
    await page.locator(under).dispatchEvent('click', { detail: 2 });
    await dialog.waitFor({ state: 'detached' });
  }
}));

test('a cancelled new run leaves the saved record', () => withPage({ cancel_job: 'active' }, async (page) => {
  await page.evaluate(() => {
    fake.emit('job:queued', { key: '/m/a.mp4', name: 'a.mp4' });
    fake.emit('job:start', { key: '/m/a.mp4', name: 'a.mp4' });
    fake.emit('job:mode', { key: '/m/a.mp4', mode: 'transcribe' });
    fake.emit('job:words', { key: '/m/a.mp4', pct: 0.1, words: [{ text: 'сырое', start: 0 }] });
  });
  await page.waitForFunction(() => app.state.jobs[0].stage === 'streaming');
  await page.evaluate(() => fake.emit('job:cancelled', { key: '/m/a.mp4' }));
  await page.waitForFunction(() => app.state.jobs[0]?.status === 'done');
  assert.deepEqual(await page.evaluate(() => app.state.jobs[0].transcript.map((line) => line.text)), ['раз', 'два', 'три']);
}));

test('a run that fails stands beside a good record until it is put away', () => withPage({}, async (page) => {
  await openRecord(page);
  await page.evaluate(() => {
    const tell = (event, payload) => fake.emit(`job:${event}`, { key: '/m/a.mp4', ...payload });
    tell('start', { name: 'a.mp4' });
    tell('words', { pct: 0.1, words: [{ text: 'сырое', start: 0 }] });
    tell('error', { message: 'на диске не осталось места' });
  });
  const failure = page.getByRole('alert').getByText('На диске не осталось места');
  await failure.waitFor();
  await page.getByRole('button', { name: 'Слушать', exact: true }).waitFor();
  assert.deepEqual(await page.evaluate(() => [app.historyRowVM(app.activeJob()).statusLabel, app.activeJob().transcript[0].text]), ['Ошибка', 'раз']);
  await page.evaluate(() => app.updateLineText(app.activeJob().id, 0, 'правка'));
  await saved(page);
  await page.getByRole('button', { name: 'Скрыть' }).click();
  await failure.waitFor({ state: 'detached' });
  assert.deepEqual(await page.evaluate(() => [app.historyRowVM(app.activeJob()).statusLabel, app.activeJob().transcript[0].text]), ['Готово', 'правка']);

  // What is to begin by itself isn't called off by a button that only hides.
  await page.evaluate(() => {
    fake.emit('job:start', { key: '/m/a.mp4' });
    fake.emit('job:error', { key: '/m/a.mp4', message: 'нет связи', code: 'components' });
  });
  await page.getByText('Файл ждёт модели').waitFor();
  assert.equal(await page.getByRole('button', { name: 'Скрыть' }).count(), 0);
  await page.getByRole('button', { name: 'Отменить' }).click();
  await page.getByText('Файл ждёт модели').waitFor({ state: 'detached' });
  assert.deepEqual(await page.evaluate(() => fake.named('cancel_job')), [{ file: '/m/a.mp4' }]);

  // The record of another file stands further down than the list has come.
  await page.evaluate((record) => {
    fake.replies.history_search = { items: [record], matches: 1, nextCursor: null };
    fake.emit('job:start', { key: '/m/old.mp4', name: 'old.mp4' });
    fake.emit('job:error', { key: '/m/old.mp4', message: 'на диске не осталось места' });
  }, { ...RECORD, key: '/m/old.mp4', file: '/m/old.mp4' });
  await page.waitForFunction(() => app.findJob('/m/old.mp4').status === 'done');
  assert.deepEqual(await page.evaluate(() => [app.findJob('/m/old.mp4').transcript.length, fake.named('history_search').at(-1).query]), [3, 'old.mp4']);
}));

test('what is corrected while the record waits for a new run outlives its cancel', () => withPage({ cancel_job: 'queued' }, async (page) => {
  await openRecord(page);
  await page.evaluate(() => fake.emit('job:queued', { key: '/m/a.mp4', name: 'a.mp4' }));
  await page.waitForFunction(() => app.state.jobs[0].status === 'queued');
  await page.evaluate(() => app.updateLineText(app.state.jobs[0].id, 0, 'правка'));
  await saved(page);
  await page.getByRole('button', { name: 'Отменить' }).click();
  await page.waitForFunction(() => app.state.jobs[0].status === 'done');
  assert.equal(await page.evaluate(() => app.state.jobs[0].transcript[0].text), 'правка');
}));

test('a new text can be corrected once its record is written', () => withPage({}, async (page) => {
  await openRecord(page);
  const tell = (event, payload) => page.evaluate(async ([name, told]) => {
    fake.emit(name, told);
    await app.stateApplied();
    return [app.activeJob().transcript[0].text, app.vals.jobKind.editable];
  }, [event, { key: RECORD.key, ...payload }]);
  await tell('job:start', { name: 'a.mp4' });
  await tell('job:mode', { mode: 'both' });
  const anew = { ...RECORD, utterances: [{ start: 0, end: 5, text: 'заново', speaker: 0 }] };
  assert.deepEqual(await tell('job:speakers', anew), ['заново', false]);
  assert.deepEqual(await tell('job:saved', { created_at: CREATED }), ['заново', true]);
  await page.evaluate(() => app.updateLineText(app.activeJob().id, 0, 'Заново.', 0));
  await saved(page);
  assert.equal((await writes(page)).at(-1).utterances[0].text, 'Заново.');
}));

test('a record that is deleted does not come back with its next run', () => withPage({ ...NAMED, cancel_job: 'queued' }, async (page) => {
  await page.evaluate(() => fake.emit('job:queued', { key: '/m/a.mp4', name: 'a.mp4' }));
  await page.waitForFunction(() => app.state.jobs[0].status === 'queued');
  await page.evaluate(() => app.deleteHistoryJob(app.state.jobs[0].id)());
  await page.getByRole('dialog').getByRole('button', { name: 'Удалить' }).click();
  await page.waitForFunction(() => app.state.jobs.length === 0);
  assert.deepEqual(await page.evaluate(() => fake.named('cancel_job').map(({ file }) => file)), ['/m/a.mp4']);

  // One that waits for a model would be tried again at the next start.
  await page.evaluate(async (record) => {
    for (const [event, payload] of [['history:added', record], ['job:start', {}], ['job:error', { message: 'нет модели', code: 'components' }]]) {
      fake.emit(event, { key: record.key, ...payload });
      await app.stateApplied();
    }
    await app.deleteRecord(app.state.jobs[0], false);
  }, NAMED.history_page.items[0]);
  assert.deepEqual(await page.evaluate(() => fake.named('cancel_job').map(({ file }) => file)), ['/m/a.mp4', '/m/a.mp4']);
}));

test('lines are rebuilt once the edits are written, unless the record is deleted meanwhile', () => withPage({}, async (page) => {
  await openRecord(page);
  const rebuild = (isDeleted) => page.evaluate(async (deleted) => {
    fake.replies.rediarize = { fails: 'файла нет' };
    fake.replies.update_history = new Promise((done) => { window.written = done; });
    const { id } = app.activeJob();
    app.updateLineText(id, 0, `правка ${deleted}`, 0);
    await app.stateApplied();
    const rebuilt = app.rebuildLines(id);
    await app.stateApplied();
    if (deleted) await app.deleteRecord(app.activeJob(), false);
    const early = fake.named('rediarize').length;
    window.written(null);
    await rebuilt;
    await app.stateApplied();
    return [early, fake.named('rediarize').length, app.state.jobs.length, app.state.toasts.map(({ text }) => text)];
  }, isDeleted);
  assert.deepEqual(await rebuild(false), [0, 1, 1, ['файла нет']]);

  const told = (event) => page.evaluate(async (name) => {  // before the answer
    app.setState({ toasts: [] });
    fake.replies.rediarize = new Promise((done) => { window.answer = done; });
    const rebuilt = app.backend.rediarize(app.activeJob());
    await app.stateApplied();
    if (name) fake.emit(name, { key: '/m/a.mp4', message: 'один голос' });
    window.answer(false);
    await rebuilt;
    await app.stateApplied();
    return app.state.toasts.map(({ text }) => text);
  }, event);
  assert.deepEqual(await told(''), ['Переопределяю спикеров…']);
  assert.deepEqual(await told('job:cancelled'), ['Задача отменена']);
  assert.deepEqual(await told('job:error'), []);  // its own screen says why

  assert.deepEqual((await rebuild(true)).slice(1, 3), [4, 0]);
}));

test('who deletes a record is told what stays', () => withPage({}, async (page) => {
  for (const [row, said] of [
    [{}, / удалится\. Исходник и сжатое видео останутся на месте\.$/],
    [{ savedMd: '/m/a.md' }, / на месте\. Копия расшифровки в вашей папке останется\.$/],
    [{ savedMd: null, link: 'https://example.org/talk' }, / удалится\.$/],  // its sound goes, too
  ]) {
    const text = await page.evaluate(async (patch) => {
      app.updateJob(app.state.jobs[0].id, patch);
      await app.stateApplied();
      app.deleteHistoryJob(app.state.jobs[0].id)();
      await app.stateApplied();
      return app.state.confirm.text;
    }, row);
    assert.match(text, said);
    await page.getByRole('dialog').getByRole('button', { name: 'Отмена' }).click();
  }
}));

test('who switches a service on is told that it gets what is under way, too', () => withPage({}, async (page) => {
  const told = () => page.evaluate(async () => {
    await app.stateApplied();
    return app.state.toasts.map(({ text }) => text);
  });
  await page.evaluate(() => {
    fake.emit('job:start', { key: '/m/a.mp4', name: 'a.mp4' });
    fake.emit('job:mode', { key: '/m/a.mp4', mode: 'compress' });
  });
  await page.evaluate(() => app.toggleWebhook());
  assert.deepEqual(await told(), []);
  await page.evaluate(() => fake.emit('job:start', { key: '/m/b.mp4', name: 'b.mp4' }));
  await page.evaluate(() => app.toggleWebhook());
  assert.deepEqual(await told(), []);
  await page.evaluate(() => app.toggleNotion());
  assert.deepEqual(await told(), ['То, что сейчас записывается или расшифровывается, тоже уйдёт в Notion']);
}));

test('a job is repeated as it was, whatever is switched on now', () => withPage({}, async (page) => {
  await page.evaluate(() => {
    app.setState({ transcribeOn: true, compressOn: false, qualityDef: '1080' });
    fake.emit('job:start', { key: '/m/b.mp4', name: 'b.mp4' });
    fake.emit('job:mode', { key: '/m/b.mp4', mode: 'compress' });
    fake.emit('job:error', { key: '/m/b.mp4', message: 'на диске не осталось места' });
  });
  await page.getByRole('button', { name: 'Повторить' }).click();
  await page.waitForFunction(() => fake.named('regenerate').length);
  await page.evaluate(() => fake.emit('job:done', {
    key: '/m/b.mp4', file: '/m/b.mp4', created_at: 1766700001, compress_only: true, compressed: '/m/b_compressed.mp4', utterances: [], names: [],
  }));
  await page.getByRole('button', { name: 'Сжать заново' }).click();
  await page.waitForFunction(() => fake.named('regenerate').length === 2);
  const anew = { file: '/m/b.mp4', action: 'compress_1080' };
  assert.deepEqual(await page.evaluate(() => fake.named('regenerate')), [anew, anew]);

  await page.evaluate(async () => {
    await app.rebuildLines('/m/b.mp4');
    fake.emit('job:error', { key: '/m/b.mp4', message: 'только один голос' });
  });
  await page.getByRole('button', { name: 'Повторить' }).click();
  await page.waitForFunction(() => fake.named('rediarize').length === 2);
  await page.evaluate(async () => {  // a new text after that
    fake.emit('job:cancelled', { key: '/m/b.mp4' });
    await app.redoActiveJob();
    fake.emit('job:queued', { key: '/m/b.mp4' });
    fake.emit('job:error', { key: '/m/b.mp4', message: 'файл занят' });
  });
  await page.getByRole('button', { name: 'Повторить' }).click();
  await page.waitForFunction(() => fake.named('regenerate').length === 4);

  // A text that is saved isn't made once more for its video.
  await page.evaluate(async () => {
    for (const [event, payload] of [['start'], ['mode', { mode: 'both' }], ['saved', { created_at: 1766700001 }], ['stage', { stage: 'compress' }], ['error', { message: 'на диске не осталось места' }]]) {
      fake.emit(`job:${event}`, { key: '/m/b.mp4', ...payload });
      await app.stateApplied();
    }
  });
  await page.getByRole('button', { name: 'Повторить' }).click();
  await page.waitForFunction(() => fake.named('regenerate').length === 5);
  assert.deepEqual(await page.evaluate(() => fake.named('regenerate').at(-1)), anew);

  // The back end knows what waits for a model.
  await page.evaluate(() => fake.emit('job:error', { key: '/m/b.mp4', message: 'нет интернета', code: 'components' }));
  await page.getByRole('button', { name: 'Повторить' }).click();
  await page.waitForFunction(() => fake.named('enqueue_paths').length);
}));

test('files of one name from different folders can be told apart', async () => {
  const files = ['/u/Петров/REC001.wav', '/u/Сидоров/REC001.wav', '/u/a/Диск/x.wav', '/u/b/Диск/x.wav'];
  const loaded = ['/d/links/1a/y.mp3', '/d/links/2b/y.mp3'];  // to folders that the user doesn't know
  const named = ['/u/b/y.wav', '/u/b/z.wav', 'https://site.ru/y', ...loaded];
  const items = [...files, ...named].map((file, i) => (
    { ...RECORD, key: file, file, created_at: 500 - i, title: named.includes(file) ? 'Беседа' : '', link: loaded.includes(file) ? 'https://site.ru/y' : '' }));
  await withPage({ history_page: { items, total: items.length, nextCursor: null } }, async (page) => {
    await page.evaluate(() => app.setState({ screen: 'history' }));
    await page.getByRole('button', { name: '9 файлов' }).click();
    const about = await page.locator('.inset .sub').allTextContents();
    assert.deepEqual(about.map((text) => text.split(' · ')[0]),
      ['Петров', 'Сидоров', 'a/Диск', 'b/Диск', ...named.map(() => 'Перевод в текст')]);
    await page.evaluate(() => app.deleteHistoryJob(app.state.jobs[1].id)());
    assert.match(await page.getByRole('dialog').textContent(), /«REC001.wav»\sиз\sпапки\s«Сидоров»:\sправки/);
    await page.getByRole('dialog').getByRole('button', { name: 'Удалить', exact: true }).click();
    await page.locator('.inset .sub', { hasText: 'Петров' }).waitFor({ state: 'detached' });  // there is no other file of this name
  });
});

test('removing a failed job touches no record on disk', () => withPage(
  { history_page: { items: [], total: 0, nextCursor: null } },
  async (page) => {
    await page.evaluate(() => {
      fake.emit('job:start', { key: '/m/old.mp4', name: 'old.mp4' });
      fake.emit('job:error', { key: '/m/old.mp4', message: 'файл не читается' });
    });
    await page.waitForFunction(() => app.state.jobs[0]?.status === 'error');
    await page.evaluate(() => app.deleteHistoryJob('/m/old.mp4')());
    await page.waitForFunction(() => app.state.jobs.length === 0 && app.state.screen === 'history');
    assert.deepEqual(await page.evaluate(() => fake.named('delete_history')), []);
  },
));

test('a failure names its file, unless the screen of that file says why', () => withPage({}, async (page) => {
  const toasts = () => page.evaluate(() => app.state.toasts.map(({ text }) => text));
  await page.evaluate(() => {
    fake.emit('job:queued', { key: '/m/b.mp4', name: 'b.mp4' });
    fake.emit('job:start', { key: '/m/c.mp4', name: 'c.mp4' });
    fake.emit('job:error', { key: '/m/c.mp4', message: 'в файле нет звука' });
  });
  await page.getByText('В файле нет звука').waitFor();
  assert.deepEqual(await toasts(), []);
  await page.evaluate(() => fake.emit('job:error', { key: '/m/b.mp4', message: 'в файле нет звука' }));
  await page.waitForFunction(() => app.state.toasts.length);
  assert.deepEqual(await toasts(), ['«b.mp4»: в файле нет звука']);
}));

test('the sound of a call can go with its record', () => withPage(
  { history_page: { ...HISTORY, items: [{ ...RECORD, kind: 'call' }], total: 9 }, history_total: 8 },
  async (page) => {
    await page.evaluate(() => app.deleteHistoryJob(app.state.jobs[0].id)());
    await page.getByLabel('Удалить и звук').click();
    await page.getByText('Удалить', { exact: true }).click();
    await page.getByText('Запись удалена, звук — в Корзине').waitFor();
    assert.equal(await page.evaluate(() => fake.named('delete_history')[0].withVideo), true);
    await page.waitForFunction(() => app.state.historyTotal === 8);
  },
));

test('who deletes a video that is being exported is told, and the export ends', () => withPage(
  { history_page: { ...HISTORY, items: [{ ...RECORD, kind: 'call', video: '/m/a.mp4' }] } },
  async (page) => {
    await page.evaluate(({ key }) => {
      fake.emit('video:export', { key, id: 7, state: 'running', pct: 0.1 });
      app.deleteHistoryJob(app.state.jobs[0].id)();
    }, RECORD);
    await page.getByText('Выгрузка ролика прервётся.').waitFor();
    await page.getByLabel('Удалить и ролик').click();
    await page.getByText('Удалить', { exact: true }).click();
    await page.waitForFunction(() => fake.named('video_export_cancel')[0]?.id === 7);
  },
));

test('where there is no trash, the sound can go for good', () => withPage(
  { history_page: { ...HISTORY, items: [{ ...RECORD, kind: 'call' }], unreadable: 2 } },
  async (page) => {
    await page.evaluate(() => app.backend.restoreHistory());
    await page.getByText('В истории не читаются файлы (2)').waitFor();
    await page.evaluate(() => { fake.replies.delete_history = null; });
    await page.evaluate(() => app.deleteHistoryJob(app.state.jobs[0].id)());
    await page.getByLabel('Удалить и звук').click();
    await page.getByText('Удалить', { exact: true }).click();
    await page.evaluate(() => { fake.replies.delete_history = true; });
    await page.getByRole('button', { name: 'Удалить насовсем' }).click();
    await page.getByText('Запись удалена из истории').waitFor();
    assert.deepEqual(await page.evaluate(() => fake.named('delete_history').map(({ forGood }) => forGood)), [false, true]);
  },
));

test('choosing what is chosen already is no correction', () => withPage({}, async (page) => {
  await page.evaluate(async () => {
    const [{ id, transcript, numSpeakers }] = app.state.jobs;
    app.openHistoryJob(id)();
    await app.stateApplied();
    app.reassignLineSpeaker(id, 0, transcript[0].speakerIdx ?? -1);
    app.setNumSpeakers(numSpeakers || 0);
    await app.flushHistoryEdits(id);
  });
  assert.equal((await writes(page)).length, 0);
}));

test('closing saves first; a hanging write asks instead of losing edits', () => withPage({}, async (page) => {
  await stopClock(page);
  await page.evaluate(() => {
    app.updateLineText(app.state.jobs[0].id, 0, 'перед самым выходом', 350);
    app.onWebhookUrlChange({ target: { value: ' http://n8n.local/hook ' } });
    fake.emit('ui:close-requested', { requestId: 5, ask: null });
  });
  await page.waitForFunction(() => fake.named('ui_close_ready').length === 1);
  assert.equal((await writes(page))[0].utterances[0].text, 'перед самым выходом');
  assert.deepEqual(await page.evaluate(() => fake.named('set_config_value').at(-1)),
    { key: 'integrations.webhook.url', value: 'http://n8n.local/hook' });

  // The window stayed, say because an update could not be installed.
  await page.evaluate(() => {
    app._closingRequest = null;
    app.setState({ closing: false });
    fake.replies.update_history = { hangs: true };
    app.updateLineText(app.state.jobs[0].id, 0, 'ещё правка');
    fake.emit('ui:close-requested', { requestId: 6, ask: null });
  });
  await page.clock.runFor(29000);
  assert.ok(await page.evaluate(() => fake.named('ui_close_busy').length >= 19));
  assert.equal(await page.getByText('Правки не сохранились').count(), 0);
  await page.clock.runFor(1500);
  await page.getByText('Правки не сохранились').waitFor();
  await page.getByRole('button', { name: 'Отмена' }).click();
  await page.waitForFunction(() => fake.named('ui_close_cancel').length === 1);
  assert.equal(await page.evaluate(() => app.state.closing), false);
}));

/** The window has the keyboard, or another one. */
const giveFocus = (page, isHere) => page.evaluate((hasFocus) => {
  document.hasFocus = () => hasFocus;
  window.dispatchEvent(new Event(hasFocus ? 'focus' : 'blur'));
}, isHere);

const minimise = (page) => page.evaluate(() => {
  Object.defineProperty(document, 'hidden', { value: true, configurable: true });
  document.dispatchEvent(new Event('visibilitychange'));
});

test('a warning waits for who works in another window, until he is back or points at it', () => withPage({}, async (page) => {
  await stopClock(page);
  const toasts = () => page.evaluate(() => app.state.toasts.length);
  for (const comeBack of [() => giveFocus(page, true), () => page.mouse.move(300, 300)]) {
    await giveFocus(page, false);
    await page.evaluate(() => {
      fake.emit('job:log', { message: 'Notion не удалось: Notion не принял ключ', warning: true });
      fake.emit('job:log', { message: 'Markdown: Совещание.md' });
    });
    assert.equal(await toasts(), 2);
    await page.clock.runFor(600_000);
    assert.equal(await toasts(), 1);
    await comeBack();
    assert.equal(await toasts(), 1);
    await page.clock.runFor(60_000);
    assert.equal(await toasts(), 0);
  }
  await minimise(page);
  await page.evaluate(() => app.addToast('Голос удалён'));
  await page.clock.runFor(600_000);
  assert.equal(await toasts(), 1);
}));

test('the microphone is let go a minute after its user, and at once by a minimised window', () => withPage({}, async (page) => {
  await stopClock(page);
  const isOpen = () => page.evaluate(async () => {
    await app.stateApplied();
    return fake.calls.map(({ name }) => name).findLast((name) => name.startsWith('mic_monitor_')) === 'mic_monitor_start';
  });
  await page.evaluate(() => app.goSettingsPage('audio'));
  assert.equal(await isOpen(), true);
  await giveFocus(page, false);
  await page.clock.runFor(50_000);
  assert.equal(await isOpen(), true);  // he turns it up in the mixer beside it
  await page.clock.runFor(20_000);
  assert.equal(await isOpen(), false);
  await page.evaluate(() => fake.emit('mic:level', { level: 0.5 }));
  assert.equal(await page.evaluate(() => app.state.onbMicLevel), 0);
  await page.mouse.move(300, 300);
  assert.equal(await isOpen(), true);
  await minimise(page);
  await giveFocus(page, false);
  assert.equal(await isOpen(), false);
  await page.evaluate(() => delete document.hidden);
  await giveFocus(page, true);
  assert.equal(await isOpen(), true);
}));

test('a window that stays open over night calls yesterday\'s records so', () => withPage({}, async (page) => {
  await stopClock(page);
  await page.evaluate((record) => fake.emit('history:added', { ...record, created_at: Date.now() / 1000, updated_at: Date.now() / 1000 }), RECORD);
  await page.evaluate(() => app.goHistory());
  await page.locator('.day', { hasText: 'Сегодня' }).waitFor();
  await page.clock.setSystemTime(Date.now() + 25 * 3_600_000);
  await page.clock.runFor(60_000);
  await page.locator('.day', { hasText: 'Вчера' }).waitFor();
}));

test('the close waits for a settings field that was left a moment ago', () => withPage({}, async (page) => {
  await page.evaluate(() => {
    fake.replies.set_config_value = new Promise((done) => { window.written = done; });
    app.onObsidianPathChange({ type: 'input', target: { value: '/notes' } });
    app.onFieldLeft();
    fake.emit('ui:close-requested', { requestId: 8, ask: null });
  });
  await page.waitForFunction(() => fake.named('ui_close_busy').length);
  assert.deepEqual(await page.evaluate(() => fake.named('ui_close_ready')), []);
  await page.evaluate(() => window.written(null));
  await page.waitForFunction(() => fake.named('ui_close_ready').length === 1);
}));

test('quitting during an export asks, and "go on" cancels the quit', () => withPage({}, async (page) => {
  await page.evaluate(() => fake.emit('ui:close-requested', { requestId: 9, ask: 'export' }));
  await page.getByText('Прервать выгрузку?').waitFor();
  await page.getByRole('button', { name: 'Продолжить' }).click();
  await page.waitForFunction(() => fake.named('ui_close_cancel').length === 1);
  await page.evaluate(() => fake.emit('ui:close-requested', { requestId: 10, ask: 'export' }));
  await page.getByRole('button', { name: 'Прервать' }).click();
  await page.waitForFunction(() => fake.named('ui_close_ready')[0]?.requestId === 10);
}));

test('the question about a quit during exports knows when the last of them has ended', () => withPage({}, async (page) => {
  const question = page.getByRole('dialog');
  const tell = (key, state) => page.evaluate((event) => fake.emit('video:export', event), { key, id: key, state });
  await page.evaluate(() => app.deleteHistoryJob(app.state.jobs[0].id)());
  await question.waitFor();
  await tell('c', 'done');
  await page.evaluate(() => app.stateApplied());
  assert.match(await question.textContent(), /Удалить запись/);
  await page.keyboard.press('Escape');
  await tell('a', 'running');
  await tell('b', 'queued');
  await page.evaluate(() => fake.emit('ui:close-requested', { requestId: 9, ask: 'export' }));
  await tell('a', 'done');
  await question.getByText('Прервать выгрузку?').waitFor();
  await tell('b', 'done');
  await question.getByText('Выгрузка уже закончилась.').waitFor();
  await question.getByRole('button', { name: 'Закрыть' }).click();
  await page.waitForFunction(() => fake.named('ui_close_ready')[0]?.requestId === 9);
}));

test('questions wait for each other, and what is typed in an open one stays', () => withPage({ rename_history: 'Планёрка' }, async (page) => {
  const question = page.getByRole('dialog');
  const held = (...names) => page.evaluate(async (all) => {
    for (const name of all) fake.emit('job:held', { key: `/m/${name}`, name, refusal: '' });
    await new Promise((done) => { setTimeout(done, 600); });
  }, names);
  await page.evaluate(() => app.renameHistoryJob(app.state.jobs[0].id));
  await question.getByRole('textbox').fill('Планёр');
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));  // another window was in front
  await page.keyboard.type('ка');
  await held('b.wav', 'c.wav');
  assert.equal(await question.getByRole('textbox').inputValue(), 'Планёрка');

  // The user closes the window past it, and changes his mind.
  await page.evaluate(() => fake.emit('ui:close-requested', { requestId: 3, ask: 'export' }));
  await question.getByRole('button', { name: 'Продолжить' }).click();
  await question.getByRole('textbox').waitFor();
  await question.getByRole('button', { name: 'Переименовать' }).click();
  await question.getByText('Записи «b.wav», «c.wav»').waitFor();
  assert.deepEqual(await page.evaluate(() => fake.named('rename_history').map(({ title }) => title)), ['Планёрка']);

  await held('d.wav');
  await question.getByRole('button', { name: 'Расшифровать заново' }).click();
  await question.getByText('Запись «d.wav»').waitFor();
  await question.getByRole('button', { name: 'Оставить правки' }).click();
  await question.waitFor({ state: 'detached' });
  assert.deepEqual(await page.evaluate(() => [fake.named('regenerate'), fake.named('cancel_job')].map((calls) => calls.map(({ file }) => file))),
    [['/m/b.wav', '/m/c.wav'], ['/m/d.wav']]);

  const link = page.getByRole('textbox', { name: 'Ссылка' });
  await link.pressSequentially('https://');
  await held('1.wav', '2.wav', '3.wav', '4.wav', '5.wav', '6.wav', '7.wav');
  assert.equal(await question.count(), 0, 'the next key would be the answer');
  await link.blur();
  await question.getByText('«4.wav», «5.wav» и ещё 2 вы уже правили').waitFor();
}));

test('a time code past an hour moves the player to its second', () => withPage({}, async (page) => {
  await openRecord(page);
  await page.evaluate(() => app.seekToSeconds(600));
  const [time, flashed] = await page.evaluate(() => [app.player.time, app.state.flashLineIdx]);
  assert.equal(time, 600);
  assert.equal(flashed, 1);
  assert.equal(await page.evaluate(() => app.activeLineIdx(app.activeJob())), 1);
}));

test('a record plays from the chosen word; the next one opens silent', () => withPage(
  { history_page: { items: ['/m/a.wav', '/m/b.wav'].map((key) => ({ ...RECORD, key, file: key, duration_sec: 60 })), total: 2 } },
  async (page) => {
    await openRecord(page);
    await page.evaluate(() => app.seekToSeconds(20));
    await page.waitForFunction(() => app.player.element.currentTime === 20);
    await page.evaluate(() => {
      app.player.element.muted = true;
      app.toggleJobPlay();
    });
    await page.waitForFunction(() => app.player.playing && app.player.time > 20);
    await page.evaluate(() => app.openHistoryJob(app.state.jobs[1].id)());
    await page.waitForFunction(() => !app.player.state.src);
    assert.deepEqual(await page.evaluate(() => [app.player.time, app.player.playing, app.player.element.paused]), [0, false, true]);
  },
));

test('folders are written when the field is left; a refused one is marked', () => withPage({}, async (page) => {
  const written = () => page.evaluate(() => fake.named('set_watch_folder').map((args) => args.folder));
  await page.evaluate(() => {
    fake.replies.set_watch_enabled = { fails: 'папка для слежки не выбрана' };
    app.toggleWatch();
    for (const value of ['/', '/home', '/home/u/Видео']) app.onWatchFolderChange({ type: 'input', target: { value } });
  });
  await page.getByRole('button').first().focus();
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));  // only another window was in front
  assert.deepEqual(await written(), []);
  await page.evaluate(() => document.dispatchEvent(new Event('focusout')));
  assert.deepEqual(await written(), ['/home/u/Видео']);
  await page.evaluate(() => {
    fake.replies.set_watch_folder = { fails: 'Такой папки нет' };
    app.onWatchFolderChange({ type: 'change', target: { value: '/home/u/Вид' } });
  });
  await page.getByText('Такой папки нет').waitFor();
  assert.equal(await page.evaluate(() => app.state.badFolder), 'watchFolder');
  // Nobody had to hear that none was chosen yet.
  assert.deepEqual(await page.evaluate(() => app.state.toasts.map(({ text }) => text)), ['Такой папки нет']);
  await page.evaluate(async () => {
    app.setState({ watchFolder: '/home/u/Видео' });
    await app.stateApplied();
    app.backend.setWatchEnabled(true);
  });
  await page.waitForFunction(() => app.state.toasts.at(-1).text.includes('слежки'));
}));

test('after a key that won\'t do there is the whole time again for another one', () => withPage({}, async (page) => {
  await stopClock(page);
  await page.evaluate(() => app.startHotkeyCapture('rec_stop')());
  await page.clock.runFor(4000);
  await page.keyboard.press('Z');
  await page.clock.runFor(4000);
  await page.keyboard.press('Pause');
  assert.deepEqual(await page.evaluate(() => fake.named('set_hotkey')), [{ which: 'rec_stop', combo: 'Pause' }]);
}));

test('a microphone that is plugged in appears by itself, with its level', () => withPage(
  { mic_devices: { devices: [], picked: '' }, mic_monitor_start: { fails: 'микрофон не открылся' } },
  async (page) => {
    await stopClock(page);
    await page.evaluate(() => app.goSettingsPage('audio'));
    await page.getByText('Подключите микрофон — он появится в списке.').waitFor();
    const look = async (count) => {
      await page.clock.runFor(2000);
      await page.waitForFunction((looks) => fake.named('mic_devices').length === looks, count);
    };
    // What didn't open isn't tried again and again.
    await look(2);
    await look(3);
    assert.equal(await page.evaluate(() => fake.named('mic_monitor_start').length), 1);
    await page.evaluate(() => {
      fake.replies.mic_monitor_start = null;
      fake.replies.mic_devices = { devices: [{ id: 'usb', name: 'Новый микрофон', default: true }], picked: 'usb' };
    });
    await look(4);
    await page.getByText('Новый микрофон').waitFor();
    // The next look finds nothing new, and none undoes what is being chosen here.
    await look(5);
    assert.deepEqual(await page.evaluate(async () => {
      await app.stateApplied();
      return [fake.named('mic_monitor_start').length, app.state.onbMicError, app.state.onbMicPicked];
    }), [2, '', '']);
    await page.evaluate(() => fake.emit('recording:prefs'));  // the capture panel has chosen one
    await page.waitForFunction(() => app.state.onbMicPicked === 'usb');
  },
));

test('a second problem can be written while the first one is sent, and a refused one stays', () => withPage({}, async (page) => {
  const text = page.getByRole('dialog').getByRole('textbox');
  await page.evaluate(() => app.toggleBugModal());
  await text.fill('первая');
  await page.evaluate(async () => {
    fake.replies.send_bug_report = new Promise((done) => { window.arrive = done; });
    app.submitBug();
    await app.stateApplied();
    app.toggleBugModal();
  });
  await text.fill('вторая');
  await page.evaluate(async () => {
    arrive({ sent: true });
    await fake.replies.send_bug_report;
    await app.stateApplied();
    await app.stateApplied();
  });
  assert.equal(await text.inputValue(), 'вторая');
  await page.evaluate(() => {
    fake.replies.send_bug_report = { fails: 'скриншот не читается' };
    return app.submitBug();
  });
  assert.equal(await text.inputValue(), 'вторая');
}));

const TWO = { history_page: { ...HISTORY, items: [RECORD, { ...RECORD, key: '/m/b.mp4', file: '/m/b.mp4' }], total: 2 } };

test('the text of a record leaves the memory once another one is open', () => withPage(TWO, async (page) => {
  await page.evaluate(async () => {
    for (const [round, at] of [0, 0, 1, 1].entries()) {
      app.openHistoryJob(app.state.jobs[at].id)();
      await app.stateApplied();
      window.firstText ||= new WeakRef(document.querySelector('.text'));
      // After an edit the record's line is drawn anew.
      app.setState(({ jobs }) => ({ screen: 'history', jobs: round ? jobs : jobs.with(0, { ...jobs[0] }) }));
      await app.stateApplied();
    }
  });
  // The program's own web view never frees an element whose own style sets a variable.
  assert.equal(await page.locator('.text [style*="--"]').count(), 0);
  const tools = await page.context().newCDPSession(page);
  await until(async () => {
    await tools.send('HeapProfiler.collectGarbage');
    return page.evaluate(() => !firstText.deref());
  }, 'the first text to go');
}));
