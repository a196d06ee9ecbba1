// The lists of the wizard and of the dialog that connects a language model. Each stands right behind its button, so that
// a screen reader comes to it next.
import { List } from '../list.js';
import { Icon, html } from '../util.js';

const MAX_HEIGHT = 320;

/** A button and, while `open`, the list of `options` behind it. `inset` makes the list narrower than its button. */
export const pickList = (app, { open, label, multiple, inset }, button, options) => html`<div class="plist">${button}${
  open && html`<${List} role="listbox" label=${label} multiple=${multiple} place=${{ inset, maxHeight: MAX_HEIGHT }}
    onClose=${app.closePops}>${options()}<//>`}</div>`;

/** What a button that opens a list tells a screen reader, beside the value it shows. */
export const opensList = (open) => ({ 'aria-haspopup': 'listbox', 'aria-expanded': !!open });
export const spoken = (label) => html`<span class="sr">${label}: </span>`;

/** The usual look: a field with the chosen value. */
export const pickField = (app, { open, label, value, remark, mark, onToggle, disabled, bad, multiple }, options) => pickList(
  app, { open, label, multiple },
  html`<button type="button" class=${['field tall', open && 'open', bad && 'bad'].filter(Boolean).join(' ')} title=${value}
    ...${opensList(open)} disabled=${disabled} onClick=${onToggle}>${spoken(label)}${mark}<span class="grow cut">${value}</span>
    ${remark && html`<span class="tiny muted cut">${remark}</span>`}${Icon(open ? 'i-chevup' : 'i-chevd', 13, 2.4)}</button>`,
  options,
);

/** One line of a list: a name with a remark below it, and what stands at the right. */
export const pickOption = ({ key, label, badge, note, on, side, onClick }) => html`<button type="button" role="option"
  key=${key ?? label} class=${on ? 'opt on' : 'opt'} aria-selected=${!!on} onClick=${onClick}>
  <span class="grow"><span class="row"><span class="cut">${label}</span>${badge && html`<span class="badge accent">${badge}</span>`}</span>
    ${note && html`<small class="cut">${note}</small>`}</span>${side}</button>`;
