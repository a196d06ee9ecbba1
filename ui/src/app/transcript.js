// Reading and editing a transcript: speakers, lines, find, and following the text or the playhead.
import { mmss0 } from '../backend/format.js';
import { isRunning } from '../backend/rows.js';
import { focusQuietly } from '../dialog.js';
import { SPEAKER_COLORS } from '../styles.js';
import { fold } from '../util.js';
import { plural } from '../vals-format.js';
import { clamp, labelSeconds } from './common.js';

const SPLIT_BLUR_MS = 800;
const FLASH_MS = 1400;
const FIND_PAUSE_MS = 150;
const TOP_SLACK = 4;
const OWN_SCROLL_SLACK = 2;
const BOTTOM_SLACK = 48;
export const MAX_SPEAKERS = 16;

/**
 * Every place of the query, letter case ignored, in line order. Who quotes from memory knows no punctuation, and not where
 * a sentence goes on in the next line: its beginning is marked.
 */
export function findMatches(lines, query) {
  const words = fold(String(query || '')).match(/\S+/g);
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

/** A line's second as its label tells it, so that a click on the label lights this very line. */
export const lineSecond = (line) => (typeof line.start === 'number' ? Math.floor(line.start) : labelSeconds(line.time));

/** The last line that has begun at the given second, or -1. */
export function lineAt(lines, second) {
  for (let i = lines.length - 1; i >= 0; i -= 1) if (lineSecond(lines[i]) <= second) return i;
  return -1;
}

/** The lines with one of them cut at the caret, or null when a half would be empty. */
export function splitLines(lines, index, caret, shownText, durationSec) {
  const line = lines[index];
  const text = shownText ?? line.text;
  const head = text.slice(0, caret).trim();
  const tail = text.slice(caret).trim();
  if (!head || !tail) return null;
  const start = line.start || 0;
  const end = line.end ?? lines[index + 1]?.start ?? (durationSec || start);
  // Edited text has no word times any more, so its length tells where the cut lies.
  const cut = end > start ? start + ((end - start) * head.length) / (head.length + tail.length) : start;
  return [...lines.slice(0, index), { ...line, text: head, end: cut },
    { ...line, text: tail, start: cut, end, time: mmss0(cut) }, ...lines.slice(index + 1)];
}

/** The row without one of its speakers; that speaker's lines belong to nobody. */
export function withoutSpeaker(row, index) {
  if (!row.speakers) return row;
  const speakers = row.speakers.filter((_, i) => i !== index);
  const moved = (speaker) => (speaker === index ? -1 : speaker > index ? speaker - 1 : speaker);
  const transcript = row.transcript?.map((line) => (
    line.speakerIdx >= index ? { ...line, speakerIdx: moved(line.speakerIdx) } : line));
  return { ...row, speakers, transcript, speakerCount: speakers.length };
}

export const isNumbered = (name) => /^Спикер \d+$/.test(name);
/** Another person in each record: no voice is known by it. */
export const isAnybody = (name) => name === 'Собеседник' || isNumbered(name);
export const sameName = (a, b) => String(a || '').trim().toLowerCase() === String(b || '').trim().toLowerCase();

/** The row with all speakers of this name as one, who keeps the first place. */
export function withoutNamesakes(row, name) {
  const first = (row.speakers || []).findIndex((speaker) => sameName(speaker.name, name));
  let joined = row;
  for (let index = (row.speakers || []).length - 1; index > first && first >= 0; index -= 1) {
    if (!sameName(row.speakers[index].name, name)) continue;
    const transcript = joined.transcript?.map((line) => (line.speakerIdx === index ? { ...line, speakerIdx: first } : line));
    joined = withoutSpeaker({ ...joined, transcript }, index);
  }
  return joined;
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

export const transcript = {
  // ---- names of speakers -------------------------------------------------------------------

  renameSpeaker(id, index, name) {
    this.updateJob(id, (row) => ({
      ...row, speakers: row.speakers.map((speaker, i) => (i === index ? { ...speaker, name } : speaker)),
    }));
    this.openSpeakerSuggest(this.state.speakerSuggestAt ?? -1);
  },

  commitSpeakerName(id, index, name) {
    const given = name.trim() || `Спикер ${index + 1}`;
    if (!name.trim()) this.renameSpeaker(id, index, given);
    const row = this.findJob(id);
    const isTaken = !isNumbered(given) && row.speakers.some((speaker, i) => i !== index && sameName(speaker.name, given));
    if (isTaken) {
      this.askIfSameSpeaker(row, index, given);
      return;
    }
    this.backend.renameSpeakerCommit(row, index, given);
    this.persistJobHistory(id);
  },

  /** One name in a record is one person. */
  askIfSameSpeaker(row, index, name) {
    let number = 2;
    while (row.speakers.some((speaker) => sameName(speaker.name, `${name} (${number})`))) number += 1;
    const another = `${name} (${number})`;
    this.askConfirm({
      title: `«${name}» в этой записи уже есть`,
      text: 'Если это один и тот же человек, его реплики объединятся под этим именем. Если разные люди, второй будет '
        + `называться «${another}», и его можно переименовать.`,
      confirmLabel: 'Один человек',
      cancelLabel: 'Разные люди',
      onConfirm: async () => {
        // His voice first: it is known by his number.
        await this.backend.renameSpeakerCommit(row, index, name);
        this.updateJob(row.id, (now) => withoutNamesakes(now, name));
        this.persistJobHistory(row.id);
      },
      onCancel: () => this.pickSpeakerName(row.id, index, another),
    });
  },

  /** None of the names is chosen until an arrow key has done so. */
  openSpeakerSuggest(lineIndex) {
    this.setState({ speakerSuggestAt: lineIndex, speakerSuggestHi: -1 });
  },
  closeSpeakerSuggest() {
    this.setState({ speakerSuggestAt: null, speakerSuggestHi: -1 });
  },

  pickSpeakerName(id, index, name) {
    this.renameSpeaker(id, index, name);
    this.closeSpeakerSuggest();
    this.commitSpeakerName(id, index, name);
  },

  deleteSpeaker(id, index) {
    this.persistJobHistory(id);
    this.updateJob(id, (row) => withoutSpeaker(row, index));
  },

  // ---- whose line --------------------------------------------------------------------------

  reassignLineSpeaker(id, index, speakerIdx) {
    this.assignSpeakerRange(id, index, index, speakerIdx);
  },

  assignSpeakerRange(id, from, to, speakerIdx) {
    const [first, last] = from <= to ? [from, to] : [to, from];
    this.updateJob(id, (row) => ({
      ...row,
      transcript: row.transcript.map((line, i) => (i >= first && i <= last ? { ...line, speakerIdx } : line)),
    }));
    this.persistJobHistory(id);
  },

  createSpeakerForLine(id, index) {
    this.updateJob(id, (row) => {
      const position = (row.speakers || []).length;
      const speaker = { name: `Спикер ${position + 1}`, color: SPEAKER_COLORS[position % SPEAKER_COLORS.length] };
      return {
        ...row,
        speakers: [...(row.speakers || []), speaker],
        speakerCount: position + 1,
        transcript: row.transcript.map((line, i) => (i === index ? { ...line, speakerIdx: position } : line)),
      };
    });
    this.persistJobHistory(id);
  },

  startSpeakerDrag(id, index, e) {
    const line = this.findJob(id)?.transcript?.[index];
    if (e.button !== 0 || !line) return;
    e.preventDefault();
    this._drag = { jobId: id, from: index, to: index, speakerIdx: line.speakerIdx ?? -1, moved: false };
    this.setState({ speakerDrag: { from: index, to: index } });
    document.addEventListener('mousemove', this.onSpeakerDragMove);
    document.addEventListener('mouseup', this.onSpeakerDragEnd);
  },

  onSpeakerDragMove(e) {
    const drag = this._drag;
    const row = document.elementFromPoint(e.clientX, e.clientY)?.closest('[data-idx]');
    const to = row ? Number(row.dataset.idx) : drag.to;
    if (to === drag.to) return;
    drag.to = to;
    drag.moved ||= to !== drag.from;
    this.setState({ speakerDrag: { from: drag.from, to } });
  },

  onSpeakerDragEnd() {
    document.removeEventListener('mousemove', this.onSpeakerDragMove);
    document.removeEventListener('mouseup', this.onSpeakerDragEnd);
    const { jobId, from, to, speakerIdx, moved } = this._drag;
    this._drag = null;
    this.setState({ speakerDrag: null });
    if (!moved) return;
    this._suppressClick = true;
    this.assignSpeakerRange(jobId, from, to, speakerIdx);
    const count = Math.abs(to - from) + 1;
    this.addToast(count === 1 ? 'Спикер назначен реплике' : `Спикер назначен ${plural(count, 'реплике', 'репликам', 'репликам')}`);
  },

  /** True once after a drag: the click that ends it must not open the line's menu. */
  consumeDragClick() {
    const swallow = !!this._suppressClick;
    this._suppressClick = false;
    return swallow;
  },

  // ---- text of lines -----------------------------------------------------------------------

  splitLineAt(id, index, caret, shownText) {
    const row = this.findJob(id);
    const lines = row?.transcript?.[index] && splitLines(row.transcript, index, caret, shownText, row.durationSec);
    if (!lines) return;
    this.updateJob(id, (now) => ({
      ...now,
      transcript: lines,
      visibleCount: Math.min(lines.length, (now.visibleCount || row.transcript.length) + 1),
    }));
    // The line loses the caret, and its blur still carries the text from before the split.
    this._splitGuard = { jobId: id, idx: index, at: Date.now() };
    this.persistJobHistory(id);
  },

  /** Typing (a delay is given) changes the row without drawing the page again: the field shows the text itself. */
  updateLineText(id, index, text, delay = 0) {
    const guard = this._splitGuard;
    if (!delay && guard?.jobId === id && guard.idx === index) {
      this._splitGuard = null;
      if (Date.now() - guard.at < SPLIT_BLUR_MS) return;
    }
    const row = this.findJob(id);
    const line = row?.transcript?.[index];
    if (!line || line.text === text) return;
    this.updateJob(id, (now) => ({ ...now, transcript: now.transcript.with(index, { ...line, text }) }), delay > 0);
    this.noteDraft(row, index, text);
    this.persistJobHistory(id, delay);
  },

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

  /** The panel lies over what had the focus, so it takes it, and gives it back. */
  toggleJobSidebar(e) {
    this.stop(e);
    if (this.state.jobSidebarOpen) this.closeJobSidebar();
    else this.setState({ jobSidebarOpen: true }, () => focusQuietly(this.inJob('.side [aria-selected="true"]') || this.inJob('.side button')));
  },
  closeJobSidebar() {
    this.setState({ jobSidebarOpen: false }, () => {
      if (document.activeElement.closest('.side')) focusQuietly(this.inJob('.only-narrow[aria-expanded]'));
    });
  },
  inJob(selector) { return this.screenRef.current.querySelector(`.job ${selector}`); },

  // ---- taking the text away ----------------------------------------------------------------

  /** Lines of the open record, as they are copied. */
  transcriptText(lines) {
    const { speakers } = this.activeJob() || {};
    return lines.filter(({ text }) => text?.trim())  // an emptied line is as good as gone
      .map((line) => {
        const name = speakers?.[line.speakerIdx]?.name;
        return `${name ? `${name} ` : ''}(${line.time}): ${line.text}`;
      }).join('\n');
  },

  async copyTranscript() {
    const text = this.transcriptText(this.activeJob()?.transcript || []);
    if (text) await this.toClipboard(text, 'Транскрипт скопирован');
    else this.addError('Копировать нечего: расшифровка пуста');
  },

  async copyText(text, message = 'Скопировано') {
    if (String(text || '').trim()) await this.toClipboard(text, message);
    else this.addError('Копировать нечего');
  },

  async toClipboard(text, message) {
    if (!navigator.clipboard) {
      this.addError('Буфер обмена недоступен');
      return;
    }
    try {
      await navigator.clipboard.writeText(text);
      this.addToast(message);
    } catch {
      this.addError('Не удалось скопировать в буфер обмена');
    }
  },

  async exportTranscript(format) {
    await this.backend.exportTranscript(this.activeJob(), format);
  },

  // ---- find --------------------------------------------------------------------------------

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
    if (row.status === 'processing' && this._lastStreamStatus !== 'processing') this.startFollowing();
    this._lastStreamStatus = row.status;
    const lines = row.transcript;
    // Telling the speakers apart anew brings no new words: the reader stays where he is.
    const grows = row.stage === 'streaming' || row.status === 'recording';
    if (this._streamSig && !grows && this._stickBottom) this.scrollTranscriptToTop();
    if (!grows) this._streamSig = '';
    if (!grows || !lines?.length) return;
    const signature = [row.visibleCount, lines.length, lines.at(-1).text.length].join('/');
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
    const shown = row.visibleCount < row.transcript.length ? row.transcript.slice(0, row.visibleCount) : row.transcript;
    // A seek to a label's own second comes back as 9.9999…
    return lineAt(shown, time + 0.01);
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

  // ---- participants ------------------------------------------------------------------------

  stepNumSpeakers(step) {
    return (e) => {
      this.stop(e);
      const now = this.activeJob()?.numSpeakers || 0;
      this.setNumSpeakers(Math.max(0, now + step));
    };
  },

  setNumSpeakers(value) {
    const row = this.activeJob();
    if (!row) return;
    this.updateJob(row.id, { numSpeakers: value === 0 ? 0 : clamp(value, 1, MAX_SPEAKERS), countWaits: isRunning(row) });
    this.persistJobHistory(row.id);
  },
};
