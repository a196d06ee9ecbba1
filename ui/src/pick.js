// The picker: draws what the program says lies under the pointer, and passes the click on.
import { cancelWith, showBox, showHint } from './cover.js';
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
  showBox(rect && { x: rect.x / scale, y: rect.y / scale, w: rect.w / scale, h: rect.h / scale });
}

async function ask() {
  const before = drawings;
  const view = await invokeQuietly('capture_pick_view');
  if (view && drawings === before) draw(view);
}

window.addEventListener('click', (event) => event.button === 0 && invokeQuietly('capture_pick_click'));
cancelWith(() => invokeQuietly('capture_pick_cancel'));
window.addEventListener('resize', ask);
listen({
  'pick:hover': draw,
  'pick:reset'() {
    draw({});
    ask();
  },
}).then(ask);
