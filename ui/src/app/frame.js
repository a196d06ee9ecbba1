// The frame around the screens: its width, the home panel's glow and the keys that work everywhere.
import { clamp, followDistance } from '../common.js';
import { isTab, tabRound } from '../dialog.js';
import { Z } from '../styles.js';
import { IS_NATIVE, TEXT_FIELDS, hov, html } from '../util.js';

const MIN_WIDTH = 420;
const MAX_WIDTH = 2560;
const MIN_HEIGHT = 360;
const UNKNOWN_HEIGHT = 800;
const MARGIN = 48;
export const WIDE_SETTINGS = 1080;
const WIDE_JOB = 1040;

// The imitation of a window in an ordinary browser is resized by its right and bottom edges.
const HANDLES = [
  ['right', 'onResizeMouseDown', { right: 0, top: 0, bottom: 0, width: 6, cursor: 'ew-resize' }],
  ['bottom', 'onResizeVMouseDown', { left: 0, right: 0, bottom: 0, height: 6, cursor: 'ns-resize' }],
  ['corner', 'onResizeCornerMouseDown', { right: 0, bottom: 0, width: 16, height: 16, cursor: 'nwse-resize' }],
];

export const renderResizeHandles = (app) => HANDLES.map(([key, action, place]) => html`<div key=${key}
  onMouseDown=${app[action]} ...${key === 'corner' ? {} : hov({ '--hb': 'rgba(var(--cyan),0.35)' })}
  style=${{ position: 'absolute', zIndex: Z.resize, background: 'var(--hb, transparent)', ...place }}></div>`);

export const frame = {
  onWindowResize() {
    this.setState(({ frameWidth }) => this.widthPatch(frameWidth, IS_NATIVE
      ? window.innerWidth : Math.min(frameWidth, Math.max(MIN_WIDTH, window.innerWidth - MARGIN))));
  },

  /** Layouts that a drop-down or a drawer belongs to end at a width; what was open there closes. */
  widthPatch(old, frameWidth) {
    const crosses = (old < WIDE_SETTINGS) !== (frameWidth < WIDE_SETTINGS);
    const widens = old < WIDE_JOB && frameWidth >= WIDE_JOB;
    return {
      frameWidth, ...(crosses ? { navDropdownOpen: false } : {}), ...(widens ? { jobSidebarOpen: false } : {}),
    };
  },

  onResizeMouseDown(e) {
    const start = this.state.frameWidth;
    this.dragFrame(e, (dx) => ({ frameWidth: clamp(Math.round(start + dx), MIN_WIDTH, MAX_WIDTH) }));
  },

  onResizeVMouseDown(e) {
    const start = this.frameRef.current?.getBoundingClientRect().height || UNKNOWN_HEIGHT;
    this.dragFrame(e, (_, dy) => ({
      frameHeight: clamp(Math.round(start + dy), MIN_HEIGHT, window.innerHeight - MARGIN / 2),
    }));
  },

  onResizeCornerMouseDown(e) {
    this.onResizeMouseDown(e);
    this.onResizeVMouseDown(e);
  },

  dragFrame(e, sizeAt) {
    followDistance(e, (dx, dy) => {
      const size = sizeAt(dx, dy);
      this.setState((state) => (size.frameWidth ? this.widthPatch(state.frameWidth, size.frameWidth) : size));
    });
  },

  /** On a Mac the header makes room for the system's buttons, which vanish in full screen. */
  watchFullscreen() {
    const frameWindow = window.korvel.window;
    const ask = async () => {
      const fullscreen = await frameWindow.isFullscreen();
      if (fullscreen !== this.state.fullscreen) this.setState({ fullscreen });
    };
    frameWindow.onResized(ask);
    ask();
  },

  // ---- home panel --------------------------------------------------------------------------

  /** The glow follows the pointer through two variables of its element; nothing is rendered. */
  onPanelGlow(e) {
    const panel = this.panelRef.current;
    const glow = this.glowRef.current;
    if (!panel || !glow) return;
    const { left, top } = panel.getBoundingClientRect();
    glow.style.setProperty('--gx', `${e.clientX - left}px`);
    glow.style.setProperty('--gy', `${e.clientY - top}px`);
  },

  // ---- names -------------------------------------------------------------------------------

  /** A name needs its tooltip only where it is cut. */
  onNameHover({ target }) {
    const element = target.closest?.('[title]');
    if (!element || (element.title && element.title !== element.textContent)) return;
    element.title = element.scrollWidth > element.clientWidth ? element.textContent : '';
  },

  // ---- keys --------------------------------------------------------------------------------

  /** The open record's text, unless a list or a dialog stands before it. */
  shownText() {
    return this.state.screen === 'job' && !this.state.anchorPop && !this.transcriptScrollRef.current?.closest('[inert]') ? this.textView : null;
  },

  onGlobalKey(e) {
    if (this.videoEd.onKey(e)) return;
    if (isTab(e)) tabRound(e);
    // By the physical key: the Russian layout gives another letter.
    const key = (e.ctrlKey || e.metaKey) && !e.altKey ? `Ctrl+${e.code}` : e.key;
    const isField = e.target.closest?.(TEXT_FIELDS);
    if (key === 'Ctrl+KeyF') this.openFind(e);
    if (key === 'Ctrl+KeyA' && !isField) {
      // Everything would be the whole window, with its buttons.
      e.preventDefault();
      this.shownText()?.selectAll();
    }
    // Not every desktop's tray can be reached by keys, and closing the window may leave the program running there.
    if (key === 'Ctrl+KeyQ' && !e.shiftKey) this.quit();
    if (key === 'F2' && !isField) this.shownText()?.correctHere();
    if (key === 'Escape' && !e.isComposing) this.closeTopmost();
  },

  openFind(e) {
    const field = { job: this.findInputRef, history: this.historySearchRef }[this.state.screen]?.current;
    if (!field) return;
    e.preventDefault();
    this.closePops();  // they may lie over the field, as the panel does
    this.setState({ jobSidebarOpen: false });
    this.focusFind(field);
  },

  closeTopmost() {
    const { anchorPop, navDropdownOpen, aiSetupOpen, jobSidebarOpen } = this.state;
    if (anchorPop || navDropdownOpen) this.setState({ anchorPop: null, navDropdownOpen: false });
    else if (aiSetupOpen) this.aiSetupClose();
    else if (jobSidebarOpen) this.closeJobSidebar();
  },
};
