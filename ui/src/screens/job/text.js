// The text of a record. It may have thousands of lines, so they are drawn in parts: a part is drawn again
// only when something in it changed, the parts out of sight join after the first picture, and once the
// height of a part is known the browser lays it out only while it is seen.
import { lineSecond } from '../../app/reading.js';
import { clamp } from '../../common.js';
import { Component, createRef, html } from '../../util.js';
import { caretOffset, putCaret, putCaretAt, selectRange, selectWordAtCaret, selectedIn } from './caret.js';
import { Part } from './text-part.js';

const PART = 40;
const AT_ONCE = 2;
const STEP_MS = 16;
const MOST_AT_STEP = 12;
const TYPING_PAUSE_MS = 350;
const STEP_PAUSE_MS = 1500;
const WORDS = '.ln > span, .bub > p';

const partOf = (index) => Math.floor(index / PART);

/** The first word of a name, unless another speaker has the same one or it isn't a name: «Респондент 2». */
export function shortNames(speakers) {
  const first = speakers.map(({ name }) => name.trim().split(/\s+/)[0]);
  return speakers.map(({ name }, i) => (
    /\d/.test(name) || first.some((word, k) => k !== i && word === first[i]) ? name : first[i]));
}

/**
 * `follows`: the text is still being written and its end is what one reads.
 * `openMenu(event, index)` opens the menu of a line's speaker.
 */
export class RecordText extends Component {
  constructor(props) {
    super(props);
    this.root = createRef();
    this.unmeasured = new Set();
    this.pace = 1;
    for (const name of ['work', 'partChanged', 'onClick', 'onMouseDown', 'onInput', 'onLeave', 'onEnter', 'onKeyDown', 'onBeforeInput', 'onCopy', 'onUndoKey']) {
      this[name] = this[name].bind(this);
    }
    const count = this.count(props);
    this.state = props.follows ? { first: Math.max(0, count - AT_ONCE), last: Infinity } : { first: 0, last: AT_ONCE };
  }

  componentDidMount() {
    this.props.app.textView = this;
    this.watch = new ResizeObserver(([{ contentRect: { width } }]) => {
      if (width && this.width && width !== this.width) this.partChanged(...this.root.current.children);
      this.width = width || this.width;
    });
    this.watch.observe(this.root.current);
    document.addEventListener('copy', this.onCopy);
    document.addEventListener('keydown', this.onUndoKey);
    this.componentDidUpdate();
  }

  /** The other view starts with the lines that are being read; the rest joins again. */
  componentWillReceiveProps({ segments }) {
    if (segments === this.props.segments) return;
    const top = partOf(Number(this.props.app.firstRowWhere((row, edge) => row.bottom > edge)?.dataset.idx) || 0);
    this.beginAt(top);
  }

  beginAt(part, done) {
    this.stop = undefined;
    this.setState({ first: part, last: part + AT_ONCE }, done);
  }

  componentDidUpdate() {
    if (this.stop === undefined) this.tabStop(this.state.first * PART);
    this.measureNew();
    this.workSoon();
  }

  componentWillUnmount() {
    cancelAnimationFrame(this.working);
    this.watch.disconnect();
    document.removeEventListener('copy', this.onCopy);
    document.removeEventListener('keydown', this.onUndoKey);
    if (this.props.app.textView === this) this.props.app.textView = null;
  }

  // ---- parts -----------------------------------------------------------------------------------

  count({ lines } = this.props) { return partOf(lines.length - 1) + 1; }

  partChanged(...parts) {
    parts.forEach((part) => this.unmeasured.add(part));
    this.workSoon();
  }

  workSoon() {
    const whole = !this.state.first && this.state.last >= this.count();
    if (this.working || (whole && !this.unmeasured.size)) return;
    this.working = requestAnimationFrame(this.work);
  }

  /** A little in every frame: the height of a changed part, or some more parts below and then above what is read. */
  work() {
    this.working = 0;
    const { first, last } = this.state;
    // A hidden screen has no heights; it goes on when it is drawn again.
    if (!this.root.current.offsetHeight) return;
    const [part] = this.unmeasured;
    if (part) {
      this.unmeasured.delete(part);
      if (part.isConnected) this.measure(part);
      this.workSoon();
      return;
    }
    const now = performance.now();
    // Where a frame takes long anyway, many small steps would take for ever.
    this.budget = Math.max(STEP_MS, (now - this.stepAt) / 2 || 0);
    this.stepAt = now;
    this.stepping = true;
    if (last < this.count()) this.setState({ last: last + this.pace >= this.count() ? Infinity : last + this.pace });
    else this.growUp(Math.max(0, first - this.pace));
  }

