// A record: read, listen, correct, ask, take away.
import { btn, iconBox, nbsp } from '../ds.js';
import { following } from '../player/views.js';
import { Icon, html } from '../util.js';
import { recordHeader } from './job/header.js';
import { sidePanel } from './job/panel.js';
import { failBar, failPage, player, soundBar, workBar } from './job/player.js';
import { openLineMenu } from './job/speaker-menu.js';
import { RecordText } from './job/text.js';
import { recordVideo } from './job/video.js';
import { keptScreen } from './kept.js';
import { renderVideo, videoPanel } from './video.js';

// ---- text ------------------------------------------------------------------------------------

const LINES_TO_COME = [92, 74, 86, 61, 80, 46];

const shimmer = () => html`<div class="text waiting" aria-hidden="true">${LINES_TO_COME.map((width) => html`<span class="sk" key=${width}
  style=${{ width: `${width}%` }}></span>`)}</div>`;

const say = (icon, title, text) => html`<div class="say">${iconBox(icon, { size: 24 })}<h2 class="say-h">${title}</h2><p
  class="lead">${nbsp(text)}</p></div>`;

/** A recording that was made before there was a speech model, or that broke off. */
const waiting = ({ state, backend }, job) => html`<div class="say">${iconBox('i-clock', { size: 24 })}<h2 class="say-h">Расшифровки ещё нет</h2>
  <p class="lead">${nbsp(state.componentsStatus?.asr === false
    ? 'Она ждёт модель распознавания и начнётся сама, когда модель скачается.' : 'Звук записан. Расшифровать его можно сейчас.')}</p>
  <div class="ways">${btn('Расшифровать', () => backend.regenerate(job), { kind: 'primary' })}</div></div>`;

function menuLine({ anchorPop }) {
  const line = /^line:(\d+)$/.exec(anchorPop?.kind || '');
  return line ? Number(line[1]) : -1;
}

function text(app, v, job) {
  const { speakerDrag, flashLineIdx, followTail } = app.state;
  const { editable, live, hasText, busy } = v.jobKind;
  const writes = live || (busy && !editable);
  if (!hasText && writes) return html`<div class="scroll">${shimmer()}</div>`;
  if (!hasText) return job.textPending ? waiting(app, job) : say('i-text', 'Слов не нашлось', 'В этой записи никто не говорит или звук слишком тихий.');
  const recordText = (now) => {
    // Typing changes the row without a drawing, so the row of the last drawing may be behind.
    const { transcript } = app.state.jobs.find(({ id, transcript: lines }) => id === job.id && lines) || job;
    return html`<${RecordText} key=${job.id} app=${app} id=${job.id} lines=${transcript} speakers=${job.speakers || []}
      segments=${editable && job.viewMode === 'segments'} named=${editable} follows=${writes} writes=${writes && !live}
      now=${now} flash=${flashLineIdx} drag=${speakerDrag} menu=${menuLine(app.state)} find=${v.jobFind}
      openMenu=${(e, line, name) => openLineMenu(app, e, line, name)} />`;
  };
  return html`<div class=${`scroll ${writes ? (followTail ? 'tail' : 'mid') : ''}`} key=${app.state.openings}
      ref=${app.transcriptScrollRef} tabIndex="-1" role="region" aria-label="Текст записи">${following(app.player, () => app.activeLineIdx(job), recordText)}</div>
    ${writes && !followTail && html`<button type="button" class="btn xs totail" onClick=${app.followTailNow}>${
    Icon('i-chevd', 14, 2.4)}К последним словам</button>`}`;
}

// ---- the column ------------------------------------------------------------------------------

function middle(app, v, job) {
  if (v.jobVideoTab) return renderVideo(app, v);
  if (v.jobKind.failed && !v.jobKind.hasText) return failPage(app, v.jobFail);
  if (v.jobResult) return recordVideo(app, v, 'wide');
  if (v.jobKind.onlyVideo) return say('i-film', job.status === 'queued' ? 'Видео ждёт очереди' : 'Сжимаем видео', 'Готовый ролик можно будет посмотреть прямо здесь.');
  return html`${v.jobPlaysHere && recordVideo(app, v, 'above')}${text(app, v, job)}`;
}

function foot(app, v) {
  if (v.jobVideoTab) return null;
  if (v.jobWork) return workBar(v.jobWork);
  if (v.jobKind.failed) return v.jobKind.hasText && failBar(app, v.jobFail);
  return html`${v.jobFail && failBar(app, v.jobFail)}${v.jobSound ? soundBar(v.jobSound) : player(app, v)}`;
}

export const renderJob = (app, v) => keptScreen(app, 'job', () => {
  const job = app.activeJob();
  if (!job) return null;
  const panel = v.jobVideoTab ? videoPanel(app, v) : sidePanel(app, v);
  const shape = ['job', v.jobResult && !v.jobVideoTab && 'stack', !panel && 'alone', app.state.jobSidebarOpen && 'drawer'].filter(Boolean).join(' ');
  return html`<div class=${shape}><section class="glass main" aria-label="Запись">
    ${recordHeader(app, v)}${middle(app, v, job)}${foot(app, v)}</section>${panel}</div>`;
});
