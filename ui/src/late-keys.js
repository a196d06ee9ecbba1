// The web view hands a busy page a click before the keys that were pressed earlier and still wait. They belong where one
// wrote until then, not where the click leads.
import { focusQuietly } from './dialog.js';
import { TEXT_FIELDS } from './util.js';

const LONGEST_WAIT_MS = 5000;  // what seems to have waited longer comes from a keyboard with a clock of its own

const presses = [];  // of the mouse, the last seconds'
let away = null;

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

function onPress({ timeStamp }) {
  comeBack();
  while (presses.length && presses[0].at < timeStamp - LONGEST_WAIT_MS) presses.shift();
  presses.push({ at: timeStamp, place: placeNow() });
}

function onKey(e) {
  comeBack();
  const press = presses.find(({ at }) => at > e.timeStamp);
  if (!press || press.at - e.timeStamp > LONGEST_WAIT_MS || !press.place.element.matches(TEXT_FIELDS)) return;
  if (!press.place.element.isConnected) {
    e.preventDefault();
    e.stopImmediatePropagation();
    return;
  }
  away = { press, from: placeNow(), timer: setTimeout(comeBack) };
  goTo(press.place);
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
  window.addEventListener('keydown', onKey, true);
}
