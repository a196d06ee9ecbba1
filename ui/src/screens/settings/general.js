// Pages "Общее", "Горячие клавиши" and "Продвинутое".
import { iconButton, input, linkBtn, nbsp } from '../../ds.js';
import { HOTKEY_TITLES, comboKeys, comboLabel, hotkeyFailureText, html, sameCombo } from '../../util.js';
import { osWords } from './os-words.js';
import { button, card, choices, field, folderField, keyCaps, note, pills, row, section, switchRow } from './parts.js';

// ---- Общее ---------------------------------------------------------------------------------

const COPY_TITLE = 'Куда класть файл расшифровки';
const COPY_PLACES = [['app', 'Только в приложении'], ['near', 'Рядом с исходником'], ['folder', 'В свою папку']];

function copyRow(app) {
  const { destMode } = app.state;
  const choose = { app: app.selectDestApp, near: app.selectDestNear, folder: app.selectDestFolder };
  return field({
    title: COPY_TITLE,
    text: 'Копия всегда хранится в приложении — её правки в окне сохраняются сами. Здесь выбирается, класть ли рядом ещё одну.',
  }, pills(COPY_TITLE, choices(COPY_PLACES, destMode, (mode) => choose[mode]()), 'full'),
  destMode === 'folder' && html`<div class="under">${folderField(app, {
    field: 'destFolder', label: 'Папка расшифровок', placeholder: 'Папка не выбрана', onChange: app.onDestFolderChange,
  })}</div>`);
}

// By update stage.
const UPDATE_BUTTON = {
  idle: { label: 'Проверить обновления' },
  checking: { label: 'Проверяю…', disabled: true },
  downloading: { label: 'Скачивается…', disabled: true },
  ready: { label: 'Перезапустить и установить', icon: 'i-rotate' },
};

function versionRow(app) {
  const { appVersion, updateStage, updateVersion, platform } = app.state;
  const coming = updateStage === 'downloading' && updateVersion ? ` → v${updateVersion}` : '';
  const { label, ...look } = UPDATE_BUTTON[updateStage];
  return html`<div class="srow top"><div><div class="ttl">Версия приложения</div>
    <button type="button" class="tlink" title="Что нового" style=${{ marginTop: 2 }} onClick=${app.togglePatchnotes}>${
      appVersion ? `v${appVersion}` : 'Что нового'}${coming}</button></div>
    ${platform.updates && html`<div class="ctl">${button(label, app.checkUpdate, look)}</div>`}</div>`;
}

export const intoView = (element) => element?.scrollIntoView({ block: 'center' });

export function generalPage(app) {
  const {
    destMode, namingTemplate, deleteSourceAfterSuccess, autostart, autostartMinimized, explorerMenu, bgAnimated, autoInstall,
    platform, highlight,
  } = app.state;
  const flashed = highlight === 'autostart';
  return [
    section({}, card(
      copyRow(app),
      destMode !== 'app' && field({ title: 'Имя файла' },
        input({ label: 'Имя файла', value: namingTemplate, onInput: app.onNamingChange }),
        note('Шаблон: {date} дата, {time} время, {name} имя исходника.', { under: true })),
      switchRow({
        title: 'Перемещать исходник в корзину после обработки',
        text: 'Когда видео сжато и копия получилась меньше. Расшифрованный файл остаётся на месте.',
        on: deleteSourceAfterSuccess, onClick: app.toggleDeleteSource,
      }),
    )),
    section({}, card(
      switchRow({
        title: osWords(platform).autostart, label: 'Автозапуск', on: autostart, onClick: app.toggleAutostart,
        flash: flashed, rowRef: flashed ? intoView : undefined,
      }),
      autostart && switchRow({ title: 'Запускать свёрнутым', on: autostartMinimized, onClick: app.toggleAutostartMinimized }),
      platform.contextMenu && switchRow({
        title: 'Быстрые действия в Проводнике', on: explorerMenu, onClick: app.toggleExplorer,
        text: 'Правой кнопкой по видео или аудио → «Korvel»: расшифровать или сжать в 480, 720 или 1080p.',
      }),
      platform.os === 'macos' && row({
        title: 'Файл из Finder',
        text: 'Правой кнопкой по записи → «Открыть в программе» → Korvel, или перетащите файл на значок в Dock: '
          + 'он уйдёт на расшифровку. Включать ничего не нужно.',
      }),
    )),
    section({}, card(switchRow({
      title: 'Анимация фона', on: bgAnimated, onClick: app.toggleBgAnimated,
      text: 'Живое северное сияние за окном. Выключите — останется спокойный неподвижный градиент.',
    }))),
    section({}, card(
      versionRow(app),
      platform.updates && switchRow({ title: 'Обновляться автоматически', on: autoInstall, onClick: app.toggleAutoInstall }),
    )),
  ];
}

