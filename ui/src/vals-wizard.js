// Values of the first-run wizard: the way through it, the downloads and what its steps show.
import { waitsForLine } from './backend/system.js';
import { clamp } from './common.js';
import { benchTime, benchTimes, onbSize, plural } from './format.js';
import { watchedPrograms } from './screens/settings/capture.js';
import { dictationWait, modelRemark, shortLabelFromEntry } from './speech-models.js';

// ---- features ------------------------------------------------------------------------------

const FEATURES = [
  { key: 'transcribe', icon: 'i-audio-lines', title: 'Расшифровка', text: 'файлы, ссылки и записи в текст', locked: true },
  { key: 'dict', icon: 'i-mic', title: 'Диктовка', text: 'текст по горячей клавише' },
  { key: 'calls', icon: 'i-users', title: 'Ассистент звонков', text: 'пишет и расшифровывает созвоны' },
  {
    key: 'ai', icon: 'i-chat-text', title: 'AI-обработка текста',
    text: 'Локальная или облачная нейросеть для встроенной саммаризации и обработки текста',
  },
];

/** Whether the user wants it. */
export const onbWants = ({ onbFeatures }, feature) => !!onbFeatures[feature];

const featureTiles = (app) => FEATURES.map((feature) => ({
  ...feature,
  on: !!feature.locked || onbWants(app.state, feature.key),
  onClick: feature.locked ? () => app.addWarn('Без расшифровки остальное не работает') : () => app.onbToggleFeature(feature.key),
}));

// ---- the way -------------------------------------------------------------------------------

const STEPS = [['perm', 'Доступы'], ['dict', 'Диктовка'], ['calls', 'Созвоны'], ['ai', 'AI-обработка'], ['done', 'Готово']];
const PERMISSION_OF = { accessibility: 'dict', screen: 'calls' };

/** Only macOS asks for permissions one by one. */
const neededPermissions = (state) => (state.platform.os === 'macos' ? state.permissions : [])
  .filter(({ id }) => id === 'microphone' || (PERMISSION_OF[id] && onbWants(state, PERMISSION_OF[id])));

/**
 * The steps after the first screen. Refused permissions hold the way up until the user restarts or says "later":
 * some of them count only after a restart, so it must be possible to go on.
 */
export function wizardPath(state) {
  const wants = Object.fromEntries(['dict', 'calls', 'ai'].map((feature) => [feature, onbWants(state, feature)]));
  const permissions = wants.dict || wants.calls ? neededPermissions(state) : [];
  const granted = permissions.every((permission) => permission.granted !== false);
  const blocked = !granted && !state.onbPermsRestarted && !state.onbPermsSkipped;
  const shown = { ...wants, perm: permissions.length > 0, done: true };
  const whole = STEPS.filter(([key]) => shown[key]).map(([key, label]) => ({ key, label }));
  return { permissions, granted, whole, flow: blocked ? whole.slice(0, 1) : whole };
}

function stepRows(app, steps, current) {
  const at = steps.findIndex(({ key }) => key === current);
  return steps.map((step, i) => ({
    ...step, done: i < at, active: i === at, onClick: i < at ? () => app.onbGo(step.key) : undefined,
  }));
}

// ---- downloads -----------------------------------------------------------------------------

const PARTS = [
  {
    key: 'asr', icon: 'i-sparkle', name: 'Модель распознавания',
    text: 'Превращает речь в текст: расшифровка записей и диктовка',
  },
  {
    key: 'diar', icon: 'i-users', name: 'Модель голосов', mb: 82,
    text: 'Разделение по спикерам, узнавание и запоминание знакомых голосов',
  },
  {
    key: 'ffmpeg', icon: 'i-film', name: 'FFmpeg', mb: 110,
    text: 'Обработка аудио и видео: извлечение звука, сжатие и перекодирование',
  },
  { key: 'ytdlp', icon: 'i-link', name: 'yt-dlp', mb: 17, text: 'Ссылки на видео и аудио: скачивает звук, чтобы расшифровать его' },
];
const NO_LINKS = 'Пока не работают только ссылки. Можно поставить yt-dlp из пакетов системы';

const recommendedOf = ({ backendModels }) => backendModels.find(({ recommended }) => recommended);

const chosenModel = ({ backendModels, onbModel }) => (
  backendModels.find(({ repo }) => repo === onbModel) || backendModels.find(({ active }) => active));

