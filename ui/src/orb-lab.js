// The orb's stand: a knob for every number of its look, a live microphone, and the values to carry into the code.
import { INKS, drawChart, mean, openMicrophone } from './orb-lab-sound.js';

const { TUNE, createOrb } = await import(`./orb.js?${Date.now()}`);  // never a stale copy

const SOUND = { gate: -65, denoise: 0.6, tauUp: 30, tilt: 25, range: 34, gain: 1.85 };
const SOUND_NAMES = { gate: 'GATE_DB', denoise: 'DENOISE', tauUp: 'NOISE_TAU_UP_SEC', tilt: 'TILT_DB', range: 'RANGE_DB', gain: 'SHAPE_GAIN' };
const DEFAULTS = { ...SOUND, ...TUNE, size: 160 };

// key, label, least, most, step, hint
const KNOBS = {
  Звук: [
    ['gate', 'Порог тишины', -90, -25, 1, 'дБ, ниже которых всё — тишина'],
    ['denoise', 'Шумоподавление', 0, 1, 0.05, 'насколько порог идёт за шумом комнаты'],
    ['tauUp', 'Подстройка фона', 2, 60, 1, 'за сколько секунд фон растёт; речь его не двигает'],
    ['tilt', 'Наклон спектра', 0, 30, 1, 'прибавка верхним полосам: речь в них тише'],
    ['range', 'Диапазон', 10, 60, 1, 'дБ от порога до полной шкалы'],
    ['gain', 'Чувствительность', 0.2, 3, 0.05, 'множитель после порога'],
  ],
  'Реакция на голос': [
    ['react', 'Сила реакции', 0, 2, 0.05, 'общее влияние голоса'],
    ['sizeTalk', 'Размер в речи', 0.3, 1, 0.01, 'доля круга при полном голосе'],
    ['rush', 'Разгон', 1, 15, 0.5, 'во сколько раз быстрее при полном голосе'],
    ['grow', 'Выпуклость', 0, 0.5, 0.005, 'как далеко полоса выпирает свой сектор'],
    ['soft', 'Сглаживание', 0, 0.5, 0.01, 'ширина сглаживания между полосами'],
    ['round', 'Округлость', 0, 1, 0.05, 'тяга формы к кругу'],
    ['glowRush', 'Свечение в речи', 0, 2, 0.05, 'прибавка оболочке'],
    ['fillRush', 'Плотность в речи', 0, 1, 0.01, 'прибавка телу'],
    ['waveRush', 'Высота линий в речи', 0, 2, 0.05, 'прибавка линиям'],
    ['waveRushSpeed', 'Разгон линий', 1, 30, 0.5, 'во сколько раз быстрее при полном голосе'],
    ['waveGlowRush', 'Яркость линий в речи', 0, 2, 0.05, 'прибавка от голоса'],
    ['curve', 'Подъём тихого', 0.2, 2, 0.05, 'меньше — заметнее тихая речь'],
    ['mid', 'Колено сжатия', 0, 1, 0.01, 'выше него громкое сжимается'],
    ['ratio', 'Сжатие', 0, 1, 0.01, 'наклон выше колена'],
    ['attack', 'Атака', 0.01, 0.5, 0.01, 'доля подъёма за кадр'],
    ['release', 'Спад', 0.005, 0.3, 0.005, 'доля спада за кадр'],
  ],
  'Вид в покое': [
    ['size', 'Размер круга', 48, 300, 1, 'в приложении — 160 px'],
    ['sizeIdle', 'Размер в покое', 0.3, 1, 0.01, 'доля круга'],
    ['speed', 'Скорость', 0, 2, 0.05, 'темп оболочки'],
    ['glow', 'Свечение', 0, 3, 0.05, 'яркость оболочки'],
    ['fillIdle', 'Плотность', 0, 1, 0.01, 'непрозрачность тела'],
    ['wave', 'Высота линий', 0, 2, 0.05, 'в тишине'],
    ['waveSpeed', 'Скорость линий', 0, 4, 0.05, 'в тишине'],
    ['waveGlow', 'Яркость линий', 0, 2, 0.05, 'в тишине'],
  ],
  'Вспышка «готово»': [
    ['flashRise', 'Подъём', 0.01, 1, 0.01, 'секунд до полной яркости'],
    ['flashFall', 'Затухание', 0.5, 12, 0.5, 'больше — быстрее гаснет'],
    ['flashMix', 'Перекраска', 0, 1, 0.01, 'насколько меняется цвет'],
    ['flashGlow', 'Яркость', 0, 1, 0.01, 'прибавка непрозрачности'],
  ],
  Цвета: [
    ['cLow', 'Край, холодный'], ['cMid', 'Край, основной'], ['cDeep', 'Тело'], ['cDone', '«Готово»'],
    ['w0', 'Линия 1'], ['w1', 'Линия 2'], ['w2', 'Линия 3'], ['w3', 'Линия 4'],
  ],
};

const BACKINGS = {
  'на тёмном': 'transparent',
  'на белом': 'white',
  'на пёстром': 'repeating-linear-gradient(45deg, #f3ecdc 0 18px, #cfe3f5 18px 36px)',
};
const LEGEND = { raw: 'сырой звук', gate: 'порог', noise: 'фон', out: 'что уходит в шар' };

