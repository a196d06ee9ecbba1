// A track's chain of sound filters: its rows, their menu, and the box that tells what went wrong.
import { btn, classes, nbsp } from '../ds.js';
import { List } from '../list.js';
import { IS_MAC, Icon, html, kbd } from '../util.js';
import { own } from './controls.js';

const MENU_W = 230;

function nameField({ value, onCommit, onCancel }) {
  // The field also loses the focus when it goes away; that must not commit what Escape dropped. In another window one means to come back.
  const finish = (field, commit) => {
    if (field.dataset.done) return;
    field.dataset.done = '1';
    if (commit) onCommit(field.value);
    else onCancel();
  };
  const onKeyDown = own((e) => {
    if (e.isComposing || (e.key !== 'Enter' && e.key !== 'Escape')) return;
    e.preventDefault();
    const field = e.currentTarget;
    finish(field, e.key === 'Enter');
    field.parentElement.focus();
  });
  const take = (field) => {
    if (!field || field.dataset.met) return;
    field.dataset.met = '1';
    field.value = value;
    field.focus();
    field.select();
  };
  return html`<input class="grow" type="text" aria-label="Имя фильтра" maxlength="60" spellcheck=${false} ref=${take} onKeyDown=${onKeyDown}
    onBlur=${(e) => document.hasFocus() && finish(e.currentTarget, true)} onClick=${own()} onDblClick=${own()} />`;
}

/** With the row its focus would go. */
const removing = (o) => ({ currentTarget }) => {
  const row = currentTarget.closest('.flt-row');
  (row.nextElementSibling || row.previousElementSibling)?.focus();
  o.onRemove();
};

function rowAction({ key, altKey }, o) {
  if (altKey && (key === 'ArrowUp' || key === 'ArrowDown')) return () => o.onMove(key === 'ArrowUp' ? -1 : 1);
  if (key === 'Delete' || (IS_MAC && key === 'Backspace')) return removing(o);
  return key === 'F2' ? o.onRename : null;
}

export function filterRow(o) {
  const keyboard = kbd(o.onSelect, { role: 'option' });
  const onKeyDown = (e) => {
    const action = e.target === e.currentTarget && rowAction(e, o);
    if (!action) return keyboard.onKeyDown?.(e);
    e.preventDefault();
    e.stopPropagation();
    return action(e);
  };
  const button = (cls, icon, onClick, attributes) => html`<button type="button" class=${cls} ...${attributes} onClick=${own(onClick)}
    onDblClick=${own()}>${icon}</button>`;
  return html`<div key=${o.id} class=${classes('opt flt-row', o.sel && 'on', !o.on && 'no', o.over && 'over', o.below && 'below', o.rename && 'renaming')} ...${keyboard} aria-label=${o.title} aria-selected=${!!o.sel}
    ...${!o.rename && o.drag} onKeyDown=${onKeyDown} onClick=${o.onSelect} onDblClick=${o.onRename} onContextMenu=${o.onContext}>
    <span class="grip" title="Перетащите, чтобы поменять порядок">${Icon('i-grip', 14)}</span>
    ${button('eye', Icon(o.on ? 'i-eye' : 'i-eye-off', 15), o.onEye, { 'aria-pressed': !!o.on, 'aria-label': o.eyeLabel, title: o.eyeTitle })}
    ${o.rename ? nameField(o.rename) : html`<span class="name grow cut">${o.title}</span>`}
    ${o.bad && html`<span class="alert" title="Ошибка">${Icon('i-alert', 14, 2.6)}</span>`}
    ${!o.rename && button('remove', Icon('i-trash', 14), removing(o), { 'aria-label': o.removeLabel, title: 'Удалить' })}</div>`;
}

export const menuPlace = ({ x, y, items }, { innerWidth = 1200, innerHeight = 800 } = globalThis) => ({
  left: Math.max(8, Math.min(x, innerWidth - MENU_W - 8)), top: Math.max(8, Math.min(y, innerHeight - (36 * items.length + 24))),
});

export function contextMenu(m) {
  const close = own((e) => {
    e.preventDefault();
    m.onClose();
  });
  return html`<${List} bare anchor=${new DOMRect(m.x, m.y)} onClose=${m.onClose}><div class="pop flt-menu" role="menu" aria-label="Действия с фильтром"
    style=${{ ...menuPlace(m), width: MENU_W }} onContextMenu=${close}>${m.items.map(({ key, label, icon, hint, danger, sep, disabled, onClick }) => html`${
  sep && html`<hr class="hr" />`}<button type="button" key=${key} role="menuitem" class=${classes('opt', danger && 'danger')} disabled=${disabled}
    onClick=${onClick}>${Icon(icon, 14)}<span class="grow cut">${label}</span>${hint && html`<span class="micro dim">${hint}</span>`}</button>`)}</div><//>`;
}

export const filterError = ({ text, actions = [] }) => html`<div class="flt-error" role="alert"><p>${Icon('i-alert', 14, 2.6)}<span>${nbsp(text)}</span></p>${
  actions.map(({ label, onClick }) => btn(label, onClick, { kind: 'xs' }))}</div>`;
