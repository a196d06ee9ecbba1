// The video editor's sections of the design stand.
import {
  BG_PRESETS, LANE_ICON_W, cursorGlyph, exportFooter, filterError, filterRow, fxAddRow, fxListRow, iconBtn, laneBlock, laneRow, offsetPad,
  ratioTile, slider, swatch, timelineLane, timelinePlayhead, timelineRuler, timelineScale, timelineStrip, timelineTip, toolBtn, trimHandle,
  zoomBlock, zoomButtons,
} from './ds-video.js';
import { btn, groupHead, mainBtn, rangeRow, segmentBar, toggle } from './ds.js';
import { Component, html } from './util.js';
import { CURSOR_STYLES, frameText } from './video-timeline.js';

const nothing = () => {};
const at = (minutes, seconds) => (60 * minutes + seconds) * 1000;
const LENGTH = at(4, 30);
const WIDTH = 900;

/** Thumbnails are painted from the presets: the stand has no colour of its own. */
const thumbnails = (count) => Array.from({ length: count }, (_, i) => {
  const { stops, base, blobs } = BG_PRESETS[i % BG_PRESETS.length];
  const [ground, spot] = stops || [base, blobs[0][3]];
  return `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="160" height="90"><rect width="160" height="90"
    fill="${ground}"/><rect x="24" y="18" width="112" height="54" rx="6" fill="${spot}"/></svg>`)}`;
});

const panel = (...rows) => html`<div class="ve-group" style=${{ width: 300, alignSelf: 'flex-start' }}>${rows}</div>`;
const beside = (...children) => html`<div class="stage" style=${{ gap: 32, alignItems: 'flex-start' }}>${children}</div>`;
const track = (width, ...rows) => html`<div class="tl-track" style=${{ width, '--tl-vis': `${width + LANE_ICON_W}px` }}>${rows}</div>`;
const switchRow = (o) => html`<div class="ve-switch"><span class="grow">${o.label}</span>${toggle(o)}</div>`;

const tools = (iconOnly) => html`<div class="row">${[
  toolBtn({ text: 'Разрезать', icon: 'i-scissors', kbd: 'S', iconOnly }),
  toolBtn({ text: 'Удалить', icon: 'i-trash', kbd: 'Del', iconOnly, disabled: iconOnly }),
  iconBtn({ text: 'Отменить', icon: 'i-undo' }), iconBtn({ text: 'Вернуть', icon: 'i-redo', disabled: true }),
  zoomButtons({ zoom: 1, onIn: nothing }),
]}</div>`;

function timelines() {
  const { x } = timelineScale(LENGTH, WIDTH);
  const whole = { ms: LENGTH, width: WIDTH };
  const trim = { start: at(0, 6), end: at(4, 18) };
  const zoom = (from, to, look) => zoomBlock({ x: x(from), w: x(to) - x(from), onClick: nothing, ...look });
  const edited = timelineStrip({
    ...whole, trim, tiles: thumbnails(27), splits: [at(2, 30), at(3, 6)], selected: { from: at(2, 30), to: at(3, 6), label: '0:36,0' },
    cuts: [{ from: at(1, 32), to: at(2, 5), short: '0:33,0', onRestore: nothing }], speeds: [{ from: at(3, 6), to: at(3, 40), speed: 4, mute: true }],
  });
  return [
    tools(false),
    track(WIDTH,
      timelineRuler({ ...whole, hideAt: x(trim.start) }), timelineTip({ x: x(trim.start), text: frameText(trim.start), width: WIDTH, stem: 'var(--accent)' }),
      html`<div class="tl-film">${edited}${['start', 'end'].map((side) => trimHandle({ side, x: x(trim[side]), time: trim[side], dragging: side === 'start' }))}</div>`,
      html`<div style=${timelineLane(20)}>${[
        zoom(at(0, 20), at(0, 38), { text: '×1,8', on: true }), zoom(at(0, 55), at(1, 25), { text: '×1,8 авто', auto: true }),
        zoom(at(3, 15), at(3, 45), { text: '×1,8 авто', auto: true, off: true }),
      ]}</div>`,
      timelinePlayhead({ x: x(at(0, 42)) })),
    track(WIDTH, timelineStrip(whole)),
    track(WIDTH, timelineStrip({ ...whole, tiles: thumbnails(22), stillMs: at(3, 34) })),
    tools(true),
    track(560, timelineStrip({ ms: LENGTH, width: 560, h: 40, tiles: thumbnails(27) })),
  ];
}

function lanes() {
  const { x } = timelineScale(at(1, 0), 640);
  const block = (from, to, look) => laneBlock({ x: x(at(0, from)), w: x(at(0, to)) - x(at(0, from)), ...look });
  const zoom = { look: 'zoom', icon: 'i-focus', text: '×1,8', title: 'Приближение' };
  const lane = { icon: 'i-wand', label: 'Эффекты' };
  return [
    track(640, laneRow({ ...lane, rows: 2, blocks: [
      block(3, 15, { ...zoom, on: true }), block(9, 12, { look: 'blur', icon: 'i-blur', row: 1, title: 'Размытие' }),
      block(31, 34, { look: 'spot', icon: 'i-spot', title: 'Прожектор' }), block(40, 52, zoom),
    ] })),
    track(640, laneRow({ ...lane, empty: true, hint: 'Нажмите или протяните, чтобы добавить эффект' })),
    beside(
      panel(html`<div>${[
        { icon: 'i-focus', label: 'Приближение', disabled: true, reason: 'уже есть' }, { icon: 'i-webcam', label: 'Камера' },
        { icon: 'i-blur', label: 'Размытие', disabled: true, reason: 'мало места' }, { icon: 'i-spot', label: 'Прожектор' },
      ].map(fxAddRow)}</div>`),
      panel(html`<div>${[
        { icon: 'i-focus', name: 'Приближение ×1,8', time: '0:03 · 12 с', on: true }, { icon: 'i-blur', name: 'Размытие', time: '0:09 · 3 с' },
        { icon: 'i-spot', name: 'Прожектор', time: '0:31 · 3 с' },
      ].map(fxListRow)}</div>`),
      panel(html`<div role="listbox" aria-label="Цепочка">${[
        { title: 'Шумоподавление', on: true }, { title: 'Порог тишины', on: false }, { title: 'Тёплая комната', on: true, sel: true, bad: true },
      ].map((row) => filterRow({ ...row, eyeTitle: row.on ? 'Выключить' : 'Включить', eyeLabel: 'Включить', removeLabel: 'Удалить', onSelect: nothing }))}</div>`,
      filterError({ text: 'Плагин «Тёплая комната» не найден в папке плагинов.', actions: [{ label: 'Убрать фильтр', onClick: nothing }] })),
    ),
  ];
}

const FOOTERS = [
  ['готов к выгрузке', {}],
  ['ждёт записи', { state: 'queued', wait: 'rec' }],
  ['ждёт распознавания', { state: 'queued', wait: 'asr' }],
  ['идёт', { state: 'running', pct: 42, left: 'около минуты' }],
  ['готово', { state: 'done' }],
  ['кодировщик занят', { state: 'error', reason: 'busy' }],
  ['сырой текст конвертера', { state: 'error', reason: 'Error while filtering: Invalid argument' }],
  ['нет места', { state: 'nospace', need: '2,1 ГБ', drive: '«Данные»', free: '640 МБ' }],
  ['всё вырезано', { state: 'empty' }],
  ['нельзя', { state: 'off', why: 'Ролика нет на диске' }],
];

const footers = () => beside(FOOTERS.map(([name, state]) => panel(html`<span class="tiny muted">${name}</span>`, exportFooter({
  format: { label: 'MP4' }, onCancel: nothing, onRetry: nothing, onShow: nothing, onChangeFolder: nothing, onRestoreAll: nothing, ...state,
}))));

export class VideoStand extends Component {
  state = {
    ratio: 'Как у записи', background: 'depth', colour: null, pad: 64, round: 12, shadow: 45, offset: [0, 18], chrome: 'Нет', cursor: true, rings: true,
    style: 'arrow', level: 1.8, format: 'MP4', threshold: 80,
  };

  choice(name, value) { return { on: this.state[name] === value, onClick: () => this.setState({ [name]: value }) }; }
  pills(name, labels) { return segmentBar(labels.map((label) => ({ label, ...this.choice(name, label) }))); }
  number(name) { return { value: this.state[name], onInput: (e) => this.setState({ [name]: Number(e.target.value) }) }; }
  flag(name, label) { return switchRow({ label, on: this.state[name], onClick: () => this.setState({ [name]: !this.state[name] }) }); }

  frame() {
    const { background, colour, offset: [x, y] } = this.state;
    const off = { disabled: background === 'none', hint: 'Сначала выберите фон' };
    const tiles = [
      { none: true, label: 'Без фона', ...this.choice('background', 'none') },
      ...BG_PRESETS.map(({ id }) => ({ preset: id, ...this.choice('background', id) })),
      { label: 'Свой цвет', color: colour || BG_PRESETS[0].stops[0], rainbow: !colour, on: background === 'own', onColor: (own) => this.setState({ colour: own, background: 'own' }) },
      { label: 'Картинка', icon: 'i-plus', ...this.choice('background', 'picture') },
    ];
    return panel(
      groupHead('Кадр'), btn('Обрезать', nothing, { kind: 'xs', icon: 'i-crop' }),
      html`<div class="ve-ratios">${[['Как у записи', 1920, 1080], ['16:9', 16, 9], ['1:1', 1, 1], ['9:16', 9, 16], ['4:3', 4, 3]]
        .map(([label, w, h]) => ratioTile({ label, w, h, ...this.choice('ratio', label) }))}</div>`,
      groupHead('Фон'), html`<div class="ve-tiles">${tiles.map((tile) => swatch({ ...tile, fluid: true }))}</div>`,
      slider({ label: 'Отступ', max: 200, step: 4, unit: 'px', ...this.number('pad'), ...off }),
      slider({ label: 'Скругление', max: 40, unit: 'px', ...this.number('round'), ...off }),
      slider({ label: 'Тень', max: 100, unit: '%', ...this.number('shadow'), ...off }),
      offsetPad({ x, y, min: -60, max: 60, snap: 3, unit: 'px', onChange: (...offset) => this.setState({ offset }) }),
      groupHead('Рамка окна'), this.pills('chrome', ['Нет', 'macOS', 'Windows']),
    );
  }

  cursor() {
    const noTrail = { on: false, disabled: true, hint: 'У этой записи нет следа мыши' };
    return panel(
      groupHead('Курсор'), this.flag('cursor', 'Показывать курсор'), this.flag('rings', 'Круги от кликов'),
      html`<div class="ve-tiles big" style=${{ '--columns': 4 }}>${Object.entries(CURSOR_STYLES)
        .map(([style, look]) => swatch({ label: look.name, svg: cursorGlyph(look), fluid: true, ...this.choice('style', style) }))}</div>`,
      slider({ label: 'Приближение', min: 1, max: 4, step: 0.1, text: `×${this.state.level}`.replace('.', ','), ...this.number('level') }),
      groupHead('Запись без следа мыши'), switchRow({ label: 'Показывать курсор', ...noTrail }), switchRow({ label: 'Круги от кликов', ...noTrail }),
      groupHead('Выгрузка'), this.pills('format', ['MP4', 'GIF', 'WebP']),
      mainBtn('Выгрузить', nothing, { kind: 'primary', disabled: true, title: 'Нечего выгружать' }),
      rangeRow({ label: 'Качество', min: 50, max: 100, ...this.number('threshold'), onCommit: nothing }),
    );
  }

  render({ section }) {
    return [
      section('Редактор видео: панель', beside(this.frame(), this.cursor())),
      section('Редактор видео: шкала', timelines()),
      section('Редактор видео: дорожка «Эффекты»', lanes()),
      section('Редактор видео: выгрузка', footers()),
    ];
  }
}
