// Pages "Микрофон и звук", "Созвоны", "Запись экрана" and "Диктовка".
import { addPill, announced, levelMeter, linkBtn, micPicker, nbsp, range, trackHead } from '../../ds.js';
import { fmtDuration, fmtTime, joined, plural } from '../../format.js';
import { programLook } from '../../styles.js';
import { AppMark, Icon, comboKeys, html } from '../../util.js';
import { comboButton, comboFailure } from './general.js';
import { WARN_PEOPLE, osWords } from './os-words.js';
import {
  button, card, choices, field, footnote, keyCaps, listField, note, pills, row, section, switchRow, waitLine,
} from './parts.js';

// ---- shared with the first-run wizard ------------------------------------------------------

const PERMISSION_TEXTS = {
  accessibility: 'Диктовка не сможет вставлять текст, пока Korvel не включён в «Универсальном доступе».',
  screen: 'Пока не разрешена «Запись экрана», в записи не будет собеседника, а у записи с видео — картинки.',
};

/** What to say under a switch whose permission the system refused; null when there is nothing to say. */
function permissionNotice({ permissions, permissionsAsked, platform }, app, id) {
  const permission = permissions.find((each) => each.id === id);
  if (permission?.granted !== false) return null;
  const notice = { text: PERMISSION_TEXTS[id], label: 'Открыть настройки', onRequest: () => app.requestPermission(id) };
  if (platform.os === 'macos') return { ...notice, asked: !!permissionsAsked[id] };
  return { ...notice, text: permission.how, label: permission.can_ask && 'Разрешить' };
}

const permissionBox = (app, id) => {
  const notice = permissionNotice(app.state, app, id);
  return notice && html`<div class="srow">${note(notice.text)}<div class="ctl">${notice.asked
    ? html`<span class="small muted">Перезапустите приложение</span>` : notice.label && button(notice.label, notice.onRequest)}</div></div>`;
};

const SILENT_AFTER_MS = 5000;

const MIC_TEXTS = {
  none: 'Подключите микрофон — он появится в списке.',
  busy: 'Идёт запись — новый микрофон возьмётся со следующей.',
  error: 'Микрофон не открылся. Закройте программу, которая его держит, или выберите другой.',
};

/** The one microphone choice of the application, for this page and for the wizard. */
export function micModel(app) {
  const { state } = app;
  const { onbMicDevices: list, onbMicPicked: pickedId, onbMicError, onbMicLevel, micMonitorSince, micLastHeard, callsRecording } = state;
  const devices = list || [];
  const words = osWords(state.platform);
  const standard = devices.find((device) => device.default);
  const picked = pickedId ? devices.find((device) => device.id === pickedId) : standard;
  const missing = !!pickedId && devices.length > 0 && !picked;
  const silent = !!micMonitorSince && Date.now() - Math.max(micMonitorSince, micLastHeard) > SILENT_AFTER_MS;
  const status = [
    [!list, 'loading'], [list && !devices.length, 'none'], [callsRecording, 'busy'], [onbMicError, 'error'],
    [missing, 'missing'], [silent, 'silent'], [true, 'ok'],
  ].find(([holds]) => holds)[1];
  const labels = {
    loading: 'Ищу микрофоны…',
    none: 'Микрофона нет',
    missing: `${standard?.name || 'Микрофон'} · ${words.fromSystem}`,
  };
  return {
    state: status,
    label: (missing ? labels.missing : labels[status]) || picked?.name || standard?.name || 'Микрофон по умолчанию',
    stateText: status === 'missing' ? `Выбранный микрофон не подключён — пока пишется микрофон ${words.systemMic}`
      : MIC_TEXTS[status] || '',
    stateBad: status === 'error' || status === 'missing',
    defaultLabel: words.fromSystem,
    open: !!state.onbMicPop,
    onToggle: app.onbToggleMicPop,
    devices: devices.map(({ id, name, default: isDefault }) => ({
      id, name, isDefault, picked: pickedId ? id === pickedId : !!isDefault,
      onClick: () => {
        app.pickMic(id);
        app.setPop('onbMicPop', false);
      },
    })),
    showLevel: devices.length > 0 && !callsRecording && status !== 'error',
    levelPct: silent ? 0 : Math.min(100, Math.round(onbMicLevel * 260)),
    onKeepSystem: missing ? () => app.pickMic('') : undefined,
  };
}

// ---- Микрофон и звук -----------------------------------------------------------------------

