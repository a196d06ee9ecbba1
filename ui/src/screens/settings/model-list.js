// Choosing a language model: the field of the page and the long list that opens from it.
import { iconButton, input, linkBtn, spinner } from '../../ds.js';
import { keyOf, markedOf, modelOf, runsHere } from '../../language-models.js';
import { modelNames } from '../../vals-ai-setup.js';
import { PICKED_MAX, byVendor } from '../../vals-settings.js';
import { Icon, html } from '../../util.js';
import { isOpen } from '../parts.js';
import { note } from './parts.js';

const FILTER_FROM = 12;
const MAX_ROWS = 200;
const MAX_TAGS = 8;
const MAX_HEIGHT = 400;

const bare = (name) => name.replace(/:latest$/, '');

/** Checked models first, then the user's own; empty groups are dropped. */
function ollamaGroups(models, catalog) {
  const known = (catalog?.items || []).map(({ id }) => models.find((name) => bare(name) === bare(id))).filter(Boolean);
  const own = models.filter((name) => !known.includes(name));
  return [
    { key: 'known', label: 'Проверенные нами', items: known },
    { key: 'own', label: 'Уже есть у вас в Ollama', hint: 'Вы поставили их сами — мы их не тестировали', items: own },
  ].filter((group) => group.items.length);
}

/** What an open list shows: the tags over it, its groups cut to a drawable number of rows, the note below. */
function modelListVals(app, provider) {
  const { state } = app;
  const all = modelNames(state, provider);
  const query = state.aiModelFilter.trim().toLowerCase();
  const found = all.filter((name) => name.toLowerCase().includes(query));
  const vendors = runsHere(state.ai, provider) ? [] : byVendor(found);
  const tagged = vendors.find(({ key }) => key === state.aiModelVendor);
  const shown = tagged ? tagged.items : found;
  const groups = provider === 'ollama' ? ollamaGroups(shown, state.ollamaCatalog)
    : vendors.length > 1 ? (tagged ? [tagged] : vendors) : [{ key: '', items: shown }];
  let room = MAX_ROWS;
  return {
    total: all.length,
    filterShown: all.length > FILTER_FROM,
    tags: found.length > FILTER_FROM && vendors.length > 1 ? vendors.slice(0, MAX_TAGS) : [],
    found: found.length,
    tag: tagged ? tagged.key : '',
    groups: groups.map((group) => {
      const items = group.items.slice(0, room);
      room -= items.length;
      return { ...group, items };
    }).filter((group) => group.items.length),
    isCut: shown.length > MAX_ROWS,
    emptyText: state.aiModelsLoading ? 'Загружаю список…' : all.length ? 'Ничего не нашлось'
      : provider === 'ollama' ? 'В Ollama пока нет ни одной модели — скачайте её командой ollama pull'
        : 'Список не пришёл. Обновите или впишите название модели вручную',
  };
}

function markBox(app, model, picked) {
  const isOn = picked.includes(model);
  const full = !isOn && picked.length >= PICKED_MAX;
  return html`<button type="button" class=${isOn ? 'check on' : 'check'} role="checkbox" aria-checked=${isOn}
    aria-label=${`Показывать в AI-чате: ${model}`} title=${full ? 'Уже отмечено максимум' : 'Показывать в AI-чате'}
    style=${full ? { opacity: 0.4 } : undefined} onClick=${() => app.toggleAiPicked(model)}>${Icon('i-check', 13, 2.8)}</button>`;
}

const tagButton = (label, on, onClick) => html`<button type="button" class=${on ? 'fchip on' : 'fchip'} aria-pressed=${on}
  style=${{ flex: 'none', height: 28, lineHeight: '26px', padding: '0 11px' }} onClick=${onClick}>${label}</button>`;

const remark = (text) => html`<p class="note" style=${{ padding: '8px 10px' }}>${text}</p>`;

