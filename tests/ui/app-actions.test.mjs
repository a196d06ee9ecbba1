// What the user does around the records: runs of the language model, keys, lists, notices, calls, first run.
import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPage } from './app-page.mjs';

const RECORD = {
  key: '/m/a.mp4', file: '/m/a.mp4', created_at: 1766700000, names: ['Анна'], duration_sec: 60,
  utterances: [{ start: 0, end: 5, text: 'раз', speaker: 0 }, { start: 5, end: 9, text: 'два', speaker: 0 }],
};
const CALL_APPS = [{ exe: 'zoom', title: 'Zoom', rule: 'audio', on: true }, { exe: 'cpthost', title: 'Zoom', rule: 'ask', on: true }];

let tools;
let page;
const errors = () => tools.problems.filter((text) => !text.includes('404'));
const commands = (name) => page.evaluate((wanted) => fake.named(wanted), name);

before(async () => {
  tools = await openPage({
    history_page: { items: [RECORD], total: 1, nextCursor: null },
    ai_config: {
      enabled: true, provider: 'polza', model: 'a/b', keys: [{ provider: 'polza', present: true }], presets: [],
      prompts: [{ id: 'summary', title: 'Кратко' }], prompt_overrides: [{ id: 'key', hidden: true }], default_prompt: 'summary',
    },
    calls_status: { enabled: true, known_apps: CALL_APPS },
    dictation_status: { enabled: true, hotkey: 'ctrl+shift+space', hotkeys: {}, failures: {} },
  });
  page = tools.page;
  // Asked for here, whether or not these parts are shown by now.
  await page.evaluate(() => Promise.all([app.backend.loadAi(), app.backend.loadCalls(), app.backend.loadDictation()]));
  await page.waitForFunction(() => app.state.jobs.length && app.state.ai && app.state.callsKnownApps.length);
});

after(() => tools.close());

