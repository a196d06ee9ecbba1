// Russian numbers, lengths, sizes and dates, as several screens write them.
import { mmss } from './backend/format.js';
import { hexToRgba, two } from './util.js';

const MONTHS = ['янв', 'фев', 'мар', 'апр', 'мая', 'июн', 'июл', 'авг', 'сен', 'окт', 'ноя', 'дек'];
const decimal = (value) => value.toFixed(1).replace('.', ',');
const dropZero = (text) => text.replace(/,0$/, '');

/** 1 запись, 2 записи, 5 записей. */
export function plural(n, one, few, many) {
  const whole = Math.abs(Math.round(n));
  const tens = whole % 100;
  const ones = whole % 10;
  const teen = tens > 10 && tens < 20;
  const form = !teen && ones === 1 ? one : !teen && ones >= 2 && ones <= 4 ? few : many;
  return `${n} ${form}`;
}

/** A path as people name it: the home folder is "~". */
export const homePath = (path) => String(path || '').replace(/^\/(home|Users)\/[^/]+/, '~');

export const capFirst = (text) => (text ? text[0].toUpperCase() + text.slice(1) : '');

/** An error as a sentence of its own; a program's name keeps its small letter. */
export const sentence = (text) => (/^[а-яё]/.test(text) ? capFirst(text) : text);

/** A "#rrggbb" colour as a quiet background; anything else gives the accent. */
export function tint(color) {
  return /^#[0-9a-f]{6}$/i.test(color || '') ? hexToRgba(color, 0.14) : 'rgba(var(--cyan),0.14)';
}

function wholeSeconds(seconds, fallback) {
  if (Number(seconds) > 0) return Math.round(seconds);
  const parts = typeof fallback === 'string' && fallback.includes(':') ? fallback.split(':').map(Number) : [];
  const total = parts.reduce((sum, part) => sum * 60 + part, 0);
  return total > 0 ? Math.round(total) : 0;
}

/** 1:02:05 or 7:05. */
export function fmtDuration(seconds, fallback) {
  const total = wholeSeconds(seconds, fallback);
  return total ? mmss(total) : '';
}

const hoursAndMinutes = (minutes) => (minutes < 60 ? `${minutes} мин`
  : `${Math.floor(minutes / 60)} ч${minutes % 60 ? ` ${minutes % 60} мин` : ''}`);

/** < 1 мин, 36 мин, 1 ч 12 мин. */
export function fmtDurationWords(seconds, fallback) {
  const total = wholeSeconds(seconds, fallback);
  if (!total) return '';
  return total < 60 ? '< 1 мин' : hoursAndMinutes(Math.round(total / 60));
}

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

/** A speed factor: 12, 2,5. */
export function benchTimes(factor) {
  if (!Number.isFinite(factor)) return '—';
  return factor >= 10 ? String(Math.round(factor)) : dropZero(decimal(factor));
}

/** A length of work given in minutes: 40 с, 1 мин 13 с, 59 мин, 1 ч. */
export function benchTime(minutes) {
  if (!Number.isFinite(minutes)) return '—';
  const seconds = Math.round(minutes * 60);
  if (seconds < 60) return `${seconds} с`;
  if (seconds < 600) return `${Math.floor(seconds / 60)} мин${seconds % 60 ? ` ${seconds % 60} с` : ''}`;
  return seconds < 3570 ? `${Math.round(seconds / 60)} мин` : hoursAndMinutes(Math.round(seconds / 60));
}

/** What the measured time of a phrase means for who dictates. */
export const dictationWait = (seconds) => `Диктовка: текст ${seconds < 0.5 ? 'сразу' : `через ~${Math.round(seconds)} с`}`;

/** A download's size from megabytes. */
export function onbSize(megabytes) {
  if (!megabytes) return '';
  return megabytes < 1000 ? `${megabytes} МБ` : `${dropZero(decimal(megabytes / 1024))} ГБ`;
}

/** What the label of a recognition model says after its name. */
export const modelRemark = ({ label }) => capFirst(String(label || '').split(' — ').slice(1).join(' — '));

const lastPart = (repo) => String(repo || '').split('/').pop();

/** The name people know a recognition model by. One that isn't on offer goes by its repository's. */
export const shortModelLabel = (models, repo) => models.find((entry) => lastPart(entry.repo) === lastPart(repo))?.name
  || lastPart(repo).replace(/-onnx$/, '');
