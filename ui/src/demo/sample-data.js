// What the demonstration shows, in the shapes in which the program would send it.
import { SPEAKER_COLORS } from '../styles.js';

const MINUTE = 60;
const MB = 1e6;

const LINES = [
  [0, 0, 'Коллеги, доброе утро. Начнём с Перми: склад открыли в понедельник, за три дня — четыреста двадцать заказов.'],
  [1, 14, 'Сами удивились. Но есть обратная сторона: курьеров хватает только до шести вечера.'],
  [1, 21, 'Потом доставка занимает уже не сорок минут, а полтора часа.'],
  [0, 44, 'Сколько человек может выйти во вторую смену?'],
  [1, 47, 'Шестеро готовы выйти хоть завтра. Ещё четверо — со среды, им нужно закончить обучение.'],
  [0, 64, 'Тогда решаем так: радиус сокращаем сегодня, вторую смену выводим завтра, в среду возвращаем как было.'],
  [1, 73, 'Теперь Екатеринбург. Склад готов, но кассу не приняли: у терминала старая прошивка.'],
  [0, 92, 'Поставщик успеет до пятницы? Если нет, возьмём запасной терминал в Челябинске.'],
  [1, 103, 'Обещают обновить к четвергу. Открываемся пятнадцатого декабря, реклама уже оплачена.'],
  [0, 118, 'Хорошо. Пришлите мне вечером цифры по обоим городам, и на этом всё.'],
];

export const UTTERANCES = LINES.map(([speaker, start, text], i) => ({ speaker, start, end: LINES[i + 1]?.[1] ?? start + 8, text }));
export const NAMES = ['Екатерина', 'Александр'];

const SUMMARY = `## Итог
Склад в Перми принял **420 заказов за три дня**, но вечером не хватает курьеров. [00:21]

## Решили
- Сегодня сократить вечерний радиус [01:04]
- Завтра вывести вторую смену — шесть курьеров [00:47]
- Открыть Екатеринбург 15 декабря [01:43]`;

const answers = (at) => ({
  summary: {
    text: SUMMARY, created_at: at, model: 'deepseek-chat', provider: 'polza', prompt_id: 'summary',
  },
  chat: [
    { role: 'user', content: 'Кто отвечает за вторую смену?', at },
    { role: 'assistant', content: 'Александр: шестеро готовы выйти завтра. [00:47]', at },
  ],
});

const TEXT = { utterances: UTTERANCES, names: NAMES };

// No path ends like a video's: all that plays here is silence, and the player would look for a picture.
const record = (name, createdAt, rest) => ({ key: `/Записи/${name}`, file: `/Записи/${name}`, created_at: createdAt, ...rest });
const compressed = (name, before, after) => ({
  compressed: `/Записи/${name} (сжато)`, compressed_source_bytes: before * MB, compressed_bytes: after * MB,
  compress_tech: 'H.264 · 720p', compress_speed: 9.3,
});

export const records = (now) => [
  record('Планёрка', now - 35 * MINUTE, {
    ...TEXT, ...compressed('Планёрка', 214, 38), duration_sec: 400, ai: answers(now - 30 * MINUTE),
    title: 'Запуск доставки в Перми и Екатеринбурге — планёрка с региональными менеджерами.mp4',
  }),
  record('Голосовое от Тимура — правки к договору.ogg', now - 69 * MINUTE, { ...TEXT, duration_sec: 208 }),
  {
    key: 'dictation', kind: 'dictation', created_at: now - 110 * MINUTE, target_app: 'Telegram', target_exe: 'telegram.exe',
    text: 'Ольга, добрый день! Договор посмотрел, по второму пункту вопросов нет. В третьем замените, пожалуйста, '
      + 'срок поставки на двадцать рабочих дней.',
    words: 21, wpm: 128, duration_sec: 10,
  },
  record('Созвон.wav', now - 190 * MINUTE, { ...TEXT, kind: 'call', call_app: 'Zoom', call_exe: 'zoom.exe', duration_sec: 126 }),
  record('Озеро', now - 25 * 60 * MINUTE, {
    ...compressed('Озеро', 3800, 412), compress_only: true, duration_sec: 4328,
    title: 'Телецкое озеро, съёмка с воздуха — финальный монтаж.mov',
  }),
];

const QUEUE = {
  active: { key: '/Видео/Интервью', name: 'Интервью с Вероникой Щербаковой-Миллер о запуске.mp4' },
  pending: [{ key: '/Видео/Лекция', name: 'Лекция 7. Органическая химия — альдегиды и кетоны.mp4' }],
};

