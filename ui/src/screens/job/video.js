// The picture of a record, above its text or, for a compressed video, in its place.
import { btn, iconButton, nbsp } from '../../ds.js';
import { playerSlot } from '../../player/views.js';
import { Icon, html } from '../../util.js';
import { pipGlyph } from '../parts.js';

const noPicture = (app, v) => html`<div class="nopic"><span class="plate">${Icon('i-film', 22)}</span>${v.previewBusy
  ? html`<b class="nums">${v.previewLabel}</b><p class="small">${nbsp(v.videoPictureHint)}</p>`
  : btn('Подготовить к просмотру', app.preparePreview, { kind: 'xs primary' })}</div>`;

export function recordVideo(app, v, shape) {
  const { src, floating, pictureMissing, showsSource } = app.player.state;
  const isHere = !!src && !floating;
  const missing = pictureMissing || (!src && v.previewBusy);
  return html`<div class=${`vid ${shape}`} key="video">
    ${isHere ? playerSlot(app.player, { onClick: app.toggleJobPlay }) : html`<div class="nopic"><span class="plate">${Icon('i-film', 22)}</span></div>`}
    ${missing && noPicture(app, v)}
    ${isHere && !missing && html`<div class="over">
      ${v.canPip && iconButton('Картинка в картинке', pipGlyph, app.enterPiP)}
      ${iconButton('На весь экран', 'i-region', app.videoFullscreen)}</div>`}
    ${isHere && showsSource && !missing && html`<span class="source">Показан исходник</span>`}
  </div>`;
}
