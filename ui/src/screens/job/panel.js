// The panel beside a record: its speakers, summary, chat and files, or what a running job does.
import { btn, chooseByArrows, divider, groupHead, iconButton, nbsp, opt, progressBar, stepDot } from '../../ds.js';
import { Icon, html } from '../../util.js';
import { chatBody, chatFoot, summaryBody, summaryFoot } from '../ai-blocks.js';
import { isOpen } from '../parts.js';
import { openNameMenu } from './speaker-menu.js';

// ---- speakers --------------------------------------------------------------------------------

const share = (pct) => html`<span class="share"><i style=${{ width: `${pct}%` }}></i></span>`;

const speaker = (app, row) => html`<div class=${isOpen(app, `voice:${row.index}`) ? 'spk hov' : 'spk'} data-row="speaker" key=${row.index} style=${{ '--c': row.hue }}>
  <button type="button" class="jump" disabled=${!row.speaks} title="К следующей реплике" aria-label=${`К реплике: ${row.name}`}
    onClick=${row.onJump}><b></b><span class="nm" title=${row.name}>${row.name}</span></button>
  <span class="pc">${row.label}</span>
  <span class="acts">${iconButton('Переименовать', 'i-pencil', (e) => openNameMenu(app, e, row.index), { size: 14, of: row.name })}${
  iconButton('Удалить спикера', 'i-trash', row.onDelete, { size: 14, of: row.name })}</span>${share(row.share)}</div>`;

const liveSpeaker = (row) => html`<div class="spk" key=${row.index} style=${{ '--c': row.hue }}><span class="jump"><b></b><span
  class="nm">${row.name}</span></span><span class="pc">${row.label}</span>${share(row.share)}</div>`;

function voiceCount(app, { label, fewest, most, options: list }) {
  return html`<div class="pair"><span>Сколько голосов</span><span class="stepper" data-row="count">
    ${iconButton('Меньше голосов', 'i-minus', app.stepNumSpeakers(-1), { size: 14, disabled: fewest })}
    <button type="button" aria-label=${`Сколько голосов: ${label}`} aria-haspopup="true" aria-expanded=${isOpen(app, 'job:voices')}
      onClick=${(e) => app.openAnchored('job:voices', e, (v) => v.jobVoices.options.map(opt), { minWidth: 280, alignRight: true })}>${label}</button>
    ${iconButton('Больше голосов', 'i-plus', app.stepNumSpeakers(1), { size: 14, disabled: most || list.length === 0 })}</span></div>`;
}

const rows = (shapes) => html`<svg viewBox="0 0 120 44" preserveAspectRatio="none" aria-hidden="true"><g fill="currentColor">${
  shapes.map(([x, y, width, height, radius, opacity]) => html`<rect x=${x} y=${y} width=${width} height=${height} rx=${radius}
    opacity=${opacity} />`)}</g></svg>`;

const VIEWS = [
  ['solid', 'Сплошной', [[0, 2, 38, 4, 2, 0.8], [0, 11, 120, 4, 2, 0.3], [0, 19, 92, 4, 2, 0.3], [0, 29, 30, 4, 2, 0.8],
    [0, 38, 110, 4, 2, 0.3]]],
  ['segments', 'По репликам', [[0, 7, 22, 4, 2, 0.8], [30, 1, 90, 17, 5, 0.2], [0, 30, 22, 4, 2, 0.8], [30, 24, 90, 19, 5, 0.2]]],
];

function speakersTab(app, v) {
  const job = app.activeJob();
  const { hasText, busy, editable } = v.jobKind;
  return html`${(v.jobSpeakers.length > 0 || v.jobOrphans) && html`<section class="sec">${groupHead('Кто говорит')}
      ${v.jobSpeakers.map((row) => speaker(app, row))}
      ${v.jobOrphans && html`<button type="button" class="spk orphans" onClick=${app.jumpToOrphanLine}><b></b><span class="nm">Без спикера</span><span
        class="pc">${v.jobOrphans}</span></button>`}</section>`}
    <section class="sec">${voiceCount(app, v.jobVoices)}
      ${!busy && btn('Разделить заново', app.regenerateSpeakers, { kind: 'sm wide', icon: 'i-rotate' })}</section>
    ${hasText && html`<section class="sec">${groupHead('Вид текста')}<div class="views">${VIEWS.map(([mode, label, shapes]) => {
    const on = (job.viewMode || 'solid') === mode;
    return html`<button type="button" key=${mode} class=${on ? 'view on' : 'view'} aria-pressed=${on}
        onClick=${() => app.setViewMode(job.id, mode)}>${rows(shapes)}${label}</button>`;
  })}</div>${editable && job.viewMode !== 'segments' && html`<p class="small muted">Чтобы исправить слово, нажмите на него.</p>`}</section>`}
    <section class="sec"><button type="button" class="tlink" onClick=${app.goSettingsSpeakers}>${Icon('i-gear', 14)}Как узнаются голоса</button></section>`;
}

// ---- export ----------------------------------------------------------------------------------

const OPENS = {
  Папка: { title: 'Открыть папку', open: (app) => app.openRecordingsFolder() },
  Ссылка: { title: 'Открыть в браузере', open: (app, link) => app.backend.openExternal(link) },
};

const fact = (app, [name, value]) => html`<span key=${name}>${name}</span>${OPENS[name]
  ? html`<button type="button" class="val" title=${OPENS[name].title} onClick=${() => OPENS[name].open(app, value)}>${value}</button>`
  : html`<b class="val" title=${value}>${value}</b>`}`;

