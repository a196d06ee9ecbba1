// Values of the record's summary and chat.
import { editText } from './app/ai-edit.js';
import { recordId } from './backend/rows.js';
import { capFirst, clockLabel, fmtTime, joined, spanLabel } from './format.js';
import { aiReady, markedOf, modelOf, providerOf } from './language-models.js';

const STALE_SHARE = 0.15;

const shortModel = (model) => String(model || '').split('/').pop();

function readyVals(state) {
  const ready = aiReady(state);
  const onlyKeyMissing = !ready && state.ai?.enabled !== false && !!modelOf(state.ai, providerOf(state.ai));
  return { ready, connectLabel: onlyKeyMissing ? 'Добавить ключ' : 'Подключить' };
}

// ---- the thinking block ----------------------------------------------------------------------

const stepRows = (steps) => steps.map((step, i) => ({
  key: i,
  label: step.label,
  running: !step.t1,
  time: step.t1 ? spanLabel(step.t1 - step.t0) : clockLabel(Date.now() - step.t0),
}));

const RUN_TITLES = { summary: 'Думаю', chat: 'Думаю', edit: 'Правлю расшифровку' };

/** In the others the steps say enough. */
const TOLD_PHASES = ['map', 'reduce', 'edit', 'wait'];

/** The run that is going on this very record. */
function runVals(app, state, key) {
  if (!state.aiRunning || state.aiKey !== key) return null;
  const stream = app._aiStream;
  return {
    kind: state.aiKind,
    title: RUN_TITLES[state.aiKind],
    clock: state.aiStartedAt ? clockLabel(Date.now() - state.aiStartedAt) : '',
    request: state.aiRequest || '',
    plan: state.aiPlan,
    note: TOLD_PHASES.includes(state.aiPhase) ? capFirst(state.aiNote) : '',
    steps: stepRows(state.aiSteps),
    open: state.aiThoughtOpen,
    thinks: !!stream?.think && !stream.text,
    answers: !!stream?.text,
    pct: state.aiPhase !== 'reduce' && TOLD_PHASES.includes(state.aiPhase) ? state.aiPct : null,
    asked: app._question?.shown,
  };
}

const ENDED = { cancelled: 'Остановлено через', error: 'Прервалось через' };
const DONE = { summary: 'Конспект собран за', chat: 'Ответ за' };

/** Under an older answer, a run that has ended without one would seem to be that answer's. */
function lastRunVals({ aiLastRun: run, aiLastRunOpen }, key, kind, answered) {
  if (!run || run.key !== key || run.kind !== kind || (answered && run.status !== 'ok')) return null;
  return {
    title: `${ENDED[run.status] || DONE[kind]} ${spanLabel(run.endedAt - run.startedAt)}`,
    open: aiLastRunOpen,
    request: run.request || '',
    plan: run.plan,
    think: run.think,
    steps: stepRows(run.steps),
  };
}

// ---- summary ---------------------------------------------------------------------------------

const sizes = new WeakMap();

function textSize(lines) {
  if (!sizes.has(lines)) sizes.set(lines, lines.reduce((sum, { text }) => sum + String(text || '').trim().length, 0));
  return sizes.get(lines);
}

/** The text changed so much since its summary that this one may be wrong. */
export function isStale(summary, lines) {
  const before = summary?.source_chars || 0;
  return before > 0 && Math.abs(textSize(lines) - before) > before * STALE_SHARE;
}

function madeAt(app, seconds) {
  if (!seconds) return '';
  const at = new Date(seconds * 1000);
  const day = app.historyDayLabel(at);
  return `${day[0].toLowerCase()}${day.slice(1)}, ${fmtTime(at)}`;
}

function summaryVals(app, job, lines) {
  const summary = job.ai?.summary;
  if (!summary?.text?.trim()) return null;
  return {
    text: summary.text,
    meta: joined(shortModel(summary.model || (!job.ai.chat?.length && job.ai.model)), madeAt(app, summary.created_at)),
    stale: isStale(summary, lines),
  };
}

const KEEP = [
  ['aiOptTimestamps', 'Таймкоды'], ['aiOptSpeakers', 'Имена'], ['aiOptSections', 'Разделы'], ['aiOptBullets', 'Списком'],
  ['aiOptActions', 'Следующие шаги'],
];
const LANGUAGES = [['ru', 'Русский'], ['en', 'English'], ['auto', 'Как в записи']];

