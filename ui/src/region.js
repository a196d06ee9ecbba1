// The selection of a region on one monitor: draw a rectangle, and unless that starts the recording, adjust it.
import { ARROWS } from './common.js';
import { cancelWith, place, sayHint, showHint } from './cover.js';
import { invokeQuietly, listen } from './native.js';
import { barPlace, desktopRegion, moved, resized, sizeTexts, spanned } from './region-geometry.js';
import { $ } from './small-window.js';

const LABEL_ROOM = 34;
const KEY_STEP = 8;

let view = null;
let rect = null;
let drag = null;   // while the button is down: {drawing, rectAt(pointer)}

const bounds = () => ({ w: innerWidth, h: innerHeight });
const pointOf = (event) => ({ x: event.clientX, y: event.clientY });

/** Dims all but the rectangle; null: everything. */
function showBox(rect) {
  const { x, y, w, h } = rect ?? { x: 0, y: 0, w: 0, h: 0 };
  const [right, bottom] = [x + w, y + h];
  const around = [
    { x: 0, y: bottom, w: innerWidth, h: innerHeight - bottom }, { x: 0, y: 0, w: innerWidth, h: y },
    { x: 0, y, w: x, h }, { x: right, y, w: innerWidth - right, h },
  ];
  place($('box'), { x, y, w, h });
  around.forEach((part, i) => place($('shade').children[i], part));
}

function draw() {
  const waits = !!rect && !drag;
  document.body.classList.toggle('adjust', !!rect && !drag?.drawing);
  document.body.classList.toggle('dragging', !!drag);
  $('tip').hidden = !!rect;
  $('bar').hidden = !waits;
  showBox(rect);
  if (!rect) return;
  [$('pixels').textContent, $('video').textContent] = sizeTexts(rect, view);
  $('size').classList.toggle('in', rect.y < LABEL_ROOM + view.top);
  if (!waits) return;
  const { x, y } = barPlace(rect, { w: $('bar').offsetWidth, h: $('bar').offsetHeight }, bounds());
  Object.assign($('bar').style, { left: `${x}px`, top: `${y}px` });
}

function reset() {
  rect = null;
  drag = null;
  draw();
}

function takeView({ instant, max_h: maxHeight = 0, origin = { x: 0, y: 0 }, unit, px, top = 0 }) {
  view = { instant: instant !== false, maxHeight, origin, unit: unit || devicePixelRatio, px: px || devicePixelRatio, top };
  showHint(view.instant ? 'Выделите область для записи' : 'Выделите область, потом поправьте рамку', top);
}

function start() {
  const region = rect && desktopRegion(rect, view);
  reset();
  if (region) invokeQuietly('rec_start_region', region);
}

function cancel() {
  reset();
  invokeQuietly('rec_region_cancel');
}

function dragFrom(from, target) {
  const before = rect;
  const by = (to) => ({ x: to.x - from.x, y: to.y - from.y });
  if (before && target.matches('.knob')) return { rectAt: (to) => resized(before, target.classList[1], by(to), bounds()) };
  if (before && $('box').contains(target)) return { rectAt: (to) => moved(before, by(to), bounds()) };
  invokeQuietly('rec_region_began');
  rect = null;
  return { drawing: true, rectAt: (to) => spanned(from, to, bounds()) };
}

/** An arrow key moves the rectangle, with Shift its lower right corner. The first one lays it in the middle. */
function push([across, down], isCorner) {
  const { w, h } = bounds();
  const by = { x: across * KEY_STEP, y: down * KEY_STEP };
  if (rect) {
    const next = isCorner ? resized(rect, 'se', by, bounds()) : moved(rect, by, bounds());
    if (desktopRegion(next, view)) rect = next;
  } else {
    invokeQuietly('rec_region_began');
    rect = { x: w / 4, y: h / 4, w: w / 2, h: h / 2 };
  }
  draw();
  invokeQuietly('say', { text: `${$('pixels').textContent}, слева ${Math.round(rect.x)}, сверху ${Math.round(rect.y)}` });
}

window.addEventListener('mousedown', (event) => {
  if (event.button !== 0 || !view || $('bar').contains(event.target)) return;
  event.preventDefault();
  drag = dragFrom(pointOf(event), event.target);
  draw();
});
window.addEventListener('mousemove', (event) => {
  if (!drag) return;
  rect = drag.rectAt(pointOf(event));
  draw();
});
window.addEventListener('mouseup', (event) => {
  if (event.button !== 0 || !drag) return;
  const { drawing, rectAt } = drag;
  rect = rectAt(pointOf(event));
  drag = null;
  if (drawing && !desktopRegion(rect, view)) reset();
  else if (drawing && view.instant) start();
  else draw();
});
window.addEventListener('keydown', (event) => event.key === 'Enter' && !drag && !event.target.matches('button') && start());
window.addEventListener('keydown', (event) => ARROWS[event.key] && view && !drag && push(ARROWS[event.key], event.shiftKey));
window.addEventListener('resize', draw);
$('start').onclick = start;
$('cancel').onclick = cancel;
sayHint();
cancelWith(cancel);

listen({
  'region:reset'(fresh) {
    takeView(fresh);
    reset();
  },
  'region:clear': reset,
}).then(async () => {
  const first = await invokeQuietly('rec_region_view');
  if (!view) takeView(first ?? {});
});
