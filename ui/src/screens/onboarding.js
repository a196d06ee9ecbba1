// The first-run wizard: over the whole window, so that nothing distracts from the next step.
import { addPill, announced, badge, btn, card, checkbox, iconBox, micPicker, nbsp, pillGroup, ring, spinner, stepLine } from '../ds.js';
import { focusQuietly } from '../dialog.js';
import { capFirst } from '../format.js';
import { offeredModel, runsHere } from '../language-models.js';
import { AppMark, Icon, comboLabel, html } from '../util.js';
import { aiWhere, hardwareHint, localModelRows } from '../vals-ai-setup.js';
import { onbWants } from '../vals-wizard.js';
import { cloudBlock, localBlock, whereTiles } from './ai-connect.js';
import { opensList, pickField, pickList, pickOption, spoken } from './pick-list.js';
import { DICTATION_MODES, MUTED_IN_PROGRAM, keyDemo, micModel } from './settings/capture.js';
import { comboFailure, intoView } from './settings/general.js';

// ---- head and foot -------------------------------------------------------------------------

function downloadBadge({ bad, pct, label, hint, onClick }) {
  if (bad) {
    return html`<button type="button" class="dlb bad" title=${hint} onClick=${onClick}>${Icon('i-rotate', 15)}${label}</button>`;
  }
  return html`<div class="dlb" role="progressbar" aria-label=${label} aria-valuenow=${pct} title=${hint}>${ring(pct, 18)}${label}</div>`;
}

const CAN_SKIP = ['dict', 'calls', 'ai'];

function foot(app, { onbStep: step, onbNextLabel, onbForward, onbPermsGranted }) {
  const later = step === 'perm' && !onbPermsGranted;
  return html`<div class="wfoot">${step !== 'features' && btn('Назад', app.onbBack, { kind: 'quiet first' })}
    ${CAN_SKIP.includes(step) && btn('Мне это не нужно', app.onbSkipStep, { kind: 'quiet' })}
    <span class="grow"></span>${btn(later ? 'Позже' : onbNextLabel, onbForward, { kind: later ? '' : 'primary' })}</div>`;
}

// ---- what to set up ------------------------------------------------------------------------

const featureTile = ({ key, icon, title, text, on, locked, onClick }) => card({ key, icon, title, text, on, locked, onClick, role: 'checkbox' });

const doneMark = () => html`<span class="mk okay" role="img" aria-label="Скачано">${Icon('i-check', 12, 3)}</span>`;

function partState({ done, failed, status, size, pct }) {
  if (done) return doneMark();
  if (failed) return html`<span class="small bad">${status}</span>`;
  if (!status) return html`<span class="small muted">${size}</span>`;
  return pct > 0 ? html`<span class="small busy">${status}</span>${ring(pct, 20)}` : html`<span class="small muted">${status}</span>`;
}

const partText = (part, more) => html`${iconBox(part.icon, { tone: part.key === 'asr' && 'on', size: 15 })}
  <span class="grow"><span class="nm">${part.name}${more}</span><small>${nbsp(part.text)}</small></span>${partState(part)}`;

const speed = (marks) => marks > 0 && html`<span class="speed" role="img" title="Скорость" aria-label=${`Скорость: ${marks} из 3`}>${
  [1, 2, 3].map((i) => html`<i key=${i} class=${i <= marks ? 'on' : ''}></i>`)}</span>`;

const modelOption = (model) => pickOption({
  key: model.repo, label: model.label, badge: model.recommended && 'советуем', note: model.note, on: model.picked, onClick: model.onClick,
  icon: model.logo && html`<img src=${model.logo} width="18" height="18" alt="" />`,
  side: html`${speed(model.speed)}<span class="tiny muted size">${model.size}</span>`,
});

/** The speech model can be changed until the downloads start, and again when they failed. */
function modelRow(app, part, { canChange, options }) {
  if (!canChange) return html`<div class="lrow" key="asr">${partText(part)}</div>`;
  const open = app.state.onbAsrPop;
  return pickList(app, { open, label: 'Модель распознавания', inset: 8 }, html`<button type="button" class="lrow"
    ...${opensList(open)} onClick=${app.onbToggleAsrPop}>${spoken('Модель распознавания')}${
      partText(part, Icon(open ? 'i-chevup' : 'i-chevd', 13, 2.4))}</button>`, () => options().map(modelOption));
}

