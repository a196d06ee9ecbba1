// The dialog that connects a language model over a record.
import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import test, { after, before } from 'node:test';
import { offeredModel } from '../../ui/src/language-models.js';
import { aiWhere, hardwareHint, lmStudioLine, localModelRows, ollamaLine } from '../../ui/src/vals-ai-setup.js';
import { openPage } from './app-page.mjs';
import { record } from './job-page.mjs';
import { SETTINGS_REPLIES } from './settings-page.mjs';

const AXE = new URL('../../node_modules/axe-core/axe.min.js', import.meta.url);
const AI = { ...SETTINGS_REPLIES.ai_config, provider: 'ollama', model: '', keys: [], ollama: { reachable: true, installed: true, model: '' } };

test('the machine and the local servers are described as they are', () => {
  const hint = (onbHw) => hardwareHint({ onbHw }, 'Потянет', 'проще подключить ключ.');
  assert.equal(hint(null), '');
  assert.equal(hint({ local_ok: true, gpu: '', vram_label: '' }), 'Потянет: видеокарта найдена. Ключ и оплата не нужны.');
  assert.equal(hint({ gpu: '', ram_label: '8,0 ГБ' }),
    'Подходящей видеокарты не нашли, 8,0 ГБ памяти. Локальная модель будет думать долго — проще подключить ключ.');
  const ollama = (state, more) => ollamaLine({ ai: { ollama: state }, ...more }).text;
  assert.equal(ollama({ reachable: true, model: 'qwen3:4b' }), 'Ollama на месте, модель: qwen3:4b');
  assert.equal(ollama({ installed: true }, { aiOllamaWaking: true }), 'Запускаю Ollama…');
  assert.equal(ollama({ installed: true }), 'Ollama установлена, но не запущена');
  const studio = (aiModelsFor, aiModels) => lmStudioLine({ aiModels, aiModelsFor }, 'lmstudio').text;
  assert.match(studio('polza', ['a']), /^В LM Studio: вкладка Developer/);
  assert.equal(studio('lmstudio', ['a', 'b']), 'LM Studio на месте, загружено моделей: 2');
  assert.equal(lmStudioLine({ aiModels: [], aiModelsFor: 'lmstudio', aiModelsError: 'Адрес не такой' }, 'lmstudio').text, 'Адрес не такой');
  const items = [{ id: 'a', fits: true, download_label: '2,3 ГБ' }, { id: 'b', fits: true, installed: true }, { id: 'c', download_label: '9 ГБ' }];
  assert.deepEqual(localModelRows({ ai: AI, ollamaCatalog: { items, others: [{ id: 'own' }] } }).map(({ id, size, installed }) => [id, size, installed]),
    [['a', '2,3 ГБ', false], ['b', 'уже стоит', true], ['c', 'памяти впритык', false], ['own', undefined, true]]);
});

test("the user's service is shown as the choice, not what would suit the machine", () => {
  const where = (ai, chosen) => aiWhere({ ai: { ...AI, ...ai }, onbHw: { local_ok: true }, aiWhere: chosen });
  // Its key may be unreadable for now, or its model still on its way.
  const cloud = { provider: 'polza', model: 'a/b', keys: [] };
  assert.deepEqual([where(cloud), where(cloud, 'local'), where({ ...cloud, model: '' })], ['cloud', 'local', 'local']);
  assert.deepEqual([{ ollama: {} }, { provider: 'lmstudio', model: 'a' }, { provider: 'polza' }].map((ai) => aiWhere({ ai: { ...AI, ...ai } })),
    ['local', 'local', 'cloud']);
  // Beside a local model `model` may still be what a cloud service answered with before.
  const offered = (model) => offeredModel({ ...AI, model, picked_by: { polza: ['a', 'b'] } }, 'polza');
  assert.deepEqual([offered('b'), offered('of another service'), offered('')], ['b', 'a', 'a']);
});

