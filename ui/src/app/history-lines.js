// What a line of the record list shows, and its menu.
import { hasFailed, isFinishing, isRunning, touchedAt, waitsForModels } from '../backend/rows.js';
import { basename, fmtTime, joined, mmss0, plural } from '../format.js';
import { programLook } from '../styles.js';

const PREVIEW_LINES = 5;
const PREVIEW_LENGTH = 400;

const PHASES = {
  models: 'Подготовка', download: 'Скачивание', audio: 'Подготовка', asr: 'Расшифровка', speakers: 'Спикеры',
  compress: 'Сжатие',
};
const MODES = { transcribe: 'Перевод в текст', compress: 'Сжатие', both: 'Перевод в текст · Сжатие' };

const AWAITS = { disk: 'Ждёт диска', whole_file: 'Ещё записывается' };

const voices = (n) => plural(n, 'голос', 'голоса', 'голосов');

/** What a running job does now and how far it is, in percent. */
export function jobPhase(row) {
  const stage = row.backendStage || (row.mode === 'compress' ? 'compress' : 'asr');
  return { phase: Object.hasOwn(PHASES, stage) ? PHASES[stage] : 'Обработка', pct: row.progress || 0 };
}

const folders = (path, count) => path.split('/').slice(1, -1).slice(-count).join('/');

/** By file: the fewest folders around it that tell it from the others. */
function apart(files) {
  const found = new Map();
  const deepest = Math.max(...files.map((file) => file.split('/').length));
  for (let count = 1, alike = files; alike.length && count < deepest; count += 1) {
    const times = new Map();
    for (const file of alike) times.set(folders(file, count), (times.get(folders(file, count)) || 0) + 1);
    for (const file of alike) if (times.get(folders(file, count)) === 1) found.set(file, folders(file, count));
    alike = alike.filter((file) => !found.has(file));
  }
  return found;
}

const namesakes = new WeakMap();  // of each list of records: every line asks, and lists are long

function foldersOfNamesakes(jobs) {
  if (!namesakes.has(jobs)) {
    const files = new Map();
    for (const { name, file, link } of jobs) if (file?.startsWith('/') && !link) files.set(name, (files.get(name) || new Set()).add(file));
    namesakes.set(jobs, new Map([...files].filter(([, { size }]) => size > 1).map(([name, each]) => [name, apart([...each])])));
  }
  return namesakes.get(jobs);
}

