// One row of the list `jobs`: its record, and the run that is over it as long as there is one (`rowOf`).
// Everything here is pure: payloads and rows in, new rows out.
import { asList, isRecord } from '../common.js';
import { basename, decimal, fmtBytes, mmss, mmss0 } from '../format.js';
import { SPEAKER_COLORS } from '../styles.js';
import { AUDIO_EXTS, VIDEO_EXTS } from '../util.js';

const LIVE_CALL_MAX_LINES = 400;
const LIVE_CALL_SPEAKERS = [
  { name: 'Вы', color: SPEAKER_COLORS[0] },
  { name: 'Собеседник', color: SPEAKER_COLORS[1] },
];

const RUNNING = new Set(['queued', 'processing', 'cancelling']);
const LANGUAGES = { auto: 'Автоопределение', ru: 'Русский', en: 'English' };
const VIEW_DEFAULTS = { viewMode: 'solid' };

// ---- what a row is -------------------------------------------------------------------------

/** Something is on the disk. The row of a file that is worked on for the first time has only what its record will begin with. */
export const isStored = ({ recordId: id, histTs }) => !!(id || histTs);

/**
 * `record`: as it stands on the disk, with what the user typed since. `run`: what is done with its file, or what that failed with; its
 * `text` are the words heard so far. The screens read the row's own members, which are made here: a run covers what it is about to
 * change, but once it has failed nothing that is stored.
 */
export function rowOf(record, run = null) {
  const over = hasFailed({ run }) && isStored(record) ? null : run;
  const row = { ...record, ...over, ...over?.text, record, run };
  return { ...row, stage: over?.stage || (row.transcript ? 'labeled' : null) };
}

/** The row with its record changed, or the same one. */
export function withChange(row, change) {
  const record = change(row.record);
  return record === row.record ? row : rowOf(record, row.run);
}

export const hasFailed = ({ run }) => run?.status === 'error';
export const isRunning = ({ run }) => RUNNING.has(run?.status);
const hasBegun = (row) => isRunning(row) && row.run.status !== 'queued';

// ---- finding rows --------------------------------------------------------------------------

/** What a record goes by: it stays when another recording comes under its path. A running job may have no record yet. */
export const recordId = (row) => row?.recordId || row?.file || '';

/** A record is the same one under whatever path it has by now. */
export const sameSource = (a, b) => a.file === b.file || (!!a.recordId && a.recordId === b.recordId);

/**
 * The page calls a row by its `id`, which stays whatever path the record gets. Events have the path or link that jobs go by, or the
 * record.
 */
export const findRow = (jobs, key) => (!key ? undefined
  : jobs.find(({ id }) => id === key) || jobs.find(({ file, recordId: record }) => file === key || record === key));

/** The time that the lists sort by and show. */
export const touchedAt = (row) => row.updatedAt || row.createdAt || 0;

/** A recording that was stopped and isn't complete yet. The next one may run already. */
export const isFinishing = ({ callsRecording, jobs }, row) => row.status === 'recording'
  && (!callsRecording || jobs.some((other) => other.status === 'recording' && other.createdAt > row.createdAt));

/** It failed because a model couldn't be fetched, and starts by itself when one has come. */
export const waitsForModels = ({ run }) => run?.errorCode === 'components';

/** The user changed the row and the change isn't known to be on disk. */
export const hasUnsavedEdit = (row) => !!row.edited && row.saveState !== 'saved';

// ---- lines and speakers --------------------------------------------------------------------

function linesFrom(utterances) {
  return (utterances || [])
    .map(({ start, end, text, speaker }) => ({
      speakerIdx: speaker ?? -1, time: mmss0(start), text: text || '', start: start || 0, end,
    }))
    .sort((a, b) => a.start - b.start);
}

const LINE_GAP_SEC = 1.2;
const TOUCHING_SEC = 0.01;
const LINE_MAX_SEC = 12;

