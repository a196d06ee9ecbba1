// Words that are looked for in the open record's text.
import { clamp } from '../common.js';
import { fold } from '../util.js';

const FIND_PAUSE_MS = 150;

function placesOf(words, lines) {
  if (!words) return [];
  const wanted = words.map((word) => word.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')).join('[^\\p{L}\\p{N}]+');
  const texts = (lines || []).map(({ text }) => fold(String(text || '')));
  let line = 0;
  let begins = 0;
  return [...texts.join(' ').matchAll(new RegExp(wanted, 'gu'))].map(({ 0: found, index }) => {
    for (; index > begins + texts[line].length; line += 1) begins += texts[line].length + 1;
    const start = index - begins;
    return { line, start, end: Math.min(start + found.length, texts[line].length) };
  });
}

/**
 * Every place of the query, letter case ignored, in line order. Who quotes from memory knows no punctuation, and not where
 * a sentence goes on in the next line: its beginning is marked. A printed quote has marks of its own.
 */
export function findMatches(lines, query) {
  const wanted = fold(String(query || ''));
  const exact = placesOf(wanted.match(/\S+/g), lines);
  return exact.length ? exact : placesOf(wanted.match(/[\p{L}\p{N}]+/gu), lines);
}

export const find = {
  findActiveMatches() {
    const lines = this.activeJob()?.transcript;
    const query = this.state.findQuery || '';
    // Every render asks; the answer changes only with the text or the query.
    if (this._found?.lines !== lines || this._found.query !== query) {
      this._found = { lines, query, matches: findMatches(lines, query) };
    }
    return this._found.matches;
  },

  /** Marking the places of a long text takes longer than the next key: it waits for a pause. */
  onFindInput(e) {
    this.patchQuietly({ findQuery: e.target.value, findIndex: 0 });
    clearTimeout(this._findTimer);
    this._findTimer = setTimeout(this.showFound, FIND_PAUSE_MS);
  },

  showFound() {
    clearTimeout(this._findTimer);
    this._findTimer = null;
    this.setState({}, this.findReveal);
  },

  findStep(step) {
    if (this._findTimer) {
      this.showFound();
      return;
    }
    const count = this.findActiveMatches().length;
    if (!count) return;
    this.setState((state) => ({ findIndex: ((state.findIndex || 0) + step + count) % count }), this.findReveal);
  },
  findNext() { this.findStep(1); },
  findPrev() { this.findStep(-1); },

  /** The line of the match that one stands at. */
  foundLine() {
    const matches = this.findActiveMatches();
    return matches[clamp(this.state.findIndex || 0, 0, matches.length - 1)]?.line;
  },

  findReveal() {
    const line = this.foundLine();
    if (line !== undefined) this.flashLine(line);
  },

  /** Leads to the found words, where they can be heard and corrected. */
  closeFind() {
    const line = this.foundLine();
    this.setState({ findQuery: '', findIndex: 0 });
    this.findInputRef.current?.blur();
    if (line !== undefined) this.textView?.focusLine(line);
  },

  focusFind(field = this.findInputRef.current) {
    field?.focus();
    field?.select();
  },

  onFindKeyDown(e) {
    if (e.isComposing) return;
    if (e.key === 'Enter') {
      e.preventDefault();
      this.findStep(e.shiftKey ? -1 : 1);
    } else if (e.key === 'Escape') {
      e.stopPropagation();
      this.closeFind();
    }
  },
};
