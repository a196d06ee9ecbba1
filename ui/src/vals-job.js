// Values of the record screen: its header, text, player, work in progress and side panel.
import { MAX_SPEAKERS } from './app/speakers.js';
import { hasFailed, isFinishing, isRunning, isStored, waitsForModels } from './backend/rows.js';
import { basename, capFirst, clockLabel, fmtDuration, fmtTime, homePath, plural, sentence } from './format.js';
import { activeModelShortLabel, shortModelLabel, speechModelOptions } from './speech-models.js';
import { jobAiVals } from './vals-job-ai.js';
import { videoVals } from './vals-video.js';
import { SPEAKER_COLORS } from './styles.js';
import { isVideoPath } from './util.js';

const LANES = SPEAKER_COLORS.length;
// Stretches of one voice nearer than this share of the record look like one on the map.
const MAP_GAP = 0.003;
const NO_LINES = [];

const isLink = (job) => /^https?:/i.test(job.file);
const clock = (seconds) => clockLabel((seconds || 0) * 1000);

/** The number of a speaker's colour; -1 is nobody's. */
export const hueNumber = (speaker) => SPEAKER_COLORS.indexOf(speaker?.color);

/** A speaker's colour as the hue the style sheets take; nobody's lines are neutral. */
export function hueOf(speaker) {
  const hue = hueNumber(speaker);
  return hue < 0 ? 'var(--w)' : `var(--s${hue})`;
}

// ---- who talks when --------------------------------------------------------------------------

/** How long each voice speaks and in which stretches, as shares of the whole; -1 is nobody's. */
export function talkOf(lines, length) {
  const voices = new Map();
  lines.forEach((line, i) => {
    const start = line.start || 0;
    // A line without an end lasts until the next one.
    const end = line.end > start ? line.end : lines[i + 1]?.start ?? length;
    const speaker = line.speakerIdx >= 0 ? line.speakerIdx : -1;
    const voice = voices.get(speaker) || { seconds: 0, lines: 0, spans: [] };
    voices.set(speaker, voice);
    voice.seconds += Math.max(0, end - start);
    voice.lines += 1;
    if (!(length > 0)) return;
    const last = voice.spans.at(-1);
    if (last && start / length - last.to < MAP_GAP) last.to = Math.max(last.to, Math.min(1, end / length));
    else voice.spans.push({ from: Math.min(1, start / length), to: Math.min(1, end / length) });
  });
  return voices;
}

const talks = new WeakMap();

/** The same, counted once for a text: every render asks, and a long record has thousands of lines. */
function knownTalk(lines, length) {
  const known = talks.get(lines);
  if (known?.length === length) return known.voices;
  const voices = talkOf(lines, length);
  talks.set(lines, { length, voices });
  return voices;
}

/** The talk map's lanes; from the seventh voice on they repeat like the colours. */
export function lanesOf(voices, speakers) {
  const lanes = speakers.slice(0, LANES).map((speaker) => ({ hue: hueOf(speaker), spans: [] }));
  speakers.forEach((_, i) => lanes[i % LANES].spans.push(...(voices.get(i)?.spans || [])));
  return lanes;
}

// ---- what kind of record stands here ---------------------------------------------------------

function situation(job) {
  const lines = job.transcript || NO_LINES;
  const busy = isRunning(job);
  const live = job.status === 'recording';
  const failed = job.status === 'error';
  const hasText = lines.length > 0;
  return {
    lines,
    hasText,
    busy,
    live,
    failed,
    done: job.status === 'done',
    onlyVideo: job.mode === 'compress' && !hasText,
    // Names end the recognition; a compression may still run behind them.
    editable: hasText && !live && !failed && (!busy || job.stage === 'labeled'),
  };
}

// ---- header ----------------------------------------------------------------------------------

const recordingWords = (state, job) => (isFinishing(state, job) ? 'Запись остановлена'
  : state.callsPaused ? 'Запись на паузе' : 'Идёт запись');
const RUNNING_FACT = { download: 'Идёт скачивание', compress: 'Идёт сжатие' };

function headFacts(app, job, { busy, live, failed, hasText, onlyVideo, editable }) {
  const length = fmtDuration(job.durationSec, job.audioDuration);
  if (live) return [recordingWords(app.state, job), job.callApp];
  if (failed && !hasText) return [isLink(job) ? 'Ссылка' : 'Файл', isLink(job) ? 'Не скачалось' : 'Не обработано'];
  if (busy && !editable) {
    const state = { queued: 'В очереди', cancelling: 'Отмена…' }[job.status]
      || RUNNING_FACT[job.backendStage] || (job.mode === 'compress' ? RUNNING_FACT.compress : 'Идёт расшифровка');
    return [state, length, !onlyVideo && modelOf(app.state, job)];
  }
  const at = new Date(job.createdAt);
  return [
    `${app.historyDayLabel(at)}, ${fmtTime(at)}`,
    job.textPending && hasText && 'Часть не распозналась',
    length,
    job.kind === 'call' && job.callApp,
    ...(onlyVideo ? ['Сжатие'] : [
      job.speakerCount > 0 && plural(job.speakerCount, 'голос', 'голоса', 'голосов'),
      job.kind !== 'call' && modelOf(app.state, job),
    ]),
  ];
}

