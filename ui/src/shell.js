// The window around the screens: title bar, navigation rail and the overlays that lie over everything.
// Every overlay is a direct child of the frame, so that the levels of `Z` compare.
import { Dialog, newClicksOnly } from './dialog.js';
import { sentence } from './format.js';
import { Z } from './styles.js';
import { AppMark, Icon, IS_NATIVE, LucideIcon, html } from './util.js';
import { btn, divider, iconBox, mainBtn, nbsp, pillGroup, toggle } from './ds.js';
import { List } from './list.js';
import { playerSlot } from './player/views.js';
import { focusField, pipGlyph } from './screens/parts.js';

// ---- title bar -------------------------------------------------------------------------------

const BUTTONS = 'button, input, a, [role="button"]';

/**
 * The whole bar moves the window, a double click fills the screen with it. Both start on the press:
 * the system takes the pointer for the move, and the page never hears of the release.
 */
const dragArea = (app) => ({
  onMouseDown: (e) => {
    if (!IS_NATIVE || e.button !== 0 || e.target.closest(BUTTONS)) return;
    if (e.detail === 2) app.windowToggleMaximize();
    else window.korvel.window.startDragging();
  },
});

/**
 * A click leaves the focus where it is: in a window that came back, the next Space would minimise it again. Only closing takes
 * the focus, for fields are saved as they lose it.
 */
const windowButtons = (app) => [
  ['Свернуть', 'i-minus', 12, app.windowMinimize, ''],
  ['Развернуть или восстановить', 'i-square', 10, app.windowToggleMaximize, ''],
  ['Закрыть окно', 'i-x', 12, app.windowClose, 'close'],
].map(([label, icon, size, onClick, cls]) => html`<button type="button" class=${`hbtn ${cls}`} key=${icon}
  aria-label=${label} onMouseDown=${(e) => cls === 'close' || e.preventDefault()} onClick=${onClick}>${Icon(icon, size, 2.2)}</button>`);

const recordingPill = (app, v) => html`<span class=${app.state.callsPaused ? 'recpill paused' : 'recpill'}>
  <button type="button" title=${app.state.callsPaused ? 'Запись на паузе. Открыть её' : 'Открыть запись'} onClick=${app.openCallRecord}>
    <i class="dot"></i><span class="cut">${v.callsHeaderApp}</span><span>${v.callsHeaderApp && '· '}${v.callsHeaderTime}</span></button>
  <button type="button" class="stop" onClick=${app.stopCallRecording}>Стоп</button></span>`;

// The window has no border of its own to take hold of; a maximised one needs none.
const EDGES = ['North', 'South', 'West', 'East', 'NorthWest', 'NorthEast', 'SouthWest', 'SouthEast'];
/**
 * Asked once for each size: the page waits for the window's answer, and while a screen reader looks at a pressed key the window
 * waits for the page, for a second and more.
 */
let fills;
window.addEventListener('resize', () => { fills = undefined; });
const fillsScreen = () => (fills ??= window.outerWidth >= window.screen.availWidth && window.outerHeight >= window.screen.availHeight);

const resizeEdges = () => html`<div class="edges" aria-hidden="true">${EDGES.map((edge) => html`<i key=${edge} class=${edge}
  onMouseDown=${(e) => e.button === 0 && window.korvel.window.startResizeDragging(edge)}></i>`)}</div>`;

export function renderHeader(app, v) {
  const { callsRecording, fullscreen, bugOpen, bugHint } = app.state;
  const system = v.nativeWindowButtons;
  return html`<header class=${`titlebar ${system ? (fullscreen ? 'native full' : 'native') : ''}`} ...${dragArea(app)}>
    <img class="logo" src="./favicon.png" alt="" draggable=${false} /><span class="name">Korvel</span>
    ${callsRecording && recordingPill(app, v)}
    <span class="toolstrip cut" role="status">${v.toolStrip}</span>
    <span class="end">
      ${v.appVersionLabel && html`<button type="button" class="hbtn soft txt" aria-label=${`Что нового, версия ${v.appVersionLabel}`}
        onClick=${app.togglePatchnotes}>${v.appVersionLabel}</button>`}
      <span class="tipped"><button type="button" class="hbtn soft" aria-label="Сообщить о проблеме"
        onClick=${app.toggleBugModal}>${Icon('i-bug', 13)}</button>
        ${!bugOpen && html`<span class=${`bugtip ${bugHint ? 'shown' : ''}`} role="tooltip">${v.bugTipText}</span>`}</span>
      ${!system && windowButtons(app)}
    </span>
  </header>
  ${IS_NATIVE && !system && !fillsScreen() && resizeEdges()}`;
}

