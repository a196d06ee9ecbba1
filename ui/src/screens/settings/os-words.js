// Words of the settings that differ by system, side by side.

const WORKS_ALWAYS = ' Работают, пока Korvel запущен, — даже когда окно закрыто.';
const ANY_KEY = 'Комбинация или одна клавиша — хоть Pause, хоть Insert.';
const GPU_CODERS = 'Пробуем NVIDIA, AMD или Intel; если не выйдет — посчитаем на процессоре.';
export const WARN_PEOPLE = 'Предупредить собеседников о записи — ваша задача.';
const CLEAN_MIC = 'Гул кондиционера и вентилятора уходит, голос ровнее.';

const WORDS = {
  macos: {
    autostart: 'Запускать при входе в систему',
    hotkeys: `Сочетание с ⌘, ⌥ или ⌃ либо одна F-клавиша.${WORKS_ALWAYS}`,
    dictationKey: 'Сочетание с ⌘, ⌥ или ⌃, одна F-клавиша — или Fn отдельной кнопкой рядом.',
    trayOnly: 'Только значок в строке меню',
    fromSystem: 'из системы',
    systemMic: 'системы.',
    cleanMic: CLEAN_MIC,
    calls: `Нужно разрешение «Запись экрана», без него запишется только ваш микрофон. ${WARN_PEOPLE}`,
    hardware: 'Сжимаем видеодвижком Apple (VideoToolbox); если не выйдет — посчитаем на процессоре.',
  },
  windows: {
    autostart: 'Автозапуск при старте Windows',
    hotkeys: `Сочетание с Ctrl, Alt или Win либо одна служебная клавиша — Pause, Insert, F-ряд.${WORKS_ALWAYS}`,
    dictationKey: ANY_KEY,
    trayOnly: 'Только значок в трее',
    fromSystem: 'из Windows',
    systemMic: 'Windows.',
    cleanMic: `${CLEAN_MIC} В роликах звук остаётся как есть, для монтажа.`,
    calls: WARN_PEOPLE,
    hardware: GPU_CODERS,
  },
  linux: {
    autostart: 'Запускать при входе в систему',
    hotkeys: `Сочетание с Ctrl, Alt или Super либо одна служебная клавиша — Pause, Insert, F-ряд.${WORKS_ALWAYS}`,
    dictationKey: ANY_KEY,
    trayOnly: 'Только значок в трее',
    fromSystem: 'из системы',
    systemMic: 'системы.',
    cleanMic: `${CLEAN_MIC} В роликах звук остаётся как есть, для монтажа.`,
    calls: WARN_PEOPLE,
    hardware: GPU_CODERS,
  },
};

export const osWords = ({ os } = {}) => WORDS[os] || WORDS.linux;
