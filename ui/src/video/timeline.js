// The timeline's zoom and scrolling, and all that the pointer does on it.
import { clamp, dragCover, followDrag } from '../common.js';
import { LANE_ICON_W, timeText, timelineScale } from '../ds-video.js';
import {
  LANES, MIN_BLOCK_MS, NEW_BLOCK_MS, draggedBlock, findBlock, frameText, pieceAt, piecesOf, snapTime, trimmed,
} from '../video-timeline.js';

const END_HANDLE_W = 12;
const MOST_PX_PER_MS = 0.6;
const WIDEST = 16000000;
const ZOOM_STEP = 1.5;
const EDGE = 24;
const LEAST_GHOST_W = 24;
const STICKY_PX = 6;

export const ADD_LIST = 'video:add';

export class Timeline {
  /** The width in which time is seen. */
  visible = 0;
  /** The time under the mouse or at a dragged edge: {x, text, stem}, or null. */
  tip = null;
  /** The side of the trim handle that is held. */
  trimming = null;
  ghosts = { effects: { current: null }, music: { current: null } };

  #editor;
  #app;
  #scroller = null;
  #playhead = null;
  #left = 0;
  #wantedLeft = null;
  #dragging = false;
  #watcher = new ResizeObserver(([{ contentRect: { width } }]) => {
    if (!width) return;
    this.visible = Math.max(1, Math.floor(width) - LANE_ICON_W - END_HANDLE_W);
    this.#scroller.style.setProperty('--tl-vis', `${this.visible + LANE_ICON_W}px`);
    this.#editor.set({});
  });

  constructor(editor, app) {
    this.#editor = editor;
    this.#app = app;
  }

  attach = (scroller) => {
    this.#watcher.disconnect();
    this.#scroller = scroller;
    this.#playhead = scroller?.querySelector('.tl-now');
    this.#left = 0;
    if (scroller) this.#watcher.observe(scroller);
  };

  get ms() { return this.#editor.p?.source.ms ?? (this.#app.player.element.duration * 1000 || 0); }
  get mostZoom() { return Math.max(1, Math.min(this.ms * MOST_PX_PER_MS, WIDEST) / Math.max(1, this.visible)); }
  get zoom() { return Math.min(this.#editor.vEd.tlZoom, this.mostZoom); }
  get width() { return Math.round(this.visible * this.zoom); }
  get scale() { return timelineScale(this.ms, this.width); }

  /** What is drawn: the visible part and one width to either side. */
  get view() {
    const { tlLeft } = this.#editor.vEd;
    return { l: tlLeft - this.visible, r: tlLeft + 2 * this.visible };
  }

  // ---- zoom and scrolling ------------------------------------------------------------------

  /** A new width must be in the document before it can be scrolled. */
  afterRender() {
    if (this.#scroller && this.#wantedLeft !== null) this.#scrollTo(this.#wantedLeft);
    this.#wantedLeft = null;
    if (!this.#dragging && this.#wasChoosing && !this.#isChoosing) this.hideGhosts();
    this.#wasChoosing = this.#isChoosing;
  }

  #scrollTo(left) {
    this.#scroller.scrollLeft = left;
    this.onScroll();
  }

  onScroll = () => {
    if (this.#wantedLeft !== null) return;
    this.#left = Math.round(this.#scroller.scrollLeft);
    if (Math.abs(this.#left - this.#editor.vEd.tlLeft) > this.visible / 2) this.#editor.set({ tlLeft: this.#left });
  };

  /** The time at `at`, pixels from the visible part's left, stays where it is. */
  #zoomAround(factor, at) {
    const share = (this.#left + at) / this.width;
    const tlZoom = clamp(this.zoom * factor, 1, this.mostZoom);
    const width = Math.round(this.visible * tlZoom);
    this.#left = Math.round(clamp(share * width - at, 0, width - this.visible));
    this.#wantedLeft = this.#left;
    this.tip = null;
    this.#editor.set({ tlZoom, tlLeft: this.#left });
  }

  /** The buttons keep the playhead in its place, or the middle when it is out of sight. */
  step(direction) {
    const at = this.scale.x(this.#editor.playback.time) - this.#left;
    this.#zoomAround(ZOOM_STEP ** direction, at >= 0 && at <= this.visible ? at : this.visible / 2);
  }

  onWheel = (e) => {
    const way = (Math.abs(e.deltaX) > Math.abs(e.deltaY) ? e.deltaX : e.deltaY) * (e.deltaMode ? 20 : 1);
    const zooms = e.ctrlKey || e.metaKey || e.altKey || e.shiftKey;
    const lanesScroll = this.#scroller.scrollHeight > this.#scroller.clientHeight && !e.deltaX;
    if (!zooms && lanesScroll) return;
    e.preventDefault();
    if (zooms) this.#zoomAround(ZOOM_STEP ** clamp(-way / 120, -1, 1), this.#xOf(e) - this.#left);
    else this.#scrollTo(this.#left + way);
  };

  /** Turns a page when the playhead has left the visible part. */
  reveal(t) {
    const x = this.scale.x(t);
    if (this.#scroller && !this.#dragging && (x < this.#left || x > this.#left + this.visible)) this.#scrollTo(x - EDGE);
  }

  drawPlayhead(t) {
    if (!this.#playhead) return;
    const transform = `translateX(${Math.round(clamp(t, 0, this.ms) * this.scale.perMs * devicePixelRatio) / devicePixelRatio - 1}px)`;
    if (this.#playhead.style.transform !== transform) this.#playhead.style.transform = transform;
  }

  // ---- the pointer -------------------------------------------------------------------------

  #xOf({ clientX }) { return clientX - this.#scroller.getBoundingClientRect().left - LANE_ICON_W + this.#left; }

  #showTip(t, text, stem) {
    this.tip = t === null ? null : { x: this.scale.x(t), text, stem, lo: this.#left, hi: this.#left + this.visible };
    this.#editor.tell();
  }

  onHover = (e) => {
    if (this.#dragging) return;
    const t = e.type === 'pointerleave' || e.target.closest('[data-tl-nohover]') ? null : this.scale.ms(this.#xOf(e));
    if (t !== null || this.tip) this.#showTip(t, timeText(t, true), 'var(--dim)');
  };

  /**
   * The one drag: `move(t, shift)` hears the time under the pointer and how far that is from the press, once the pointer
   * has really moved; near an edge the view scrolls. `end(moved)` comes last. It all is one undo step.
   */
  #drag(e, { move, end }) {
    const { key } = this.#editor;
    const pressed = this.#xOf(e);
    let pointer = null;
    let frame = 0;
    const report = () => {
      if (this.#editor.key !== key) return;
      const x = this.#xOf(pointer);
      move(this.scale.ms(x), (x - pressed) / this.scale.perMs);
    };
    const scrollAtEdges = () => {
      frame = requestAnimationFrame(scrollAtEdges);
      if (!pointer || !this.#scroller) return;
      const [at, before] = [this.#xOf(pointer) - this.#left, this.#left];
      const beyond = at - clamp(at, EDGE, this.visible - EDGE);
      if (beyond) this.#scrollTo(before + clamp(beyond, -2 * EDGE, 2 * EDGE) / 2);
      if (this.#left !== before) report();
    };
    const cover = dragCover(e);
    this.#dragging = true;
    this.#scroller.firstElementChild.setPointerCapture(e.pointerId);
    scrollAtEdges();
    followDrag(e, {
      move: (now) => {
        if (!pointer && Math.abs(now.clientX - e.clientX) < 3) return;
        if (!pointer) document.body.append(cover);
        pointer = now;
        report();
      },
      end: () => {
        cancelAnimationFrame(frame);
        cover.remove();
        this.#dragging = false;
        this.#editor.endGroup();
        this.#showTip(null);
        if (this.#editor.key === key) end?.(!!pointer);
      },
    });
  }

  /** Every press on the timeline passes here, with the time under it. */
  #press(act) {
    return (e) => {
      e.stopPropagation();
      if (e.button === 0 && this.#editor.p) act(e, this.scale.ms(this.#xOf(e)));
    };
  }

  #scrub(e) {
    const { playback } = this.#editor;
    this.#showTip(null);
    this.#drag(e, { move: (t) => playback.seek(t) });
  }

  /**
   * How far the nearest edge of a piece, another block or the playhead is from a time, when the eye takes both for one place;
   * else 0. Between them the frames would show what a blur is to hide.
   */
  #pull(t, dragged = null) {
    const { p, playback } = this.#editor;
    const spans = [...piecesOf(p), ...LANES.flatMap((lane) => p.lanes[lane]).filter((block) => block !== dragged)];
    const ways = [playback.time, ...spans.flatMap(({ from, to }) => [from, to])].map((edge) => edge - t);
    const nearest = ways.reduce((best, way) => (Math.abs(way) < Math.abs(best) ? way : best));
    return Math.abs(nearest) * this.scale.perMs <= STICKY_PX ? nearest : 0;
  }

  onPlayheadDown = this.#press((e) => this.#scrub(e));

  onRulerDown = this.#press((e, t) => {
    this.#editor.playback.seek(t);
    this.#scrub(e);
  });

  onStripDown = this.#press((e, t) => {
    const piece = pieceAt(t, this.#editor.p);
    this.#editor.set({ sel: piece && { kind: 'piece', ...piece } });
    this.#editor.playback.seek(t);
    this.#scrub(e);
  });

  onTrimDown(side) {
    return this.#press((e) => {
      const editor = this.#editor;
      // Every move starts from the project at the press: cuts that the handle passed come back with it.
      const before = editor.p;
      const move = (t, shift) => {
        editor.edit(() => trimmed(before, side, before.trim[side] + shift), 'timeline');
        editor.playback.seek(editor.p.trim[side]);
        this.#showTip(editor.p.trim[side], frameText(editor.p.trim[side]), 'var(--accent)');
      };
      editor.playback.pause();
      this.trimming = side;
      editor.set({});
      this.#drag(e, {
        move,
        end: () => {
          this.trimming = null;
          editor.set({});
        },
      });
    });
  }

  onBlockDown(kind, id) {
    return (part, event) => this.#press((e) => {
      const editor = this.#editor;
      const before = editor.p;
      const block = findBlock(before, kind, id);
      const edges = { start: [block.from], end: [block.to], body: [block.from, block.to] }[part];
      const move = (t, shift) => {
        const pull = edges.map((edge) => this.#pull(edge + shift, editor.selected?.block)).find(Boolean) ?? 0;
        editor.edit(() => draggedBlock(before, kind, id, part, shift + pull), 'timeline');
        const edge = editor.selected?.block[part === 'end' ? 'to' : 'from'] ?? null;
        this.#showTip(edge, frameText(edge), 'var(--accent)');
      };
      this.hideGhosts();
      editor.select(kind, id, { seeks: false });
      this.#drag(e, { move, end: () => editor.select(kind, id) });
    })(event);
  }

  /** An arrow key moves the selected block by a tenth of a second or, up and down, by a whole one; with Shift its end. */
  push([across, down], isEnd) {
    const { kind, block } = this.#editor.selected;
    this.#editor.edit((p) => draggedBlock(p, kind, block.id, isEnd ? 'end' : 'body', 100 * across - 1000 * down), 'timeline');
  }

  // ---- adding ------------------------------------------------------------------------------

  #wasChoosing = false;

  get #isChoosing() { return this.#app.state.anchorPop?.kind === ADD_LIST; }

  #showGhost(lane, from, to) {
    const left = this.scale.x(from);
    const width = Math.min(Math.max(LEAST_GHOST_W, this.scale.x(to) - left), this.width - left);
    this.ghosts[lane].current.style.cssText = `display:grid;left:${left}px;width:${width}px`;
  }

  hideGhosts = () => {
    if (this.#dragging || this.#isChoosing) return;
    for (const { current } of Object.values(this.ghosts)) if (current) current.style.display = '';
  };

  onLaneMove(lane) {
    return (e) => {
      if (this.#dragging || this.#isChoosing) return;
      const t = this.scale.ms(this.#xOf(e));
      if (e.target.closest('.tl-block, .icon')) this.hideGhosts();
      else this.#showGhost(lane, t, t + NEW_BLOCK_MS);
    };
  }

  /** `add(from, to, ghost)` is asked for the block; after a mere click there is no `to`. */
  onLaneDown(lane, add) {
    return this.#press((e, point) => {
      const pressed = point + this.#pull(point);
      let span = [snapTime(pressed, this.#editor.p)];
      const move = (t) => {
        const end = t + this.#pull(t);
        span = [Math.min(end, pressed), Math.max(end, pressed)];
        this.#showGhost(lane, ...span);
      };
      this.#showGhost(lane, pressed, pressed + NEW_BLOCK_MS);
      this.#drag(e, { move, end: () => add(span[0], span[1] - span[0] >= MIN_BLOCK_MS ? span[1] : undefined, this.ghosts[lane].current) });
    });
  }
}
