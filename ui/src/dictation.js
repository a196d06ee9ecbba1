// The dictation window: an orb that moves with the voice. It is made ahead, and draws nothing until a dictation begins.
import { invokeQuietly, listen } from './native.js';
import { createOrb } from './orb.js';

const STAYS = { done: 900, failed: 2600 };  // ms
const FADE = 220;

// The address names what the desktop lacks: a compositor, a graphics card.
const lacks = new URLSearchParams(location.search);
for (const name of ['solid', 'soft']) document.documentElement.classList.toggle(name, lacks.has(name));

const wrap = document.getElementById('wrap');
const host = document.getElementById('orb');
const orb = createOrb(host);
host.classList.toggle('shader', !!orb);
orb?.setActive(false);

let hideTimer = 0;

function show(phase) {
  clearTimeout(hideTimer);
  wrap.dataset.phase = phase;
  wrap.classList.add('on');
  orb?.setState(phase);
  orb?.setActive(true);
  if (phase !== 'listening') hear({ level: 0, bands: [0] });
  if (STAYS[phase]) hideTimer = setTimeout(fadeOut, STAYS[phase]);
}

function fadeOut() {
  wrap.classList.remove('on');
  orb?.setActive(false);
  hideTimer = setTimeout(() => invokeQuietly('dictation_overlay_hide'), FADE);
}

function hear({ level, bands }) {
  orb?.setAmp(level ?? 0);
  orb?.setShape(bands);
}

addEventListener('mousedown', (e) => e.preventDefault());  // the text field keeps the keyboard
host.addEventListener('click', () => invokeQuietly('dictation_stop'));

await listen({ 'dictation:state': ({ phase }) => show(phase || 'listening'), 'dictation:level': hear });
const missed = (await invokeQuietly('dictation_status'))?.orb;
if (missed && !wrap.dataset.phase) show(missed);