const asrOptions = (app, chosen, best = recommendedOf(app.state)) => [...app.state.backendModels]
  .sort((a, b) => (b === best) - (a === best))
  .map((entry) => ({
    repo: entry.repo, label: shortLabelFromEntry(entry), recommended: entry === best, speed: entry.speed || 0,
    note: entry.praise || modelRemark(entry),
    logo: entry.vendor ? `./logos/${entry.vendor}.svg` : '',
    size: entry.downloaded ? 'скачана' : onbSize(entry.size_mb), picked: entry === chosen, onClick: () => app.onbPickModel(entry.repo),
  }));

function partRow(part, { state, ready, started, entry }) {
  const { pct: share = 0, failed: broke } = state.onbDlParts[part.key] || {};
  const done = !!ready[part.key];
  const failed = !done && started && (!!broke || !!state.componentError);
  const pct = done ? 100 : Math.round(clamp(share, 0, 100));
  const mb = part.key === 'asr' ? entry?.size_mb || 0 : part.mb;
  return {
    ...part, done, failed, pct, mb,
    name: part.key === 'asr' && entry ? shortLabelFromEntry(entry) : part.name,
    text: part.key === 'ytdlp' && failed && !state.componentError ? NO_LINKS : part.text,
    size: part.key === 'asr' ? onbSize(mb) : `~${onbSize(mb)}`,
    status: !started || done ? '' : failed ? (waitsForLine(state) ? 'ждёт связи' : 'не вышло') : pct > 0 ? `${pct}%` : 'в очереди',
  };
}

/** Of what had to be fetched, by the sizes that were told before: the exact ones come only with the downloads. */
function totalPct(parts, begun) {
  const fetched = parts.filter(({ key, done }) => !done || begun[key]);
  const size = fetched.reduce((sum, { mb }) => sum + mb, 0);
  return size ? Math.round(fetched.reduce((sum, { pct, mb }) => sum + pct * mb, 0) / size) : 100;
}

/** Every part that is needed, and how far they are together. */
function downloadVals(app) {
  const { state } = app;
  const ready = state.componentsStatus || state.onboarding?.components || {};
  const entry = chosenModel(state);
  const started = state.onbDlStarted || !!state.toolDownload;
  const parts = PARTS.map((part) => partRow(part, { state, ready, started, entry }));
  const complete = parts.every(({ done }) => done);
  const missing = parts.reduce((sum, { done, mb }) => sum + (done ? 0 : mb), 0);
  const failed = parts.some((part) => part.failed);
  const running = started && !complete && (!failed || !!state.toolDownload);
  return {
    onbReady: !!(ready.asr && ready.diar && ready.ffmpeg),
    onbParts: parts,
    onbAsr: { canChange: (!started || (failed && !running)) && state.backendModels.length > 0, options: () => asrOptions(app, chosenModel(app.state)) },
    onbTotalPct: totalPct(parts, state.onbDlParts),
    onbFeaturesNeedDl: !started && !complete,
    onbDl: {
      started, complete, failed, running, waits: started && !complete && waitsForLine(state),
      title: complete ? 'Всё скачано' : running ? 'Скачиваем' : failed ? 'Скачалось не всё' : 'Что скачаем',
      startLabel: missing ? `Скачать · ${onbSize(missing)}` : 'Скачать всё',
    },
  };
}

/** The download in the corner of the later steps. */
function badgeVals(app, { onbReady, onbTotalPct, onbDl }) {
  const { componentError, ollamaPull } = app.state;
  if (onbDl.waits && !onbReady) {
    return { pct: onbTotalPct, label: 'Нет интернета — жду связи', hint: 'Загрузка продолжится сама — можно настраивать дальше' };
  }
  if (onbDl.started && componentError) {
    return { bad: true, label: 'Не скачалось · повторить', hint: componentError, onClick: app.onbRetry };
  }
  if (onbDl.started && !onbReady) {
    return { pct: onbTotalPct, label: `Модели · ${onbTotalPct}%`, hint: 'Модели качаются фоном — можно настраивать дальше' };
  }
  if (!ollamaPull) return null;
  const pct = Math.round(ollamaPull.pct);
  return { pct, label: `Нейронка · ${pct}%`, hint: 'Нейронка качается фоном через Ollama' };
}

const plainName = (name) => name.replace(/\((r|tm)\)/gi, '').replace(/\s+(cpu\s+)?@.*$/i, '').replace(/\s+/g, ' ').trim();

