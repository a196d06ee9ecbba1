// The bridge in the page: scripted events of the back end in, recorded commands and the page's state out.
import assert from 'node:assert/strict';
import test from 'node:test';
import { NOTES_SEEN } from '../e2e/korvel.mjs';
import { openPage, stopClock } from './app-page.mjs';

const record = (name, at, more) => ({
  key: `/m/${name}`, file: `/m/${name}`, created_at: at, names: ['Спикер 1'], duration_sec: 60,
  utterances: [{ start: 0, end: 5, text: name, speaker: 0 }], ...more,
});

async function withPage(replies, work) {
  const tools = await openPage(replies);
  const { page } = tools;
  const emit = (...events) => page.evaluate(async (list) => {
    for (const [name, payload] of list) {
      window.fake.emit(name, payload);
      // The page draws between two events, as it does in life.
      await window.app.stateApplied();
    }
  }, events);
  const state = (...fields) => page.evaluate((names) => names.map((name) => window.app.state[name] ?? null), fields);
  const shown = () => page.evaluate(() => [window.app.state.screen, window.app.activeJob()?.file]);
  const named = (name) => page.evaluate((wanted) => window.fake.named(wanted), name);
  const toasts = () => page.evaluate(() => window.app.state.toasts.map((toast) => toast.text));
  try {
    await page.waitForFunction(() => window.fake.named('onboarding_status').length);
    await page.evaluate(() => window.app.stateApplied());
    await work({ page, emit, state, shown, named, toasts });
    assert.deepEqual(tools.problems, []);
  } finally {
    await tools.close();
  }
}

test('from the drop to the finished record', () => withPage({}, async ({ page, emit, state, shown, named, toasts }) => {
  const key = '/home/u/Интервью.mp3';
  await page.evaluate((path) => {
    window.fake.drop({ type: 'enter', paths: [path], position: { x: 1, y: 1 } });
    window.fake.drop({ type: 'over', position: { x: 2, y: 2 } });
  }, key);
  await page.waitForFunction(() => window.app.state.dragOver);
  await page.evaluate((path) => window.fake.drop({ type: 'drop', paths: [path], position: { x: 2, y: 2 } }), key);
  assert.deepEqual(await named('enqueue_paths'), [{ paths: [key] }]);

  await emit(['job:queued', { key, name: 'Интервью.mp3', batch: 7 }]);
  assert.deepEqual(await state('screen', 'dragOver'), ['home', false]);
  await emit(['job:start', { key, name: 'Интервью.mp3' }], ['job:mode', { key, mode: 'transcribe' }], ['job:stage', { key, stage: 'asr', pct: 0.1 }]);
  assert.deepEqual(await shown(), ['job', key]);
  const row = () => page.evaluate(() => window.app.state.jobs[0]);
  const facts = () => page.locator('.jhead').textContent();
  assert.match(await facts(), /GigaAM v4/);
  assert.equal((await row()).stageLabel, 'Распознаём речь…');

  const words = [{ text: 'Добрый', start: 0 }, { text: 'день', start: 0.4 }, { text: 'Начнём', start: 3 }];
  await emit(['job:words', { key, words: words.slice(0, 2), pct: 0.3 }], ['job:words', { key, words, pct: 0.6 }]);
  assert.deepEqual((await row()).transcript.map((line) => line.text), ['Добрый день', 'Начнём']);

  const text = {
    utterances: [{ start: 0, end: 2, text: 'Добрый день', speaker: 0 }, { start: 3, end: 4, text: 'Начнём', speaker: 1 }],
    names: ['Анна', 'Спикер 2'], duration_sec: 3725,
  };
  await emit(['job:speakers', { key, ...text }], ['job:saved', { key, created_at: 500 }],
    ['job:done', { key, name: 'Интервью.mp3', file: key, created_at: 500, elapsed_sec: 100, model: 'me/other-onnx', ...text }]);
  // Another language than the chosen model's was heard by another one.
  assert.match(await facts(), /голоса.*other/);
  const done = await row();
  assert.equal(done.batchId, 7);
  assert.deepEqual([done.status, done.histTs, done.audioDuration, done.speedFactor, done.speakers.map((one) => one.name)],
    ['done', 500, '1:02:05', '37.3x', ['Анна', 'Спикер 2']]);
  assert.deepEqual(await named('update_history'), []);
  await emit(['job:start', { key }], ['job:mode', { key, mode: 'transcribe' }]);
  assert.match(await facts(), /GigaAM v4/);
  const other = '/m/b.mp3';
  await emit(['job:queued', { key: other, name: 'b.mp3' }], ['job:log', { message: 'Markdown: /home/u/Тексты/Интервью.md' }],
    ['job:log', { key: other, message: 'Markdown: /home/u/Тексты/b.md' }]);
  assert.deepEqual(await toasts(), ['Markdown: Интервью.md', 'Markdown: b.md']);
  const message = 'Речь не распознана — сохраняю запись без реплик';
  await emit(['job:log', { key: other, message }], ['job:log', { key: other, message, warning: true }], ['job:log', { key, message }]);
  assert.deepEqual(await toasts(), [`«b.mp3»: ${message}`, `«b.mp3»: ${message}`, message]);
}));

