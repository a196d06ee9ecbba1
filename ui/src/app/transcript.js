// A record's text: correcting it and taking it away.
import { recordId } from '../backend/rows.js';
import { focusQuietly } from '../dialog.js';
import { mmss0 } from '../format.js';

const SAME_START_SEC = 0.01;  // the disk has rounded times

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

/** Where these lines stand now, or -1: since then they were changed otherwise, or given to different speakers. */
const placeOf = (lines, wanted) => lines.findIndex((first, i) => wanted.every((line, k) => {
  const now = lines[i + k];
  return now?.text === line.text && Math.abs(now.start - line.start) < SAME_START_SEC && now.speakerIdx === first.speakerIdx;
}));

export const transcript = {
  // ---- text of lines -----------------------------------------------------------------------

  splitLineAt(id, index, caret) {
    const row = this.findJob(id);
    const lines = row?.transcript?.[index] && splitLines(row.transcript, index, caret, row.durationSec);
    if (!lines) return;
    this.noteStep(row, { before: [row.transcript[index]], after: lines.slice(index, index + 2), from: caret, to: 0 });
    this.updateJob(id, { transcript: lines });
    this.persistJobHistory(id);
  },

  // The web view's own list of steps knows neither cuts nor lines drawn anew, and mixes in what was typed in other fields.

  stepsOf(row) {
    const key = recordId(row);
    if (!this._steps.has(key)) this._steps.set(key, { done: [], undone: [] });
    return this._steps.get(key);
  },

  /** `from`, `to`: the caret before and after it. What goes on with the last one belongs to it, and no step is left if it comes to nothing. */
  noteStep(row, { goesOn, ...step }) {
    const steps = this.stepsOf(row);
    const last = steps.done.at(-1);
    const isMore = goesOn && last && placeOf(step.before, last.after) === 0;
    if (isMore) steps.done.pop();
    const whole = isMore ? { ...step, before: last.before, from: last.from } : step;
    if (placeOf(whole.before, whole.after) < 0) steps.done.push(whole);
    steps.undone = [];
    if (this._aiEdit?.isUndone) this._aiEdit = null;
  },

  /** Takes the last change back that still stands in the text, or makes it once more; tells where the caret belongs. */
  takeStep(id, isRedo) {
    const row = this.findJob(id);
    const { done, undone } = this.stepsOf(row);
    const [source, target] = isRedo ? [undone, done] : [done, undone];
    while (source.length) {
      const step = source.pop();
      const [now, then] = isRedo ? [step.before, step.after] : [step.after, step.before];
      const index = placeOf(row.transcript, now);
      if (index >= 0) {
        target.push(step);
        const { speakerIdx } = row.transcript[index];
        this.updateJob(id, { transcript: row.transcript.toSpliced(index, now.length, ...then.map((line) => ({ ...line, speakerIdx }))) });
        this.persistJobHistory(id);
        return isRedo ? { index: index + then.length - 1, caret: step.to } : { index, caret: step.from };
      }
    }
    return null;
  },

  /** Typing (a delay is given) changes the row without drawing the page again: the field shows the text itself. */
  updateLineText(id, index, text, delay = 0, step = null) {
    const row = this.findJob(id);
    const line = row?.transcript?.[index];
    if (!line || line.text === text) return;
    if (step) this.noteStep(row, { ...step, before: [line], after: [{ ...line, text }] });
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
