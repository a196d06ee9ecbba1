// The pieces every settings page is put together from: sections, cards, rows and their controls.
import { nbsp, range, ring, toggle } from '../../ds.js';
import { featureOn } from '../../features.js';
import { Icon, html } from '../../util.js';

// ---- frame of a page -----------------------------------------------------------------------

/** Rows that belong together, under an optional caption. Missing rows leave no trace. */
export const section = ({ title, text }, ...body) => html`<section class="sec">
  ${title && html`<h2 class="cap">${title}</h2>`}${text && html`<p class="dsc">${nbsp(text)}</p>`}${body}</section>`;

export const card = (...rows) => html`<div class="card">${rows}</div>`;

const titleOf = ({ title, text, badge }) => html`<div class="row" style=${{ gap: 10 }}><div class="ttl">${nbsp(title)}</div>
  ${badge}</div>${text && html`<p class="dsc">${nbsp(text)}</p>`}`;

/** Title and description at the left, the control at the right, what it unfolds below. */
export const row = ({ title, text, badge, mark, control, slider, wide, flash, rowRef }, ...under) => html`<div ref=${rowRef}
  class=${['srow', (text || mark) && 'top', wide && 'wide', flash && 'flash'].filter(Boolean).join(' ')}>
  ${mark
    ? html`<div class="row" style=${{ gap: 12, alignItems: 'flex-start' }}>${mark}
      <div>${titleOf({ title, text, badge })}</div></div>`
    : html`<div>${titleOf({ title, text, badge })}</div>`}
  ${slider || html`<div class="ctl">${control}</div>`}
  ${under.filter(Boolean).map((part) => html`<div class="under">${part}</div>`)}</div>`;

/** Title on top, the control in full width below, then a remark. */
export const field = ({ title, text, badge }, control, remark) => html`<div class="srow top">
  <div class="under" style=${{ margin: 0 }}>${titleOf({ title, text, badge })}</div>
  <div class="under">${control}</div>${remark}</div>`;

export const note = (text, { tone = '', icon, under, role } = {}) => text && html`<p role=${role}
  class=${['note', tone, under && 'under'].filter(Boolean).join(' ')} style=${under ? { marginTop: 6 } : undefined}>
  ${icon && Icon(icon, 14, 2)}${nbsp(text)}</p>`;

/** A remark under the cards, on the text edge of the page. */
export const footnote = (text) => html`<p class="note" style=${{ margin: '12px 16px 0' }}>${nbsp(text)}</p>`;

/** Something is being fetched or counted. */
export const spinner = (size = 16) => Icon('i-spinner', size, 2.2, 'none', 'currentColor', undefined, 'spin');

export const waitLine = (text = 'Загружаю настройки…') => html`<div class="row note" role="status"
  style=${{ gap: 10, margin: '8px 16px' }}>${spinner()}${text}</div>`;

// ---- buttons -------------------------------------------------------------------------------

export const button = (label, onClick, { kind = 'xs', icon, disabled, title, style } = {}) => html`<button type="button"
  class=${`btn ${kind}${disabled ? ' off' : ''}`} disabled=${disabled} title=${title} style=${style} onClick=${onClick}>
  ${icon && Icon(icon, 14, 2)}${label}</button>`;

export const link = (label, onClick, { danger, style } = {}) => html`<button type="button"
  class=${danger ? 'link dang' : 'link'} style=${style} onClick=${onClick}>${label}</button>`;

// ---- choices -------------------------------------------------------------------------------

/** One of several. `options`: {label, small, on, onClick, disabled}. */
export const pills = (label, options, kind = 'low') => html`<div class=${`segbar ${kind}`} role="radiogroup"
  aria-label=${label}>${options.map((option) => html`<button type="button" role="radio" key=${option.label}
    aria-checked=${!!option.on} class=${option.on ? 'on' : ''} disabled=${option.disabled} onClick=${option.onClick}>
    ${option.label}${option.small && html`<small>${option.small}</small>`}</button>`)}</div>`;

/** Options for `pills` from [value, label] pairs. */
export const choices = (pairs, current, choose) => pairs.map(([value, label]) => (
  { label, on: value === current, onClick: () => choose(value) }));

