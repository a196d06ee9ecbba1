// The sound filters: their names, their parameters with ranges and controls, and the stored form of a chain.
import { asList, asRecord, isRecord } from '../common.js';
import { choice, number, text } from './readers.js';

export const MAX_FILTERS = 32;
export const TRACK_TITLES = { mic: 'Микрофон', sys: 'Звук компьютера', mix: 'Звук ролика' };

const decibels = (label, min, max, fallback) => ({ label, unit: 'дБ', step: 0.5, read: number(min, max, fallback, 2) });
const millis = (label, min, max, fallback) => ({ label, unit: 'мс', step: 1, read: number(min, max, fallback) });
const ratio = (max, fallback) => ({ label: 'Сжатие', unit: ': 1', step: 0.5, read: number(1, max, fallback, 2) });
const options = (label, names) => ({ label, names, read: choice(Object.keys(names)) });

/** What the expander's two uses start from. */
export const EXPANDER_PRESETS = { expander: { ratio: 2, release_time: 50 }, gate: { ratio: 10, release_time: 125 } };

export const FILTER_TYPES = {
  gain: { name: 'Громкость', params: { db: decibels('Усиление', -30, 30, 0) } },
  noise: {
    name: 'Шумоподавление',
    params: {
      method: options('Способ', { rnnoise: 'Нейросеть', speex: 'Простое' }),
      suppress_level: { label: 'Подавление', unit: 'дБ', step: 1, read: number(-60, 0, -30), shown: ({ method }) => method === 'speex' },
    },
  },
  gate: {
    name: 'Порог тишины',
    params: {
      open_threshold: decibels('Порог открытия', -96, 0, -26),
      close_threshold: decibels('Порог закрытия', -96, 0, -32),
      attack_time: millis('Атака', 0, 10000, 25),
      hold_time: millis('Удержание', 0, 10000, 200),
      release_time: millis('Спад', 0, 10000, 150),
    },
  },
  expander: {
    name: 'Экспандер',
    params: {
      presets: options('Режим', { expander: 'Экспандер', gate: 'Порог тишины' }),
      ratio: { ...ratio(20, 2), label: 'Ослабление' },
      threshold: decibels('Порог', -60, 0, -40),
      attack_time: millis('Атака', 1, 100, 10),
      release_time: millis('Спад', 1, 1000, 50),
      output_gain: decibels('Усиление после', -32, 32, 0),
      detector: options('Уровень', { RMS: 'Средний', peak: 'Пиковый' }),
    },
  },
  compressor: {
    name: 'Компрессор',
    params: {
      threshold: decibels('Порог', -60, 0, -18),
      ratio: ratio(32, 10),
      attack_time: millis('Атака', 1, 500, 6),
      release_time: millis('Спад', 1, 1000, 60),
      output_gain: decibels('Усиление после', -32, 32, 0),
    },
  },
  limiter: { name: 'Лимитер', params: { threshold: decibels('Порог', -60, 0, -6), release_time: millis('Спад', 1, 1000, 60) } },
  eq: {
    name: 'Эквалайзер',
    params: { low: decibels('Низкие', -20, 20, 0), mid: decibels('Средние', -20, 20, 0), high: decibels('Высокие', -20, 20, 0) },
  },
  invert: { name: 'Перевернуть фазу', params: {} },
};

export const isPlugin = (filter) => filter.type === 'vst3';
export const filterTitle = (filter) => filter.label || (isPlugin(filter) ? filter.name || 'Плагин' : FILTER_TYPES[filter.type].name);

export const newFilterId = () => Array.from({ length: 8 }, () => Math.floor(Math.random() * 36).toString(36)).join('');

function pluginOf({ path, cid, name, vendor }) {
  if (typeof path !== 'string' || !path || typeof cid !== 'string' || !/^[0-9a-f]{32}$/i.test(cid)) return null;
  return { path, cid: cid.toUpperCase(), name: text(120, 'Плагин')(name), vendor: text(120)(vendor) };
}

function paramsOf(stored) {
  if (!Object.hasOwn(FILTER_TYPES, stored.type)) return null;
  const preset = stored.type === 'expander' && stored.presets === 'gate' ? EXPANDER_PRESETS.gate : {};
  return Object.fromEntries(Object.entries(FILTER_TYPES[stored.type].params).map(([name, { read }]) => [name, read(stored[name] ?? preset[name])]));
}

/** A filter as the program accepts it, or null for one that can't be mended. */
export function normaliseFilter(stored) {
  const values = isRecord(stored) && (isPlugin(stored) ? pluginOf(stored) : paramsOf(stored));
  if (!values) return null;
  const id = typeof stored.id === 'string' && /^[a-z0-9]{1,16}$/.test(stored.id) ? stored.id : newFilterId();
  const label = text(60)(stored.label).trim();
  return { id, type: stored.type, on: stored.on !== false, ...(label && { label }), ...values };
}

export function normaliseChain(stored) {
  const taken = new Set();
  return asList(stored).map(normaliseFilter).filter(Boolean).slice(0, MAX_FILTERS).map((filter) => {
    const id = taken.has(filter.id) ? newFilterId() : filter.id;
    taken.add(id);
    return { ...filter, id };
  });
}

/** The chains of the three tracks, switched-off filters included. */
export const filtersJob = (filters) => Object.fromEntries(
  Object.keys(TRACK_TITLES).map((track) => [track, normaliseChain(asRecord(filters)[track])]));
