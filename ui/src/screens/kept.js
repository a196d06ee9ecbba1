// Screens that stay in the page while another one is shown.
import { Component, html } from '../util.js';

/** Skips its drawing while it isn't shown. A tree kept and handed out again would hold on to all trees before it. */
class Kept extends Component {
  shouldComponentUpdate({ shown }) { return shown; }
  render({ shown, draw }) { return shown ? draw() : null; }
}

/** A screen that isn't shown keeps its elements, and with them its place in a long list, but costs no drawing. */
export function keptScreen(app, name, draw) {
  const shown = app.state.screen === name;
  return html`<div class="kept" key=${name} hidden=${!shown}><${Kept} shown=${shown} draw=${draw} /></div>`;
}
