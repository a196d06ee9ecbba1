// Every page of the settings in the browser: nothing sticks out, every control has a name, every change arrives as its command.
import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import test, { after, before } from 'node:test';
import { openPage, resize } from './app-page.mjs';
import { PAGES, openSettings } from './settings-page.mjs';

const AXE = new URL('../../node_modules/axe-core/axe.min.js', import.meta.url);
const WIDTHS = [680, 767, 899, 1079, 1080, 1360, 1600];

let tools;
let page;
before(async () => {
  tools = await openSettings();
  page = tools.page;
});
after(() => tools.close());

/** Boxes that scroll sideways, and texts cut without an ellipsis or sticking out of their card. */
const crooked = () => {
  const found = [];
  const visible = (element) => element.getClientRects().length && getComputedStyle(element).visibility !== 'hidden';
  for (const box of document.querySelectorAll('.frame, main, .sets, .spage, .sitems')) {
    if (visible(box) && box.scrollWidth > box.clientWidth + 1) found.push(`${box.className} scrolls sideways`);
  }
  for (const card of document.querySelectorAll('.card, .pcard, .path, .segbar')) {
    const edge = card.getBoundingClientRect().right + 1;
    for (const part of card.querySelectorAll('button, input, .ttl, .dsc, .note, .badge, .v')) {
      if (!visible(part)) continue;
      const { right, width } = part.getBoundingClientRect();
      const name = `${part.className} "${part.textContent.slice(0, 30)}"`;
      if (right > edge) found.push(`${name} leaves its box`);
      const style = getComputedStyle(part);
      if (part.tagName !== 'INPUT' && style.textOverflow !== 'ellipsis' && part.scrollWidth > width + 2) {
        found.push(`${name} has no room for its text`);
      }
    }
  }
  return found;
};

test('the icons of other programs are asked for with the first page that shows them', async () => {
  const asked = () => page.evaluate(() => window.fake.named('app_icons').flatMap(({ exes }) => exes));
  await tools.show('general');
  await page.evaluate(() => app.setState({ callsOn: false }));
  await tools.show('calls');
  assert.deepEqual(await asked(), []);
  await tools.show('integrations');
  assert.deepEqual(await asked(), ['obsidian.exe', 'notion.exe', 'n8n']);
  await page.evaluate(() => app.setState({ callsOn: true }));
});

test('no page is cut off or scrolls sideways from 680 to 1600 wide', async () => {
  for (const width of WIDTHS) {
    await resize(page, width, 700);
    for (const key of PAGES) {
      await tools.show(key);
      assert.deepEqual(await page.evaluate(crooked), [], `${key} at ${width}`);
    }
    assert.equal(await page.locator('.pickbtn').isVisible(), width < 1080);
  }
  assert.ok(await page.locator('.sitems').evaluate((menu) => menu.scrollHeight > menu.clientHeight && menu.offsetWidth > menu.clientWidth),
    'a bar tells that the menu goes on');
  await resize(page, 1360, 900);
  assert.deepEqual(tools.problems, []);
});

test('a page is found by each of its titles, with or without the dots of «ё»', async () => {
  for (const key of PAGES) {
    await tools.show(key);
    const lost = await page.evaluate(async (current) => {
      const titles = [...document.querySelectorAll('.spage [class=ttl], .spage [class=cap]')].map((title) => title.textContent);
      const missing = [];
      for (const query of titles.flatMap((title) => [title, title.replaceAll('ё', 'е')])) {
        app.setState({ settingsQuery: query });
        await app.stateApplied();
        if (!document.getElementById(`settings-nav-${current}`)) missing.push(query);
      }
      app.setState({ settingsQuery: '' });
      return missing;
    }, key);
    assert.deepEqual(lost, [], key);
  }
});