function downloadHead(app, { onbDl, onbTotalPct }) {
  const action = (icon, label, onClick) => btn(label, onClick, { kind: 'xs', icon });
  return html`<div class="dlhead"><h2>${onbDl.title}</h2>${onbDl.running && html`<span class="small muted" role="progressbar"
      aria-label="Скачано" aria-valuenow=${onbTotalPct}>${onbTotalPct}%</span>`}
    ${onbDl.failed ? action('i-rotate', 'Повторить', app.onbRetry)
      : !onbDl.started && !onbDl.complete && action('i-download', onbDl.startLabel, app.onbStartDownloads)}</div>`;
}

function featuresStep(app, v) {
  const { componentError } = app.state;
  return html`<div class="grid2" role="group" aria-label="Что настроить">${v.onbTiles.map(featureTile)}</div>
    ${downloadHead(app, v)}
    <div class="box">${v.onbParts.map((part) => (part.key === 'asr' ? modelRow(app, part, v.onbAsr)
      : html`<div class="lrow" key=${part.key}>${partText(part)}</div>`))}</div>
    ${v.onbDl.waits ? html`<p class="note" key="waits" role="status">Нет интернета — жду связи</p>`
    : componentError ? html`<p class="note bad" key="failed" role="alert">${capFirst(componentError)}</p>`
      : html`<p class="note">${nbsp(v.onbDeviceLine)}</p>`}`;
}

// ---- permissions ---------------------------------------------------------------------------

function permissionAnswer(row, isNext) {
  if (row.granted) return badge('Разрешено', 'ok');
  return btn(row.asked ? 'Открыть ещё раз' : 'Разрешить', row.request, {
    kind: isNext ? 'xs primary' : 'xs', 'aria-label': `Разрешить: ${row.name}`,
  });
}

function permissionsStep(app, v) {
  const next = v.onbPermissions.find(({ granted }) => !granted);
  return html`<div class="box">${v.onbPermissions.map((row) => html`<div class="lrow access" key=${row.key}>${
      iconBox(row.icon)}<span class="grow"><span class="nm">${row.name}</span><small>${nbsp(row.text)}</small></span>${
      permissionAnswer(row, row === next)}</div>`)}</div>
    ${v.onbNeedsRestart ? html`<div class="after">${btn('Перезапустить', app.onbRestart, { kind: 'sm', icon: 'i-rotate' })}</div>`
    : html`<div class="note after" role="status">${announced(v.onbRestartWaits
      ? 'Перезапустим, когда докачаются модели: иначе загрузка начнётся заново.'
      : 'Потом понадобится перезапуск. Настройка продолжится с этого места.')}</div>`}`;
}

// ---- dictation and microphone --------------------------------------------------------------

const HYBRID_HINT = 'Держите — пишет, пока держите. Коротко нажали — пишет до второго нажатия.';

function micBox(app) {
  const mic = micModel(app);
  const text = mic.stateText || (!mic.showLevel ? '' : app.state.onbMicHeard ? 'Слышно хорошо.'
    : 'Скажите что-нибудь — полоска должна двигаться.');
  const select = pickField(app, {
    open: mic.open, label: 'Микрофон', value: mic.label, mark: Icon('i-mic', 15), onToggle: mic.onToggle,
    disabled: mic.state === 'loading' || mic.state === 'none',
  }, () => mic.devices.map((device) => pickOption({
    key: device.id, label: device.name, on: device.picked, onClick: device.onClick,
    side: device.isDefault && html`<span class="tiny muted">${mic.defaultLabel}</span>`,
  })));
  return html`<div class="box pad"><div class="lb">Микрофон</div>${micPicker({ ...mic, stateText: text }, select)}</div>`;
}

function dictationStep(app) {
  const { dictationMode, dictationHotkey, dictationCapture } = app.state;
  const capturing = dictationCapture === 'dictate';
  const combo = capturing ? 'Клавиша или комбинация…' : comboLabel(dictationHotkey) || 'Не назначена';
  const modes = Object.entries(DICTATION_MODES).map(([key, [label]]) => (
    { label, on: key === dictationMode, onClick: () => app.setDictationMode(key) }));
  return html`<div class="box pad dict2"><div><div class="lb">Клавиша диктовки</div>
      <button type="button" class=${capturing ? 'field tall open' : 'field tall'}
        onClick=${app.startHotkeyCapture('dictate')}>${spoken('Клавиша диктовки')}${Icon('i-keyboard', 16)}<span class="grow cut">${combo}</span>${
        !capturing && html`<span class="tiny muted">Изменить</span>`}</button>${comboFailure(app, 'dictate')}
      <div class="lb next">Клавиша работает</div>${pillGroup(modes, false, 'Клавиша работает')}
      <p class="note">${nbsp(dictationMode === 'hybrid' ? HYBRID_HINT : DICTATION_MODES[dictationMode][1])}</p></div>${keyDemo(app.state)}</div>
    ${micBox(app)}`;
}

