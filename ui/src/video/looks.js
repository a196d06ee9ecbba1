// What the user can choose from for the look of a clip.

/** Linear gradients (`angle` as in CSS, `stops`) and spots over a `base` ([x, y, reach, colour], in shares of the stage). */
export const BG_PRESETS = [
  { id: 'depth', name: 'Глубина', angle: 135, stops: ['#0f2b46', '#1f6f8b', '#7fd0c7'] },
  { id: 'aurora', name: 'Сияние', angle: 120, stops: ['#1b1f5e', '#3b5bdb', '#38d9a9'] },
  { id: 'ice', name: 'Лёд', angle: 160, stops: ['#e9f6fb', '#b9dcec', '#8ab8d8'] },
  { id: 'slate', name: 'Сланец', angle: 145, stops: ['#5a6b7d', '#2b3643'] },
  { id: 'graphite', name: 'Графит', angle: 145, stops: ['#34383f', '#14161a'] },
  { id: 'dune', name: 'Дюна', base: '#d9a679', blobs: [[0.1, 0.1, 0.6, '#f7dcb4'], [0.9, 0.85, 0.65, '#a85f4a'], [0.75, 0.15, 0.4, '#f0b98d']] },
  { id: 'lagoon', name: 'Лагуна', base: '#0e7490', blobs: [[0.15, 0.15, 0.6, '#67e8f9'], [0.9, 0.2, 0.55, '#34d399'], [0.7, 1, 0.6, '#164e8c']] },
  { id: 'bloom', name: 'Цветение', base: '#c084d8', blobs: [[0.1, 0.15, 0.6, '#fbcfe8'], [0.9, 0.3, 0.6, '#818cf8'], [0.45, 1, 0.55, '#fb7185']] },
  { id: 'meadow', name: 'Луг', base: '#3f9b6e', blobs: [[0.1, 0.1, 0.6, '#d9f99d'], [0.95, 0.25, 0.55, '#2dd4bf'], [0.6, 1.05, 0.6, '#14532d']] },
  { id: 'sunrise', name: 'Рассвет', base: '#f08a5d', blobs: [[0.1, 0.05, 0.6, '#fde68a'], [0.95, 0.2, 0.6, '#e0559a'], [0.7, 1.05, 0.65, '#6d4bd8']] },
  { id: 'night', name: 'Ночь', base: '#111733', blobs: [[0.15, 0.1, 0.6, '#3b4bb5'], [0.9, 0.9, 0.6, '#7c3aad'], [0.85, 0.05, 0.4, '#1e6aa8']] },
  { id: 'mist', name: 'Туман', base: '#c3cfd9', blobs: [[0.15, 0.15, 0.6, '#f4f7f9'], [0.9, 0.3, 0.55, '#a3b8cc'], [0.5, 1.05, 0.55, '#d8c9d4']] },
  { id: 'ember', name: 'Угли', base: '#3a1620', blobs: [[0.1, 0.95, 0.6, '#f97316'], [0.85, 0.9, 0.5, '#b91c4b'], [0.8, 0.05, 0.55, '#1d1030']] },
];

export const bgPreset = (id) => BG_PRESETS.find((preset) => preset.id === id) || BG_PRESETS[0];

/** A spot in percent: its centre, and how far it reaches on the way to the farthest corner. */
export const spotPercents = ([x, y, r]) => [Math.round(100 * x), Math.round(100 * y), Math.round(140 * r)];

const WALLPAPER_SETS = [
  ['beautiful-blue', 'Синие', [1, 2, 3, 4, 5, 6]],
  ['deep-dusk', 'Сумерки', [1, 6, 7, 13, 16, 17, 18, 22, 24, 29]],
  ['green-glory', 'Зелёные', [1, 2, 5, 8, 10, 11, 16, 17]],
  ['pretty-in-pink', 'Розовые', [1, 2, 3, 4, 5, 6]],
  ['vibrant-vista', 'Яркие', [1, 4, 6, 13, 16, 19, 21, 22, 23, 28]],
];

export const WALLPAPERS = WALLPAPER_SETS.flatMap(([set, name, numbers]) => numbers.map((n) => (
  { id: `${set}-${String(n).padStart(3, '0')}`, name: `${name} ${n}` })));

export const CURSOR_STYLES = {
  arrow: { name: 'Светлая стрелка', fill: '#ffffff', line: '#14181f' },
  'arrow-dark': { name: 'Тёмная стрелка', fill: '#14181f', line: '#ffffff' },
  'arrow-color': { name: 'Цветная стрелка', fill: '#78defa', line: '#06303c' },
  dot: { name: 'Точка', fill: '#ffffff', line: '#14181f', dot: true },
};

/** Stands on the tile of an own colour until one is chosen. */
export const RAINBOW = 'conic-gradient(#ff5c5c, #ffd45c, #5cff8a, #3cc6e2, #5c6bff, #e25cff, #ff5c5c)';