test('dragged text shows no drop zone, and the first run takes no files', () => withPage({}, async ({ page, state, named, toasts }) => {
  const drag = (payload) => page.evaluate((event) => window.fake.drop(event), payload);
  await drag({ type: 'enter', paths: [] });
  await drag({ type: 'over' });
  assert.deepEqual(await state('dragOver'), [false]);
  await page.evaluate(() => { window.app.setState({ onboardingOpen: true }); return window.app.stateApplied(); });
  await drag({ type: 'enter', paths: ['/a.mp4'] });
  await drag({ type: 'drop', paths: ['/a.mp4'] });
  assert.deepEqual([await state('dragOver'), await named('enqueue_paths')], [[false], []]);
  assert.deepEqual(await toasts(), ['Сначала закончите настройку — потом добавим файлы']);
}));

test('a voice recognised elsewhere reaches every loaded record, but not one being edited', async () => {
  const cursor = { createdAt: 200, file: 'b' };
  const pages = { first: { items: [record('a', 300), record('b', 200)], total: 3, nextCursor: cursor },
    second: { items: [record('c', 100)], total: 3, nextCursor: null } };
  await withPage({ history_page: pages.first, rename_speaker: 21, list_speakers: [{ name: 'Анна' }] }, async ({ page, toasts, named }) => {
    await page.waitForFunction(() => window.app.state.jobs.length === 2);
    await page.evaluate(async ({ first, second }) => {
      const answer = window.korvel.invoke;
      window.korvel.invoke = async (name, args) => {
        const records = structuredClone(args?.before ? second : first);
        const reply = await answer(name, args);
        return name === 'history_page' ? records : reply;
      };
      await window.app.backend.loadHistoryPage();
      await window.app.stateApplied();
      window.app.backend.restoreHistory();  // still reads when the voice gets its name
      // From now on the disk knows the voice by name.
      for (const item of [...first.items, ...second.items]) item.names = ['Анна'];
      window.app.updateJob('/m/b', { edited: true, saveState: 'error' });
      await window.app.stateApplied();
      await window.app.backend.renameSpeakerCommit(window.app.findJob('/m/a'), 0, ' Анна ');
    }, pages);
    await page.waitForFunction(() => ['a', 'c'].every((name) => window.app.findJob(`/m/${name}`).speakers[0].name === 'Анна'));
    assert.equal(await page.evaluate(() => window.app.findJob('/m/b').speakers[0].name), 'Спикер 1');
    assert.deepEqual(await named('rename_speaker'), [{ file: '/m/a', speaker: 0, name: 'Анна' }]);
    // What the program had found itself teaches it nothing when it comes back.
    for (const name of ['Собеседник', 'Вы']) {
      await page.evaluate((again) => window.app.backend.renameSpeakerCommit(window.app.findJob('/m/a'), 0, again), name);
    }
    assert.deepEqual(await toasts(), ['Голос «Анна» запомнен и узнан ещё в 21 записи']);
  });
});

