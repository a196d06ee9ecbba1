// What the recording window says in its views other than the list: {title, text, buttons}.
import { decimal, plural } from './format.js';

const button = (label, command, kind = '', args = {}) => ({ label, command, kind, args });
const closing = (label) => button(label, 'rec_close', 'primary');

const gigabytes = (amount) => `${decimal(amount ?? 0)}\u00a0ГБ`;
const minutesText = (count) => plural(count, 'минуты', 'минут', 'минут').replace(' ', '\u00a0');

function lowDisk({ phase, volume, disk, minutes, free_gb: freeGb, need_gb: needGb, recording }) {
  const [free, need] = [gigabytes(freeGb), gigabytes(needGb)];
  if (phase === 'running') {
    return {
      text: `На диске ${disk} осталось ${free} — запись продлится ещё около ${minutesText(minutes ?? 1)}. `
        + 'Потом она остановится сама, видео сохранится.',
      buttons: [button('Остановить запись', 'rec_stop', 'danger', { recording }), closing('Продолжить')],
    };
  }
  if (phase === 'call') {
    return {
      text: `Видео не пишется: на диске ${disk} свободно ${free}, нужно хотя бы ${need}. Созвон записывается звуком.`,
      buttons: [closing('Понятно')],
    };
  }
  if (volume === 'app') {
    return {
      text: `Запись сначала складывается в папку программы на диске ${disk}, там свободно ${free}, а нужно хотя бы ${need}. `
        + `Освободите место на ${disk}.`,
      buttons: [closing('Закрыть')],
    };
  }
  return {
    text: `Для записи нужно хотя бы ${need}, на диске ${disk} свободно ${free}. Освободите место или выберите другую папку.`,
    buttons: [button('Сменить папку', 'rec_open_settings'), closing('Закрыть')],
  };
}

function remedies({ text, privacy, retry_pick: retryPick }) {
  if (retryPick) return [button('Выбрать другое окно', 'rec_show_pick')];
  if (privacy) return [button('Открыть Системные настройки', 'rec_open_privacy', '', { id: privacy })];
  return /папк/i.test(text) ? [button('Настройки записи', 'rec_open_settings')] : [];
}

const MESSAGES = {
  low_disk: (view) => ({ title: 'Мало места на диске', ...lowDisk(view) }),
  error: (view) => ({ title: 'Запись не началась', text: view.text, buttons: [...remedies(view), closing('Закрыть')] }),
  notice: ({ title, text }) => ({ title, text, buttons: [closing('Понятно')] }),
};

/** Null for the list of windows. */
export const messageOf = (view) => MESSAGES[view.view]?.(view) ?? null;
