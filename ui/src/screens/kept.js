// Screens that stay in the page while another one is shown.
import { html } from '../util.js';

/**
 * A screen that isn't shown keeps its elements, and with them its place in a long list, but costs no
 * drawing: it hands out the same tree as last time, which is skipped.
 */
export function keptScreen(app, name, draw) {
  const kept = (app.keptScreens ||= {});
  const shown = app.state.screen === name;
  if (shown) kept[name] = draw();
  return html`<div class="kept" key=${name} hidden=${!shown}>${kept[name]}</div>`;
}