test('a record whose path another recording took stays open under its new one, with what was on its way to it', () => withPage(
  { history_page: { items: [record('REC001.wav', 100, { title: 'Понедельник', record_id: 'one.json' })], total: 1 } },
  async ({ page, emit, state, named }) => {
    await page.waitForFunction(() => window.app.state.jobs.length === 1);
    await page.evaluate(() => window.app.openHistoryJob(window.app.state.jobs[0].id)());
    await page.evaluate(() => window.app.setViewMode(window.app.state.activeJobId, 'segments'));
    await page.locator('[contenteditable]').selectText();
    await page.keyboard.type('пра');
    const key = '/m/REC001.wav';
    const moved = record('REC001 (2026-05-04).wav', 100, { title: 'Понедельник', record_id: 'one.json' });
    await emit(['history:added', moved], ['job:queued', { key, name: 'REC001.wav', source: 'watch' }],
      ['job:done', { key, record_id: 'two.json', file: key, created_at: 200, utterances: [{ start: 0, end: 1, text: 'вторник' }], names: [] }],
      ['ai:done', { key: 'one.json', gen: 0, kind: 'chat', ok: true, text: 'Ответ' }]);
    await page.keyboard.type('вка');  // he types on
    const [jobs, active] = await state('jobs', 'activeJobId');
    assert.deepEqual(jobs.map(({ name, transcript, ai }) => [name, transcript[0].text, ai?.chat.at(-1).content]),
      [['Понедельник', 'правка', 'Ответ'], ['REC001.wav', 'вторник', undefined]]);
    await page.waitForFunction(() => window.app.state.jobs[0].saveState === 'saved');
    assert.deepEqual([...new Set((await named('update_history')).map((write) => write.key))], ['one.json']);
    assert.equal(active, jobs[0].id);
    for (const { id } of jobs) await page.evaluate((row) => window.app.commitSpeakerName(row, 0, 'Анна'), id);
    assert.deepEqual((await named('rename_speaker')).map(({ file }) => file), ['one.json', 'two.json']);
  },
));

test('a question about a record whose path changes meanwhile still reaches it', () => {
  const at = (path) => record(path, 300, { record_id: 'one.json', kind: 'call', names: ['Анна', 'Анна'] });
  const replies = { history_page: { items: [at('a')], total: 1 }, rename_history: 'Понедельник', rediarize: true, delete_history: true };
  return withPage(replies, async ({ page, emit }) => {
    await page.waitForFunction(() => app.state.jobs.length === 1);
    for (const [path, ask, answer, isDone] of [
      ['b', () => app.renameHistoryJob(app.state.jobs[0].id), 'Переименовать', () => app.state.jobs[0].name === 'Понедельник'],
      ['c', () => app.commitSpeakerName(app.state.jobs[0].id, 1, 'Анна'), 'Один человек',
        () => app.state.jobs[0].speakers.length === 1 && fake.named('update_history').at(-1)?.names.length === 1],
      ['f', () => app.commitSpeakerName(app.state.jobs[0].id, 1, 'Анна'), 'Разные люди', () => app.state.jobs[0].speakers[1].name === 'Анна (2)'],
      ['d', () => app.askToRebuildLines(app.state.jobs[0].id), 'Пересобрать',
        () => fake.named('rediarize')[0]?.file === '/m/d' && app.state.toasts.at(-1)?.text.startsWith('Чтобы различить голоса')],
      ['e', () => app.deleteHistoryJob(app.state.jobs[0].id)(), 'Удалить', () => !app.state.jobs.length],
    ]) {
      await page.evaluate(ask);
      await emit(['history:added', at(path)]);
      await page.getByRole('dialog').getByRole('button', { name: answer }).click();
      await page.waitForFunction(isDone);
      await emit(['job:cancelled', { key: `/m/${path}` }]);  // speakers are told apart until then
    }
  });
});

test('a record that goes while the list is being read stays away', () => {
  const items = [record('a', 300), record('b', 200)];
  return withPage({ history_page: { items, total: 2, nextCursor: null } }, async ({ page, emit, state }) => {
    await page.waitForFunction(() => window.app.state.jobs.length === 2);
    for (const [name, onDisk] of [['restoreHistory', items], ['syncHistoryHead', items.slice(1)]]) {
      await page.evaluate(([read, records]) => {
        window.fake.replies.history_page = new Promise((resolve) => { window.answer = () => resolve({ items: records, total: 2 }); });
        window.reading = window.app.backend[read]();
      }, [name, onDisk]);
      await emit(['history:removed', { key: onDisk[0].key }]);
      await page.evaluate(() => {
        window.answer();
        return window.reading;
      });
    }
    await page.evaluate(() => window.app.stateApplied());
    assert.deepEqual(await state('jobs'), [[]]);
  });
});

test('writes of one record follow each other, whatever became of the first', () => withPage(
  { history_page: { items: [record('a', 300)], total: 1, nextCursor: null } },
  async ({ page, toasts }) => {
    await page.waitForFunction(() => window.app.state.jobs.length === 1);
    const order = await page.evaluate(async () => {
      const log = [];
      let fail;
      window.app.backend.invoke = (name, { names }) => {
        log.push(names[0]);
        return log.length === 1 ? new Promise((_, reject) => { fail = reject; }) : Promise.resolve();
      };
      const [row] = window.app.state.jobs;
      const write = (name) => window.app.backend.updateHistoryFromJob({ ...row, speakers: [{ name }] });
      const first = write('старое').catch(() => log.push('не вышло'));
      const second = write('новое');
      await new Promise((resolve) => { setTimeout(resolve, 30); });
      log.push('ждёт');
      fail('диск полон');
      await Promise.all([first, second]);
      return log;
    });
    assert.deepEqual(order, ['старое', 'ждёт', 'не вышло', 'новое']);
    assert.deepEqual(await toasts(), ['Не удалось сохранить все правки: диск полон']);
  },
));