// ---- calls ---------------------------------------------------------------------------------

/** A program's own icon, else a round initial: brand drawings of all shapes don't stand well in a row. */
const programMark = (program, size, dim) => AppMark({ ...program, exe: '', size, dim, radius: 99 });

const PREVIEWS = {
  ask: ['Записать?', () => html`<span class="btn xs primary">Записать</span><span class="btn xs">Не сейчас</span>`],
  audio: ['Пишется звук', () => html`<span class="btn xs danger">Стоп</span>`],
  video: ['Пишутся звук и видео', () => html`<span class="btn xs danger">Стоп</span>`],
};

/** What will appear on the screen when a call begins. */
function callPreview({ onbRule, onbCallAppsChosen: [program = { title: 'Zoom', color: '#2D8CFF', initial: 'Z' }] }) {
  const [text, buttons] = PREVIEWS[onbRule];
  return html`<div class="askpanel" aria-hidden="true">${programMark(program, 30)}<span class="grow"><span class="cut">Созвон в ${
    program.title}</span><small>${onbRule !== 'ask' && html`<i class="dot-rec"></i>`}${text}</small></span>${buttons()}</div>`;
}

const SHOWN_MARKS = 5;

function callsStep(app, v) {
  const { onbCallAppsPop } = app.state;
  const marks = v.onbCallAppsChosen.slice(0, SHOWN_MARKS).map((program) => html`<span key=${program.title}>${programMark(program, 22)}</span>`);
  return html`<div class="box pad"><div class="lb">Когда начинается звонок</div>${pillGroup(v.onbRules, false, 'Когда начинается звонок')}${callPreview(v)}${
    v.onbRule !== 'ask' && html`<p class="note">${nbsp(MUTED_IN_PROGRAM)}</p>`}</div>
    <div class="box pad"><div class="lb">Программы для встреч</div>${pickField(app, {
      open: onbCallAppsPop, label: 'Программы для встреч', value: v.onbCallAppsLabel, bad: v.onbCallAppsEmpty, multiple: true,
      mark: marks.length > 0 && html`<span class="marks">${marks}</span>`, onToggle: app.onbToggleCallAppsPop,
    }, () => v.onbCallApps.map((program) => html`<button type="button" role="option" key=${program.title} aria-selected=${program.on} class="opt"
      onClick=${program.onClick}>${programMark(program, 20, !program.on)}<span class="grow cut">${program.title}</span>
      ${checkbox(program.on)}</button>`))}
      ${v.onbCallAppsEmpty && html`<p class="note bad" role="alert" ref=${intoView}>Отметьте хотя бы одну программу — или нажмите «Мне это не нужно».</p>`}
      ${addPill('Добавить свою', app.openCallsPicker)}</div>
    ${!onbWants(app.state, 'dict') && micBox(app)}`;
}

// ---- language model ------------------------------------------------------------------------

function aiStep(app) {
  const where = aiWhere(app.state);
  const hint = where === 'cloud' && app.state.onbHw?.local_ok ? 'Считать будет сервис: ему уходит текст записи.'
    : hardwareHint(app.state, 'Железо потянет', 'проще подключить ключ, считать будет сервис.');
  return html`${whereTiles(where, app.pickAiWhere)}<p class="note hint">${nbsp(hint)}</p>
    <div class="box pad">${where === 'local' ? localBlock(app) : cloudBlock(app, () => app.onbFinishThen('cloud'))}</div>`;
}

// ---- the end -------------------------------------------------------------------------------

const bigBox = (icon, tone = 'on') => iconBox(icon, { tone: `big ${tone}`, size: 26 });

const downloading = (told, pct, heading, text) => html`<span class="dlring" role="progressbar" aria-label=${told} aria-valuenow=${pct}>${
  ring(pct, 64)}<b>${pct}%</b></span><h2>${heading}</h2><p>${text}</p>`;