const SAVE_STATES = {
  saving: { label: 'Сохраняю…', icon: 'i-spinner', spins: true },
  saved: { label: 'Сохранено', icon: 'i-check' },
  error: { label: 'Не сохранилось', icon: 'i-alert', bad: true },
};

function saveOf(job, { editable }) {
  if (!editable) return null;
  return SAVE_STATES[job.saveState] || (job.histTs ? SAVE_STATES.saved : null);
}

function findVals(app, { findQuery, findIndex }, { hasText, busy, live }) {
  if (!hasText || busy || live) return null;
  const matches = app.findActiveMatches();
  const at = Math.min(findIndex || 0, Math.max(0, matches.length - 1));
  return {
    query: findQuery || '',
    matches,
    current: matches[at] || null,
    countLabel: matches.length ? `${at + 1} из ${matches.length}` : 'Нет',
  };
}

// ---- player ----------------------------------------------------------------------------------

function playerVals(app, job, { lines, hasText }) {
  const length = app.jobDuration(job);
  const speakers = job.speakers || [];
  return {
    length,
    endLabel: fmtDuration(length),
    voices: hasText && speakers.length ? knownTalk(lines, length) : null,
    speakers,
    canStep: hasText,
    canOpen: hasText && (!!job.videoPath || isVideoPath(job.compressedPath || job.file || job.name)),
  };
}

// ---- work in progress ------------------------------------------------------------------------

const WAIT_NOTES = {
  disk: 'Файла нет на месте. Начнём сами, когда он появится.',
  whole_file: 'Другая программа ещё записывает файл. Начнём сами, когда он будет готов.',
};

/** Whether the run brings speakers: those of a call are known by its sides. */
const bringsSpeakers = ({ diarizeOn }, job) => job.mode !== 'compress'
  && (diarizeOn || job.kind === 'call' || job.mode === 'speakers' || job.backendStage === 'speakers');

function workNote(state, job, { hasText, editable }) {
  const { callsVideo, callsRecording, callsPaused } = state;
  if (job.status === 'queued') {
    return WAIT_NOTES[job.awaits] || 'Начнём сами, когда дойдёт очередь.';
  }
  if (job.status === 'cancelling') return 'Останавливаем работу.';
  if (job.backendStage === 'download') return 'Расшифровка начнётся сама.';
  if (job.backendStage === 'compress' && callsVideo) return 'Ждёт, пока идёт запись видео, и продолжится само.';
  if (job.backendStage === 'asr' && callsRecording && !callsPaused) return 'Пока идёт запись, уступаем ей и продвигаемся медленнее.';
  if (editable) return 'Текст уже можно читать и править.';
  if (job.mode === 'compress') return 'Когда закончим, здесь будет результат.';
  return `Текст ${hasText ? 'появляется' : 'появится'} по ходу.${bringsSpeakers(state, job) ? ' Имена — в конце.' : ''}`;
}

function workVals(app, job, kind, v) {
  if (isFinishing(app.state, job)) {
    return { pct: 0, title: recordingWords(app.state, job), note: 'Собираем расшифровку. Имена появятся вместе с ней.' };
  }
  if (kind.live) {
    return {
      recording: true,
      title: `${recordingWords(app.state, job)} · ${v.callsHeaderTime}`,
      note: 'Черновик. Имена появятся, когда запись закончится.',
      onStop: app.stopCallRecording,
    };
  }
  if (!kind.busy) return null;
  const queued = job.status === 'queued';
  return {
    pct: queued ? 0 : app.historyRowVM(job).progressPct,
    showPct: !queued && !job.unmeasured,
    title: { queued: 'В очереди', cancelling: 'Отмена…' }[job.status] || job.stageLabel || 'Обрабатываем…',
    note: workNote(app.state, job, kind),
    cancelling: job.status === 'cancelling',
    onStop: app.cancelActiveJob,
  };
}