/** What will do the work. Where the system can't compute on a graphics card, none is promised. */
function deviceLine({ platform, onboarding, onbHw }) {
  const card = platform.gpuChoice && (onbHw?.gpu || (platform.os === 'macos' && onboarding?.gpu?.name));
  if (card) {
    return `Видеокарта: ${card}. Подойдёт ли она для распознавания, приложение проверит замером на первом файле.`;
  }
  const processor = !platform.gpuChoice && plainName(onboarding?.gpu?.name || '');
  return processor ? `Распознаёт процессор: ${processor}. Насколько быстро — покажет замер на последнем шаге.`
    : 'Видеокарту определить не удалось — будем считать на процессоре. Это медленнее, но работает везде.';
}

function featuresVals(app, { onbFeaturesNeedDl }) {
  return {
    onbTitle: 'Что настроить',
    onbLead: app.state.onboarding?.returning ? 'Отметьте нужное — настроенное останется как есть.'
      : 'Отметьте нужное — остальное можно включить позже.',
    onbTiles: featureTiles(app),
    onbDeviceLine: deviceLine(app.state),
    onbForward: () => {
      if (onbFeaturesNeedDl) app.onbStartDownloads();
      app.onbNext();
    },
  };
}

// ---- permissions ---------------------------------------------------------------------------

const PERMISSION_LOOKS = {
  microphone: ['i-mic', 'Микрофон'], accessibility: ['i-chip', 'Универсальный доступ'], screen: ['i-monitor', 'Запись экрана'],
};
const PERMISSION_TITLES = ['', 'Нужно одно разрешение', 'Нужны два разрешения', 'Нужны три разрешения'];

function permissionVals(app, { onbReady }, { permissions, granted, whole }) {
  const { permissionsAsked, onbPermsRestarted } = app.state;
  const wantsRestart = granted && !onbPermsRestarted;
  return {
    onbTitle: granted ? 'Всё разрешено' : PERMISSION_TITLES[permissions.length],
    onbLead: 'Система спросит о каждом один раз. Без них диктовка и запись созвонов не заработают.',
    onbPermissions: permissions.map(({ id, granted: answer, purpose, how }) => {
      const [icon, name] = PERMISSION_LOOKS[id] || ['i-info', id];
      return {
        key: id, icon, name, text: answer === false ? how : purpose, granted: answer === true,
        unknown: typeof answer !== 'boolean', asked: !!permissionsAsked[id], request: () => app.requestPermission(id),
      };
    }),
    onbPermsGranted: granted,
    onbNeedsRestart: wantsRestart && onbReady,
    // A restart would throw a half-finished download away.
    onbRestartWaits: wantsRestart && !onbReady,
    onbForward: () => app.onbSkipPerms(whole[1].key),
  };
}

// ---- calls ---------------------------------------------------------------------------------

/** The call rule the wizard shows as chosen; null when the marked programs disagree. */
export function onbRuleOf({ onbCallRule, callsKnownApps, callsTrigger }) {
  if (onbCallRule) return onbCallRule;
  const rules = new Set(callsKnownApps.filter((program) => program.on).map((program) => program.rule).filter(Boolean));
  if (rules.size > 1) return null;
  const [rule] = rules;
  if (rule && rule !== 'off') return rule;
  return callsTrigger === 'auto' ? 'audio' : 'ask';
}

const CALL_RULES = [['ask', 'Спрашивать'], ['audio', 'Только звук'], ['video', 'Звук и видео']];

function callVals(app) {
  const { state } = app;
  const rule = onbRuleOf(state);
  const programs = watchedPrograms(app).map((program) => {
    const on = state.callsKnownApps.some((known) => program.exes.includes(known.exe) && known.on);
    return { ...program, on, onClick: () => app.onbToggleCallApp(program.exes, on, rule || 'ask') };
  });
  const chosen = programs.filter(({ on }) => on);
  return {
    onbTitle: 'Созвоны запишутся сами',
    onbLead: 'Приложение заметит звонок и сделает расшифровку с именами. Предупредить собеседников — ваша задача.',
    onbRules: CALL_RULES.filter(([key]) => key !== 'video' || state.callsVideoRules)
      .map(([key, label]) => ({ label, on: key === rule, onClick: () => app.onbSetCallRule(key) })),
    onbRule: rule || 'ask',
    onbCallApps: programs,
    onbCallAppsChosen: chosen,
    onbCallAppsLabel: chosen.map(({ title }) => title).join(', ') || 'Ничего не выбрано',
    onbCallAppsEmpty: !chosen.length && !!state.onbCallAppsTried,
    onbForward: chosen.length ? app.onbNext : () => app.setState({ onbCallAppsTried: true, onbCallAppsPop: false }),
  };
}

