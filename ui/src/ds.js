// The design system: tokens and control builders. Screens take every colour, radius and size from
// here or from the style sheets; the values themselves stand in tokens.css.
// Style builders return a style record, element builders a rendered tree.
import { html, hov, Icon } from './util.js';

// ---- tokens ----------------------------------------------------------------------------------

const alpha = (hue) => (a) => `rgba(var(--${hue}),${a})`;
const ink = alpha('ink');
const cyan = alpha('cyan');
const white = alpha('w');
const green = alpha('green');

export const C = {
  text: 'var(--text)', text2: 'var(--text2)', text3: 'var(--text3)', muted: 'var(--muted)', dim: 'var(--dim)',
  faint: 'var(--faint)', ghost: 'var(--ghost)', ink,
  accent: 'var(--accent)', accentText: 'var(--accent-text)', on: 'var(--on-accent)', onDeep: 'var(--on-deep)',
  sel: 'var(--sel)', selSoft: 'var(--sel-soft)', selFaint: 'var(--sel-faint)', cyan,
  ok: 'var(--ok)', okText: 'var(--ok-text)', okSoft: 'var(--ok-soft)', green,
  bad: 'var(--bad)', badText: 'var(--bad-text)', badSoft: 'var(--bad-soft)', badLine: 'var(--bad-line)',
  warn: 'var(--warn)',
  sunken: 'var(--sunken)', card: 'var(--card)', lineSoft: 'var(--line-soft)', control: 'var(--control)',
  control2: 'var(--control2)', hover: 'var(--hover)', line: 'var(--line)', hoverUp: 'var(--hover-up)', white,
  shade: (a) => `rgba(0,0,0,${a})`,
  glass: 'var(--glass)', glassBlur: 'blur(26px)', pop: 'var(--pop)', modal: 'var(--modal)',
  popShadow: 'var(--pop-shadow)', window: '#06090c',
};

/** Radii by nesting: the panel holds the card, the card the control, the control the chip. */
export const R = { panel: 24, card: 16, ctl: 12, chip: 8, pill: 999 };

/** Font size and line height always go together. */
export const F = {
  title: { fontSize: 22, lineHeight: '28px' },
  lead: { fontSize: 15, lineHeight: '24px' },
  body: { fontSize: 14, lineHeight: '20px' },
  small: { fontSize: 13, lineHeight: '20px' },
  tiny: { fontSize: 12, lineHeight: '16px' },
  micro: { fontSize: 11, lineHeight: '16px' },
};

export const FONT = {
  display: 'var(--display)',
  text: 'var(--sans)',
  displayTracking: '0.055em',
  textTracking: '0.035em',
  nums: { fontVariantNumeric: 'tabular-nums' },
};

export const T = { fast: '.12s', mid: '.18s', slow: '.24s', ease: 'cubic-bezier(.2,.8,.2,1)' };
export const H = { btn: 48, btnSm: 40, btnXs: 32, field: 40, row: 40 };

/** Circumference of the progress ring, radius 9.5 on a 24-unit box. */
export const RING_LEN = 59.69;

export const HOVER_ROW = { '--hb': C.hover };
export const HOVER_ADD = { '--hb': white(0.06), '--hc': ink(0.85) };

const transition = (...properties) => properties.map((name) => `${name} ${T.fast}`).join(',');
const ON_MARK = 'rgba(3,28,38,0.9)';
const cut = { overflow: 'hidden', textOverflow: 'ellipsis', whiteSpace: 'nowrap', minWidth: 0 };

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
  return Math.min(100, Math.max(0, ((20 * Math.log10(level) + 60) / 60) * 100));
}

export const meterColor = (level) => (level >= 0.99 ? C.bad : cyan(0.86));

const clampPct = (pct) => Math.min(100, Math.max(0, Number(pct) || 0));

/** The `stroke-dasharray` of a progress ring. */
export const ringDash = (pct) => `${((clampPct(pct) / 100) * RING_LEN).toFixed(1)} ${RING_LEN}`;

// ---- style builders: surfaces and words ------------------------------------------------------