function choiceVals(app, state) {
  const { ai, aiPromptPick, aiOwnSummary } = state;
  const picked = aiPromptPick || ai?.default_prompt || 'summary';
  const start = () => {
    app.closeAnchored();
    return app.runOwnSummary();
  };
  return {
    prompts: (ai?.prompts || []).filter(({ kind }) => !kind || kind === 'summary' || kind === 'both').map((prompt) => ({
      ...prompt, on: !aiOwnSummary.trim() && prompt.id === picked, onClick: () => app.pickAiPrompt(prompt.id),
    })),
    own: aiOwnSummary,
    onOwn: (e) => app.setState({ aiOwnSummary: e.target.value, ...(e.target.value.trim() ? { aiPromptPick: '' } : {}) }),
    keep: KEEP.map(([name, label]) => ({
      key: name, label, on: state[name], onClick: () => app.toggleAiOpt(name),
    })),
    languages: LANGUAGES.map(([key, label]) => ({
      key, label, on: state.aiOptLang === key, onClick: () => app.setAiLang(key),
    })),
    autostart: state.aiOptAutostart,
    onStart: start,
  };
}

// ---- chat ------------------------------------------------------------------------------------

const SAMPLES = 3;
const SAMPLE_LENGTH = 100;
const samples = new WeakMap();

/** Both texts from shortly before the first difference on. */
function around(was, willBe) {
  let at = 0;
  while (at < was.length && was[at] === willBe[at]) at += 1;
  const from = at < SAMPLE_LENGTH / 2 ? 0 : was.lastIndexOf(' ', at - 30) + 1;
  return [was, willBe].map((text) => `${from ? '…' : ''}${text.slice(from, from + SAMPLE_LENGTH)}${text.length > from + SAMPLE_LENGTH ? '…' : ''}`);
}

/** Some of the lines that an edit changes, from all over the record. */
function editSamples(result) {
  if (!samples.has(result)) {
    const changed = result.utterances.map(({ was, text }) => [was?.trim(), text.trim()])
      .filter(([was, willBe]) => was !== undefined && was !== willBe);
    const count = Math.min(SAMPLES, changed.length);
    samples.set(result, Array.from({ length: count }, (_, i) => around(...changed[Math.floor(i * changed.length / count)])));
  }
  return samples.get(result);
}

function editVals(app, { aiEditResult: result }, job, key) {
  if (result?.key === key) {
    return {
      title: result.title || 'Правка расшифровки', text: editText(result), canApply: result.changed > 0, samples: editSamples(result),
    };
  }
  return app.nextStep(job)?.isAi ? { applied: true } : null;
}

/** Everything the chat can be told with one press; an edit changes the text instead of answering. */
const commandVals = (app, { ai }) => (ai?.prompts || []).filter(({ kind }) => kind !== 'summary').map((prompt) => ({
  ...prompt,
  onClick: () => {
    app.closeAnchored();
    return prompt.kind === 'edit' ? app.aiEditTranscript(prompt.body, prompt.title) : app.runAiPrompt(prompt.id);
  },
}));

function modelVals(app, { ai }) {
  const provider = app.aiProvider();
  const model = modelOf(ai, provider);
  const offered = provider === 'ollama' ? ai?.ollama?.models || [] : markedOf(ai, provider);
  return {
    label: shortModel(model),
    options: [...new Set([model, ...offered])].filter(Boolean).map((id) => ({
      key: id,
      label: shortModel(id),
      on: id === model,
      onClick: () => {
        app.closeAnchored();
        app.setAiModel(id, provider);
      },
    })),
  };
}

export function jobAiVals(app, state, job, lines) {
  const key = recordId(job);
  const run = runVals(app, state, key);
  const mode = job.aiMode;
  // On the tab of what has failed, also when that ended while another one was open.
  const isItsTab = (mode === 'summary') === (state.aiKind === 'summary');
  const values = { jobAi: { ...readyVals(state), run, error: state.aiErrorKey === key && isItsTab ? state.aiError : '' } };
  if (mode === 'summary') {
    Object.assign(values.jobAi, {
      summary: summaryVals(app, job, lines), piece: state.aiPiece?.key === key && state.aiPiece.summary.text, choice: choiceVals(app, state), last: lastRunVals(state, key, 'summary', !!job.ai?.summary),
    });
  }
  if (mode === 'chat') {
    Object.assign(values.jobAi, {
      messages: job.ai?.chat || [], edit: editVals(app, state, job, key), commands: commandVals(app, state),
      model: modelVals(app, state), last: lastRunVals(state, key, 'chat', !!job.ai?.chat?.length), input: job.aiChatInput || '', listens: !!state.chatMicOn,
    });
  }
  return values;
}
