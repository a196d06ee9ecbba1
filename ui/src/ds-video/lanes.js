// The lanes under the strip, their blocks, and the rows that add and list effects.
import { classes } from '../ds.js';
import { Icon, html, kbd } from '../util.js';
import { own } from './controls.js';

/** The lanes' icons stand left of the time's start. */
export const LANE_ICON_W = 26;

export const laneRow = ({ h = 32, rows = 1, empty, hint, icon, label, ghostRef, onPointerDown, onPointerMove, onPointerLeave, blocks }) => html`<div
  class="tl-lane" key=${label} style=${{ height: rows * h }} data-tl-nohover onPointerDown=${onPointerDown} onPointerMove=${onPointerMove}
  onPointerLeave=${onPointerLeave}><div class="plate2">${empty && hint}</div><div class="icon" title=${label} onPointerDown=${own()}><span>${
  Icon(icon, 12)}</span></div><div class="tl-ghost" ref=${ghostRef}>+</div>${blocks}</div>`;

/** A short text stands whole or not at all: its first two letters would say nothing. */
const roomFor = (text = '') => 16 + 9 * Math.min(text.length, 8);

/** To keys the selected block is a slider: {name, end, times}. */
const sliderRole = ({ name, end, times }) => ({
  role: 'slider', tabIndex: 0, 'aria-label': `${name}: стрелки двигают, с Shift меняют длину`, 'aria-valuenow': end, 'aria-valuetext': times,
});

/** With `view` a block is cut to the visible part, and left out when nothing remains. */
export function laneBlock({ id, x, w, h = 32, row = 0, look, text, icon, on, title, keys, onDown, view }) {
  const [left, right] = [Math.max(x, view?.l ?? x), Math.min(x + Math.max(6, w), view?.r ?? Infinity)];
  if (right <= left) return null;
  const down = (part) => own((e) => onDown?.(part, e));
  const edge = (part) => html`<i class=${part} style=${{ width: Math.min(8, Math.max(3, Math.floor(w / 4))) }} onPointerDown=${down(part)}></i>`;
  const role = keys ? sliderRole(keys) : { role: 'button', 'aria-pressed': !!on, 'aria-label': title };
  return html`<div key=${id} class=${classes('tl-block', look, on && 'on', w < 26 && 'slim')} title=${title} data-row="editor" ...${role}
    style=${{ left, width: right - left, top: row * h + 2, height: h - 4 }} onPointerDown=${down('body')}><span>${w >= 16 && Icon(icon, 12)}${
    w >= roomFor(text) && html`<span class="cut">${text}</span>`}</span>${edge('start')}${edge('end')}</div>`;
}

export function zoomBlock({ x, w, h = 20, text, auto, off, on, onClick, onEdgeDown, title }) {
  const edge = (side) => html`<i class=${side} title="Потяните, чтобы изменить длину" onPointerDown=${own((e) => onEdgeDown?.(side, e))}></i>`;
  return html`<div class=${classes('tl-zoom', auto && 'auto', off && 'off', on && 'on')} style=${{ left: x, width: Math.max(8, w), height: h }}
    title=${title || (auto ? 'Приближение к клику' : 'Приближение')} onClick=${onClick} ...${kbd(onClick)}>${w >= 36 && text}${
    !auto && [edge('start'), edge('end')]}</div>`;
}

// The web view shows no tooltip on a disabled element, hence `aria-disabled`.
export const fxAddRow = ({ icon, label, reason, title, disabled, onClick, menu }) => html`<button type="button" class="opt ve-row"
  role=${menu ? 'menuitem' : undefined} aria-disabled=${disabled ? true : undefined} title=${title} onClick=${disabled ? undefined : onClick}>${
  Icon(icon, 14)}<span class="grow cut">${label}</span>${disabled ? html`<span class="why">${reason}</span>` : html`<span class="dim">${Icon('i-plus', 14)}</span>`}</button>`;

export const fxListRow = ({ icon, name, time, on, title, onClick }) => html`<button type="button" class=${classes('opt ve-row', on && 'on')}
  aria-pressed=${!!on} title=${title} onClick=${onClick}>${Icon(icon, 14)}<span class="grow cut">${name}</span><span class="tiny muted">${time}</span></button>`;