test('a new run first writes what was typed into the old text', () => withPage(
  { history_page: { items: [record('a', 300)], total: 1, nextCursor: null } },
  async ({ page, emit, named }) => {
    await page.waitForFunction(() => window.app.state.jobs.length === 1);
    await page.evaluate(() => window.app.updateLineText(window.app.state.jobs[0].id, 0, 'правка', 350));
    await emit(['job:queued', { key: '/m/a' }], ['job:start', { key: '/m/a' }], ['job:mode', { key: '/m/a', mode: 'transcribe' }]);
    await page.waitForFunction(() => !window.app.state.jobs[0].edited);
    const [write, ...more] = await named('update_history');
    assert.deepEqual([write.createdAt, write.utterances[0].text, more.length], [300, 'правка', 0]);
  },
));

test('components that broke off are told once, wait for the line and go on by themselves', () => withPage({
  models_status: { asr: false, diar: true, ffmpeg: true },
}, async ({ page, emit, named, toasts }) => {
  await stopClock(page);
  const text = () => page.evaluate(() => document.querySelector('.notice').innerText);
  const begun = (await named('download_models')).length;
  await emit(['models:progress', { part: 'asr', repo: 'gigaam-v4-rnnt', file: 'a', done: 41, total: 100 }], ['models:line', { gone: true }]);
  assert.match(await text(), /^Нет интернета — жду связи[^]*41%/);
  await page.evaluate(() => window.app.goSettingsPage('transcription'));
  await page.getByText('Жду связи', { exact: true }).waitFor();
  await page.evaluate(() => window.app.goHome());
  assert.equal(await page.locator('.toolstrip').textContent(), '');  // once is enough
  await page.evaluate(() => window.app.setState({ screen: 'history', toasts: [] }));
  for (const told of [['Загрузка компонентов: нет интернета'], []]) {
    await emit(['models:done', { ok: false, error: 'нет интернета', offline: true }]);
    assert.match(await text(), /^Нет интернета — жду связи/);
    assert.deepEqual(await toasts(), told);
    assert.equal(await page.locator('.toolstrip').textContent(), 'Нет интернета — жду связи');
    await page.clock.runFor(15_000);
  }
  // A model that the user chose meanwhile was in their way, and fails without them.
  await page.evaluate(() => window.app.backend.downloadModel('x/y'));
  await emit(['models:done', { ok: false, repo: 'x/y', error: 'обрыв' }]);
  await page.clock.runFor(15_000);
  // Nothing is begun again behind the back of a download that has come through.
  await emit(['models:done', { ok: false, offline: true }], ['models:line', { gone: true }], ['models:done', { ok: true }]);
  await page.clock.runFor(15_000);
  assert.equal((await named('download_models')).length, begun + 3);
  await emit(['models:progress', { part: 'diar', done: 41, total: 100 }]);
  assert.equal(await page.locator('.toolstrip').textContent(), 'Готовим компоненты: модель голосов — 41%');
  await page.evaluate(() => window.app.backend.downloadModel('x/z'));
  assert.deepEqual(await named('download_model'), [{ repo: 'x/y' }]);
  // A model that was chosen before this window was opened is none of them.
  await emit(['models:progress', { repo: 'x/w', done: 41, total: 100 }]);
  assert.equal(await page.locator('.toolstrip').textContent(), '');
}));