/** The sound behind a link isn't kept for long, its record is. */
function soundVals(app, job) {
  const key = job.file;
  const fetched = app.state.soundsFetched[key];
  if (fetched) {
    return {
      pct: Math.round(fetched.pct), showPct: fetched.pct > 0, title: fetched.note || 'Скачиваем звук…', note: 'Текст можно читать и править.',
      onStop: () => app.backend.cancelJob(key),
    };
  }
  return app.player.state.gone && job.link ? { onFetch: () => app.backend.fetchSound(key) } : null;
}

// The stages of the back end that belong to each step.
const STEPS = {
  download: { name: 'Скачивание', stages: ['download'] },
  prepare: { name: 'Подготовка', stages: ['models', 'audio'] },
  text: { name: 'Расшифровка', stages: ['asr'] },
  speakers: { name: 'Спикеры', stages: ['speakers'] },
  compress: { name: 'Сжатие видео', stages: ['compress'] },
};

/** The steps of a job with the one that runs now; a job that waits has none. */
export function stepsOf(job, pct, withSpeakers) {
  const keys = [
    isLink(job) && 'download',
    'prepare',
    job.mode !== 'compress' && 'text',
    withSpeakers && 'speakers',
    ['both', 'compress'].includes(job.mode) && 'compress',
  ].filter(Boolean);
  const now = job.status === 'queued' ? -1
    : Math.max(0, keys.findIndex((key) => STEPS[key].stages.includes(job.backendStage)));
  return keys.map((key, i) => ({
    key, number: i + 1, name: STEPS[key].name, done: i < now, active: i === now,
    pct: i !== now ? 0 : job.unmeasured ? null : pct, // null: nobody knows
  }));
}

// ---- what went wrong -------------------------------------------------------------------------

function failVals(app, job) {
  const { error, errorCode } = job.run;
  if (errorCode === 'youtube_bot') {
    return {
      title: 'Сайт просит войти',
      text: 'Видео отдают только после входа. Войдите один раз — и скачивание продолжится само.',
      mainLabel: 'Войти и продолжить',
      onMain: app.loginYoutube,
    };
  }
  if (waitsForModels(job)) {
    return {
      title: 'Файл ждёт модели',
      text: `${capFirst(error)}. Когда модели скачаются, расшифровка начнётся сама.`,
      mainLabel: 'Повторить',
      onMain: app.retryActiveJob,
      hideLabel: 'Отменить',
    };
  }
  const link = isLink(job);
  return {
    title: link ? 'Не удалось скачать' : 'Не удалось обработать',
    text: sentence(error || 'Работа прервалась. Попробуйте ещё раз.'),
    mainLabel: 'Повторить',
    onMain: link ? () => app.backend.retryUrl(job.file) : app.retryActiveJob,
  };
}

// ---- side panel ------------------------------------------------------------------------------

function speakerRows(app, job, { lines }, length) {
  const voices = knownTalk(lines, length);
  // Of what was said: pauses are nobody's.
  const whole = [...voices.values()].reduce((sum, voice) => sum + voice.seconds, 0) || 1;
  return (job.speakers || []).map((speaker, index) => {
    const seconds = voices.get(index)?.seconds || 0;
    const share = Math.round((seconds / whole) * 100);
    return {
      index, name: speaker.name, hue: hueOf(speaker), share, label: `${clock(seconds)} · ${share}%`,
      speaks: voices.has(index),
      onJump: app.jumpToSpeakerLine(job.id, index),
      onDelete: (e) => e.detail < 2 && app.deleteSpeaker(job.id, index),  // the second click would mean the next one
    };
  });
}

function voiceCountVals(app, job) {
  const count = job.numSpeakers || 0;
  const label = (n) => (n ? String(n) : 'Авто');
  return {
    label: label(count),
    fewest: count === 0,
    most: count === MAX_SPEAKERS,
    options: Array.from({ length: MAX_SPEAKERS + 1 }, (_, n) => ({
      key: n,
      label: n ? plural(n, 'голос', 'голоса', 'голосов') : 'Определить автоматически',
      on: n === count,
      onClick: () => {
        app.closeAnchored();
        app.setNumSpeakers(n);
      },
    })),
  };
}

const TABS = [
  { key: 'speakers', label: 'Спикеры' }, { key: 'summary', label: 'Конспект', needsText: true },
  { key: 'chat', label: 'Чат', needsText: true }, { key: 'export', label: 'Экспорт' },
];

function tabVals(app, job, { hasText }) {
  const wanted = hasText && ['summary', 'chat'].includes(job.aiMode) ? job.aiMode : app.jobSidebarTab;
  return TABS.map(({ key, label, needsText }) => ({
    key,
    label,
    on: key === wanted,
    disabled: !!needsText && !hasText,
    onClick: () => {
      if (!needsText) app.setJobTab(key);
      app.setAiMode(needsText ? key : 'transcript');
    },
  }));
}

