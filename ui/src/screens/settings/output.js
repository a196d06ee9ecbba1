// Pages "Сжатие видео", "Куда отдавать" and "Следить за папкой".
import { input } from '../../ds.js';
import { AppMark, html } from '../../util.js';
import { QUALITIES } from '../../vals-home.js';
import { osWords } from './os-words.js';
import { button, card, choices, folderField, note, pills, row, section, switchRow } from './parts.js';

// ---- Сжатие видео --------------------------------------------------------------------------

const HOUR_SIZES = { 480: '~150 МБ', 720: '~350 МБ', 1080: '~700 МБ', 2160: '~2,5 ГБ' };
const CODECS = [['h264', 'H.264'], ['h265', 'H.265'], ['av1', 'AV1']];
const byProcessor = (codec) => `${codec} требует аппаратного энкодера; в режиме CPU будет безопасный H.264.`;
const CODEC_TEXTS = {
  av1: (hardware) => (hardware
    ? 'Самый маленький файл при том же качестве. Нужен аппаратный кодировщик: NVIDIA RTX 40, AMD RDNA3 или Intel Arc '
      + 'и новее. Нет такого — сожмём в H.265 или H.264. Проиграется не везде: старые телефоны и телевизоры AV1 не знают.'
    : byProcessor('AV1')),
  h264: () => 'Универсальный, максимальная совместимость.',
  h265: (hardware) => (hardware
    ? 'Меньше размер при том же качестве. Нужен аппаратный кодировщик, без него сожмём в H.264. Для просмотра внутри приложения '
      + 'может понадобиться системный декодер HEVC; при его отсутствии покажем исходник.'
    : byProcessor('H.265')),
};

function chooseHeight(app, height) {
  app.setState({ qualityDef: height });
  app.backend.setConfig('compression.height', Number(height));
}

export function compressionPage(app) {
  const { suffixTemplate, qualityDef, codec, nvenc, platform } = app.state;
  return [section({}, card(
    row({
      title: 'Суффикс имени сжатого файла',
      control: input({
        label: 'Суффикс имени сжатого файла', value: suffixTemplate, onInput: app.onSuffixChange,
        style: { width: 240, height: 36, padding: '0 12px' },
      }),
    }),
    row({
      title: 'Качество на выходе', text: HOUR_SIZES[qualityDef] && `${HOUR_SIZES[qualityDef]} на час видео`, wide: true,
      control: pills('Качество на выходе', choices(QUALITIES, qualityDef, (height) => chooseHeight(app, height))),
    }),
    row({
      title: 'Кодек', text: CODEC_TEXTS[codec](nvenc), wide: true,
      control: pills('Кодек', choices(CODECS, codec, app.setCodec)),
    }),
    switchRow({ title: 'Аппаратное ускорение', text: osWords(platform).hardware, on: nvenc, onClick: app.toggleNvenc }),
  ))];
}

// ---- Куда отдавать -------------------------------------------------------------------------

// Colour and letter stand in where neither the program nor a logo is there.
const MARKS = { 'obsidian.exe': ['#9C49FF', 'O'], 'notion.exe': ['#5b6b75', 'N'], n8n: ['#EA4B71', 'n'] };

function mark(app, exe) {
  const [color, initial] = MARKS[exe];
  return AppMark({ icon: app.iconOf(exe), exe, color, initial });
}

const NOTION_ACCESS = 'Интеграция создаётся на странице notion.so/my-integrations. Дайте ей доступ к странице: ⋯ → Connections.';

function notionBlock(app) {
  const { notionSecret, notionSaving, notionKeyPresent, notionKeyError, notionUrl } = app.state;
  const status = notionKeyError || (notionKeyPresent ? 'Ключ защищён системой' : 'Ключ не сохранён');
  return [
    html`<div class="path wrap">${input({
      label: 'Новый ключ интеграции Notion', type: 'password', value: notionSecret, onInput: app.onNotionSecretChange,
      placeholder: notionKeyPresent ? 'Ключ сохранён. Введите новый для замены' : 'Ключ интеграции (ntn_…)',
    })}<div class="row" style=${{ gap: 8 }}>
      ${button(notionSaving ? 'Сохраняем…' : 'Сохранить ключ', () => app.saveNotionKey(notionSecret),
        { kind: 'sm', disabled: notionSaving || !notionSecret.trim() })}
      ${notionKeyPresent && button('Удалить ключ', app.forgetNotionKey, { kind: 'sm quiet', disabled: notionSaving })}
    </div></div>${note(status, { role: 'status', tone: notionKeyError ? 'bad' : '', under: true })}`,
    html`<div class="path">${input({
      label: 'Родительская страница Notion', value: notionUrl, placeholder: 'URL родительской страницы',
      onInput: app.onNotionUrlChange,
    })}${button('Проверить доступ', () => app.backend.notionTest(), { kind: 'sm' })}</div>${note(NOTION_ACCESS, { under: true })}`,
  ];
}

function webhookBlock(app) {
  const { webhookUrl, webhookTesting, webhookTestResult } = app.state;
  const url = webhookUrl.trim();
  return html`<div class="path">${input({
    label: 'Адрес вебхука из n8n', value: webhookUrl, placeholder: 'Адрес вебхука из n8n', onInput: app.onWebhookUrlChange,
  })}${button(webhookTesting ? 'Стучусь…' : 'Проверить', () => app.backend.webhookTest(url),
    { kind: 'sm', disabled: !url || webhookTesting, title: 'Проверить вебхук' })}</div>
    ${note(webhookTestResult, { tone: 'ok', icon: 'i-check', role: 'status', under: true })}`;
}

export function integrationsPage(app) {
  const { obsidianOn, notionOn, webhookOn } = app.state;
  return [section({},
    card(switchRow({
      title: 'Obsidian', text: 'Класть .md в папку хранилища.', mark: mark(app, 'obsidian.exe'),
      on: obsidianOn, onClick: app.toggleObsidian,
    }, obsidianOn && folderField(app, {
      field: 'obsidianPath', label: 'Папка хранилища', placeholder: 'Папка хранилища не выбрана', onChange: app.onObsidianPathChange,
    }))),
    card(switchRow({
      title: 'Notion', text: 'Создавать страницу с расшифровкой.', mark: mark(app, 'notion.exe'),
      on: notionOn, onClick: app.toggleNotion,
    }, ...(notionOn ? notionBlock(app) : []))),
    card(switchRow({
      title: 'n8n', text: 'Отдавать расшифровку в сценарий.', mark: mark(app, 'n8n'),
      on: webhookOn, onClick: app.toggleWebhook,
    }, webhookOn && webhookBlock(app))),
  )];
}

// ---- Следить за папкой ---------------------------------------------------------------------

const WATCH_ACTIONS = [['transcribe', 'Только текст'], ['both', 'Текст + сжатие'], ['compress', 'Только сжатие']];

export function watchPage(app) {
  const { watchOn, watchAction, watchProblem } = app.state;
  return [section({}, card(
    switchRow({
      title: 'Следить за папкой', on: watchOn, onClick: app.toggleWatch,
      text: 'Новые видео и аудио в папке будут обрабатываться автоматически.',
    }, watchOn && folderField(app, {
      field: 'watchFolder', label: 'Папка для слежения', placeholder: 'Папка не выбрана', onChange: app.onWatchFolderChange,
    }), watchOn && watchProblem && note(watchProblem, { tone: 'warn', icon: 'i-info', under: true })),
    row({
      title: 'Что делать с файлами', wide: true,
      control: pills('Что делать с файлами', choices(WATCH_ACTIONS, watchAction, app.setWatchAction)),
    }),
  ))];
}