test('every control has a role, a name and a place in the tab order', async () => {
  await page.evaluate(await readFile(AXE, 'utf8'));
  for (const key of PAGES) {
    await tools.show(key);
    const violations = await page.evaluate(async () => {
      const rules = ['button-name', 'label', 'aria-allowed-attr', 'aria-required-attr', 'aria-required-children', 'aria-required-parent',
        'aria-valid-attr-value', 'aria-input-field-name', 'aria-toggle-field-name', 'duplicate-id-aria', 'nested-interactive', 'image-alt', 'svg-img-alt'];
      const { violations: all } = await window.axe.run('main', { runOnly: { type: 'rule', values: rules } });
      return all.flatMap(({ id, nodes }) => nodes.map((node) => `${id}: ${node.html.slice(0, 160)}`));
    });
    assert.deepEqual(violations, [], key);
    // Of a row of radio buttons one is a stop, and arrows lead on from there.
    const unreachable = await page.evaluate(() => [...document.querySelectorAll('.spage button:not(:disabled), .spage input')]
      .filter((element) => element.tabIndex < 0 && !element.closest('[role="radiogroup"]')?.querySelector('[tabindex="0"]')).map((element) => element.outerHTML.slice(0, 100)));
    assert.deepEqual(unreachable, [], key);
  }
});

const set = (key, value) => ['set_config_value', { key, value }];
const radio = (name) => `[role="radio"]:text-is("${name}")`;
const toggle = (name) => `[role="switch"][aria-label="${name}"]`;

// page: [what is clicked, the commands that follow]
const CLICKS = {
  general: [
    [radio('Рядом с исходником'), set('output.dest', 'near'), set('output.kb_enabled', false)],
    [toggle('Перемещать исходник в корзину после обработки'), set('output.delete_source_after_success', true)],
    [toggle('Автозапуск'), ['set_autostart', { enabled: false }]],
    [toggle('Анимация фона'), set('ui.background_animation', false)],
    [toggle('Обновляться автоматически'), set('update.auto', true), ['check_update_now', {}]],
  ],
  hotkeys: [['[title="Снять клавишу"] >> nth=0', ['set_hotkey', { which: 'rec_pause', combo: '' }]]],
  audio: [
    [toggle('Убирать шум микрофона'), set('calls.clean_mic', false)], [radio('Плашка на экране'), set('calls.indicator', 'float')],
  ],
  calls: [
    ['[aria-label="Zoom"] >> text=Спрашивать', ['set_call_rule', { exes: ['zoom.exe', 'cpthost.exe'], rule: 'ask' }]],
    ['[aria-label="Убрать Slack из списка"]', ['remove_call_app', { exes: ['slack.exe'] }]],
    [toggle('Записывать звонки'), ['set_calls_enabled', { enabled: false }]],
  ],
  recording: [
    ['[role="radio"]:has-text("720p")', set('recording.quality', '720p')], [toggle('Быстрая запись'), set('recording.one_file', true)],
    [toggle('Начинать запись сразу после выделения области'), set('recording.region_instant', false)],
    ['text=Записать область…', ['rec_show_region', {}]],
  ],
  dictation: [
    [radio('Удержанием'), set('dictation.mode', 'hold')], ['text=Разрешить', ['request_permission', { id: 'accessibility' }]], [toggle('Голосовой ввод'), ['set_dictation_enabled', { enabled: false }]],
  ],
  transcription: [
    ['[title="GigaAM v3: сделать активной"]', set('model.asr_model', 'gigaam-v3')], [radio('CPU'), set('model.device', 'cpu')],
    ['[title="Удалить Whisper base"]', ['delete_model', { repo: 'whisper-base' }]],
  ],
  speakers: [[toggle('Узнавать знакомые голоса'), set('speakers.recognize_saved', false)]],
  prompts: [
    ['[aria-label^="Ключевые моменты: сделать"]', set('ai.default_prompt', 'key')], [toggle('Режим рассуждений'), set('ai.think', true)],
    [toggle('Автоматический конспект'), set('ai.summary.autostart', true)],
  ],
  models: [['[title="Скачать Gemma 4 12B"]', ['ollama_pull', { model: 'gemma4:12b' }]]],
  cloud: [['[aria-label="Убрать из AI-чата: x-ai/grok-4-fast"]', set('ai.picked.polza', ['deepseek/deepseek-chat-v3.1', 'qwen/qwen3-max'])]],
  compression: [[radio('4K'), set('compression.height', 2160)], [radio('AV1'), set('compression.codec', 'av1')]],
  integrations: [
    ['text=Проверить доступ', ['notion_test', { parentPage: 'https://www.notion.so/team/Созвоны-1f4c09d2' }]],
    [toggle('Obsidian'), set('integrations.obsidian.enabled', false)],
  ],
  watch: [[radio('Только сжатие'), set('watch.action', 'compress')], [toggle('Следить за папкой'), ['set_watch_enabled', { enabled: false }]]],
  storage: [
    ['[aria-label="Журнал: убрать из полосы"]', set('storage.off', ['ollama', 'logs'])], ['[aria-label="Посчитать заново"]', ['storage_scan', {}]],
  ],
  bench: [['text=Замерить заново', ['bench_run', { repos: ['gigaam-v4-rnnt', 'gigaam-v3', 'whisper-base'] }]]],
  advanced: [
    ['text=Открыть папку', ['open_data_dir', {}]], [toggle('Отправлять анонимную статистику'), set('telemetry.enabled', false)],
    ['[title="Выйти из YouTube"]', ['youtube_logout', {}]],
  ],
};