test('downloads, updates and measurements show where they are', () => withPage({
  list_models: [{ repo: 'gigaam-v4-rnnt', name: 'GigaAM v4', label: 'GigaAM v4', downloaded: false }],
}, async ({ page, emit, state, toasts }) => {
  const repo = 'gigaam-v4-rnnt';
  await emit(['models:progress', { part: 'asr', repo, file: 'model.onnx', done: 1, total: 0 }]);
  assert.deepEqual(await state('toolDownload', 'modelDownloading', 'onbDlParts'),
    [{ name: 'GigaAM v4', pct: 0, determinate: false }, repo, { asr: { pct: 0, determinate: false } }]);
  // What came before the line broke is there.
  await page.evaluate(() => { window.fake.replies.list_models[0].downloaded = true; });
  await emit(['models:done', { ok: false, error: 'нет сети' }]);
  assert.deepEqual(await state('toolDownload', 'componentError'), [null, 'нет сети']);
  await page.waitForFunction(() => window.app.state.backendModels[0].downloaded);

  for (const one of ['x/y', 'x/z']) await page.evaluate((wanted) => { window.app.backend.downloadModel(wanted); }, one);
  await emit(['models:progress', { repo: 'x/y', done: 1, total: 4 }]);
  assert.deepEqual(await state('modelDownloading', 'modelDownloadProgress'), ['x/y', 25]);
  await emit(['models:done', { ok: false, repo: 'x/y', error: 'обрыв' }]);
  assert.deepEqual(await state('modelDownloading', 'componentError'), [null, '']);
  assert.deepEqual(await toasts(), ['Дождитесь окончания текущей загрузки модели', 'Загрузка модели: обрыв']);

  await emit(['storage:area', { area: { id: 'logs', bytes: 1 } }], ['storage:area', { area: { id: 'logs', bytes: 2 } }]);
  assert.deepEqual(await state('storage', 'storageScanning'), [[{ id: 'logs', bytes: 2 }], true]);
  await emit(['update:downloading', { version: '3.9.0' }], ['update:error', { message: 'сбой' }]);
  assert.deepEqual(await state('updateStage', 'updateVersion'), ['idle', '3.9.0']);

  const fails = { rows: [{ label: 'A', x: 3, error: '' }, { label: 'B', x: 0, error: 'нет памяти' }] };
  await emit(...fails.rows.map((row) => ['bench:row', row]), ['bench:done', fails], ['bench:done', { ...fails, cancelled: true }]);
  assert.deepEqual(await state('benchRows'), [fails.rows.slice(0, 1)]);  // of the one that was stopped the result before counts
  await emit(['bench:done', { rows: fails.rows.slice(0, 1) }]);
  assert.deepEqual((await toasts()).slice(-2), ['Замер не вышел: B — нет памяти', 'Замер закончен']);
}));

test('words dictated into the chat arrive after its button was switched off', () => withPage({
  history_page: { items: [record('a', 300)], total: 1 },
}, async ({ page, emit }) => {
  await page.waitForFunction(() => window.app.state.jobs.length === 1);
  const chat = () => page.evaluate(() => [app.activeJob().aiChatInput, app.state.chatMicOn]);
  await page.evaluate(async () => {
    app.openHistoryJob(app.state.jobs[0].id)();
    await app.stateApplied();
    app.setAiMode('chat');
    app.onAiChatInput({ target: { value: 'Вопрос:' } });
    await app.stateApplied();
  });
  for (let press = 0; press < 2; press += 1) await page.evaluate(() => window.app.toggleChatMic());
  await emit(['dictation:state', { phase: 'done', text: 'ещё для другой программы', for_page: false }],
    ['dictation:state', { phase: 'thinking', text: 'Раз' }], ['dictation:state', { phase: 'done', text: 'Раз два' }],
    ['dictation:state', { phase: 'done', text: 'в другую программу' }]);
  assert.deepEqual(await chat(), ['Вопрос: Раз два', false]);
  // Who goes on at once adds to them.
  for (let press = 0; press < 3; press += 1) await page.evaluate(() => window.app.toggleChatMic());
  await emit(['dictation:state', { phase: 'done', text: 'три' }], ['dictation:state', { phase: 'done', text: 'четыре' }]);
  assert.deepEqual(await chat(), ['Вопрос: Раз два три четыре', false]);
}));

test('words dictated into the chat of one record never stand in the chat of another', () => withPage(
  { history_page: { items: [record('a', 300), record('b', 200)], total: 2 } },
  async ({ page, emit, named }) => {
    await page.waitForFunction(() => window.app.state.jobs.length === 2);
    const chat = () => page.evaluate(() => [app.vals.jobAi.input, app.state.chatMicOn]);
    const open = (at) => page.evaluate(async (i) => {
      app.openHistoryJob(app.state.jobs[i].id)();
      await app.stateApplied();
      app.setAiMode('chat');
      await app.stateApplied();
    }, at);
    await open(1);
    await open(0);
    await page.evaluate(() => {
      app.onAiChatInput({ target: { value: 'Вопрос:' } });
      return app.stateApplied().then(app.toggleChatMic);
    });
    await emit(['dictation:state', { phase: 'listening', interim: 'раз' }]);
    await open(1);
    assert.equal((await named('dictation_stop')).length, 1);
    await emit(['dictation:state', { phase: 'done', text: 'Раз два' }]);
    assert.deepEqual(await chat(), ['', false]);
    await open(0);
    assert.deepEqual(await chat(), ['Вопрос: Раз два', false]);
  },
));

