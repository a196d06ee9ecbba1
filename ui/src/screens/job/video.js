// The picture of a record, above its text or, for a compressed video, in its place.
import { nbsp } from '../../ds.js';
import { Icon, html } from '../../util.js';
import { iconButton, pipGlyph } from '../parts.js';

const element = (app, v) => html`<video key=${v.videoStreamed ? 'stream' : 'file'} ref=${app.videoRef} playsinline
  src=${v.videoStreamed ? undefined : app.state.videoSrc} onClick=${app.toggleJobPlay} onTimeUpdate=${app.onVideoTime}
  onPlay=${app.onVideoTime} onPause=${app.onVideoTime} onLoadedMetadata=${app.onVideoTime} onCanPlay=${app.onVideoCanPlay}
  onError=${app.onVideoError} onenterpictureinpicture=${app.onVideoPip} onleavepictureinpicture=${app.onVideoPip}></video>`;

const noPicture = (app, v) => html`<div class="nopic"><span class="plate">${Icon('i-film', 22)}</span>${v.previewBusy
  ? html`<b class="nums">${v.previewLabel}</b><p class="small">${nbsp(v.videoPictureHint)}</p>`
  : html`<button type="button" class="btn xs primary" onClick=${app.preparePreview}>Подготовить к просмотру</button>`}</div>`;

export function recordVideo(app, v, shape) {
  const { videoSrc, videoPictureMissing, videoPlaybackFallback, previewPct } = app.state;
  const missing = videoPictureMissing || (!videoSrc && typeof previewPct === 'number');
  return html`<div class=${`vid ${shape}`} key="video">
    ${videoSrc ? element(app, v) : html`<div class="nopic"><span class="plate">${Icon('i-film', 22)}</span></div>`}
    ${missing && noPicture(app, v)}
    ${videoSrc && !missing && html`<div class="over">
      ${v.canPip && iconButton('Картинка в картинке', pipGlyph, app.enterPiP)}
      ${iconButton('На весь экран', 'i-region', app.videoFullscreen)}</div>`}
    ${videoSrc && videoPlaybackFallback && !missing && html`<span class="source">Показан исходник</span>`}
  </div>`;
}