test('in an ordinary browser every page stands on sample data', async (t) => {
  const demo = await openPage();
  t.after(() => demo.close());
  for (const key of PAGES) {
    await demo.page.evaluate((name) => { window.app.goSettingsPage(name); return window.app.stateApplied(); }, key);
    assert.ok(await demo.page.locator('.spage .card, .spage .pcard').count(), key);
    assert.equal(await demo.page.locator('.spage .spin').count(), 0, key);
  }
  assert.deepEqual(demo.problems, []);
});

// What the page reads by itself meanwhile.
const BACKGROUND = '^(say|recording_info|camera_devices|mic_|sys_|history_|app_icons|ai_|ollama_(wake|catalog)|storage_quick|list_models|'
  + 'models_status|video_|watch_problem)';

/** The commands sent since the last reset, once `count` of them are there. */
const sentCommands = async (count) => {
  const commands = await page.waitForFunction(([background, least]) => {
    const sent = window.fake.calls.filter(({ name }) => !new RegExp(background).test(name)).map(({ name, args }) => [name, args]);
    return sent.length >= least && sent;
  }, [BACKGROUND, count]);
  return commands.jsonValue();
};
const forgetCommands = () => page.evaluate(() => { window.fake.calls.length = 0; });

test('every change arrives as its command', async () => {
  for (const [key, clicks] of Object.entries(CLICKS)) {
    await tools.show(key);
    for (const [selector, ...expected] of clicks) {
      await forgetCommands();
      await page.locator('.sets').locator(selector).click();
      assert.deepEqual(await sentCommands(expected.length), expected, `${key}: ${selector}`);
    }
  }
  await page.locator('[title="Выйти из YouTube"]').waitFor({ state: 'detached' });
  await page.evaluate(() => window.fake.emit('youtube:login', { ok: true }));
  await page.locator('[title="Выйти из YouTube"]').waitFor();
});

test('a watched folder that has gone is told where it is set', async () => {
  const note = page.locator('.spage').getByText('Такой папки нет');
  await tools.show('watch');
  await page.evaluate(async () => {
    window.fake.replies.watch_problem = 'Такой папки нет';
    window.app.setState({ watchOn: true, screen: 'home' });
    await window.app.stateApplied();
    window.app.goSettings();
  });
  await note.waitFor();
  await page.evaluate(() => {
    window.fake.replies.watch_problem = '';
    window.app.onWatchFolderChange({ type: 'change', target: { value: '/home/marina/Звук' } });
  });
  await note.waitFor({ state: 'detached' });

  // Who only looks into the settings starts nothing, a model server say.
  await tools.show('models');
  const asked = await page.evaluate(async () => {
    window.app.setState({ screen: 'home' });
    await window.app.stateApplied();
    window.fake.calls.length = 0;
    window.app.goSettings();
    await window.app.stateApplied();
    return window.fake.calls.map(({ name }) => name);
  });
  assert.deepEqual(asked.filter((name) => /ollama|watch/.test(name)), []);
});

