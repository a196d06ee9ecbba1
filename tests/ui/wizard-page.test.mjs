// The first-run wizard in the browser: the road to a working recogniser, and every step by eye, keyboard and screen reader.
import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import test from 'node:test';
import { openPage, resize } from './app-page.mjs';
import { SETTINGS_REPLIES } from './settings-page.mjs';

const AXE = new URL('../../node_modules/axe-core/axe.min.js', import.meta.url);
const NOTHING = { asr: false, diar: false, ffmpeg: true, ytdlp: false };
const ALL = { asr: true, diar: true, ffmpeg: true, ytdlp: true };
const PARAKEET = 'dornvik/parakeet-tdt-0.6b-v3-onnx';
const GIGAAM = 'velmora/gigaam-v4-rnnt-onnx';
const MODELS = [
  { repo: PARAKEET, label: 'Parakeet TDT 0.6b v3 — самая быстрая', size_mb: 600 },
  { repo: GIGAAM, label: 'GigaAM v4 — лучшее качество', size_mb: 276, active: true, recommended: true },
];
const FIRST_RUN = {
  onboarding_status: { needed: true, returning: false, platform: 'linux', components: NOTHING, gpu: { name: 'Intel Core i7' } },
  models_status: NOTHING, list_models: MODELS,
};

async function openWizard(t, replies) {
  const tools = await openPage({ ...FIRST_RUN, ...replies });
  t.after(() => tools.close());
  await tools.page.waitForSelector('.wiz');
  return tools;
}

test('choose a model, download it, measure it, begin', async (t) => {
  const { page, problems } = await openWizard(t, {});
  const button = (name) => page.getByRole('button', { name });
  const calls = (name) => page.evaluate((command) => fake.named(command), name);
  const emit = (event, payload) => page.evaluate(([name, data]) => fake.emit(name, data), [event, payload]);

  await button('Модель распознавания: GigaAM v4').click();
  await page.getByRole('option', { name: 'Parakeet' }).click();
  await button('Скачать · 699 МБ').waitFor();
  await emit('models:done', { ok: false, error: 'нет места' });
  await page.waitForFunction(() => fake.named('say').at(-1)?.text === 'Нет места');  // a screen reader hears it
  await button('Дальше').click();
  await page.getByText('Скачиваем модели').waitFor();
  assert.equal((await calls('download_models')).length, 1);
  // Who touched no tile gets what the screen showed.
  assert.deepEqual((await calls('set_config_value')).map(({ key, value }) => [key, value]),
    [['model.asr_model', PARAKEET], ['dictation.enabled', false], ['calls.enabled', false], ['ai.enabled', false]]);

  await emit('models:progress', { part: 'asr', file: 'encoder', done: 41, total: 100 });
  await page.getByText('Parakeet TDT 0.6b v3 — 41%').waitFor();
  await emit('models:done', { ok: false, offline: true });
  await page.locator('.finish', { hasText: /^.*Скачиваем модели.*Нет интернета — жду связи/ }).waitFor();
  await emit('models:done', { ok: false, error: 'модель распознавания речи: нет связи' });
  await page.getByRole('alert').getByText('Модель распознавания речи: нет связи').waitFor();
  await button('Повторить').click();
  assert.equal((await calls('download_models')).length, 2);

  await page.evaluate(([ready, models]) => Object.assign(fake.replies, {
    models_status: ready, list_models: models, bench_status: { seconds: 30, saved: { rows: [] } },
  }), [ALL, MODELS.map((model) => ({ ...model, active: model.repo === PARAKEET, downloaded: model.repo === PARAKEET }))]);
  // All that is needed is there before the last download ends.
  await emit('models:progress', { part: 'ytdlp', file: 'yt-dlp', done: 1, total: 100 });
  await page.getByRole('heading', { name: 'Всё готово' }).waitFor();
  await button('Замерить').click();
  await page.waitForFunction(() => fake.named('bench_run').length);
  assert.deepEqual(await calls('bench_run'), [{ repos: [PARAKEET] }]);
  await emit('models:done', { ok: true });
  await page.waitForFunction(() => fake.named('say').some(({ text }) => text === 'Компоненты обработки готовы'));
  assert.equal((await calls('say')).some(({ text }) => text.includes('Файлы уже')), false);  // home is behind
  await emit('bench:row', { repo: PARAKEET, x: 9, phrase: 4.2 });
  await emit('bench:done', {});
  await page.waitForFunction(() => fake.named('say').some(({ text }) => /^Час.записи[^]+Диктовка: текст через.~4/.test(text)));

  // The lighter model is a click away, and is measured as soon as it has come.
  await button('Быстрее: GigaAM v4 · 276 МБ').click();
  await page.getByRole('heading', { name: 'Скачиваем модель' }).waitFor();
  await page.waitForFunction(() => document.activeElement.matches('.wiz'));  // the pressed button is gone
  assert.deepEqual(await calls('download_model'), [{ repo: GIGAAM }]);
  await page.evaluate((models) => { fake.replies.list_models = models; }, MODELS.map((model) => ({ ...model, downloaded: true })));
  await emit('models:done', { ok: true, repo: GIGAAM });
  await page.waitForFunction(() => fake.named('bench_run').length === 2);
  await emit('bench:row', { repo: GIGAAM, x: 49, phrase: 0.2 });
  await emit('bench:done', {});
  await page.getByRole('heading', { name: 'Час записи — за 1 мин 13 с' }).waitFor();
  assert.equal(await button('Быстрее').count(), 0);
  await button('Завершить настройку').click();
  await page.waitForSelector('.wiz', { state: 'detached' });
  assert.equal((await calls('onboarding_finish')).length, 1);
  await page.getByPlaceholder('Вставьте ссылку на видео или аудио').click();
  await page.evaluate(() => app.restartOnboarding());
  await page.getByText('настроенное останется как есть').waitFor();
  assert.deepEqual(problems, []);
});

