// The kinds of blocks as the timeline and the panel name them.
import { timeText } from '../ds-video.js';
import { decimal } from '../format.js';
import { EFFECTS, roomFor } from '../video-timeline.js';

const CAMERA_LAYOUTS = { hide: 'Камера скрыта', corner: 'Камера в углу', center: 'Камера крупно', full: 'Камера во весь кадр' };

export const times = (factor) => `×${decimal(Number(factor.toFixed(2)))}`;

/** `name` is a block's whole name, `short` what stands on it in the lane. */
export const KINDS = {
  zoom: { label: 'Приближение', icon: 'i-focus', name: ({ level }) => `Приближение ${times(level)}`, short: ({ level }) => times(level) },
  camera: { label: 'Камера', icon: 'i-webcam', name: ({ layout }) => CAMERA_LAYOUTS[layout] },
  blur: { label: 'Размытие', icon: 'i-blur', name: ({ kind }) => (kind === 'pixel' ? 'Пиксели' : 'Размытие') },
  spot: { label: 'Прожектор', icon: 'i-spot', name: () => 'Прожектор' },
  music: { label: 'Музыка', icon: 'i-music', name: ({ name }) => name },
};

const REFUSALS = {
  taken: { reason: 'уже есть', title: 'Такой блок здесь уже есть' },
  short: { reason: 'мало места', title: 'До следующего блока или до конца ролика слишком мало места' },
  noCamera: { reason: 'нет камеры', title: 'Камера в этой записи не снималась' },
};

const refusalOf = ({ p, cam }, kind, t) => (kind === 'camera' && !cam ? 'noCamera' : roomFor(p, kind, t).refusal);

export function addRow(editor, kind, t, onClick) {
  const refusal = REFUSALS[refusalOf(editor, kind, t)];
  return { icon: KINDS[kind].icon, label: KINDS[kind].label, disabled: !!refusal, ...refusal, onClick };
}

export const addRows = (editor, t, add) => EFFECTS.map((kind) => addRow(editor, kind, t, () => add(kind)));

/** Changes whenever rows that add at the playhead would look different. */
export function playheadMark(editor) {
  const t = editor.playback.time;
  return editor.p ? [timeText(t), ...Object.keys(KINDS).map((kind) => refusalOf(editor, kind, t))].join() : '';
}

const lengthText = (ms) => (ms < 59500 ? `${decimal(Number((ms / 1000).toFixed(ms < 10000 ? 1 : 0)))} с` : timeText(ms));

export const listRow = (editor, kind, block) => ({
  icon: KINDS[kind].icon, name: KINDS[kind].name(block), time: `${timeText(block.from)} · ${lengthText(block.to - block.from)}`,
  onClick: () => editor.select(kind, block.id),
});
