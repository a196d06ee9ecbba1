// The kit of every window: builders that give the markup of the controls. Their look stands in kit.css, the palette in
// tokens.css. Knows nothing of the App. What a builder doesn't name among its options goes to its element as an
// attribute; `kind` is a list of the control's classes.
import { ARROWS, clamp } from './common.js';
import { Icon, html } from './util.js';

export const classes = (...names) => names.filter(Boolean).join(' ');
const iconOf = (icon, size) => (typeof icon === 'string' ? Icon(icon, size) : icon);

// ---- text ------------------------------------------------------------------------------------

// The separator before the word is only looked at: in a run of short words it has just tied the word before.
const SHORT_WORD = new RegExp('(?<=^|[\\s(«"])('
  + '[а-яёa-z]{1,2}|\\d+|для|без|под|над|при|про|изо|обо|ото|или|как|что|это|его|еще|ещё|уже|все|всё|так|чем|где'
  + ')\\s+', 'gi');

/** Russian typography: a short word or a number never ends a line, a dash never begins one. */
export function nbsp(text) {
  if (typeof text !== 'string') return text;
  return text.replace(SHORT_WORD, '$1\u00a0').replace(/\s+(?=[—–])/g, '\u00a0');
}

/** A peak level in 0…1 as the share of a meter in percent: −60 dB is empty, 0 dB full. */
export function meterPct(level) {
  if (!(level > 0.001)) return 0;
  return clamp(((20 * Math.log10(level) + 60) / 60) * 100, 0, 100);
}

export const meterColor = (level) => (level >= 0.99 ? 'var(--bad)' : 'rgba(var(--cyan),0.86)');

const clampPct = (pct) => clamp(Number(pct) || 0, 0, 100);

/** Circumference of the progress ring, radius 9.5 on a 24-unit box. */
const RING_LEN = 59.69;

/** The `stroke-dasharray` of a progress ring. */
export const ringDash = (pct) => `${((clampPct(pct) / 100) * RING_LEN).toFixed(1)} ${RING_LEN}`;

// ---- words -----------------------------------------------------------------------------------

export const title = (text, attributes) => html`<h1 class="title" ...${attributes}>${text}</h1>`;
export const lead = (text) => html`<p class="lead">${nbsp(text)}</p>`;
export const groupHead = (text) => html`<h2 class="cap">${text}</h2>`;
export const label = (text) => html`<div class="ttl">${nbsp(text)}</div>`;
export const desc = (text) => html`<p class="dsc">${nbsp(text)}</p>`;
export const divider = () => html`<hr class="hr" />`;

/** A remark; nothing without a text. `tone`: ok, warn, bad or accent. */
export const note = (text, { tone, icon, kind, ...rest } = {}) => text && html`<p key=${rest.role && text} class=${classes('note', tone, kind)}
  ...${rest}>${iconOf(icon, 14)}${nbsp(text)}</p>`;

/**
 * What changes in a live region (role="status"). The web view tells screen readers of new paragraphs only, so other words are
 * another one.
 */
export const announced = (text, after) => text && html`<p key=${text}>${nbsp(text)}${after}</p>`;

/** `tone`: ok, bad or accent. */
export const badge = (text, tone) => html`<span class=${classes('badge', tone)}>${text}</span>`;

// ---- buttons ---------------------------------------------------------------------------------

const buttonIconSize = (kind) => (/\bxs\b/.test(kind) ? 14 : /\bsm\b/.test(kind) ? 15 : 16);

/** `kind`: a size (sm, xs) and a voice (primary, quiet, danger). */
export const btn = (text, onClick, { kind = '', icon, disabled, ...rest } = {}) => html`<button type="button"
  class=${classes('btn', kind, disabled && 'off')} disabled=${disabled} onClick=${onClick} ...${rest}>${
  iconOf(icon, buttonIconSize(kind))}${text}</button>`;

/** A button at the foot of a modal window. `kind`: primary or danger. */
export const mainBtn = (text, onClick, { kind, ...rest } = {}) => html`<button type="button" class=${classes('mbtn', kind)}
  onClick=${onClick} ...${rest}>${text}</button>`;

export const linkBtn = (text, onClick, { danger, ...rest } = {}) => html`<button type="button" class=${classes('link', danger && 'dang')}
  onClick=${onClick} ...${rest}>${text}</button>`;

