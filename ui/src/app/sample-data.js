// What the page shows in an ordinary browser, where there is no back end.
import { SPEAKER_COLORS } from '../styles.js';

const MINUTE = 60 * 1000;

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

const label = (second) => `${String(Math.floor(second / 60)).padStart(2, '0')}:${String(second % 60).padStart(2, '0')}`;

export const MOCK_LINES = LINES.map(([speakerIdx, start, text], i) => ({
  speakerIdx, start, end: LINES[i + 1]?.[1] ?? start + 8, time: label(start), text,
}));

export const SAMPLE_SPEAKERS = [
  { name: 'Екатерина', color: SPEAKER_COLORS[0] },
  { name: 'Александр', color: SPEAKER_COLORS[1] },
];

const SUMMARY = `## Итог
Склад в Перми принял **420 заказов за три дня**, но вечером не хватает курьеров. [00:21]

## Решили
- Сегодня сократить вечерний радиус [01:04]
- Завтра вывести вторую смену — шесть курьеров [00:47]
- Открыть Екатеринбург 15 декабря [01:43]`;

export const sampleAi = (createdAt) => ({
  summary: {
    text: SUMMARY, created_at: Math.floor(createdAt / 1000), model: 'deepseek-chat', provider: 'polza', prompt_id: 'summary',
  },
  chat: [
    { role: 'user', content: 'Кто отвечает за вторую смену?', at: Math.floor(createdAt / 1000) },
    { role: 'assistant', content: 'Александр: шестеро готовы выйти завтра. [00:47]', at: Math.floor(createdAt / 1000) },
  ],
});

const VIEW = { viewMode: 'solid', aiMode: 'transcript', numSpeakers: 0 };

/** A dictation and a call beside the files. */
export const demoExtras = (now) => [
  {
    ...VIEW, id: 'sample-dictation', kind: 'dictation', name: 'Telegram', targetApp: 'Telegram', targetExe: 'telegram.exe',
    dictationText: 'Ольга, добрый день! Договор посмотрел, по второму пункту вопросов нет. В третьем замените, пожалуйста, '
      + 'срок поставки на двадцать рабочих дней.',
    words: 21, wpm: 128, inserted: true, mode: 'transcribe', status: 'done', progress: 100, speakers: [],
    durationSec: 10, audioDuration: '0:10', createdAt: now - 110 * MINUTE, updatedAt: now - 110 * MINUTE,
  },
  {
    ...VIEW, id: 'sample-call', kind: 'call', name: 'Созвон в Zoom', callApp: 'Zoom', callExe: 'zoom.exe',
    mode: 'transcribe', status: 'done', progress: 100, stage: 'labeled', transcript: MOCK_LINES, visibleCount: MOCK_LINES.length,
    speakers: SAMPLE_SPEAKERS, speakerCount: 2, model: 'GigaAM v4', lang: 'Автоопределение',
    durationSec: 126, audioDuration: '2:06', createdAt: now - 200 * MINUTE, updatedAt: now - 190 * MINUTE,
  },
];

export const SAMPLE_MODELS = [
  { repo: 'gigaam-v4-rnnt', label: 'GigaAM v4 — лучший русский', downloaded: true, active: true, size_mb: 892 },
  { repo: 'parakeet-tdt-0.6b-v3', label: 'Parakeet v3 — баланс качества', downloaded: true, active: false, size_mb: 670 },
  {
    repo: 'whisper-large-v3-turbo', label: 'Whisper turbo — лучший английский', downloaded: false, active: false, size_mb: 1620,
  },
];

export const SAMPLE_VOICES = [{ name: 'Александр' }, { name: 'Екатерина' }, { name: 'Мария Белова' }];

const prompt = (id, title, icon, color, kind = 'both') => ({ id, title, icon, color, kind, body: title, builtin: true });

export const DEMO_AI = {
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
  picked: ['deepseek-chat'],
  picked_by: {},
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

const MB = 1e6;
const call = (exe, title, rule) => ({ exe, title, rule, on: rule !== 'off' });

/** What the settings pages otherwise learn from the system. */
export const sampleSettings = (now) => ({
  appVersion: '3.8.0',
  onbMicDevices: [{ id: 'built-in', name: 'Встроенный микрофон', default: true }, { id: 'usb', name: 'Гарнитура USB' }],
  onbHw: { local_ok: true, gpu: 'NVIDIA GeForce RTX 4070', vram_label: '12 ГБ', ram_label: '32 ГБ' },
  callsOn: true,
  callsKnownApps: [call('discord.exe', 'Discord', 'ask'), call('telegram.exe', 'Telegram', 'off'), call('zoom.exe', 'Zoom', 'audio')],
  recInfo: {
    dir: '/home/marina/Видео/Korvel', is_default: true, export_dir: '/home/marina/Рабочий стол', export_is_default: true, exists: true,
    free_gb: 120, hours: 48, quality: '1080p',
    presets: [['720p', '≈1,3 ГБ/ч'], ['1080p', '≈2,5 ГБ/ч'], ['4K', '≈7 ГБ/ч']].map(([key, weight]) => ({ key, short: key, weight })),
  },
  storageAt: Math.round(now / 1000) - 240,
  storage: [['models', 1700, 14], ['calls', 860, 31], ['transcripts', 42, 28], ['logs', 12, 3]]
    .map(([id, size, files]) => ({ id, bytes: size * MB, files, path: `/${id}` })),
  storageKnown: [{ id: 'logs', path: '/logs', clearable: true }],
  bench: { seconds: 30, saved: { rows: [{ repo: 'gigaam-v4-rnnt', x: 24 }, { repo: 'parakeet-tdt-0.6b-v3', x: 31 }] } },
});
