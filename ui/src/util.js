// What every page script shares: the template tag, platform flags, small element builders and the vocabulary of
// hot keys. Touches no document while loading.
import { h, Component, createRef, render } from '../vendor/preact.module.js';
import htm from '../vendor/htm.module.js';
import { logoFor } from './logos.js';
import { IS_NATIVE } from './native.js';

export { h, Component, createRef, render, IS_NATIVE };

/** Nothing drawn may be handed out again: it would keep its first parent, and so the page as it was then, with all its elements. */
export const html = htm.bind(function create(...args) {
  this[0] = 3;  // a template's fixed parts are made anew each time
  return h(...args);
});

const PLATFORM_TEXT = typeof navigator === 'undefined'
  ? ''
  : String(navigator.platform || navigator.userAgent || '').toLowerCase();

/** The system the page runs on, as `platform_info` names it: "macos", "windows" or "linux". */
export const HOST_OS = PLATFORM_TEXT.includes('mac') ? 'macos'
  : PLATFORM_TEXT.startsWith('win') || PLATFORM_TEXT.includes('windows') ? 'windows'
    : 'linux';

export const IS_MAC = HOST_OS === 'macos';
export const NATIVE_TITLEBAR = IS_NATIVE && IS_MAC;

const AGENT = globalThis.navigator?.userAgent || '';
/** The program's own web view, whose media elements have their ways (player/). */
export const IS_WEBKIT_GTK = /Linux/.test(AGENT) && /AppleWebKit/.test(AGENT) && !/Chrome/.test(AGENT);

/** A text as searches compare it; few people type «ё». */
export const fold = (text) => text.toLowerCase().replaceAll('ё', 'е');

// ---- media ---------------------------------------------------------------------------------

export const VIDEO_EXTS = ['mp4', 'mov', 'mkv', 'avi', 'webm', 'm4v', 'wmv', 'flv', 'mpg', 'mpeg',
  'ts', 'mts', 'm2ts', '3gp', '3g2', 'ogv', 'vob', 'mxf', 'asf', 'f4v'];
export const AUDIO_EXTS = ['wav', 'mp3', 'm4a', 'aac', 'flac', 'ogg', 'opus', 'wma', 'aiff',
  'amr', 'awb', '3ga', 'm4b', 'mka', 'oga', 'aif', 'caf', 'mp2', 'ac3', 'ape', 'wv'];

export function isVideoPath(path) {
  const ext = /\.([^./\\]+)$/.exec(path || '');
  return !!ext && VIDEO_EXTS.includes(ext[1].toLowerCase());
}

// ---- element helpers -----------------------------------------------------------------------

/** Hover through custom properties on the element itself, so nothing is rendered again. */
export function hov(vars) {
  const names = Object.keys(vars);
  return {
    onMouseEnter: (e) => names.forEach((name) => e.currentTarget.style.setProperty(name, vars[name])),
    onMouseLeave: (e) => names.forEach((name) => e.currentTarget.style.removeProperty(name)),
  };
}

/** What has keys of its own. */
export const TEXT_FIELDS = 'textarea, select, [contenteditable]:not([contenteditable="false"]), input:not([type="range"], [type="color"])';

/** Keyboard access for a row that holds buttons of its own and so can't be a button itself. */
export function kbd(activate, { disabled = false, role = 'button' } = {}) {
  if (!activate || disabled) return {};
  return {
    role,
    tabIndex: 0,
    onKeyDown: (e) => {
      if (e.target !== e.currentTarget || e.isComposing) return;
      if (e.key !== 'Enter' && e.key !== ' ') return;
      e.preventDefault();
      activate(e);
    },
  };
}

/** "#63c9f5" as "99,201,245", the way the style sheets take a hue; nothing for any other text. */
export function hueTriple(color) {
  const [, digits] = /^#([0-9a-f]{6})$/i.exec(color || '') || [];
  return digits && [0, 2, 4].map((at) => parseInt(digits.slice(at, at + 2), 16)).join();
}

export const hexToRgba = (hex, alpha = 1) => `rgba(${hueTriple(hex) || '136,136,136'},${alpha})`;

