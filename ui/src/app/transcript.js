// A record's text: correcting it and taking it away.
import { focusQuietly } from '../dialog.js';
import { mmss0 } from '../format.js';

const SPLIT_BLUR_MS = 800;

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

const sameLines = (a, b) => a.length === b.length
  && a.every(({ text, speakerIdx }, i) => text === b[i].text && speakerIdx === b[i].speakerIdx);

export const transcript = {
  // ---- text of lines -----------------------------------------------------------------------

  splitLineAt(id, index, caret, shownText) {
    const row = this.findJob(id);
    const lines = row?.transcript?.[index] && splitLines(row.transcript, index, caret, shownText, row.durationSec);
    if (!lines) return;
    this._splits.push({ id, index, caret, before: row.transcript, after: lines });
    this.updateJob(id, (now) => ({
      ...now,
      transcript: lines,
      visibleCount: Math.min(lines.length, (now.visibleCount || row.transcript.length) + 1),
    }));
    // The line loses the caret, and its blur still carries the text from before the split.
    this._splitGuard = { jobId: id, idx: index, at: Date.now() };
    this.persistJobHistory(id);
  },

  /** The cut that has left the record's text as it is now. */
  lastSplit(id) {
    const { transcript: lines } = this.findJob(id);
    return this._splits.findLast((one) => one.id === id && sameLines(lines, one.after));
  },

  undoSplit(split) {
    this.updateJob(split.id, { transcript: split.before });
    this.persistJobHistory(split.id);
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

  // ---- the panel beside it -------------------------------------------------------------------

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
};
