// Moving through a record's text, by hand, with what is being recognised and with the playhead.
import { labelSeconds } from '../format.js';

const FLASH_MS = 1400;
const TOP_SLACK = 4;
const OWN_SCROLL_SLACK = 2;
const BOTTOM_SLACK = 48;

/** A line's second as its label tells it, so that a click on the label lights this very line. */
export const lineSecond = (line) => (typeof line.start === 'number' ? Math.floor(line.start) : labelSeconds(line.time));

/** The last line that has begun at the given second, or -1. */
export function lineAt(lines, second) {
  for (let i = lines.length - 1; i >= 0; i -= 1) if (lineSecond(lines[i]) <= second) return i;
  return -1;
}

const calm = () => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Elements stand from top to bottom, so halving finds the first whose box the test accepts. */
function firstIndex(elements, accepts) {
  let low = 0;
  let high = elements.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (accepts(elements[middle].getBoundingClientRect())) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** Runs the work once the box has come to rest. */
function afterScroll(box, work) {
  let last = NaN;
  let still = 0;
  const look = () => {
    still = box.scrollTop === last ? still + 1 : 0;
    last = box.scrollTop;
    if (still < 3) requestAnimationFrame(look);
    else work();
  };
  requestAnimationFrame(look);
}

const afterPaint = (work) => {
  setTimeout(work);
  requestAnimationFrame(() => requestAnimationFrame(work));
};

export const reading = {
  // ---- moving through the text -------------------------------------------------------------

  lineRow(index) {
    return this.transcriptScrollRef.current?.querySelector(`[data-idx="${index}"]`);
  },

  centreLine(index, behavior = calm() ? 'instant' : 'smooth') {
    const box = this.transcriptScrollRef.current;
    const row = this.lineRow(index);
    if (!box) return;
    if (!row) {
      // The text joins the page in parts, and this one isn't there yet.
      this.textView?.showAround(index, () => this.centreLine(index, 'instant'));
      return;
    }
    const frame = box.getBoundingClientRect();
    const line = row.getBoundingClientRect();
    const top = line.top - frame.top - frame.height / 2 + line.height / 2;
    box.scrollBy({ top, behavior });
  },

  flashLine(index) {
    clearTimeout(this._flashTimer);
    this.setState({ flashLineIdx: index });
    this.centreLine(index);
    this._flashTimer = setTimeout(() => this.setState({ flashLineIdx: null }), FLASH_MS);
  },

  /** The first line in sight or below it that the test accepts. */
  firstRowWhere(test) {
    const box = this.transcriptScrollRef.current;
    if (!box) return null;
    const { top } = box.getBoundingClientRect();
    const parts = [...box.querySelectorAll('.part')];
    const seen = firstIndex(parts, (part) => part.bottom > top);
    // The lines of a part out of sight have no place until somebody asks, and asking is slow.
    const rows = parts.slice(seen, seen + 2).flatMap((part) => [...part.querySelectorAll('[data-idx]')]);
    return rows[firstIndex(rows, (row) => test(row, top))] || null;
  },

  jumpToSpeakerLine(id, speakerIdx) {
    return (e) => {
      this.stop(e);
      const lines = this.findJob(id)?.transcript || [];
      const own = lines.flatMap((line, i) => (line.speakerIdx === speakerIdx ? [i] : []));
      if (!own.length) return;
      const below = this.firstRowWhere((line, top) => line.top > top + TOP_SLACK);
      let from = below ? Number(below.dataset.idx) : 0;
      const last = this._lastJump;
      // Repeated clicks walk on, even while the last target is still on screen.
      if (last?.jobId === id && last.speakerIdx === speakerIdx) from = Math.max(from, last.idx + 1);
      const idx = own.find((line) => line >= from) ?? own[0];
      this._lastJump = { jobId: id, speakerIdx, idx };
      this.flashLine(idx);
      this.say(`${lines[idx].time} ${lines[idx].text}`);  // the focus stays, for the next press
    };
  },

  jumpToOrphanLine(e) {
    this.stop(e);
    const lines = this.activeJob()?.transcript || [];
    const index = lines.findIndex((line) => !(line.speakerIdx >= 0));
    if (index < 0) return;
    this.setState({ jobSidebarOpen: false });
    this.flashLine(index);
    // The list opens where its line comes to rest.
    afterScroll(this.transcriptScrollRef.current, () => this.textView?.openMenuAt(index));
  },

  /** The given line, else the first that one sees, stays in its place, whichever way the lines are drawn. */
  setViewMode(id, mode, index) {
    const below = (row) => row.getBoundingClientRect().top - this.transcriptScrollRef.current.getBoundingClientRect().top;
    const anchor = this.lineRow(index) || this.firstRowWhere((line, top) => line.bottom > top + TOP_SLACK);
    const place = anchor && Math.max(0, below(anchor));
    this.updateJob(id, { viewMode: mode });
    if (!anchor) return;
    const { idx } = anchor.dataset;
    this.setStickBottom(false);
    afterPaint(() => {
      const row = this.lineRow(idx);
      if (row) this.transcriptScrollRef.current.scrollTop += below(row) - place;
    });
  },

  // ---- following the text as it is recognised ----------------------------------------------

  watchTranscriptScroll() {
    const box = this.transcriptScrollRef.current;
    if (box === this._scrollEl) return;
    this._scrollEl?.removeEventListener('scroll', this.onTranscriptScroll);
    this._scrollEl = box;
    if (!box) return;
    box.addEventListener('scroll', this.onTranscriptScroll, { passive: true });
    this.setStickBottom(true);
  },

  onTranscriptScroll() {
    const box = this._scrollEl;
    box?.toggleAttribute('data-more', box.scrollTop > 0);
    if (!box || Math.abs(box.scrollTop - this._autoScrollTop) <= OWN_SCROLL_SLACK) return;
    this.setStickBottom(box.scrollHeight - box.scrollTop - box.clientHeight <= BOTTOM_SLACK);
  },

  setStickBottom(on) {
    this._stickBottom = on;
    if (this.state.followTail !== on) this.setState({ followTail: on });
  },

  scrollTranscriptToBottom() {
    const box = this.transcriptScrollRef.current;
    if (!box) return;
    box.scrollTop = box.scrollHeight;
    this._autoScrollTop = box.scrollTop;
  },

  /** What is complete is read from its beginning. */
  scrollTranscriptToTop() {
    const go = () => {
      this._autoScrollTop = 0;
      this.transcriptScrollRef.current?.scrollTo(0, 0);
    };
    go();
    this.textView?.showAround(0, go);
  },

  startFollowing() {
    this._streamSig = '';
    this.setStickBottom(true);
  },

  followTailNow() {
    this.startFollowing();
    this.scrollTranscriptToBottom();
  },

  followRecognition(row) {
    if (this.state.screen !== 'job') return;  // a hidden text can't be scrolled
    if (row.status === 'processing' && this._lastStreamStatus !== 'processing') this.startFollowing();
    this._lastStreamStatus = row.status;
    const lines = row.transcript;
    // Telling the speakers apart anew brings no new words: the reader stays where he is.
    const grows = row.stage === 'streaming' || row.status === 'recording';
    if (this._streamSig && !grows && this._stickBottom) this.scrollTranscriptToTop();
    if (!grows) this._streamSig = '';
    if (!grows || !lines?.length) return;
    const signature = [lines.length, lines.at(-1).text.length].join('/');
    if (signature === this._streamSig) return;
    this._streamSig = signature;
    if (this._stickBottom) this.scrollTranscriptToBottom();
  },

  // ---- the line under the playhead ---------------------------------------------------------

  /** A record's length in seconds; 0 when nobody knows it. */
  jobDuration(row) {
    return row.durationSec || labelSeconds(row.audioDuration);
  },

  activeLineIdx(row) {
    const { playing, time } = this.player;
    if (!row?.transcript || !(playing || time > 0)) return -1;
    // A seek to a label's own second comes back as 9.9999…
    return lineAt(row.transcript, time + 0.01);
  },

  centreSpokenLine(row) {
    const index = this.activeLineIdx(row);
    // The text must not run away from who corrects it.
    const edits = !!this.state.anchorPop || !!document.activeElement?.isContentEditable;
    if (index < 0 || edits || (this._lastScrolledJob === row.id && this._lastScrolledIdx === index)) return;
    this._lastScrolledJob = row.id;
    this._lastScrolledIdx = index;
    this.centreLine(index);
  },
};
