// The editor's panel: tabs, groups of controls as `vals-video` describes them, and the export's foot.
import {
  cursorGlyph, exportFooter, fxAddRow, fxListRow, offsetPad, ratioTile, slider, swatch,
} from '../../ds-video.js';
import { classes, iconButton, linkBtn, mixerChannel, nbsp, segmentBar, toggle } from '../../ds.js';
import { following } from '../../player/views.js';
import { Icon, html } from '../../util.js';

const glyph = (content) => html`<svg class="ve-glyph" width="40" height="30" viewBox="0 0 40 30" aria-hidden="true">${content}</svg>`;
const shapeGlyph = ({ w, h, r }) => glyph(html`<rect x=${20 - w / 2} y=${15 - h / 2} width=${w} height=${h} rx=${r} />`);
const cornerGlyph = ([x, y]) => glyph(html`<rect class="edge" x="1.5" y="2.5" width="37" height="25" rx="5" /><circle cx=${9 + 22 * x} cy=${10 + 10 * y} r="4.5" />`);

const tile = ({ cursor, shape, corner, ...look }) => swatch({
  ...look, fluid: true, svg: (cursor && cursorGlyph(cursor)) || (shape && shapeGlyph(shape)) || (corner && cornerGlyph(corner)),
});

const pointRow = ({ label, onClick, onRemove }) => html`<div class="row">${fxListRow({ icon: 'i-focus', name: label, onClick })}${
  iconButton('Убрать точку', 'i-x', onRemove, { size: 13 })}</div>`;

const CONTROLS = {
  slider,
  pad: offsetPad,
  channel: mixerChannel,
  pills: ({ options, label }) => segmentBar(options, { label }),
  ratios: ({ ratios }) => html`<div class="ve-ratios">${ratios.map(ratioTile)}</div>`,
  tiles: ({ tiles, big, columns = big ? 4 : 6 }) => html`<div class=${classes('ve-tiles', big && 'big')} style=${{ '--columns': columns }}>${tiles.map(tile)}</div>`,
  pickers: ({ label, tiles }) => html`<div class="ve-switch"><span class="grow">${label}</span>${tiles.map(swatch)}</div>`,
  switch: (o) => html`<div class="ve-switch"><span class="grow">${o.label}${o.note && html`<small>${nbsp(o.note)}</small>`}</span>${toggle(o)}</div>`,
  hint: ({ text }) => html`<p class="ve-hint">${Icon('i-info', 14)}<span>${nbsp(text)}</span></p>`,
  note: ({ text }) => html`<p class="small muted">${nbsp(text)}</p>`,
  rows: ({ listed = [], points = [], adding, mark }, editor) => html`<div class="ve-rows">${listed.map(fxListRow)}${points.map(pointRow)}${
    adding && following(editor, mark, () => editor.p && adding().map(fxAddRow))}</div>`,
  file: ({ name, note, onReplace }) => html`<div class="ve-card">${Icon('i-music', 16)}<div class="grow"><div class="cut" title=${name}>${name}</div><div
    class="tiny muted">${note}</div></div>${linkBtn('Заменить', onReplace)}</div>`,
  crumb: ({ name, time, onBack, onRemove }) => html`<div class="ve-crumb">${iconButton('Назад к списку', 'i-arrowleft', onBack)}<span class="grow">${name}</span><span
    class="tiny muted">${time}</span>${iconButton('Удалить блок', 'i-trash', onRemove)}</div>`,
};

const caption = (title, action) => html`<div class="cap"><span>${title}</span>${action && html`<button type="button" class=${action.icon ? 'link' : 'tlink'}
  onClick=${action.onClick}>${action.icon && Icon(action.icon, 13)}${action.label}${action.after && Icon(action.after, 12, 2.4)}</button>`}</div>`;

// What is inert shows no tooltip, so the reason stands on the box around it.
const group = (editor, { title, liveTitle, action, off, rows }) => html`<section key=${title} role="group" aria-label=${title} title=${off || undefined}><div class="ve-group"
  inert=${!!off || undefined}>${liveTitle ? following(editor, liveTitle, caption) : title && caption(title, action)}${
  rows.map((row) => row && CONTROLS[row.kind](row, editor))}</div></section>`;

const formatChoices = (choices) => choices?.map(([label, options]) => html`<div class="ve-choice" key=${label}>${label}${segmentBar(options, { label })}</div>`);

export function videoPanel(app, { video: { panel, footer } }) {
  const inert = panel.resting || undefined;
  return html`<aside class="glass side ve-side" data-row="editor" aria-label="Настройки ролика" key="editor">
    <div class="ve-tabs"><div role="tablist" inert=${inert}>${panel.tabs.map(({ key, label, icon, on, onClick }) => html`<button type="button" role="tab"
      key=${key} class=${on ? 'on' : ''} aria-selected=${on} onClick=${onClick}>${Icon(icon, 18)}${label}</button>`)}</div>${
  iconButton('Закрыть панель', 'i-x', app.closeJobSidebar, { cls: 'only-narrow' })}</div>
    <div class="sbody ve-stack" role="tabpanel" tabIndex="-1" aria-label=${panel.tabs.find(({ on }) => on)?.label} key=${panel.page} inert=${inert}>${panel.groups.map((one) => group(app.videoEd, one))}</div>
    <div class="sfoot" inert=${panel.cropping || undefined}>${exportFooter({ ...footer, format: { ...footer.format, extra: formatChoices(footer.format.choices) } })}</div></aside>`;
}
