// The web view hands a busy page a click before the keys that were pressed earlier and still wait. They belong where one
// wrote until then, not where the click leads, and it takes effect behind them: it may close that place, or send what is in it.
import { focusQuietly, isReachable } from './dialog.js';
import { invoke } from './native.js';
import { TEXT_FIELDS } from './util.js';

const LONGEST_WAIT_MS = 5000;  // what seems to have waited longer comes from a keyboard with a clock of its own
const BUSY_MS = 50;  // what comes later than this may have others behind it

const presses = [];  // of the mouse, the last seconds'
const clicks = [];  // that wait for keys
let away = null;
let lag = 0;  // of the last key

export function placeNow() {
  const selection = window.getSelection();
  return { element: document.activeElement, range: selection.rangeCount ? selection.getRangeAt(0).cloneRange() : null };
}

export function goTo({ element, range }) {
  if (element === document.body) document.activeElement.blur();
  else focusQuietly(element);
  if (!range || element.matches('input, textarea')) return;  // a field knows its place
  window.getSelection().removeAllRanges();
  window.getSelection().addRange(range);
}

function comeBack() {
  if (!away) return;
  clearTimeout(away.timer);
  Object.assign(away.press.place, placeNow());
  goTo(away.from);
  away = null;
}

const lagOf = ({ timeStamp }) => performance.now() - timeStamp;

function onPress(e) {
  comeBack();
  while (presses.length && presses[0].at < e.timeStamp - LONGEST_WAIT_MS) presses.shift();
  const place = placeNow();
  const isBusy = Math.max(lag, lagOf(e)) > BUSY_MS;
  presses.push({ at: e.timeStamp, place, isBehindKeys: isBusy && place.element.matches(TEXT_FIELDS) });
}

function onClick(e) {
  const press = presses.at(-1);
  if (!e.isTrusted || !e.detail || !(press?.isBehindKeys || clicks.length)) return;
  e.preventDefault();
  e.stopImmediatePropagation();
  clicks.push({ at: press.at, target: e.target, again: new MouseEvent('click', e) });
  const letGo = () => letClicksGo(press.at);
  lastKeys(() => invoke('ui_close_keys')).then(letGo);
  setTimeout(letGo, LONGEST_WAIT_MS);
}

async function letClicksGo(upTo) {
  while (clicks[0]?.at <= upTo) {
    const { target, again } = clicks.shift();
    target.dispatchEvent(again);
    await null;  // what it has changed is drawn before the next one
  }
}

/** The one that a late key comes from before, if one wrote then. */
function pressAfter({ timeStamp }) {
  const press = presses.find(({ at }) => at > timeStamp);
  return press && press.at - timeStamp <= LONGEST_WAIT_MS && press.place.element.matches(TEXT_FIELDS) ? press : null;
}

function onKey(e) {
  comeBack();
  letClicksGo(e.timeStamp);
  const press = pressAfter(e);
  if (!press) return;
  if (!isReachable(press.place.element)) {
    e.preventDefault();
    e.stopImmediatePropagation();
    return;
  }
  away = { press, from: placeNow(), timer: setTimeout(comeBack) };
  goTo(press.place);
}

/** A space would press the button that has the focus by now. */
function onKeyUp(e) {
  lag = lagOf(e);
  if (pressAfter(e)) e.preventDefault();
}

/** Resolves when the keys that were pressed so far have come: the program is asked to let go of one more behind them. */
export const lastKeys = (releaseOneMore) => new Promise((resolve) => {
  window.addEventListener('keyup', function onKeyUp({ key }) {
    if (key !== 'F20') return;
    window.removeEventListener('keyup', onKeyUp, true);
    comeBack();
    resolve();
  }, true);
  releaseOneMore();
});

export function keepKeysInOrder() {
  window.addEventListener('pointerdown', onPress, true);
  window.addEventListener('click', onClick, true);
  window.addEventListener('keydown', onKey, true);
  window.addEventListener('keyup', onKeyUp, true);
}
