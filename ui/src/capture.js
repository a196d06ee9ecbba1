// The capture panel: three targets, three switches, and the lists of devices that open above the strip.
import { focusQuietly, isTab } from './dialog.js';
import { classes } from './ds.js';
import { List } from './list.js';
import { microphoneRows } from './microphones.js';
import { invoke, invokeQuietly, listen } from './native.js';
import { renewFocusedControls } from './renewed-controls.js';
import { $, levelShower } from './small-window.js';
import { html, render } from './util.js';

const EDGE = 8;

const showLevel = levelShower($('micgroup').querySelector('.level'));

const SWITCHES = {
  system_audio: { group: $('sound'), on: 'Звук компьютера пишется', off: 'Звук компьютера не пишется' },
  mic: { group: $('micgroup'), on: 'Микрофон пишется', off: 'Микрофон не пишется' },
  camera: { group: $('camgroup'), on: 'Камера пишется рядом с роликом', off: 'Камера не пишется' },
};
const buttonsOf = (key) => SWITCHES[key].group.querySelectorAll('button');   // the switch and its chevron

const prefs = { system_audio: true, mic: true, camera: false, desktop_picks: false };
let microphones = [];
let cameras = null;   // not yet known
let list = null;      // the switch whose devices are shown
let picking = false;
let camerasListed = null;

const isMissing = (key) => key === 'camera' && cameras?.length === 0;

// ---- switches --------------------------------------------------------------------------------

function draw() {
  for (const [key, { group, ...titles }] of Object.entries(SWITCHES)) {
    const on = prefs[key] && !isMissing(key);
    const [button] = buttonsOf(key);
    group.className = classes('dev', on && 'on', isMissing(key) && 'none', list === key && 'open');
    button.title = isMissing(key) ? 'Камера не найдена' : titles[on ? 'on' : 'off'];
    button.setAttribute('aria-pressed', on);
  }
  // A Wayland desktop has the user pick the window and doesn't tell whose it is, so all sound is recorded.
  if (prefs.system_audio && !prefs.desktop_picks) buttonsOf('system_audio')[0].title += ' — у записи окна только звук его программы';
  if (prefs.one_file && prefs.camera && !isMissing('camera')) buttonsOf('camera')[0].title = 'Камера пишется прямо в ролик';
  document.querySelector('[data-kind=window]').title = prefs.desktop_picks ? 'Рабочий стол спросит, какое окно' : 'Навести на окно и нажать';
  buttonsOf('mic')[1].hidden = !microphones.length;
  buttonsOf('camera')[1].title = isMissing('camera') ? 'Камера не найдена' : 'Выбрать камеру';
}

async function flip(key) {
  if (isMissing(key)) return;
  const on = !prefs[key];
  prefs[key] = on;
  draw();
  Object.assign(prefs, await invokeQuietly('capture_set', { key, on }) ?? { [key]: !on });
  draw();
}

// ---- devices ---------------------------------------------------------------------------------

async function loadMicrophones() {
  const reply = await invokeQuietly('mic_devices');
  microphones = reply?.devices.length ? microphoneRows(reply) : [];
  draw();
}

async function loadCameras() {
  const { devices = [], picked } = await invokeQuietly('camera_devices', { refresh: true }) ?? {};
  cameras = devices.map(({ name }) => ({ value: name, name, chosen: name === picked }));
  draw();
}

const LISTS = {
  mic: {
    heading: 'Микрофон',
    rows: () => microphones,
    choose: (id) => invokeQuietly('rec_set_mic', { id }).then(loadMicrophones),
  },
  camera: {
    heading: 'Камера',
    rows: () => cameras ?? [],
    choose(name) {
      for (const camera of cameras) camera.chosen = camera.name === name;
      return invoke('rec_set_camera', { name }).catch(loadCameras);
    },
  },
};

async function choose(key, value) {
  showList(null);
  await LISTS[key].choose(value);
  if (!prefs[key]) flip(key);
}