function exportTab(app, v) {
  const open = isOpen(app, 'job:model');
  return html`${v.jobExports.length > 0 && html`<section class="sec">${groupHead('Сохранить как')}${v.jobExports.map((row) => html`<button
      type="button" class="frow" key=${row.format} onClick=${row.onClick}><span class="ext">${row.ext}</span><span class="grow">${
  row.label}<small>${nbsp(row.hint)}</small></span>${Icon('i-download', 15)}</button>`)}</section>`}
    <section class="sec">${groupHead('Файлы')}<div class="kv">${v.jobFiles.map((row) => fact(app, row))}</div>
      ${btn('Показать в папке', app.showInFolder, { kind: 'sm wide', icon: 'i-folder' })}</section>
    <section class="sec">${groupHead('Обработать заново')}<div class="anew">
      <button type="button" class="field" aria-label=${`Модель распознавания: ${v.jobModel}`} aria-haspopup="true" aria-expanded=${open}
        onClick=${(e) => app.openAnchored('job:model', e, (now) => now.jobModelOptions.map(opt), { minWidth: 280 })}>${Icon('i-sparkle', 14)}<span
        class="grow cut">${v.jobModel}</span>${Icon('i-chevd', 12, 2.4)}</button>
      ${btn('Заново', app.redoActiveJob, { kind: 'sm', icon: 'i-rotate' })}</div></section>`;
}

// ---- tabs ------------------------------------------------------------------------------------

const TABS = {
  speakers: { body: speakersTab },
  summary: { body: summaryBody, foot: summaryFoot },
  chat: { body: chatBody, foot: chatFoot, cls: 'chatbody' },
  export: { body: exportTab },
};

const closePanel = (app) => iconButton('Закрыть панель', 'i-x', app.closeJobSidebar, { cls: 'only-narrow' });

function tabbed(app, v) {
  const active = v.jobTabs.find((tab) => tab.on);
  const { body, foot, cls = '' } = TABS[active.key];
  const footer = foot?.(app, v);
  return html`<div class="tabs"><div role="tablist" aria-label="Панель записи" onKeyDown=${chooseByArrows}>${v.jobTabs.map((tab) => html`<button
      type="button" role="tab" key=${tab.key} id=${`tab-${tab.key}`} class=${tab.on ? 'on' : ''} aria-selected=${tab.on} tabIndex=${tab.on ? 0 : -1}
      aria-controls=${tab.on ? 'tab-body' : undefined} disabled=${tab.disabled} onClick=${tab.onClick}>${tab.label}</button>`)}</div>${closePanel(app)}</div>
    <div class=${`sbody ${cls}`} id="tab-body" role="tabpanel" tabIndex="-1" aria-labelledby=${`tab-${active.key}`}
      key=${`${active.key} ${app.state.openings}`} onScroll=${app.onAiScroll}><h2 class="sr">${active.label}</h2>${body(app, v)}</div>
    ${footer && html`<div class="sfoot">${footer}</div>`}`;
}

// ---- a job at work, a call being recorded, a compressed video ---------------------------------

const stage = (step) => html`<li class=${`stage ${step.done ? 'done' : step.active ? 'act' : ''}`} key=${step.key}
  aria-current=${step.active ? 'step' : undefined}>${stepDot(step.number, step.done)}<span
  class="nm">${step.name}</span><span class="small muted">${step.active && step.pct !== null && `${step.pct}%`}</span>${
  step.active && progressBar(step.pct)}</li>`;

const steps = (app, v) => html`<div class="sbody top">
  <section class="sec"><div class="headrow">${groupHead('Ход обработки')}${closePanel(app)}</div><ol class="stages">${v.jobSteps.map(stage)}</ol></section>
  ${v.jobSteps.some(({ key }) => key === 'speakers') && html`<section class="sec">${divider()}${voiceCount(app, v.jobVoices)}
    <p class="small muted">${nbsp('Запомним и учтём, когда дойдём до спикеров.')}</p></section>`}
  <section class="sec"><p class="small muted">${nbsp('С этого экрана можно уйти — работа продолжится, а запись появится в истории. '
    + 'Если закрыть программу, продолжим при следующем запуске.')}</p></section></div>`;

const callers = (app, v) => html`<div class="sbody top"><section class="sec"><div class="headrow">${groupHead('Кто говорит')}${closePanel(app)}</div>${
  v.jobSpeakers.map(liveSpeaker)}</section>
  <section class="sec"><p class="small muted">${nbsp('Собеседников станет столько, сколько их было на самом деле, когда запись закончится.')}</p></section></div>`;

const smaller = (app, v) => {
  const { now, before, share: left, facts } = v.jobResult;
  return html`<div class="sbody shrunk">${groupHead(!before ? 'Готово' : left < 100 ? 'Стало меньше' : 'Меньше не стало')}<p class="big">${now || '—'}</p>
      <p class="muted">${before}</p>${left !== null && progressBar(left)}
      <div class="kv">${facts.map((row) => fact(app, row))}</div></div>
    <div class="sfoot">${btn('Показать в папке', app.showInFolder, { kind: 'sm primary wide', icon: 'i-folder' })}
      ${btn('Сжать заново', app.retryActiveJob, { kind: 'sm wide', icon: 'i-rotate' })}</div>`;
};

export function sidePanel(app, v) {
  const { live, failed, hasText } = v.jobKind;
  if (failed && !hasText) return null;
  const inside = v.jobResult ? smaller : live ? callers : v.jobSteps ? steps : tabbed;
  return html`<aside class="glass side" data-row="panel" aria-label="Панель записи">${inside(app, v)}</aside>`;
}
