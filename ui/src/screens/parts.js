// Small pieces that several screens share.
import { html } from '../util.js';

export const playGlyph = () => html`<svg width="16" height="18" viewBox="0 0 16 18" class="go" aria-hidden="true"><path fill="currentColor"
  d="M1.5 2.3v13.4a1 1 0 0 0 1.52.85l11-6.7a1 1 0 0 0 0-1.7l-11-6.7a1 1 0 0 0-1.52.85z" /></svg>`;
export const pauseGlyph = () => html`<svg width="14" height="16" viewBox="0 0 14 16" aria-hidden="true"><rect x="1" width="4" height="16" rx="1.5"
  fill="currentColor" /><rect x="9" width="4" height="16" rx="1.5" fill="currentColor" /></svg>`;

export const stopGlyph = () => html`<svg width="11" height="11" aria-hidden="true"><rect width="11" height="11" rx="2.5" fill="currentColor" /></svg>`;

export const pipGlyph = () => html`<svg class="i" width="16" height="16" viewBox="0 0 24 24" aria-hidden="true"><path
  d="M21 10V6a2 2 0 0 0-2-2H5a2 2 0 0 0-2 2v12a2 2 0 0 0 2 2h5" /><rect x="13" y="13" width="9" height="7" rx="1.5" /></svg>`;

export const panelGlyph = () => html`<svg class="i" width="16" height="16" viewBox="0 0 24 24" aria-hidden="true"><rect x="3" y="4" width="18"
  height="16" rx="3" /><path d="M15 4v16" /></svg>`;

export const isOpen = (app, kind) => app.state.anchorPop?.kind === kind;

/** Escape empties a search before it means anything else. */
export const emptiedByEscape = (query, empty) => (e) => {
  if (e.key !== 'Escape' || e.isComposing || !query) return;
  e.stopPropagation();
  empty();
};

/** For a field in which one types at once. A dialog gives the focus to its first button, so this comes right after. */
export function focusField(element) {
  if (!element || element.dataset.met) return;
  element.dataset.met = '1';
  requestAnimationFrame(() => {
    element.focus();
    element.select();
  });
}
