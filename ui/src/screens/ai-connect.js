// Connecting a language model: the same blocks serve the dialog over a record and the wizard's step.
import { announced, card, chip, input, nbsp, progressBar, radioGroup, spinner } from '../ds.js';
import { modelOf } from '../language-models.js';
import { Icon, html } from '../util.js';
import { cloudVals, lmStudioLine, localModelRows, modelNames, ollamaLine } from '../vals-ai-setup.js';
import { pickField, pickOption } from './pick-list.js';
import { button } from './settings/parts.js';
import { GUIDES, OLLAMA_SITE, addressOf } from './settings/services.js';

const WHERE = [
  ['local', 'i-monitor', 'Локально', 'Ничего не уходит наружу и не стоит денег'],
  ['cloud', 'i-cloud', 'В облаке', 'Быстро и без установки, но платно'],
];

/** On this computer or in the cloud; `bare` where the reasons stand below. */
export const whereTiles = (current, choose, { bare } = {}) => radioGroup('Где считать', 'grid2', WHERE
  .map(([key, icon, title, text]) => card({
    key, icon, title, text: !bare && text, role: 'radio', on: key === current, onClick: () => choose(key),
  })));

const caption = (text) => html`<div class="lb">${text}</div>`;

const serviceChips = (presets, edited, choose) => radioGroup('Сервис', 'svcs', presets
  .map(({ id, label }) => chip(label, () => choose(id), { key: id, role: 'radio', on: id === edited })));

const stateLine = ({ text, tone = '', busy }, ...help) => html`<div class=${`stline ${tone}`} role="status">${
  busy ? spinner(14) : html`<i></i>`}<span class="grow">${announced(text)}</span>${help}</div>`;

const modelMark = () => Icon('i-sparkle', 15);

// ---- on this computer ----------------------------------------------------------------------

function ollamaHelp(app, help) {
  if (app.state.aiOllamaChecking) return [spinner(14)];
  if (help === 'start') return [button('Запустить Ollama', app.findOllama)];
  if (help === 'install') {
    return [button('Скачать Ollama', () => app.openExternal(OLLAMA_SITE)), button('Проверить', app.findOllama, { kind: 'xs quiet' })];
  }
  return [];
}

const pullLine = ({ model, pct, note }) => html`<div class="pull" role="status"><div class="row small"><span class="grow cut">${
  model} · ${note || 'качаем через Ollama'}</span><span>${Math.round(pct)}%</span></div>${progressBar(pct)}</div>`;

function ollamaModels(app) {
  const { onbLocalPop, ai } = app.state;
  const chosen = localModelRows(app.state).find(({ picked }) => picked);
  const options = () => {
    const rows = localModelRows(app.state);
    return rows.length ? rows.map((row) => pickOption({
      key: row.id, label: row.label, note: row.note, on: row.picked, onClick: () => app.onbPickLocalModel(row.id, row.installed),
      side: row.size && html`<span class=${row.tight ? 'tiny warn' : 'tiny muted'}>${row.size}</span>`,
    })) : html`<p class="note none">Загружаю список…</p>`;
  };
  return html`${caption('Модель')}${pickField(app, {
    open: onbLocalPop, label: 'Модель', value: chosen?.label || ai.ollama.model || 'Модель не выбрана', remark: chosen?.note,
    mark: modelMark(), onToggle: app.onbToggleLocalPop,
  }, options)}`;
}

function ollamaBlock(app) {
  const { ai, ollamaPull } = app.state;
  const line = ollamaLine(app.state);
  return html`${stateLine(line, ollamaHelp(app, line.help))}${ai?.ollama?.reachable && ollamaModels(app)}
    ${ollamaPull && pullLine(ollamaPull)}`;
}

function lmStudioBlock(app, preset) {
  const { ai, aiSvcDraft, aiSvcPop, aiModelsLoading } = app.state;
  const models = modelNames(app.state, preset.id);
  const chosen = modelOf(ai, preset.id);
  return html`${caption('Адрес сервера')}<div class="path">${input({
    label: 'Адрес сервера', value: aiSvcDraft ?? addressOf(ai, preset), onInput: app.onAiSvcBaseInput,
    onCommit: () => app.commitAiSvcBase(preset.id),
  })}${button(aiModelsLoading ? 'Проверяю…' : 'Проверить', () => app.loadAiModels(preset.id, true), { kind: 'sm', disabled: aiModelsLoading })}</div>
  ${stateLine(lmStudioLine(app.state, preset.id))}
  ${models.length > 0 && html`${caption('Модель')}${pickField(app, {
    open: aiSvcPop, label: 'Модель', value: chosen || 'Не выбрана', mark: modelMark(), onToggle: app.toggleFlagPop('aiSvcPop'),
  }, () => models.map((model) => pickOption({
    label: model, on: model === chosen, onClick: () => { app.setAiModel(model, preset.id); app.setPop('aiSvcPop', false); },
  })))}`}`;
}