  /** A part out of sight stands for exactly its own height, so nothing jumps when it comes back. */
  measureNew() {
    const fresh = [...this.root.current.children].filter((part) => !part.style.contentVisibility);
    const heights = fresh.map((part) => part.offsetHeight);
    fresh.forEach((part, i) => { if (heights[i]) this.setHeight(part, heights[i]); });
    if (!this.stepping) return;
    this.stepping = false;
    const took = performance.now() - this.stepAt;
    this.pace = clamp(Math.floor((this.pace * this.budget) / took), 1, MOST_AT_STEP);
  }

  setHeight(part, height) {
    part.style.containIntrinsicSize = `${height}px`;
    part.style.contentVisibility = 'auto';
  }

  measure(part) {
    const box = this.props.app.transcriptScrollRef.current;
    const before = part.offsetHeight;
    const isSeen = part.offsetTop < box.scrollTop + box.clientHeight && part.offsetTop + before > box.scrollTop;
    if (!isSeen) part.style.contentVisibility = 'visible';
    const height = part.offsetHeight;
    this.setHeight(part, height);
    // Even the same place, set anew, would stop a scrolling that is under way.
    if (height !== before && !isSeen && part.offsetTop < box.scrollTop) box.scrollTop += height - before;
  }

  /** More parts above; what one reads stays where it is. */
  growUp(first) {
    const box = this.props.app.transcriptScrollRef.current;
    const below = box.scrollHeight - box.scrollTop;
    this.setState({ first }, () => { box.scrollTop = box.scrollHeight - below; });
  }

  /** A line that isn't there yet: the text begins anew around it. */
  showAround(index, done) {
    const part = partOf(index);
    const isMissing = index < this.props.lines.length && (part < this.state.first || part >= this.state.last);
    if (isMissing) this.beginAt(part, done);
  }

  // ---- controls of the lines -------------------------------------------------------------------
  // Thousands of tab stops would bury the player: one line at a time takes the Tab key, arrows go on.

  controls(index) { return [...this.root.current.querySelectorAll(`[data-line="${index}"]`)]; }

  tabStop(index) {
    if (this.stop !== undefined) this.controls(this.stop).forEach((control) => { control.tabIndex = -1; });
    this.stop = index;
    this.controls(index).forEach((control) => { control.tabIndex = 0; });
  }

  target(e) {
    const control = e.target.closest?.('[data-line]');
    return control && { control, index: Number(control.dataset.line), isTime: control.classList.contains('tm'),
      isWords: control.isContentEditable };
  }

  onEnter(e) {
    const found = this.target(e);
    if (found && found.index !== this.stop) this.tabStop(found.index);
    if (this.caret && found?.control.contains(this.caret.startContainer)) selectRange(this.caret);
    this.caret = null;
  }

  onClick(e) {
    const { app, id, openMenu } = this.props;
    if (this.hasTurned && e.detail > 1) return;
    const found = this.target(e);
    if (!found) this.onWordsClick(e);
    if (!found || found.isWords) return;
    if (!found.isTime) {
      if (app.consumeDragClick()) app.stop(e);
      else openMenu(e, found.index, found.control);
      return;
    }
    const row = app.findJob(id);
    if (!app.jobDuration(row)) return;
    app.player.seek(lineSecond(row.transcript[found.index]));
    if (!e.detail) app.player.play();  // by keys, the player's button is far
  }

  /** Running text is only read; who clicks into it means to correct it, unless the click selects, or ends a selection or a list. */
  onWordsClick({ target }) {
    const words = target.closest?.('.ln > span');
    if (!words || this.ends || !window.getSelection().isCollapsed) return;
    this.hasTurned = this.props.named;
    this.correct(Number(words.parentElement.dataset.idx), caretOffset(words));
  }

  /** Leads to the same place where it can be corrected. Where a caret is put, screen readers say nothing. */
  async correct(index, caret = 0) {
    const { app, id, named, segments } = this.props;
    if (!named) return;
    if (!segments) app.setViewMode(id, 'segments', index);
    await app.stateApplied();
    const words = this.controls(index).find((control) => control.isContentEditable);
    if (!words) return;
    putCaretAt(words, caret);
    app.say(words.textContent);
  }

  /** The line whose control has the focus, else the first one in sight. */
  correctHere() {
    const { app } = this.props;
    const { line } = document.activeElement.dataset;
    const index = line ?? app.firstRowWhere((row, top) => row.top >= top)?.dataset.idx;
    if (index !== undefined) this.correct(Number(index));
  }

