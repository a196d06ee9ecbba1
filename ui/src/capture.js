// The capture panel: three targets, three switches, and the lists of devices that open above the strip.
import { isTab } from './dialog.js';
import { classes } from './ds.js';
import { microphoneRows } from './microphones.js';
import { invoke, invokeQuietly, listen } from './native.js';
import { $, levelShower } from './small-window.js';
import { html, render } from './util.js';

const EDGE = 8;

const showLevel = levelShower($('micgroup'));

const SWITCHES = {
  system_audio: { group: $('sound'), on: 'Звук компьютера пишется — у записи окна только звук его программы', off: 'Звук компьютера не пишется' },
  mic: { group: $('micgroup'), on: 'Микрофон пишется', off: 'Микрофон не пишется' },
  camera: { group: $('camgroup'), on: 'Камера пишется рядом с роликом', off: 'Камера не пишется' },
};
const buttonsOf = (key) => SWITCHES[key].group.querySelectorAll('button');   // the switch and its chevron

const prefs = { system_audio: true, mic: true, camera: false };
let microphones = [];
let cameras = null;   // not yet known
let list = null;      // {key, rows, at}
let picking = false;

const isMissing = (key) => key === 'camera' && cameras?.length === 0;

// ---- switches --------------------------------------------------------------------------------

function draw() {
  for (const [key, { group, ...titles }] of Object.entries(SWITCHES)) {
    const on = prefs[key] && !isMissing(key);
    const [button] = buttonsOf(key);
    group.className = classes('dev', on && 'on', isMissing(key) && 'none', list?.key === key && 'open');
    button.title = isMissing(key) ? 'Камера не найдена' : titles[on ? 'on' : 'off'];
    button.setAttribute('aria-pressed', on);
  }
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

async function choose(index) {
  const { key, rows } = list;
  showList(null);
  await LISTS[key].choose(rows[index].value);
  if (!prefs[key]) flip(key);
}

function highlight(at) {
  list.at = (at + list.rows.length) % list.rows.length;
  const row = ({ name, note, chosen }, index) => html`<button type="button" role="option" tabindex="-1" aria-selected=${chosen}
    class=${classes('opt', chosen && 'on', index === list.at && 'hi')} title=${note ? `${name} · ${note}` : name}
    onMouseMove=${() => index !== list.at && highlight(index)} onClick=${() => choose(index)}>
    <svg class="i" viewBox="0 0 24 24"><use href=${`#i-${list.key}`} /></svg><span class="cut">${name}</span>
    ${note && html`<span class="note">${note}</span>`}<svg class="i tick" viewBox="0 0 24 24"><path d="M20 6 9 17l-5-5" /></svg></button>`;
  render(html`<h2>${LISTS[list.key].heading}</h2>${list.rows.map(row)}`, $('list'));
  $('list').querySelector('.hi').scrollIntoView({ block: 'nearest' });
}

// The window takes the mouse only where it is told that something lies.
function placeList() {
  if (!list) return invokeQuietly('capture_list', { list: null });
  const group = SWITCHES[list.key].group.getBoundingClientRect();
  const last = innerWidth - $('list').offsetWidth - EDGE;
  $('list').style.left = `${Math.max(EDGE, Math.min(last, group.left <= last ? group.left : group.right - $('list').offsetWidth))}px`;
  const { offsetLeft: x, offsetTop: y, offsetWidth: w, offsetHeight: h } = $('list');
  return invokeQuietly('capture_list', { list: { x, y, w, h } });
}

function showList(key) {
  const rows = key ? LISTS[key].rows() : [];
  if (!list && !rows.length) return;
  list = rows.length ? { key, rows } : null;
  $('list').hidden = !list;
  if (list) highlight(Math.max(0, rows.findIndex((row) => row.chosen)));
  draw();
  placeList();
}

// ---- mouse and keys --------------------------------------------------------------------------

const LIST_KEYS = {
  ArrowDown: () => highlight(list.at + 1),
  ArrowUp: () => highlight(list.at - 1),
  Home: () => highlight(0),
  End: () => highlight(-1),
  Enter: () => choose(list.at),
  ' ': () => choose(list.at),
  Escape: () => showList(null),
  Tab: () => showList(null),
};
const STRIP_KEYS = {
  Escape: () => invokeQuietly('capture_close'),
  ArrowUp: () => showList(Object.keys(LISTS).find((key) => buttonsOf(key)[1] === document.activeElement)),
};

async function pick(kind) {
  if (picking) return;
  showList(null);
  picking = true;
  await invokeQuietly('capture_pick', { kind });
  picking = false;
}

async function load() {
  showList(null);
  Object.assign(prefs, await invokeQuietly('capture_state'));
  draw();
  await Promise.all([loadMicrophones(), loadCameras()]);
}

for (const target of document.querySelectorAll('.target')) target.onclick = () => pick(target.dataset.kind);
for (const key of Object.keys(SWITCHES)) buttonsOf(key)[0].onclick = () => flip(key);
for (const key of Object.keys(LISTS)) buttonsOf(key)[1].onclick = () => showList(list?.key === key ? null : key);
$('close').onclick = STRIP_KEYS.Escape;

window.addEventListener('keydown', (event) => {
  const act = (list ? LIST_KEYS : STRIP_KEYS)[isTab(event) ? 'Tab' : event.key];
  if (!act) return;
  event.preventDefault();
  act();
});
window.addEventListener('mousedown', ({ button, target }) => {
  if (list && !$('list').contains(target) && !buttonsOf(list.key)[1].contains(target)) showList(null);
  if (button === 0 && target.closest('#card') && !target.closest('button')) window.korvel?.window.startDragging();
});
window.addEventListener('blur', () => showList(null));
window.addEventListener('contextmenu', (event) => event.preventDefault());
new ResizeObserver(placeList).observe($('list'));

draw();
listen({ 'capture:open': load, 'capture:mic_level': ({ level }) => showLevel(level) }).then(load);
