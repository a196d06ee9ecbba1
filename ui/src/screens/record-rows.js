// The line of a record, the same on the home screen and in the history.
import { classes, divider, iconBox, iconButton, opt, ring } from '../ds.js';
import { joined } from '../format.js';
import { drawnOnce } from '../record-cache.js';
import { AppMark, Icon, html } from '../util.js';
import { stopGlyph } from './parts.js';

/** A program's own icon, else its initial on its brand's colour. */
const programMark = ({ icon, color, initial }) => AppMark({ icon, color, initial, size: 36, radius: 9 });

function rowMark(row) {
  if (row.isQueued) return iconBox('i-queue');
  if (row.isProcessing) return iconBox(ring(row.progressPct, 32), { tone: 'bare' });
  if (row.badge) return programMark(row.badge);
  return iconBox(row.screenIcon || (row.iconCombo ? 'i-combo' : row.iconFilm ? 'i-film' : row.iconMic ? 'i-mic' : 'i-profile'));
}

/** The time gives way to the bin while the pointer or the focus is on the line, so names keep their room. */
const timeOrBin = (row, id, label = row.dateLabel, tone = '') => html`<span class=${`st swap ${tone}`}><i id=${id}>${label}</i>${
  iconButton('Удалить', 'i-trash', row.onIconClick, { of: row.name })}</span>`;

const STATUS_TONES = [['isRecording', 'rec'], ['isError', 'bad'], ['isQueued', ''], ['isProcessing', 'live'], ['finishes', 'live'],
  ['isVideoPending', 'live'], ['isTextPending', ''], ['isInterrupted', 'warn']];

function rowStatus(row, id) {
  const tone = STATUS_TONES.find(([flag]) => row[flag]);
  return tone ? html`<span class=${`st ${tone[1]}`} id=${id}>${row.statusLabel}</span>` : timeOrBin(row, id);
}

/** The menu is drawn from the values of the moment, since the record's files arrive after it opens. */
function recordMenu({ historyMenu: menu }) {
  if (!menu) return null;
  if (menu.looking) return html`<div class="opt">Ищу файлы записи…</div>`;
  return menu.items.map((item) => html`${item.danger && divider()}${opt({
    ...item, remark: item.detail, title: item.hint, kind: item.danger && 'danger',
  })}`);
}

const menuButton = (row) => iconButton('Действия', 'i-dots', (e) => row.onMenu(e, recordMenu), { cls: row.menuOpen && 'open', of: row.name });

function rowAction(row) {
  if (row.isRecording) return iconButton('Остановить', stopGlyph(), row.onIconClick, { cls: 'rec', of: row.name });
  if (row.finishes) return null;
  if (row.isProcessing) return iconButton('Отменить', 'i-x', row.onIconClick, { of: row.name });
  return menuButton(row);
}

/** Names can be alike, and a dictation's is only its program's: the button is read out with what stands beside the name. */
const told = (id) => `${id}-about ${id}-status`;

// The name is the line's button and spreads over the whole of it; the other buttons lie above.
const plainRow = (row, id, mark) => html`<div key=${row.id} data-row="record" class=${classes('hrow', row.menuOpen && 'hov')}>${mark}
  <div class="txt"><button type="button" class="nm" title=${row.name} aria-describedby=${told(id)}
    onClick=${row.onClick}>${row.name}</button><div class="sub" id=${`${id}-about`}>${joined(row.folder, row.modeLabel, row.sizeBits)}</div></div>
  ${rowStatus(row, `${id}-status`)}<span class="acts">${rowAction(row)}</span></div>`;

function dictationRow(row, id) {
  return html`<div key=${row.id} data-row="record" class=${classes('hrow', row.open && 'tall', row.menuOpen && 'hov')}>${rowMark(row)}
    <div class="txt"><button type="button" class="nm" aria-expanded=${row.open} aria-describedby=${told(id)}
      onClick=${row.onClick}>${row.name}</button>
      <div class=${`sub dict ${row.open ? 'all' : ''}`} id=${`${id}-about`}>${row.open ? row.fullText : row.preview}</div>
      ${row.open && html`<div class="sub">${joined(row.modeLabel, row.sizeBits)}</div>`}</div>
    ${iconButton('Скопировать', 'i-copy', row.onCopy, { of: row.name })}
    ${row.isError ? timeOrBin(row, `${id}-status`, row.statusLabel, 'warn') : timeOrBin(row, `${id}-status`)}
    <span class="acts">${menuButton(row)}</span></div>`;
}

export const recordRow = drawnOnce((row, id) => (row.isDictation ? dictationRow(row, id) : plainRow(row, id, rowMark(row))));
const innerRow = drawnOnce((row, id) => plainRow(row, id, null));

export function batchRow(row) {
  return html`<div key=${row.key}><div class="hrow" data-row="record">${iconBox('i-folder')}
    <div class="txt"><button type="button" class="nm" aria-expanded=${row.open} onClick=${row.onToggle}>${row.title}</button>
      <div class="sub">${row.note}</div></div>
    <span class="st">${row.dateLabel}</span><span class="acts"><span class="ib">${Icon(row.open ? 'i-chevup' : 'i-chevd', 15)}</span></span></div>
    ${row.open && html`<div class="inset">${row.rows.map(innerRow)}</div>`}</div>`;
}
