// Values of the window frame: title bar, rail, and everything that floats over the screens.
import { WIDE_SETTINGS } from './app/frame.js';
import { placeOf } from './app/navigation.js';
import { isRunning } from './backend/rows.js';
import { waitsForLine } from './backend/system.js';
import { PLANS_TAB } from './features.js';
import { clockLabel, joined } from './format.js';
import { releaseNotes } from './release-notes.js';
import { Z, programLook } from './styles.js';
import { IS_NATIVE, NATIVE_TITLEBAR } from './util.js';

const NARROW_MENU = 768;

/** In an ordinary browser the page draws an imitation of the window, which can be resized by hand. */
function frameStyles({ frameWidth, frameHeight }) {
  if (IS_NATIVE) return { outerStyle: { height: '100%' }, frameStyle: {}, frameRadius: 0 };
  return {
    outerStyle: {
      display: 'flex', alignItems: 'center', justifyContent: 'center', height: '100%', padding: frameWidth < NARROW_MENU ? 8 : 24,
    },
    frameStyle: {
      width: frameWidth, height: frameHeight || 'min(800px, calc(100vh - 24px))', minHeight: 640, borderRadius: 12,
      border: '1px solid rgba(16,20,24,0.7)',
    },
    frameRadius: 12,
  };
}

const SCREEN_CLASSES = { job: 'screen', settings: 'screen setscreen' };

const TOAST_TONES = {
  ok: { tone: 'ok', icon: 'i-check' },
  err: { tone: 'err', icon: 'i-x' },
  info: { tone: 'info', icon: 'i-info' },
  warn: { tone: 'warn', icon: 'i-alert' },
};

const PERMISSION_TITLES = { microphone: 'Микрофон', accessibility: 'Универсальный доступ', screen: 'Запись экрана' };
const PERMISSION_WINDOWS = {
  dictation: { title: 'Диктовке нужен доступ', ids: ['accessibility'] },
  calls: { title: 'Записи созвонов нужен доступ', ids: ['screen'] },
};

/** The window that asks for system permissions a feature was just switched on without. */
function permissionVals(app, { permissionsFor, permissions, permissionsAsked, onboardingOpen }) {
  const wanted = PERMISSION_WINDOWS[permissionsFor] || { title: 'Разрешения системы', ids: null };
  return {
    permissionsOpen: !!permissionsFor && !onboardingOpen,
    permissionsTitle: wanted.title,
    permissionsLead: 'Один раз — и функция заработает.',
    permissionsCloseLabel: 'Позже',
    permissionItems: permissions
      .filter(({ id }) => (wanted.ids ? wanted.ids.includes(id) : id !== 'microphone'))
      .map(({ id, purpose, how, granted }) => ({
        id,
        title: PERMISSION_TITLES[id] || id,
        purpose,
        how,
        done: granted === true,
        actionable: id !== 'microphone',
        asked: !!permissionsAsked[id],
        onRequest: () => app.requestPermission(id),
      })),
  };
}

const PLANS = [
  ['hw', 'Модуль тестирования железа — для выбора оптимальной модели и настроек'],
  ['dictate', 'Диктовка в другие приложения с помощью локальной модели'],
  ['calls', 'Распознавание созвонов в популярных сервисах звонков'],
];

const UPDATE_DATES = {
  downloading: 'Загружается в фоне…',
  ready: 'Скачано — нажмите «Перезапустить», чтобы установить',
};

function newsVals(app, { updateStage, updateNotes, updateVersion, planVotes, planVoted, patchnotesTab, platform, backendModels }) {
  const coming = updateNotes && UPDATE_DATES[updateStage] ? [{
    version: `v${updateVersion} · доступно обновление`, date: UPDATE_DATES[updateStage], text: updateNotes,
    showDivider: true,
  }] : [];
  return {
    showPlansTab: PLANS_TAB,
    isNewsTab: !PLANS_TAB || patchnotesTab === 'news',
    patchnotes: [...coming, ...releaseNotes(platform.os, backendModels)],
    plans: PLANS_TAB ? PLANS.map(([key, text]) => ({
      key, text, voted: !!planVoted[key], votes: planVotes[key] ?? '—', onVote: () => app.toggleVote(key),
    })) : [],
  };
}

function confirmVals({ confirm }) {
  if (!confirm) return { confirmOpen: false };
  return {
    confirmOpen: true,
    confirmTitle: confirm.title,
    confirmText: confirm.text,
    confirmDanger: !!confirm.danger,
    confirmLabel: confirm.confirmLabel || 'Подтвердить',
    confirmCancelLabel: confirm.cancelLabel || 'Отмена',
    confirmCheck: confirm.check || '',
    confirmCheckHint: confirm.checkHint || '',
    confirmChecked: !!confirm.checked,
    confirmInput: confirm.input ? {
      value: confirm.inputValue ?? confirm.input.value ?? '', placeholder: confirm.input.placeholder || '',
      untouched: confirm.inputValue === undefined,
    } : null,
  };
}