const folderOf = (path) => homePath(path).replace(/[/\\][^/\\]*$/, '');

function fileVals(job) {
  const folder = folderOf(job.videoPath || job.file);
  return [
    ['Исходник', job.compressSourceInfo], ['Сжатая копия', job.compressedInfo], ['Кодек', job.compressTech],
  ].filter(([, value]) => value).concat(job.link ? [['Ссылка', job.link]] : folder && !isLink(job) ? [['Папка', folder]] : []);
}

const EXPORTS = [
  ['txt', 'TXT', 'Текст', 'для письма или документа'], ['md', 'MD', 'Markdown', 'для заметок и базы знаний'],
  ['srt', 'SRT', 'Субтитры', 'для видео'], ['summary-md', 'MD', 'Только конспект', 'без расшифровки'],
];

const exportVals = (app, job, { hasText }) => EXPORTS
  .filter(([format]) => (format === 'summary-md' ? job.ai?.summary?.text?.trim() : hasText))
  .map(([format, ext, label, hint]) => ({ format, ext, label, hint, onClick: () => app.exportTranscript(format) }));

function resultVals(job) {
  const { compressedBytes: now, compressSourceBytes: before } = job;
  const [codec, encoder] = String(job.compressTech || '').split(' · ');
  return {
    now: job.compressedInfo || '',
    before: job.compressSourceInfo ? `было ${job.compressSourceInfo}` : '',
    share: now && before ? Math.min(100, (now / before) * 100) : null,
    facts: [
      ['Кодек', codec], ['Скорость', job.compressSpeed], ['Сжимал', encoder === 'CPU' ? 'процессор' : encoder],
      ['Файл', basename(job.compressedPath)],
    ].filter(([, value]) => value),
  };
}

// ---- the whole screen ------------------------------------------------------------------------

/** What a record was transcribed by; until it is, what is about to do it. */
const modelOf = ({ backendModels }, { model }) => shortModelLabel(backendModels, model || backendModels.find(({ active }) => active)?.repo || '');

/** A recording's video, or the video that a finished record was made from. */
const canEditVideo = (job, { busy, live }) => !busy && !live
  && (!!job.videoPath || (job.status === 'done' && !isLink(job) && isVideoPath(job.file)));

/** Its video isn't there, only the sound: a picture would stay black. */
const isOnlyHeard = ({ videoPath, file }, { path }) => !!videoPath && path === file;

export function buildJobVals(app, state, job, v) {
  if (!job) return {};
  const kind = situation(job);
  const length = app.jobDuration(job);
  const talkLength = kind.live ? state.callsElapsed : length;
  const orphans = knownTalk(kind.lines, talkLength).get(-1)?.lines || 0;
  const hasVideo = canEditVideo(job, kind);
  const showsVideo = hasVideo && job.aiMode === 'video';
  return {
    ...jobAiVals(app, state, job, kind.lines),
    jobKind: kind,
    jobName: job.name,
    jobFacts: headFacts(app, job, kind).filter(Boolean),
    jobCanRename: kind.done,
    jobSave: showsVideo ? SAVE_STATES[app.videoEd.vEd.save] : saveOf(job, kind),
    jobFind: findVals(app, state, kind),
    jobVideoTab: hasVideo ? showsVideo : null,
    jobPlaysHere: !app.player.state.gone && !isOnlyHeard(job, app.player.state)
      && ((job.mode === 'compress' && job.status === 'done' && !app.player.state.floating) || hasVideo),
    jobPlayer: kind.done ? playerVals(app, job, kind) : null,
    jobWork: workVals(app, job, kind, v),
    jobSound: kind.busy ? null : soundVals(app, job),
    jobSteps: kind.busy && !kind.editable ? stepsOf(job, app.historyRowVM(job).progressPct, bringsSpeakers(state, job)) : null,
    jobFail: hasFailed(job) ? { ...failVals(app, job), onHide: isStored(job) && (() => app.hideFailure(job)) } : null,
    jobResult: kind.onlyVideo && kind.done ? resultVals(job) : null,
    jobTabs: tabVals(app, job, kind),
    jobSpeakers: speakerRows(app, job, kind, talkLength),
    jobOrphans: orphans ? plural(orphans, 'реплика', 'реплики', 'реплик') : '',
    jobVoices: voiceCountVals(app, job),
    jobExports: exportVals(app, job, kind),
    jobFiles: fileVals(job),
    jobModelOptions: speechModelOptions(app, app.redoActiveJobWithModel),
    jobModel: activeModelShortLabel(state),
    ...(showsVideo && videoVals(app)),
  };
}
