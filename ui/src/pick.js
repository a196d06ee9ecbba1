// The picker: names what the program lights up under the pointer, and passes the click on.
import { cancelWith, place, sayHint, showHint } from './cover.js';
import { invokeQuietly, listen } from './native.js';
import { $ } from './small-window.js';

let drawings = 0;

function draw({ kind, hint, rect, unit, top, label = '', sub = '' }) {
  drawings += 1;
  if (hint) showHint(hint, top);
  document.body.classList.toggle('screen', kind === 'screen');
  document.body.classList.toggle('hit', !!rect);
  $('label').hidden = !label;
  $('name').textContent = label;
  $('sub').textContent = sub;
  const scale = unit > 0 ? unit : devicePixelRatio;
  const { x = 0, y = 0, w = 0, h = 0 } = rect ?? {};
  place($('box'), { x: x / scale, y: y / scale, w: w / scale, h: h / scale });
}

async function ask() {
  const before = drawings;
  const view = await invokeQuietly('capture_pick_view');
  if (view && drawings === before) draw(view);
}

const pick = () => invokeQuietly('capture_pick_click');
const step = (by) => () => invokeQuietly('capture_pick_step', { by });
const KEYS = { ArrowLeft: step(-1), ArrowUp: step(-1), ArrowRight: step(1), ArrowDown: step(1), Enter: pick };

window.addEventListener('click', (event) => event.button === 0 && pick());
window.addEventListener('keydown', ({ key }) => KEYS[key]?.());
sayHint();
cancelWith(() => invokeQuietly('capture_pick_cancel'));
window.addEventListener('resize', ask);
listen({
  'pick:hover': draw,
  'pick:reset'() {
    draw({});
    ask();
  },
}).then(ask);