// ---- navigation rail -------------------------------------------------------------------------

// [sprite part, motion, delay]: the parts of an icon move one after another while the pointer is over it.
const NAV = [
  { screen: 'home', tip: 'Главная', go: 'goHome', parts: [['i-home-walls', 'navHop'], ['i-home-door', 'navDoor']] },
  { screen: 'history', tip: 'История', go: 'goHistory', also: 'job',
    parts: [['i-list-1', 'navSlideIn'], ['i-list-2', 'navSlideIn', 70], ['i-list-3', 'navSlideIn', 140]] },
  { screen: 'people', tip: 'Спикеры', go: 'goPeople', parts: [['i-user-front', 'navRise'], ['i-user-back', 'navPeek', 90]] },
  { screen: 'settings', tip: 'Настройки', go: 'goSettings', parts: [['i-gear', 'spin']] },
];

const navIcon = (parts) => html`<svg width="18" height="18" viewBox="0 0 24 24" class="i" aria-hidden="true">${
  parts.map(([id, motion, delay = 0]) => html`<use key=${id} class="nav-ico" href=${`#${id}`}
    style=${{ '--move': motion, animationDelay: `${delay}ms` }} />`)}</svg>`;

function navButton(app, v, { screen, tip, go, parts }) {
  const badge = screen === 'history' && v.activeJobsCount > 0 ? v.activeJobsCount : 0;
  const on = app.state.screen === screen;
  return html`<button type="button" key=${screen} class=${on ? 'nav on' : 'nav'} aria-label=${badge ? `${tip}, в работе: ${badge}` : tip}
    aria-current=${on ? 'page' : undefined} onClick=${app[go]}>${navIcon(parts)}${
    badge > 0 && html`<span class="badge-n" title="В работе">${badge}</span>`}<span class="tip" aria-hidden="true">${tip}</span></button>`;
}

export const screenName = ({ state: { screen } }, v) => (screen === 'job' ? v.jobName : NAV.find((item) => item.screen === screen).tip);

export function renderNav(app, v) {
  const [home, history, people, settings] = NAV.map((item) => navButton(app, v, item));
  return html`<aside class="rail"><div class="stack">
    <nav class="pill" aria-label="Разделы">${home}${history}${people}<i class="div"></i>${settings}</nav>
    ${v.showUpdateBtn && html`<button type="button" class="nav update" aria-label="Обновление приложения"
      onClick=${app.applyUpdateRestart}>${Icon('i-rotate', 16)}<i class="dot"></i><span class="tip"
      aria-hidden="true">Перезапустить для обновления</span></button>`}
    ${app.state.platform?.tray === false && html`<button type="button" class="nav" aria-label="Выйти из Korvel"
      onClick=${app.quit}>${Icon('i-power', 16)}<span class="tip" aria-hidden="true">Выйти из Korvel</span></button>`}
  </div></aside>`;
}

// ---- lists, toasts, drop zone ----------------------------------------------------------------

export function renderAnchoredPop(app, v) {
  if (!v.anchorPop) return null;
  const { kind, render, ...list } = v.anchorPop;
  return html`<${List} key=${kind} ...${list} level=${Z.anchor} onClose=${app.closeAnchored}>${render(v)}<//>`;
}

export const renderToasts = (v) => html`<div class=${v.jobVideoTab ? 'toasts staged' : v.isJob ? 'toasts middle' : 'toasts'} style=${{ zIndex: Z.toast }}>${
  v.toasts.map((toast) => html`<div key=${toast.id} class=${`toast ${toast.tone} ${toast.leaving ? 'leaving' : ''}`}>
    <span class="tone">${Icon(toast.icon, 12, 3)}</span>
    <div class="grow"><p class="words">${nbsp(sentence(toast.text))}</p>${[toast.action, toast.action2].filter(Boolean).map((action) => html`
      <button type="button" key=${action.label} onClick=${action.onClick}>${action.label}</button>`)}</div></div>`)}</div>`;