let tools;
let page;
before(async () => {
  tools = await openPage({
    ...SETTINGS_REPLIES, ai_config: { ...AI, provider: 'polza' }, hw_probe: { local_ok: false, gpu: '', ram_label: '8,0 ГБ' }, ai_test: { message: 'Ключ подошёл, моделей: 240' },
    history_page: { items: [record({})], total: 1, nextCursor: null },
  });
  page = tools.page;
  await page.waitForFunction(() => app.state.ai);
});
after(() => tools.close());

const button = (name) => page.getByRole('dialog').getByRole('button', { name });
const written = () => page.evaluate(() => {
  const values = fake.named('set_config_value').map(({ key, value }) => [key, value]);
  fake.calls.length = 0;
  return values;
});

test('a key makes a cloud service ready, and only then the dialog leads back', async () => {
  await page.evaluate(() => app.openAiSetup());
  // A weak machine is advised to use the cloud, and "on" takes the advice.
  await page.getByRole('radio', { name: 'В облаке', checked: true }).waitFor();
  await written();
  await button('Дальше').click();
  assert.deepEqual(await written(), []);
  assert.ok(await button('Вернуться к записи').isDisabled());

  await page.getByRole('radio', { name: 'ProxyAPI' }).click();
  await page.evaluate((ai) => { fake.replies.ai_config = ai; },
    { ...AI, picked_by: {}, keys: [{ provider: 'proxyapi', present: true, tail: '4f9c' }] });
  await page.getByLabel('Ключ доступа', { exact: true }).fill(' sk-secret-4f9c ');
  await page.keyboard.press('Enter');
  await page.getByText('Ключ подошёл, моделей: 240').waitFor();
  await page.keyboard.type('x');  // the field still has the focus, but shows no key that could be changed
  assert.deepEqual(await page.evaluate(() => [fake.named('set_llm_key'), fake.named('ai_test')]),
    [[{ provider: 'proxyapi', key: 'sk-secret-4f9c' }], [{ provider: 'proxyapi', baseUrl: null, model: 'deepseek/model-59' }]]);
  const field = page.getByLabel('Ключ доступа', { exact: true });
  assert.equal(await field.inputValue(), '••••••••••••4f9c');
  // Looking into the field doesn't lose the stored key.
  await field.click();
  assert.equal(await field.inputValue(), '');
  await field.blur();
  assert.equal(await field.inputValue(), '••••••••••••4f9c');

  await button('Модель').click();
  await page.getByRole('option', { name: 'Ещё 220 — в настройках' }).waitFor();
  await page.keyboard.press('Escape');
  await page.evaluate(await readFile(AXE, 'utf8'));
  assert.deepEqual(await page.evaluate(async () => (await axe.run('[role=dialog]', { rules: { 'color-contrast': { enabled: false } } }))
    .violations.map(({ id, nodes }) => `${id}: ${nodes[0].html}`)), []);
  await written();
  await button('Вернуться к записи').click();
  assert.equal(await page.getByRole('dialog').count(), 0);
  assert.deepEqual(await written(), [['ai.model', 'deepseek/model-59'], ['ai.provider', 'proxyapi']]);
});

test('a cloud model that is chosen is asked whether it answers', async () => {
  await page.evaluate(() => {
    fake.calls.length = 0;
    return app.onbPickCloudModel('openai/model-1');
  });
  assert.deepEqual(await page.evaluate(() => fake.named('ai_test').map(({ model }) => model)), ['openai/model-1']);
});

