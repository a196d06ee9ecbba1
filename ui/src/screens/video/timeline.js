// The tool row and the timeline under the stage.
import {
  fxAddRow, iconBtn, laneBlock, laneRow, own, timelinePlayhead, timelineRuler, timelineStrip, timelineTip, toolBtn, trimHandle,
  zoomButtons,
} from '../../ds-video.js';
import { btn, opt } from '../../ds.js';
import { following } from '../../player/views.js';
import { html } from '../../util.js';
import { ADD_LIST } from '../../video/timeline.js';
import { isOpen, pauseGlyph, playGlyph } from '../parts.js';

const SPEED_LIST = 'video:speed';

const closing = (app, onClick) => () => {
  app.closeAnchored();
  onClick();
};

const cropRow = ({ size, onWhole, onCancel, onDone }) => html`<div class="ve-tools" data-row="editor"><span class="ve-time"><b>Обрезка</b> · ${size}</span>
  <span class="grow"></span>${btn('Весь кадр', onWhole, { kind: 'xs quiet' })}${btn('Отмена', onCancel, { kind: 'xs' })}${
  btn('Готово', onDone, { kind: 'xs primary' })}</div>`;

const speedList = (app) => (v) => html`<div class="ve-speeds">${
  v.video?.tools.speeds.map((speed) => opt({ ...speed, tick: false, onClick: closing(app, speed.onClick) }))}</div>`;

export function toolRow(app, tools) {
  if (tools.crop) return cropRow(tools.crop);
  const editor = app.videoEd;
  const { play } = tools;
  const speedButton = toolBtn({
    ...tools.speed, 'aria-haspopup': 'true', 'aria-expanded': isOpen(app, SPEED_LIST),
    onClick: (e) => app.openAnchored(SPEED_LIST, e, speedList(app), { minWidth: 196, upwards: true }),
  });
  return html`<div class="ve-tools" data-row="editor">
    ${following(editor, play.isPlaying, (playing) => html`<button type="button" class="play" aria-label=${playing ? 'Пауза' : 'Воспроизвести'}
      disabled=${play.disabled} onClick=${play.onClick}>${playing ? pauseGlyph() : playGlyph()}</button>`)}
    ${following(editor, tools.now, (now) => html`<span class="ve-time"><b>${now}</b> / ${tools.total}</span>`)}
    ${following(editor, tools.canSplit, (can) => toolBtn({ ...tools.split, disabled: !can }))}
    ${toolBtn(tools.remove)}${speedButton}${toolBtn(tools.mute)}
    <span class="grow"></span>${iconBtn(tools.undo)}${iconBtn(tools.redo)}<hr />${zoomButtons(tools.zoom)}</div>`;
}

/** A list is as wide as its anchor, and the ghost may be very wide. */
function startOf(ghost) {
  const { x, y, height } = ghost.getBoundingClientRect();
  return new DOMRect(x, y, 1, height);
}

function lane(app, { name, choices, add, blocks, ...look }) {
  const ask = (from, to, ghost) => app.openAnchored(ADD_LIST, null, () => choices(from, to)
    .map((row) => fxAddRow({ ...row, menu: true, onClick: closing(app, row.onClick) })), {
    anchor: startOf(ghost), minWidth: 232, upwards: true, role: 'menu', label: 'Добавить эффект',
  });
  return laneRow({ ...look, blocks: blocks.map(laneBlock), onPointerDown: app.videoEd.timeline.onLaneDown(name, add || ask) });
}

export function timelineView(app, { width, resting, ruler, strip, handles, lanes }) {
  const editor = app.videoEd;
  const { timeline } = editor;
  // The click that ends a press on a lane must not close the list which that press has opened.
  return html`<div class="tl" ref=${timeline.attach} onScroll=${timeline.onScroll} onWheel=${timeline.onWheel}><div class="tl-track" style=${{ width }}
    inert=${resting || undefined} onPointerDownCapture=${() => editor.closeList()} onClick=${own()} onPointerMove=${timeline.onHover} onPointerLeave=${timeline.onHover}>
    ${following(editor, () => timeline.tip, (tip) => html`<div onPointerDown=${timeline.onRulerDown}>${
    timelineRuler({ ...ruler, hideAt: tip?.x })}${tip && timelineTip({ ...tip, width })}</div>`)}
    <div class="tl-film" onPointerDown=${timeline.onStripDown}>${timelineStrip(strip)}${handles.map(trimHandle)}</div>
    ${lanes.map((one) => lane(app, one))}
    <div class="tl-now">${timelinePlayhead({ onPointerDown: timeline.onPlayheadDown })}</div></div></div>`;
}