function micRow(app) {
  const mic = micModel(app);
  const options = () => micModel(app).devices.map((device) => ({
    key: device.id, label: device.name, small: device.isDefault && mic.defaultLabel, on: device.picked,
    onClick: () => app.pickMic(device.id),
  }));
  const select = listField(app, {
    kind: 'settingsMic', label: 'Микрофон', value: mic.label, icon: 'i-mic',
    disabled: mic.state === 'loading' || mic.state === 'none',
  }, options);
  // The level stands in the row of the volume.
  return html`<div class="srow"><div style=${{ gridColumn: '1/-1' }}>${micPicker({ ...mic, showLevel: false }, select)}</div></div>`;
}

/** One line: name, level above the slider, percent. */
function channelRow(app, track, { name, value, level, meter }) {
  const percent = `${Math.round(value)}\u00a0%`;
  const filters = app.videoDefaults.lineVals(track);
  const count = html`<span class="tiny muted grow">${filters.label}</span>`;
  return html`<div class="srow chan">${trackHead({ label: 'Громкость', filters: { ...filters, label: `Фильтры: ${name}` }, right: count })}
    <div>${meter && levelMeter(level)}
      ${range({ label: `Громкость: ${name}`, max: 200, value, text: percent,
        onInput: app.mixerInput(track), onCommit: app.mixerCommit(track) })}</div>
    <span class="v nums">${percent}</span></div>`;
}

function filterTestRow(app) {
  const { test, modes } = app.videoDefaults.vals();
  return row({
    title: 'Проверить фильтры', text: test.bad ? '' : test.hint, wide: modes.length > 0,
    control: html`<div class="row" style="gap:10px">${modes.length > 0 && pills('Что слушать', modes)}${button(test.label, test.onClick, { disabled: test.disabled })}</div>`,
  }, test.bad && note(test.hint, { tone: 'bad', under: true, role: 'alert' }));
}

/** What the choice of the tray means here: some desktops have none, and one that casts its screen leaves no window out. */
function trayNote({ platform, recInfo }) {
  const place = platform.tray === false ? 'Трея на этом рабочем столе нет: запись звука видно только в окне Korvel. ' : '';
  return `${place}Пока пишется видео, плашка видна всё равно. ${recInfo?.desktop_picks
    ? 'При записи экрана или области она попадёт и в ролик.' : 'В ролик она не попадает.'}`;
}

export function audioPage(app) {
  const {
    mixerMic, mixerSys, onbMicLevel, sysLevel, callsRecording, callsIndicator, callsCleanMic, liveFilters, soundsOn, platform, recInfo,
  } = app.state;
  const words = osWords(platform);
  const onMac = platform.os === 'macos';
  return [
    section({ title: 'Микрофон' }, card(
      onMac && permissionBox(app, 'accessibility'),
      micRow(app),
      channelRow(app, 'mic', { name: 'микрофон', value: mixerMic, level: (onbMicLevel * mixerMic) / 100, meter: !callsRecording }),
      switchRow({
        title: 'Убирать шум', label: 'Убирать шум микрофона', text: words.cleanMic,
        on: callsCleanMic, onClick: app.toggleCallsCleanMic,
      }),
      switchRow({
        title: 'Применять фильтры при записи', on: liveFilters, onClick: app.toggleLiveFilters,
        text: recInfo?.one_file ? 'В быстрой записи фильтры применяются всегда.'
          : 'В ролик идёт уже обработанный звук, чистая копия остаётся.',
      }),
    )),
    section({ title: 'Звук компьютера' }, card(
      channelRow(app, 'sys', {
        name: 'звук компьютера', value: mixerSys, level: (sysLevel * mixerSys) / 100, meter: !onMac && !callsRecording,
      }),
      filterTestRow(app),
    )),
    section({ title: 'Во время записи' }, card(
      row({
        title: 'Индикатор записи', text: callsIndicator === 'tray' ? trayNote(app.state) : '', wide: true,
        control: pills('Индикатор записи', choices([['float', 'Плашка на экране'], ['tray', words.trayOnly]],
          callsIndicator, app.setCallsIndicator)),
      }),
      switchRow({
        title: 'Звуковые сигналы', label: 'Звуки', on: soundsOn, onClick: app.toggleSounds,
        text: 'Короткий сигнал в начале и в конце записи и диктовки и ещё один, когда готова расшифровка.',
      }),
    )),
  ];
}

// ---- Созвоны -------------------------------------------------------------------------------

function callStatus({ callsRecording, callsPaused, callsDetected, callsApp }) {
  if (callsRecording) return joined(callsPaused ? 'Запись на паузе' : 'Записываю', callsApp);
  return callsDetected ? `Созвон идёт${callsApp ? ` в ${callsApp}` : ''} — запись не ведётся` : 'Созвон не обнаружен';
}