const FILE_CHOICE = {
  macos: { label: 'Выбрать в Finder', hint: 'Укажите приложение в папке «Программы».' },
  windows: { label: 'Выбрать в Проводнике', hint: 'Укажите exe программы.' },
  linux: { label: 'Выбрать файл', hint: 'Укажите исполняемый файл программы.' },
};

/** "Добавить программу": the programs that hold the microphone now, or a program's file. */
function callsPickerVals(app, state) {
  const { callsPickerOpen, callsPickerTab, callsMicProcesses, callsKnownApps, onboardingOpen, platform } = state;
  if (!callsPickerOpen) return { callsPickerOpen };
  const choice = FILE_CHOICE[platform.os] || FILE_CHOICE.linux;
  const known = new Set(callsKnownApps.map((program) => program.exe));
  return {
    callsPickerOpen,
    callsPickerZ: onboardingOpen ? Z.overWizard : Z.callsPicker,
    callsPickerTabs: [['mic', 'Занимают микрофон'], ['file', 'Выбрать программу']].map(([key, label]) => ({
      key, label, on: callsPickerTab === key, onClick: () => app.setCallsPickerTab(key),
    })),
    callsPickerOnFile: callsPickerTab === 'file',
    pickCallsExeLabel: choice.label,
    pickCallsExeHint: choice.hint,
    callsPickerRows: callsMicProcesses.map(({ exe, title }) => ({
      title: title || exe,
      known: known.has(exe),
      icon: app.iconOf(exe),
      ...programLook(exe, title || exe),
      onClick: () => app.addCallsApp(exe),
    })),
  };
}

/** The floating player, and what stands in place of a picture that doesn't show. */
function playerVals({ videoSize, videoDragPos }, { previewPct, pictureMissing }) {
  const preparing = previewPct !== null;
  // Below what the panel beside a record shows, above the bars at the bottom.
  const place = videoDragPos ? { left: videoDragPos.x, top: videoDragPos.y } : { right: 24, bottom: 120 };
  return {
    videoPlayerStyle: { ...place, width: videoSize?.w || 364, zIndex: Z.player },
    videoElementStyle: videoSize ? { height: videoSize.h } : { maxHeight: '60vh' },
    previewBusy: preparing,
    previewLabel: preparing ? `Готовлю ролик к просмотру… ${Math.round(previewPct)}%` : 'Подготовить к просмотру',
    videoPictureHint: preparing ? 'Это один раз — дальше ролик открывается сразу.' : 'Картинка не показалась.',
    canPip: typeof document !== 'undefined' && !!document.pictureInPictureEnabled && !pictureMissing,
  };
}

/** What the program downloads for itself. The wizard, the home screen and a record tell it themselves. */
function toolStrip(state) {
  const { screen, onboardingOpen, toolDownload, componentError } = state;
  if (onboardingOpen || screen === 'home' || screen === 'job') return '';
  if (waitsForLine(state) && (toolDownload || componentError)) return 'Нет интернета — жду связи';
  return toolDownload ? `Готовим компоненты: ${toolDownload.name} — ${Math.round(toolDownload.pct)}%` : '';
}

export function frameVals(app) {
  const { state } = app;
  const screen = state.screen;
  return {
    ...frameStyles(state),
    narrowSettings: state.frameWidth < WIDE_SETTINGS,
    screenClass: SCREEN_CLASSES[screen] || 'screen center',
    isJob: screen === 'job',
    nativeWindowButtons: NATIVE_TITLEBAR,
    activeJobsCount: state.jobs.filter((row) => isRunning(row) && !row.awaits).length,
    appVersionLabel: state.appVersion ? `v${state.appVersion}` : IS_NATIVE ? '' : 'v0.9.1',
    showUpdateBtn: state.updateStage === 'ready',
    callsHeaderApp: joined(state.callsPaused && 'Пауза', state.callsApp !== 'Созвон' && state.callsApp),
    callsHeaderTime: clockLabel((state.callsElapsed || 0) * 1000),
    bugTipText: state.bugHint ? 'Что-то не работает — сообщите здесь' : 'Сообщить о проблеме',
    toolStrip: toolStrip(state),
    toasts: state.toasts.map((toast) => ({ ...toast, ...(TOAST_TONES[toast.kind] || TOAST_TONES.ok) })),
    anchorPop: state.anchorPop?.openedAt === placeOf(state) ? state.anchorPop : null,  // it reads the values of its place
    dragOver: state.dragOver,
    bugScreens: Array.from({ length: state.bugScreenCount }, (_, i) => ({
      src: state.bugScreenSrcs[i] || '', onRemove: () => app.removeBugScreen(i),
    })),
    canAddBugScreen: state.bugScreenCount < 5,
    ...confirmVals(state),
    ...permissionVals(app, state),
    ...(state.patchnotesOpen && newsVals(app, state)),
    ...callsPickerVals(app, state),
    ...playerVals(state, app.player.state),
  };
}