/** Glass as a layer of its own: as the panel's background its blur would anchor the lists inside. */
export const glassLayer = (radius = R.panel, { border = true } = {}) => ({
  position: 'absolute', inset: 0, zIndex: -2, borderRadius: radius, pointerEvents: 'none', background: C.glass,
  backdropFilter: C.glassBlur, WebkitBackdropFilter: C.glassBlur,
  border: border ? `1px solid ${C.hoverUp}` : 'none',
});

export const title = (align = 'center') => ({
  margin: 0, fontFamily: FONT.display, fontWeight: 700, letterSpacing: FONT.displayTracking, color: C.text,
  textAlign: align, ...F.title,
});

export const lead = (width = 560) => ({
  margin: 0, maxWidth: width, textAlign: 'center', textWrap: 'pretty', color: C.muted, ...F.lead,
});

export const note = () => ({ margin: 0, color: C.dim, textWrap: 'pretty', ...F.small });
export const divider = () => ({ height: 1, background: C.line });

// ---- style builders: buttons -----------------------------------------------------------------

const BUTTON_SIZES = {
  md: { height: H.btn, padding: '0 24px', borderRadius: R.card, fontSize: 15 },
  sm: { height: H.btnSm, padding: '0 16px', borderRadius: R.ctl, fontSize: 14 },
  xs: { height: H.btnXs, padding: '0 16px', borderRadius: R.ctl, fontSize: 13 },
};
// Every kind has a hover property of its own: elements are reused between renders, and a hover value
// left behind by one kind must not become the resting colour of another.
const BUTTON_KINDS = {
  primary: { hover: { '--hb-primary': cyan(0.98) },
    look: { background: `var(--hb-primary, ${C.accent})`, color: C.on, fontWeight: 500 } },
  quiet: { hover: { '--hb-quiet': C.hover }, look: { background: 'var(--hb-quiet, transparent)', color: C.dim } },
  ghost: { hover: { '--hb-ghost': C.hoverUp }, look: { background: `var(--hb-ghost, ${C.control2})`, color: C.text2 } },
};
const buttonKind = (kind) => BUTTON_KINDS[kind] || BUTTON_KINDS.ghost;

export const btnHover = (kind) => buttonKind(kind).hover;

export const btn = (kind = 'ghost', { size = 'md', disabled = false } = {}) => ({
  display: 'flex', alignItems: 'center', justifyContent: 'center', gap: 8, whiteSpace: 'nowrap', userSelect: 'none',
  letterSpacing: '0.033em', cursor: 'pointer', transition: transition('background', 'color', 'opacity'),
  ...BUTTON_SIZES[size], ...buttonKind(kind).look,
  ...(disabled && { background: C.control, color: C.ghost, cursor: 'default', pointerEvents: 'none' }),
});

export const addPill = () => ({
  display: 'inline-flex', alignItems: 'center', gap: 7, padding: '6px 14px 6px 11px', borderRadius: R.pill, ...F.small,
  border: `1px dashed ${white(0.22)}`, background: 'var(--hb, transparent)', color: `var(--hc, ${ink(0.55)})`,
  cursor: 'pointer', transition: transition('background', 'color'),
});

// ---- style builders: choices -----------------------------------------------------------------

export const card = (on, { gap = 10, column = false, pad = '14px 16px', radius = R.ctl, hover = true,
  static: still = false } = {}) => ({
  display: 'flex', flexDirection: column ? 'column' : 'row', alignItems: column ? 'stretch' : 'center', gap,
  padding: pad, borderRadius: radius, cursor: still ? 'default' : 'pointer', transition: transition('background'),
  background: on ? cyan(0.14) : hover ? `var(--hb, ${C.card})` : C.card,
});

const centred = { display: 'flex', alignItems: 'center', justifyContent: 'center', flexShrink: 0 };
const markLook = (on) => ({
  ...centred, background: on ? C.accent : white(0.16), color: on ? ON_MARK : 'transparent',
  transition: transition('background', 'color'),
});

export const iconBox = (on, size = 32) => ({
  ...centred, width: size, height: size, borderRadius: size >= 32 ? R.ctl : R.chip,
  background: on ? C.sel : C.lineSoft, color: on ? C.accentText : C.muted, transition: transition('background', 'color'),
});

