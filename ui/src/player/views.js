// How a screen shows the player: a place for its picture, and parts that follow its time.
import { Component, html } from '../util.js';

class Slot extends Component {
  componentDidMount() { this.leave = this.props.player.showIn(this.base, this.props); }
  componentWillUnmount() { this.leave(); }

  render({ style, onClick }) {
    return html`<div class="media" style=${style} onClick=${onClick}></div>`;
  }
}

/** A box that the media element moves into and fills; it plays on while it moves. `floating` adds the system's controls. */
export const playerSlot = (player, { floating, style, onClick } = {}) => html`<${Slot} player=${player} floating=${floating}
  style=${style} onClick=${onClick} />`;

class Following extends Component {
  componentDidMount() {
    this.leave = this.props.player.subscribe(() => this.props.pick() !== this.picked && this.forceUpdate());
  }

  componentWillUnmount() { this.leave(); }

  render({ pick, draw }) {
    this.picked = pick();
    return draw(this.picked);
  }
}

/** `draw(pick())`, drawn again by itself, without the page around it, when playing changes what `pick` gives. */
export const following = (player, pick, draw) => html`<${Following} player=${player} pick=${pick} draw=${draw} />`;