test('who only gives a key has a model that answers when the wizard ends, and not before', async (t) => {
  const ai = { ...SETTINGS_REPLIES.ai_config, provider: 'polza', model: '', keys: [], picked_by: {}, ollama: {} };
  const { page, problems } = await openWizard(t, { ai_config: ai, ai_list_models: ['qwen/qwen3-max', 'deepseek/deepseek-chat'], ai_test: { message: 'Ключ подошёл' } });
  const chosen = () => page.evaluate(() => fake.named('set_config_value').filter(({ key }) => /^ai.*(model|provider)$/.test(key))
    .map(({ key, value }) => [key, value]));
  await page.evaluate((withKey) => {
    fake.replies.ai_config = withKey;
    app.setState({ onbStep: 'ai', onbFeatures: { ai: true } });
  }, { ...ai, keys: [{ provider: 'polza', present: true }] });
  await page.getByLabel('Ключ доступа', { exact: true }).fill('sk');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Модель: deepseek/deepseek-chat' }).waitFor();
  await page.evaluate(() => app.setState({ onbStep: 'done' }));
  await page.getByText('deepseek/deepseek-chat').waitFor();
  assert.deepEqual(await chosen(), []);
  await page.getByRole('button', { name: 'Завершить настройку' }).click();
  await page.waitForSelector('.wiz', { state: 'detached' });
  assert.deepEqual(await chosen(), [['ai.model', 'deepseek/deepseek-chat']]);
  assert.deepEqual(problems, []);
});

const crooked = () => {
  const found = [];
  for (const box of document.querySelectorAll('.wiz, .wbody')) if (box.scrollWidth > box.clientWidth) found.push(`${box.className} scrolls sideways`);
  for (const box of document.querySelectorAll('.wiz .box, .wiz .tile, .wiz .pills, .whead, .wfoot')) {
    const edge = box.getBoundingClientRect().right + 1;
    for (const part of box.querySelectorAll('button, input, span, p')) {
      if (part.getBoundingClientRect().right > edge) found.push(`${part.className} "${part.textContent.slice(0, 30)}" leaves ${box.className}`);
    }
  }
  const [steps, downloads] = ['.steps', '.dlb'].map((name) => document.querySelector(name)?.getBoundingClientRect());
  if (steps && downloads && steps.right > downloads.left) found.push('the downloads lie over the steps');
  return found;
};

