// The window "Вы в кадре": the camera's latest still, mirrored, or a word on why there is none.
import { invokeQuietly, listen } from './native.js';
import { $ } from './small-window.js';

const POLL_MS = 40;
const SILENCE_MS = 6000;
const STARTING = 'Камера запускается…';

const state = { timer: null, asking: false, paused: false, note: '', lastFrame: 0 };

function showText(text) {
  $('msg').textContent = text.replaceAll(' —', '\u00a0—');
  $('msg').hidden = false;
  $('picture').hidden = true;
}

// Decoded before it is shown, so that nothing blinks between two stills.
async function showPicture(bytes) {
  const next = $('picture').cloneNode();
  next.src = URL.createObjectURL(new Blob([bytes], { type: 'image/jpeg' }));
  const decoded = await next.decode().then(() => true, () => false);
  if (!decoded || state.paused || !state.timer) return URL.revokeObjectURL(next.src);
  URL.revokeObjectURL($('picture').src);
  next.hidden = false;
  $('picture').replaceWith(next);
  $('msg').hidden = true;
  state.lastFrame = performance.now();
}

function showAbsence() {
  if (state.paused) showText('Пауза');
  else if (state.note) showText(state.note);
  else if (performance.now() - state.lastFrame > SILENCE_MS) showText('Камера не отвечает');
  else if ($('picture').hidden) showText(STARTING);
}

async function poll() {
  if (state.asking) return;
  state.asking = true;
  const bytes = state.paused ? null : await invokeQuietly('campreview_frame');
  if (bytes?.byteLength) await showPicture(bytes);
  else if (state.timer) showAbsence();
  state.asking = false;
}

function start() {
  state.lastFrame = performance.now();
  state.timer ||= setInterval(poll, POLL_MS);
}

function stop() {
  clearInterval(state.timer);
  Object.assign(state, { timer: null, note: '' });
  showText(STARTING);
}

$('close').addEventListener('click', () => invokeQuietly('campreview_close'));
$('card').addEventListener('mousedown', (event) => {
  if (event.button !== 0 || event.target.closest('#close')) return;
  event.preventDefault();
  const panel = window.korvel?.window;
  (event.target.closest('#grip') ? panel?.startResizeDragging('SouthEast') : panel?.startDragging())?.catch(() => {});
});

start();
listen({
  'campreview:mode': ({ mode }) => {
    if (mode !== 'recording') state.paused = false;
    (mode === 'off' ? stop : start)();
  },
  'campreview:note': ({ text }) => { state.note = text; },
  'call:paused': ({ paused }) => Object.assign(state, { paused, lastFrame: performance.now() }),
});
