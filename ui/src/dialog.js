// The keyboard and focus boundary of a modal window: the page behind can't be reached while it is open.
import { Component, createRef, html } from './util.js';

const FOCUSABLE = ['button:not(:disabled)', 'input:not(:disabled)', 'textarea:not(:disabled)',
  'select:not(:disabled)', 'a[href]', '[tabindex="0"]', '[contenteditable="true"]'].join(',');

export const isReachable = (element) => !element.closest('[inert]')
  && element.getClientRects().length > 0
  && getComputedStyle(element).visibility !== 'hidden';

export const reachableIn = (root) => [...root.querySelectorAll(FOCUSABLE)].filter(isReachable);

/** With Shift the web view gives this key no name. */
export const isTab = ({ key, code }) => key === 'Tab' || code === 'Tab';

/**
 * For the whole page: behind its last control the web view gives the keyboard away, and the next redraw would take it back. A panel
 * that lies over a record has a round of its own, for nobody sees what has the focus behind it.
 */
export function tabRound(e) {
  const controls = [...(e.target.closest('.drawer .side') || document).querySelectorAll(FOCUSABLE)];
  const isStop = (control) => control.tabIndex >= 0 && isReachable(control);
  const ends = [controls.find(isStop), controls.findLast(isStop)];
  if (e.shiftKey) ends.reverse();
  if (e.defaultPrevented || e.target !== ends[1]) return;
  e.preventDefault();
  ends[0].focus();
}

export const focusQuietly = (element) => element && element.focus({ preventScroll: true });

/** For the shade: of a double click that has opened the dialog, the second click isn't meant for what lies there now. */
export function newClicksOnly(e) {
  if (e.detail < 2) e.currentTarget.dataset.clicked = '';
  else if (!('clicked' in e.currentTarget.dataset)) e.stopPropagation();
}

export class Dialog extends Component {
  constructor(props) {
    super(props);
    this.root = createRef();
    this.opener = null;
    this.silenced = [];
    this.onKeyDown = this.onKeyDown.bind(this);
  }

  componentDidMount() {
    this.opener = document.activeElement;
    const selection = window.getSelection();
    // The web view keeps the caret of a field, but not that of words that are being corrected.
    this.caret = this.opener?.isContentEditable && selection.rangeCount ? selection.getRangeAt(0).cloneRange() : null;
    for (let node = this.root.current; node && node !== document.body; node = node.parentElement) {
      for (const sibling of node.parentElement ? node.parentElement.children : []) {
        if (sibling === node || sibling.inert) continue;
        sibling.inert = true;
        this.silenced.push(sibling);
      }
    }
    this.focusFirst();
  }

  hasFocus() {
    const focused = document.activeElement;
    // A list opened from the dialog may stand outside it.
    return (this.root.current.contains(focused) || focused.closest('.popup')) && !focused.disabled;
  }

  componentDidUpdate() {
    // While Tab leads from a changed field to the next control, neither has the focus.
    if (!this.hasFocus()) setTimeout(() => this.root.current && !this.hasFocus() && this.focusFirst());
  }

  componentWillUnmount() {
    this.silenced.forEach((element) => { element.inert = false; });
    if (!this.opener?.isConnected) return;
    focusQuietly(this.opener);
    if (this.caret) window.getSelection().collapse(this.caret.startContainer, this.caret.startOffset);
  }

  focusFirst() {
    const first = this.props.initialFocus === 'root' ? null : reachableIn(this.root.current)[0];
    focusQuietly(first || this.root.current);
  }

  onKeyDown(e) {
    if (e.key === 'Escape' && !e.isComposing) {
      e.preventDefault();
      e.stopPropagation();
      if (this.props.onClose) this.props.onClose();
    } else if (isTab(e)) {
      this.cycle(e);
    }
  }

  cycle(e) {
    const elements = reachableIn(this.root.current);
    const at = elements.indexOf(document.activeElement);
    const leaves = e.shiftKey ? at <= 0 : at < 0 || at === elements.length - 1;
    if (!leaves) return;
    e.preventDefault();
    (elements[e.shiftKey ? elements.length - 1 : 0] || this.root.current).focus();
  }

  render({ label, describedBy, style, onClick, children }) {
    return html`<div ref=${this.root} role="dialog" aria-modal="true" aria-label=${label} aria-describedby=${describedBy} tabindex="-1"
      style=${{ outline: 'none', ...style }} onClick=${onClick} onKeyDown=${this.onKeyDown}>${children}</div>`;
  }
}
