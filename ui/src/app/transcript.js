// A record's text: correcting it and taking it away.
import { focusQuietly } from '../dialog.js';
import { mmss0 } from '../format.js';

/** The lines with one of them cut at the caret, or null when a half would be empty. */
export function splitLines(lines, index, caret, durationSec) {
  const line = lines[index];
  const head = line.text.slice(0, caret).trim();
  const tail = line.text.slice(caret).trim();
  if (!head || !tail) return null;
  const start = line.start || 0;
  const end = line.end ?? lines[index + 1]?.start ?? (durationSec || start);
  // Edited text has no word times any more, so its length tells where the cut lies. Read again from the disk it is the same.
  const share = end > start ? Number((start + ((end - start) * head.length) / (head.length + tail.length)).toFixed(3)) : start;
  // Who was interrupted goes on behind that: everywhere else lines stand by their times, and these two must stay together.
  const cut = Math.min(share, lines[index + 1]?.start ?? share);
  return [...lines.slice(0, index), { ...line, text: head, end: cut },
    { ...line, text: tail, start: cut, end, time: mmss0(cut) }, ...lines.slice(index + 1)];
}

export const transcript = {
  // ---- text of lines -----------------------------------------------------------------------

  splitLineAt(id, index, caret) {
    const row = this.findJob(id);
    const lines = row?.transcript?.[index] && splitLines(row.transcript, index, caret, row.durationSec);
    if (!lines) return;
    this.correctJob(id, (now) => ({ ...now, transcript: lines }), { from: { index, caret }, to: { index: index + 1, caret: 0 } });
  },

  /**
   * Typing (a delay is given) changes the row without drawing the page again: the field shows the text itself. `from`, `to`: the
   * caret before and after it.
   */
  updateLineText(id, index, text, delay = 0, { from, to, goesOn } = {}) {
    const row = this.findJob(id);
    const line = row?.transcript?.[index];
    if (!line || line.text === text) return;
    this.correctJob(id, (now) => ({ ...now, transcript: now.transcript.with(index, { ...line, text }) }),
      { from: { index, caret: from }, to: { index, caret: to }, goesOn }, delay);
    this.noteDraft(row, index, text);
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
