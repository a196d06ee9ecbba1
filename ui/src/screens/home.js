// Home: start a job in one gesture, see what runs.
import { announced, btn, divider, iconBox, iconButton, lead, nbsp, opt, progressBar, ring, title } from '../ds.js';
import { Icon, html } from '../util.js';
import { keptScreen } from './kept.js';
import { isOpen } from './parts.js';
import { recordRow } from './record-rows.js';

const heading = () => html`<div class="head">${title('Что расшифруем?')}${
  lead('Перетащите в окно видео или аудио, вставьте ссылку или запишите экран')}</div>`;

function setupNotice(v) {
  const download = v.componentsDownload;
  return html`<section class="glass notice">
    <div class="top">${v.componentsFailed ? iconBox('i-alert', { tone: 'bad' }) : iconBox('i-download', { tone: 'on' })}
      <div class="grow" role=${v.componentsFailed ? 'alert' : 'status'}><h2 key=${v.componentsTitle}>${v.componentsTitle}</h2>${
        announced(v.componentsDetail)}</div></div>
    ${download ? html`<div><div class="progress"><span class="cut">${download.name}</span>${download.determinate && html`<span>${
      download.pct}%</span>`}</div>${progressBar(download.determinate ? download.pct : null)}</div><p>${nbsp(v.componentsQueue)}</p>`
    : html`<div class="deed">${btn(v.componentsFailed ? 'Повторить' : 'Скачать', v.retryComponents, { kind: 'xs primary' })}<span>${
      nbsp(v.componentsQueue)}</span></div>`}
  </section>`;
}

function modelOffer({ title, detail, size, pct, loading, onDownload, onDismiss }) {
  return html`<section class="glass notice">
    <div class="top">${iconBox('i-sparkle', { tone: 'on' })}
      <div class="grow"><h2>${nbsp(title)}</h2><p>${nbsp(detail)}</p></div>
      ${iconButton('Не сейчас', 'i-x', onDismiss, { size: 14 })}</div>
    ${loading ? html`<div><div class="progress"><span>${size}</span><span>${pct}%</span></div>${progressBar(pct)}</div>`
    : html`<div class="deed">${btn('Скачать', onDownload, { kind: 'xs primary' })}<span>${size}</span></div>`}
  </section>`;
}

const linkField = (app, { linkText, sent }) => html`<div class="linkrow">${Icon('i-link', 18, 2, 'none', 'currentColor', null, 'dim')}
  <input class="no-focus-ring" type="text" aria-label="Ссылка" placeholder="Вставьте ссылку на видео или аудио" value=${linkText}
    spellcheck=${false} onInput=${app.onLinkChange} onKeyDown=${(e) => e.key === 'Enter' && !e.isComposing && app.onSend(e)} />
  <button type="button" class="clip" title="Выбрать файлы" aria-label="Выбрать файлы" onClick=${app.pickFiles}>${Icon('i-clip', 18)}</button>
  <button type="button" class="send" title="Отправить" aria-label="Отправить" onClick=${app.onSend}>${
    Icon(sent ? 'i-check' : 'i-arrowup', 18, 2.4)}</button></div>`;

const part = (on, icon, label, short, onClick) => html`<button type="button" class=${on ? 'on' : ''} aria-pressed=${on}
  onClick=${onClick}>${Icon(icon, 15)}<span class="lw">${label}</span><span class="ln-s">${short}</span></button>`;

function jobSwitch(app, { transcribeOn, compressOn }) {
  const pill = transcribeOn && compressOn ? 'both' : compressOn ? 'second' : '';
  return html`<div class=${`seg ${pill}`} role="group" aria-label="Что сделать"><i></i>
    ${part(transcribeOn, 'i-text', 'Перевести в текст', 'В текст', app.toggleTranscribe)}
    ${part(compressOn, 'i-film', 'Сжать видео', 'Сжать', app.toggleCompress)}</div>`;
}

const recordButton = ({ recording, label, short, hint, onClick }) => html`<button type="button"
  class=${recording ? 'recbtn stop' : 'recbtn'} title=${hint} onClick=${onClick}>${recording
  ? html`<svg width="12" height="12" aria-hidden="true"><rect width="12" height="12" rx="3" fill="currentColor" /></svg>`
  : Icon('i-videocam', 16)}<span class="lw">${label}</span><span class="ln-s">${short}</span></button>`;

// ---- the three lists -------------------------------------------------------------------------

const option = (o) => opt({ ...o, side: o.loading && ring(o.pct, 15) });

const more = (icon, label, onClick) => opt({ icon, label, onClick, kind: 'small' });

const LISTS = {
  lang: { icon: 'i-globe', name: 'Язык распознавания', render: (v) => v.langOptions.map(option), opts: { minWidth: 170 } },
  quality: { icon: 'i-film', name: 'Качество сжатия', render: (v) => v.qualityOptions.map(option), opts: { minWidth: 140 } },
  model: { icon: 'i-sparkle', name: 'Модель распознавания', opts: { minWidth: 280, alignRight: true } },
};

function listButton(app, kind, label, render = LISTS[kind].render) {
  const { icon, name, opts } = LISTS[kind];
  const open = isOpen(app, `home:${kind}`);
  return html`<button type="button" key=${kind} class=${open ? 'mini open' : 'mini'} aria-label=${`${name}: ${label}`} title=${name}
    aria-haspopup="true" aria-expanded=${open} onClick=${(e) => app.openAnchored(`home:${kind}`, e, render, opts)}>${
    Icon(icon, 14)}${label}${Icon('i-chevd', 12, 2.4)}</button>`;
}

const modelList = (app) => (v) => html`${v.modelOptions.map(option)}${v.modelOptions.length > 0 && divider()}
  ${more('i-text', 'Все модели распознавания', () => app.goSettingsPage('transcription'))}
  ${more('i-message', 'Нейросеть для конспектов', app.goSettingsModels)}`;

// ---- records ---------------------------------------------------------------------------------

function records(app, v) {
  if (!v.hasRecords) {
    return html`<p class="foot">${Icon('i-chip', 14)}${nbsp('Расшифровка идёт на этом компьютере. Файлы никуда не уходят.')}</p>`;
  }
  return html`<section class="glass listcard" aria-label="Записи">
    ${v.homeNow.length > 0 && html`<h2 class="cap">Сейчас</h2>${v.homeNow.map(recordRow)}`}
    ${v.homeRecent.length > 0 && html`<div class="cap"><h2>Недавние</h2><button type="button" class="tlink"
      onClick=${app.goHistory}>Вся история${Icon('i-chevr', 12, 2.4)}</button></div>${v.homeRecent.map(recordRow)}`}
  </section>`;
}

export const renderHome = (app, v) => keptScreen(app, 'home', () => {
  const { state } = app;
  return html`<div class="home">
    ${!v.hasRecords && heading()}
    ${v.componentsNeedSetup ? setupNotice(v) : v.asrOffer && modelOffer(v.asrOffer)}
    <section class="glass hpanel" aria-label="Новая запись" ref=${app.panelRef}>
      <span class="glow" ref=${app.glowRef}></span>
      ${linkField(app, state)}
      <div class="switchrow">${jobSwitch(app, state)}${v.homeRecBtn && recordButton(v.homeRecBtn)}</div>
      <div class="optrow">${listButton(app, 'lang', v.langLabel)}${state.compressOn && listButton(app, 'quality', v.qualityLabel)}
        <span class="grow"></span>${listButton(app, 'model', v.modelLabel, modelList(app))}</div>
    </section>
    ${records(app, v)}
  </div>`;
});