test('what the choice of the tray means follows the desktop', async () => {
  await tools.show('audio');
  for (const [tray, casts, text] of [[true, false, /^Пока .* В ролик она не попадает\.$/], [false, true, /^Трея .* нет: .* попадёт и в ролик\.$/]]) {
    const shown = await page.evaluate(async ([shows, picks]) => {
      window.app.setState(({ platform, recInfo }) => (
        { callsIndicator: 'tray', platform: { ...platform, tray: shows }, recInfo: { ...recInfo, desktop_picks: picks } }));
      await window.app.stateApplied();
      return [...document.querySelectorAll('.spage .dsc')].map((note) => note.textContent.replaceAll('\u00a0', ' '));
    }, [tray, casts]);
    assert.ok(shown.some((note) => text.test(note)), shown.join('\n'));
  }
});

test('a codec that needs hardware says what comes without it', async () => {
  await tools.show('compression');
  for (const state of [{ codec: 'av1' }, { codec: 'h265' }, { codec: 'h265', nvenc: false }]) {
    const shown = await page.evaluate(async (chosen) => {
      window.app.setState({ nvenc: true, ...chosen });
      await window.app.stateApplied();
      return document.querySelector('.spage').textContent.replaceAll('\u00a0', ' ');
    }, state);
    assert.match(shown, /аппаратного энкодера.*H\.264\.|аппаратный кодировщик.*сожмём в .*H\.264\./);
  }
});

test('sliders of the voices move by ten, by pointer and by keys, and write once', async () => {
  await page.evaluate(() => window.app.setState({ savedOn: true, voiceThreshold: 75 }));
  await tools.show('speakers');
  const slider = page.locator('[aria-label="Порог узнавания голоса"]');
  const written = async (count) => (await sentCommands(count)).map(([, { value }]) => value);
  await forgetCommands();
  assert.equal(await slider.inputValue(), '75');
  await slider.press('ArrowRight');
  await slider.press('ArrowRight');
  await slider.press('ArrowLeft');
  assert.deepEqual(await written(3), [80, 90, 80]);
  const { x, y, width, height } = await slider.boundingBox();
  const at = (share) => [x + 7 + (width - 14) * share, y + height / 2];
  await page.mouse.move(...at(0.6));
  await page.mouse.down();
  for (const share of [0.5, 0.36, 0.23]) await page.mouse.move(...at(share));
  await page.mouse.up();
  assert.deepEqual(await written(4), [80, 90, 80, 60]);
});

test('the menu opens over a narrow page with the search in it', async () => {
  await resize(page, 680, 700);
  await tools.show('advanced');
  await page.click('.pickbtn');
  assert.ok(await page.locator('#settings-nav-advanced').isVisible());
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowDown');  // as in any list
  assert.equal(await page.locator('.sitem').nth(1).evaluate((item) => item === document.activeElement), true);
  await page.fill('[aria-label="Поиск по настройкам"]', 'ключ');
  assert.deepEqual(await page.locator('.sitem').allInnerTexts(), ['Облачные\nНейронки · ключ, api-ключ']);
  await page.keyboard.press('Tab');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  assert.deepEqual(await page.evaluate(() => [window.app.state.settingsPage, window.app.state.navDropdownOpen, window.app.state.settingsQuery]),
    ['cloud', false, 'ключ']);
  assert.equal(await page.locator('.snav').isVisible(), false);
  // The only page that was found opens at once, of several none.
  await tools.show('advanced');
  await page.click('.pickbtn');
  await page.keyboard.type('а');  // in place of the last search
  assert.equal(await page.locator('[aria-label="Поиск по настройкам"]').inputValue(), 'а');
  for (const [query, opened] of [['запис', 'advanced'], ['ключ', 'cloud']]) {
    await page.fill('[aria-label="Поиск по настройкам"]', query);
    await page.press('[aria-label="Поиск по настройкам"]', 'Enter');
    assert.equal(await page.evaluate(() => window.app.state.settingsPage), opened);
  }
});
