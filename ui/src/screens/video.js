// The video editor: stage, tool row and timeline in the record's column, and its panel beside them.
import { iconBox, nbsp } from '../ds.js';
import { playerSlot } from '../player/views.js';
import { html } from '../util.js';
import { SLOTS } from '../video-plan.js';
import { noPicture } from './job/video.js';
import { timelineView, toolRow } from './video/timeline.js';

export { videoPanel } from './video/panel.js';

const HANDLES = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w'];

// The editor's stage writes every place, size and `hidden` of these elements.
const room = (app, v, { stage }) => html`<div class="ve-room" ref=${stage.attach}><div class="ve-fit">
  <div class="ve-stage" role="application" aria-label="Картинка: стрелки двигают её под приближением" onPointerDown=${stage.onPointerDown}><div class="ve-scene">
    <canvas class="ve-backdrop"></canvas>
    <div class="ve-content"><div class="ve-source">${playerSlot(app.player)}<div class="ve-blur"><canvas></canvas></div><div class="ve-spot"></div></div></div>
    ${Array.from({ length: SLOTS }, () => html`<canvas class="ve-sprite ve-ring"></canvas>`)}<canvas class="ve-sprite ve-pointer"></canvas>
    <div class="ve-camera"><video playsinline></video><canvas></canvas></div>
  </div></div>
  <div class="ve-handles" role="application" aria-label="Область: стрелки двигают, с Shift меняют размер" tabIndex="0"
    onPointerDown=${stage.onHandleDown}>${HANDLES.map((name) => html`<i data-handle=${name} style=${{ cursor: `${name}-resize` }}></i>`)}</div>
</div>${noPicture(app, v)}</div>`;

const trouble = ({ title, text, path }) => html`<div class="say" role="alert">${iconBox('i-film', { tone: 'bad', size: 26 })}<h2
  class="say-h">${title}</h2><p class="lead">${nbsp(text)}</p>${path && html`<p class="tiny dim ve-path">${path}</p>`}</div>`;

export function renderVideo(app, v) {
  const { video } = v;
  if (video.trouble) return trouble(video.trouble);
  return html`<div class="ve" key="editor">${video.notice && html`<p class="ve-line" role="status">${nbsp(video.notice)}</p>`}${
    room(app, v, app.videoEd)}${toolRow(app, video.tools)}${timelineView(app, video.timeline)}</div>`;
}
