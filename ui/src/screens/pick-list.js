// The lists of the wizard and of the dialog that connects a language model. Each stands right behind its button, so that
// a screen reader comes to it next.
import { opt, selectField } from '../ds.js';
import { List } from '../list.js';
import { html } from '../util.js';

const MAX_HEIGHT = 320;

/** A button and, while `open`, the list of `options` behind it. `inset` makes the list narrower than its button. */
export const pickList = (app, { open, label, multiple, inset }, button, options) => html`<div class="plist">${button}${
  open && html`<${List} role="listbox" label=${label} multiple=${multiple} place=${{ inset, maxHeight: MAX_HEIGHT }}
    onClose=${app.closePops}>${options()}<//>`}</div>`;

/** What a button that opens a list tells a screen reader, beside the value it shows. */
export const opensList = (open) => ({ 'aria-haspopup': 'listbox', 'aria-expanded': !!open });
export const spoken = (label) => html`<span class="sr">${label}: </span>`;

/** The usual look: a field with the chosen value. */
export const pickField = (app, { multiple, mark, ...shown }, options) => pickList(
  app, { open: shown.open, label: shown.label, multiple }, selectField({ ...shown, icon: mark, tall: true }), options);

/** One line of such a list. Its fill alone tells that it is chosen: the right side is taken. */
export const pickOption = ({ badge, note, ...entry }) => opt({ ...entry, tag: badge, remark: note, role: 'option', tick: false });
