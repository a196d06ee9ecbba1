// The foot of the editor's panel: the export button and all that happens to an export.
import { clamp } from '../common.js';
import { classes, linkBtn, nbsp, opt, progressBar } from '../ds.js';
import { List } from '../list.js';
import { Icon, html } from '../util.js';
import { own } from './controls.js';

/** The only texts that a failed export shows; the converter's own words go to the log. */
const EXPORT_ERRORS = {
  space: 'Не хватило места на диске.',
  folder: 'В папку с роликом нельзя писать.',
  exportdir: 'Папка для выгрузки недоступна — выберите другую.',
  protected: 'Нет доступа к папке выгрузки. Разрешите его в «Системных настройках → Конфиденциальность и безопасность → Файлы и папки» '
    + 'или выберите другую папку.',
  target: 'Сюда сохранить нельзя — выберите другую папку.',
  percent: 'В названии папки есть знак «%» — выберите другую.',
  targetsrc: 'Нельзя сохранить поверх самой записи — выберите другое имя.',
  busy: 'Кодировщик занят другой программой.',
  large: 'Ролик больше 4 ГБ, а диск записи таких файлов не хранит — выберите размер поменьше.',
  source: 'Ролик не найден — его удалили или перенесли.',
  bad: 'Ролик не читается — возможно, запись оборвалась.',
  stale: 'Ролик изменился после правки — откройте её заново.',
  reopen: 'Откройте правку заново и повторите.',
  noffmpeg: 'Не найден FFmpeg — без него выгрузка не работает.',
  wallpaper: 'Обои фона не загрузились — выберите другие и повторите.',
  music: 'Файл музыки не найден — выберите его на дорожке заново.',
  filter: 'Не сработал фильтр звука.',
  other: 'Подробности — в журнале.',
};

const WAITING = { rec: 'Ждёт: идёт запись', asr: 'Ждёт: идёт распознавание', export: 'Ждёт: идёт другая выгрузка' };

const link = (text, onClick) => onClick && linkBtn(nbsp(text), onClick);
const line = (tone, text, ...links) => html`<p class=${`msg ${tone}`} role=${tone === 'bad' ? 'alert' : undefined}><span>${nbsp(text)}</span>${links}</p>`;
const tied = (text) => text.replaceAll(' ', '\u00a0');

const formatList = ({ options, extra, folder, onClose }) => html`<${List} bare onClose=${onClose}><div class="pop">
  ${options.map((option) => opt({ ...option, tick: false }))}
  ${extra && html`<hr class="hr" />${extra}`}
  ${folder && html`<hr class="hr" /><button type="button" class="opt folder" title=${folder.path} onClick=${folder.onPick}><span
    class="micro t3">Папка · изменить</span><span class="cut">${folder.label}</span></button>`}</div><//>`;

function exportButton({ format, onExport }, off = false) {
  const state = { class: 'btn sm primary', 'aria-disabled': off || undefined };
  return html`<div class=${classes('ve-split', format && 'two')} key="export"><button type="button" ...${state} onClick=${off ? undefined : onExport}>${
    !off && Icon('i-upload', 15)}Выгрузить</button>${format && html`<button type="button" ...${state} aria-label=${`Формат выгрузки: ${format.label}`}
    aria-expanded=${!!format.open && !off} onClick=${off ? undefined : own(format.onToggle)}>${format.label}${
    Icon(format.open ? 'i-chevup' : 'i-chevd', 13, 2.4)}</button>${format.open && !off && formatList(format)}`}</div>`;
}

// The keys keep the focus from the pressed button to the one that cancels, where a second press would end the export.
const progress = (pct, { onCancel }) => html`<div class="going" key="going">${
  progressBar(pct, { role: 'progressbar', 'aria-label': 'Выгрузка', 'aria-valuenow': pct })}${link('Отменить', onCancel)}</div>`;

function running(o) {
  const pct = Math.round(clamp(Number(o.pct) || 0, 0, 100));
  const text = o.left ? `${tied(`Выгружаю… ${pct} % ·`)} ${tied(`осталось ${o.left}`)}` : tied(`Выгружаю… ${pct} %`);
  return [progress(pct, o), line('', text)];
}

function failed({ reason, onRetry, onPickExportDir, onFix }) {
  const [retry, otherFolder] = [link('Повторить', onRetry), link('Сменить папку', onPickExportDir)];
  const known = Object.hasOwn(EXPORT_ERRORS, reason) ? reason : 'other';
  const ways = { protected: [retry, otherFolder], filter: [link('Открыть фильтры', onFix), retry], exportdir: [otherFolder || retry] };
  return line('bad', `Не выгрузилось. ${EXPORT_ERRORS[known]}`, ...(ways[known] || [retry]));
}

function noSpace({ need, free, drive, folderLabel = 'Сменить папку', onChangeFolder, onRetry }) {
  const text = need && free ? `Не хватает места: нужно около ${need}, ${drive ? `на диске ${drive} ` : ''}свободно ${free}.` : 'Не хватает места на диске.';
  return line('bad', text, link(folderLabel, onChangeFolder), link('Повторить', onRetry));
}

const STATES = {
  queued: (o) => [progress(0, o), line('', WAITING[o.wait] || WAITING.rec)],
  running,
  error: failed,
  nospace: noSpace,
  empty: (o) => [exportButton(o, true), line('muted', 'Нечего выгружать', link('Вернуть всё', o.onRestoreAll))],
  off: (o) => [exportButton(o, true), line('muted', o.why || 'Сейчас выгрузить нельзя')],
  done: (o) => [line('ok', 'Готово ·', link('Показать в папке', o.onShow)), exportButton(o)],
};

export const exportFooter = (o) => html`<div class="ve-export">${Object.hasOwn(STATES, o.state) ? STATES[o.state](o) : exportButton(o)}</div>`;
