// This web view doesn't tell that a button's name has changed, and a screen reader goes on with the old one: "Слушать" for what
// pauses by now. A button whose role changes, if only for a moment, is a new one to both of them.
const NAMES = ['aria-label', 'title'];

const buttonOf = (node) => (node.closest ? node : node.parentElement)?.closest('button');

/** Icons come and go without renaming anything. */
function renames({ type, target, attributeName, oldValue, addedNodes, removedNodes }) {
  if (type === 'attributes') return target.getAttribute(attributeName) !== oldValue;
  return type === 'characterData' || [...addedNodes, ...removedNodes].some((node) => node.textContent.trim());
}

function renew(button) {
  const role = button.getAttribute('role');
  button.setAttribute('role', 'none');
  if (role) button.setAttribute('role', role);
  else button.removeAttribute('role');
}

const onBlur = ({ target }) => renew(target);

export function renewRenamedButtons() {
  new MutationObserver((changes) => {
    for (const button of new Set(changes.filter(renames).map(({ target }) => buttonOf(target)).filter(Boolean))) {
      // What a press has switched is told of the button that was pressed.
      if (button === document.activeElement) button.addEventListener('blur', onBlur, { once: true });
      else renew(button);
    }
  }).observe(document.body, { subtree: true, childList: true, characterData: true, attributeFilter: NAMES, attributeOldValue: true });
}
