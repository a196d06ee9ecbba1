// The settings screen: a menu with a search, and the chosen page. Every control writes at once.
import { walkByArrows } from '../ds.js';
import { List } from '../list.js';
import { Icon, html } from '../util.js';
import { keptScreen } from './kept.js';
import { emptiedByEscape } from './parts.js';
import { audioPage, callsPage, dictationPage, recordingPage } from './settings/capture.js';
import { advancedPage, generalPage, hotkeysPage } from './settings/general.js';
import { compressionPage, integrationsPage, watchPage } from './settings/output.js';
import { findPages, groupPages, pagesHere, titlesIn } from './settings/pages.js';
import { chatPromptsPage, promptsPage } from './settings/prompts.js';
import { cloudPage, modelsPage } from './settings/services.js';
import { benchPage, storageHeadAction, storagePage } from './settings/system.js';
import { speakersPage, transcriptionPage } from './settings/text.js';

const BODIES = {
  general: generalPage, hotkeys: hotkeysPage, audio: audioPage, calls: callsPage, recording: recordingPage,
  dictation: dictationPage, transcription: transcriptionPage, speakers: speakersPage, prompts: promptsPage,
  chatprompts: chatPromptsPage, models: modelsPage, cloud: cloudPage, compression: compressionPage,
  integrations: integrationsPage, watch: watchPage, storage: storagePage, bench: benchPage, advanced: advancedPage,
};
const HEAD_ACTIONS = { storage: storageHeadAction };

// ---- menu ----------------------------------------------------------------------------------

function openPage(app, page) {
  app.selectSettingsPage(page);
  app.setState({ navDropdownOpen: false });
}

/** Beside the page they are tabs: one stop of the Tab key, which the page comes after. */
const asTab = (isOn, isStop) => ({ role: 'tab', 'aria-selected': isOn, tabIndex: isStop ? 0 : -1 });

const itemOf = (app, current, stop) => (page) => html`<button type="button" key=${page.key} id=${`settings-nav-${page.key}`}
  class=${['sitem', page.key === current && 'on', page.hint !== undefined && 'hit'].filter(Boolean).join(' ')}
  aria-current=${page.key === current ? 'page' : undefined} ...${stop && asTab(page.key === current, page.key === stop)}
  onClick=${() => openPage(app, page.key)}>
  <span class="ic">${Icon(page.icon, 16)}</span>${page.hint === undefined ? page.label
    : html`<span>${page.label}${page.hint && html`<small>${page.hint}</small>`}</span>`}</button>`;

function menuItems(app, pages, found, current, isList) {
  const shown = found || pages;
  const stop = !isList && (shown.find(({ key }) => key === current) || shown[0])?.key;
  const item = itemOf(app, current, stop);
  if (!found) {
    return groupPages(pages).map((group) => html`<div class="sgroup" key=${group.key}>${group.label && html`<div class="cap scap">${
      group.label}</div>`}${group.items.map(item)}</div>`);
  }
  return found.length ? html`<div class="sgroup">${found.map(item)}</div>`
    : html`<p class="snone" role="status">Ничего не нашлось. Попробуйте другое слово — например «ключ», «микрофон» или «корзина».</p>`;
}

// The open drop-down shows the current page without scrolling.
const showCurrent = (list) => list?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' });

function menu(app, pages, current, isList) {
  const { settingsQuery, navDropdownOpen } = app.state;
  const found = findPages(settingsQuery, pages, ({ key }) => titlesIn(BODIES[key](app)));
  const search = (query) => app.setState({ settingsQuery: query });
  return html`<nav class="glass snav" aria-label="Разделы настроек" onClick=${app.stop}>
    <div class=${found ? 'ssearch has' : 'ssearch'} data-row="search">${Icon('i-search', 14)}
      <input placeholder="Поиск" aria-label="Поиск по настройкам" value=${settingsQuery} onInput=${(e) => search(e.target.value)}
        onKeyDown=${(e) => {
    if (e.key === 'Enter' && !e.isComposing && found?.length === 1) {
      e.preventDefault(); // the list around the field goes with it
      openPage(app, found[0].key);
    }
    emptiedByEscape(settingsQuery, () => search(''))(e);
  }} />
      ${found && html`<button type="button" aria-label="Очистить" title="Очистить" onClick=${() => search('')}>${
        Icon('i-x', 12, 2.4)}</button>`}</div>
    <div class="sitems" ref=${navDropdownOpen ? showCurrent : undefined} ...${!isList && found?.length !== 0 && {
      role: 'tablist', 'aria-label': 'Разделы', 'aria-orientation': 'vertical', onKeyDown: walkByArrows }}>${
      menuItems(app, pages, found, current, isList)}</div></nav>`;
}

// ---- frame ---------------------------------------------------------------------------------

function settingsScreen(app, v) {
  const { settingsPage, settingsBackTo, navDropdownOpen } = app.state;
  const pages = pagesHere(app.state.platform);
  const page = pages.find(({ key }) => key === settingsPage) || pages[0];
  const back = settingsBackTo && html`<button type="button" class="ib fill back" title="Вернуться к записи" aria-label="Назад"
    onClick=${app.goBackFromSettings}>${Icon('i-arrowleft', 15)}</button>`;
  const action = HEAD_ACTIONS[page.key]?.(app);
  const dropsDown = navDropdownOpen && v.narrowSettings;
  const nav = menu(app, pages, page.key, v.narrowSettings);
  return html`<div class=${dropsDown ? 'sets open' : 'sets'}>
    ${v.narrowSettings && html`<div class="spick">${back}<button type="button" class="glass pickbtn"
      aria-label=${`Раздел настроек: ${page.label}`} aria-expanded=${!!navDropdownOpen} onClick=${app.toggleNavDropdown}><span class="ic">${Icon(page.icon, 16)}</span>
      <span class="grow">${page.label}</span>${Icon(navDropdownOpen ? 'i-chevup' : 'i-chevd', 14, 2.2)}</button>${action}</div>`}
    ${dropsDown ? html`<${List} bare anchor=${document.querySelector('.pickbtn')} onClose=${app.closePops}>${nav}<//>` : nav}
    <section class="glass spanel" data-row="panel"><header class="shead">${!v.narrowSettings && back}<h1>${page.label}</h1>
      ${!v.narrowSettings && action}</header>
      <div class="spage" key=${page.key} role="group" aria-label=${page.label} tabIndex="-1">${BODIES[page.key](app)}</div></section></div>`;
}

export const renderSettings = (app, v) => keptScreen(app, 'settings', () => settingsScreen(app, v));