// ---- Горячие клавиши -----------------------------------------------------------------------

const ACTIONS = [
  ['dictate', 'Нажмите или зажмите и говорите — текст встанет туда, где курсор.'],
  ['capture', 'Открывает панель записи экрана. Во время записи — останавливает.'],
  ['record_sound', 'Начинает запись звука. Во время записи — останавливает.'],
  ['rec_pause', 'Ставит запись на паузу и продолжает.'],
  ['rec_stop', 'Останавливает любую запись: созвон, экран или звук.'],
];

/** The key button of one action; also used by the dictation page. */
export function comboButton(app, action, combo, style) {
  const capturing = app.state.dictationCapture === action;
  const label = capturing ? 'Нажмите комбинацию…' : comboLabel(combo) || 'Не назначена';
  const look = capturing ? ' cap-on' : combo ? '' : ' none';
  return html`<button type="button" class=${`combo${look}`} style=${style} aria-label=${`${HOTKEY_TITLES[action]}: ${label}`}
    onClick=${app.startHotkeyCapture(action)}>${label}</button>`;
}

export const comboFailure = ({ state: { dictationFailures, hotkeyRemarks } }, action) => (
  note(hotkeyFailureText(dictationFailures[action] || hotkeyRemarks[action]), { tone: 'warn' }));

function sideButton(app, action, combo) {
  const factory = app.state.hotkeyDefaults[action];
  if (factory && !sameCombo(combo, factory)) {
    return iconButton(`Вернуть ${comboLabel(factory)}`, 'i-rotate', () => app.resetHotkey(action), { of: HOTKEY_TITLES[action] });
  }
  if (combo && action !== 'dictate') return iconButton('Снять клавишу', 'i-x', () => app.unsetHotkey(action), { of: HOTKEY_TITLES[action] });
  return html`<span></span>`;
}

function hotkeyRow(app, [action, hint]) {
  const { hotkeyBindings, dictationHotkey, dictationOn } = app.state;
  const combo = action === 'dictate' ? dictationHotkey : hotkeyBindings[action];
  const asleep = action === 'dictate' && !dictationOn;
  return html`<div class="srow hk" key=${action}><div><div class="ttl">${HOTKEY_TITLES[action]}</div><p class="dsc">${asleep
    ? html`Диктовка выключена — клавиша заработает, когда её включите. ${
      linkBtn('Открыть «Диктовку»', () => app.selectSettingsPage('dictation'))}` : nbsp(hint)}</p></div>
    ${comboButton(app, action, combo)}${sideButton(app, action, combo)}${comboFailure(app, action)}</div>`;
}