test('an answer belongs to the run that asked for it', async () => {
  await page.evaluate(() => app.openHistoryJob(app.state.jobs[0].id)());
  await page.evaluate(() => app.setAiMode('summary'));
  await page.evaluate(() => app.startAi('summary'));
  await page.waitForFunction(() => fake.named('ai_summarize').length === 1);
  const [{ gen, key }] = await commands('ai_summarize');
  assert.equal(key, RECORD.key);

  // A second request neither starts nor disturbs the first.
  await page.evaluate(() => app.startAi('summary'));
  assert.equal((await commands('ai_summarize')).length, 1);

  await page.evaluate(({ gen: run, key: record }) => {
    const delta = { key: record, kind: 'summary', gen: run };
    fake.emit('ai:delta', { ...delta, reasoning: 'хм' });
    fake.emit('ai:delta', { ...delta, text: '**Итог**' });
    fake.emit('ai:delta', { ...delta, gen: run - 1, text: ' чужое' });
  }, { gen, key });
  const shown = (text) => page.waitForFunction((expected) => app.aiStreamRef.current?.textContent === expected, text);
  await shown('Итог');
  assert.deepEqual(await page.evaluate(() => app.state.aiSteps.map((step) => step.label)), ['Размышляет', 'Пишет конспект']);

  // The whole text turned out to be too long for the model: the run goes on part by part and writes anew.
  await page.evaluate(({ gen: run, key: record }) => {
    fake.emit('ai:progress', { key: record, kind: 'summary', gen: run, phase: 'map', pct: 0.5, step: 'Часть 1 из 2' });
    fake.emit('ai:delta', { key: record, kind: 'summary', gen: run, text: 'Раз\n\n**два**' });
  }, { gen, key });
  await shown('Раздва');
  await page.evaluate(({ gen: run, key: record }) => fake.emit('ai:delta', { key: record, kind: 'summary', gen: run, text: ', три' }), { gen, key });
  await shown('Раздва, три');

  await page.evaluate(() => app.cancelAi());
  await page.evaluate(({ gen: run, key: record }) => fake.emit('ai:done', { gen: run, key: record, kind: 'summary', ok: true, text: 'поздно' }), { gen, key });
  assert.deepEqual(await page.evaluate(() => [app.activeJob().ai, app.state.aiLastRun.status]), [null, 'cancelled']);

  await page.evaluate(() => app.startAi('summary'));
  await page.waitForFunction(() => fake.named('ai_summarize').length === 2);
  await page.evaluate((record) => fake.emit('ai:done', { gen: app._aiGen, key: record, kind: 'summary', ok: true, text: 'готово', createdAt: 5 }), key);
  assert.deepEqual(await page.evaluate(() => [app.activeJob().ai.summary.text, app.state.aiRunning]), ['готово', false]);

  // One that broke off leaves the old one until the user decides.
  await page.evaluate(() => app.startAi('summary'));
  await page.waitForFunction(() => fake.named('ai_summarize').length === 3);
  await page.evaluate((record) => fake.emit('ai:done', {
    gen: app._aiGen, key: record, kind: 'summary', ok: true, text: 'гот', stored: false, broken: 'Конспект не дописан: связь прервалась',
  }), key);
  await page.getByText('Конспект не дописан: связь прервалась').waitFor();
  assert.equal(await page.evaluate(() => app.activeJob().ai.summary.text), 'готово');
  await page.evaluate(() => {  // another record's doesn't take it away
    const run = { gen: app._aiGen + 1, key: '/m/other.mp4', kind: 'summary' };
    fake.emit('ai:started', run);
    fake.emit('ai:done', { ...run, ok: false, error: 'Отменено', code: 'cancelled' });
  });
  await page.getByRole('button', { name: 'Заменить прежний' }).click();
  await page.waitForFunction(() => app.activeJob().ai.summary.text === 'гот' && !app.state.aiPiece);
  assert.equal((await commands('ai_summary_set'))[0].summary.text, 'гот');

  await page.evaluate(async (record) => {
    app.onAiChatInput({ target: { value: 'Кто?' } });
    await app.startAi('chat');
    fake.emit('ai:done', { gen: app._aiGen, key: record, kind: 'chat', ok: true, text: '**Анна**' });
  }, key);
  const said = (await commands('say')).map(({ text }) => text.replaceAll('\u00a0', ' '));
  assert.deepEqual(said.slice(-3), ['Конспект готов', 'Конспект не дописан: связь прервалась', 'Анна']);
});

test('a summary that started by itself is followed like one that was asked for', async () => {
  const run = { gen: 2 ** 32, key: '/m/b.mp4', kind: 'summary' };
  const state = async (event, payload) => page.evaluate(async ([name, data]) => {
    fake.emit(name, data);
    await app.stateApplied();
    const { aiRunning, aiKey, aiRequest } = app.state;
    return [aiRunning, aiKey, aiRequest, app.findJob(aiKey)?.ai?.summary?.text];
  }, [event, { ...run, ...payload }]);
  await page.evaluate(() => fake.emit('job:done', {
    key: '/m/b.mp4', name: 'b', created_at: 1766700001, names: [], utterances: [{ start: 0, end: 1, text: 'б' }],
  }));
  assert.deepEqual(await state('ai:started'), [true, run.key, 'Конспект по готовности расшифровки', undefined]);
  assert.deepEqual((await state('ai:done', { ok: true, text: 'итог' })).filter(Boolean), [run.key, 'Конспект по готовности расшифровки', 'итог']);
  assert.equal((await commands('ai_summarize')).filter(({ key }) => key === run.key).length, 0);
});