/** Round: one of several. */
export const mark = (on, size = 24) => ({ ...markLook(on), width: size, height: size, borderRadius: R.pill });
/** Square: any number of them. */
export const checkbox = (on) => ({ ...markLook(on), width: 20, height: 20, borderRadius: R.chip });

export const segmentBar = () => ({
  display: 'flex', gap: 2, width: 'fit-content', padding: 4, borderRadius: R.pill, background: C.control,
});
export const segment = (on) => ({
  display: 'flex', alignItems: 'center', justifyContent: 'center', height: 32, padding: '0 16px', borderRadius: R.pill,
  fontSize: 13, letterSpacing: FONT.textTracking, cursor: 'pointer', whiteSpace: 'nowrap',
  background: on ? C.accent : 'transparent', color: on ? C.onDeep : C.muted,
  transition: `background ${T.mid},color ${T.mid}`,
});
export const chip = (on) => ({
  display: 'inline-flex', alignItems: 'center', gap: 6, padding: '9px 14px', borderRadius: R.ctl, fontSize: 13,
  cursor: 'pointer', background: on ? C.sel : C.control2, color: on ? C.text : C.text2,
  transition: transition('background', 'color'),
});

const BADGE_TONES = {
  ok: [C.okSoft, C.okText], bad: [C.badSoft, C.badText], accent: [C.sel, C.accentText],
};
export const badge = (tone) => {
  const [background, color] = BADGE_TONES[tone] || [C.control, C.dim];
  return { ...F.micro, padding: '2px 8px', borderRadius: R.chip, whiteSpace: 'nowrap', background, color };
};

// ---- style builders: fields and lists --------------------------------------------------------

export const field = (open, { tall = false, error = false } = {}) => ({
  position: 'relative', display: 'flex', alignItems: 'center', gap: 10, width: '100%', borderRadius: R.ctl,
  padding: tall ? '10px 14px' : '10px 12px', cursor: 'pointer', ...F.body,
  background: open ? C.selSoft : error ? C.card : C.control2, color: error ? C.badText : C.text2,
  boxShadow: error ? `inset 0 0 0 1px ${C.badLine}` : 'none', transition: transition('background', 'box-shadow'),
});

/** Holds exactly a field and its list, so that the list is placed from the field. */
export const selectBox = { position: 'relative', display: 'block' };

export const pop = (open, extra) => ({
  position: 'absolute', left: 0, right: 0, top: 'calc(100% + 4px)', zIndex: 9, padding: 5, borderRadius: R.ctl,
  background: C.pop, boxShadow: C.popShadow, maxHeight: 206, overflowY: 'auto', transformOrigin: 'top center',
  opacity: open ? 1 : 0, transform: open ? 'scale(1) translateY(0)' : 'scale(0.98) translateY(-4px)',
  pointerEvents: open ? 'auto' : 'none', visibility: open ? 'visible' : 'hidden',
  transition: `opacity .16s ${T.ease},transform .16s ${T.ease},visibility .16s`, ...extra,
});

export const opt = (on) => ({
  display: 'flex', alignItems: 'center', gap: 10, width: '100%', padding: '8px 10px', margin: '1px 0',
  borderRadius: R.chip, cursor: 'pointer', ...F.body, fontWeight: on ? 500 : 400,
  background: on ? C.sel : 'var(--hb, transparent)', color: on ? C.text : C.text3,
  transition: transition('background', 'color'),
});

export const listRow = ({ pickable = false } = {}) => ({
  display: 'flex', flexDirection: 'column', gap: 12, minHeight: 32, padding: '12px 16px', borderRadius: R.card,
  background: C.card, cursor: pickable ? 'pointer' : 'default',
});

export const input = (extra) => ({
  flex: 1, minWidth: 0, padding: '10px 12px', border: 'none', outline: 'none', borderRadius: R.ctl,
  background: C.control2, color: C.text2, fontFamily: FONT.text, ...F.body, ...extra,
});

export const progressTrack = (height = 6) => ({
  height, borderRadius: R.pill, background: white(0.08), overflow: 'hidden',
});
export const progressFill = (pct) => ({
  height: '100%', borderRadius: R.pill, background: cyan(0.86), width: `${clampPct(pct)}%`, transition: 'width .2s linear',
});