/** A field whose list is drawn over the frame, out of reach of the scrolling page. */
export function listField(app, { kind, label, value, hint, icon, disabled, style, minWidth }, options) {
  const open = app.state.anchorPop?.kind === kind;
  const list = () => options().map((option) => html`<button type="button"
    role="option" aria-selected=${!!option.on} key=${option.key ?? option.label} title=${option.label}
    class=${option.on ? 'opt on' : 'opt'} onClick=${() => { app.closeAnchored(); option.onClick(); }}>
    <span class="grow cut">${option.label}</span>${option.small && html`<span class="micro dim">${option.small}</span>`}
    ${option.on && Icon('i-check', 14, 2.4)}</button>`);
  return html`<button type="button" class=${open ? 'field open' : 'field'} aria-label=${`${label}: ${value}`}
    aria-haspopup="listbox" aria-expanded=${open} title=${hint || value} disabled=${disabled}
    style=${{ ...style, ...(disabled ? { opacity: 0.55, cursor: 'default' } : {}) }}
    onClick=${(e) => app.openAnchored(kind, e, list, { minWidth, role: 'listbox', label })}>${icon && Icon(icon, 15, 2)}
    <span class="grow cut">${value}</span>${Icon(open ? 'i-chevup' : 'i-chevd', 13, 2.4)}</button>`;
}

// ---- switches ------------------------------------------------------------------------------

const on = (field) => (state) => !!state[field];
const recording = (field, byDefault) => ({ recInfo }) => recInfo?.[field] ?? byDefault;

// App action that flips it: [when it is on, accessible name, what the action is called with].
const SWITCHES = {
  toggleAutostart: [on('autostart'), 'Автозапуск'],
  toggleAutostartMinimized: [on('autostartMinimized'), 'Запускать свёрнутым'],
  toggleExplorer: [on('explorerMenu'), 'Быстрые действия в Проводнике'],
  toggleBgAnimated: [on('bgAnimated'), 'Анимация фона'],
  toggleSounds: [on('soundsOn'), 'Звуки'],
  toggleAutoInstall: [on('autoInstall'), 'Обновляться автоматически'],
  toggleDictation: [on('dictationOn'), 'Голосовой ввод'],
  toggleDictationClipboard: [on('dictationClipboard'), 'Копировать в буфер обмена'],
  toggleDictationLiveInsert: [on('dictationLiveInsert'), 'Печатать по ходу речи'],
  toggleDictationCommands: [on('dictationCommands'), 'Знаки препинания голосом'],
  toggleCalls: [on('callsOn'), 'Записывать звонки'],
  toggleCallsAppAudioOnly: [on('callsAppAudioOnly'), 'Только звук программы созвона'],
  toggleRecCountdown: [recording('countdown', true), 'Отсчёт 3 секунды перед записью'],
  toggleRecOpenEditor: [recording('open_editor', true), 'Открывать редактор после записи'],
  toggleRecOneFile: [recording('one_file', false), 'Быстрая запись'],
  toggleCallsCleanMic: [on('callsCleanMic'), 'Убирать шум микрофона'],
  toggleLiveFilters: [on('liveFilters'), 'Применять фильтры при записи'],
  toggleNvenc: [on('nvenc'), 'Аппаратное ускорение'],
  toggleWatch: [on('watchOn'), 'Следить за папкой'],
  toggleObsidian: [on('obsidianOn'), 'Obsidian'],
  toggleNotion: [on('notionOn'), 'Notion'],
  toggleWebhook: [on('webhookOn'), 'n8n'],
  toggleDiarize: [on('diarizeOn'), 'Разделять по спикерам'],
  toggleSaved: [on('savedOn'), 'Узнавать знакомые голоса'],
  toggleTelemetry: [on('telemetry'), 'Отправлять анонимную статистику'],
  toggleDeleteSource: [on('deleteSourceAfterSuccess'), 'Удалять исходник после обработки'],
  toggleAiThink: [({ ai }) => !!ai?.think, 'Режим рассуждений'],
  toggleAiOpt: [on('aiOptAutostart'), 'Автоматический конспект', 'aiOptAutostart'],
};

export function switchRow(app, action, options, ...under) {
  const [isOn, label, argument] = SWITCHES[action];
  const onClick = argument ? () => app[action](argument) : app[action];
  return row({ ...options, control: toggle({ on: isOn(app.state), label, onClick }) }, ...under);
}

