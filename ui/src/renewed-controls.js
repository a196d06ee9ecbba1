// This web view doesn't tell a screen reader that a button's name has changed. And a reader passes over the text field that it
// was in last. What changes its role, if only for a moment, is new to both.
import { TEXT_FIELDS } from './util.js';

const CONTROLS = `button, ${TEXT_FIELDS}`;

function renew({ target }) {
  if (!target.matches?.(CONTROLS)) return;
  const role = target.getAttribute('role');
  target.setAttribute('role', 'none');
  if (role) target.setAttribute('role', role);
  else target.removeAttribute('role');
}

/** Each is new whenever it gets the focus. */
export function renewFocusedControls() {
  window.addEventListener('focusin', renew, true);
}
