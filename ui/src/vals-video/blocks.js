// The controls of a selected block.
import { timeText } from '../ds-video.js';
import { decimal } from '../format.js';
import { CORNERS, LIMITS, withPart, withZoomPoint } from '../video-timeline.js';
import { PERCENT, blockControls, hint, shapeTiles } from './controls.js';
import { KINDS, playheadMark, times } from './effects.js';

const SECONDS = { per: 0.001, step: 0.1, text: (ms) => `${decimal(ms / 1000)}\u00a0с` };
const CORNER_NAMES = { tl: 'Слева вверху', tr: 'Справа вверху', bl: 'Слева внизу', br: 'Справа внизу' };
const AREA_HINT = hint('Область держится за картинку: при приближении она едет вместе с ней.');

function aimGroup(editor, zoom) {
  const { id, from, to, pts } = zoom.values;
  const { playback } = editor;
  const points = pts.map((point) => ({
    label: `Точка в ${timeText(from + point[0])}`,
    onClick: () => playback.seek(from + point[0]),
    // The last point to go leaves its view to the block.
    onRemove: () => zoom.set({ pts: pts.filter((other) => other !== point), ...(pts.length === 1 && { x: point[1], y: point[2] }) }),
  }));
  const adding = () => {
    const t = playback.time;
    const reason = (t < from || t > to) ? 'вне блока' : pts.length >= LIMITS.points && 'больше нельзя';
    const onClick = () => editor.edit((p) => withZoomPoint(p, id, playback.time));
    return [{ icon: 'i-focus', label: `Добавить точку в ${timeText(t)}`, disabled: !!reason, reason, onClick }];
  };
  const mark = () => `${playheadMark(editor)} ${playback.time < from} ${playback.time > to}`;
  return {
    title: 'Куда смотреть',
    rows: [{ kind: 'rows', points, adding, mark }, hint('Тяните картинку на сцене. От точки к точке кадр переезжает плавно.')],
  };
}

const GROUPS = {
  zoom(zoom, editor) {
    const noTrail = !editor.trail && 'У этой записи нет следа мыши';
    const follows = zoom.values.follow && !noTrail;
    return [{ rows: [
      zoom.slider('level', 'Сила', { step: 0.1, text: times, also: (p, level) => withPart(p, 'zoom', { level }) }),
      zoom.slider('ease', 'Плавность', SECONDS),
      zoom.toggle('follow', 'Вести за курсором', { on: follows, disabled: !!noTrail, hint: noTrail, note: noTrail || 'Кадр едет следом, когда курсор подходит к краю' }),
    ] }, !follows && aimGroup(editor, zoom)];
  },

  camera(camera) {
    const { layout } = camera.values;
    // Each layout has a size of its own range.
    const layouts = Object.entries({ hide: 'Скрыть', corner: 'В углу', center: 'Крупно', full: 'Весь кадр' }).map(([value, label]) => (
      { label, on: value === layout, onClick: () => value !== layout && camera.set({ layout: value, size: undefined }) }));
    const corners = Object.entries(CORNER_NAMES).map(([corner, label]) => ({ label, corner: CORNERS[corner], ...camera.is('corner', corner) }));
    return [
      { rows: [{ kind: 'pills', options: layouts }] },
      layout === 'corner' && { title: 'Угол', rows: [{ kind: 'tiles', big: true, tiles: corners }] },
      ['corner', 'center'].includes(layout) && { title: 'Форма', rows: [shapeTiles(camera), camera.slider('size', 'Размер', PERCENT)] },
    ];
  },

  blur: (blur) => [{ rows: [blur.pills('kind', { blur: 'Размытие', pixel: 'Пиксели' }), blur.slider('amount', 'Сила'), AREA_HINT] }],

  spot: (spot) => [{ rows: [spot.slider('dim', 'Темнота вокруг', PERCENT), spot.slider('round', 'Скругление', PERCENT), AREA_HINT] }],

  music(music, editor) {
    const { id, name, file, dur } = music.values;
    const note = editor.music.has(file) ? dur > 0 && timeText(dur) : 'Файл не найден';
    const latestStart = dur > 0 ? Math.max(0, Math.floor(dur / 1000) - 1) : 600;
    return [{ rows: [
      { kind: 'file', name, note, onReplace: () => editor.replaceMusic(id) },
      music.slider('volume', 'Громкость', PERCENT),
      music.slider('offset', 'Начать с', { per: 0.001, max: latestStart, text: timeText }),
      music.slider('fade_in', 'Нарастание', SECONDS),
      music.slider('fade_out', 'Затухание', SECONDS),
      music.toggle('duck', 'Тише под речью', { note: 'Слышно в готовом ролике' }),
    ] }];
  },
};

export function blockTab(editor, { kind, block }) {
  const [first, ...rest] = GROUPS[kind](blockControls(editor, kind, block), editor);
  const crumb = {
    kind: 'crumb', name: KINDS[kind].label, time: `${timeText(block.from)} – ${timeText(block.to)}`,
    onBack: () => editor.set({ sel: null }), onRemove: () => editor.remove(),
  };
  return [{ rows: [crumb, ...first.rows] }, ...rest];
}
