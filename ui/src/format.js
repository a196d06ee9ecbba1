// How the pages write numbers, sizes, lengths of time, dates and errors, each way once.

// ---- words -----------------------------------------------------------------------------------

/** 1 запись, 2 записи, 5 записей. */
export function plural(n, one, few, many) {
  const whole = Math.abs(Math.round(n));
  const tens = whole % 100;
  const ones = whole % 10;
  const teen = tens > 10 && tens < 20;
  const form = !teen && ones === 1 ? one : !teen && ones >= 2 && ones <= 4 ? few : many;
  return `${n} ${form}`;
}

export const capFirst = (text) => (text ? text[0].toUpperCase() + text.slice(1) : '');

/** Facts in one line, without those that are missing: 36 мин · Zoom. */
export const joined = (...facts) => facts.filter(Boolean).join(' · ');

/** An error as a sentence of its own; a program's name keeps its small letter. */
export const sentence = (text) => (/^[а-яё]/.test(text) ? capFirst(text) : text);

/** What a user sees of an error: its text, cut to a length a notice can hold. */
export const errorText = (error, length = 200) => String(error?.message ?? error ?? '').slice(0, length);

export const basename = (path) => String(path || '').split(/[/\\]/).pop();

/** A path as people name it: the home folder is "~". */
export const homePath = (path) => String(path || '').replace(/^\/(home|Users)\/[^/]+/, '~');

// ---- numbers and sizes -----------------------------------------------------------------------

/** A number as Russian writes it. */
export const decimal = (value) => String(value).replace('.', ',').replace('-', '−');

const tenths = (value) => decimal(value.toFixed(1));
const dropZero = (text) => text.replace(/,0$/, '');

/** How many times: 12, 2,5. */
export function benchTimes(factor) {
  if (!Number.isFinite(factor)) return '—';
  return factor >= 10 ? String(Math.round(factor)) : dropZero(tenths(factor));
}

export function fmtBytes(bytes) {
  if (bytes === null || bytes === undefined) return null;
  if (bytes >= 1e9) return `${tenths(bytes / 1e9)} ГБ`;
  if (bytes >= 1e6) return `${Math.round(bytes / 1e6)} МБ`;
  if (bytes >= 1e3) return `${Math.round(bytes / 1e3)} КБ`;
  return `${bytes} Б`;
}

/** The size of a download. */
export function onbSize(megabytes) {
  if (!megabytes) return '';
  return megabytes < 1000 ? `${megabytes} МБ` : `${dropZero(tenths(megabytes / 1024))} ГБ`;
}

// ---- lengths of time -------------------------------------------------------------------------

export const two = (n) => String(n).padStart(2, '0');

/** A running clock: 0:07, 1:02:05. */
export function clockLabel(ms) {
  const total = Math.max(0, Math.floor((ms || 0) / 1000));
  const hours = Math.floor(total / 3600);
  const minutes = Math.floor(total / 60) % 60;
  return hours ? `${hours}:${two(minutes)}:${two(total % 60)}` : `${minutes}:${two(total % 60)}`;
}

/** The same of a length in seconds, rounded. */
export const mmss = (seconds) => clockLabel(Math.round(Number(seconds) || 0) * 1000);

/** The time of a transcript line: 07:05, 75:03. */
export function mmss0(seconds) {
  const total = Math.max(0, Math.floor(Number(seconds) || 0));
  return `${two(Math.floor(total / 60))}:${two(total % 60)}`;
}

/** Back from such a label: minutes and seconds, or hours, minutes and seconds. */
export const labelSeconds = (label) => String(label || '').split(':')
  .reduce((total, part) => total * 60 + (Number(part) || 0), 0);

const wholeSeconds = (seconds, label) => Math.round(Number(seconds) > 0 ? seconds : labelSeconds(label));

/** 1:02:05 or 7:05, from seconds or else from the label that an old record has; nothing for an unknown length. */
export function fmtDuration(seconds, label) {
  const total = wholeSeconds(seconds, label);
  return total ? mmss(total) : '';
}

const hoursAndMinutes = (minutes) => (minutes < 60 ? `${minutes} мин`
  : `${Math.floor(minutes / 60)} ч${minutes % 60 ? ` ${minutes % 60} мин` : ''}`);

/** The same in words: < 1 мин, 36 мин, 1 ч 12 мин. */
export function fmtDurationWords(seconds, label) {
  const total = wholeSeconds(seconds, label);
  if (!total) return '';
  return total < 60 ? '< 1 мин' : hoursAndMinutes(Math.round(total / 60));
}

/** How long something has taken: 40 с, 3 мин 28 с, 1 ч 05 мин. */
export function spanLabel(ms) {
  const total = Math.max(1, Math.round((ms || 0) / 1000));
  if (total < 60) return `${total} с`;
  const hours = Math.floor(total / 3600);
  const minutes = Math.floor(total / 60) % 60;
  if (hours) return minutes ? `${hours} ч ${two(minutes)} мин` : `${hours} ч`;
  return total % 60 ? `${minutes} мин ${total % 60} с` : `${minutes} мин`;
}

/** How long work will take, given in minutes and told the more roughly the longer it is: 40 с, 1 мин 13 с, 59 мин, 1 ч. */
export function benchTime(minutes) {
  if (!Number.isFinite(minutes)) return '—';
  const seconds = Math.round(minutes * 60);
  if (seconds < 60) return `${seconds} с`;
  if (seconds < 600) return `${Math.floor(seconds / 60)} мин${seconds % 60 ? ` ${seconds % 60} с` : ''}`;
  return seconds < 3570 ? `${Math.round(seconds / 60)} мин` : hoursAndMinutes(Math.round(seconds / 60));
}

// ---- moments ---------------------------------------------------------------------------------

const MONTHS = ['янв', 'фев', 'мар', 'апр', 'мая', 'июн', 'июл', 'авг', 'сен', 'окт', 'ноя', 'дек'];

/** The time of day of a moment: 09:05. */
export function fmtTime(moment) {
  const date = new Date(moment);
  return `${two(date.getHours())}:${two(date.getMinutes())}`;
}

/** 4 дек, and the year when it isn't this one. */
export function fmtShortDate(ms) {
  const date = new Date(ms);
  if (!(ms > 0) || Number.isNaN(date.getTime())) return '—';
  const year = date.getFullYear();
  return `${date.getDate()} ${MONTHS[date.getMonth()]}${year === new Date().getFullYear() ? '' : ` ${year}`}`;
}

/** How long ago a moment in Unix seconds was. */
export function fmtAgo(unixSeconds) {
  if (!unixSeconds) return '';
  const age = Math.max(0, Date.now() / 1000 - unixSeconds);
  if (age < 90) return 'только что';
  if (age < 3600) return `${Math.round(age / 60)} мин назад`;
  if (age < 86400) return `${Math.round(age / 3600)} ч назад`;
  return `${Math.round(age / 86400)} дн назад`;
}