function benchCard(app, v) {
  const { benchRunning, benchNow, benchIndex, benchTotal, benchError, componentError, modelDownloading, modelDownloadProgress } = app.state;
  if (!v.onbReady && componentError && !v.onbDl.waits) {
    return html`${bigBox('i-alert', 'bad')}<h2>Скачалось не всё</h2><p role="alert">${capFirst(componentError)}</p>
      ${btn('Повторить', app.onbRetry, { kind: 'sm', icon: 'i-rotate' })}`;
  }
  if (!v.onbReady) {
    const now = v.onbParts.find(({ done, pct }) => !done && pct > 0);
    return downloading('Модели скачаны', v.onbTotalPct, 'Скачиваем модели',
      v.onbDl.waits ? 'Нет интернета — жду связи' : now ? `${now.name} — ${now.pct}%` : 'Скоро начнём');
  }
  if (benchRunning) {
    return html`${bigBox(spinner(26))}<h2>Измеряем скорость</h2><div role="status">${
      announced(`${benchNow || 'Готовим запись'}${benchTotal > 1 ? ` — ${benchIndex || 1} из ${benchTotal}` : ''}`)}</div>
      ${btn('Остановить', app.benchCancel, { kind: 'sm' })}`;
  }
  if (modelDownloading) {
    return downloading('Модель скачана', Math.round(modelDownloadProgress), 'Скачиваем модель', app.backend.modelName(modelDownloading));
  }
  const result = v.onbBenchResult;
  const again = btn(result ? 'Замерить ещё раз' : 'Замерить', v.onbBenchRun, { kind: 'sm', icon: result ? 'i-rotate' : 'i-gauge' });
  return html`${bigBox('i-gauge')}<div role="status"><h2>${nbsp(result?.title || 'Насколько быстро?')}</h2>
    ${announced(result?.text || 'Замерим, за сколько этот компьютер расшифрует час записи.')}
    ${result?.live && html`<p>${nbsp(`${result.live}.`)}</p>`}</div>
    ${benchError && html`<p class="note bad" role="alert">${benchError}</p>`}
    ${result?.lighter ? html`<div class="row">${btn(result.lighter.label, () => app.onbTakeLighter(result.lighter.repo), { kind: 'sm primary' })}${again}</div>`
    : again}`;
}

const settingsCard = (app, icon, title, text, page) => card({
  key: page, icon, title, text, hint: `${title}: открыть настройки`, onClick: () => app.onbFinishThen(page),
});

function aiCard(app) {
  const { ai } = app.state;
  const provider = app.shownProvider();
  const model = offeredModel(ai, provider);
  const label = localModelRows(app.state).find(({ id }) => id === model)?.label || model || 'Модель не выбрана';
  const here = runsHere(ai, provider);
  return settingsCard(app, 'i-sparkle', 'Конспекты', here && model ? `${label}, локально` : label, here ? 'models' : 'cloud');
}

function doneStep(app, v) {
  const { state } = app;
  const cards = [
    onbWants(state, 'dict') && settingsCard(app, 'i-keyboard', 'Диктовка', comboLabel(state.dictationHotkey) || 'Клавиша не назначена', 'dictation'),
    onbWants(state, 'ai') && aiCard(app),
  ].filter(Boolean);
  return html`<div class="box finish">${benchCard(app, v)}</div>${cards.length > 0 && html`<div class="grid2">${cards}</div>`}${
    v.onbNextQuestion && html`<p class="note hint">${nbsp(v.onbNextQuestion)}</p>`}`;
}

// ---- frame ---------------------------------------------------------------------------------

const BODIES = {
  features: featuresStep, perm: permissionsStep, dict: dictationStep, calls: callsStep, ai: aiStep, done: doneStep,
};

export function renderOnboarding(app, v) {
  const step = v.onbStep;
  if (!app.state.onboardingOpen) return null;
  const showsBadge = v.onbDlBadge && !(step === 'done' && !v.onbReady);
  // A screen reader passes over a heading that gets the focus, and tells a dialog by the name that it came with.
  return html`<section class="wiz" key=${step} role="dialog" aria-label=${v.onbTitle} aria-describedby="step-lead" tabindex="-1"
    ref=${focusQuietly}>
    <div class="whead">${v.onbSteps.length > 1 && stepLine(v.onbSteps)}${
      showsBadge && downloadBadge(v.onbDlBadge)}</div>
    <div class="wbody"><div class="wcol"><div class="head"><h1 class="title">${v.onbTitle}</h1>
      <p class="lead" id="step-lead">${nbsp(v.onbLead)}</p></div>${BODIES[step](app, v)}</div></div>
    ${foot(app, v)}
  </section>`;
}
