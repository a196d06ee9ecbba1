// People: the voices the application knows.
import { announced, btn, divider, iconBox, iconButton, linkBtn, nbsp } from '../ds.js';
import { Icon, html } from '../util.js';
import { keptScreen } from './kept.js';
import { focusField } from './parts.js';

const nobody = (app) => html`<section class="glass list wide"><div class="top bare"><h1 class="title">Спикеры</h1></div>
  <div class="say">${iconBox('i-users', { size: 24 })}<h2 class="say-h">Пока никого не запомнили</h2>
    <p class="lead">${nbsp(app.state.savedOn ? 'Подпишите голос в любой расшифровке — дальше приложение узнает его само.'
    : 'Подпишите голос в любой расшифровке. Узнавание знакомых голосов сейчас выключено в настройках.')}</p>
    ${btn('Открыть историю', app.goHistory)}</div></section>`;

const nameField = (row) => html`<input class="input" type="text" maxlength="100" aria-label="Имя" value=${row.editValue} ref=${focusField}
  onInput=${row.onEditInput} onKeyDown=${row.onEditKey} onBlur=${row.onEditEnd} />`;

// Leaving the field saves; the tick is for one that lost the focus to something else.
const actions = (row) => (row.editing ? iconButton('Сохранить', 'i-check', row.onEditEnd) : html`${iconButton('Переименовать', 'i-pencil', row.onEdit, { of: row.name })}
  ${iconButton('Удалить голос', 'i-trash', row.onDelete, { of: row.name })}${row.hasRecords
  ? iconButton(row.open ? 'Свернуть' : 'Записи', row.open ? 'i-chevup' : 'i-chevd', row.onToggle, { 'aria-expanded': row.open, of: row.name })
  : html`<span class="ib"></span>`}`);

function person(row) {
  const name = row.hasRecords
    ? html`<button type="button" class="nm cut" title=${row.name} aria-expanded=${row.open} onClick=${row.onToggle}>${row.name}</button>`
    : html`<span class="nm cut" title=${row.name}>${row.name}</span>`;
  return html`<div class="person" data-row="voice" key=${row.name}><div class=${`prow ${row.open || row.editing ? 'hov' : ''}`}>
    <span class="ava" aria-hidden="true">${row.initials}</span>${row.editing ? nameField(row) : name}
    <span class="num">${row.countLabel}</span><span class="num">${row.lastLabel}</span><span class="acts">${actions(row)}</span></div>
    ${row.open && html`<div class="inset">${row.records.map((record) => html`<button type="button" class="prec" key=${record.id}
      onClick=${record.onClick}><span class="grow cut" title=${record.name}>${record.name}</span><span class="date">${record.date}</span><span
      class="length">${record.length}</span></button>`)}${
  row.onMore && linkBtn(row.records.length ? 'Остальные — в Истории' : 'Показать в Истории', row.onMore, { style: { margin: '8px 12px' } })}</div>`}</div>`;
}

export const renderPeople = (app, v) => keptScreen(app, 'people', () => {
  if (!v.savedSpeakerRows.length) return nobody(app);
  const [name, ...numbers] = v.speakerSortCols.map((column) => html`<button type="button" key=${column.key}
    class=${`${column.key === 'name' ? '' : 'num'} ${column.on ? 'on' : ''}`} onClick=${column.onClick}>${column.label}${
    column.arrow && ` ${column.arrow}`}</button>`);
  return html`<section class="glass list wide">
    <div class="top"><div class="hd"><h1 class="title">Спикеры</h1><button type="button" class="tlink" onClick=${app.goSettingsSpeakers}>${
      Icon('i-gear', 14)}Как узнаются голоса</button></div>
      <div role="status">${announced(app.state.voiceAtWork
        ? `Заменяю имя на «${app.state.voiceAtWork}» во всех записях. Можно работать дальше, но не закрывайте приложение.`
        : app.state.savedOn ? 'Эти голоса приложение узнаёт в новых записях и подписывает само.'
          : 'Узнавание знакомых голосов выключено в настройках: в новых записях приложение их не подпишет.')}</div></div>
    <div class="phead"><div class="prow ph"><span></span>${name}${numbers}<span></span></div>${divider()}</div>
    <div class="rows">${v.savedSpeakerRows.map(person)}</div>
  </section>`;
});
