// What the call badge says in each of its states.
import { basename, fmtBytes, joined, plural } from './format.js';

const STICKY_WARNINGS = ['audio_fallback', 'video_failed', 'video_lost', 'camera_failed', 'disk_full', 'mic_lost', 'filters_lost'];

/** Ended by the picture that runs again. */
export const VIDEO_STANDS = ['video_lost', 'video_resume_failed'];

/** Whether a line of that side ends the warning. Most doubt that the other side is heard. */
export const isDisproved = (kind, side) => !STICKY_WARNINGS.includes(kind) && (side !== 'me' || kind === 'mic_back');

export const sizeText = (bytes) => (bytes ? `· ${fmtBytes(Math.max(bytes, 1e6))}` : '');
export const voicesText = (count) => (count > 2 ? `· ${plural(count, 'голос', 'голоса', 'голосов')}` : '');

function summaryLine({ video, video_waits: videoWaits, video_too_large: tooLarge, missing_folder: missing, minutes, lines, queued }) {
  const length = minutes && `${minutes} мин`;
  if (missing) {
    return `Папки «${basename(missing)}» нет. ${video ? 'Видео — в папке, которая выбрана сейчас.'
      : 'Подключите диск или выберите в настройках другую, и видео соберётся.'}`;
  }
  if (videoWaits) return 'Для видео не хватило места. Освободите диск и перезапустите Korvel — оно соберётся.';
  if (tooLarge) return 'Диск папки записей не хранит файлы больше 4 ГБ. Выберите в настройках другую, и видео соберётся.';
  if (video === false) return `Видео не собралось. Звук${queued ? '' : ' и расшифровка'} в Истории.`;
  if (queued) return `${joined('Запись сохранена, расшифровка появится в Истории', length)}.`;
  if (video) return `${joined(lines === 0 ? 'Видео в папке записей' : 'Видео в папке записей, расшифровка в Истории', length)}.`;
  return `${joined('Расшифровка сохранена', length, lines && plural(lines, 'реплика', 'реплики', 'реплик'))}.`;
}

const offerTitle = (app) => (app ? `Похоже, идёт созвон в ${app}` : 'Похоже, идёт созвон');

// [title, second line, buttons]
const CARDS = {
  none: () => ['', '', []],
  ask: ({ app, key }) => [offerTitle(app), key ? `Записать? С клавиатуры — ${key}.` : 'Записать?', ['video', 'sound', 'refusals']],
  idle: ({ app }) => [offerTitle(app), 'Запись не ведётся.', ['record', 'hide']],
  recording: ({ app }) => [app || 'Созвон', '', []],
  saving({ video, textSaved }) {
    if (textSaved) return ['Собираю ролик…', 'Расшифровка уже в Истории, ролик появится там же.', ['open']];
    if (video) return ['Собираю видео и расшифровку…', 'Складываю звук и картинку в ролик.', []];
    return ['Собираю расшифровку…', 'Складываю реплики в транскрипт.', []];
  },
  saved({ summary }) {
    if (summary.error) return ['Запись остановлена', summary.error, ['open', 'hide']];
    const filmed = typeof summary.video === 'boolean' && !summary.call;
    const app = summary.app !== 'Созвон' && summary.app;
    return [joined(filmed ? 'Запись сохранена' : 'Созвон закончен', app), summaryLine(summary), ['open', 'hide']];
  },
};

export function cardOf(state) {
  const [title, line, actions] = CARDS[state.view](state);
  // The warning of a full disk says that the video is saved, before anybody knows.
  const failed = state.summary?.error || state.summary?.video === false;
  return { title, line: (!failed && state.warning?.text) || line, actions, warned: !!(state.warning || failed) };
}
