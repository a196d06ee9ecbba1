// The line around a recorded region: dashed in the countdown and in a pause.
import { listen } from './native.js';

const FRAME_PX = 3;

const address = new URLSearchParams(location.search);
const root = document.documentElement;
const fit = () => root.style.setProperty('--px', `${FRAME_PX / (Number(address.get('unit')) || devicePixelRatio || 1)}px`);

root.className = ['soon', 'paused'].find((look) => address.has(look)) ?? '';
fit();
window.addEventListener('resize', fit);
listen({ 'frame:look': (look) => { root.className = look; } });