test('a question that came a moment after a summary started by itself comes back', async () => {
  await page.evaluate(async () => {
    app.onAiChatInput({ target: { value: 'Что решили?' } });
    await app.stateApplied();
    app.startAi('chat');
    fake.emit('ai:started', { key: '/m/a.mp4', gen: 1766700000000, kind: 'summary' });
    await app.stateApplied();
  });
  assert.deepEqual(await page.evaluate(() => [app.activeJob().aiChatInput, app.state.aiRunning, app.state.aiKind]), ['Что решили?', true, 'summary']);
  await page.evaluate((key) => fake.emit('ai:done', { gen: 1766700000000, key, kind: 'summary', ok: true, text: 'само' }), RECORD.key);
  assert.deepEqual(await page.evaluate(async () => {
    await app.stateApplied();
    return [app.activeJob().ai.summary.text, app.state.aiRunning];
  }), ['само', false]);
  await page.evaluate(() => app.onAiChatInput({ target: { value: '' } }));
});

test('a question and an edit wait until the text and the model that was just chosen are written', async () => {
  const runs = [['ai_chat', 'раз!', "app.onAiChatInput({ target: { value: 'Кто?' } }), app.stateApplied().then(() => app.submitAiChat())"],
    ['ai_edit_transcript', 'раз', "app.aiEditTranscript('поставь точки')"]];
  for (const [command, text, start] of runs) {
    const before = (await commands(command)).length;
    await page.evaluate(async ([typed, work]) => {
      fake.replies.set_config_value = new Promise((done) => { window.written = done; });
      app.setAiModel('a/b', 'polza');
      app.updateLineText(app.activeJob().id, 0, typed, 60_000);
      new Function('app', `return ${work}`)(app);
      for (let i = 0; i < 4; i += 1) await app.stateApplied();
    }, [text, start]);
    assert.equal((await commands(command)).length, before, command);
    await page.evaluate(() => window.written(null));
    await page.waitForFunction(([name, count]) => fake.named(name).length > count, [command, before]);
    assert.equal((await commands('update_history')).at(-1)?.utterances[0].text, text);
    await page.evaluate(() => app.cancelAi());
  }
  await page.evaluate(() => {
    fake.replies.set_config_value = null;
    app.onAiChatInput({ target: { value: '' } });
  });
});

test('a typed key goes to the service that it was typed for', async () => {
  await page.evaluate(() => {
    window.loadAi = app.backend.loadAi;
    app.backend.loadAi = async () => {};  // it would bring back the answer of the start
  });
  const saved = async (...acts) => {
    for (const act of acts) await page.evaluate((work) => { new Function('app', work)(app); return app.stateApplied(); }, act);
    await page.evaluate(() => app.saveAiKey());
    return (await commands('set_llm_key')).at(-1);
  };
  const type = (key) => `app.onAiKeyInput({ target: { value: '${key}' } })`;
  assert.deepEqual(await saved("app.pickCloudProvider('proxyapi')", type('a')), { provider: 'proxyapi', key: 'a' });
  assert.deepEqual(await saved('app.openAiSetup()', type('b'), "app.setAiModel('own', 'custom')"), { provider: 'polza', key: 'b' });
  // Not saved there, it is gone.
  for (const turn of ["app.pickCloudProvider('proxyapi')", 'app.openAiSetup()', 'app.restartOnboarding()']) {
    assert.deepEqual(await saved(type('c'), turn), { provider: 'polza', key: 'b' }, turn);
  }
  await page.evaluate(() => {
    app.setState({ onboardingOpen: false, aiSetupOpen: false });
    app.setAiModel('a/b', 'polza');
    app.backend.loadAi = window.loadAi;
  });
});

test("a service whose key or model's name is deleted stays in view", async () => {
  assert.deepEqual(await page.evaluate(async () => {
    const { ai_config: stored } = fake.replies;
    const presets = [{ id: 'polza' }, { id: 'proxyapi' }];
    const withKeys = (...ids) => ({ ...stored, provider: 'ollama', presets, keys: ids.map((provider) => ({ provider, present: true })) });
    app.setState({ ai: withKeys('polza', 'proxyapi'), aiCloudProvider: '', aiModelDraft: ' ' });
    await app.stateApplied();
    app.commitAiModel('polza');
    app.forgetAiKey();
    await app.stateApplied();
    fake.replies.ai_config = withKeys('proxyapi');
    await app.state.confirm.onConfirm();
    await app.stateApplied();
    const shown = [app.cloudProvider(), app.state.aiModelDraft, app.aiProvider()];
    fake.replies.ai_config = stored;
    app.setState({ confirm: null, aiCloudProvider: '' });
    await app.backend.loadAi();
    return shown;
  }), ['polza', null, 'ollama']);
});

