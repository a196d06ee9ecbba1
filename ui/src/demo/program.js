// The demonstration: what stands in for `window.korvel` in an ordinary browser. It answers commands from sample data and
// plays short scenes through the same events as the program, so the page knows no second way to do anything.
import { wait } from '../common.js';
import { basename } from '../format.js';
import { AI, FIXED_REPLIES, MODELS, NAMES, UTTERANCES, records as sampleRecords } from './sample-data.js';

const STEP_MS = 50;
const SAMPLE_SEC = 126;
const REFUSAL = 'В браузере это не работает: нужна сама программа';

const nowSec = () => Math.floor(Date.now() / 1000);

// ---- what the program would keep ---------------------------------------------------------------

const firstConfig = () => ({ ui: { notes_seen: '3.8' } });

const handlers = {};
const running = new Map();
let records = sampleRecords(nowSec());
let config = firstConfig();

const emit = (event, payload) => handlers[event]?.forEach((handler) => handler({ event, payload }));
const setting = (key, fallback) => key.split('.').reduce((part, name) => part?.[name], config) ?? fallback;

function setSetting({ key, value }) {
  const names = key.split('.');
  const group = names.slice(0, -1).reduce((part, name) => (part[name] ??= {}), config);
  group[names.at(-1)] = value;
}

/** The choice moves on to a model that is still there. */
function models() {
  const ready = MODELS.filter((model) => model.downloaded);
  const active = ready.find((model) => model.repo === setting('model.asr_model')) || ready[0];
  return MODELS.map((model) => ({ ...model, active: model === active }));
}
const model = (repo) => MODELS.find((one) => one.repo === repo);

function savePrompts({ prompts: overrides }) {
  const builtin = AI.prompts.map((item) => ({ ...item, ...overrides.find(({ id }) => id === item.id) }));
  const own = overrides.filter((item) => !AI.prompts.some(({ id }) => id === item.id));
  return {
    prompt_overrides: overrides,
    prompts: [...builtin, ...own].filter((item) => !item.hidden),
    hidden_prompts: builtin.filter((item) => item.hidden),
  };
}

// ---- scenes ------------------------------------------------------------------------------------

/** Tells the share that is done, step by step. */
async function advance(length, tell) {
  for (let passed = STEP_MS; passed <= length; passed += STEP_MS) {
    await wait(STEP_MS);
    tell(passed / length);
  }
}

const wordsOf = ({ start, end, text }) => text.split(' ').map((word, i, all) => (
  { text: word, start: start + ((end - start) * i) / all.length, end: start + ((end - start) * (i + 1)) / all.length }));

async function playJob(key, name = basename(key)) {
  const run = {};
  running.set(key, run);
  const tell = (event, payload) => running.get(key) === run && emit(event, { key, ...payload });
  const transcribes = setting('switches.transcription', 1) >= 0.5;
  const compresses = !transcribes || setting('switches.compression', 0) >= 0.5;
  const record = { key, file: key, name, duration_sec: SAMPLE_SEC, created_at: nowSec(), compress_only: !transcribes };
  tell('job:start', { name });
  tell('job:mode', { mode: !transcribes ? 'compress' : compresses ? 'both' : 'transcribe' });
  if (transcribes) {
    tell('job:stage', { stage: 'asr', pct: 0 });
    for (let shown = 1; shown <= UTTERANCES.length; shown += 1) {
      await wait(550);
      tell('job:words', { words: UTTERANCES.slice(0, shown).flatMap(wordsOf), pct: shown / UTTERANCES.length });
    }
    await wait(450);
    tell('job:speakers', Object.assign(record, { utterances: UTTERANCES, names: NAMES }));
    tell('job:saved', record);
    await wait(500);
  }
  if (compresses) {
    await advance(5000, (pct) => tell('job:stage', { stage: 'compress', pct }));
    Object.assign(record, { compressed: `${key} (сжато)`, compressed_bytes: 38e6, compressed_source_bytes: 214e6 });
  }
  if (running.get(key) !== run) return;
  records = [record, ...records.filter((old) => old.key !== key)];
  tell('job:done', record);
}