// ---- style builders: steps and switches ------------------------------------------------------

const STEP_LOOKS = {
  active: { background: C.accent, color: ON_MARK },
  done: { background: cyan(0.18), color: C.accentText },
  todo: { background: C.control, color: C.dim },
};
export const stepDot = (state) => ({
  ...centred, width: 24, height: 24, borderRadius: R.pill, fontSize: 11, fontWeight: 700, letterSpacing: 0,
  transition: `background ${T.mid},color ${T.mid}`, ...(STEP_LOOKS[state] || STEP_LOOKS.todo),
});
/** Only the line stretches, so a long step name never squeezes the others. */
export const stepLine = (last) => ({
  display: last ? 'none' : 'block', flex: '1 1 0', minWidth: 12, height: 1, margin: '0 10px', background: white(0.12),
});

export const toggleTrack = (on) => ({
  position: 'relative', display: 'inline-block', flexShrink: 0, width: 40, height: 24, borderRadius: R.pill,
  cursor: 'pointer', background: on ? cyan(0.85) : white(0.12), border: `1px solid ${on ? cyan(0.9) : white(0.14)}`,
  transition: `background ${T.mid},border-color ${T.mid}`,
});
export const toggleKnob = (on) => ({
  position: 'absolute', top: 2, left: on ? 19 : 2, width: 18, height: 18, borderRadius: R.pill,
  background: on ? 'rgba(6,20,26,0.9)' : white(0.85), transition: 'left .18s cubic-bezier(.4,0,.2,1)',
});

export const pill = (on, dense = false) => ({
  padding: dense ? '7px 12px' : '10px 18px', borderRadius: R.pill, fontSize: dense ? 13 : 14, lineHeight: '20px',
  textAlign: 'center', whiteSpace: 'nowrap', cursor: 'pointer', background: on ? C.accent : 'transparent',
  color: on ? C.onDeep : C.muted, transition: 'background .2s,color .2s',
});

// ---- element builders ------------------------------------------------------------------------

/** The ring that closes as work goes on; `size` in pixels. */
export const ring = (pct, size = 24) => html`<svg class="ring" viewBox="0 0 24 24" aria-hidden="true"
  style=${{ width: size, height: size }}><circle class="t" cx="12" cy="12" r="9.5" /><circle class="v" cx="12" cy="12"
  r="9.5" stroke-dasharray=${ringDash(pct)} /></svg>`;

export const toggle = ({ on, label: name, onClick, disabled, hint }) => html`<button type="button" class="ui-button"
  role="switch" aria-checked=${!!on} aria-label=${name} title=${disabled ? hint : undefined}
  aria-disabled=${disabled ? true : undefined} onClick=${disabled ? undefined : onClick}
  style=${{ ...toggleTrack(on), ...(disabled && { opacity: 0.45, cursor: 'default' }) }}><span
  style=${toggleKnob(on)}></span></button>`;

export const pillGroup = (options, fit = false) => html`<div style=${{
  display: 'flex', gap: 2, width: fit ? 'fit-content' : '100%', padding: 4, borderRadius: R.pill,
  background: C.lineSoft, border: `1px solid ${C.hoverUp}`,
}}>${options.map((option) => html`<button type="button" class="ui-button" key=${option.label} title=${option.title}
  aria-pressed=${!!option.on} disabled=${option.disabled} onClick=${option.disabled ? undefined : option.onClick}
  style=${{ flex: fit ? 'none' : 1, ...(option.style || pill(option.on, option.dense)) }}>${option.label}</button>`)}</div>`;

export const groupHead = (text) => html`<span style=${{
  display: 'block', fontSize: 11, lineHeight: '16px', fontWeight: 600, letterSpacing: '.06em', color: ink(0.65),
}}>${text}</span>`;
export const label = (text) => html`<span style=${{ ...F.body, color: C.text2 }}>${text}</span>`;
export const desc = (text) => html`<span style=${{ fontSize: 13, lineHeight: '19px', color: ink(0.65) }}>${nbsp(text)}</span>`;