export function renderDropOverlay(v) {
  if (!v.dragOver) return null;
  return html`<div class="dropzone" style=${{ zIndex: Z.drop }}><div>
    ${iconBox('i-download', { size: 26 })}
    <b>Отпустите файл, чтобы начать</b><span>Видео или аудио — обработаем по вашим настройкам</span></div></div>`;
}

// ---- floating player -------------------------------------------------------------------------

const overButton = (label, icon, onClick, cls = '') => html`<button type="button" class=${`over-btn ${cls}`} aria-label=${label}
  title=${label} onClick=${onClick}>${icon}</button>`;

function missingPicture(app, v) {
  return html`<div class="nopicture">
    ${v.previewBusy && html`<span class="nums">${v.previewLabel}</span>`}<span>${v.videoPictureHint}</span>
    ${!v.previewBusy && btn(v.previewLabel, app.preparePreview, { kind: 'xs primary' })}
  </div>`;
}

export function renderVideoPlayer(app, v) {
  const { floating, src, showsSource, pictureMissing } = app.player.state;
  if (!floating) return null;
  return html`<div class="miniplayer" data-row="film" style=${v.videoPlayerStyle} onClick=${app.stop}>
    ${src ? playerSlot(app.player, { floating, style: v.videoElementStyle }) : html`<div class="loading">Загрузка…</div>`}
    ${showsSource && !pictureMissing && html`<span class="source">Показан исходник</span>`}
    ${pictureMissing && missingPicture(app, v)}
    <div class="grip" onMouseDown=${app.videoDragStart}></div>
    <div class="over">
      ${v.canPip && overButton('Картинка в картинке (вынести из окна)', pipGlyph(), app.enterPiP)}
      ${overButton('Закрыть', Icon('i-x', 12, 2.4), app.closeVideoPlayer, 'close')}
    </div>
    <div class="corner" title="Изменить размер" onMouseDown=${app.videoResizeStart}><svg width="16" height="16" viewBox="0 0 16 16"
      aria-hidden="true"><path d="M14 5 5 14M14 10l-4 4" stroke="#fff" stroke-width="1.5" stroke-linecap="round" /></svg></div>
  </div>`;
}

// ---- modal windows ---------------------------------------------------------------------------

const closeButton = (onClick, label = 'Закрыть') => html`<button type="button" class="round" aria-label=${label}
  onClick=${onClick}>${Icon('i-x', 13, 2.2)}</button>`;

/** A card over the whole frame. Without `onShade` a click beside it does nothing. */
function modal({ label, describedBy, level, top, width, cls = '', radius, onClose, onShade }, content) {
  return html`<div class="modal-shade" style=${{ zIndex: level, paddingTop: top, borderRadius: radius }}
    onClickCapture=${newClicksOnly} onClick=${(e) => {
    e.stopPropagation();
    if (onShade && e.target === e.currentTarget) onShade(e);
  }}><${Dialog} label=${label} describedBy=${describedBy} onClose=${onClose} style=${{ width: `min(${width}px, 100% - 48px)`, maxHeight: '100%', display: 'flex' }}
    onClick=${(e) => e.stopPropagation()}><div class=${`modal ${cls}`}>${content}</div><//></div>`;
}

/** The title bar stays usable during the first run, so what it opens has to stand over the wizard. */
const barLevel = (app, level) => (app.state.onboardingOpen ? Z.overWizard : level);

export function renderPatchnotes(app, v) {
  if (!app.state.patchnotesOpen) return null;
  const tab = (label, on, onClick) => html`<button type="button" class=${on ? 'mtab on' : 'mtab'} aria-pressed=${on}
    onClick=${onClick}>${label}</button>`;
  return modal({
    label: 'Что нового', level: barLevel(app, Z.patchnotes), top: 120, width: 420, cls: 'scrolling', radius: v.frameRadius,
    onClose: app.togglePatchnotes,
  }, html`<div class="mhead">${v.showPlansTab
    ? html`<div class="row" style="gap:16px">${tab('Что нового', v.isNewsTab, app.selectNewsTab)}${
      tab('Планы', !v.isNewsTab, app.selectPlansTab)}</div>`
    : html`<h2 class="mtitle">Что нового</h2>`}${closeButton(app.togglePatchnotes)}</div>
  <div class="mbody" tabindex="0" role="region" aria-label="Изменения по версиям" aria-describedby="news">${v.isNewsTab
    ? html`<div id="news" style="display:contents">${v.patchnotes.map((entry) => html`<article class="release" key=${entry.version}>
    <div class="row" style="gap:10px;align-items:baseline"><b>${entry.version}</b><span>${entry.date}</span></div>
    <p>${nbsp(entry.text)}</p>${entry.showDivider && divider()}</article>`)}</div>`
    : v.plans.map((plan) => html`<div class="plan" key=${plan.key}><span class="grow">${nbsp(plan.text)}</span>
      <button type="button" class=${`chip ${plan.voted ? 'on' : ''}`} aria-label="Голосовать за план" aria-pressed=${plan.voted}
        onClick=${plan.onVote}>${Icon('i-chevup', 12, 2.4)}${plan.votes}</button></div>`)}</div>`);
}