async function playDownload(repo) {
  await advance(1600, (share) => emit('models:progress', { part: repo ? '' : 'asr', repo, done: share, total: 1 }));
  if (repo) model(repo).downloaded = true;
  emit('models:done', { ok: true, repo });
}

async function playBench(repos) {
  for (const [index, repo] of repos.entries()) {
    emit('bench:progress', { label: model(repo).label.split(' — ')[0], index, total: repos.length });
    await wait(1400);
  }
  emit('bench:done', {});
}

async function playUpdate() {
  const update = { version: '3.9.0' };
  emit('update:checking');
  await wait(700);
  emit('update:downloading', update);
  await wait(2000);
  emit('update:ready', update);
}

// ---- commands ----------------------------------------------------------------------------------

const COMMANDS = {
  get_config: () => config,
  set_config_value: setSetting,
  set_compression: ({ value }) => setSetting({ key: 'switches.compression', value: Number(value) }),
  reset_config() { config = firstConfig(); },

  enqueue_paths({ paths }) { paths.forEach((path) => playJob(path, `${basename(path)}.mp4`)); },
  transcribe_url({ url }) { playJob(url); },
  regenerate({ file }) { playJob(file); },
  cancel_job({ file }) {
    running.delete(file);
    emit('job:cancelled', { key: file });
    return 'queued';
  },

  history_page: () => ({ items: records, total: records.length }),
  history_total: () => records.length,
  history_search: () => ({ items: [] }),
  history_files: () => ({ video: null, exports: [] }),
  rename_history: ({ title }) => title.trim(),
  delete_history({ key }) {
    records = records.filter((record) => record.key !== key);
    return true;
  },
  rename_speaker: () => 0,

  list_models: models,
  download_model({ repo }) { playDownload(repo); },
  download_models() { playDownload(); },
  delete_model({ repo }) { model(repo).downloaded = false; },
  bench_run({ repos }) { playBench(repos); },

  ai_config: () => ({ ...AI, ...config.ai }),
  ai_prompts_save: (args) => Object.assign(config.ai ??= {}, savePrompts(args)),
  check_update_now() { playUpdate(); },
  apply_update() { setTimeout(() => emit('update:none'), 900); },
  send_bug_report: () => ({ sent: true }),
};

// The page has changed its own state already, and nothing here depends on these.
const ACCEPTED = /^(set_|onboarding_|ui_close_|update_history$|export_transcript$|rediarize$|allow_asset$|forget_drafts$|.*_monitor_)/;

async function invoke(name, args) {
  if (Object.hasOwn(COMMANDS, name)) return structuredClone(COMMANDS[name](args) ?? null);
  if (Object.hasOwn(FIXED_REPLIES, name)) return structuredClone(FIXED_REPLIES[name]);
  if (ACCEPTED.test(name)) return null;
  throw REFUSAL;
}

// ---- files -------------------------------------------------------------------------------------

const SILENCE_RATE = 8000;

/** A WAV file of one byte a sample. */
function silence(seconds) {
  const size = Math.round(seconds * SILENCE_RATE);
  const head = new Uint32Array([16, 0x10001, SILENCE_RATE, SILENCE_RATE, 0x80001]);
  const parts = ['RIFF', Uint32Array.of(36 + size), 'WAVEfmt ', head, 'data', Uint32Array.of(size), new Uint8Array(size).fill(128)];
  return new Blob(parts, { type: 'audio/wav' });
}

/** Every record plays silence of its own length. */
function fileUrl(path) {
  const record = records.find(({ file, compressed }) => path === file || path === compressed);
  return record ? URL.createObjectURL(silence(record.duration_sec)) : '';
}

export const standIn = {
  invoke,
  async listen(event, handler) {
    (handlers[event] ??= new Set()).add(handler);
    return () => handlers[event].delete(handler);
  },
  fileUrl,
  dialog: {
    open: async ({ directory }) => (directory ? '/Документы/Расшифровки' : '/Видео/Запись встречи'),
    save: async ({ defaultPath }) => defaultPath,
  },
  opener: {
    openUrl: async (url) => { window.open(url, '_blank', 'noopener'); },
    reveal: async () => emit('job:log', { message: 'Показано в папке' }),
  },
  webview: { onDragDrop: async () => () => {} },
};
