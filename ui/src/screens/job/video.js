// The picture of a record, above its text or, for a compressed video, in its place.
import { btn, iconBox, iconButton, nbsp } from '../../ds.js';
import { playerSlot } from '../../player/views.js';
import { html } from '../../util.js';
import { pipGlyph } from '../parts.js';

const preparing = (app, v) => html`<div class="nopic">${iconBox('i-film', { size: 22 })}${v.previewBusy
  ? html`<b class="nums">${v.previewLabel}</b><p class="small">${nbsp(v.videoPictureHint)}</p>`
  : btn('Подготовить к просмотру', app.preparePreview, { kind: 'xs primary' })}</div>`;

/** Stands over a picture that the web view can't show yet. */
export function noPicture(app, v) {
  const { src, pictureMissing } = app.player.state;
  return (pictureMissing || (!src && v.previewBusy)) && preparing(app, v);
}

export function recordVideo(app, v, shape) {
  const { src, floating, showsSource } = app.player.state;
  const isHere = !!src && !floating;
  const missing = noPicture(app, v);
  return html`<div class=${`vid ${shape}`} key="video">
    ${isHere ? playerSlot(app.player, { onClick: app.toggleJobPlay }) : html`<div class="nopic">${iconBox('i-film', { size: 22 })}</div>`}
    ${missing}
    ${isHere && !missing && html`<div class="over" data-row="film">
      ${v.canPip && iconButton('Картинка в картинке', pipGlyph(), app.enterPiP)}
      ${iconButton('На весь экран', 'i-region', app.videoFullscreen)}</div>`}
    ${isHere && showsSource && !missing && html`<span class="source">Показан исходник</span>`}
  </div>`;
}