// ---- the end -------------------------------------------------------------------------------

const speedWords = (x) => {
  if (x <= 1) return 'дольше, чем слушать.';
  const times = benchTimes(x);
  return `в ${times.includes(',') ? `${times} раза` : plural(times, 'раз', 'раза', 'раз')} быстрее, чем слушать.`;
};

const NOTICED_WAIT = 2;  // seconds

/** For who waits for each phrase: the recommended model, when it is a lighter one. */
function lighterOffer(state, entry, { phrase }) {
  const lighter = recommendedOf(state);
  if (!(phrase > NOTICED_WAIT) || !lighter || !(lighter.size_mb < entry.size_mb)) return null;
  const size = lighter.downloaded ? '' : ` · ${onbSize(lighter.size_mb)}`;
  return { repo: lighter.repo, label: `Быстрее: ${shortLabelFromEntry(lighter)}${size}` };
}

/** The speed of the chosen model, else of the first one that was measured. */
export function benchResult(state) {
  const results = [...state.benchRows, ...(state.bench?.saved?.rows || [])];
  const chosen = chosenModel(state);
  for (const entry of [chosen, ...state.backendModels].filter(Boolean)) {
    const row = results.find(({ repo, error, x }) => repo === entry.repo && !error && x > 0);
    if (row) {
      return {
        title: `Час записи — за ${benchTime(60 / row.x)}`, text: `${shortLabelFromEntry(entry)}, ${speedWords(row.x)}`,
        live: row.phrase > 0 ? dictationWait(row.phrase) : '', lighter: lighterOffer(state, entry, row),
      };
    }
  }
  return null;
}

/** A Wayland desktop asks as soon as the wizard is through, and doesn't say what for. */
function nextQuestion(state) {
  const typing = state.permissions.find(({ id }) => id === 'accessibility');
  const asks = state.platform.os === 'linux' && onbWants(state, 'dict') && typing?.granted === false && typing.can_ask;
  return asks ? 'Дальше рабочий стол спросит об удалённом взаимодействии. Разрешите его: так диктовка вставляет текст в другие программы.' : '';
}

function doneVals(app, { onbReady, onbDl }) {
  const { state } = app;
  const { componentError, onbBenchStarted, benchRunning } = state;
  return {
    onbTitle: onbReady ? 'Всё готово' : 'Почти готово',
    onbLead: onbReady ? 'Перетащите файл в окно — он станет текстом.'
      : onbDl.waits ? 'Модели докачаются, когда появится интернет.'
      : componentError ? 'Модели не скачались — попробуйте ещё раз.' : 'Модели докачиваются — работать можно уже сейчас.',
    onbBenchResult: onbBenchStarted && !benchRunning ? benchResult(state) : null,
    onbBenchRun: app.onbBenchRun,
    onbNextQuestion: nextQuestion(state),
    onbForward: app.onbFinish,
  };
}

const STEP_VALUES = {
  features: featuresVals,
  perm: permissionVals,
  dict: () => ({
    onbTitle: 'Диктовка в любом окне', onbLead: 'Нажмите клавишу, скажите — текст появится там, где стоит курсор.',
  }),
  calls: callVals,
  ai: () => ({
    onbTitle: 'Где думать нейросети', onbLead: 'Она делает конспекты, отвечает на вопросы о записи и правит текст.',
  }),
  done: doneVals,
};

export function wizardVals(app) {
  const { state } = app;
  if (!state.onboardingOpen) return { onbFlow: [] };
  const path = wizardPath(state);
  const onFeatures = state.onbStep === 'features';
  const isOnPath = path.flow.some(({ key }) => key === state.onbStep);
  const step = onFeatures || isOnPath ? state.onbStep : path.flow[0].key;
  const downloads = downloadVals(app);
  return {
    onbFlow: path.flow,
    onbStep: step,
    onbSteps: onFeatures ? [] : stepRows(app, path.whole, step),
    ...downloads,
    onbDlBadge: onFeatures ? null : badgeVals(app, downloads),
    onbNextLabel: step === 'done' ? 'Завершить настройку' : 'Дальше',
    onbForward: app.onbNext,
    ...STEP_VALUES[step](app, downloads, path),
  };
}