/** The clock stands outside of what is read out at each change. */
const statusRow = (app) => html`<div class="status">${app.state.callsRecording && html`<i class="dot-rec"></i>`}
  <div role="status">${announced(callStatus(app.state))}</div><span class="grow">${app.state.callsRecording
    && html`· <span class="time-slot">${fmtDuration(app.state.callsElapsed) || '0:00'}</span>`}</span>${app.state.callsRecording
    ? button('Остановить', app.stopCallRecording, { kind: 'xs danger' })
    : button('Записать сейчас', app.startCallRecording)}</div>`;

const RULES = [['ask', 'Спрашивать'], ['audio', 'Только звук'], ['video', 'Звук и видео'], ['off', 'Не писать']];

/** Said where a program gets a rule that records without asking. */
export const MUTED_IN_PROGRAM = 'Если выключить микрофон только в программе созвона, ваш голос обычно всё равно попадает в запись. Чтобы он не попал, поставьте запись на паузу.';

const ruleOf = ({ rule, on }) => rule || (on === false ? 'off' : 'ask');

function snoozeText(until) {
  if (!until) return '';
  const time = fmtTime(until * 1000);
  return time === '00:00' ? 'не пишу до конца дня' : `не пишу до ${time}`;
}

/** One row per program: several process names may belong to one title. */
export function watchedPrograms(app) {
  const rows = new Map();
  for (const known of app.state.callsKnownApps) {
    const program = rows.get(known.title) || {
      title: known.title, exes: [], icon: '', rule: ruleOf(known), snooze: snoozeText(known.snoozed_until),
      ...programLook(known.exe, known.title, '?'),
    };
    program.exes.push(known.exe);
    program.icon ||= app.iconOf(known.exe);
    rows.set(known.title, program);
  }
  return [...rows.values()];
}

function programRow(app, program) {
  const rules = RULES.filter(([key]) => key !== 'video' || app.state.callsVideoRules);
  const setRule = (rule) => app.setCallRule(program.exes, rule);
  return html`<div class=${program.rule === 'off' ? 'prog no' : 'prog'} key=${program.title}>
    <span class="mk">${AppMark(program)}</span>
    <div style=${{ minWidth: 0 }}><div class="ttl cut">${program.title}</div>${program.snooze && html`<div class="tiny muted">${
      program.snooze} · ${linkBtn('отменить', () => setRule(program.rule), { style: { fontSize: 12, lineHeight: '16px' } })}</div>`}</div>
    ${pills(program.title, choices(rules, program.rule, setRule), 'soft')}
    <button type="button" class="ib" title="Убрать из списка" aria-label=${`Убрать ${program.title} из списка`}
      onClick=${() => app.removeCallApp(program.exes)}>${Icon('i-x', 13, 2)}</button></div>`;
}

export function callsPage(app) {
  const { callsOn, callsVideoRules, callsAppAudioOnly, platform } = app.state;
  const programs = callsOn ? watchedPrograms(app) : [];
  return [
    section({}, card(statusRow(app))),
    section({}, card(
      switchRow({ title: 'Записывать звонки', text: osWords(platform).calls, on: callsOn, onClick: app.toggleCalls }),
      permissionBox(app, 'screen'),
      callsOn && !platform.callsCaptureAllAudio && switchRow({
        title: 'Только звук программы созвона', on: callsAppAudioOnly, onClick: app.toggleCallsAppAudioOnly,
        text: 'Музыка и уведомления в запись не попадут. Если созвон в браузере и собеседника не слышно, выключите.',
      }),
    )),
    callsOn && section({ title: 'Программы для встреч' },
      programs.length > 0 && card(programs.map((program) => programRow(app, program))),
      html`<div style=${{ margin: '12px 16px 0' }}>${addPill('Добавить свою', app.openCallsPicker)}${
        callsVideoRules && html`<p class="note" style=${{ marginTop: 10 }}>${
        nbsp('При «Звук и видео» в кадре окно программы, а у созвона в браузере весь экран.')}</p>`}${
        programs.some(({ rule }) => rule === 'audio' || rule === 'video') && html`<p class="note" style=${{ marginTop: 10 }}>${
        nbsp(MUTED_IN_PROGRAM)}</p>`}</div>`),
  ];
}

// ---- Запись экрана -------------------------------------------------------------------------

const NBSP = '\u00a0';
const isNumber = (value) => typeof value === 'number' && Number.isFinite(value);

function recordingSpan({ hours, minutes }) {
  return hours >= 1 ? plural(hours, 'час', 'часа', 'часов')
    : plural(Math.max(0, Math.floor(minutes || 0)), 'минуту', 'минуты', 'минут');
}

