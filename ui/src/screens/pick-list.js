// A list that opens from its button. It stands right behind the button, so that the keyboard and a screen reader come
// to it next, but is drawn over everything that scrolls or ends around it.
import { anchorGeometry } from '../app/popups.js';
import { Component, Icon, html } from '../util.js';

const MAX_HEIGHT = 320;

class OpenList extends Component {
  constructor(props) {
    super(props);
    this.onMove = (e) => { if (!this.base.contains(e.target)) this.props.onClose(); };
  }

  componentDidMount() {
    this.place();
    window.addEventListener('scroll', this.onMove, true);
    window.addEventListener('resize', this.props.onClose);
  }

  componentDidUpdate() { this.place(); }

  componentWillUnmount() {
    window.removeEventListener('scroll', this.onMove, true);
    window.removeEventListener('resize', this.props.onClose);
    if (this.base.contains(document.activeElement)) this.base.previousElementSibling.focus({ preventScroll: true });
  }

  place() {
    const { base: list, props: { inset = 0 } } = this;
    const frame = list.closest('.frame').getBoundingClientRect();
    const { left, right, top, bottom, width } = list.previousElementSibling.getBoundingClientRect();
    const at = anchorGeometry({ left: left + inset, right: right - inset, top, bottom, width: width - 2 * inset }, frame);
    Object.assign(list.style, { left: 0, top: 0, width: `${at.width}px`, maxHeight: `${Math.min(at.maxH, MAX_HEIGHT)}px` });
    // What a fixed place counts from differs between browsers, so it is measured.
    const origin = list.getBoundingClientRect();
    list.style.left = `${frame.left + at.left - origin.left}px`;
    list.style.top = `${frame.top + (at.top ?? frame.height - at.bottom - origin.height) - origin.top}px`;
  }

  render({ label, multiple, children }) {
    return html`<div class="pop" role="listbox" aria-label=${label} aria-multiselectable=${multiple}
      onClick=${(e) => e.stopPropagation()}>${children}</div>`;
  }
}

const ARROWS = { ArrowDown: 1, ArrowUp: -1 };

function onListKey(app, e) {
  const [button, list] = e.currentTarget.children;
  if (!list || e.isComposing) return;
  if (e.key === 'Escape') {
    app.closePops();
    button.focus();
  } else if (ARROWS[e.key]) {
    const options = [...list.querySelectorAll('[role="option"]')];
    const at = options.indexOf(document.activeElement);
    const next = at < 0 && e.key === 'ArrowUp' ? -1 : (at + ARROWS[e.key]) % options.length;
    options.at(next)?.focus();
  } else {
    return;
  }
  e.preventDefault();
  e.stopPropagation();
}

/** A button and, while `open`, the list of `options` behind it. `inset` makes the list narrower than its button. */
export const pickList = (app, { open, label, multiple, inset }, button, options) => html`<div class="plist"
  onKeyDown=${(e) => onListKey(app, e)}>${button}${open && html`<${OpenList} label=${label} multiple=${multiple} inset=${inset}
    onClose=${app.closePops}>${options()}<//>`}</div>`;

/** What a button that opens a list tells a screen reader, beside the value it shows. */
export const opensList = (open) => ({ 'aria-haspopup': 'listbox', 'aria-expanded': !!open });
export const spoken = (label) => html`<span class="sr">${label}: </span>`;

/** The usual look: a field with the chosen value. */
export const pickField = (app, { open, label, value, remark, mark, onToggle, disabled, bad, multiple }, options) => pickList(
  app, { open, label, multiple },
  html`<button type="button" class=${['field tall', open && 'open', bad && 'bad'].filter(Boolean).join(' ')} title=${value}
    ...${opensList(open)} disabled=${disabled} onClick=${onToggle}>${spoken(label)}${mark}<span class="grow cut">${value}</span>
    ${remark && html`<span class="tiny muted cut">${remark}</span>`}${Icon(open ? 'i-chevup' : 'i-chevd', 13, 2.4)}</button>`,
  options,
);

/** One line of a list: a name with a remark below it, and what stands at the right. */
export const pickOption = ({ key, label, badge, note, on, side, onClick }) => html`<button type="button" role="option"
  key=${key ?? label} class=${on ? 'opt on' : 'opt'} aria-selected=${!!on} onClick=${onClick}>
  <span class="grow"><span class="row"><span class="cut">${label}</span>${badge && html`<span class="badge accent">${badge}</span>`}</span>
    ${note && html`<small class="cut">${note}</small>`}</span>${side}</button>`;