export function renderConfirm(app, v) {
  if (!v.confirmOpen) return null;
  const input = v.confirmInput;
  return modal({
    label: v.confirmTitle, describedBy: 'confirm-text', level: Z.confirm, top: 140, width: 380, radius: v.frameRadius,
    onClose: app.closeConfirm, onShade: app.closeConfirm,
  }, html`<h2 class="mtitle">${nbsp(v.confirmTitle)}</h2>
    <p class="mtext" id="confirm-text">${nbsp(v.confirmText)}</p>
    ${input && html`<input class="input" type="text" maxlength="200" aria-label=${v.confirmTitle} value=${input.value}
      placeholder=${input.placeholder} onFocus=${(e) => input.untouched && e.target.select()} onInput=${app.onConfirmInput}
      onKeyDown=${app.onConfirmInputKey} />`}
    ${v.confirmCheck && html`<div class="mcheck"><div class="grow"><span>${v.confirmCheck}</span>${
      v.confirmCheckHint && html`<small>${nbsp(v.confirmCheckHint)}</small>`}</div>${
      toggle({ on: v.confirmChecked, label: v.confirmCheck, onClick: app.toggleConfirmCheck })}</div>`}
    <div class="mfoot">${mainBtn(v.confirmCancelLabel, app.refuseConfirm)}
      ${mainBtn(v.confirmLabel, app.acceptConfirm, { kind: v.confirmDanger ? 'danger' : 'primary' })}</div>`);
}

export function renderPermissions(app, v) {
  if (!v.permissionsOpen) return null;
  const card = (item, i) => html`<div class="perm" key=${item.id}>
    <div class="row" style="gap:10px"><span class=${`num ${item.done ? 'done' : ''}`}>${item.done ? '✓' : i + 1}</span><b>${item.title}</b></div>
    <p>${nbsp(item.purpose)}</p>
    ${!item.done && html`<p class="how">${nbsp(item.how)}</p>`}
    ${!item.done && item.actionable && (item.asked
      ? html`<p class="asked">Открыл настройки. После включения перезапустите приложение.</p>`
      : mainBtn('Открыть настройки', item.onRequest, { kind: 'primary' }))}</div>`;
  return modal({
    label: v.permissionsTitle, level: Z.permissions, top: 110, width: 520, cls: 'open', radius: v.frameRadius,
    onClose: app.closePermissions, onShade: app.closePermissions,
  }, html`<h2 class="mtitle">${v.permissionsTitle}</h2><p class="mtext">${v.permissionsLead}</p>${v.permissionItems.map(card)}
    <div class="mfoot">${mainBtn(v.permissionsCloseLabel, app.closePermissions)}</div>`);
}

export function renderCallsPicker(app, v) {
  if (!v.callsPickerOpen) return null;
  return modal({
    label: 'Добавить программу', level: v.callsPickerZ, top: 130, width: 460, radius: v.frameRadius,
    onClose: app.closeCallsPicker, onShade: app.closeCallsPicker,
  }, html`<div class="row" style="justify-content:space-between"><h2 class="mtitle">Добавить программу</h2>${
    closeButton(app.closeCallsPicker)}</div>
  ${pillGroup(v.callsPickerTabs.map((tab) => ({ ...tab, dense: true })), true)}
  ${v.callsPickerOnFile ? html`<p class="mtext small">${v.pickCallsExeHint}</p>
    <div class="row">${mainBtn(v.pickCallsExeLabel, app.pickCallsExe, { kind: 'primary' })}</div>`
  : html`<p class="mtext small">Начните говорить в нужной программе — она появится в списке.</p>
    ${v.callsPickerRows.length ? html`<div class="programs">${v.callsPickerRows.map((row) => html`<button type="button" key=${row.exe}
      onClick=${row.onClick}>${AppMark({ ...row, size: 22 })}${row.title}${row.known && ' · уже в списке'}</button>`)}</div>`
    : html`<p class="mtext small">Микрофон сейчас никто не занял.</p>`}
    <div class="row">${mainBtn('Обновить', app.openCallsPicker)}</div>`}`);
}