function element(tag, properties, ...children) {
  const made = Object.assign(document.createElement(tag), properties);
  made.append(...children.flat());
  return made;
}
const row = (...children) => element('div', { className: 'row' }, ...children);
const button = (text, onclick, more) => element('button', { onclick, ...more }, text);
const card = (title, ...children) => element('section', {}, element('h2', {}, title), ...children);

const values = { ...DEFAULTS };
const knobViews = [];
const host = element('div', { id: 'orb' });
const backing = element('div', { id: 'backing' }, host);
const meter = element('meter', { value: 0 });
const chart = element('canvas', { id: 'chart' });
const readout = element('p', { id: 'readout' }, '\u00a0');
const status = element('p', { id: 'status' }, 'Микрофон выключен — шар живёт на собственной анимации.');
const result = element('pre');
const orb = createOrb(host);
if (!orb) status.textContent = 'WebGL не поднялся — шар не показать.';

// ---- knobs

function change(news) {
  Object.assign(values, news);
  orb?.setTune(values);
  host.style.width = host.style.height = `${values.size}px`;
  knobViews.forEach((show) => show());
  result.textContent = resultText();
}

function resultText() {
  const written = (key) => (typeof values[key] === 'string' ? `'${values[key]}'` : values[key].toFixed(['grow', 'release'].includes(key) ? 3 : 2));
  return [
    'TUNE = {', ...Object.keys(TUNE).map((key) => `  ${key}: ${written(key)},`), '};',
    ...Object.entries(SOUND_NAMES).map(([key, name]) => `${name} = ${values[key]}`), `круг: ${values.size} px`,
  ].join('\n');
}

function knob([key, label, min, max, step, hint]) {
  const input = element('input', hint ? { id: key, type: 'range', min, max, step } : { id: key, type: 'color' });
  input.oninput = () => change({ [key]: hint ? input.valueAsNumber : input.value });
  const shown = element('output');
  knobViews.push(() => { input.value = shown.value = values[key]; });
  const name = element('label', { htmlFor: key }, label);
  const reset = button('↺', () => change({ [key]: DEFAULTS[key] }), { title: `Вернуть ${DEFAULTS[key]}` });
  return element('div', { className: 'knob' }, hint ? [row(name, shown, reset), input, element('small', {}, hint)] : row(name, input, reset));
}

// ---- stage

let loudest = -Infinity;  // since the silence began to be measured

function show(heard) {
  const peak = Math.max(...heard.raw);
  loudest = Math.max(loudest, peak);
  orb?.setAmp(heard.level);
  orb?.setShape(heard.out);
  meter.value = heard.level;
  drawChart(chart, heard);
  readout.textContent = [`пик ${Math.round(peak)}`, `фон ${Math.round(mean(heard.noise))}`, `порог ${values.gate} дБ`,
    `уровень ${Math.round(heard.level * 100)}%`].join(' · ');
}

const listenButton = button('Включить микрофон', async () => {
  try {
    const analyse = await openMicrophone();
    requestAnimationFrame(function frame(now) {
      show(analyse(now, values));
      requestAnimationFrame(frame);
    });
    [listenButton.disabled, silenceButton.disabled] = [true, false];
    status.textContent = 'Микрофон включён.';
  } catch (error) {
    status.textContent = `Микрофон не дали: ${String(error).slice(0, 120)}`;
  }
});

const silenceButton = button('Замерить тишину', () => {
  loudest = -Infinity;
  Object.assign(silenceButton, { textContent: 'Слушаю тишину…', disabled: true });
  status.textContent = 'Молчи полторы секунды…';
  setTimeout(() => {
    if (Number.isFinite(loudest)) change({ gate: Math.round(loudest + 4) });
    Object.assign(silenceButton, { textContent: 'Замерить тишину', disabled: false });
    status.textContent = `Тишина: ${Math.round(loudest)} дБ, порог ${values.gate} дБ.`;
  }, 1800);
}, { disabled: true });

function flash() {
  orb?.setState('listening');
  requestAnimationFrame(() => orb?.setState('done'));
}

const backingButtons = Object.entries(BACKINGS).map(([name, background], index) => button(name, ({ target }) => {
  backing.style.background = background;
  backingButtons.forEach((one) => { one.ariaPressed = one === target; });
}, { ariaPressed: index === 0 }));

const legend = Object.entries(LEGEND).map(([ink, name]) => element('span', { style: `color: ${INKS[ink]}; filter: brightness(1.3)` }, `■ ${name}`));

document.getElementById('lab').append(
  element('section', { id: 'stage' },
    element('div', {}, backing, row(backingButtons)),
    element('div', {}, meter, chart, row(legend), readout,
      row(listenButton, silenceButton, button('Проиграть вспышку «готово»', flash), button('Вернуть значения приложения', () => change(DEFAULTS))),
      status)),
  ...Object.entries(KNOBS).map(([title, knobs]) => card(title, knobs.map(knob))),
  card('Готовые значения', result, button('Скопировать', () => navigator.clipboard.writeText(resultText()))));
change({});