test('a job that is called off leaves one notice, and its record as the next start finds it', () => withPage({}, async ({ emit, state, toasts }) => {
  const job = { key: '/m/a.mp4' };
  const rest = async () => (await state('jobs'))[0].map(({ status, updatedAt, mode }) => [status, updatedAt, mode]);
  await emit(['history:added', record('a.mp4', 500)], ['job:queued', job], ['job:cancel-requested', job]);
  assert.deepEqual(await toasts(), ['Отмена запрошена']);
  await emit(['job:cancelled', job]);
  assert.deepEqual(await toasts(), ['Задача отменена']);
  assert.deepEqual(await rest(), [['done', 500e3, 'transcribe']]);

  await emit(['history:removed', job], ['job:start', job], ['job:mode', { ...job, mode: 'both' }], ['job:speakers', { ...job, ...record('a.mp4') }],
    ['job:saved', { ...job, created_at: 600 }], ['job:stage', { ...job, stage: 'compress' }], ['job:cancel-requested', job], ['job:cancelled', job]);
  assert.deepEqual(await rest(), [['done', 600e3, 'transcribe']], 'its video was not compressed');
}));

test('a recording that ended tells what was saved of it', () => withPage({}, async ({ emit, toasts }) => {
  await emit(['call:text_saved', { call: true, video: true, lines: 8 }], ['call:text_saved', { call: false, video: true, lines: 8 }],
    ['call:text_saved', { call: false, video: true, lines: 0 }], ['call:text_saved', { call: true, video: false, lines: 0 }]);
  assert.deepEqual(await toasts(), ['Расшифровка созвона сохранена', 'Расшифровка записи экрана сохранена', 'Звук созвона сохранён']);
  const message = 'Запись оборвалась: на диске не осталось места. Записанное сохранено.';
  await emit(['call:error', { message }]);
  assert.equal((await toasts()).at(-1), message);
}));

test('a recording that stops tells nobody that its call goes on, unless it does', () => withPage({}, async ({ page, emit }) => {
  await page.evaluate(() => app.goSettingsPage('calls'));
  for (const [detected, text] of [[false, 'Созвон не обнаружен'], [true, 'Созвон идёт в Zoom — запись не ведётся']]) {
    await page.evaluate((status) => { window.fake.replies.calls_status = status; }, { detected });
    await emit(['call:detected', { app: 'Zoom' }], ['call:started', { app: 'Zoom' }], ['call:stopping', {}]);
    await page.getByText(text).waitFor();
  }
}));

test('late and foreign events change nothing', () => withPage({}, async ({ page, emit, state }) => {
  await page.evaluate(() => { window.app.player.converted.copyOf = '/m/now.mkv'; window.app._aiGen = 5; });
  const seen = async () => [await page.evaluate(() => window.app.player.state), await state('aiRunning', 'chatMicOn', 'jobs')];
  const before = await seen();
  await emit(['preview:progress', { file: '/m/old.mkv', pct: 0.5 }], ['preview:ready', { file: '/m/old.mkv', path: '/c.mp4' }],
    ['ai:delta', { gen: 4, text: 'старое' }], ['ai:done', { gen: 4, ok: true }], ['dictation:state', { phase: 'done', text: 'раз' }],
    ['call:line', { side: 'me', text: '  ' }], ['call:line', { side: 'me', text: 'без записи' }]);
  assert.deepEqual(await seen(), before);
}));

test('a video that was compressed behind its text says so, once', () => withPage({
  history_page: { items: [record('1', 300)], total: 1 },
}, async ({ page, emit, named }) => {
  await page.waitForFunction(() => window.app.state.jobs.length);
  const told = async (stage, compressed) => {
    const done = { ...record('1', 300), compressed, compressed_bytes: 412e6, compressed_source_bytes: 2.1e9 };
    await emit(['job:start', { key: '/m/1' }], ['job:stage', { key: '/m/1', stage, pct: 1 }], ['job:done', done]);
    return (await named('say')).filter(({ text }) => /^«1»: Видео сжато: было 2,1\sГБ, стало 412\sМБ/.test(text)).length;
  };
  await page.evaluate(() => window.app.setState({ screen: 'history' }));
  assert.equal(await told('speakers', '/m/1 old.mp4'), 0, 'the record keeps its copy');
  assert.equal(await told('compress', '/m/1 new.mp4'), 1, 'with its name, though a size has the same digit');
  assert.equal(await told('compress', '/m/1 new.mp4'), 1, 'it failed, and the copy is the last one');
}));