/** Opens the system's dialog for what `name` names. */
export const pickBtn = (name, onClick) => btn('Выбрать', onClick, { kind: 'sm', title: `${name}: выбрать` });

/** `of`: what it acts on, for those who don't see where it stands. */
export const iconButton = (name, icon, onClick, { cls, size = 15, of, ...rest } = {}) => html`<button type="button"
  class=${classes('ib', cls)} title=${name} aria-label=${of ? `${name}: ${of}` : name} onClick=${onClick} ...${rest}>${iconOf(icon, size)}</button>`;

/** Adds an item of one's own; drawn as the continuation of a list. */
export const addPill = (text, onClick) => html`<button type="button" class="addpill" onClick=${onClick}>${Icon('i-plus', 14)}${text}</button>`;

// ---- choices ---------------------------------------------------------------------------------

/** How a button tells that it is chosen depends on its role. */
const chosen = (role, on) => ({ role, [role === 'option' ? 'aria-selected' : role ? 'aria-checked' : 'aria-pressed']: on });

/** An icon, or something as small, on a plate. `tone`: on, bad, big, bare (none). */
export const iconBox = (icon, { tone, size = 17 } = {}) => html`<span class=${classes('plate', tone)}>${iconOf(icon, size)}</span>`;

/** Round: one of several. */
export const mark = (on, size = 13) => html`<span class=${classes('mark', on && 'on')}>${Icon('i-check', size, 3)}</span>`;
/** Square: any number of them. */
export const checkbox = (on, attributes) => html`<span class=${classes('check', on && 'on')} ...${attributes}>${Icon('i-check', 13, 3)}</span>`;

/** A large choice. With the role "radio" it has a mark, with "checkbox" a box; without one it is a plain button. */
export const card = ({ icon, title: name, text, role, on, locked, hint, ...rest }) => html`<button type="button"
  class=${classes('tile', on && 'on')} title=${hint} aria-disabled=${locked} ...${chosen(role, on)} ...${rest}>${
  iconBox(icon, { tone: on && 'on' })}<span class="grow"><span class="row"><span class="tt grow">${name}</span>${
  role === 'checkbox' && checkbox(on, locked && { style: { opacity: 0.55 } })}</span>${
  text && html`<small class=${role ? undefined : 'cut'}>${nbsp(text)}</small>`}</span>${role === 'radio' && mark(on)}</button>`;

export const chip = (content, onClick, { on, role, kind, ...rest } = {}) => html`<button type="button" class=${classes('chip', kind, on && 'on')}
  ...${chosen(role, on)} onClick=${onClick} ...${rest}>${content}</button>`;

const choicesIn = (group) => [...group.querySelectorAll('[role="radio"]:enabled, [role="tab"]:enabled')];

/** Arrows lead through radio buttons or tabs, which together are one stop of the Tab key. */
export function walkByArrows(e) {
  const all = choicesIn(e.currentTarget);
  if (!ARROWS[e.key] || !all.includes(e.target)) return null;
  e.preventDefault();
  const [across, down] = ARROWS[e.key];
  const next = all.at((all.indexOf(e.target) + across + down) % all.length);
  next.focus();
  return next;
}

export const chooseByArrows = (e) => walkByArrows(e)?.click();

/** After every drawing, as only then it is known which of them can be chosen. */
function makeOneStop(group) {
  const all = group ? choicesIn(group) : [];
  const stop = all.find((radio) => radio.ariaChecked === 'true') || all[0];
  all.forEach((radio) => { radio.tabIndex = radio === stop ? 0 : -1; });
}

/** A row of buttons with the role "radio". */
export const radioGroup = (name, cls, buttons) => html`<div class=${cls} role="radiogroup" aria-label=${name} onKeyDown=${chooseByArrows}
  ref=${(group) => makeOneStop(group)}>${buttons}</div>`;

function oneOf(cls, options, { label: name, role }) {
  const isRadio = role === 'radiogroup';
  const buttons = options.map((option) => html`<button type="button" key=${option.label} class=${classes(option.on && 'on', option.dense && 'dense')}
    ...${chosen(isRadio ? 'radio' : undefined, !!option.on)} title=${option.title} disabled=${option.disabled}
    onClick=${option.onClick}>${option.label}${option.small && html`<small>${option.small}</small>`}</button>`);
  return isRadio ? radioGroup(name, cls, buttons) : html`<div class=${cls} role=${role} aria-label=${name}>${buttons}</div>`;
}