export const historyLines = {
  /** Recorders name their files alike: the folders that tell this one from others of its name, if there are any. */
  folderAmongNamesakes({ name, file }) {
    return foldersOfNamesakes(this.state.jobs).get(name)?.get(file) || '';
  },

  historyRowVM(row) {
    if (row.kind === 'dictation') return this.dictationRowVM(row);
    const isCall = row.kind === 'call';
    const finishes = isFinishing(this.state, row);
    const isRecording = isCall && row.status === 'recording' && !finishes;
    const isError = hasFailed(row);  // also over a good record
    const isProcessing = isRunning(row);
    const isVideoPending = isCall && !isRecording && !isProcessing && !!row.videoPending;
    const { phase, pct } = jobPhase(row);
    const status = [
      [finishes, () => 'Собираю текст…'],
      [isRecording, () => `${this.state.callsPaused ? 'Пауза' : 'Запись'} · ${mmss0(this.state.callsElapsed)}`],
      [isError, () => (waitsForModels(row) ? 'Ждёт модели' : 'Ошибка')],
      [row.status === 'cancelling', () => 'Отмена…'],
      [row.status === 'queued', () => AWAITS[row.awaits] || 'В очереди'],
      [isProcessing, () => (row.unmeasured ? row.stageLabel : `${phase} · ${Math.round(pct)}%`)],
      [isVideoPending, () => 'Собираю ролик…'],
      [row.textPending, () => (row.speakerCount ? 'Расшифрована не вся' : 'Ждёт расшифровки')],
      [row.interrupted, () => 'Оборвана'],
      [true, () => 'Готово'],
    ];
    return {
      id: row.id,
      name: row.name,
      folder: this.folderAmongNamesakes(row),
      iconCombo: !isCall && row.mode === 'both',
      iconFilm: !isCall && row.mode === 'compress',
      ...(isCall ? this.callMark(row) : { screenIcon: '', badge: null }),
      modeLabel: isCall ? this.callModeLabel(row) : MODES[row.mode] || MODES.transcribe,
      dateLabel: fmtTime(touchedAt(row)),
      sizeBits: joined(row.audioDuration, row.compressedInfo),
      statusLabel: status.find(([applies]) => applies)[1](),
      progressPct: Math.round(pct),
      isProcessing,
      isQueued: row.status === 'queued',
      isError,
      isRecording,
      finishes,
      isTextPending: !!row.textPending,
      isInterrupted: !!row.interrupted,
      isVideoPending,
      onClick: this.openHistoryJob(row.id),
      onIconClick: isRecording ? this.stopCallRecording
        : isProcessing ? this.cancelHistoryJob(row.id) : this.deleteHistoryJob(row.id),
      ...this.historyMenuVM(row.id),
    };
  },

  callModeLabel(row) {
    if (isFinishing(this.state, row)) return joined('Запись остановлена', row.callApp);
    if (row.status === 'recording') return joined(this.state.callsPaused ? 'Запись на паузе' : 'Идёт запись', row.callApp);
    const [, folder] = /^нет папки «(.+)»$/.exec(row.videoError) || [];
    if (row.videoTrouble === 'waits') {
      if (row.videoError === 'диск не хранит файлы больше 4 ГБ') return 'Видео больше 4 ГБ — выберите папку записей на другом диске';
      return folder ? `Видео ждёт папку «${basename(folder)}»` : 'Видео не собралось — попробую при следующем запуске';
    }
    if (row.videoTrouble) return 'Видео не собралось — звук сохранён';
    if (row.interrupted) return `Запись прервалась — ${row.hasVideo ? 'видео и звук сохранены' : 'звук сохранён'}`;
    const video = (row.hasVideo || row.videoPending) && 'Видео';
    return row.speakerCount ? joined(video, voices(row.speakerCount)) : video || 'Запись созвона';
  },

  /** The mark of a call: the program's badge, or the screen or region a button recorded. */
  callMark(row) {
    const app = (row.callApp || '').trim();
    const known = this.state.callsKnownApps;
    const exe = row.callExe
      || known.find((program) => program.title === row.callApp)?.exe
      || known.find((program) => program.exe.toLowerCase().replace(/\.exe$/, '') === app.toLowerCase())?.exe
      || '';
    if (row.videoByButton && !exe) {
      return { screenIcon: row.videoMode === 'region' ? 'i-region' : 'i-monitor', badge: null };
    }
    return { screenIcon: '', badge: { icon: this.iconOf(exe), ...programLook(exe, row.callApp, 'С') } };
  },

  /** The icon of a program that is being drawn. Those not known yet are asked for once the page stands. */
  iconOf(exe) {
    this._shownPrograms.add(exe);
    return this.state.appIcons[exe] || '';
  },

  dictationRowVM(row) {
    const facts = joined(row.words && plural(row.words, 'слово', 'слова', 'слов'), row.wpm && `${row.wpm} сл/мин`);
    const fullText = (row.dictationText || '').trim();
    const lines = fullText.split('\n');
    const isLong = lines.length > PREVIEW_LINES || fullText.length > PREVIEW_LENGTH;
    return {
      id: row.id,
      name: row.name,
      isDictation: true,
      iconMic: true,
      badge: { icon: this.iconOf(row.targetExe), ...programLook(row.targetExe, row.targetApp, 'Д') },
      preview: isLong ? `${lines.slice(0, PREVIEW_LINES).join('\n').slice(0, PREVIEW_LENGTH).trimEnd()}…` : fullText,
      fullText,
      modeLabel: facts || 'Диктовка',
      dateLabel: fmtTime(touchedAt(row)),
      sizeBits: row.audioDuration || '',
      statusLabel: row.inserted ? 'Готово' : 'Не вставилось',
      isError: !row.inserted,
      open: this.state.historyOpenId === row.id,
      onClick: (e) => {
        this.stop(e);
        this.setState((state) => ({ historyOpenId: state.historyOpenId === row.id ? null : row.id }));
      },
      onCopy: (e) => {
        this.stop(e);
        this.copyDictation(fullText);
      },
      onIconClick: this.deleteHistoryJob(row.id),
      ...this.historyMenuVM(row.id),
    };
  },

  historyDayLabel(date) {
    const day = new Date(date);
    const today = new Date();
    const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
    if (day.toDateString() === today.toDateString()) return 'Сегодня';
    if (day.toDateString() === yesterday.toDateString()) return 'Вчера';
    const year = day.getFullYear() === today.getFullYear() ? {} : { year: 'numeric' };
    return day.toLocaleDateString('ru-RU', { day: 'numeric', month: 'long', ...year });
  },

  // ---- the "⋯" menu ------------------------------------------------------------------------

  historyMenuVM(id) {
    const kind = `historyMenu:${id}`;
    return {
      menuOpen: this.state.anchorPop?.kind === kind,
      onMenu: (e, render) => {
        this.stop(e);
        if (this.state.anchorPop?.kind !== kind) this.openHistoryMenu(id);
        this.openAnchored(kind, e, render, { minWidth: 250, alignRight: true });
      },
    };
  },

  /** Asked on every opening: the files may have moved since. */
  async openHistoryMenu(id) {
    const none = { video: null, exports: [] };
    const row = this.findJob(id);
    const key = row?.file || '';
    this.setState({ historyMenuFor: { id, key, files: key ? null : none } });
    if (!key) return;
    const files = await this.backend.historyFiles(row).catch(() => none);
    // Another record's menu may be open by now.
    this.setState(({ historyMenuFor: menu }) => (
      menu?.id === id ? { historyMenuFor: { id, key, files: files || none } } : null));
  },
};