/** Stands on the sound page, or on the first one while that page is missing. */
export const soundsRow = (app) => switchRow(app, 'toggleSounds', {
  title: 'Звуковые сигналы',
  text: featureOn('audio') ? 'Короткий сигнал в начале и в конце записи и диктовки и ещё один, когда готова расшифровка.'
    : 'Короткий сигнал, когда готова расшифровка.',
});

// ---- text and folders ----------------------------------------------------------------------

export const textInput = ({ value, placeholder, label, bad, title, type = 'text', style, onInput, onCommit, onKeyDown }) => html`<input
  title=${title} class=${bad ? 'input bad' : 'input'} type=${type} value=${value} placeholder=${placeholder} aria-label=${label}
  aria-invalid=${bad ? true : undefined} autocomplete="off" spellcheck=${false} style=${style}
  onInput=${onInput} onChange=${onCommit} onKeyDown=${onKeyDown} />`;

/** A folder: typed and taken over on Enter or on leaving the field, or chosen in the dialog. */
export function folderField(app, { field: name, label, placeholder, onChange }) {
  const value = app.state[name];
  const onPick = () => app.backend?.pickFolder((folder) => onChange({ type: 'change', target: { value: folder } }));
  return html`<div class="path">
    ${textInput({ label, value, placeholder, title: value, bad: app.state.badFolder === name, onInput: onChange, onCommit: onChange })}
    ${button('Выбрать', onPick, { kind: 'sm', title: `${label}: выбрать` })}</div>`;
}

// ---- sliders -------------------------------------------------------------------------------

const STEP = 10;
const KEYS = { ArrowRight: 1, ArrowUp: 1, PageUp: 1, ArrowLeft: -1, ArrowDown: -1, PageDown: -1 };

/**
 * A slider in steps of ten. A stored value between the steps stands where it is (75 stays 75), so the input
 * itself moves by one and the steps are made here. Browsers tell nothing of the end of a move whose value was
 * corrected on the way, so the release of pointer and key count too; what was written is not written again.
 */
export function tenSlider({ label, value, min, max, onInput, onCommit }) {
  const share = (at) => ((at - min) / (max - min)) * 100;
  const place = (pct) => ({ left: `calc(8px + (100% - 16px) * ${pct / 100})` });
  const ticks = Array.from({ length: (max - min) / STEP - 1 }, (_, i) => share(min + (i + 1) * STEP));
  const set = (input, next) => {
    input.value = Math.min(max, Math.max(min, next));
    onInput({ target: input });
  };
  const onKeyDown = (e) => {
    const direction = KEYS[e.key];
    if (!direction) return;
    e.preventDefault();
    const steps = value / STEP;
    set(e.target, (direction > 0 ? Math.floor(steps) + 1 : Math.ceil(steps) - 1) * STEP);
  };
  const remember = (box) => { if (box) box.dataset.written ??= value; };
  const commit = (box) => {
    const now = box.querySelector('input').value;
    if (box.dataset.written === now) return;
    box.dataset.written = now;
    onCommit();
  };
  const onRelease = (e) => commit(e.currentTarget);
  // The pointer may be let go anywhere on the page.
  const onPointerDown = ({ currentTarget: box }) => window.addEventListener('pointerup', () => commit(box), { once: true });
  return html`<div class="slide" ref=${remember} onKeyDown=${onKeyDown} onKeyUp=${onRelease} onChange=${onRelease}
    onPointerDown=${onPointerDown}>${ticks.map((pct) => html`<i class="tick" key=${pct} style=${place(pct)}></i>`)}
    ${range({ label, min, max, value, onInput: (e) => set(e.target, Math.round(e.target.value / STEP) * STEP) })}
    <span class="tip" aria-hidden="true" style=${place(share(value))}>${value}%</span>
    <div class="ends" aria-hidden="true"><span>${min}</span><span>${max}</span></div></div>`;
}

// ---- keys and progress ---------------------------------------------------------------------

export const keyCaps = (keys) => html`<span class="keys">${
  keys.map((key, i) => html`<span class="key" key=${i}>${key}</span>`)}</span>`;

export const percentRing = (pct) => html`${ring(pct, 18)}<span class="small" style=${{ color: 'var(--accent-text)' }}>${
  Math.round(pct)}%</span>`;