/** A colour as a quiet background; what is none gives the accent. */
export const tint = (color) => (hueTriple(color) ? hexToRgba(color, 0.14) : 'rgba(var(--cyan),0.14)');

const LINE = { 'stroke-linecap': 'round', 'stroke-linejoin': 'round', 'aria-hidden': 'true' };

/** As text: a number would become pixels, which the web view enlarges once more when the text is large. */
const width = (stroke) => ({ strokeWidth: String(stroke) });

/** An icon of the page's sprite. The style sheets address it by the class "i". */
export function Icon(id, size = 16, strokeWidth = 2, fill = 'none', stroke = 'currentColor', style, cls) {
  return html`<svg class=${cls ? `i ${cls}` : 'i'} width=${size} height=${size} viewBox="0 0 24 24" ...${LINE} style=${{
    ...width(strokeWidth), ...(fill === 'none' ? {} : { fill }), ...(stroke === 'currentColor' ? {} : { stroke }), ...style,
  }}><use href=${`#${id}`} /></svg>`;
}

/** A program's mark: its real icon, else its brand logo, else a circle with its initial. */
export function AppMark({ icon, exe, color, initial, size = 22, dim = false, radius = 5 }) {
  const opacity = dim ? 0.45 : 1;
  if (icon) {
    return html`<img src=${icon} alt="" width=${size} height=${size} draggable=${false}
      style=${{ display: 'block', flexShrink: 0, borderRadius: radius, objectFit: 'contain', opacity }} />`;
  }
  const logo = logoFor(exe || '');
  if (logo) {
    return html`<svg width=${size} height=${size} viewBox="0 0 24 24" aria-hidden="true"
      style=${{ display: 'block', flexShrink: 0, opacity }}><path d=${logo.d} fill=${logo.color} /></svg>`;
  }
  return html`<span aria-hidden="true" style=${{
    display: 'flex', alignItems: 'center', justifyContent: 'center', flexShrink: 0, width: size, height: size,
    borderRadius: 999, background: color, color: '#fff', fontWeight: 700, letterSpacing: 0,
    fontSize: Math.round(size / 2), lineHeight: `${size}px`, opacity,
  }}>${initial}</span>`;
}

/** An icon of the full set, given as [tag, attributes] pairs. */
export function LucideIcon(elements, size = 16, strokeWidth = 2, style) {
  if (!elements) return null;
  return html`<svg class="i" width=${size} height=${size} viewBox="0 0 24 24" ...${LINE}
    style=${{ ...width(strokeWidth), ...style }}>${elements.map(([tag, attributes]) => h(tag, attributes))}</svg>`;
}

const FULL_SET = 'lucide:';

/** The icon of a prompt: a sprite id or "lucide:" and a name; calls `load` and holds its place while that set isn't there. */
export function PromptIcon(id, size = 16, strokeWidth = 2, fullSet = null, style, load) {
  if (!id || !id.startsWith(FULL_SET)) {
    return Icon(id || 'i-sparkle', size, strokeWidth, 'none', 'currentColor', style);
  }
  const elements = fullSet && fullSet[id.slice(FULL_SET.length)];
  return elements
    ? LucideIcon(elements, size, strokeWidth, style)
    : html`<span ref=${load} style=${{ display: 'inline-block', width: size, height: size, ...style }}></span>`;
}

// ---- hot keys ------------------------------------------------------------------------------

export const MAX_F_KEY = IS_MAC ? 20 : 24;

const range = (from, to) => Array.from({ length: to - from + 1 }, (_, i) => from + i);

const ASSIGNABLE = new Set([
  ...[...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => `Key${letter}`),
  ...range(0, 9).flatMap((n) => [`Digit${n}`, `Numpad${n}`]),
  'Backquote', 'Backslash', 'BracketLeft', 'BracketRight', 'Comma', 'Equal', 'Minus', 'Period', 'Quote',
  'Semicolon', 'Slash', 'Backspace', 'CapsLock', 'Enter', 'Space', 'Tab', 'Delete', 'End', 'Home', 'Insert',
  'PageDown', 'PageUp', 'PrintScreen', 'ScrollLock', 'Pause', 'Escape',
  'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight',
  'NumLock', 'NumpadAdd', 'NumpadDecimal', 'NumpadDivide', 'NumpadEnter', 'NumpadEqual', 'NumpadMultiply',
  'NumpadSubtract',
  ...range(1, MAX_F_KEY).map((n) => `F${n}`),
]);