const smallButton = { borderRadius: 10, fontSize: 13, lineHeight: '18px', whiteSpace: 'nowrap', cursor: 'pointer' };

export const mainBtn = (text, onClick, { disabled, title: hint } = {}) => html`<button type="button" class="ui-button"
  disabled=${disabled} title=${hint} onClick=${disabled ? undefined : onClick} ...${hov({ '--hb-main': cyan(0.98) })}
  style=${{ ...smallButton, padding: '9px 16px', fontWeight: 600, background: `var(--hb-main, ${C.accent})`, color: C.on,
    transition: transition('background') }}>${text}</button>`;

export const linkBtn = (text, onClick, danger = false) => html`<button type="button" class="ui-button" onClick=${onClick}
  ...${hov({ '--hc-link': danger ? 'rgba(255,180,180,0.95)' : ink(0.85) })}
  style=${{ ...smallButton, padding: '9px 6px', transition: transition('color'),
    color: `var(--hc-link, ${danger ? 'rgba(255,150,150,0.75)' : ink(0.55)})` }}>${text}</button>`;

export function pickBtn(text = 'Выбрать', onClick, { icon, iconOnly, on, disabled, title: hint } = {}) {
  return html`<button type="button" class="ui-button" disabled=${disabled} title=${hint || (iconOnly ? text : undefined)}
    aria-label=${iconOnly ? text : undefined} aria-pressed=${on === undefined ? undefined : !!on}
    onClick=${disabled ? undefined : onClick} ...${hov({ '--hb-pick': C.hoverUp })}
    style=${{ ...smallButton, display: 'inline-flex', alignItems: 'center', gap: 6,
      padding: iconOnly ? '9px 10px' : '9px 14px', background: on ? C.sel : `var(--hb-pick, ${C.control})`,
      border: `1px solid ${on ? cyan(0.4) : C.hoverUp}`, color: on ? C.text : ink(0.75),
      transition: transition('background', 'color') }}>${icon && Icon(icon, 14)}${iconOnly ? null : text}</button>`;
}

/** The one slider: the style sheet draws its track from the filled share. */
export function range({ min = 0, max = 100, step = 1, value, disabled, label: name, onInput, onCommit }) {
  const filled = max > min && Number.isFinite(Number(value))
    ? Math.round(((Math.min(max, Math.max(min, Number(value))) - min) / (max - min)) * 100) : 0;
  return html`<input type="range" class="ui-range" min=${min} max=${max} step=${step} value=${value} disabled=${disabled}
    aria-label=${name} onInput=${onInput} onChange=${onCommit} style=${{ '--p': filled }} />`;
}

export const trackHead = ({ label: name, filters, right }) => html`<div style=${{
  display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 12, maxWidth: 520,
}}><span style=${{ display: 'flex', alignItems: 'center', gap: 8, color: C.text2, ...F.body }}>${name}${filters && html`
  <button type="button" class="ui-button" title="Фильтры" aria-label=${filters.label} onClick=${filters.onOpen}
    ...${hov({ '--hb-flt': C.hoverUp })} style=${{
    ...centred, width: 26, height: 26, borderRadius: R.chip, cursor: 'pointer', background: 'var(--hb-flt, transparent)',
    color: filters.bad ? C.bad : filters.active ? C.accentText : C.text3,
  }}>${Icon('i-sliders', 15)}</button>`}</span>${right}</div>`;

export const mixerChannel = ({ label: name, value, level, meter, meterKey, onInput, onCommit, filters }) => html`<div
  style=${{ display: 'flex', flexDirection: 'column', gap: 8, maxWidth: 520 }}>
  ${trackHead({ label: name, filters, right: html`<span style=${{ ...F.small, ...FONT.nums, color: C.text3 }}>${
    Math.round(value)}\u00a0%</span>` })}
  ${meter && html`<div style=${progressTrack()}><div data-meter=${meterKey} style=${{
    height: '100%', borderRadius: R.pill, width: `${meterPct(level)}%`, background: meterColor(level),
    transition: 'width .1s linear',
  }}></div></div>`}
  ${range({ max: 200, value, label: `Громкость: ${name}`, onInput, onCommit })}</div>`;