export function renderBug(app, v) {
  const { bugOpen, bugText, bugLogsOn, bugScreenCount } = app.state;
  if (!bugOpen) return null;
  return modal({
    label: 'Сообщить о проблеме', level: barLevel(app, Z.bug), top: 120, width: 420, cls: 'scrolling', radius: v.frameRadius,
    onClose: app.toggleBugModal,
  }, html`<div class="mhead"><h2 class="mtitle">Сообщить о проблеме</h2>${closeButton(app.toggleBugModal)}</div>
  <div class="mbody">
    <textarea class="input" aria-label="Описание проблемы" value=${bugText} onInput=${app.onBugTextChange} ref=${focusField}
      placeholder="Опишите проблему: что произошло, что вы ожидали увидеть…"></textarea>
    <div><span class="mtext small">Скриншоты (${bugScreenCount}/5)</span><div class="shots">
      ${v.bugScreens.map((shot, i) => html`<span class="shot" key=${i}>${shot.src ? html`<img src=${shot.src} alt="" />` : Icon('i-camera', 18)}
        <button type="button" aria-label="Убрать скриншот" onClick=${shot.onRemove}>${Icon('i-x', 9, 3)}</button></span>`)}
      ${v.canAddBugScreen && html`<button type="button" class="shot add" aria-label="Добавить скриншот"
        onClick=${app.addBugScreens}>${Icon('i-plus', 18)}</button>`}</div></div>
    ${divider()}
    <div class="mcheck"><div class="grow"><span>Приложить логи приложения</span><small>Поможет быстрее найти причину проблемы.</small></div>${
      toggle({ on: bugLogsOn, label: 'Приложить логи приложения', onClick: app.toggleBugLogs })}</div>
    ${mainBtn('Отправить', app.submitBug, { kind: 'primary wide' })}
  </div>`);
}

// ---- icon picker -----------------------------------------------------------------------------

export function renderIconPicker(app, v) {
  if (!v.aiIconPickerOpen) return null;
  const cell = (icon) => html`<button type="button" key=${icon.name} class=${icon.picked ? 'on' : ''} aria-label=${icon.name}
    title=${icon.name} onClick=${icon.onClick}>${LucideIcon(icon.elements, 19)}</button>`;
  const groups = v.aiIconGroups || [];
  return html`<div class="modal-shade dark" style=${{ zIndex: Z.confirm, borderRadius: v.frameRadius }} onClickCapture=${newClicksOnly}
    onClick=${v.aiCloseIconPicker}>
    <${Dialog} label="Значок" onClose=${v.aiCloseIconPicker} onClick=${(e) => e.stopPropagation()}
      style=${{ width: 'min(760px, 100%)', height: 'min(680px, 100%)', display: 'flex' }}><div class="modal iconpicker">
      <div class="row" style="gap:12px"><h2 class="mtitle">Значок</h2><span class="grow dim small">${
        v.aiIconsLoading ? 'Загружаю набор…' : `Найдено: ${v.aiIconFound}`}</span>${closeButton(v.aiCloseIconPicker, 'Закрыть выбор значка')}</div>
      <input class="input" type="text" aria-label="Поиск значка" placeholder="Поиск: heart, папка, звезда…" value=${v.aiIconQuery}
        onInput=${v.aiOnIconQuery} ref=${focusField} />
      ${v.aiIconsLoading ? html`<div class="loading"><span class="spin">${Icon('i-spinner', 20)}</span></div>`
    : html`<div class="groups" onScroll=${v.aiOnIconScroll}>
        ${groups.map((group) => html`<section key=${group.label}><h3>${group.label}</h3><div class="cells">${group.icons.map(cell)}</div></section>`)}
        ${!groups.length && html`<p class="mtext small none">Ничего не нашлось. Имена значков английские — попробуйте heart, folder, star.</p>`}
        ${v.aiIconHasMore && html`<button type="button" class="more" onClick=${v.aiIconMore}
          >Каждая группа показана не целиком — листайте вниз или нажмите, чтобы добавить ещё</button>`}
      </div>`}
    </div><//></div>`;
}
