// Values of the history screen: which records pass, in what order, and how they fold into days and batches.
import { hasFailed, isRunning, touchedAt, waitsForModels } from './backend/rows.js';
import { basename, plural } from './format.js';
import { recordLine } from './record-cache.js';
import { fold } from './util.js';

const MIN_SEARCH = 2; // letters, before the whole archive is searched
const MIN_BATCH = 3;
const BATCH_GAP_MS = 3000;

const kindOf = (job) => ((job.kind || 'file') === 'file' && job.mode === 'compress' ? 'compress' : job.kind || 'file');
const hasVideo = (job) => !!(job.hasVideo || job.videoPending || job.videoPath || job.compressedPath);

const HISTORY_KINDS = [
  { key: 'all', label: 'Все', matches: () => true },
  { key: 'file', label: 'Файлы', matches: (job) => kindOf(job) === 'file' },
  { key: 'compress', label: 'Сжатие', matches: (job) => kindOf(job) === 'compress' },
  { key: 'call', label: 'Созвоны', matches: (job) => kindOf(job) === 'call' },
  { key: 'video', label: 'С видео', matches: hasVideo },
  { key: 'dictation', label: 'Диктовки', matches: (job) => kindOf(job) === 'dictation' },
];
const kindFilter = (key) => HISTORY_KINDS.find((kind) => kind.key === key) || HISTORY_KINDS[0];

/** Work that isn't finished first, in the order it was queued; then what was touched last. */
export function historyOrder(a, b) {
  if (!a.updatedAt || !b.updatedAt) {
    return !a.updatedAt && !b.updatedAt ? (a.createdAt || 0) - (b.createdAt || 0) : a.updatedAt ? 1 : -1;
  }
  return b.updatedAt - a.updatedAt;
}

const sameBatch = (a, b) => (a.batchId || b.batchId
  ? a.batchId === b.batchId
  : Math.abs((a.createdAt || 0) - (b.createdAt || 0)) <= BATCH_GAP_MS);

/** Neighbouring files that were added together, as runs; every other record is a run of its own. */
export function batchRuns(jobs) {
  const runs = [];
  for (const job of jobs) {
    const run = runs[runs.length - 1];
    const last = run && run[run.length - 1];
    const isFile = (record) => (record.kind || 'file') === 'file';
    if (last && isFile(last) && isFile(job) && sameBatch(last, job)) run.push(job);
    else runs.push([job]);
  }
  return runs.flatMap((run) => (run.length >= MIN_BATCH ? [run] : run.map((job) => [job])));
}

function batchNote(run) {
  const failed = run.filter(hasFailed).length;
  const done = run.filter((job) => job.status === 'done' && !hasFailed(job)).length;
  if (run.some((job) => isRunning(job) || waitsForModels(job))) return `Обработано ${done} из ${run.length}`;
  return failed ? `${done} готово, ${failed} с ошибкой` : 'Готово';
}

function batchRow(app, run, parts) {
  const batch = run[0].batchId || run[0].createdAt;
  parts.set(batch, (parts.get(batch) || 0) + 1);  // other records may lie in between
  const key = `b${batch}:${parts.get(batch)}`;
  return {
    isBatch: true,
    key,
    open: !!app.state.openBatches[key] || !!app.state.historySearch.trim(),  // what was found is shown
    count: run.length,
    title: plural(run.length, 'файл', 'файла', 'файлов'),
    note: batchNote(run),
    dateLabel: recordLine(app, run[0]).dateLabel,
    onToggle: app.toggleBatch(key),
    rows: run.map((job) => recordLine(app, job)),
  };
}

function dayGroups(app, jobs) {
  const days = new Map();
  for (const job of jobs) {
    const day = new Date(touchedAt(job)).setHours(0, 0, 0, 0);
    if (!days.has(day)) days.set(day, []);
    days.get(day).push(job);
  }
  const parts = new Map();  // of each batch
  return [...days].map(([day, records]) => ({
    label: app.historyDayLabel(day),
    rows: batchRuns(records).map((run) => (run.length > 1 ? batchRow(app, run, parts) : recordLine(app, run[0]))),
  }));
}

/** The entries of a record's "⋯" menu, read afresh while the menu is open. */
export function historyMenu(app) {
  const { historyMenuFor: menu, jobs } = app.state;
  const job = menu && jobs.find((row) => row.id === menu.id);
  if (!job) return null;
  if (!menu.files) return { looking: true, items: [] };
  const { video, exports = [] } = menu.files;
  const ownFile = job.compressedPath || job.savedMd || (job.kind !== 'dictation' && job.file);
  const items = [
    job.textPending && !isRunning(job) && { icon: 'i-text', label: 'Расшифровать', run: () => app.backend.regenerate(job) },
    video && { icon: 'i-film', label: 'Открыть видео', hint: basename(video), run: () => app.backend.historyOpen(menu.key, 'video') },
    exports.length && {
      icon: 'i-upload', label: 'Открыть выгрузку', detail: basename(exports[0].name || exports[0]),
      run: () => app.backend.historyOpen(menu.key, 'export:0'),
    },
    (video || ownFile) && {
      icon: 'i-folder', label: 'Показать в папке',
      run: () => (video ? app.backend.revealVideo(menu.key) : app.backend.reveal(ownFile)),
    },
    { icon: 'i-pencil', label: 'Переименовать', run: () => app.renameHistoryJob(job.id) },
    { icon: 'i-trash', label: 'Удалить запись', danger: true, run: (e) => app.deleteHistoryJob(job.id)(e) },
  ];
  return {
    looking: false,
    items: items.filter(Boolean).map((item) => ({
      ...item,
      onClick: (e) => {
        app.closeAnchored();
        item.run(e);
      },
    })),
  };
}