/** One of several, in a row of settings. `options`: {label, small, on, onClick, disabled, title}; `kind`: low, full, soft, two. */
export const segmentBar = (options, { label: name, kind = 'low', role = 'radiogroup' } = {}) => oneOf(
  classes('segbar', kind), options, { label: name, role });

/** The same, larger and over the whole row unless it is to `fit` its content. Its options may be `dense`. */
export const pillGroup = (options, fit = false, name) => oneOf(
  classes('pills', fit && 'fit'), options, { label: name, role: name ? 'radiogroup' : 'group' });

/** A disabled switch still takes the pointer: its `hint` says why it is off. */
export const toggle = ({ on, label: name, onClick, disabled, hint }) => html`<button type="button" class=${classes('toggle', on && 'on')}
  role="switch" aria-checked=${!!on} aria-label=${name} title=${disabled ? hint : undefined}
  aria-disabled=${disabled ? true : undefined} onClick=${disabled ? undefined : onClick}><span></span></button>`;

// ---- fields and lists ------------------------------------------------------------------------

export const input = ({ label: name, bad, type = 'text', onCommit, ...rest }) => html`<input class=${classes('input', bad && 'bad')}
  type=${type} aria-label=${name} aria-invalid=${bad ? true : undefined} autocomplete="off" spellcheck=${false} onChange=${onCommit}
  ...${rest} />`;

/** The field that opens a list (list.js) and shows what is chosen in it. */
export const selectField = ({ label: name, value, remark, icon, hint, open, tall, bad, onToggle, ...rest }) => html`<button type="button"
  class=${classes('field', tall && 'tall', open && 'open', bad && 'bad')} aria-haspopup="listbox" aria-expanded=${!!open}
  title=${hint || value} onClick=${onToggle} ...${rest}><span class="sr">${name}: </span>${iconOf(icon, 15)}<span class="grow cut">${value}</span>${
  remark && html`<span class="tiny muted cut">${remark}</span>`}${Icon(open ? 'i-chevup' : 'i-chevd', 13, 2.4)}</button>`;

/**
 * An entry of a list. `tag` stands behind its name and `remark` under it; at the right stand `side`, `meta` and,
 * when it is `on`, a tick. `kind`: small or danger.
 */
export const opt = ({ key, label: name, tag, remark, icon, side, meta, on, tick = on, role, kind, title: hint, onClick }) => html`<button
  type="button" key=${key ?? name} class=${classes('opt', kind, on && 'on')} ...${chosen(role, role ? !!on : on)} title=${hint}
  onClick=${onClick}>${iconOf(icon, kind === 'small' ? 14 : 15)}<span class="grow"><span class="row"><span class="cut">${name}</span>${
  tag && badge(tag, 'accent')}</span>${remark && html`<small class="cut">${remark}</small>`}</span>${side}${
  meta && html`<small>${meta}</small>`}${tick && Icon('i-check', 14, 2.4)}</button>`;

/** The choice of a microphone: its `select`, the level, and what there is to say about the device. */
export const micPicker = ({ showLevel, levelPct, stateText, stateBad, onKeepSystem }, select) => html`<div class="micpick">${select}${
  showLevel && progressBar(levelPct, { kind: 'level', 'aria-hidden': true })}<div class=${
  classes('note', stateBad && 'bad')} role="status">${
  announced(stateText, onKeepSystem && html` ${linkBtn('Оставить этот', onKeepSystem)}`)}</div></div>`;

// ---- progress and steps ----------------------------------------------------------------------

/** With `pct` null nobody knows how far it is. */
export const progressBar = (pct, { kind, ...rest } = {}) => html`<div class=${classes('bar', kind, pct === null && 'unknown')} ...${rest}><i
  style=${pct === null ? undefined : { width: `${clampPct(pct)}%` }}></i></div>`;

/** The ring that closes as work goes on; `size` in pixels. */
export const ring = (pct, size = 24) => html`<svg class="ring" viewBox="0 0 24 24" aria-hidden="true"
  style=${{ width: size, height: size }}><circle class="t" cx="12" cy="12" r="9.5" /><circle class="v" cx="12" cy="12"
  r="9.5" stroke-dasharray=${ringDash(pct)} /></svg>`;

