// From an export's state, and the program's sentence about a failure, to what the footer shows.
import { plural } from '../format.js';

/** A key of the footer's texts, and how the sentences begin that lead to it. */
const REASONS = {
  space: ['Кончилось место'],
  folder: ['В папку с роликом', 'У ролика нет папки', 'Папка правки'],
  exportdir: ['Папка для выгрузки', 'Папки для выгрузки', 'В папку для выгрузки'],
  protected: ['Нет доступа к папке'],
  target: ['Сюда сохранить нельзя'],
  percent: ['В названии папки есть знак «%»'],
  targetsrc: ['Нельзя сохранить поверх'],
  large: ['Ролик больше 4 ГБ'],
  source: ['Ролик не найден', 'Ролика записи больше нет', 'Записи нет', 'У этой записи нет'],
  bad: ['Ролик не читается'],
  stale: ['Ролик изменился'],
  reopen: ['План выгрузки', 'Оформление не собралось', 'Настройки выгрузки'],
  noffmpeg: ['Не найден FFmpeg'],
  wallpaper: ['Обои не загрузились'],
  music: ['Файл музыки'],
  filter: ['Плагин «'],
};

const NO_SPACE = /нужно около (?<need>.+?), (?:на диске (?<drive>.+) )?свободно (?<free>.+?)\.?$/;
const WAITS = { 'идёт запись': 'rec', 'идёт распознавание': 'asr' };

function failure({ reason = '', filter }) {
  if (reason.startsWith('Не хватает места')) return { state: 'nospace', ...NO_SPACE.exec(reason)?.groups };
  if (reason.startsWith('Нечего выгружать')) return { state: 'empty' };
  const known = Object.keys(REASONS).find((key) => REASONS[key].some((start) => reason.startsWith(start)));
  return { state: 'error', reason: filter ? 'filter' : known || 'other' };
}

function timeLeft(seconds) {
  if (!Number.isFinite(seconds)) return '';
  const minutes = Math.round(seconds / 60);
  if (minutes < 2) return seconds < 45 ? 'меньше минуты' : 'около минуты';
  return `около ${plural(minutes, 'минуты', 'минут', 'минут')}`;
}

const STATES = {
  preparing: ({ pct }) => ({ state: 'running', pct }),
  running: ({ pct, eta }) => ({ state: 'running', pct, left: timeLeft(eta) }),
  queued: () => ({ state: 'queued', wait: 'export' }),
  waiting: ({ reason }) => ({ state: 'queued', wait: WAITS[reason] }),
  done: () => ({ state: 'done' }),
  error: failure,
};

export const footerState = (entry) => STATES[entry?.state]?.(entry) || { state: 'idle' };