// The row with the focus is the lit one, for mouse and keys alike.
const rowOf = (key) => ({ value, name, note, chosen }) => html`<button type="button" role="option" aria-selected=${chosen}
  class=${classes('opt', chosen && 'on')} title=${note ? `${name} · ${note}` : name}
  onMouseMove=${(event) => focusQuietly(event.currentTarget)} onClick=${() => choose(key, value)}>
  <svg class="i" viewBox="0 0 24 24"><use href=${`#i-${key}`} /></svg><span class="cut">${name}</span>
  ${note && html`<span class="note">${note}</span>`}<svg class="i tick" viewBox="0 0 24 24"><path d="M20 6 9 17l-5-5" /></svg></button>`;

// The window takes the mouse only where it is told that something lies.
function placeList() {
  if (!list) return invokeQuietly('capture_list', { list: null });
  const group = SWITCHES[list].group.getBoundingClientRect();
  const last = innerWidth - $('list').offsetWidth - EDGE;
  const left = Math.max(EDGE, Math.min(last, group.left <= last ? group.left : group.right - $('list').offsetWidth));
  $('list').style.left = `${Math.round(left)}px`;   // as the window is cut
  const { offsetLeft: x, offsetTop: y, offsetWidth: w, offsetHeight: h } = $('list');
  return invokeQuietly('capture_list', { list: { x, y, w, h } });
}

function showList(key) {
  const rows = key ? LISTS[key].rows() : [];
  if (!list && !rows.length) return;
  list = rows.length ? key : null;
  if (list) $('list').hidden = false;   // a hidden row takes no focus, and gives none back
  render(list && html`<${List} bare key=${key} anchor=${buttonsOf(key)[1]} onClose=${() => showList(null)}>
    <h2>${LISTS[key].heading}</h2>${rows.map(rowOf(key))}<//>`, $('list'));
  $('list').hidden = !list;
  draw();
  placeList();
}

// The cameras may take seconds to answer, and their chevron is there from the start.
async function toggleList(key) {
  if (key === 'camera' && !cameras) await camerasListed;
  showList(list === key ? null : key);
}

// ---- mouse and keys --------------------------------------------------------------------------

const STRIP_KEYS = {
  Escape: () => invokeQuietly('capture_close'),
  ArrowUp: () => toggleList(Object.keys(LISTS).find((key) => buttonsOf(key)[1] === document.activeElement)),
};

async function pick(kind) {
  if (picking) return;
  showList(null);
  picking = true;
  await invokeQuietly('capture_pick', { kind });
  picking = false;
}

/** The window is kept: keys begin where they did the first time, and Enter, still held, presses nothing. */
async function load() {
  showList(null);
  requestAnimationFrame(() => focusQuietly($('card')));  // of a hidden window the old ring would stay painted
  loadMicrophones();
  camerasListed = loadCameras();
  Object.assign(prefs, await invokeQuietly('capture_state'));
  draw();
}

for (const target of document.querySelectorAll('.target')) target.onclick = () => pick(target.dataset.kind);
for (const key of Object.keys(SWITCHES)) buttonsOf(key)[0].onclick = () => flip(key);
for (const key of Object.keys(LISTS)) buttonsOf(key)[1].onclick = () => toggleList(key);
$('close').onclick = STRIP_KEYS.Escape;

// Before the list, which has nothing but rows for Tab to walk over.
window.addEventListener('keydown', (event) => {
  const act = list ? isTab(event) && (() => showList(null)) : STRIP_KEYS[event.key];
  if (!act) return;
  event.preventDefault();
  act();
}, true);
window.addEventListener('mousedown', ({ button, target }) => {
  if (button === 0 && target.closest('#card') && !target.closest('button')) window.korvel?.window.startDragging();
});
window.addEventListener('blur', () => showList(null));
window.addEventListener('contextmenu', (event) => event.preventDefault());
new ResizeObserver(placeList).observe($('list'));

renewFocusedControls();
draw();
listen({ 'capture:open': load, 'capture:mic_level': ({ level }) => showLevel(level) }).then(load);