const SENTENCE_END = /^(?!\p{Lu}\.$).*[.!?…][»”“"')\]]*$/u; // no initials
const CLAUSE_END = /[,;:!?…—–-][»”“"')\]]*$/;

/** How many words a line keeps that its last one would make too long: whole sentences, else clauses, else up to the longest pause. */
function wholePart(words) {
  let [clause, pause, longest] = [0, words.length - 1, TOUCHING_SEC];
  for (let count = words.length - 1; count > 0; count -= 1) {
    const [word, next] = [words[count - 1], words[count]];
    if (SENTENCE_END.test(word.text) && !/^\p{Ll}/u.test(next.text)) return count;
    if (CLAUSE_END.test(word.text)) clause ||= count;
    if (next.start - word.end > longest) [longest, pause] = [next.start - word.end, count];
  }
  return clause || pause;
}

/** The words so far as lines, by the back end's rules; the words of an event are all words since the start. */
export function chunkWords(words = []) {
  const lines = [];
  let first = 0;
  const endLine = (end) => {
    const { start } = words[first];
    lines.push({ speakerIdx: -1, time: mmss0(start), text: words.slice(first, end).map(({ text }) => text).join(' '), start });
    first = end;
  };
  for (let i = 1; i < words.length; i += 1) {
    const [previous, { start }] = [words[i - 1], words[i]];
    if (start - previous.start > LINE_GAP_SEC && !(start - previous.end <= TOUCHING_SEC)) endLine(i);
    while (first < i && start - words[first].start > LINE_MAX_SEC) endLine(first + wholePart(words.slice(first, i + 1)));
  }
  if (words.length) endLine(words.length);
  return lines;
}

const speakersFrom = (names) => (names || [])
  .map((name, i) => ({ name, color: SPEAKER_COLORS[i % SPEAKER_COLORS.length] }));

/** The lines as the back end stores them; a line without an end lasts until the next one. */
export function utterancesOf(row) {
  const lines = row.transcript || [];
  return lines.map((line, i) => ({
    start: line.start || 0,
    end: line.end ?? (lines[i + 1] ? lines[i + 1].start : row.durationSec || line.start) ?? 0,
    speaker: line.speakerIdx >= 0 ? line.speakerIdx : null,
    text: line.text,
  }));
}

// ---- rows of running jobs ------------------------------------------------------------------

/** The run of a file that waits, as the back end tells it. */
export const waitingRun = ({ mode = 'transcribe', awaits, batch, num_speakers: numSpeakers }) => (
  { status: 'queued', mode, awaits, ...(batch && { batchId: batch }), ...(numSpeakers !== undefined && { numSpeakers }) });

/** The row of a file that has no record yet. */
function newRow(key, run, name) {
  const record = {
    id: `${key}#${Date.now()}`, file: key, name: name || basename(key), model: '', lang: LANGUAGES.auto,
    speakers: [], speakerCount: 0, numSpeakers: 0, transcript: null, createdAt: Date.now(), updatedAt: null, ...VIEW_DEFAULTS,
  };
  return rowOf(record, { mode: 'transcribe', updatedAt: null, ...run });
}

// Files found by the folder watch, recordings whose text had to wait and what goes on from the last time collect in the
// history; what the user opens himself is followed. A record that is transcribed anew was on the screen when he asked.
const staysPut = (state, prior, source) => source === 'queued'
  || /^(watch|resume|оборванный созвон)/.test(prior?.queuedFrom || '')
  || (state.screen !== 'home' && !!prior?.histTs);

/** The user left the file that was shown to him, or reads it: the next one of its run must not take him away. */
function isElsewhere({ screen, activeJobId, followedJobId, jobs }) {
  if (!followedJobId) return false;
  return screen !== 'job' || activeJobId !== followedJobId || !!jobs.find((row) => row.id === activeJobId)?.transcript;
}

/** State patch that makes or changes the row of a job and decides whether the screen follows it. */
export function upsertJobPatch(state, key, name, patch, source) {
  const prior = findRow(state.jobs, key);
  const row = prior ? rowOf(prior.record, { ...(isRunning(prior) && prior.run), ...patch }) : newRow(key, patch, name);
  const jobs = prior ? state.jobs.map((each) => (each === prior ? row : each)) : [...state.jobs, row];
  // Some files wait for days, for their disk say: those that are given meanwhile are another run.
  const isSameRun = prior?.status === 'queued' || state.jobs.some(hasBegun);
  const followedJobId = isSameRun ? state.followedJobId : null;
  if (staysPut(state, prior, source) || isElsewhere({ ...state, followedJobId })) return { jobs, followedJobId };
  // Who reads a record of the history is elsewhere from the beginning.
  if (state.screen === 'job' && state.jobBackTo === 'history') return { jobs, followedJobId: row.id };
  return { jobs, activeJobId: row.id, followedJobId: row.id, screen: 'job', jobBackTo: 'home' };
}

/** The list after a job was called off: a record stays, other rows go. */
export function withoutJob(jobs, key) {
  const row = findRow(jobs, key);
  return jobs.flatMap((each) => (each !== row ? each : isStored(row) ? rowOf(row.record) : []));
}

export function textOf(payload) {
  const speakers = speakersFrom(payload.names);
  return {
    transcript: linesFrom(payload.utterances), speakers, speakerCount: speakers.length,
    ...(payload.duration_sec ? { audioDuration: mmss(payload.duration_sec), durationSec: payload.duration_sec } : {}),
  };
}

/** What a run has heard is on the disk: from now on it is the record's text, which the user may correct while the run goes on. */
export function withSavedText({ record, run }, { created_at: createdAt, record_id: id }) {
  const histTs = createdAt || record.histTs || null;
  const saved = {
    ...record, ...run?.text, numSpeakers: run?.numSpeakers ?? record.numSpeakers, histTs, recordId: id || record.recordId || '', status: 'done',
    mode: recordMode({ compressed: record.compressedPath }), updatedAt: record.updatedAt || histTs * 1000,
  };
  return rowOf(saved, run && { ...run, text: null, stage: null });
}

/** How long a job took and how many times faster than real time that is. */
export function timing(payload, fallback = {}) {
  const { elapsed_sec: elapsed, duration_sec: duration } = payload;
  if (!elapsed) {
    return { transcribeTime: fallback.transcribeTime ?? null, speedFactor: fallback.speedFactor ?? null };
  }
  return {
    transcribeTime: mmss(elapsed),
    speedFactor: duration ? `${(duration / elapsed).toFixed(1).replace(/\.0$/, '')}x` : fallback.speedFactor ?? null,
  };
}

function compressionOf(payload, row) {
  const has = (field) => Object.hasOwn(payload, field);
  const take = (field, old) => (has(field) ? payload[field] : old ?? null);
  const compressedPath = take('compressed', row.compressedPath);
  const compressedBytes = payload.compressed_bytes ?? row.compressedBytes ?? null;
  const sourceBytes = payload.compressed_source_bytes ?? row.compressSourceBytes ?? null;
  return {
    savedMd: take('saved_md', row.savedMd),
    appMd: take('app_md', row.appMd),
    compressedPath,
    compressedBytes,
    compressedInfo: fmtBytes(compressedBytes),
    compressSourceBytes: sourceBytes,
    compressSourceInfo: fmtBytes(sourceBytes),
    compressTech: payload.compress_tech ?? row.compressTech ?? null,
    compressSpeed: payload.compress_speed ? speedLabel(payload.compress_speed) : row.compressSpeed ?? null,
  };
}

const speedLabel = (factor) => (typeof factor === 'number' ? `${decimal(factor.toFixed(1))}x реального времени` : factor);

/** What the user gave a record that stands so far down in the history that the list didn't have it. */
const ownOf = (record, run, { title, ai, num_speakers: count }) => ({
  ...(title && !record.customTitle ? { name: title, customTitle: title, defaultName: record.defaultName || record.name } : {}),
  ai: record.ai || ai || null,
  numSpeakers: run?.numSpeakers ?? (record.numSpeakers || count || 0),
});

/** A finished job's record; what the user changed since the text came stays. */
export function doneRow({ record, run }, payload) {
  const { transcript, speakers, speakerCount } = textOf(payload);
  const text = record.edited ? {} : { ...(transcript.length ? { transcript } : {}), speakers, speakerCount };
  const compression = compressionOf(payload, record);
  return rowOf({
    ...record, ...text, ...ownOf(record, run, payload), ...compression, ...timing(payload, record),
    // It stands where the next start will find it: a recording that is transcribed anew stays on its day.
    status: 'done', updatedAt: (payload.updated_at || payload.created_at) * 1000 || Date.now(),
    histTs: payload.created_at ?? record.histTs ?? null, createdAt: payload.created_at * 1000 || record.createdAt,
    recordId: payload.record_id || record.recordId || '', model: payload.model || record.model || '',
    mode: recordMode({ ...payload, compressed: compression.compressedPath }), batchId: run?.batchId || record.batchId,
    durationSec: payload.duration_sec || record.durationSec || 0,
    audioDuration: payload.duration_sec ? mmss(payload.duration_sec) : record.audioDuration,
    link: payload.link || record.link || '',
  });
}

/** A recording that waits for a model hasn't failed. */
export function failedRow({ record, run }, message, code) {
  if (record.textPending && code === 'components') return rowOf(record);
  const mode = run?.backendStage === 'compress' ? 'compress' : run?.mode;  // another try: a text that is saved stays
  return rowOf(record, {
    ...run, mode, status: 'error', error: message, errorCode: code || '', updatedAt: Date.now(), backendStage: null, stageLabel: '',
  });
}

/** One more phrase of a call that is being recorded. */
export function liveLinePatch(row, { side, text, at, end }) {
  const line = { speakerIdx: side === 'me' ? 0 : 1, time: mmss0(at), text, start: at || 0, end: end || at || 0 };
  const transcript = [...(row.transcript || []), line].slice(-LIVE_CALL_MAX_LINES);
  const speakers = row.speakers && row.speakers.length ? row.speakers : LIVE_CALL_SPEAKERS;
  return { transcript, speakers, speakerCount: speakers.length };
}

// ---- rows of the history -------------------------------------------------------------------

/** Of a record, by type; as `src/record_files/members.cpp` has them. */
export const MEMBERS = {
  string: ['key', 'record_id', 'file', 'kind', 'title', 'text', 'model', 'lang', 'video', 'video_mode', 'call_app', 'call_exe', 'target_app',
    'target_exe', 'saved_md', 'app_md', 'compressed', 'compress_tech', 'link', 'video_error'],
  number: ['created_at', 'updated_at', 'duration_sec', 'elapsed_sec', 'num_speakers', 'words', 'wpm', 'video_offset_ms',
    'batch', 'compressed_bytes', 'compressed_source_bytes'],
};
const LINE_MEMBERS = { string: ['text'], number: ['start', 'end', 'speaker'] };

function typed(object, members) {
  const odd = Object.entries(members).flatMap(([type, names]) => names
    .filter((name) => (object[name] ?? null) !== null && typeof object[name] !== type));
  return odd.length ? Object.fromEntries(Object.entries(object).filter(([name]) => !odd.includes(name))) : object;
}

/** Anybody may have written the file: a member of another type counts as absent. */
const soundRecord = (record) => ({
  ...typed(record, MEMBERS),
  utterances: asList(record.utterances).filter(isRecord).map((line) => typed(line, LINE_MEMBERS)),
  names: asList(record.names).map((name, i) => (typeof name === 'string' ? name : `Спикер ${i + 1}`)),
});

/** The rows of stored records, newest first; what is no record costs only its own row. */
export const historyRows = (records) => newestPerSource(asList(records).filter(isRecord)
  .map((record) => historyRow(record)).filter((row) => row.file));

const isScreenRecording = (record) => record.kind === 'call' && !!record.video_mode
  && (record.video_call === false
    || (record.video_call === undefined && ['Экран', 'Область'].includes(record.call_app)));

function screenRecName({ video_mode: mode, call_app: app }) {
  if (mode === 'region') return 'Запись области';
  if (app === 'Окно') return 'Запись окна';  // a Wayland desktop doesn't tell whose it is
  return mode === 'window' && app && app !== 'Экран' ? `Запись окна · ${app}` : 'Запись экрана';
}

function defaultRecordName(record) {
  if (isScreenRecording(record)) return screenRecName(record);
  if (record.kind !== 'call') return basename(record.file || record.key);
  return record.call_app && record.call_app !== 'Созвон' ? `Созвон в ${record.call_app}` : 'Созвон';
}

function recordMode(record) {
  if (record.compress_only) return 'compress';
  return record.compressed ? 'both' : 'transcribe';
}

function timesOf(record) {
  const histTs = record.created_at ?? null;
  const createdAt = histTs ? histTs * 1000 : Date.now();
  return { histTs, createdAt, updatedAt: record.updated_at ? record.updated_at * 1000 : createdAt };
}

const durationOf = ({ duration_sec: seconds }) => ({ durationSec: seconds || 0, audioDuration: seconds ? mmss(seconds) : '' });

function dictationRecord(record) {
  const defaultName = record.target_app || 'Диктовка';
  return {
    id: `${record.key}#${record.created_at || 0}`, file: record.key, recordId: record.record_id || '', kind: 'dictation', batchId: record.batch || null,
    name: (record.title || '').trim() || defaultName, defaultName, customTitle: record.title || '',
    dictationText: String(record.text || ''), targetApp: record.target_app || '', targetExe: record.target_exe || '',
    words: record.words || 0, wpm: record.wpm || 0, inserted: record.inserted !== false,
    mode: 'transcribe', status: 'done', speakers: [], speakerCount: 0, transcript: null,
    ...durationOf(record), ...timing(record), ...timesOf(record), ...VIEW_DEFAULTS,
  };
}

export const historyRow = (stored) => rowOf(recordOf(soundRecord(stored)));

function recordOf(record) {
  if (record.kind === 'dictation') return dictationRecord(record);
  const key = record.key || record.file;
  const defaultName = defaultRecordName(record);
  const transcript = linesFrom(record.utterances);
  const speakers = speakersFrom(record.names);
  return {
    id: `${key}#${record.created_at || 0}`, file: key, recordId: record.record_id || '', batchId: record.batch || null,
    ...timesOf(record), name: (record.title || '').trim() || defaultName, defaultName, customTitle: record.title || '',
    numSpeakers: record.num_speakers >= 1 ? record.num_speakers : 0,
    ...videoOf(record),
    link: record.link || '', kind: record.kind || 'file', callApp: record.call_app || '', callExe: record.call_exe || '',
    recording: !!record.in_progress, interrupted: !!record.interrupted, textPending: !!record.text_pending,
    status: record.in_progress ? 'recording' : 'done', mode: recordMode(record),
    model: record.model || '',
    lang: Object.hasOwn(LANGUAGES, record.lang) ? LANGUAGES[record.lang] : LANGUAGES.auto,
    ai: record.ai && typeof record.ai === 'object' ? record.ai : null, aiMode: 'transcript',
    transcript: transcript.length ? transcript : null,
    speakers, speakerCount: speakers.length,
    ...durationOf(record), ...compressionOf(record, {}), ...timing(record), ...VIEW_DEFAULTS,
  };
}

function videoOf(record) {
  return {
    videoPath: record.video || null, videoMode: record.video_mode || null,
    videoByButton: isScreenRecording(record),
    videoOffsetSec: record.video_offset_ms > 0 ? record.video_offset_ms / 1000 : 0,
    hasVideo: !!record.video, videoPending: !record.video && !!record.video_pending && !record.video_error,
    videoTrouble: !record.video && record.video_error ? (record.video_pending ? 'waits' : 'failed') : null,
    videoError: record.video_error || '',
  };
}

// ---- merging what is read from disk --------------------------------------------------------

/** The newest record of each source; `rows` come newest first. */
export const newestPerSource = (rows) => {
  const seen = new Set();
  return rows.filter((row) => !seen.has(row.file) && seen.add(row.file));
};

// What belongs to the view and not to the record.
const viewOf = ({ viewMode, aiMode, aiChatInput }) => ({ viewMode, aiMode, aiChatInput });

// What he has typed and isn't on the disk yet.
const typedIn = ({ transcript, speakers, speakerCount, numSpeakers, edited, saveState }) => (
  { transcript, speakers, speakerCount, numSpeakers, edited, saveState });

/** A run that the list had before its record, as after a start: it stands where that does. */
const runOver = ({ updatedAt }, run) => run && { ...run, updatedAt };

/**
 * A loaded row as it should look now that its record was read again. `seen` is the row as it was when
 * the reading began: a row changed since then, or with an edit not yet on disk, is newer than the file.
 */
export function refreshedRow(row, { record: read }, seen) {
  const { record, run } = row;
  const fresh = { ...read, id: record.id };  // the screen that shows the row knows it by that
  if (!isStored(record)) return rowOf(fresh, fresh.textPending && waitsForModels(row) ? null : runOver(fresh, run));
  if (record.recording && fresh.recording) return row;  // its lines come to the disk at its end
  const untouched = seen && ['transcript', 'speakers', 'name', 'ai'].every((member) => seen.record[member] === record[member]);
  if (!untouched || hasUnsavedEdit(record) || (record.histTs || 0) > (fresh.histTs || 0)) return row;
  return rowOf({ ...fresh, ...viewOf(record) }, run);
}

/** A record announced again (its video is ready, say) looks as it did to who works on it, with what he typed meanwhile. */
function carryEdits(fresh, { record: old }) {
  if (old.recording) return fresh;
  return { ...fresh, ...viewOf(old), ...(hasUnsavedEdit(old) && typedIn(old)) };
}

/**
 * The state with a record that is new, has changed or lies under another path now: it has one row, which whoever reads it stays
 * with. What is in work on its file goes on over it; what is in work on the file that it had before, without it.
 */
export function withRecord(state, { record }) {
  const old = state.jobs.filter((row) => sameSource(row, record));
  const busy = old.find(isRunning);
  const isLeft = !!busy && busy.file !== record.file;
  const { id } = old.find((each) => each.id === state.activeJobId) || busy || old[0] || record;
  const row = rowOf({ ...old.reduce(carryEdits, record), id }, !isLeft && busy ? runOver(record, busy.run) : null);
  const left = isLeft ? [newRow(busy.file, busy.run)] : [];
  const follow = (shown) => (old.some((each) => each.id === shown) ? id : shown);
  return {
    ...state,
    jobs: [row, ...left, ...state.jobs.filter((job) => !old.includes(job))],
    activeJobId: follow(state.activeJobId), followedJobId: follow(state.followedJobId),
  };
}

// ---- export --------------------------------------------------------------------------------

const MEDIA = new Set([...VIDEO_EXTS, ...AUDIO_EXTS]);
const LONGEST_STEM = 200;  // bytes: a name has 255, with what is added to it

const firstBytes = (text, count) => new TextDecoder().decode(new TextEncoder().encode(text).subarray(0, count)).replace(/\uFFFD$/, '');

/** A file name to propose: without a media extension, not too long, nor hidden by a dot, and with nothing that sticks and others refuse. */
export function exportStem(name) {
  const text = String(name || '').trim();
  const ext = /\.([^.]+)$/.exec(text);
  const stem = ext && MEDIA.has(ext[1].toLowerCase()) ? text.slice(0, ext.index) : text;
  const usable = firstBytes(stem, LONGEST_STEM).replace(/[<>"?*]/g, '').replace(/[:/\\|\u0000-\u001f\u007f]/g, '-');
  return usable.replace(/^[. ]+/, '').trim() || 'transcript';
}

/** Beside the user's own source; recordings and the sound of links lie in folders of the program, which it clears. */
export function exportFolder({ kind = 'file', file, link }) {
  const isOwn = kind === 'file' && !link && file?.startsWith('/');
  return isOwn ? file.slice(0, file.lastIndexOf('/') + 1) : '';
}
