// Values of the home screen.
import { isRunning, touchedAt } from './backend/rows.js';
import { waitsForLine } from './backend/system.js';
import { capFirst, fmtShortDate, plural } from './format.js';
import { recordLine } from './record-cache.js';
import { activeModelShortLabel, speechModelOptions } from './speech-models.js';

export const LANGUAGES = [['auto', 'Авто'], ['ru', 'Русский'], ['en', 'English']];
/** Heights of a compressed video. */
export const QUALITIES = [['480', '480p'], ['720', '720p'], ['1080', '1080p'], ['2160', '4K']];
const SHOWN_ACTIVE = 3;
const SHOWN_RECENT = 3;

function homeLists(app, { langMode }) {
  const height = String(app.qualityHeight());
  return {
    langLabel: LANGUAGES.find(([key]) => key === langMode)?.[1] || 'Авто',
    langOptions: LANGUAGES.map(([key, label]) => ({
      key,
      label,
      on: key === langMode,
      onClick: () => {
        app.closeAnchored();
        app.setLanguage(key);
      },
    })),
    qualityLabel: QUALITIES.find(([key]) => key === height)[1],
    qualityOptions: QUALITIES.map(([key, label]) => ({
      key,
      label,
      on: key === height,
      onClick: () => {
        app.closeAnchored();
        app.setState({ qualityDef: key });
        app.backend.setCompression(app.state.compressOn, Number(key));
      },
    })),
    modelLabel: activeModelShortLabel(app.state),
    modelOptions: speechModelOptions(app, (repo) => {
      app.closeAnchored();
      app.selectModel(repo);
    }),
  };
}

/** What is missing before the first file can be processed. */
function componentVals(app, { componentsStatus: status, toolDownload, componentError, jobs }) {
  const waits = waitsForLine(app.state);
  const missing = status ? [
    !status.ffmpeg && 'FFmpeg',
    !status.asr && 'модель распознавания',
    !status.diar && 'модель разделения по голосам',
  ].filter(Boolean) : [];
  const queued = jobs.filter((job) => job.status === 'queued').length;
  return {
    componentsNeedSetup: !!status && !!(missing.length || toolDownload || componentError),
    componentsFailed: !!componentError,
    componentsTitle: waits ? 'Нет интернета — жду связи' : componentError ? 'Не удалось скачать компоненты'
      : toolDownload ? 'Готовим приложение к работе' : 'Перед первой обработкой нужны компоненты',
    componentsDetail: (waits ? 'Как только он появится, загрузка продолжится сама.' : capFirst(componentError || ''))
      || (missing.length ? `Нужно подготовить: ${missing.join(', ')}.` : 'Проверяем готовность файлов.'),
    componentsQueue: queued
      ? `В очереди ${plural(queued, 'файл', 'файла', 'файлов')}. Обработка запустится автоматически.`
      : componentError ? 'Добавленные файлы обработаются сами, когда компоненты скачаются.'
        : 'Файлы уже можно добавлять — они подождут окончания загрузки.',
    componentsDownload: toolDownload
      ? { name: toolDownload.name, pct: Math.round(toolDownload.pct), determinate: toolDownload.determinate } : null,
    retryComponents: () => app.backend.retryComponents(),
  };
}

/** A better speech model came out: offered once, until it is downloaded or turned down. */
function offerVals(app, { asrOfferRepo, backendModels, lineGone, modelDownloading, modelDownloadProgress }, needSetup) {
  const entry = backendModels.find((model) => model.repo === asrOfferRepo);
  if (!entry || entry.downloaded || needSetup) return { asrOffer: null };
  const loading = modelDownloading === entry.repo;
  const pct = Math.round(modelDownloadProgress || 0);
  return {
    asrOffer: {
      title: 'Вышла GigaAM v4 — ошибок на 26 % меньше',
      detail: 'На тесте FLEURS 3,5 % ошибок вместо 4,8 %. Английские названия точнее: «RuStore» и «iOS» вместо '
        + '«Rustor» и «iOoS». Скорость та же.',
      loading,
      pct,
      size: loading && lineGone ? 'Нет интернета — жду связи' : loading ? `${Math.round((pct / 100) * entry.size_mb)} из ${entry.size_mb} МБ` : `${entry.size_mb} МБ`,
      onDownload: () => app.downloadModel(entry.repo),
      onDismiss: () => app.backend.dismissAsrOffer(),
    },
  };
}

const RECORD_SYSTEMS = ['windows', 'macos', 'linux'];

function recordButton(app, { callsRecording, platform }) {
  if (!RECORD_SYSTEMS.includes(platform.os)) return null;
  return callsRecording
    ? { recording: true, label: 'Остановить запись', short: 'Стоп', hint: 'Остановить запись', onClick: app.stopCallRecording }
    : { recording: false, label: 'Записать', short: 'Запись', hint: 'Записать экран, окно или область', onClick: app.openCapture };
}

/** No heading tells the day here: the time of day alone would be taken for today's. */
function recentLine(app, job) {
  const line = recordLine(app, job);
  const isOfToday = new Date(touchedAt(job)).toDateString() === new Date().toDateString();
  return isOfToday ? line : { ...line, dateLabel: fmtShortDate(touchedAt(job)) };
}

export function homeVals(app) {
  const { state } = app;
  const components = componentVals(app, state);
  const live = (job) => isRunning(job) || job.status === 'recording';
  const waits = (job) => (job.status === 'queued') + !!job.awaits;
  const now = state.jobs.filter(live).sort((a, b) => waits(a) - waits(b) || (a.createdAt || 0) - (b.createdAt || 0));
  const recent = state.jobs.filter((job) => !live(job)).sort((a, b) => touchedAt(b) - touchedAt(a));
  return {
    ...homeLists(app, state),
    ...components,
    ...offerVals(app, state, components.componentsNeedSetup),
    homeRecBtn: recordButton(app, state),
    hasRecords: state.jobs.length > 0,
    homeNow: now.slice(0, SHOWN_ACTIVE).map((job) => recordLine(app, job)),
    homeRecent: recent.slice(0, SHOWN_RECENT).map((job) => recentLine(app, job)),
  };
}