/** File names from other systems may hold «й» as two characters. */
const searchable = (text) => fold(text.normalize('NFC'));

/** By the same words in the same order as the search of the whole archive, or what that one finds would stay hidden. */
export const isFound = (job, query) => !query
  || searchable([job.name, job.kind !== 'dictation' && basename(job.file), job.kind === 'call' && 'созвон', job.callApp,
    job.dictationText, job.targetApp, ...(job.speakers || []).map(({ name }) => name)].filter(Boolean).join(' '))
    .includes(searchable(query));

/** The words to ask the archive for, "" for all of a kind; null when the list itself goes on to whatever is shown. */
export function archiveQuery({ historySearch, historyKind, historyNext }) {
  const query = historySearch.trim().toLowerCase();
  if (query.length >= MIN_SEARCH) return query;
  return historyKind !== 'all' && historyNext ? '' : null;
}

/** What the archive has answered to the words and the kind that stand there now. */
const answerOf = (state) => (state.historyFound?.query === archiveQuery(state) && state.historyFound.kind === state.historyKind
  ? state.historyFound : null);

/** Where the list, or the answer of the search, goes on. */
const listEnd = (state) => (archiveQuery(state) === null ? state.historyNext : answerOf(state)?.next);

/**
 * Records that the list has reached. A search brings single older ones along; without their neighbours they would pass for
 * all that there is of their time.
 */
function reachedJobs(state) {
  const from = (listEnd(state)?.createdAt || 0) * 1000;
  return state.jobs.filter((job) => job.status !== 'done' || !job.updatedAt || job.updatedAt >= from);
}

/** How many records fit the search. Once all of them are loaded the list itself tells, also after some are deleted. */
function matchesOf(state, passing) {
  const found = answerOf(state);
  return found?.next ? Math.max(found.matches, passing) : passing;
}

/** What the list lacks, and how it comes: of a search the next ones that fit. */
function listEndVals({ state, backend }, jobs, passing) {
  const { historyTotal } = state;
  const historyHasMore = !!listEnd(state);
  if (archiveQuery(state) === null) {
    return {
      historyHasMore,
      historyCutLabel: historyHasMore && jobs.length && jobs.length < historyTotal
        ? `Загружено ${plural(jobs.length, 'запись', 'записи', 'записей')} из ${historyTotal}. Поиск идёт по всему архиву; `
          + 'старые записи можно загрузить ниже.' : '',
      loadMoreHistory: () => backend.loadHistoryPage(),
    };
  }
  const matches = matchesOf(state, passing);
  return {
    historyHasMore,
    historyCutLabel: `Показано ${passing} из ${plural(matches, 'найденной записи', 'найденных записей', 'найденных записей')}.`,
    loadMoreHistory: () => backend.loadMoreFound(),
  };
}

/** How many records the list is about. */
function countLabel(state, passing) {
  const one = (count) => plural(count, 'запись', 'записи', 'записей');
  if (state.historyKind === 'all' && !state.historySearch.trim()) return one(Math.max(state.historyTotal, state.jobs.length));
  return one(matchesOf(state, passing));
}

export function historyVals(app) {
  const { state } = app;
  const { jobs, historyKind, historyKinds, historySearch } = state;
  const query = historySearch.trim().toLowerCase();
  const reached = reachedJobs(state);
  const passing = reached.filter((job) => kindFilter(historyKind).matches(job) && isFound(job, query)).sort(historyOrder);
  const filtered = !!query || historyKind !== 'all';
  // Until the archive has answered, an empty list doesn't mean that there is nothing.
  const searching = !passing.length && archiveQuery(state) !== null && !answerOf(state);
  return {
    historyEmpty: !jobs.length && !state.historyLoading,
    historyNoResults: jobs.length > 0 && filtered && !passing.length && !searching,
    historyDays: dayGroups(app, passing),
    historyFiltered: filtered,
    historyCountLabel: countLabel(state, passing.length),
    historySearchHint: historyKind === 'dictation' ? 'Поиск по тексту диктовок' : 'Поиск по записям',
    historyKinds: HISTORY_KINDS
      .filter((kind) => kind.key === 'all' || kind.key === historyKind || historyKinds.includes(kind.key) || jobs.some(kind.matches))
      .map((kind) => ({ ...kind, on: kind.key === historyKind, onClick: () => app.setHistoryKind(kind.key) })),
    clearHistoryFilters: () => app.setState({ historySearch: '', historyKind: 'all' }),
    clearHistorySearch: () => app.setHistorySearch({ target: { value: '' } }),
    ...listEndVals(app, reached, passing.length),
    historyLoading: !!state.historyLoading || searching,
    historyLoadError: state.historyLoadError || '',
  };
}