/** The content of the open list, built afresh on every render. */
function modelList(app, provider) {
  const list = modelListVals(app, provider);
  const { ai, aiModelFilter } = app.state;
  const picked = runsHere(ai, provider) ? null : markedOf(ai, provider);
  const chosen = modelOf(ai, provider);
  const setTag = (key) => app.setState(({ aiModelVendor }) => ({ aiModelVendor: aiModelVendor === key ? '' : key }));
  const choose = (model) => {
    app.setAiModel(model, provider);
    if (picked && list.groups.length > 1) app.closeAnchored();
  };
  const rowOf = (model) => html`<div class=${model === chosen ? 'opt on' : 'opt'} key=${model} style=${{ padding: '4px 10px' }}>${
    picked && markBox(app, model, picked)}<button type="button" class="grow cut" style=${{ minHeight: 28 }} title=${model}
      aria-pressed=${model === chosen} onClick=${() => choose(model)}>${model}</button>
    ${model === chosen && Icon('i-check', 14, 2.4)}${provider === 'ollama'
      && iconButton(`Удалить ${model}`, 'i-trash', () => app.confirmRemoveOllama(model), { size: 13, style: { width: 28, height: 28 } })}</div>`;
  return html`<div class="mlist">
    ${list.filterShown && input({
      label: 'Поиск модели', value: aiModelFilter, placeholder: `Поиск среди ${list.total}`, style: { flex: 'none' },
      onInput: app.onAiModelFilter,
    })}
    ${list.tags.length > 0 && html`<div class="row" style=${{ flex: 'none', gap: 6, padding: '8px 2px 4px', overflow: 'hidden' }}>
      ${tagButton(`Все ${list.found}`, !list.tag, () => setTag(''))}
      ${list.tags.map((tag) => tagButton(`${tag.label} ${tag.items.length}`, list.tag === tag.key, () => setTag(tag.key)))}</div>`}
    <div class="sc">${list.groups.map((group) => html`<div key=${group.key}>
      ${group.label && html`<div class="cap">${group.label}</div>`}
      ${group.hint && html`<div class="tiny muted" style=${{ padding: '0 10px 4px' }}>${group.hint}</div>`}
      ${group.items.map(rowOf)}</div>`)}
      ${!list.groups.length && remark(list.emptyText)}
      ${list.isCut && remark(`Показаны первые ${MAX_ROWS} — уточните поиск`)}</div></div>`;
}

/** The field "Модель" of the local server or of the cloud service being edited. */
export function modelField(app, provider) {
  const { ai, aiBalance, aiModelsFor, aiModels, aiModelsError, aiModelsLoading, aiModelManual, aiModelDraft } = app.state;
  const kind = `aiModel:${provider}`;
  const open = isOpen(app, kind);
  const asked = aiModelsFor === provider && !aiModelsLoading;
  const isTold = !!keyOf(ai, provider) && aiModelsError === aiBalance?.error;  // where the key stands
  const chosen = modelOf(ai, provider);
  if (aiModelManual || (asked && !aiModels.length)) {
    return html`<div class="path">${input({
      label: 'Название модели', placeholder: 'Название модели', value: aiModelDraft ?? chosen, onInput: app.onAiModelInput,
      onCommit: () => app.commitAiModel(provider),
    })}</div>${asked && !isTold && note(aiModelsError, { tone: 'warn', under: true })}
    ${aiModels.length > 0 && html`<div style=${{ marginTop: 8 }}>${
      linkBtn('Выбрать из списка', () => app.setState({ aiModelManual: false }))}</div>`}`;
  }
  const label = chosen || 'Не выбрана';
  const toggle = (e) => {
    if (!open) {
      app.setState({ aiModelFilter: '', aiModelVendor: '' });
      app.loadAiModels(provider);
    }
    // The list hangs on the whole field, not on the button inside it.
    app.openAnchored(kind, e, () => modelList(app, provider), { anchor: e.currentTarget.parentElement, maxHeight: MAX_HEIGHT });
  };
  return html`<div class=${open ? 'field open' : 'field'}><button type="button" class="grow cut" aria-haspopup="dialog"
      aria-label=${`Модель: ${label}`} aria-expanded=${open} onClick=${toggle}>${label}</button>
    ${iconButton('Обновить список моделей', 'i-rotate', () => app.loadAiModels(provider, true), { size: 13 })}
    ${aiModelsLoading ? spinner(13) : Icon(open ? 'i-chevup' : 'i-chevd', 13, 2.4)}</div>`;
}