test('a local model is downloaded by choosing it, and the dialog waits for it', async () => {
  await page.evaluate((ai) => { fake.replies.ai_config = ai; app.openAiSetup(); }, AI);
  await page.getByRole('radio', { name: 'Локально' }).click();
  await button('Дальше').click();
  await written();
  await button('Модель').click();
  await page.getByRole('option', { name: 'Qwen3 4B Instruct' }).click();
  assert.deepEqual(await page.evaluate(() => fake.named('ollama_pull')), [{ model: 'qwen3:4b' }]);
  assert.deepEqual(await written(), [['ai.ollama.model', 'qwen3:4b']]);
  assert.ok(await button('Вернуться к записи').isDisabled());
  await page.evaluate((ai) => {
    fake.replies.ai_config = { ...ai, ollama: { ...ai.ollama, model: 'qwen3:4b' } };
    fake.emit('ollama:pull-done', { model: 'qwen3:4b', ok: true });
  }, AI);
  await button('Вернуться к записи').click();
  assert.deepEqual(tools.problems, []);
});

/** Operates each control of the page's part that `opens` lead to, and of what opens from it; tells which ones changed who answers. */
async function walk(opens) {
  const start = { ...app.state };
  const seen = { looks: 0, choices: [], wrong: [] };
  const settle = async () => { for (let i = 0; i < 3; i += 1) await app.stateApplied(); };
  const nameOf = (one) => one.getAttribute('aria-label') || one.textContent.trim();
  const controls = () => [...document.querySelectorAll(':is(.spanel, .side, .shade, .wiz, .mlist) :is(button, input), [role=option]')]
    .filter((one) => one.checkVisibility() && !one.disabled);
  const named = (name) => controls().find((one) => nameOf(one) === name);
  const isChoice = (one) => /^(own|large|openai|qwen|gpt|Qwen3|Gemma|Сделать конспект|Вернуться к записи)/.test(one.textContent.trim());
  const answers = () => {
    const { provider, model, ollama } = app.state.ai;
    return JSON.stringify([provider, model, ollama.model, fake.named('ai_summarize').length]);
  };
  const operate = async (one) => {
    if (one.localName === 'input') {
      one.focus();
      one.value = 'x';
      one.dispatchEvent(new Event('input', { bubbles: true }));
      one.blur();
    } else {
      one.click();
    }
    await settle();
  };
  const visit = async ([open, ...names]) => {
    app.setState({ ...start });
    await settle();
    new Function('app', open)(app);
    await settle();
    for (const name of names) await operate(named(name));
  };
  const look = async (path) => {
    await visit(path);
    const before = new Set(controls().map(nameOf));
    for (const name of before) {
      await visit(path);
      const one = named(name);
      if (!one) continue;
      const known = answers();
      const choice = isChoice(one);
      await operate(one);
      if (!choice) seen.looks += 1;
      if (known !== answers()) seen[choice ? 'choices' : 'wrong'].push([...path, name].join(' > '));
      if (!choice && path.length === 1 && controls().some((control) => !before.has(nameOf(control)))) await look([...path, name]);
    }
  };
  for (const open of opens) await look([open]);
  return seen;
}

test('only choosing a model, or the end of the dialog, changes who answers', async () => {
  // Ollama answers; a cloud service and another program on this computer could.
  await page.evaluate(async (ai) => {
    fake.replies.ai_config = ai;
    fake.replies.ai_list_models = ['openai/gpt-5-mini', 'qwen/qwen3-max'];
    await app.backend.loadAi();
    app.setState({ aiOptAutostart: true });
    await app.stateApplied();
  }, { ...AI, picked_by: {}, keys: [{ provider: 'polza', present: true }], ollama: { ...AI.ollama, model: 'own', models: ['own', 'large'] } });
  const record = 'app.openHistoryJob(app.state.jobs[0].id)()';
  const { looks, choices, wrong } = await page.evaluate(walk, [
    "app.goSettingsPage('cloud')", "app.goSettingsPage('models')", "app.goSettingsPage('models'); app.pickLocalProvider('lmstudio')",
    'app.openAiSetup()', ...['local', 'cloud'].flatMap((aiWhere) => [
      `app.openAiSetup(); app.setState({ aiSetupStep: 'how', aiWhere: '${aiWhere}' })`,
      `app.setState({ onboardingOpen: true, onbStep: 'ai', onbFeatures: { ai: true }, aiWhere: '${aiWhere}' })`,
    ]), `${record}; app.setAiMode('summary')`, `${record}; app.setAiMode('chat')`,
  ]);
  assert.deepEqual(wrong, []);
  assert.ok(looks > 100 && choices.length > 5, `${looks} looks, ${choices.length} choices`);
});