test('with a key alone no service is said to answer', async () => {
  assert.deepEqual(await page.evaluate(async () => {
    const { ai, screen } = app.state;
    const presets = [{ id: 'polza', label: 'Polza AI', needs_key: true }];
    const said = [];
    app.setState({ screen: 'settings', settingsPage: 'cloud' });
    for (const model of ['', 'a/b']) {
      app.setState({ ai: { ...ai, presets, provider: 'polza', model, keys: [{ provider: 'polza', present: true }] } });
      await app.stateApplied();
      said.push(document.querySelectorAll('[aria-label$="Сейчас считает этот сервис"]').length);
    }
    app.setState({ ai, screen });
    await app.stateApplied();
    return said;
  }), [0, 1]);
});

test('what is chosen while an answer about the services is on its way stays chosen', async () => {
  const shown = () => page.evaluate(async () => {
    await app.stateApplied();
    return [app.state.ai.provider, fake.named('set_config_value').findLast(({ key }) => key === 'ai.provider').value, app.state.aiTestResult];
  });
  const asks = { ai_list_models: "app.loadAiModels('proxyapi')", ai_config: 'app.backend.loadAi()', ai_test: 'app.testAi()' };
  for (const [command, ask] of Object.entries(asks)) {
    await page.evaluate(async ([name, work]) => {
      app.setAiModel('a/b', 'polza');
      app.setState({ aiCloudProvider: 'polza', aiTestResult: '' });
      await app.stateApplied();
      window.before = fake.named(name).length;
      window.told = fake.replies[name] || ['openai/gpt-5-mini'];
      fake.replies[name] = new Promise((done) => { window.answer = done; });
      window.asked = new Function('app', `return ${work}`)(app);
    }, [command, ask]);
    await page.waitForFunction((name) => fake.named(name).length > window.before, command);
    await page.evaluate(async (name) => {
      app.setAiModel('own', 'ollama');
      app.setState({ aiCloudProvider: 'custom' });
      await app.stateApplied();
      fake.replies[name] = { ...window.told, provider: 'ollama' };
      window.answer(window.told);
      await window.asked;
    }, command);
    assert.deepEqual(await shown(), ['ollama', 'ollama', ''], command);
  }
  // Of two lists that were asked for, the last one stands, whichever comes first.
  assert.deepEqual(await page.evaluate(async () => {
    fake.replies.ai_list_models = new Promise((done) => { window.answer = done; });
    const first = app.loadAiModels('proxyapi', true);
    await app.stateApplied();
    fake.replies.ai_list_models = ['own'];
    await app.loadAiModels('custom', true);
    window.answer(['other']);
    await first;
    await app.stateApplied();
    return [app.state.aiModelsFor, app.state.aiModels];
  }), ['custom', ['own']]);
  await page.evaluate(() => {
    for (const name of ['ai_list_models', 'ai_test']) delete fake.replies[name];
    fake.replies.ai_config.provider = 'polza';
    app.setState({ aiCloudProvider: '' });
    return app.backend.loadAi();
  });
});