export function localBlock(app) {
  const presets = (app.state.ai?.presets || []).filter(({ local }) => local);
  const edited = presets.find(({ id }) => id === app.localProvider());
  return html`${presets.length > 0 && serviceChips(presets, edited?.id, app.pickLocalProvider)}
    ${edited && edited.id !== 'ollama' ? lmStudioBlock(app, edited) : ollamaBlock(app)}`;
}

// ---- in the cloud --------------------------------------------------------------------------

/** A stored key shows its end only; stepping into the field begins a new one and leaves the old one until then. */
function keyField(app, { aiKeySaved, aiKeyFieldValue, aiCanSaveKey }) {
  const { aiTesting, aiTestResult, aiTestFailed, aiKeyShown } = app.state;
  const replace = () => aiKeySaved && app.replaceAiKey();
  const submit = (e) => { if (e.key === 'Enter' && !e.isComposing && aiCanSaveKey) app.onbSaveAndCheckKey(); };
  return html`${caption('Ключ доступа')}<div class="path"><div class="keybox">
    <button type="button" class="ib" disabled=${aiKeySaved} title=${aiKeyShown ? 'Скрыть ключ' : 'Показать ключ'}
      aria-label=${aiKeyShown ? 'Скрыть ключ' : 'Показать ключ'} onClick=${app.toggleAiKeyShown}>${
        Icon(aiKeyShown && !aiKeySaved ? 'i-eye-off' : 'i-eye', 15)}</button>
    <input class="input" type=${aiKeySaved || aiKeyShown ? 'text' : 'password'} aria-label="Ключ доступа" autocomplete="off"
      spellcheck=${false} placeholder="Вставьте ключ" value=${aiKeyFieldValue} onInput=${app.onAiKeyInput} onKeyDown=${submit}
      readOnly=${aiKeySaved} onFocus=${replace} onClick=${replace}
      onBlur=${() => !app.state.aiKeyDraft && app.state.aiKeyEditing && app.cancelAiKeyEdit()} />
    ${aiKeySaved && !aiTesting && (aiTestFailed
      ? Icon('i-x', 15, 2.6, 'none', 'currentColor', undefined, 'failed') : Icon('i-check', 15, 2.6, 'none', 'currentColor', undefined, 'okay'))}</div>
    ${aiCanSaveKey && button(aiTesting ? 'Проверяю…' : 'Проверить', app.onbSaveAndCheckKey, { kind: 'sm primary', disabled: aiTesting })}</div>
    <div class="note ok" role="status">${announced(aiTestResult)}</div>`;
}

function cloudModels(app, { model: chosen, models, onbCloudModelsMore }, openSettings) {
  const { aiModelsError, aiModelsLoading, onbCloudModelPop } = app.state;
  const options = () => html`${models.map((model) => pickOption({ label: model, on: model === chosen, onClick: () => app.onbPickCloudModel(model) }))}
    ${!models.length && html`<p class="note none">${aiModelsLoading ? 'Загружаю список…' : aiModelsError || 'Список пуст — проверьте ключ'}</p>`}
    ${onbCloudModelsMore > 0 && html`<button type="button" role="option" aria-selected="false" class="opt small" onClick=${openSettings}>${
      Icon('i-gear', 14)}Ещё ${onbCloudModelsMore} — в настройках</button>`}`;
  return html`${caption('Модель')}${pickField(app, {
    open: onbCloudModelPop, label: 'Модель', value: chosen || 'Модель не выбрана', mark: aiModelsLoading ? spinner(15) : modelMark(),
    onToggle: app.onbToggleCloudModelPop,
  }, options)}`;
}

const guide = (app, { text, site }) => html`<div class="guide"><p class="note grow">${nbsp(text)}</p>${
  site && button('Открыть сайт', () => app.openExternal(site))}</div>`;

export function cloudBlock(app, openSettings) {
  const { ai, aiBaseDraft } = app.state;
  if (!ai) return stateLine({ text: 'Загружаю настройки…', busy: true });
  const cloud = cloudVals(app);
  const help = GUIDES[cloud.isCustom ? 'custom' : cloud.provider];
  return html`${serviceChips(ai.presets.filter(({ local }) => !local), cloud.provider, app.pickCloudProvider)}
    ${!cloud.aiKeySaved && !(cloud.isCustom && ai.base_url) && help && guide(app, help)}
    ${cloud.isCustom && html`${caption('Адрес сервера')}<div class="path">${input({
      label: 'Адрес сервера', placeholder: 'https://…/v1', value: aiBaseDraft ?? ai.base_url ?? '', onInput: app.onAiBaseInput,
      onCommit: app.commitAiBase,
    })}</div>`}
    ${keyField(app, cloud)}
    ${(cloud.hasKey || (cloud.isCustom && ai.base_url)) && cloudModels(app, cloud, openSettings)}`;
}