test('a refused key is told once, where it stands, and with another one the models are asked for again', async () => {
  const refusal = 'Ключ не принят (401)';
  await page.evaluate(async ([ai, error]) => {
    Object.assign(fake.replies, { ai_config: ai, ai_balance: { ok: false, error }, ai_list_models: { fails: error } });
    app.setState({ aiCloudProvider: '', aiModels: [], aiModelsFor: '' });
    await app.backend.loadAi();
    app.goSettingsPage('cloud');
  }, [{ ...AI, provider: 'polza', picked_by: {}, keys: [{ provider: 'polza', present: true }] }, refusal]);
  const model = page.getByRole('button', { name: 'Модель: Не выбрана' });
  await page.getByText(refusal).waitFor();
  await model.click();
  await page.getByLabel('Название модели').waitFor();
  assert.equal(await page.getByText(refusal).count(), 1);
  await page.evaluate(() => {
    fake.replies.ai_list_models = { fails: 'Сервер не знает такого адреса (404)' };
    app.loadAiModels('polza', true);
  });
  await page.getByText('Сервер не знает такого адреса (404)').waitFor();
  // Who needs no key tells of himself.
  await page.evaluate((error) => {
    fake.replies.ai_list_models = { fails: error };
    app.goSettingsPage('models');
    app.loadAiModels('ollama', true);
  }, refusal);
  await page.getByText(refusal).waitFor();
  await page.evaluate(() => {
    app.goSettingsPage('cloud');
    fake.replies.ai_balance = { ok: true };
  });
  await page.getByRole('button', { name: 'Проверить заново' }).click();
  await model.waitFor();
  assert.equal(await page.getByText(refusal).count(), 0);
});

test('a tick chooses while nobody answers, a look never does, and the way back to the cloud leads to the last service', async () => {
  await page.evaluate(async (ai) => {
    fake.replies.ai_config = ai;
    fake.replies.ai_list_models = ['openai/gpt-5-mini', 'small', 'large'];
    app.setState({ aiCloudProvider: '', aiModels: [], aiModelsFor: '' });
    await app.backend.loadAi();
    app.goSettingsPage('cloud');
    app.pickCloudProvider('proxyapi');
  }, { ...AI, picked_by: {}, keys: ['polza', 'proxyapi'].map((provider) => ({ provider, present: true })) });
  await written();
  const tick = async (model) => {
    await page.getByRole('checkbox', { name: `Показывать в AI-чате: ${model}` }).click();
    return (await written()).slice(1);
  };
  await page.getByRole('button', { name: 'Модель: Не выбрана' }).click();
  await page.getByRole('checkbox', { checked: true }).waitFor();
  assert.deepEqual(await written(), [['ai.picked.proxyapi', ['openai/gpt-5-mini']]]);
  await page.getByText('Отметили 1 модель').waitFor();
  assert.deepEqual(await tick('small'), [['ai.model', 'small'], ['ai.provider', 'proxyapi']]);
  await page.getByRole('button', { name: 'Модель: small' }).waitFor();
  assert.deepEqual(await tick('large'), []);
  await page.evaluate(() => app.enableAi(false));
  await written();
  await tick('large');
  assert.deepEqual(await tick('large'), [], 'who has switched the assistant off ticks for later');
  await page.evaluate(() => app.enableAi(true));
  await written();

  assert.equal(await page.evaluate(async () => {
    app.setAiModel('own', 'ollama');
    app.openAiSetup();
    await app.stateApplied();
    return app.cloudProvider();
  }), 'proxyapi');
  assert.deepEqual((await written()).filter(([key]) => key === 'ai.last_cloud'), [['ai.last_cloud', 'proxyapi']]);
});