test('a key is sent after the address that it is for, and a service that keeps its key keeps its address', async () => {
  await page.evaluate(() => {
    fake.calls.length = 0;
    fake.replies.set_config_value = new Promise((done) => { window.written = done; });
    app.setState({ aiBaseDraft: 'http://other' });
  });
  const told = () => page.evaluate(() => fake.calls.map(({ name }) => name).filter((name) => /^(set_|ai_config)/.test(name)));
  await page.evaluate(async () => {
    await app.stateApplied();
    app.commitAiBase();
    app.backend.setLlmKey('custom', 'k');
    await app.stateApplied();
  });
  assert.deepEqual(await told(), ['set_config_value']);
  await page.evaluate(() => window.written(null));
  await page.waitForFunction(() => fake.named('ai_config').length === 2);
  assert.deepEqual((await told()).sort(), ['ai_config', 'ai_config', 'set_config_value', 'set_llm_key']);

  await page.evaluate(() => {
    Object.assign(fake.replies, { set_config_value: null, set_llm_key: { fails: 'связка ключей закрыта' } });
    app.forgetAiService('custom', 'Свой');
  });
  await page.getByRole('button', { name: 'Забыть' }).click();
  await page.getByText('Связка ключей закрыта').first().waitFor();
  assert.equal((await commands('set_config_value')).length, 1);
  // The address that is gone is read anew, after the key's own reading.
  await page.evaluate(() => {
    fake.replies.set_llm_key = null;
    fake.calls.length = 0;
    app.forgetAiService('custom', 'Свой');
  });
  await page.getByRole('button', { name: 'Забыть' }).click();
  await page.getByText('Настройки сервиса стёрты').waitFor();
  assert.deepEqual(await told(), ['set_llm_key', 'ai_config', 'set_config_value', 'ai_config']);
});

test('a question that got no answer goes back into its field', async () => {
  const ask = async (question) => {
    await page.evaluate((text) => app.onAiChatInput({ target: { value: text } }), question);
    await page.evaluate(() => app.submitAiChat());
    await page.waitForFunction(() => app.state.aiRunning && !app.activeJob().aiChatInput);
  };
  await ask('Кто?');
  await page.evaluate((key) => fake.emit('ai:done', { gen: app._aiGen, key, kind: 'chat', ok: false, error: 'сбой', code: 'network' }), RECORD.key);
  await page.waitForFunction(() => app.activeJob().aiChatInput === 'Кто?' && app.state.aiError === 'сбой');
  await ask('Когда?');
  await page.evaluate(() => app.onAiChatInput({ target: { value: 'Уже другое' } }));
  await page.evaluate(() => app.submitAiChat());
  await page.getByText('Дождитесь текущего ответа').waitFor();
  await page.evaluate(() => app.cancelAi());
  assert.equal(await page.evaluate(() => app.activeJob().aiChatInput), 'Уже другое');
  await page.evaluate(() => { app.onAiChatInput({ target: { value: '' } }); app.setState({ aiError: '' }); });
});

test('an edit by the model waits for the user and never overwrites newer text', async () => {
  const edited = () => page.evaluate((key) => {
    const texts = app.activeJob().transcript.map(({ text }) => ({ text: `${text}.`, was: text }));
    fake.emit('ai:done', { gen: app._aiGen, key, kind: 'edit', ok: true, changed: 2, total: 2, utterances: texts });
  }, RECORD.key);
  const texts = () => page.evaluate(() => app.activeJob().transcript.map((line) => line.text));
  const ask = () => page.evaluate(() => app.aiEditTranscript('поставь точки'));

  await edited();  // of a run that began before this window was opened
  assert.deepEqual(await texts(), ['раз', 'два']);
  await page.evaluate(() => app.applyAiEdit());
  assert.deepEqual(await texts(), ['раз.', 'два.']);
  // What the user has corrected since then is taken back first.
  await page.evaluate(() => app.updateLineText(app.activeJob().id, 0, 'раз!', 0, { from: 4, to: 4 }));
  for (const [key, first] of [['z', 'раз.'], ['y', 'раз!'], ['z', 'раз.'], ['z', 'раз']]) {
    await page.keyboard.press(`Control+${key}`);
    assert.equal((await texts())[0], first);
  }
  assert.deepEqual(await texts(), ['раз', 'два']);

  await ask();
  await edited();
  await page.evaluate(() => app.updateLineText(app.activeJob().id, 0, 'моё'));
  await page.evaluate(() => app.applyAiEdit());
  assert.deepEqual(await texts(), ['моё', 'два']);
});

