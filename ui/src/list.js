// The one list that opens from a button, in any window. Whatever it holds, it behaves the same:
// - it takes the focus (a text field in it, else the chosen entry) and gives it back to its button;
// - arrows, Home and End walk over its entries, Tab over all its controls and never behind it;
// - Escape, a press outside and the user's own scrolling close it; when the page moves its button, it follows.
import { focusQuietly, isTab, reachableIn } from './dialog.js';
import { Component, html } from './util.js';

const GAP = 6;
const EDGE = 12;
const MIN_ROOM_BELOW = 170;
const MIN_HEIGHT = 140;

const TEXT_FIELD = 'input[type="text"], input:not([type])';
const CHOSEN = 'button.opt.on, .opt.on > [aria-pressed="true"]';
// Marks and small buttons inside an entry are left to Tab.
const SIDE_CONTROL = '.opt [role="checkbox"], .opt .ib';

/** Where a list of the wanted width stands beside its button, in pixels from the frame's edges. */
export function anchorGeometry(button, frame, { minWidth = 0, alignRight = false, upwards: wantsUp = false, inset = 0 } = {}) {
  const below = frame.bottom - button.bottom - GAP - EDGE;
  const above = button.top - frame.top - GAP - EDGE;
  const upwards = wantsUp ? above >= Math.min(below, MIN_ROOM_BELOW) : below < MIN_ROOM_BELOW && above > below;
  const frameWidth = Math.round(frame.width);
  const width = Math.min(Math.max(Math.round(button.width - 2 * inset), Math.round(minWidth)), frameWidth - 2 * EDGE);
  const wantedLeft = Math.round((alignRight ? button.right - inset - width : button.left + inset) - frame.left);
  return {
    width,
    left: Math.min(Math.max(EDGE, wantedLeft), Math.max(EDGE, frameWidth - width - EDGE)),
    top: upwards ? null : Math.round(button.bottom - frame.top + GAP),
    bottom: upwards ? Math.round(frame.bottom - button.top + GAP) : null,
    maxH: Math.max(MIN_HEIGHT, Math.round(upwards ? above : below)),
  };
}

/** What a fixed place counts from differs between browsers and ancestors, so it is measured. */
function fixedOrigin(list) {
  const probe = document.createElement('i');
  probe.style.cssText = 'position:fixed;left:0;top:0';
  list.after(probe);
  const origin = probe.getBoundingClientRect();
  probe.remove();
  return origin;
}

/**
 * `anchor`: its button, or a rectangle of the window; by default the element before the list.
 * `place`: the options of `anchorGeometry`, and `maxHeight`. `bare`: the content has a look and a place of its own.
 */
export class List extends Component {
  componentDidMount() {
    const anchor = this.anchor();
    this.opener = anchor.matches?.('button') ? anchor : anchor.querySelector?.('button') || document.activeElement;
    this.listeners = Object.entries({
      keydown: (e) => (e.target === document.body || e.target === this.opener) && this.onKeyDown(e),
      pointerdown: (e) => this.onPress(e),
      wheel: (e) => !this.base.contains(e.target) && this.props.onClose(),
      scroll: (e) => e.target.contains?.(this.opener) && this.place(),
      resize: () => this.place(),
    });
    this.listeners.forEach(([event, handler]) => window.addEventListener(event, handler, { capture: true, passive: event !== 'keydown' }));
    this.place();
    this.takeFocus();
  }

  componentDidUpdate() {
    this.place();
    if (this.byKeys && document.activeElement === this.base) this.takeFocus();  // its entries may come later
    // What had the focus may have gone. While Tab leads from a changed field to the next control, neither has it.
    setTimeout(() => this.base && document.activeElement === document.body && this.takeFocus());
  }

  componentWillUnmount() {
    this.listeners.forEach(([event, handler]) => window.removeEventListener(event, handler, true));
    if (this.base.contains(document.activeElement)) focusQuietly(this.opener);
  }

  anchor() { return this.props.anchor || this.base.previousElementSibling; }

  place() {
    const { base: list, props: { bare, place = {} } } = this;
    if (bare) return;
    const anchor = this.anchor();
    // A button that is hidden or gone leaves the list where it stood.
    if (!this.button || anchor.getClientRects?.().length !== 0) this.button = anchor.getBoundingClientRect?.() || anchor;
    const frame = list.closest('.frame')?.getBoundingClientRect() || new DOMRect(0, 0, window.innerWidth, window.innerHeight);
    const at = anchorGeometry(this.button, frame, place);
    const origin = fixedOrigin(list);
    list.style.setProperty('--room', `${Math.min(at.maxH, place.maxHeight || Infinity)}px`);
    Object.assign(list.style, {
      width: `${at.width}px`,
      left: `${frame.left + at.left - origin.left}px`,
      top: `${frame.top + (at.top ?? frame.height - at.bottom) - origin.top}px`,
      translate: at.top === null ? '0 -100%' : '',
    });
  }

  takeFocus() {
    const { base: list } = this;
    const { activeElement } = document;
    if (activeElement !== list && list.contains(activeElement)) return;
    const chosen = list.querySelector(CHOSEN);
    // Screen readers pass over a list without a role.
    this.byKeys ??= !this.props.role && activeElement.matches(':focus-visible');
    const field = list.querySelector(TEXT_FIELD);
    focusQuietly(field || chosen || ((this.props.bare || this.byKeys) && reachableIn(list)[0]) || list);
    field?.select();  // a new word takes the place of the last search
    chosen?.scrollIntoView({ block: 'nearest' });
  }

  onPress({ target }) {
    if (this.base.contains(target) || this.anchor().contains?.(target)) return;
    // The user leaves a field of the list, and it must hear so before it is gone.
    if (this.base.contains(document.activeElement)) document.activeElement.blur();
    this.props.onClose();
  }

  onKeyDown(e) {
    if (e.isComposing || e.defaultPrevented || !this.act(e)) return;
    e.preventDefault();
    e.stopPropagation();
  }

  /** False when the key isn't the list's. */
  act(e) {
    const { shiftKey, target } = e;
    const key = isTab(e) ? 'Tab' : e.key;
    if (key === 'Escape') {
      if (target === document.body) focusQuietly(this.opener);
      this.props.onClose();
      return true;
    }
    const controls = reachableIn(this.base).filter((control) => control.tabIndex >= 0);
    const entries = controls.filter((control) => control === target || !control.matches(SIDE_CONTROL));
    const after = (among, step) => among.at(among.includes(target) ? (among.indexOf(target) + step) % among.length : Math.min(step, 0));
    const moves = {
      Tab: () => after(controls, shiftKey ? -1 : 1),
      ...(!target.matches('textarea, [type="range"]') && { ArrowDown: () => after(entries, 1), ArrowUp: () => after(entries, -1) }),
      ...(!target.matches('textarea, input') && { Home: () => entries[0], End: () => entries.at(-1) }),
    };
    if (!Object.hasOwn(moves, key)) return false;
    moves[key]()?.focus();
    return true;
  }

  render({ bare, role, label, multiple, level, children }) {
    return html`<div class=${bare ? 'popup bare' : 'popup pop'} tabindex="-1" role=${role} aria-label=${label} aria-multiselectable=${multiple}
      style=${{ zIndex: level }} onClick=${(e) => e.stopPropagation()} onKeyDown=${(e) => this.onKeyDown(e)}>${children}</div>`;
  }
}
