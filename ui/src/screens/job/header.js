// The two lines over a record: its name, and what one can do with its text.
import { announced, btn, iconButton, nbsp, opt, segmentBar } from '../../ds.js';
import { Icon, html } from '../../util.js';
import { isOpen, panelGlyph } from '../parts.js';

const saveState = ({ label, icon, spins, bad }) => html`<span class=${bad ? 'save bad' : 'save'} role="status" title=${label}>${
  Icon(icon, 13, 2.4, 'none', 'currentColor', null, spins ? 'spin' : '')}<span class="hide-mid">${label}</span></span>`;

function findField(app, { query, matches, countLabel }) {
  return html`<div class=${query ? 'find wide' : 'find'} role="search">${Icon('i-search', 14)}
    <input class="no-focus-ring" type="text" aria-label="Найти в тексте" placeholder="Найти в тексте" value=${query} ref=${app.findInputRef}
      spellcheck=${false} onInput=${app.onFindInput} onKeyDown=${app.onFindKeyDown} />
    <span class="tiny nums" role="status">${query && announced(countLabel)}</span>
    ${query && html`${iconButton('Предыдущее', 'i-chevup', app.findPrev, { size: 14, disabled: !matches.length })}
      ${iconButton('Следующее', 'i-chevd', app.findNext, { size: 14, disabled: !matches.length })}`}</div>`;
}

const actions = (app) => () => [
  ['i-folder', 'Показать в папке', app.showInFolder],
  ['i-rotate', 'Расшифровать заново', app.redoActiveJob],
  ['i-trash', 'Удалить запись', (e) => app.deleteHistoryJob(app.state.activeJobId)(e), 'danger'],
].map(([icon, label, run, kind]) => opt({
  icon,
  label,
  kind,
  onClick: (e) => {
    app.closeAnchored();
    run(e);
  },
}));

const videoSwitch = (app, on) => segmentBar([
  { label: 'Текст', on: !on, onClick: () => app.setAiMode('transcript') },
  { label: 'Видео', on, onClick: () => app.setAiMode('video') },
], { label: 'Что показать', role: 'group' });

const exportButton = ({ label, disabled, onClick }) => btn(label, onClick, { kind: 'xs primary only-narrow', icon: 'i-upload', disabled });

export function recordHeader(app, v) {
  const { editable, hasText } = v.jobKind;
  const hasPanel = v.jobVideoTab || (!(v.jobFail && !hasText) && !v.jobResult);
  return html`<header class="jhead"><div class="l1">
      ${iconButton('Назад', 'i-arrowleft', app.goBackFromJob, { size: 17 })}
      <h1 class="nm cut" title=${v.jobName}>${v.jobName}</h1>
      ${v.jobCanRename && iconButton('Переименовать', 'i-pencil', () => app.renameHistoryJob(app.state.activeJobId), { cls: 'dim', size: 14 })}
      <span class="grow"></span>
      ${v.jobVideoTab !== null && videoSwitch(app, v.jobVideoTab)}
      ${hasPanel && iconButton('Панель записи', panelGlyph(), app.toggleJobSidebar, { cls: 'fill only-narrow', 'aria-expanded': app.state.jobSidebarOpen })}
    </div>
    <div class="l2"><div class="meta grow">${v.jobFacts.map((fact) => html`<span key=${fact}>${nbsp(fact)}</span>`)}</div>
      ${v.jobSave && !v.jobFind?.query && saveState(v.jobSave)}
      ${!v.jobVideoTab && v.jobFind && findField(app, v.jobFind)}
      ${v.jobVideoTab && exportButton(v.video.headerExport)}
      ${editable && iconButton('Скопировать текст', 'i-copy', app.copyTranscript, { cls: 'fill' })}
      ${editable && iconButton('Действия', 'i-dots', (e) => app.openAnchored('job:actions', e, actions(app), { minWidth: 230, alignRight: true }),
    { cls: isOpen(app, 'job:actions') ? 'fill on' : 'fill', 'aria-haspopup': 'true', 'aria-expanded': isOpen(app, 'job:actions') })}
    </div></header>`;
}