test('who opens the window while files are in work is taken only to what he adds now', () => withPage({
  queue_snapshot: { active: { key: '/m/1', name: '1' }, pending: [{ key: '/m/2', name: '2' }] },
}, async ({ page, emit, state, shown }) => {
  await page.waitForFunction(() => window.app.state.jobs.length === 2);
  await emit(['job:done', { key: '/m/1', utterances: [], names: [] }], ['job:start', { key: '/m/2', name: '2' }]);
  assert.deepEqual(await state('screen'), ['home']);
  await emit(['job:queued', { key: '/m/3', name: '3' }]);
  await page.evaluate(() => {
    window.fake.replies.queue_snapshot.pending.push({ key: '/m/3', name: '3' });
    return window.app.backend.loadQueue();  // as if it were asked only now
  });
  await emit(['job:start', { key: '/m/3', name: '3' }]);
  assert.deepEqual(await shown(), ['job', '/m/3']);
}));

test('a window that opens in the middle of a run shows how far it is, and what was heard so far', () => withPage({
  queue_snapshot: {
    active: { key: '/m/1', name: '1', mode: 'both', num_speakers: 3 }, pending: [{ key: '/m/2', name: '2', mode: 'compress' }],
    told: [
      ['job:start', { key: '/m/1', name: '1' }], ['job:mode', { key: '/m/1', mode: 'transcribe' }],
      ['job:stage', { key: '/m/1', stage: 'asr', pct: 0 }], ['job:words', { key: '/m/1', pct: 0.4, words: [{ text: 'раз', start: 0 }] }],
      ['job:start', { key: '/m/3', name: '3' }], ['job:mode', { key: '/m/3', mode: 'speakers' }],
    ],
  },
}, async ({ page, state }) => {
  await page.waitForFunction(() => window.app.state.jobs.length === 3);
  const [jobs, screen] = await state('jobs', 'screen');
  assert.deepEqual([screen, jobs.map((row) => [row.file, row.status, row.mode, row.progress, row.numSpeakers, row.transcript?.[0].text])], ['home', [
    ['/m/1', 'processing', 'transcribe', 40, 3, 'раз'], ['/m/2', 'queued', 'compress', undefined, 0, undefined],
    ['/m/3', 'processing', 'speakers', 0, 0, undefined],
  ]]);
}));

test('files that wait for their disk or their end hide none of those that are given meanwhile', () => withPage({
  queue_snapshot: { pending: ['disk', 'disk', 'whole_file'].map((awaits, i) => ({ key: `/m/${i}`, name: `${i}`, awaits })) },
}, async ({ page, emit, shown }) => {
  await page.waitForFunction(() => window.app.state.jobs.length === 3);
  assert.equal(await page.evaluate(() => app.vals.activeJobsCount), 0, 'the background would stand still for days');
  assert.match((await page.locator('.listcard .hrow').allTextContents()).join(), /Ждёт диска.*Ждёт диска.*Ещё записывается/s);
  for (const name of ['a.wav', 'b.wav']) {
    const key = `/m/${name}`;
    await emit(['job:queued', { key, name }], ['job:start', { key, name }]);
    assert.deepEqual(await shown(), ['job', key]);
    await page.evaluate(() => window.app.goHome());
    assert.match(await page.locator('.listcard .hrow').first().textContent(), new RegExp(name));
    await emit(['job:done', { key, utterances: [], names: [] }]);
  }
}));

