// The settings of the main window in a headless browser, with every feature switched on and filled with long values.
import { openPage } from './app-page.mjs';

const GB = 1e9;
const MB = 1e6;

const MODELS = [
  ['parakeet-v3', 'Parakeet TDT 0.6b v3 — самая быстрая на видеокарте. Русский и ещё 24 языка, текст без знаков препинания', 600],
  ['gigaam-v4-rnnt', 'GigaAM v4 — лучшее качество для русского и английского: ошибок на четверть меньше, чем у v3. Со знаками '
    + 'препинания и заглавными', 892],
  ['gigaam-v3', 'GigaAM v3 — прежняя модель Сбера для русского и английского. Со знаками препинания и заглавными', 880],
  ['whisper-large-v3-turbo', 'Whisper large-v3-turbo — 99 языков, со знаками препинания. Медленнее остальных', 1600],
  ['whisper-base', 'Whisper base — лёгкая и быстрая, качество ниже. Для слабых компьютеров', 150],
].map(([repo, label, size]) => ({
  repo, label, size_mb: size, downloaded: ['gigaam-v4-rnnt', 'gigaam-v3', 'whisper-base'].includes(repo), active: repo === 'gigaam-v4-rnnt',
}));

const PROGRAMS = [
  ['discord.exe', 'Discord', 'ask'], ['slack.exe', 'Slack', 'ask'], ['teams.exe', 'Teams', 'audio'], ['telegram.exe', 'Telegram', 'ask'],
  ['webexmta.exe', 'Webex', 'off'], ['zoom.exe', 'Zoom', 'video'], ['cpthost.exe', 'Zoom', 'video'], ['ktalk.exe', 'Контур.Толк', 'audio'],
  ['telemost.exe', 'Яндекс Телемост', 'ask'],
].map(([exe, title, rule]) => ({ exe, title, rule, on: rule !== 'off', snoozed_until: null }));

const PROMPTS = [
  ['summary', 'Краткое содержание', 'Перескажи разговор кратко и по делу: о чём говорили, какие проблемы назвали, какие решения предложили '
    + 'и к чему пришли.', 'i-sparkle', '#63c9f5', 'summary'],
  ['actions', 'Задачи и договорённости', 'Выпиши только те договорённости и задачи, которые прозвучали дословно. Исполнителя и срок '
    + 'указывай, лишь когда их назвали.', 'i-check', '#6ee7b7', 'both'],
  ['key', 'Ключевые моменты', 'Выдели главные мысли разговора списком. Одна мысль — один пункт, без воды и без повторов.', 'i-list',
    '#f5c261', 'summary'],
  ['own', 'Отчёт для заказчика', 'Собери письмо заказчику: что сделали за неделю, что мешает, какие решения нужны от него и к какому дню.',
    'lucide:book-open-text', '#ff8a75', 'summary'],
  ['questions', 'Вопросы', 'Выпиши вопросы, которые прозвучали в разговоре, и ответы на них.', 'i-info', '#b98af0', 'chat'],
].map(([id, title, body, icon, color, kind]) => ({
  id, title, body, icon, color, kind, builtin: id !== 'own', edited: id === 'actions',
}));

const AI = {
  enabled: true, provider: 'polza', model: 'deepseek/deepseek-chat-v3.1', base_url: '', think: false,
  presets: [
    { id: 'polza', label: 'Polza AI', local: false, needs_key: true }, { id: 'proxyapi', label: 'ProxyAPI', local: false, needs_key: true },
    { id: 'custom', label: 'Свой адрес', local: false, needs_key: false, custom: true },
    { id: 'ollama', label: 'Ollama', local: true, needs_key: false },
    { id: 'lmstudio', label: 'LM Studio', local: true, needs_key: false, default_base: 'http://127.0.0.1:1234/v1' },
  ],
  keys: [{ provider: 'polza', present: true, tail: '4f2a' }],
  ollama: {
    reachable: true, installed: true, model: 'llama3.1:8b', models: ['llama3.1:8b'], base_url: 'http://127.0.0.1:11434',
    placement: { pct: 100, vram: 6.2 * GB, total: 6.2 * GB },
  },
  picked_by: { polza: ['deepseek/deepseek-chat-v3.1', 'x-ai/grok-4-fast', 'qwen/qwen3-max'] },
  prompts: PROMPTS, hidden_prompts: [{ id: 'flow', title: 'Как шёл разговор', icon: 'i-profile' }], prompt_overrides: [],
  default_prompt: 'summary',
};