/** How long the disk will last: the text and whether it is nearly full. */
export function freeSpace(info) {
  if (info.exists === false) return { text: 'Папки нет — выберите другую.', low: true };
  if (info.exists === null) return { text: 'Диск не отвечает.', low: true };
  if (!isNumber(info.free_gb) || !isNumber(info.hours)) return null;
  const preset = (info.presets || []).find(({ key }) => key === info.quality);
  const quality = preset ? ` в${NBSP}${preset.short}` : '';
  const span = recordingSpan(info);
  const low = info.hours < 1;
  if (info.limit === 'app' && isNumber(info.app_free_gb)) {
    return {
      low,
      text: `Свободно ${info.free_gb}${NBSP}ГБ, но записи${quality} хватит примерно на${NBSP}${span}: пока она идёт, видео и звук `
        + `складываются в${NBSP}папку программы на${NBSP}диске ${info.app_disk}, а${NBSP}там свободно ${info.app_free_gb}${NBSP}ГБ.`,
    };
  }
  return { low, text: `Свободно ${info.free_gb}${NBSP}ГБ — примерно ${span}${quality}.` };
}

const folderLine = (path, ...buttons) => html`<div class="plain" title=${path}>
  <span class="grow cut">${path}</span>${buttons}</div>`;

const resetLink = (shown, label, onClick) => shown && html`<p class="under" style=${{ marginTop: 4 }}>${linkBtn(label, onClick)}</p>`;

function recordingFolders(app, info) {
  const free = freeSpace(info);
  return card(
    field({ title: 'Папка для роликов', text: 'Звуковые записи хранятся в программе.' },
      folderLine(info.dir, button('Изменить', app.pickRecDir, { title: 'Папка для роликов: изменить' }),
        button('Открыть', app.openRecDir, { title: 'Папка для роликов: открыть' })),
      [free && note(free.text, { tone: free.low ? 'warn' : '', icon: free.low && 'i-info', under: true }),
        resetLink(info.is_default === false, 'Вернуть папку по умолчанию', app.resetRecDir)]),
    field({ title: 'Папка для выгрузки', text: 'Куда редактор «Видео» кладёт готовые ролики. По умолчанию — Рабочий стол.' },
      folderLine(info.export_dir, button('Изменить', app.pickExportDir, { title: 'Папка для выгрузки: изменить' })),
      resetLink(info.export_is_default === false, 'Вернуть Рабочий стол', app.resetExportDir)),
  );
}

export function recordingPage(app) {
  const { recInfo: info, callsRecording, callsVideo } = app.state;
  if (!info) return [waitLine()];
  const locked = callsRecording && callsVideo;
  const qualities = (info.presets || []).map((preset) => ({
    label: preset.short, small: preset.weight, on: preset.key === info.quality, disabled: locked,
    onClick: () => app.setRecQuality(preset.key),
  }));
  return [
    callsRecording
      ? section({}, card(statusRow(app)), footnote(WARN_PEOPLE))
      : section({}, card(html`<div class="srow"><div style=${{ gridColumn: '1/-1' }}>
        <div class="row" style=${{ gap: 8, flexWrap: 'wrap' }}>${button('Записать экран', app.startScreenRec, { kind: 'sm primary' })}
          ${button('Записать приложение…', app.startWindowRec, { kind: 'sm' })}
          ${button('Записать область…', app.startRegionRec, { kind: 'sm' })}</div>
        <p class="dsc" style=${{ marginTop: 10 }}>${nbsp(WARN_PEOPLE)}</p></div></div>`, permissionBox(app, 'screen'))),
    section({}, card(
      field({ title: 'Качество' }, html`<div style=${locked ? { opacity: 0.5, pointerEvents: 'none' } : {}}>${
        pills('Качество', qualities, 'full two')}</div>`),
      switchRow({
        title: 'Отсчёт 3 секунды перед записью', on: info.countdown, onClick: app.toggleRecCountdown,
        text: 'Отсчёт идёт на плашке записи. Esc или «Отмена» — записи не будет.',
      }),
      switchRow({
        title: 'Начинать запись сразу после выделения области', on: info.region_instant, onClick: app.toggleRecRegionInstant,
        text: 'Выключите, если рамку нужно поправить перед записью.',
      }),
      switchRow({
        title: 'Быстрая запись', on: info.one_file, onClick: app.toggleRecOneFile,
        text: 'Сразу после «Стоп» — один готовый файл: курсор в кадре, звук с фильтрами, камера вшита. Редактор не открывается, '
          + 'курсор и звук потом не поменять.',
      }),
      switchRow({
        title: 'Открывать редактор после записи', on: info.open_editor, onClick: app.toggleRecOpenEditor,
        text: info.one_file ? 'В быстрой записи редактор не открывается.'
          : 'Ролик готов — сразу вкладка «Видео» с ним. Записи созвонов только со звуком не касается.',
      }),
    )),
    section({}, recordingFolders(app, info)),
  ];
}

