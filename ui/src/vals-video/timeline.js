// The tool row and the timeline.
import { timeText } from '../ds-video.js';
import { mmss } from '../format.js';
import { IS_MAC, comboLabel } from '../util.js';
import {
  SPEEDS, canSplit, frameText, packRows, speedAt, wholeFrame, withoutCut,
} from '../video-timeline.js';
import { KINDS, addRows, times } from './effects.js';

const NARROW_FRAME = 768;
const MOD = IS_MAC ? 'super' : 'ctrl';
const NO_PIECE = 'Сначала выберите кусок на ленте';

function cropVals(editor) {
  const { crop } = editor.vEd;
  return crop && {
    size: `${crop.w} × ${crop.h}`,
    onWhole: () => editor.set({ crop: wholeFrame(editor.p.source) }),
    onCancel: () => editor.endCrop(false),
    onDone: () => editor.endCrop(true),
  };
}

export function toolVals(app, editor, selected) {
  const { p, playback, timeline, past, future } = editor;
  const piece = selected?.piece;
  const { speed, mute } = piece ? speedAt(piece.from, p) : { speed: 1, mute: false };
  const forPiece = { disabled: !piece, title: piece ? undefined : NO_PIECE };
  return {
    crop: cropVals(editor),
    play: { disabled: !p || !playback.segments.length, isPlaying: () => playback.playing, onClick: () => editor.togglePlay() },
    now: () => timeText(playback.time, true),
    total: timeline.ms > 0 && timeline.ms < 1000 ? timeText(timeline.ms, true) : mmss(timeline.ms / 1000),  // as the record's head has it
    canSplit: () => !!editor.p && canSplit(editor.p, playback.time),
    split: { text: 'Разрезать', icon: 'i-scissors', kbd: 'S', onClick: () => editor.split() },
    remove: { text: 'Удалить', icon: 'i-trash', kbd: 'Del', disabled: !selected, onClick: () => editor.remove() },
    speed: {
      text: speed === 1 ? 'Скорость' : times(speed), 'aria-label': `Скорость: ${times(speed)}`, icon: 'i-gauge', on: speed !== 1, more: true, ...forPiece,
    },
    speeds: SPEEDS.map((value) => ({ label: times(value), on: value === speed, onClick: () => editor.setSpeed({ speed: value }) })),
    mute: { text: 'Без звука', icon: 'i-mute', on: mute, 'aria-pressed': mute, onClick: () => editor.setSpeed({ mute: !mute }), ...forPiece },
    undo: { text: 'Отменить', title: `Отменить (${comboLabel(`${MOD}+KeyZ`)})`, icon: 'i-undo', disabled: !past.length, onClick: () => editor.undo() },
    redo: { text: 'Вернуть', title: `Вернуть (${comboLabel(`${MOD}+shift+KeyZ`)})`, icon: 'i-redo', disabled: !future.length, onClick: () => editor.redo() },
    zoom: { zoom: timeline.zoom, onOut: () => timeline.step(-1), onIn: p && timeline.zoom < timeline.mostZoom ? () => timeline.step(1) : null },
  };
}

function blockVals(editor, selected, { kind, block, row }) {
  const { timeline } = editor;
  const { x } = timeline.scale;
  const { icon, name, short = name } = KINDS[kind];
  const times = `${frameText(block.from)} – ${frameText(block.to)}`;
  const on = selected?.block === block;
  return {
    id: `${kind} ${block.id}`, x: x(block.from), w: x(block.to) - x(block.from), row, look: kind, icon, text: short(block), view: timeline.view,
    title: `${name(block)} · ${times}`, on, keys: on && { name: name(block), end: block.to, times }, onDown: timeline.onBlockDown(kind, block.id),
  };
}

function laneVals(editor, selected, name, items, look) {
  const { timeline } = editor;
  const { perMs } = timeline.scale;
  const { l, r } = timeline.view;
  const isSeen = ({ block }) => block.to * perMs >= l && block.from * perMs <= r;
  return {
    ...look, name, empty: !items.length, ghostRef: timeline.ghosts[name], onPointerMove: timeline.onLaneMove(name), onPointerLeave: timeline.hideGhosts,
    blocks: items.filter(isSeen).map((item) => blockVals(editor, selected, item)),
  };
}

function lanesVals(editor, selected) {
  const { p } = editor;
  const { rows, items } = p ? packRows(p.lanes) : { rows: 1, items: [] };
  const effects = laneVals(editor, selected, 'effects', items, {
    rows, icon: 'i-wand', label: 'Эффекты', hint: 'Нажмите или протяните, чтобы добавить эффект',
    choices: (from, to) => addRows(editor, from, (kind) => editor.addBlock(kind, from, to)),
  });
  if (!p?.lanes.music.length && !p?.shown.includes('music')) return [effects];
  return [effects, laneVals(editor, selected, 'music', p.lanes.music.map((block) => ({ kind: 'music', block })), {
    icon: 'i-music', label: 'Музыка', hint: 'Нажмите, чтобы добавить музыку', add: (from, to) => editor.addMusic(from, to),
  })];
}

const cutVals = (editor, cut) => ({
  ...cut, label: `вырезано ${timeText(cut.to - cut.from, true)}`, short: timeText(cut.to - cut.from, true), onRestore: () => editor.edit((p) => withoutCut(p, cut)),
});

export function timelineVals(app, editor, selected) {
  const { p, timeline, thumbnails, vEd } = editor;
  const { ms, width, view, scale } = timeline;
  const piece = selected?.piece;
  const h = window.innerWidth < NARROW_FRAME ? 40 : 48;
  const trim = p?.trim || { start: 0, end: ms };
  return {
    width,
    resting: !p || !!vEd.crop,
    ruler: { ms, width, view },
    strip: {
      ms, width, view, h, trim, ...thumbnails, splits: p?.splits, speeds: p?.speed, cuts: p?.cuts.map((cut) => cutVals(editor, cut)),
      selected: piece && { ...piece, label: timeText(piece.to - piece.from, true) },
    },
    handles: ['start', 'end'].map((side) => ({
      side, h, x: side === 'end' && !p ? width : scale.x(trim[side]), time: trim[side], dragging: timeline.trimming === side, onPointerDown: timeline.onTrimDown(side),
    })),
    lanes: lanesVals(editor, selected),
  };
}