  /** From a line's time arrows, Enter and F2 go on. */
  focusLine(index) { this.controls(index).find((control) => control.classList.contains('tm'))?.focus({ preventScroll: true }); }

  async openMenuAt(index) {
    const { app, id, openMenu } = this.props;
    const nameHere = () => this.controls(index).find((control) => !control.isContentEditable && !control.classList.contains('tm'));
    if (!nameHere()) {  // running text that nobody is known in shows no names
      app.setViewMode(id, 'segments', index);
      await app.stateApplied();
    }
    const name = nameHere();
    if (name) openMenu(null, index, name);
  }

  onMouseDown(e) {
    // The first of two clicks has led to where the text is corrected, and other words lie under the pointer now.
    if (this.hasTurned && e.detail > 1) {
      e.preventDefault();
      if (e.detail === 2) selectWordAtCaret();
      return;
    }
    this.hasTurned = false;
    this.ends = !window.getSelection().isCollapsed || !!this.props.app.state.anchorPop;
    const found = this.target(e);
    if (found && !found.isTime && !found.isWords) this.props.app.startSpeakerDrag(this.props.id, found.index, e);
  }

  onInput(e) {
    const found = this.target(e);
    if (!found) return;
    // Keys after keys are one step, until one pauses, moves on or turns to deleting.
    const [does] = (!(e.data?.length > 1) && /^(insertText|deleteContent)/.exec(e.inputType)) || [];
    const { keys } = this;
    const goesOn = !!does && keys?.does === does && keys.to === this.caretBefore && Date.now() - keys.at < STEP_PAUSE_MS;
    const step = { from: this.caretBefore, to: caretOffset(found.control), goesOn };
    this.keys = does && { does, to: step.to, at: Date.now() };
    this.props.app.updateLineText(this.props.id, found.index, found.control.textContent, TYPING_PAUSE_MS, step);
  }

  onLeave(e) {
    const found = this.target(e);
    if (!found?.isWords) return;
    this.keys = null;
    this.props.app.updateLineText(this.props.id, found.index, found.control.textContent, 0);
    // When a button takes the focus, the web view would leave the caret and go on writing here, even on another screen.
    const selection = window.getSelection();
    const isForGood = document.activeElement !== found.control;  // the window keeps its place
    if (!isForGood || !found.control.contains(selection.anchorNode)) return;
    this.caret = selection.getRangeAt(0);
    selection.removeAllRanges();
  }

  /** A line is one paragraph, whatever is pasted. (The mouse's wheel pastes what was selected last, not the clipboard.) */
  onBeforeInput(e) {
    // Ctrl+Z in a field goes on to what was typed here before it.
    if (e.inputType.startsWith('history')) {
      e.preventDefault();
      return;
    }
    this.caretBefore = caretOffset(e.target);
    if (!window.getSelection().isCollapsed) this.keys = null;
    const text = e.dataTransfer?.getData('text/plain');
    const line = text?.replace(/\s+/g, ' ');
    if (line === text) return;
    e.preventDefault();
    document.execCommand('insertText', false, line);
  }

  // ---- taking it away --------------------------------------------------------------------------

  selectAll() {
    const range = document.createRange();
    range.selectNode(this.root.current);
    selectRange(range);
  }

  /** The selected lines, also those that aren't drawn yet when all are. */
  selectedLines(selection) {
    const { lines } = this.props;
    if (selection.containsNode(this.root.current)) return lines;
    return [...this.root.current.querySelectorAll('[data-idx]')].filter((row) => selection.containsNode(row, true))
      .map((row) => ({ ...lines[row.dataset.idx], text: selectedIn(row.querySelector(WORDS), selection).trim() }))
      .filter(({ text }) => text);
  }

  /** Names and times would stick to the words of several lines. */
  onCopy(e) {
    const selection = window.getSelection();
    const wordsAt = (node) => node?.parentElement?.closest(WORDS);
    const isPlain = wordsAt(selection.anchorNode) && wordsAt(selection.anchorNode) === wordsAt(selection.focusNode);
    if (selection.isCollapsed || isPlain || e.target.closest?.('input, textarea')) return;
    const lines = this.selectedLines(selection);
    if (!lines.length) return;
    e.preventDefault();
    e.clipboardData.setData('text/plain', lines.length > 1 ? this.props.app.transcriptText(lines) : lines[0].text);
  }