test('a hot key is caught, refused or given up', async () => {
  const capture = (action) => page.evaluate((name) => app.startHotkeyCapture(name)(), action);
  const bound = () => commands('set_hotkey').then((calls) => calls.at(-1));
  const held = () => commands('hold_hotkeys').then((calls) => calls.map((call) => call.held));
  await capture('capture');
  assert.deepEqual((await commands('say')).at(-1), { text: 'Нажмите комбинацию' });
  await page.keyboard.press('Shift+Z');
  await page.getByText('Нужен Ctrl, Alt или Super').waitFor();
  assert.deepEqual(await held(), [false, false, false]);  // the program takes its keys back a while after the last of these
  await page.keyboard.press('Control+Shift+Space');
  await page.getByText('Это сочетание уже стоит на «Диктовка»').waitFor();
  await page.keyboard.press('Pause');
  assert.deepEqual(await bound(), { which: 'capture', combo: 'Pause' });
  await capture('rec_pause');
  await page.evaluate(() => ['OSLeft', 'ShiftLeft', 'F8'].forEach((code) => window.dispatchEvent(new KeyboardEvent('keydown', { code }))));
  assert.deepEqual(await bound(), { which: 'rec_pause', combo: 'shift+super+F8' });
  assert.equal((await held()).at(-1), true);
  await capture('rec_stop');
  await page.keyboard.press('Escape');
  assert.equal(await page.evaluate(() => app.state.dictationCapture), null);
  // Who has gone elsewhere, or was taken there, types into that.
  for (const leave of [() => page.locator('.titlebar').click(), () => page.evaluate(() => fake.emit('navigate', { screen: 'people' }))]) {
    await capture('rec_stop');
    await leave();
    await page.evaluate(() => app.stateApplied());
    await page.keyboard.press('Control+V');
  }
  assert.equal((await bound()).which, 'rec_pause');
  await page.evaluate(() => app.unsetHotkey('capture'));
  assert.deepEqual(await bound(), { which: 'capture', combo: 'none' });
});

test('an opened list closes the others, and Escape the list before the window behind it', async () => {
  const state = () => page.evaluate(() => ['onbMicPop', 'aiSvcPop', 'navDropdownOpen', 'jobSidebarOpen'].map((name) => app.state[name]));
  await page.evaluate(() => {
    app.toggleFlagPop('onbMicPop')();
    app.toggleFlagPop('aiSvcPop')();
    app.setState({ navDropdownOpen: true, jobSidebarOpen: true });
  });
  assert.deepEqual(await state(), [false, true, true, true]);
  await page.keyboard.press('Escape');
  assert.deepEqual(await state(), [false, true, false, true]);
  await page.keyboard.press('Escape');
  await page.evaluate(() => app.closePops());
  assert.deepEqual(await state(), [false, false, false, false]);
});

test('Space in a window that was minimised with the mouse does not minimise it again, and one that closes saves its fields', async () => {
  await page.evaluate(() => app.goSettingsPage('general'));
  const field = page.getByRole('textbox', { name: 'Поиск по настройкам' });
  await field.focus();
  await page.click('[aria-label="Свернуть"]');
  assert.equal(await field.evaluate((element) => element === document.activeElement), true);
  await page.evaluate(() => document.activeElement.blur());
  await page.click('[aria-label="Свернуть"]');
  await page.keyboard.press('Space');
  assert.equal((await commands('window_minimize')).length, 2);
  await field.focus();
  await page.click('[aria-label="Закрыть окно"]');  // a field is written once the focus leaves it
  assert.equal(await field.evaluate((element) => element === document.activeElement), false);
});