const MODIFIER_CODES = new Set(['ShiftLeft', 'ShiftRight', 'ControlLeft', 'ControlRight', 'AltLeft', 'AltRight',
  'MetaLeft', 'MetaRight', 'OSLeft', 'OSRight']);

/** Global actions whose keys the user may choose; the tray names them the same way. */
export const HOTKEY_TITLES = {
  dictate: 'Диктовка',
  capture: 'Захват видео',
  record_sound: 'Записать только звук',
  rec_pause: 'Пауза',
  rec_stop: 'Остановить запись',
};

const MODIFIER_LABELS = {
  macos: { ctrl: '⌃', shift: '⇧', alt: '⌥', super: '⌘', fn: 'Fn' },
  windows: { ctrl: 'Ctrl', shift: 'Shift', alt: 'Alt', super: 'Win', fn: 'Fn' },
  linux: { ctrl: 'Ctrl', shift: 'Shift', alt: 'Alt', super: 'Super', fn: 'Fn' },
}[HOST_OS];

const CODE_LABELS = {
  Space: 'Space', Enter: 'Enter', NumpadEnter: 'Num Enter', Backspace: '⌫', Delete: '⌦', Escape: 'Esc',
  Tab: 'Tab', CapsLock: 'Caps Lock', ArrowUp: '↑', ArrowDown: '↓', ArrowLeft: '←', ArrowRight: '→',
  Backquote: '`', Backslash: '\\', BracketLeft: '[', BracketRight: ']', Comma: ',', Equal: '=', Minus: '−',
  Period: '.', Quote: "'", Semicolon: ';', Slash: '/',
  NumpadAdd: 'Num +', NumpadSubtract: 'Num −', NumpadMultiply: 'Num ×', NumpadDivide: 'Num ÷',
  NumpadDecimal: 'Num .', NumpadEqual: 'Num =',
  PageUp: 'Page Up', PageDown: 'Page Down', PrintScreen: 'Print Screen', ScrollLock: 'Scroll Lock',
  NumLock: 'Num Lock',
  ...(IS_MAC ? { Enter: 'Return' } : { Backspace: 'Backspace', Delete: 'Delete' }),
};

export const isModifierCode = (code) => MODIFIER_CODES.has(code);

/** The registrar understands the browser's own key codes, so an assignable code is its own name. */
export const codeToName = (code) => (ASSIGNABLE.has(code) ? code : null);

const own = (table, key) => (Object.hasOwn(table, key) ? table[key] : undefined);
const capitalised = (text) => text[0].toUpperCase() + text.slice(1);

function keyLabel(part) {
  const named = own(MODIFIER_LABELS, part) || own(CODE_LABELS, part);
  if (named) return named;
  const [, kind, rest] = /^(Key(?=[A-Z]$)|Digit(?=\d$)|Numpad(?=\d$)|F(?=\d\d?$))(.+)$/.exec(part) || [];
  if (kind === 'F') return part;
  if (kind === 'Numpad') return `Num ${rest}`;
  if (kind) return rest;
  // Older settings hold names such as "space".
  return own(CODE_LABELS, capitalised(part)) || capitalised(part);
}

const comboParts = (combo) => String(combo || '').split('+').map((part) => part.trim()).filter(Boolean);

export const comboKeys = (combo) => comboParts(combo).map(keyLabel);
export const comboLabel = (combo) => comboKeys(combo).join(IS_MAC ? '' : ' + ');

export function sameCombo(a, b) {
  const canonical = (combo) => comboParts(String(combo || '').toLowerCase()).sort().join('+');
  return canonical(a) !== '' && canonical(a) === canonical(b);
}

/** A registrar's failure with its combinations written the way the user sees them. */
export const hotkeyFailureText = (text) => String(text || '')
  .replace(/«([A-Za-z0-9+]+)»/g, (_, combo) => `«${comboLabel(combo)}»`);
