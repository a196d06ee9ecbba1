// The foot of a record: its player with the map of who talks when, or the work that is still going on.
import { btn, iconBox, iconButton, nbsp, ring } from '../../ds.js';
import { clockLabel } from '../../format.js';
import { following } from '../../player/views.js';
import { Component, Icon, html } from '../../util.js';
import { lanesOf } from '../../vals-job.js';
import { pauseGlyph, pipGlyph, playGlyph, stopGlyph } from '../parts.js';

const STEP_SEC = 5;
const LEAP_SEC = 30;
const LANE = 5;
const MAP_HEIGHT = 36;
const PITCH = [0, 0, 11, 11, 9, 7, 6];

// ---- talk map --------------------------------------------------------------------------------

const pct = (share) => `${(share * 100).toFixed(2)}%`;

/** Where each lane lies, so that all of them stand in the middle of the map. */
const laneTop = (i, count) => Math.round((MAP_HEIGHT - LANE - PITCH[count] * (count - 1)) / 2) + i * PITCH[count];

/** Drawn once for a text: playing only moves the edge of the bright copy. */
class TalkMap extends Component {
  shouldComponentUpdate({ voices, speakers }) {
    return voices !== this.props.voices || speakers !== this.props.speakers;
  }

  render({ voices, speakers }) {
    const lanes = lanesOf(voices, speakers).map((lane, i, all) => html`<div class="lane" key=${i}
      style=${{ '--c': lane.hue, top: laneTop(i, all.length) }}>${lane.spans.map(({ from, to }) => html`<i key=${from}
      style=${{ left: pct(from), width: pct(Math.max(0, to - from)) }}></i>`)}</div>`);
    return html`<div class="lanes">${lanes}</div><div class="lanes past">${lanes}</div>`;
  }
}

/** A click or a drag seeks; the keyboard moves it like any slider. */
function slider(app, { length, share, nowLabel, endLabel }) {
  const seek = (seconds) => app.player.seek(Math.min(length, seconds));
  const seekAt = (element, x) => {
    const { left, width } = element.getBoundingClientRect();
    seek(((x - left) / width) * length);
  };
  const steps = { ArrowLeft: -STEP_SEC, ArrowDown: -STEP_SEC, ArrowRight: STEP_SEC, ArrowUp: STEP_SEC, PageDown: -LEAP_SEC, PageUp: LEAP_SEC,
    Home: -length, End: length };
  return {
    role: 'slider',
    tabIndex: 0,
    'aria-label': 'Место в записи',
    'aria-valuemin': 0,
    'aria-valuemax': Math.round(length),
    'aria-valuenow': Math.round(share * length),
    'aria-valuetext': endLabel ? `${nowLabel} из ${endLabel}` : nowLabel,
    onPointerDown: (e) => {
      if (e.button !== 0) return;
      e.currentTarget.setPointerCapture(e.pointerId);
      seekAt(e.currentTarget, e.clientX);
    },
    onPointerMove: (e) => {
      if (e.currentTarget.hasPointerCapture(e.pointerId)) seekAt(e.currentTarget, e.clientX);
    },
    onKeyDown: (e) => {
      if (!length || !Object.hasOwn(steps, e.key)) return;
      e.preventDefault();
      seek(app.player.time + steps[e.key]);
    },
  };
}

function playerLine(app, v) {
  const { time, playing } = app.player;
  const { length } = v.jobPlayer;
  const share = length ? Math.min(1, time / length) : 0;
  const p = { ...v.jobPlayer, playing, share, nowLabel: clockLabel(Math.min(time, length || time) * 1000) };
  const verb = v.jobResult ? 'Смотреть' : 'Слушать';
  return html`<footer class="player">
    <button type="button" class="play" aria-label=${p.playing ? 'Пауза' : verb} title=${p.playing ? 'Пауза' : verb}
      onClick=${app.toggleJobPlay}>${p.playing ? pauseGlyph() : playGlyph()}</button>
    ${p.canStep && html`<span class="pairof">${iconButton('Предыдущая реплика', 'i-chevup', () => app.jumpLine(-1), { size: 17 })}${
    iconButton('Следующая реплика', 'i-chevd', () => app.jumpLine(1), { size: 17 })}</span>`}
    <span class="tm">${p.nowLabel}</span>
    ${p.voices
    ? html`<div class="talk" style=${{ '--at': pct(p.share) }} ...${slider(app, p)}><${TalkMap} voices=${p.voices} speakers=${p.speakers} /><i
        class="knob"></i></div>`
    : html`<div class="line" style=${{ '--at': pct(p.share) }} ...${slider(app, p)}><i></i><b></b></div>`}
    <span class="tm end">${p.endLabel}</span>
    ${p.canOpen && iconButton('Открыть видео', pipGlyph(), app.openPlayer)}
  </footer>`;
}

export const player = (app, v) => following(app.player, () => `${app.player.playing} ${app.player.time}`, () => playerLine(app, v));

// ---- work in progress ------------------------------------------------------------------------

const words = (title, note, role) => html`<div class="grow" role=${role}><div class="said cut">${title}</div><div class="small muted" title=${note}>${
  nbsp(note)}</div></div>`;

export function workBar({ recording, title, note, pct: done, showPct, cancelling, onStop }) {
  if (recording) {
    return html`<footer class="work"><span class="bigring rec"><i class="dot-rec"></i></span>${words(title, note)}
      ${btn('Остановить', onStop, { kind: 'sm danger', icon: stopGlyph() })}</footer>`;
  }
  return html`<footer class="work"><span class=${done > 0 ? 'bigring' : 'bigring empty'} role="progressbar" aria-label=${title}
      aria-valuenow=${done}>${ring(done)}${showPct && done}</span>${words(title, note)}
    ${onStop && btn(cancelling ? 'Отмена…' : 'Отменить', onStop, { kind: 'sm', disabled: cancelling })}</footer>`;
}

export const soundBar = ({ onFetch, ...work }) => (onFetch
  ? html`<footer class="work">${iconBox('i-link')}${words('Звук уже удалён', 'По ссылкам он хранится сутки. Текст остаётся.')}
    ${btn('Скачать снова', onFetch, { kind: 'sm primary' })}</footer>`
  : workBar(work));

// ---- failure ---------------------------------------------------------------------------------

const reportButton = (app, cls) => html`<button type="button" class=${cls}
  onClick=${app.toggleBugModal}>Сообщить о проблеме</button>`;

/** The record stays as it was, so the message stands beside its player until it is put away. */
export const failBar = (app, { title, text, mainLabel, onMain, onHide, hideLabel = 'Скрыть' }) => html`<footer class="work">${
  iconBox(Icon('i-alert', 20, 2.4), { tone: 'bad' })}${words(title, text, 'alert')}
  ${reportButton(app, 'btn sm quiet')}
  ${onHide && btn(hideLabel, onHide, { kind: 'sm' })}${btn(mainLabel, onMain, { kind: 'sm primary' })}</footer>`;

export const failPage = (app, { title, text, mainLabel, onMain }) => html`<div class="say">${
  iconBox(Icon('i-alert', 26, 2.4), { tone: 'bad' })}<h2 class="say-h">${title}</h2><p class="lead why">${nbsp(text)}</p>
  <div class="ways">${btn(mainLabel, onMain, { kind: 'primary' })}${
  btn('Убрать из списка', (e) => app.deleteHistoryJob(app.state.activeJobId)(e))}</div>
  ${reportButton(app, 'tlink')}</div>`;
