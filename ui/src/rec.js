// The recording window: the list of windows to record, or a message, whose height the window takes.
import { btn, classes, nbsp, opt, selectField } from './ds.js';
import { List } from './list.js';
import { microphoneRows } from './microphones.js';
import { invoke, invokeQuietly, listen } from './native.js';
import { messageOf } from './rec-texts.js';
import { sayOfWindow } from './small-window.js';
import { html, render } from './util.js';

const INSET = 1;

const card = document.getElementById('card');
const state = { view: null, message: null, windows: null, chosen: null, microphones: null, listOpen: false, starting: false };

const isList = () => !!state.view && !state.message;
const isChosen = ({ hwnd, pid }) => state.chosen?.hwnd === hwnd && state.chosen.pid === pid;

async function loadWindows() {
  const windows = await invokeQuietly('rec_windows') ?? [];
  change({ windows, chosen: windows.find(isChosen) });
}

async function loadMicrophones() {
  const reply = await invokeQuietly('mic_devices');
  change({ microphones: reply && microphoneRows(reply) });
}

function pinMicrophone(id) {
  change({ listOpen: false, microphones: state.microphones.map((row) => ({ ...row, chosen: row.value === id })) });
  invoke('rec_set_mic', { id }).catch(loadMicrophones);
}

async function start(chosen = state.chosen) {
  if (!chosen || state.starting) return;
  change({ chosen, starting: true });
  await invokeQuietly('rec_start_window', { hwnd: chosen.hwnd, pid: chosen.pid });   // a failure comes as a view
  change({ starting: false });
}

// ---- drawing ---------------------------------------------------------------------------------

const head = (title, text) => html`<h1 id="title">${title}</h1><p class="text" id="text">${nbsp(text)}</p>`;

const windowRow = (row) => html`<button type="button" role="option" key=${row.hwnd} aria-selected=${isChosen(row)}
  class=${classes('win', isChosen(row) && 'on')} onClick=${() => change({ chosen: row })} onDblClick=${() => start(row)}>
  ${row.icon ? html`<img src=${row.icon} alt="" />` : html`<i class="letter">${[...row.app][0]?.toUpperCase() ?? '?'}</i>`}
  <div class="cut"><b class="cut">${row.app}</b><span class="cut">${row.title}</span></div></button>`;

const nameOf = ({ name, note }) => (note ? `${name} · ${note}` : name);

function microphoneBox(rows, open) {
  const toggle = () => change({ listOpen: !open });
  const shown = rows.find((row) => row.chosen) ?? rows[0];
  const entry = (row) => opt({ key: row.value, label: nameOf(row), on: row === shown, role: 'option', onClick: () => pinMicrophone(row.value) });
  return html`<div class="micbox" id="micbox">Микрофон${selectField({ label: 'Микрофон', value: nameOf(shown), open, onToggle: toggle })}${
    open && html`<${List} role="listbox" label="Микрофон" onClose=${toggle}>${rows.map(entry)}<//>`}</div>`;
}

const listView = ({ windows, chosen, microphones, listOpen, starting }) => html`
  ${head('Что записать?', 'В ролик попадёт только выбранное окно.')}
  <div class="rows" id="rows" role="listbox" aria-label="Окна">${windows?.length ? windows.map(windowRow)
    : html`<div class="empty">${windows ? 'Открытых окон нет. Разверните окно, которое хотите записать.' : 'Ищу окна…'}</div>`}</div>
  ${windows?.length > 0 && html`<p class="hint" id="hint">Свёрнутые окна не показываются.</p>`}
  ${microphones && microphoneBox(microphones, listOpen)}
  <p class="note" id="note">В ролик окна попадёт звук только его программы.</p>
  <div class="buttons" id="buttons">${btn('Отмена', () => invokeQuietly('rec_close'))}
    ${btn(starting ? 'Запускаю…' : 'Записать', () => start(), { kind: 'primary', disabled: starting || !chosen })}</div>`;

const messageView = ({ title, text, buttons }) => html`${head(title, text)}<div class="buttons" id="buttons">${
  buttons.map(({ label, command, kind, args }) => btn(label, () => invokeQuietly(command, args), { kind }))}</div>`;

function change(members) {
  Object.assign(state, members);
  document.body.classList.toggle('pickview', isList());
  render(state.message ? messageView(state.message) : listView(state), card);
}

// Without waiting for a frame: a hidden window gets none.
async function fit() {
  card.getBoundingClientRect();   // makes the page ask for its fonts
  await document.fonts.ready;
  if (state.message) invokeQuietly('rec_fit', { height: card.offsetHeight + 2 * INSET });
}

function show(view) {
  document.activeElement?.blur();
  change({ view, message: messageOf(view), windows: null, listOpen: false });
  if (isList()) return Promise.all([loadWindows(), loadMicrophones()]);
  sayOfWindow(`${state.message.title}. ${state.message.text}`);
  return fit();
}

window.addEventListener('keydown', (event) => {
  if (event.key === 'Escape' && !['low_disk', 'notice'].includes(state.view?.view)) invokeQuietly('rec_close');
  // A click leaves the focus on the row that it chose.
  if (event.key === 'Enter' && isList() && !event.target.matches('button:not(.win.on)')) start();
});
window.addEventListener('focus', () => isList() && !state.starting && loadWindows());
card.addEventListener('mousedown', ({ button, target }) => button === 0 && target.matches('#title, #text') && window.korvel?.window.startDragging());

listen({ 'rec:view': show }).then(async () => {
  const view = await invokeQuietly('rec_view');
  if (!state.view) show(view ?? { view: 'pick' });
});