const axe = async () => {
  const { violations } = await window.axe.run('.frame', { resultTypes: ['violations'], rules: { 'color-contrast': { enabled: false } } });
  return violations.flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html.slice(0, 160)}`));
};

test('every step fits from 480 to 1360 and names its controls', async (t) => {
  const { page, problems } = await openWizard(t, {
    ...SETTINGS_REPLIES, hw_probe: { local_ok: true, gpu: 'NVIDIA GeForce RTX 4070', vram_label: '12 ГБ', ram_label: '32 ГБ' },
    platform_info: { os: 'macos', calls: true, dictation: true, gpuChoice: false },
    list_permissions: ['microphone', 'accessibility', 'screen'].map((id) => ({ id, granted: id !== 'screen', purpose: 'Нужен диктовке.', how: 'Включите Korvel в настройках.' })),
  });
  await page.evaluate(await readFile(AXE, 'utf8'));
  await page.evaluate(() => app.setState({ onbFeatures: { dict: true, calls: true, ai: true }, onbDlStarted: true, lineGone: true }));
  const steps = ['Что настроить', 'Нужны три разрешения', 'Диктовка в любом окне', 'Созвоны запишутся сами', 'Где думать нейросети', 'Почти готово'];
  for (const title of steps) {
    await page.getByRole('heading', { name: title }).waitFor();
    await page.waitForFunction(() => {  // a new step is read out
      const { activeElement: wizard } = document;
      const [heading, lead] = document.querySelector('.wiz .head').children;
      return wizard.ariaLabel === heading.textContent && document.getElementById(wizard.getAttribute('aria-describedby')) === lead;
    });
    for (const width of [480, 680, 899, 1024, 1360]) {
      await resize(page, width, 700);
      assert.deepEqual(await page.evaluate(crooked), [], `${title} at ${width}`);
    }
    assert.deepEqual(await page.evaluate(axe), [], title);
    // The list of each step, by keyboard alone.
    const opener = page.locator('.plist > button').first();
    if (await opener.count()) {
      await opener.press('Enter');
      await page.keyboard.press('ArrowDown');
      assert.equal(await page.evaluate(() => document.activeElement.getAttribute('role')), 'option', title);
      assert.deepEqual(await page.evaluate(axe), [], `${title}, list`);
      await page.keyboard.press('Escape');
      assert.equal(await page.locator('.plist > .pop').count(), 0);
      assert.ok(await opener.evaluate((element) => element === document.activeElement));
    }
    // The next step's heading is waited for, not the browser's word for the key: that is lost now and then with the button.
    if (title !== steps.at(-1)) page.locator('.wfoot button').last().press('Enter').catch(() => {});
  }
  assert.deepEqual(problems, []);
});

test('calls need a program, and what the title bar opens stands over the wizard', async (t) => {
  const { page } = await openWizard(t, { ...SETTINGS_REPLIES, ai_config: { ...SETTINGS_REPLIES.ai_config, enabled: false } });
  await page.waitForFunction(() => app.state.ai);
  await page.getByText('AI-обработка текста').click();
  assert.equal(await page.evaluate(() => app.state.ai.enabled), true);  // else the assistant would still ask to be connected
  await page.evaluate(async () => {
    app.setState({ onbStep: 'dict', onbFeatures: { calls: true, dict: true }, callsKnownApps: [{ exe: 'zoom', title: 'Zoom', rule: 'off', on: false }] });
    await app.stateApplied();
  });
  await page.getByRole('button', { name: 'Мне это не нужно' }).click();
  await page.getByRole('heading', { name: 'Созвоны запишутся сами' }).waitFor();
  assert.equal(await page.evaluate(() => app._micOn), true);  // its level stands here now
  await page.evaluate(() => app.onbToggleFeature('dict'));
  await resize(page, 1024, 600);
  await page.getByRole('button', { name: 'Дальше' }).click();
  const refusal = page.getByText('Отметьте хотя бы одну программу');
  await refusal.waitFor();
  assert.ok(await refusal.evaluate((text) => text.getBoundingClientRect().bottom < document.querySelector('.wfoot').offsetTop));
  await page.getByRole('button', { name: 'Программы для встреч' }).click();
  await page.getByRole('option', { name: 'Zoom' }).click();
  assert.deepEqual(await page.evaluate(() => fake.named('set_call_rule')), [{ exes: ['zoom'], rule: 'ask' }]);
  // A browser among them would film the screen whenever a page listens.
  assert.deepEqual(await page.evaluate(async () => {
    app.setState({ onbCallRule: 'video' });
    await app.stateApplied();
    app.addCallsApp('firefox');
    return fake.named('set_call_rule').at(-1);
  }), { exes: ['firefox'], rule: 'ask' });
  await page.getByRole('button', { name: 'Сообщить о проблеме' }).click();
  await page.getByRole('dialog', { name: 'Сообщить о проблеме' }).getByRole('button', { name: 'Закрыть' }).click();
  await page.getByRole('button', { name: 'Мне это не нужно' }).click();
  await page.getByRole('heading', { name: 'Почти готово' }).waitFor();
  await page.getByText('Дальше рабочий стол спросит об удалённом взаимодействии').waitFor();
  assert.deepEqual(await page.evaluate(() => fake.named('set_config_value').at(-1)), { key: 'calls.enabled', value: false });

  // A full disk keeps it open: nothing would listen behind it.
  assert.equal(await page.evaluate(async () => {
    fake.replies.onboarding_skip = { fails: 'нет места' };
    await app.onbFinish();
    delete fake.replies.onboarding_skip;
    fake.calls.length = 0;
    return app.state.onboardingOpen;
  }), true);

  // Opened again from the settings, it ends with its window: what is set up must work on in the tray.
  for (const restarts of [false, true]) {
    await page.evaluate(async (forPermissions) => {
      await app.restartOnboarding();
      if (forPermissions) await app.onbRestart();  // after that it goes on
      await app.stateApplied();
      app._closingRequest = null;
      fake.emit('ui:close-requested', { requestId: Number(forPermissions) });
    }, restarts);
    await page.waitForFunction((id) => fake.named('ui_close_ready').at(-1)?.requestId === id, Number(restarts));
    assert.equal((await page.evaluate(() => fake.named('onboarding_skip'))).length, 1);
  }
});
