// The screen readers pass over the live regions of this web view, so their news go by the command `say`: new paragraphs in a
// region that stood there (role="status"), a new paragraph that is one itself, and every new warning (role="alert").
import { invokeQuietly } from './native.js';

const newsOf = ({ target, addedNodes }) => [...addedNodes].map((node) => {
  if (target.closest('[role="status"], [role="alert"]')) return node;
  return node.matches?.('[role="alert"], p[role="status"]') ? node : node.querySelector?.('[role="alert"]');
});

/** What stands behind the wizard is no news. */
const isBehind = (node) => getComputedStyle(node.nodeType === Node.TEXT_NODE ? node.parentElement : node).visibility === 'hidden';

/** Unlike its plain text, what an element shows keeps a heading from what follows. */
const wordsOf = (node) => (node.innerText ?? node.textContent).trim();

export function readNewsOut(root = document.body) {
  new MutationObserver((changes) => {
    const texts = new Set(changes.flatMap(newsOf).map((node) => node && !isBehind(node) && wordsOf(node)).filter(Boolean));
    if (texts.size) invokeQuietly('say', { text: [...texts].join('. ') });
  }).observe(root, { childList: true, subtree: true });
}
