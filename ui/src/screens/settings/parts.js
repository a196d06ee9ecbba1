// The pieces every settings page is put together from: sections, cards, rows and their controls.
import {
  btn, desc, groupHead, input, label as rowLabel, nbsp, note as remark, opt, pickBtn, ring, segmentBar, selectField, spinner, toggle,
} from '../../ds.js';
import { html } from '../../util.js';
import { isOpen } from '../parts.js';

// ---- frame of a page -----------------------------------------------------------------------

/** Rows that belong together, under an optional caption. Missing rows leave no trace. */
export const section = ({ title, text }, ...body) => html`<section class="sec">
  ${title && groupHead(title)}${text && desc(text)}${body}</section>`;

export const card = (...rows) => html`<div class="card">${rows}</div>`;

const titleOf = ({ title, text, badge }) => html`<div class="row" style=${{ gap: 10 }}>${rowLabel(title)}
  ${badge}</div>${text && desc(text)}`;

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
export const field = ({ title, text, badge }, control, below) => html`<div class="srow top">
  <div class="under" style=${{ margin: 0 }}>${titleOf({ title, text, badge })}</div>
  <div class="under">${control}</div>${below}</div>`;

/** The kit's remark; `under` gives it a line of its own in a row. */
export const note = (text, { under, ...rest } = {}) => remark(text, { ...rest, ...(under && { kind: 'under', style: { marginTop: 6 } }) });

/** A remark under the cards, on the text edge of the page. */
export const footnote = (text) => html`<p class="note" style=${{ margin: '12px 16px 0' }}>${nbsp(text)}</p>`;

export const waitLine = (text = 'Загружаю настройки…') => html`<div class="row note" role="status"
  style=${{ gap: 10, margin: '8px 16px' }}>${spinner()}${text}</div>`;

// ---- buttons and choices -------------------------------------------------------------------

/** In a row of settings a button is of the smallest size unless it says otherwise. */
export const button = (text, onClick, options) => btn(text, onClick, { kind: 'xs', ...options });

export const pills = (name, options, kind) => segmentBar(options, { label: name, kind });

/** Options for `pills` from [value, label] pairs. */
export const choices = (pairs, current, choose) => pairs.map(([value, label]) => (
  { label, on: value === current, onClick: () => choose(value) }));

/** A field whose list is drawn over the frame, out of reach of the scrolling page. */
export function listField(app, { kind, minWidth, ...shown }, options) {
  const list = () => options().map((option) => opt({
    ...option,
    role: 'option',
    title: option.label,
    side: option.small && html`<span class="micro dim">${option.small}</span>`,
    onClick: () => {
      app.closeAnchored();
      option.onClick();
    },
  }));
  return selectField({
    ...shown, open: isOpen(app, kind), onToggle: (e) => app.openAnchored(kind, e, list, { minWidth, role: 'listbox', label: shown.label }),
  });
}

// ---- switches ------------------------------------------------------------------------------

/** `label` is for a switch whose accessible name differs from its title. */
export const switchRow = ({ on, onClick, label, ...options }, ...under) => row({
  ...options, control: toggle({ on, label: label || options.title, onClick }),
}, ...under);

// ---- text and folders ----------------------------------------------------------------------

/** A folder: typed and taken over on Enter or on leaving the field, or chosen in the dialog. */
export function folderField(app, { field: name, label, placeholder, onChange }) {
  const value = app.state[name];
  const onPick = () => app.backend.pickFolder((folder) => onChange({ type: 'change', target: { value: folder } }));
  return html`<div class="path">
    ${input({ label, value, placeholder, title: value, bad: app.state.badFolder === name, onInput: onChange, onCommit: onChange })}
    ${pickBtn(label, onPick)}</div>`;
}

// ---- keys and progress ---------------------------------------------------------------------

export const keyCaps = (keys) => html`<span class="keys">${
  keys.map((key, i) => html`<span class="key" key=${i}>${key}</span>`)}</span>`;

export const percentRing = (pct) => html`${ring(pct, 18)}<span class="small" style=${{ color: 'var(--accent-text)' }}>${
  Math.round(pct)}%</span>`;