test('at most three notices stand, the newest ones', async () => {
  await page.evaluate(() => ['раз', 'два', 'три', 'четыре'].forEach((text) => app.addInfo(text)));
  assert.deepEqual(await page.evaluate(() => app.state.toasts.map((toast) => toast.text)), ['два', 'три', 'четыре']);
});

test('a switch or choice that could not be stored shows what holds', async () => {
  const refused = ['set_config_value', 'set_compression', 'set_watch_enabled', 'set_call_rule', 'remove_call_app', 'set_hotkey'];
  await page.evaluate(async (commands) => {
    for (const name of commands) fake.replies[name] = { fails: 'на диске не осталось места' };
    fake.replies.get_config = { ...fake.replies.get_config, model: { device: 'gpu' }, output: { dest: 'near' } };
    fake.replies.mic_devices = { devices: [], picked: 'headset' };
    fake.replies.ai_config.model = 'stored';
    app.setState({ watchFolder: '/m', obsidianPath: '/half typed' });
    await app.stateApplied();
    app.backend.setConfig('integrations.obsidian.folder', '/half typed');
    app.enableAi(false);
    app.toggleCompress();
    app.toggleWatch();
    app.setDevice('cpu');
    app.setDest('app');
    app.pickMic('');
    app.selectModel('other');
    app.setCallRule(['zoom'], 'off');
    app.removeCallApp(['cpthost']);
    app.storeHotkey('dictate', 'F9', 'F9');
    await app.stateApplied();
  }, refused);
  await page.waitForFunction(() => app.state.device === 'gpu' && app.state.ai.enabled && app.state.ai.model === 'stored');
  await page.waitForFunction(() => !app.state.compressOn && !app.state.watchOn);
  await page.waitForFunction(() => app.state.destMode === 'near' && app.state.onbMicPicked === 'headset' && app.state.backendModels[0].active);
  await page.waitForFunction(() => app.state.callsKnownApps.map(({ rule }) => rule).join() === 'audio,ask');
  await page.waitForFunction(() => app.state.dictationHotkey === 'ctrl+shift+space');
  assert.equal(await page.evaluate(() => app.state.obsidianPath), '/half typed');
  // Whoever turns away from a service must not go on sending it his words unawares.
  await page.evaluate(() => { app.setAiModel('own', 'ollama'); return app.stateApplied(); });
  await page.waitForFunction(() => app.state.ai.provider === 'polza');
  await page.evaluate((commands) => {
    for (const name of commands) delete fake.replies[name];
    fake.replies.ai_config.model = 'a/b';
    return app.backend.loadAi();
  }, refused);
});

test('a question or a failure tells what is true of its case', async () => {
  const said = await page.evaluate(async () => {
    const question = async (ask) => {
      ask();
      await app.stateApplied();
      const { text } = app.state.confirm;
      app.setState({ confirm: null });
      await app.stateApplied();
      return text;
    };
    fake.replies.set_notion_key = { fails: 'Ключ не удалён: хранилище паролей не открыто' };
    await app.saveNotionKey('');
    await app.stateApplied();
    delete fake.replies.set_notion_key;
    const failure = app.state.toasts.at(-1).text;
    const reports = await question(() => app.clearStorage('bugreports', 'Баг-репорты'));
    const inUse = await question(() => app.forgetAiKey());
    app.setState({ aiCloudProvider: 'proxyapi' });
    await app.stateApplied();
    const spare = await question(() => app.forgetAiKey());
    app.setState({ aiCloudProvider: '' });
    return { failure, reports, inUse, spare };
  });
  assert.equal(said.failure, 'Notion: Ключ не удалён: хранилище паролей не открыто');
  assert.match(said.reports, /Вернуть их не получится/);
  assert.deepEqual([said.inUse, said.spare].map((text) => text.includes('перестанут работать')), [true, false]);
});