/** Something is being fetched or counted. */
export const spinner = (size = 16) => Icon('i-spinner', size, 2.2, 'none', 'currentColor', undefined, 'spin');

export const stepDot = (number, done) => html`<span class="sdot">${done ? Icon('i-check', 12, 3) : number}</span>`;

function step({ label: name, done, active, onClick }, i) {
  const Tag = onClick ? 'button' : 'span';
  return html`${i > 0 && html`<i class="sline"></i>`}<${Tag} type=${onClick && 'button'} class=${classes('step', active ? 'active' : done && 'done')}
    title=${name} aria-current=${active ? 'step' : undefined} onClick=${onClick}>${stepDot(i + 1, done)}<span class="sl">${name}</span><//>`;
}

/** The row of a wizard's steps: {label, done, active, onClick}. Only a step with `onClick` leads back. */
export const stepLine = (steps) => html`<div class="steps">${steps.map(step)}</div>`;

// ---- sliders and levels ----------------------------------------------------------------------

/** The one slider: the style sheet draws its track from the filled share. `text`: its value as it is told, with the unit. */
export function range({ min = 0, max = 100, step = 1, value, text, disabled, label: name, onInput, onCommit }) {
  const filled = max > min && Number.isFinite(Number(value))
    ? Math.round(((clamp(Number(value), min, max) - min) / (max - min)) * 100) : 0;
  return html`<input type="range" class="ui-range" min=${min} max=${max} step=${step} value=${value} disabled=${disabled}
    aria-label=${name} aria-valuetext=${text} onInput=${onInput} onChange=${onCommit} style=${{ '--p': filled }} />`;
}

const STEP = 10;
const KEYS = { ArrowRight: 1, ArrowUp: 1, PageUp: 1, ArrowLeft: -1, ArrowDown: -1, PageDown: -1 };

/**
 * A slider in steps of ten. A stored value between the steps stands where it is (75 stays 75), so the input
 * itself moves by one and the steps are made here. Browsers tell nothing of the end of a move whose value was
 * corrected on the way, so the release of pointer and key count too; what was written is not written again.
 */
export function rangeRow({ label: name, value, min, max, onInput, onCommit }) {
  const share = (at) => ((at - min) / (max - min)) * 100;
  const place = (pct) => ({ left: `calc(8px + (100% - 16px) * ${pct / 100})` });
  const ticks = Array.from({ length: (max - min) / STEP - 1 }, (_, i) => share(min + (i + 1) * STEP));
  const set = (slider, next) => {
    slider.value = clamp(next, min, max);
    onInput({ target: slider });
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
    ${range({ label: name, min, max, value, text: `${value}%`, onInput: (e) => set(e.target, Math.round(e.target.value / STEP) * STEP) })}
    <span class="tip" aria-hidden="true" style=${place(share(value))}>${value}%</span>
    <div class="ends" aria-hidden="true"><span>${min}</span><span>${max}</span></div></div>`;
}

/** Who moves it many times a second finds its fill by `data-meter` and writes straight into it. */
export const levelMeter = (level, meterKey) => html`<div class="bar level"><i data-meter=${meterKey}
  style=${{ width: `${meterPct(level)}%`, background: meterColor(level) }}></i></div>`;

/** The name of a sound track, the button of its `filters` ({label, active, bad, onOpen}) and what stands at the `right`. */
export const trackHead = ({ label: name, filters, right }) => html`<div class="trackhead"><span class="row">${name}${
  filters && iconButton('Фильтры', 'i-sliders', filters.onOpen, {
    'aria-label': filters.label, cls: filters.bad ? 'bad' : filters.active && 'active',
  })}</span>${right}</div>`;

export function mixerChannel({ label: name, value, level, meter, meterKey, onInput, onCommit, filters }) {
  const percent = `${Math.round(value)}\u00a0%`;
  return html`<div class="channel">${trackHead({ label: name, filters, right: html`<span class="small nums t3">${percent}</span>` })}
  ${meter && levelMeter(level, meterKey)}
  ${range({ max: 200, value, text: percent, label: `Громкость: ${name}`, onInput, onCommit })}</div>`;
}