export const SETTINGS_REPLIES = {
  get_config: {
    output: { dest: 'folder', kb_folder: '/home/marina/Документы/Расшифровки' },
    integrations: {
      obsidian: { enabled: true, folder: '/home/marina/Заметки/Созвоны' },
      notion: { enabled: true, token_present: true, parent_page: 'https://www.notion.so/team/Созвоны-1f4c09d2' },
      webhook: { enabled: true, url: 'https://n8n.example.ru/webhook/korvel' },
    },
    calls: { indicator: 'tray' }, update: { auto: false },
  },
  get_integrations: { autostart: true, youtube: true, context_menu: false, watch_enabled: true, watch_folder: '/home/marina/Загрузки/Диктофон' },
  list_models: MODELS,
  dictation_status: {
    enabled: true, live_insert: false, clipboard: true, mode: 'hybrid', commands: true, hotkey: 'ctrl+shift+alt+super+ScrollLock',
    hotkeys: { capture: '', rec_pause: 'ctrl+alt+KeyP', rec_stop: 'Pause' }, hotkey_defaults: { dictate: 'ctrl+shift+Space' },
    failures: { rec_pause: '«ctrl+alt+KeyP» занята другой программой (уже зарегистрирована)' }, model_ready: true,
    remarks: { dictate: 'На рабочем столе здесь стоит «ctrl+alt+k». Сменить: в настройках рабочего стола, у приложения Korvel.' },
  },
  list_permissions: [{
    id: 'accessibility', granted: false, can_ask: true,
    how: 'Рабочий стол ещё не разрешил вставлять текст в другие программы. Он спросит об удалённом взаимодействии — разрешите его.',
  }],
  calls_status: {
    enabled: true, video_rules: true, trigger: 'ask', known_apps: PROGRAMS, recording: false, detected: false, indicator: 'tray',
    app_audio_only: true, clean_mic: true, live_filters: false,
  },
  recording_info: {
    supported: true, countdown: true, open_editor: true, one_file: false, dir: '/home/marina/Видео/Korvel', is_default: true,
    export_dir: '/home/marina/Рабочий стол', export_is_default: true, exists: true, free_gb: 6, hours: 0, minutes: 37.4, quality: '1080p',
    presets: [['480p', '≈0,7 ГБ/ч'], ['720p', '≈1,3 ГБ/ч'], ['1080p', '≈2,5 ГБ/ч'], ['4K', '≈7 ГБ/ч']]
      .map(([key, weight]) => ({ key, short: key, weight })),
  },
  mic_devices: { devices: [{ id: 'rode', name: 'Rode NT-USB Mini, цифровой стереозвук', default: true }], picked: '' },
  ai_config: AI, ai_balance: { amount: 1240.5, spent: 312.4 }, ai_status: { running: false },
  ai_list_models: ['openai', 'anthropic', 'google', 'deepseek'].flatMap((vendor) => Array.from({ length: 60 }, (_, i) => `${vendor}/model-${i}`)),
  ollama_wake: { reachable: true, started: false },
  ollama_catalog: {
    budget_label: '10,3 ГБ', gpu: 'NVIDIA GeForce RTX 4070', recommended: 'qwen3:4b',
    items: [
      { id: 'qwen3:4b', label: 'Qwen3 4B Instruct', note: 'Быстрая, держит суть', download_label: '2,3 ГБ', installed: false, fits: true,
        verdict: 'Займёт 3,6 ГБ — поместится в видеопамять целиком' },
      { id: 'gemma4:12b', label: 'Gemma 4 12B', note: 'Точнее в фактах, втрое медленнее', download_label: '7,0 ГБ', installed: false,
        fits: true, verdict: 'Займёт 7,8 ГБ — поместится в видеопамять целиком' },
    ],
  },
  storage_quick: {
    at: Math.floor(Date.now() / 1000) - 240, off: ['ollama'], scanning: false,
    areas: [
      ['ollama', 10.1 * GB, 9], ['calls', 8.6 * GB, 312, true], ['preview', 1.9 * GB, 22], ['models', 1.7 * GB, 14],
      ['transcripts', 412 * MB, 284], ['updates', 187 * MB, 1], ['exports', 64 * MB, 120], ['words', 48 * MB, 96], ['logs', 12 * MB, 3],
      ['bugreports', 0, 0],
    ].map(([id, bytes, files, partial]) => ({ id, bytes, files, partial: !!partial })),
    known: ['ollama', 'calls', 'preview', 'models', 'transcripts', 'updates', 'exports', 'words', 'logs']
      .map((id) => ({ id, path: `/data/${id}`, clearable: ['preview', 'updates', 'words', 'logs'].includes(id) })),
  },
  bench_status: {
    seconds: 30,
    saved: { rows: [{ repo: 'gigaam-v4-rnnt', x: 24 }, { repo: 'gigaam-v3', x: 23 }, { repo: 'whisper-base', x: 0.8 }] },
  },
};

export const PAGES = ['general', 'hotkeys', 'audio', 'calls', 'recording', 'dictation', 'transcription', 'speakers', 'prompts', 'chatprompts',
  'models', 'cloud', 'compression', 'integrations', 'watch', 'storage', 'bench', 'advanced'];

/** The page as `openPage` gives it, with the hidden features on. */
export async function openSettings(replies = {}, size) {
  const opened = await openPage({ ...SETTINGS_REPLIES, ...replies }, size);
  await opened.page.waitForFunction(() => window.app.state.ai && window.app.state.callsKnownApps.length);
  opened.show = async (key) => {
    await opened.page.evaluate(async (page) => {
      window.app.goSettingsPage(page);
      await window.app.stateApplied();
    }, key);
    await opened.page.waitForSelector('.spage .card, .spage .pcard');
  };
  return opened;
}