test('a stored key and an own text go only after a question, and Notion without its key is off', async () => {
  const [asked, done] = await page.evaluate(async () => {
    fake.calls.length = 0;
    app.setState({ notionOn: true });
    const sent = () => fake.calls.map(({ name }) => name).filter((name) => /^(set|ai_prompts)_/.test(name));
    const confirms = [];
    for (const ask of [() => app.forgetNotionKey(), () => app.resetPrompt('key')]) {
      ask();
      await app.stateApplied();
      confirms.push(app.state.confirm.onConfirm);
      app.setState({ confirm: null });
      await app.stateApplied();
    }
    const before = sent();
    for (const confirm of confirms) await confirm();
    await app.stateApplied();
    return [before, sent()];
  });
  assert.deepEqual(asked, []);
  assert.deepEqual(done.sort(), ['ai_prompts_save', 'set_config_value', 'set_notion_key']);
});

test('a removed call program comes back with its old rules', async () => {
  const rules = () => page.evaluate(() => Object.fromEntries(app.state.callsKnownApps.map(({ exe, rule }) => [exe, rule])));
  await page.evaluate(() => app.removeCallApp(['zoom', 'cpthost']));
  assert.deepEqual(await rules(), {});
  await page.getByRole('button', { name: 'Вернуть', exact: true }).click();
  assert.deepEqual(await rules(), { zoom: 'audio', cpthost: 'ask' });
  assert.deepEqual((await commands('set_call_rule')).slice(-2), [{ exes: ['zoom'], rule: 'audio' }, { exes: ['cpthost'], rule: 'ask' }]);
});

test('a prompt that is being written outlives the window, and hidden ones stay hidden when it is saved', async () => {
  const kept = (act) => page.evaluate(async (work) => {
    new Function('app', work)(app);
    await app.stateApplied();
    await app.flushFields();  // as at the close
    return fake.named('set_config_value').findLast(({ key }) => key === 'ui.prompt_draft').value;
  }, act);
  const draft = await kept("app.newPrompt(); app.onPromptField('title')({ target: { value: 'Мой' } })");
  assert.equal(draft.title, 'Мой');
  assert.equal(await kept('app.closePrompt()'), null);
  await page.evaluate((value) => {
    fake.replies.get_config.ui.prompt_draft = value;
    return app.backend.loadInitial();
  }, draft);
  assert.deepEqual(await page.evaluate(() => app.state.aiPromptDraft), draft);
  await page.evaluate(() => app.newPrompt());
  await page.evaluate(() => app.savePrompt());
  assert.deepEqual(await page.evaluate(() => Object.keys(app.state.aiPromptErrors)), ['title', 'body']);
  await page.evaluate(() => {
    app.onPromptField('title')({ target: { value: ' Свой ' } });
    app.onPromptField('body')({ target: { value: 'Перескажи' } });
  });
  await page.evaluate(async () => {
    fake.replies.ai_prompts_save = { fails: 'на диске не осталось места' };
    await app.savePrompt();
    delete fake.replies.ai_prompts_save;
    await app.savePrompt();
  });
  const [, { prompts }] = await commands('ai_prompts_save');
  assert.deepEqual(prompts.map(({ id, title, hidden }) => title || [id, hidden]), [['key', true], 'Свой']);
});

test('back from the settings never leads to a record that is gone', async () => {
  await page.evaluate(() => app.openHistoryJob(app.state.jobs[0].id)());
  await page.evaluate(() => app.goSettingsPage('general'));
  await page.evaluate(() => app.goBackFromSettings());
  assert.equal(await page.evaluate(() => app.state.screen), 'job');
  await page.evaluate(() => app.goSettingsPage('general'));
  await page.evaluate(() => fake.emit('history:removed', { key: '/m/a.mp4' }));
  await page.evaluate(() => app.goBackFromSettings());
  assert.deepEqual(await page.evaluate(() => [app.state.screen, app.state.activeJobId]), ['home', null]);
  assert.deepEqual(errors(), []);
});
