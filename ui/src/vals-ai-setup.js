// Values for connecting a language model: the dialog over a record and the wizard's step show the same.
import { isOpen, keyOf, modelOf, offeredModel, presetOf, providerOf, runsHere } from './language-models.js';

/** Where to compute: the user's choice, else where his service is, even if it can't answer now, else what suits the machine. */
export function aiWhere({ ai, onbHw, aiWhere: chosen }) {
  const provider = providerOf(ai);
  const here = runsHere(ai, provider) || (!modelOf(ai, provider) && onbHw?.local_ok);
  return chosen || (here ? 'local' : 'cloud');
}

const list = (...parts) => parts.filter(Boolean).join(', ');

/** What the machine can do; nothing is claimed before it has been looked at. */
export function hardwareHint({ onbHw }, fits, advice) {
  if (!onbHw) return '';
  const { local_ok: fast, gpu, vram_label: vram, ram_label: ram } = onbHw;
  return fast ? `${fits}: ${list(gpu || 'видеокарта найдена', vram)}. Ключ и оплата не нужны.`
    : `${list(gpu || 'Подходящей видеокарты не нашли', ram && `${ram} памяти`)}. Локальная модель будет думать долго — ${advice}`;
}

// ---- on this computer ----------------------------------------------------------------------

/** The state of the local server in one line, and what helps. */
export function ollamaLine({ ai, aiOllamaWaking }) {
  if (!ai) return { text: 'Ищу Ollama…', busy: true };
  const { reachable, installed, model } = ai.ollama || {};
  if (reachable) return { tone: 'ok', text: model ? `Ollama на месте, модель: ${model}` : 'Ollama на месте. Осталось выбрать модель' };
  if (aiOllamaWaking) return { text: 'Запускаю Ollama…', busy: true };
  if (installed) return { tone: 'warn', text: 'Ollama установлена, но не запущена', help: 'start' };
  return { tone: 'warn', text: 'Ollama не найдена. Поставьте её и вернитесь — или выберите облако', help: 'install' };
}

/** Models worth downloading first, then what the user has put there. */
export function localModelRows({ ai, ollamaCatalog }) {
  const chosen = ai?.ollama?.model;
  const known = (ollamaCatalog?.items || []).map(({ id, label, note, installed, fits, download_label: size }) => ({
    id, label, note, installed: !!installed, tight: !fits, size: !fits ? 'памяти впритык' : installed ? 'уже стоит' : size,
  }));
  const own = (ollamaCatalog?.others || []).map(({ id }) => ({ id, label: id, note: 'уже стоит в Ollama', installed: true }));
  return [...known, ...own].map((row) => ({ ...row, picked: row.id === chosen }));
}

export const modelNames = ({ aiModels, aiModelsFor }, provider) => (
  aiModelsFor === provider ? aiModels.map((model) => model.id ?? model) : []);

export function lmStudioLine(state, provider) {
  const found = modelNames(state, provider).length;
  if (state.aiModelsLoading) return { text: 'Стучусь в LM Studio…', busy: true };
  if (state.aiModelsFor !== provider) return { text: 'В LM Studio: вкладка Developer → Start Server. Потом нажмите «Проверить»' };
  return found ? { tone: 'ok', text: `LM Studio на месте, загружено моделей: ${found}` }
    : { tone: 'warn', text: state.aiModelsError || 'Сервер не ответил или в нём не загружена ни одна модель' };
}

// ---- in the cloud --------------------------------------------------------------------------

const SHOWN_MODELS = 20;

export function cloudVals(app) {
  const { state } = app;
  const { ai, aiKeyEditing, aiKeyDraft } = state;
  const provider = app.cloudProvider();
  const key = keyOf(ai, provider);
  const models = modelNames(state, provider);
  const aiKeySaved = !!key && !aiKeyEditing;
  return {
    provider,
    isCustom: !!presetOf(ai, provider)?.custom,
    hasKey: !!key,
    aiKeySaved,
    aiKeyFieldValue: aiKeySaved ? `${'•'.repeat(12)}${key.tail || ''}` : aiKeyDraft,
    aiCanSaveKey: aiKeyDraft.trim() !== '',
    model: offeredModel(ai, provider),
    models: models.slice(0, SHOWN_MODELS),
    onbCloudModelsMore: Math.max(0, models.length - SHOWN_MODELS),
  };
}

// ---- the dialog over a record --------------------------------------------------------------

const NOTES = {
  cloud: 'Текст расшифровки уходит сервису. Быстро и без установки, но платно.',
  local: 'Ничего не уходит наружу и не стоит денег. Нужна Ollama или LM Studio.',
};

/** Why the last button is off. */
function lackOf(app, where) {
  const { ai, ollamaPull } = app.state;
  if (ollamaPull) return 'Модель ещё качается';
  if (where === 'cloud') {
    const { isCustom, hasKey } = cloudVals(app);
    if (isCustom && !ai.base_url) return 'Укажите адрес сервера';
    if (!isCustom && !hasKey) return 'Вставьте ключ';
  }
  return 'Выберите модель';
}

export function aiSetupVals(app) {
  const { state } = app;
  if (!state.aiSetupOpen) return { aiSetup: null };
  const isFirst = state.aiSetupStep !== 'how';
  const where = aiWhere(state);
  const provider = app.shownProvider();
  const canGoOn = isFirst || (!!offeredModel(state.ai, provider) && isOpen(state.ai, provider) && !state.ollamaPull);
  return {
    aiSetup: {
      isFirst,
      where,
      steps: [
        { label: 'Где считать', done: !isFirst, active: isFirst },
        { label: where === 'cloud' ? 'Ключ и модель' : 'Сервис и модель', done: false, active: !isFirst },
      ],
      hint: hardwareHint(state, 'Железо потянет локальную модель', 'проще подключить ключ.'),
      note: NOTES[where],
      backLabel: isFirst ? 'Отмена' : 'Назад',
      nextLabel: isFirst ? 'Дальше' : 'Вернуться к записи',
      canGoOn,
      lacks: canGoOn ? '' : lackOf(app, where),
      onNext: () => {
        // The shown choice counts even if it was never clicked.
        if (isFirst && !state.aiWhere) app.pickAiWhere(where);
        app.aiSetupNext();
      },
    },
  };
}