// Fixed keys: [group, [[combinations], text]…]. "mod" is the system's main modifier.
const WINDOW_KEYS = [
  ['Расшифровка',
    [['mod+KeyF'], 'Найти в тексте'],
    [['F2'], 'Исправить текст'],
    [['mod+KeyZ'], 'Отменить правку текста или спикеров'],
    [['mod+shift+KeyZ', 'redo'], 'Вернуть отменённое'],
    [['Enter', 'shift+Enter'], 'Следующее и предыдущее совпадение'],
    [['Escape'], 'Закрыть поиск'],
    [['Enter'], 'Отправить вопрос в AI-чате'],
    [['shift+Enter'], 'Новая строка в вопросе']],
  ['Видео',
    [['KeyS'], 'Разрезать там, где стоит указатель'],
    [['del'], 'Удалить выбранный кусок или блок дорожки'],
    [['ArrowLeft', 'ArrowRight'], 'На кадр назад и вперёд'],
    [['shift+ArrowLeft', 'shift+ArrowRight'], 'На секунду назад и вперёд'],
    [['Tab'], 'К области на картинке или к самой картинке под приближением: стрелки двигают, с Shift меняют размер области'],
    [['Tab'], 'К выбранному блоку дорожки: стрелки двигают его, с Shift меняют длину'],
    [['alt+ArrowUp', 'alt+ArrowDown'], 'Переставить фильтр звука'],
    [['mod+KeyZ'], 'Отменить'],
    [['mod+shift+KeyZ', 'redo'], 'Вернуть'],
    [['Escape'], 'Снять выделение или выйти из обрезки']],
  ['Окна записи',
    [['ArrowLeft', 'ArrowRight'], 'Выбрать окно или выделить область: дальше стрелки двигают её, с Shift меняют размер'],
    [['Enter'], 'Начать запись выбранного'],
    [['Escape'], 'Закрыть панель или отменить выбор']],
  ['Везде',
    [['Escape'], 'Закрыть меню или всплывающее окно'],
    [['mod+KeyQ'], 'Выйти из Korvel']],
];

const windowCombo = (combo, onMac) => ({
  del: onMac ? 'Backspace' : 'Delete', redo: onMac ? '' : 'ctrl+KeyY',
}[combo] ?? combo.replace('mod', onMac ? 'super' : 'ctrl'));

const keyLine = ([combos, text], onMac) => html`<div class="kline" key=${text}><span class="row">${combos
  .map((combo) => windowCombo(combo, onMac)).filter(Boolean)
  .map((combo, i) => html`${i > 0 && html`<span class="or">/</span>`}${keyCaps(comboKeys(combo))}`)}</span>
  <span>${text}</span></div>`;

export function hotkeysPage(app) {
  const { platform } = app.state;
  return [
    section({ title: 'Из любой программы', text: osWords(platform).hotkeys },
      card(ACTIONS.map((action) => hotkeyRow(app, action)))),
    section({ title: 'В окне Korvel', text: 'Эти клавиши не меняются — они те же, что в большинстве редакторов.' },
      card(WINDOW_KEYS.map(([group, ...lines]) => html`<div class="kgroup" key=${group}><div class="ttl">${group}</div>
        <div>${lines.map((line) => keyLine(line, platform.os === 'macos'))}</div></div>`))),
  ];
}

// ---- Продвинутое ---------------------------------------------------------------------------

export const advancedPage = (app) => [
  section({}, card(
    row({
      title: 'Папка данных', text: 'Здесь лежат config.json, speakers.json, история и файлы журнала.',
      control: button('Открыть папку', () => app.backend.openDataDir()),
    }),
    // One answer for all that nobody needs: a build without statistics still looks for icons.
    switchRow({
      title: app.state.platform.statistics ? 'Отправлять анонимную статистику' : 'Загружать значки сервисов',
      text: app.state.platform.statistics ? 'Если выключить, значки сервисов тоже не будут загружаться из интернета.'
        : 'Из интернета, когда на компьютере их нет.',
      on: app.state.telemetry, onClick: app.toggleTelemetry,
    }),
    app.state.youtubeIn && row({
      title: 'Вход в YouTube', text: 'Видео по ссылкам скачиваются от вашего имени.',
      control: button('Выйти', () => app.backend.youtubeLogout(), { title: 'Выйти из YouTube' }),
    }),
  )),
  section({}, card(
    row({
      title: 'Пройти настройку заново',
      text: 'Мастер первого запуска с нынешними значениями. Всё, что в нём поменяется, сразу уйдёт в настройки.',
      control: button('Открыть', app.restartOnboarding, { title: 'Пройти настройку заново' }),
    }),
    row({
      title: 'Сбросить все настройки', text: 'Вернёт значения по умолчанию. Файлы и история не затрагиваются.',
      control: button('Сбросить', app.resetSettings, { kind: 'xs danger', title: 'Сбросить все настройки' }),
    }),
  )),
];