test('the start reads settings, queue and an early close; a failure says so', async (t) => {
  const running = { pending: [{ key: '/m/2', name: '2', batch: 7 }], active: { key: '/m/1', name: '1', batch: 7 }, lacks_models: ['/m/3'] };
  await withPage({
    queue_snapshot: running, ui_close_pending: 7, get_config: { ui: { notes_seen: '3.7' } }, history_page: { items: [record('1', 300)], total: 1 },
  }, async ({ page, emit, state, named }) => {
    await page.waitForFunction(() => window.fake.named('ui_close_ready').length);
    const [jobs, screen] = await state('jobs', 'screen');
    assert.deepEqual([jobs.map((row) => [row.status, row.batchId]), screen], [[['processing', 7], ['queued', 7]], 'home']);
    await page.waitForFunction(() => window.fake.named('history_page').length && !window.app.state.historyLoading);
    await emit(['job:stage', { key: '/m/1', stage: 'compress', pct: 0.5 }]);
    const [[{ status, stage, transcript }]] = await state('jobs');
    assert.deepEqual([status, stage, transcript?.[0].text], ['processing', 'labeled', '1']);
    assert.deepEqual([await named('ui_close_ready'), await named('enqueue_paths')], [[{ requestId: 7 }], [{ paths: ['/m/3'], again: true }]]);
    assert.deepEqual(await named('set_config_value'), [{ key: 'ui.notes_seen', value: NOTES_SEEN }]);
    assert.deepEqual(await named('download_models'), []);
    await page.getByRole('dialog', { name: 'Что нового' }).waitFor();
    // A screen reader is silent about a stop of the Tab key that only has content.
    const notes = page.getByRole('region', { name: 'Изменения по версиям' });
    assert.match(await notes.evaluate((region) => document.getElementById(region.getAttribute('aria-describedby')).textContent), /v\d/);
    // Of a reset that failed some may be done.
    await page.evaluate(() => {
      window.fake.replies.reset_config = { fails: 'связка ключей закрыта' };
      window.app.backend.resetConfig();
    });
    await page.waitForFunction(() => window.fake.named('get_settings').length === 2);
  });
  const tools = await openPage({ get_settings: { fails: 'config.json сейчас не читается' } });
  t.after(() => tools.close());
  await tools.page.waitForFunction(() => window.app.state.toasts.length);
  assert.deepEqual(await tools.page.evaluate(() => [window.app.state.toasts[0].text, window.fake.named('history_page').length]),
    ['Не удалось загрузить настройки: config.json сейчас не читается', 0]);
});

test('who begins by giving the program a file is told nothing of earlier versions', () => withPage(
  { onboarding_status: { needed: false, returning: false }, get_config: { ui: { notes_seen: '' } } },
  async ({ page, state }) => {
    await page.waitForFunction(() => window.fake.named('set_config_value').length);
    await page.evaluate(() => new Promise((done) => { setTimeout(done, 900); }));  // behind the one that would open them
    assert.deepEqual(await state('patchnotesOpen'), [false]);
  },
));

test('an export proposes a sound name and reports the written file', () => withPage(
  { history_page: { items: [record('a.mp4', 300, { title: 'Отчёт 2.0/итог' })], total: 1, nextCursor: null }, export_transcript: '/home/u/Отчёт.md' },
  async ({ page, named, toasts }) => {
    await page.waitForFunction(() => window.app.state.jobs.length === 1);
    const asked = await page.evaluate(async () => {
      const options = [];
      window.app.backend.dialog = { save: async (given) => { options.push(given); return '/home/u/Отчёт'; } };
      const [job] = window.app.state.jobs;
      await window.app.backend.exportTranscript(job, 'md');
      window.app.backend.dialog.save = async (given) => { options.push(given.defaultPath); };
      await window.app.backend.exportTranscript({ ...job, link: 'https://youtu.be/a' }, 'md');
      return options;
    });
    assert.deepEqual(asked, [{ defaultPath: '/m/Отчёт 2.0-итог.md', filters: [{ name: 'Markdown', extensions: ['md'] }] },
      'Отчёт 2.0-итог.md'], 'the folder of a downloaded sound goes after a day');
    const [{ fmt, path, options }] = await named('export_transcript');
    assert.deepEqual([fmt, path, options.summary, options.withTimecodes], ['md', '/home/u/Отчёт', null, true]);
    assert.deepEqual(await toasts(), ['Экспортировано: Отчёт.md']);
    // Some models hand a summary over as a file.
    const summaries = await page.evaluate(async () => {
      const [job] = window.app.state.jobs;
      window.app.backend.dialog.save = async () => '/home/u/Отчёт';
      const text = '```markdown\n## Итог\n\n- **раз** в [00:01]\n\n| а | б |\n|---|---|\n```';
      for (const format of ['md', 'txt', 'summary-md']) await window.app.backend.exportTranscript({ ...job, ai: { summary: { text } } }, format);
      return window.fake.named('export_transcript').slice(1).map((asked) => asked.options.summary);
    });
    const markdown = '## Итог\n\n- **раз** в [00:01]\n\n| а | б |\n|---|---|';
    assert.deepEqual(summaries, [markdown, 'Итог\n\n• раз в [00:01]\n\nа\tб', markdown]);
  },
));
