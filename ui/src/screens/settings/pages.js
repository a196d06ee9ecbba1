// The table of settings pages, which of them exist here, and the search over them.
import { capFirst, joined } from '../../format.js';
import { fold } from '../../util.js';

const GROUPS = [
  ['main', ''],
  ['rec', 'ЗАПИСЬ'],
  ['text', 'ТЕКСТ'],
  ['ai', 'НЕЙРОНКИ'],
  ['video', 'ВИДЕО'],
  ['int', 'ИНТЕГРАЦИИ'],
  ['sys', 'СИСТЕМА'],
];

// The words are what the search looks through.
const PAGES = [
  { key: 'general', group: 'main', label: 'Общее', icon: 'i-settings2',
    words: 'куда класть файл расшифровки папка имя файла шаблон корзина удалять исходник автозапуск windows свёрнутым '
      + 'свернутым трей проводник контекстное меню обновления язык интерфейса' },
  { key: 'hotkeys', group: 'main', label: 'Горячие клавиши', icon: 'i-keyboard',
    words: 'горячая клавиша горячие клавиши шорткат шорткаты сочетание клавиш комбинация клавиатура хоткей захват '
      + 'видео записать только звук пауза остановить запись диктовка разрезать отменить поиск ctrl' },
  { key: 'audio', group: 'rec', label: 'Микрофон и звук', icon: 'i-audio-lines',
    words: 'микрофон выбрать микрофон гарнитура устройство ввода уровень громкость микшер звук компьютера звук шум '
      + 'шумоподавление шумодав гул кондиционер индикатор плашка значок в трее звуки сигнал звуковые сигналы' },
  { key: 'calls', group: 'rec', label: 'Созвоны', icon: 'i-videocam',
    words: 'созвоны запись звонков zoom telegram discord ktalk программы для встреч автозапись динамики убрать '
      + 'программу звук программы' },
  { key: 'recording', group: 'rec', label: 'Запись экрана', icon: 'i-app-window',
    words: 'запись экрана видео окно приложение ролик качество 4k 1080p 720p 480p записать экран записать приложение '
      + 'записать область выделенная область папка для роликов видео место на диске пауза камера веб-камера лицо '
      + 'кружок отсчёт обратный отсчёт' },
  { key: 'dictation', group: 'rec', label: 'Диктовка', icon: 'i-mic',
    words: 'диктовка горячая клавиша сочетание вставка текста поле ввода нажатием удержанием' },
  { key: 'transcription', group: 'text', label: 'Расшифровка', icon: 'i-text',
    words: 'модель распознавания parakeet gigaam whisper скачать язык распознавания качество текста пунктуация '
      + 'устройство видеокарта gpu cpu процессор' },
  { key: 'speakers', group: 'text', label: 'Спикеры', icon: 'i-users',
    words: 'спикеры голоса узнавание порог чёткость сходство сохранённые голоса имена' },
  { key: 'prompts', group: 'text', label: 'Конспект', icon: 'i-pencil',
    words: 'промпт шаблон запроса значок цвет свои промпты редактировать конспект саммари суммаризация вариант '
      + 'конспекта по умолчанию' },
  { key: 'chatprompts', group: 'text', label: 'AI-чат', icon: 'i-chat-text',
    words: 'промпт чата быстрая команда вопрос к записи обработать транскрипт правка текста готовый запрос' },
  { key: 'models', group: 'ai', label: 'Локальные', icon: 'i-monitor',
    words: 'нейронка ollama локальная модель скачать модель видеопамять адрес сервера конспект чат' },
  { key: 'cloud', group: 'ai', label: 'Облачные', icon: 'i-cloud',
    words: 'облако api ключ polza proxyapi свой адрес шлюз баланс модель чата конспект сервис' },
  { key: 'compression', group: 'video', label: 'Сжатие видео', icon: 'i-clapper',
    words: 'сжатие видео кодек h264 h265 качество разрешение суффикс имя файла gpu ускорение' },
  { key: 'integrations', group: 'int', label: 'Куда отдавать', icon: 'i-upload',
    words: 'obsidian notion n8n вебхук webhook сценарий автоматизация экспорт папка заметок токен интеграция' },
  { key: 'watch', group: 'int', label: 'Следить за папкой', icon: 'i-folder-watch',
    words: 'папка следить за папкой автоматически обрабатывать новые файлы наблюдение' },
  { key: 'storage', group: 'sys', label: 'Память', icon: 'i-drive',
    words: 'память место на диске сколько занято свободно распределение размер папки модели записи созвонов кэш '
      + 'очистить почистить логи установщики обновлений забился диск' },
  { key: 'bench', group: 'sys', label: 'Скорость', icon: 'i-gauge',
    words: 'тест железа скорость замер бенчмарк сколько ждать быстродействие производительность потянет ли машина '
      + 'час записи модели распознавания' },
  { key: 'advanced', group: 'sys', label: 'Продвинутое', icon: 'i-flask',
    words: 'папка данных логи баг-репорт сброс настроек диагностика мастер первого запуска пройти настройку заново '
      + 'повторить настройку' },
];

const RECORDING_SYSTEMS = ['macos', 'windows', 'linux'];

export function pagesHere({ os = 'linux', calls } = {}) {
  const missing = { calls: calls === false, recording: !RECORDING_SYSTEMS.includes(os) };
  return PAGES.filter((page) => !missing[page.key]);
}

export const groupPages = (pages) => GROUPS
  .map(([key, label]) => ({ key, label, items: pages.filter((page) => page.group === key) }))
  .filter((group) => group.items.length);

const MAX_HINT_WORDS = 4;

const textOf = (node) => (Array.isArray(node) ? node.map(textOf).join('') : node?.props ? textOf(node.props.children) : String(node || ''));

/** The titles of groups and rows in a page as it would be drawn now. */
export function titlesIn(node) {
  if (Array.isArray(node)) return node.flatMap(titlesIn);
  if (!node?.props) return [];
  return ['ttl', 'cap'].includes(node.props.class) ? [textOf(node).replace(/\s+/g, ' ')] : titlesIn(node.props.children);
}

function hintOf(page, words) {
  const group = capFirst(GROUPS.find(([key]) => key === page.group)[1].toLowerCase());
  const hits = fold(page.label).includes(words[0]) ? []
    : page.words.toLowerCase().split(' ').filter((token) => words.some((word) => fold(token).includes(word)));
  return joined(group, [...new Set(hits)].slice(0, MAX_HINT_WORDS).join(', '));
}

/** Pages whose label, words or titles hold every word of the query; null without a query. */
export function findPages(query, pages, titlesOf = () => []) {
  const words = fold(String(query || '')).trim().split(/\s+/).filter(Boolean);
  if (!words.length) return null;
  return pages
    .map((page) => ({ ...page, words: [page.words, ...titlesOf(page)].join(' ') }))
    .filter((page) => words.every((word) => fold(`${page.label} ${page.words}`).includes(word)))
    .map((page) => ({ ...page, hint: hintOf(page, words) }));
}
