// The line of a record, the same on the home screen and in the history.
import { divider, iconBox, iconButton, opt, ring } from '../ds.js';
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
const timeOrBin = (row, label = row.dateLabel, tone = '') => html`<span class=${`st swap ${tone}`}><i>${label}</i>${
  iconButton('Удалить', 'i-trash', row.onIconClick, { of: row.name })}</span>`;

const STATUS_TONES = [['isRecording', 'rec'], ['isError', 'bad'], ['isQueued', ''], ['isProcessing', 'live'],
  ['isVideoPending', 'live'], ['isTextPending', ''], ['isInterrupted', 'warn']];

function rowStatus(row) {
  const tone = STATUS_TONES.find(([flag]) => row[flag]);
  return tone ? html`<span class=${`st ${tone[1]}`}>${row.statusLabel}</span>` : timeOrBin(row);
}

function rowAction(row, renderMenu) {
  if (row.isRecording) return iconButton('Остановить', stopGlyph(), row.onIconClick, { cls: 'rec', of: row.name });
  if (row.isProcessing) return iconButton('Отменить', 'i-x', row.onIconClick, { of: row.name });
  return iconButton('Действия', 'i-dots', (e) => row.onMenu(e, renderMenu), { cls: row.menuOpen ? 'open' : '', of: row.name });
}

/** The menu is drawn from the values of the moment, since the record's files arrive after it opens. */
function recordMenu({ historyMenu: menu }) {
  if (!menu) return null;
  if (menu.looking) return html`<div class="opt">Ищу файлы записи…</div>`;
  return menu.items.map((item) => html`${item.danger && divider()}${opt({
    ...item, remark: item.detail, title: item.hint, kind: item.danger && 'danger',
  })}`);
}

// The name is the line's button and spreads over the whole of it; the other buttons lie above.
const plainRow = (row, mark) => html`<div key=${row.id} class=${`hrow ${row.menuOpen ? 'hov' : ''}`}>${mark}
  <div class="txt"><button type="button" class="nm" title=${row.name} onClick=${row.onClick}>${row.name}</button>
    <div class="sub">${joined(row.modeLabel, row.sizeBits)}</div></div>
  ${rowStatus(row)}<span class="acts">${rowAction(row, recordMenu)}</span></div>`;

function dictationRow(row) {
  return html`<div key=${row.id} class=${`hrow ${row.open ? 'tall' : ''}`}>${rowMark(row)}
    <div class="txt"><button type="button" class="nm" aria-expanded=${row.open} onClick=${row.onClick}>${row.name}</button>
      <div class=${`sub dict ${row.open ? 'all' : ''}`}>${row.open ? row.fullText : row.preview}</div>
      ${row.open && html`<div class="sub">${joined(row.modeLabel, row.sizeBits)}</div>`}</div>
    ${row.isError ? timeOrBin(row, row.statusLabel, 'warn') : timeOrBin(row)}
    <span class="acts">${iconButton('Скопировать', 'i-copy', row.onCopy, { of: row.name })}</span></div>`;
}

export const recordRow = drawnOnce((row) => (row.isDictation ? dictationRow(row) : plainRow(row, rowMark(row))));
const innerRow = drawnOnce((row) => plainRow(row, null));

export function batchRow(row) {
  return html`<div key=${row.key}><div class="hrow">${iconBox('i-folder')}
    <div class="txt"><button type="button" class="nm" aria-expanded=${row.open} onClick=${row.onToggle}>${row.title}</button>
      <div class="sub">${row.note}</div></div>
    <span class="st">${row.dateLabel}</span><span class="acts"><span class="ib">${Icon(row.open ? 'i-chevup' : 'i-chevd', 15)}</span></span></div>
    ${row.open && html`<div class="inset">${row.rows.map(innerRow)}</div>`}</div>`;
}
