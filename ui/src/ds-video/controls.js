// Controls of the editor's panel and of its tool row.
import { ARROWS, clamp, followDrag } from '../common.js';
import { classes, nbsp, range } from '../ds.js';
import { decimal } from '../format.js';
import { IS_MAC, Icon, html, kbd } from '../util.js';
import { RAINBOW, bgPreset, spotPercents } from '../video/looks.js';
import { ARROW } from '../video/trail.js';

/** A handler whose event stays with its element. */
export const own = (handler) => (e) => {
  e.stopPropagation();
  handler?.(e);
};

function sliderText({ text, value, step = 1, unit }) {
  if (text !== undefined) return text;
  const shown = Number.isFinite(value) ? decimal(value.toFixed(String(step).split('.')[1]?.length || 0)) : String(value);
  return unit ? `${shown}\u00a0${unit}` : shown;
}

export function slider(o) {
  const text = sliderText(o);
  return html`<div class=${classes('ve-slider', o.disabled && 'off')} title=${o.disabled ? o.hint : undefined}>
    <div><span>${o.label}</span><output>${text}</output></div>${range({ ...o, text })}</div>`;
}

export function offsetPad({ x, y, min, max, snap = 0, unit = '', onChange, onEnd }) {
  const dot = (value) => `clamp(7px, ${Math.round(((clamp(value, min, max) - min) / (max - min)) * 100)}%, 100% - 7px)`;
  const onPointerDown = (e) => {
    if (e.button !== 0) return;
    const box = e.currentTarget.getBoundingClientRect();
    const valueAt = (at, origin, length) => {
      const value = Math.round(((at - origin) / length) * (max - min) + min);
      return Math.abs(value) <= snap ? 0 : clamp(value, min, max);
    };
    const move = (now) => onChange(valueAt(now.clientX, box.left, box.width), valueAt(now.clientY, box.top, box.height));
    move(e);
    followDrag(e, { move, end: () => onEnd?.() });
  };
  const onKeyDown = (e) => {
    if (!ARROWS[e.key]) return;
    e.preventDefault();
    onChange(clamp(x + ARROWS[e.key][0], min, max), clamp(y + ARROWS[e.key][1], min, max));
    onEnd?.();
  };
  const readout = (name, value) => html`<div>${name}<b>${decimal(value)} ${unit}</b></div>`;
  // A screen reader passes over a change that leaves `aria-valuenow` as it was.
  return html`<div class="ve-pad"><div class=${classes('field2', x === 0 && 'x0', y === 0 && 'y0')} role="slider" tabIndex="0"
    aria-label="Сдвиг тени" aria-valuenow=${x + y} aria-valuetext=${`X ${x}, Y ${y}`} onPointerDown=${onPointerDown} onKeyDown=${onKeyDown}><i
    style=${{ left: dot(x), top: dot(y) }}></i></div><div class="xy">${readout('X', x)}${readout('Y', y)}</div></div>`;
}

/** A preset as a CSS background, with the numbers that the export paints. */
function presetFill(id) {
  const { blobs, base, angle, stops } = bgPreset(id);
  if (!blobs) return `linear-gradient(${angle}deg, ${stops.join(', ')})`;
  return [...blobs.map((blob) => {
    const [x, y, reach] = spotPercents(blob);
    return `radial-gradient(circle at ${x}% ${y}%, ${blob[3]} 0, ${blob[3]}00 ${reach}%)`;
  }), base].join(', ');
}

const colourDot = (background) => html`<i class="dot" style=${{ background }}></i>`;

/** A tile. What it shows follows from its fields: preset, image, fill, none, icon, dot, svg, or color with its picker. */
export function swatch(o) {
  const name = o.label || (o.preset && bgPreset(o.preset).name);
  const look = classes('ve-swatch', o.fluid && 'fluid', o.square && 'square', o.on && 'on', o.none && 'none', o.disabled && 'off');
  // A colour field inside a button is no valid markup, and Tab passes over it in this web view.
  if (o.color) {
    const open = (e) => e.currentTarget.lastElementChild.click();
    return html`<label class=${look} title=${name} aria-label=${name} ...${kbd(open, { disabled: o.disabled })}>${
      colourDot(o.rainbow ? RAINBOW : o.color)}<input type="color" tabindex="-1" aria-hidden="true" value=${o.color} disabled=${o.disabled}
      onInput=${(e) => o.onColor(e.target.value)} onChange=${o.onCommit} /></label>`;
  }
  const background = o.preset ? presetFill(o.preset) : o.image ? `center / cover url(${JSON.stringify(o.image)})` : o.fill;
  return html`<button type="button" class=${look} style=${{ background }} title=${name} aria-label=${name} aria-pressed=${!!o.on}
    disabled=${o.disabled} onClick=${o.onClick}>${o.icon && Icon(o.icon, 16)}${o.dot && colourDot(o.dot)}${o.svg}</button>`;
}

const ARROW_PATH = `M${ARROW.map(([x, y]) => `${Math.round(5 + 19 * x)} ${Math.round(1 + 19 * y)}`).join('L')}Z`;

export const cursorGlyph = ({ fill, line, dot }) => html`<svg width="22" height="22" viewBox="0 0 22 22" aria-hidden="true" fill=${fill}
  stroke=${line} stroke-linejoin="round">${dot ? html`<circle cx="11" cy="11" r="5" />` : html`<path d=${ARROW_PATH} />`}</svg>`;

export function ratioTile({ w, h, label, on, onClick, disabled }) {
  const k = Math.min(28 / Math.max(1, w), 18 / Math.max(1, h));
  const side = (length) => Math.max(6, Math.round(length * k));
  return html`<button type="button" class=${classes('ve-ratio', on && 'on')} aria-pressed=${!!on} disabled=${disabled} onClick=${onClick}><span><i
    style=${{ width: side(w), height: side(h) }}></i></span>${nbsp(label).replace('\u00a0у', ' у')}</button>`;
}

export const toolBtn = ({ text, icon, kbd, iconOnly, disabled, title, onClick, on, more, ...rest }) => html`<button type="button"
  class=${classes('ve-tool', iconOnly && 'bare', on && 'on')} title=${title || text} aria-label=${iconOnly ? text : undefined}
  disabled=${disabled} onClick=${onClick} ...${rest}>${
  Icon(icon, 16)}${!iconOnly && html`<span>${text}</span>${kbd && html`<kbd>${kbd}</kbd>`}`}${more && Icon('i-chevd', 12, 2.4)}</button>`;

export const iconBtn = ({ text, icon, disabled, onClick, width = 32, title }) => html`<button type="button" class="ve-tool bare"
  style=${{ width }} title=${title || text} aria-label=${text} disabled=${disabled} onClick=${onClick}>${Icon(icon, 16)}</button>`;

const WHEEL_KEYS = IS_MAC ? '⌘, ⌥ или ⇧ + колесо' : 'Ctrl, Alt или Shift + колесо';

export const zoomButtons = ({ zoom, onOut, onIn }) => [
  iconBtn({ text: 'Мельче', title: `Мельче (${WHEEL_KEYS})`, icon: 'i-zoom-out', disabled: zoom <= 1, onClick: onOut }),
  iconBtn({ text: 'Крупнее', title: `Крупнее (${WHEEL_KEYS})`, icon: 'i-zoom-in', disabled: !onIn, onClick: onIn }),
];