  onKeyDown(e) {
    const found = this.target(e);
    if (!found || e.isComposing) return;
    if (e.key === 'Enter' && found.isWords) {
      e.preventDefault();
      this.split(found);
    } else if (e.key === 'ArrowUp' || e.key === 'ArrowDown') {
      this.step(e, found, e.key === 'ArrowUp' ? -1 : 1);
    }
  }

  async split({ control, index }) {
    const { app, id } = this.props;
    app.splitLineAt(id, index, caretOffset(control));
    await app.stateApplied();
    const next = this.controls(index + 1).find((one) => one.isContentEditable);
    if (next && next.textContent !== control.textContent) this.correct(index + 1);
  }

  /** From wherever the focus is; a field has steps of its own. */
  onUndoKey(e) {
    if (!['KeyZ', 'KeyY'].includes(e.code) || !e.ctrlKey || e.isComposing || e.target.matches('input, textarea')) return;
    const { app, named } = this.props;
    if (!named || app.shownText() !== this) return;
    e.preventDefault();
    this.takeStep(e.shiftKey || e.code === 'KeyY');
  }

  async takeStep(isRedo) {
    const { app, id } = this.props;
    const place = app.takeStep(id, isRedo);
    if (!place) return;
    await app.stateApplied();
    const words = this.controls(place.index).find((control) => control.isContentEditable);
    const { text } = app.findJob(id).transcript[place.index];
    if (words && words.textContent !== text) words.textContent = text;  // typed so lately that nothing seems to have changed
    await this.correct(place.index, place.caret);
  }

  step(e, { control, index, isWords }, direction) {
    const edge = direction < 0 ? 0 : control.textContent.length;
    if (isWords && caretOffset(control) !== edge) return;
    const sameKind = (one) => one.classList[0] === control.classList[0];
    // Names stand only where a speaker begins.
    for (let i = index + direction; i >= 0 && i < this.props.lines.length; i += direction) {
      const next = this.controls(i).find(sameKind);
      if (next) {
        e.preventDefault();
        if (isWords) putCaret(next, direction < 0);
        else next.focus();
        return;
      }
    }
  }

  // ---- drawing -----------------------------------------------------------------------------------

  render({ lines, speakers, segments, named, find, now, flash, drag, menu, writes }, { first, last }) {
    const parts = [];
    const end = Math.min(last, partOf(lines.length - 1) + 1);
    const short = segments ? this.namesOf(speakers) : null;
    const dragged = drag && {
      from: Math.min(drag.from, drag.to), to: Math.max(drag.from, drag.to), speaker: lines[drag.from]?.speakerIdx,
    };
    for (let part = first; part < end; part += 1) {
      const from = part * PART;
      const to = Math.min(lines.length, from + PART);
      const has = (index) => (index >= from && index < to ? index : -1);
      parts.push(html`<${Part} key=${part} lines=${lines} from=${from} to=${to} speakers=${speakers} segments=${segments} named=${named} changed=${this.partChanged}
        short=${short} now=${has(now)} flash=${has(flash ?? -1)} menu=${has(menu)} writes=${writes && to === lines.length}
        drag=${dragged && dragged.from < to && dragged.to >= from ? dragged : null}
        found=${this.foundIn(find, part)} current=${find?.current && has(find.current.line) >= 0 ? find.current : null} />`);
    }
    const cls = segments ? 'text bubbles' : speakers.length ? 'text' : 'text unnamed';
    return html`<div class=${cls} ref=${this.root} onClick=${this.onClick} onMouseDown=${this.onMouseDown}
      onInput=${this.onInput} onFocusIn=${this.onEnter} onFocusOut=${this.onLeave} onKeyDown=${this.onKeyDown} onBeforeInput=${this.onBeforeInput}>
      ${parts}</div>`;
  }

  /** Names and found places change rarely; as the same objects they spare the parts a drawing. */
  namesOf(speakers) {
    if (this.shortOf !== speakers) Object.assign(this, { shortOf: speakers, short: shortNames(speakers) });
    return this.short;
  }

  foundIn(find, part) {
    if (!find?.matches.length) return null;
    if (this.matches !== find.matches) {
      this.matches = find.matches;
      this.byPart = groupByPart(find.matches);
    }
    return this.byPart.get(part) || null;
  }
}

function groupByPart(matches) {
  const parts = new Map();
  for (const match of matches) {
    const part = partOf(match.line);
    if (!parts.has(part)) parts.set(part, []);
    parts.get(part).push(match);
  }
  return parts;
}