// ---- Диктовка ------------------------------------------------------------------------------

// mode: [label, hint, animation of the key]
export const DICTATION_MODES = {
  toggle: ['Нажатием', 'Нажали — пошла запись, клавишу можно отпустить. Нажали ещё раз — текст вставился.', 'tap'],
  hold: ['Удержанием', 'Запись идёт, пока клавиша зажата. Отпустили — текст вставился.', 'hold'],
  hybrid: ['Оба способа', 'Держите — пишет, пока держите. Коротко нажали — пишет дальше без клавиши, до второго нажатия.', 'both'],
};
const DEMO_TIME = '3.2s ease infinite';

export function keyDemo({ dictationMode, dictationHotkey, dictationCapture }) {
  const motion = DICTATION_MODES[dictationMode][2];
  const keys = dictationCapture === 'dictate' ? ['Нажмите комбинацию…'] : comboKeys(dictationHotkey);
  return html`<div class="demo" aria-hidden="true">
    <span class="row small" style=${{ gap: 7, color: '#ffb4b4', animation: `rec-${motion} ${DEMO_TIME}` }}>
      <i class="dot-rec"></i>идёт запись</span>
    <div class="cap3"><i class="b"></i><i class="k" style=${{ animation: `key-${motion} ${DEMO_TIME}` }}>${
      Icon('i-mic', 22, 2)}</i></div>
    ${keyCaps(keys)}</div>`;
}

function dictationSwitch(app) {
  const { dictationOn, dictationModelReady, autostart } = app.state;
  return switchRow({ title: 'Голосовой ввод', on: dictationOn, onClick: app.toggleDictation },
    dictationOn && !dictationModelReady && html`<p class="note bad">${
      nbsp('Модель распознавания не скачана — загрузите её в разделе «Расшифровка».')}</p>`,
    dictationOn && !autostart && html`<p class="note" style=${{ maxWidth: 640 }}>Клавиша работает, только когда приложение запущено.
      Включите автозапуск в разделе ${linkBtn('Общее', app.goToAutostart)}, чтобы после перезагрузки не открывать его руками.</p>`);
}

export function dictationPage(app) {
  const {
    dictationOn, dictationMode, dictationHotkey, dictationClipboard, dictationLiveInsert, dictationCommands, platform,
  } = app.state;
  const modes = Object.entries(DICTATION_MODES).map(([key, [label]]) => [key, label]);
  return [
    section({}, card(dictationSwitch(app), (dictationOn || platform.os === 'macos') && permissionBox(app, 'accessibility'))),
    dictationOn && section({}, card(html`<div class="dict2"><div>
      <div class="ttl">Клавиша диктовки</div><p class="dsc">${nbsp(osWords(platform).dictationKey)}</p>
      <div class="row" style=${{ gap: 8 }}>${comboButton(app, 'dictate', dictationHotkey, { minWidth: 208 })}${platform.os === 'macos'
        && html`<button type="button" class=${dictationHotkey === 'fn' ? 'combo cap-on' : 'combo'}
          aria-pressed=${dictationHotkey === 'fn'} onClick=${app.useDictationFn}>Fn</button>`}</div>
      ${comboFailure(app, 'dictate')}
      <div class="ttl gap">Клавиша работает</div>
      ${pills('Клавиша работает', choices(modes, dictationMode, app.setDictationMode), 'full')}
      <p class="note" style=${{ marginTop: 10 }}>${nbsp(DICTATION_MODES[dictationMode][1])}</p></div>${keyDemo(app.state)}</div>`)),
    section({}, card(
      switchRow({
        title: 'Копировать в буфер обмена', on: dictationClipboard, onClick: app.toggleDictationClipboard,
        text: 'Можно вставить ещё раз куда угодно.',
      }),
      switchRow({
        title: 'Печатать по ходу речи', on: dictationLiveInsert, onClick: app.toggleDictationLiveInsert,
        text: 'Фразы появляются в поле по мере того, как вы их договариваете.',
      }),
      switchRow({
        title: 'Знаки препинания голосом', on: dictationCommands, onClick: app.toggleDictationCommands,
        text: 'Слова «запятая», «точка», «с новой строки» превращаются в знаки.',
      }),
    )),
  ];
}
