// The way back from corrections of a record's text and of who says it. The web view's own list of steps knows neither cuts nor
// speakers nor lines drawn anew, and mixes in what was typed in other fields.
import { recordId } from '../backend/rows.js';
import { ownName } from './speakers.js';

const MOST_STEPS = 200;

/** Read again from the disk, lines are other objects. */
const isSameText = (a, b) => a.transcript.length === b.transcript.length && a.speakers.length === b.speakers.length
  && a.transcript.every((line, i) => line === b.transcript[i]
    || (line.text === b.transcript[i].text && line.speakerIdx === b.transcript[i].speakerIdx));

export const steps = {
  /**
   * The one way to correct lines: `change` makes the row anew. `from`, `to`: the line where one was before and after it, with the
   * `caret` in its words. `speaker`: the number of the one who comes, goes or gets a name. What `goesOn` with the last step belongs
   * to it.
   */
  correctJob(id, change, { goesOn, ...step } = {}, delay = 0) {
    this.updateJob(id, (row) => {
      const next = change(row);
      const all = this.stepsOf(row);
      const last = all.done.at(-1);
      // A name may have been dragged meanwhile: the caret stays in its line.
      const isMore = goesOn && last?.to?.caret === step.from.caret && last.after.transcript === row.transcript;
      const { before, from } = isMore ? all.done.pop() : { before: row, from: step.from };
      if (next !== row) all.done = [...all.done, { ...step, from, before, after: next }].slice(-MOST_STEPS);
      all.undone = [];
      return next;
    }, delay > 0);
    this.persistJobHistory(id, delay);
  },

  stepsOf(row) {
    const key = recordId(row);
    if (!this._steps.has(key)) this._steps.set(key, { done: [], undone: [] });
    return this._steps.get(key);
  },

  /** The last correction, or the one that was taken back last, unless the text was changed otherwise since then. */
  nextStep(row, isRedo = false) {
    const { done, undone } = this.stepsOf(row);
    const step = (isRedo ? undone : done).at(-1);
    return step && isSameText(row, isRedo ? step.before : step.after) ? step : null;
  },

  /** Takes it back, or makes it once more. Tells where the caret belongs if it was in the words. */
  takeStep(id, isRedo = false) {
    const row = this.findJob(id);
    const step = this.nextStep(row, isRedo);
    if (!step) return null;
    const { done, undone } = this.stepsOf(row);
    if (isRedo) done.push(undone.pop());
    else undone.push(done.pop());
    const then = isRedo ? step.after : step.before;
    step[isRedo ? 'before' : 'after'] = row;  // with the names that were given since then
    let { speakers } = row;
    const { speaker } = step;
    const more = then.speakers.length - speakers.length;
    if (speaker !== undefined) {
      speakers = speakers.toSpliced(speaker, more > 0 ? 0 : 1);
      const who = then.speakers[speaker];
      if (more >= 0) speakers.splice(speaker, 0, { ...who, name: ownName(speakers, who.name, speaker) });
    }
    this.updateJob(id, { transcript: then.transcript, speakers, speakerCount: speakers.length });
    this.persistJobHistory(id);
    const followVoice = () => this.backend.renameSpeakerCommit(row, speaker, speakers[speaker].name);
    if (speaker !== undefined && !more) followVoice();
    if (step.joins && more > 0) this.flushHistoryEdits(id).then(followVoice, () => {});  // it is known by his number on the disk
    const place = isRedo ? step.to : step.from;
    if (place?.caret !== undefined) return place;
    if (place) this.flashLine(place.index);
    this.addToast(isRedo ? 'Расшифровка обновлена' : 'Правка отменена');
    return null;
  },
};
