// History: find any record.
import { focusQuietly } from '../dialog.js';
import { announced, btn, iconBox, iconButton, linkBtn, nbsp } from '../ds.js';
import { Icon, html } from '../util.js';
import { keptScreen } from './kept.js';
import { emptiedByEscape } from './parts.js';
import { batchRow, recordRow } from './record-rows.js';

const emptyHistory = (app) => html`<section class="glass list"><div class="top bare"><h1 class="title">История</h1></div>
  <div class="say">${iconBox('i-list', { size: 24 })}<h2 class="say-h">Здесь появятся ваши записи</h2>
    <p class="lead">${nbsp('Расшифровки, созвоны и диктовки — всё в одном списке, с поиском по названиям и именам.')}</p>
    ${btn('Выбрать файл', app.pickFiles, { kind: 'primary', icon: 'i-clip' })}</div></section>`;

const search = (app, v) => html`<label class="search" data-row="search">${Icon('i-search', 16)}<input class="no-focus-ring" type="text"
  aria-label="Поиск по истории" placeholder=${v.historySearchHint} value=${app.state.historySearch} ref=${app.historySearchRef}
  onInput=${app.setHistorySearch} onKeyDown=${emptiedByEscape(app.state.historySearch, v.clearHistorySearch)} />${
  app.state.historySearch && iconButton('Очистить', 'i-x', v.clearHistorySearch)}</label>`;

const nothingFound = (v) => html`<div class="none"><p>Ничего не нашлось</p>
  <p>${nbsp('Здесь ищут по названиям, именам и диктовкам. Слова расшифровки находит поиск в самой записи.')}</p>
  ${linkBtn('Показать все записи', v.clearHistoryFilters)}</div>`;

/** The button goes meanwhile, and what it brings follows the last record. */
const loadMore = (v) => ({ currentTarget: button }) => {
  focusQuietly([...button.closest('.rows').querySelectorAll('[data-row] .nm')].at(-1));
  v.loadMoreHistory();
};

function listEnd(v) {
  if (v.historyLoading) return html`<div class="more"><span class="spin">${Icon('i-spinner', 18)}</span></div>`;
  if (!v.historyHasMore && !v.historyLoadError) return null;
  return html`<div class="more"><p class=${v.historyLoadError ? 'bad' : ''}>${nbsp(v.historyLoadError || v.historyCutLabel)}</p>
    ${btn(v.historyLoadError ? 'Повторить' : 'Загрузить ещё', loadMore(v), { kind: 'sm' })}</div>`;
}

export const renderHistory = (app, v) => keptScreen(app, 'history', () => {
  if (v.historyEmpty) return emptyHistory(app);
  return html`<section class="glass list">
    <div class="top"><div class="hd"><h1 class="title">История</h1><div class="count" role="status">${
  v.historyFiltered ? announced(v.historyCountLabel) : v.historyCountLabel}</div></div>
      ${search(app, v)}
      <div class="chips" role="group" aria-label="Показать">${v.historyKinds.map((kind) => html`<button type="button" key=${kind.key}
        class=${kind.on ? 'fchip on' : 'fchip'} aria-pressed=${kind.on} onClick=${kind.onClick}>${kind.label}</button>`)}</div></div>
    <div class="rows">${v.historyNoResults && nothingFound(v)}${v.historyDays.map((day) => html`<section key=${day.label}>
      <h2 class="day">${day.label}</h2>${day.rows.map((row) => (row.isBatch ? batchRow(row) : recordRow(row)))}</section>`)}${listEnd(v)}</div>
  </section>`;
});