export const MODELS = [
  { repo: 'gigaam-v4-rnnt', label: 'GigaAM v4 — лучший русский', name: 'GigaAM v4', speed: 3, downloaded: true, size_mb: 892, recommended: true },
  { repo: 'parakeet-tdt-0.6b-v3', label: 'Parakeet v3 — баланс качества', name: 'Parakeet v3', speed: 2, downloaded: true, size_mb: 670 },
  {
    repo: 'whisper-large-v3-turbo', label: 'Whisper turbo — лучший английский', name: 'Whisper turbo', speed: 1, downloaded: false, size_mb: 1620,
  },
];

const VOICES = [{ name: 'Александр' }, { name: 'Екатерина' }, { name: 'Мария Белова' }];

const prompt = (id, title, icon, color, kind = 'both') => ({ id, title, icon, color, kind, body: title, builtin: true });

export const AI = {
  enabled: true,
  provider: 'polza',
  model: 'deepseek-chat',
  base_url: '',
  think: false,
  keys: [{ provider: 'polza', present: true, tail: 'f3a1' }],
  presets: [
    { id: 'polza', label: 'Polza AI', needs_key: true },
    { id: 'proxyapi', label: 'ProxyAPI', needs_key: true },
    { id: 'custom', label: 'Свой адрес', custom: true, needs_key: false },
    { id: 'ollama', label: 'Ollama', local: true, needs_key: false },
  ],
  ollama: { reachable: false, installed: false, model: '', models: [], base_url: '' },
  picked_by: { polza: ['deepseek-chat'] },
  prompt_overrides: [],
  default_prompt: 'summary',
  prompts: [
    prompt('summary', 'Краткое содержание', 'i-text', SPEAKER_COLORS[1]),
    prompt('actions', 'Задачи и договорённости', 'i-check', SPEAKER_COLORS[4]),
    prompt('key', 'Ключевые моменты', 'i-star', SPEAKER_COLORS[3]),
    prompt('questions', 'Вопросы', 'i-message', SPEAKER_COLORS[2]),
    prompt('punct', 'Улучшить пунктуацию', 'i-pencil', SPEAKER_COLORS[0], 'chat'),
    prompt('paragraphs', 'Разбить на абзацы', 'i-list', SPEAKER_COLORS[5], 'chat'),
  ],
};

const call = (exe, title, rule) => ({ exe, title, rule, on: rule !== 'off' });

const CALL_APPS = [call('discord.exe', 'Discord', 'ask'), call('telegram.exe', 'Telegram', 'off'), call('zoom.exe', 'Zoom', 'audio')];

/** The commands whose answer never changes. */
export const FIXED_REPLIES = {
  app_version: '3.8.0',
  get_settings: { clarity: 70, match_threshold: 90 },
  get_integrations: {},
  watch_problem: '',
  queue_snapshot: QUEUE,
  list_speakers: VOICES,
  calls_status: { enabled: true, known_apps: CALL_APPS },
  models_status: { asr: true, diar: true, ffmpeg: true, ytdlp: true },
  mic_devices: { devices: [{ id: 'built-in', name: 'Встроенный микрофон', default: true }, { id: 'usb', name: 'Гарнитура USB' }] },
  hw_probe: { local_ok: true, gpu: 'NVIDIA GeForce RTX 4070', vram_label: '12 ГБ', ram_label: '32 ГБ' },
  recording_info: {
    dir: '/home/marina/Видео/Korvel', is_default: true, export_dir: '/home/marina/Рабочий стол', export_next_dir: '/home/marina/Рабочий стол', export_is_default: true, exists: true,
    free_gb: 120, hours: 48, quality: '1080p',
    presets: [['720p', '≈1,3 ГБ/ч'], ['1080p', '≈2,5 ГБ/ч'], ['4K', '≈7 ГБ/ч']].map(([key, weight]) => ({ key, short: key, weight })),
  },
  storage_quick: {
    at: Math.round(Date.now() / 1000) - 4 * MINUTE,
    areas: [['models', 1700, 14], ['calls', 860, 31], ['transcripts', 42, 28], ['logs', 12, 3]]
      .map(([id, size, files]) => ({ id, bytes: size * MB, files, path: `/${id}` })),
    known: [{ id: 'logs', path: '/logs', clearable: true }],
  },
  bench_status: { seconds: 30, saved: { rows: [{ repo: 'gigaam-v4-rnnt', x: 24 }, { repo: 'parakeet-tdt-0.6b-v3', x: 31 }] } },
  ai_list_models: ['deepseek-chat'],
  ollama_wake: { reachable: false, started: false },
};