const chevron = Icon('i-chevd', 12, 2, 'none', 'currentColor', { opacity: 0.6 });
const stopThen = (action) => (e) => { e.stopPropagation(); action(e); };

export const selectField = ({ value, open, onToggle, options }) => html`<div style=${selectBox}>
  <button type="button" class="ui-button" aria-expanded=${!!open} title=${value} onClick=${onToggle} style=${field(open)}>
    <span style=${{ flex: 1, ...cut }}>${value}</span>${chevron}</button>
  <div style=${pop(open)}>${options.map((option) => html`<button type="button" class="ui-button" key=${option.label}
    onClick=${stopThen(option.onClick)} ...${hov(HOVER_ROW)} style=${opt(option.on)}>${option.label}</button>`)}</div></div>`;

export function micPicker(m) {
  const off = m.state === 'loading' || m.state === 'none';
  return html`<div style=${{ display: 'flex', flexDirection: 'column', gap: 8, maxWidth: 520 }}>
    <div style=${selectBox}>
      <button type="button" class="ui-button" disabled=${off} aria-expanded=${!!m.open && !off} title=${m.label}
        onClick=${off ? undefined : m.onToggle} style=${{ ...field(m.open && !off), ...(off && { opacity: 0.55, cursor: 'default' }) }}>
        ${Icon('i-mic', 14, 2, 'none', 'currentColor', { opacity: 0.7 })}<span style=${{ flex: 1, ...cut }}>${m.label}</span>${chevron}</button>
      <div style=${pop(m.open && !off)}>${(m.devices || []).map((device) => html`<button type="button" class="ui-button"
        key=${device.id} title=${device.name} onClick=${stopThen(device.onClick)} ...${hov(HOVER_ROW)} style=${opt(device.picked)}>
        <span style=${{ flex: 1, ...cut }}>${device.name}</span>${device.isDefault && html`<span
          style=${{ ...F.micro, color: C.faint }}>${m.defaultLabel}</span>`}</button>`)}</div>
    </div>
    ${m.showLevel && html`<div style=${progressTrack()}><div style=${progressFill(m.levelPct)}></div></div>`}
    ${m.stateText && html`<span style=${{ ...F.small, color: m.stateBad ? C.badText : C.text3 }}>${nbsp(m.stateText)}${
      m.onKeepSystem && html` <button type="button" class="ui-button" onClick=${m.onKeepSystem} style=${{
        color: cyan(0.95), textDecoration: 'underline', textUnderlineOffset: 2, cursor: 'pointer',
      }}>Оставить этот</button>`}</span>`}
  </div>`;
}

/** A slider with ticks and a tip over its thumb. */
export const rangeRow = (o) => html`<div style=${{ display: 'flex', flexDirection: 'column', gap: 6 }}>
  ${label(o.title)}${desc(o.description)}
  <div style=${{ position: 'relative' }} onMouseEnter=${o.onEnter} onMouseLeave=${o.onLeave}>
    <div style=${{ position: 'absolute', left: 0, right: 0, top: 'calc(50% - 2px)', height: 4, pointerEvents: 'none' }}>${
      (o.ticks || []).map((pct) => html`<i key=${pct} style=${{ position: 'absolute', top: 0, width: 1, height: 4,
        left: `calc(8px + (100% - 16px) * ${pct / 100})`, transform: 'translateX(-50%)', background: white(0.35) }}></i>`)}</div>
    ${range({ ...o, label: o.title })}
    ${o.hover && html`<span style=${{
      position: 'absolute', bottom: '100%', left: o.tipLeft, transform: 'translateX(-50%)', padding: '3px 8px',
      borderRadius: 6, border: `1px solid ${white(0.12)}`, background: C.pop, color: ink(1), fontSize: 12, lineHeight: '16px',
      boxShadow: '0 8px 20px rgba(0,0,0,0.4)', whiteSpace: 'nowrap', pointerEvents: 'none',
    }}>${o.tipLabel}</span>`}
  </div>
  <div style=${{ display: 'flex', justifyContent: 'space-between', fontSize: 12, lineHeight: '16px', color: C.faint }}>
    <span>${o.lo}</span><span>${o.hi}</span></div>
</div>`;
