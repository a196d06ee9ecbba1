// The speakers of a record: their names, which lines are theirs, and how many there are.
import { isRunning, isStored, recordId } from '../backend/rows.js';
import { clamp } from '../common.js';
import { plural } from '../format.js';
import { SPEAKER_COLORS } from '../styles.js';
import { fold } from '../util.js';

export const MAX_SPEAKERS = 16;

/** The row without one of its speakers; that speaker's lines belong to nobody. */
export function withoutSpeaker(row, index) {
  if (!row.speakers) return row;
  const speakers = row.speakers.filter((_, i) => i !== index);
  const moved = (speaker) => (speaker === index ? -1 : speaker > index ? speaker - 1 : speaker);
  const transcript = row.transcript?.map((line) => (
    line.speakerIdx >= index ? { ...line, speakerIdx: moved(line.speakerIdx) } : line));
  return { ...row, speakers, transcript, speakerCount: speakers.length };
}

const isNumbered = (name) => /^Спикер \d+$/.test(name);
/** Another person in each record: no voice is known by it. */
export const isAnybody = (name) => name === 'Собеседник' || isNumbered(name);
/** The same for all spellings of a name, as the back end has it. */
export const nameKey = (name) => fold(String(name || '').trim());
export const sameName = (a, b) => nameKey(a) === nameKey(b);

/** The first name of a row of them, `Спикер 2`, `Спикер 3` …, that no speaker of the record has. */
function freeName(speakers, before, number, after = '') {
  const name = `${before}${number}${after}`;
  return speakers.some((speaker) => sameName(speaker.name, name)) ? freeName(speakers, before, number + 1, after) : name;
}

/** The name for one more speaker: one name in a record is one person. */
export function ownName(speakers, name, index) {
  if (!speakers.some((speaker) => sameName(speaker.name, name))) return name;
  return isNumbered(name) ? freeName(speakers, 'Спикер ', index + 1) : freeName(speakers, `${name} (`, 2, ')');
}

/** The row with one of its speakers as another one. */
function asOne(row, index, other) {
  const transcript = row.transcript?.map((line) => (line.speakerIdx === index ? { ...line, speakerIdx: other } : line));
  return withoutSpeaker({ ...row, transcript }, index);
}

/** The row with all speakers of this name as one, who keeps the first place. */
export function withoutNamesakes(row, name) {
  const first = (row.speakers || []).findIndex((speaker) => sameName(speaker.name, name));
  let joined = row;
  for (let index = (row.speakers || []).length - 1; index > first && first >= 0; index -= 1) {
    if (sameName(row.speakers[index].name, name)) joined = asOne(joined, index, first);
  }
  return joined;
}

/** The same row if he has that name, or has gone meanwhile. */
function named(row, index, name) {
  const who = row.speakers[index];
  return !who || who.name === name ? row : { ...row, speakers: row.speakers.with(index, { ...who, name }) };
}

export const speakers = {
  // ---- names of speakers -------------------------------------------------------------------

  /** As it is typed: it counts once it is committed. */
  renameSpeaker(id, index, name) { this.updateJob(id, (row) => named(row, index, name)); },

  /** The names as they are written: one that is still being typed doesn't count yet. */
  writtenNames(row) {
    const { typed, saved, props } = this.nameField || {};
    return row.speakers.map(({ name }, i) => (typed && props.id === row.id && props.index === i ? saved : name));
  },

  commitSpeakerName(id, index, name) {
    const row = this.findJob(id);
    const others = row.speakers.toSpliced(index, 1);
    const given = name.trim() || freeName(others, 'Спикер ', index + 1);
    const another = ownName(others, given, index);
    if (another !== given) {
      this.askIfSameSpeaker(recordId(row), index, given, another);
      return;
    }
    this.correctJob(id, (now) => named(now, index, given), { speaker: index });
    this.backend.renameSpeakerCommit(row, index, given);
  },

  askIfSameSpeaker(id, index, name, another) {
    this.askConfirm({
      title: `«${name}» в этой записи уже есть`,
      text: 'Если это один и тот же человек, его реплики объединятся под этим именем. Если разные люди, второй будет '
        + `называться «${another}», и его можно переименовать.`,
      confirmLabel: 'Один человек',
      cancelLabel: 'Разные люди',
      onConfirm: () => this.holdWindowFor(this.joinSpeaker(id, index, name)),
      onRefuse: () => this.commitSpeakerName(id, index, another),
    });
  },

  async joinSpeaker(id, index, name) {
    const row = this.findJob(id);
    this.renameSpeaker(id, index, name);
    await this.backend.renameSpeakerCommit(row, index, name);  // his voice first: it is known by his number
    const known = this.findJob(id)?.speakers || [];
    const [first, second] = known.flatMap((speaker, i) => (sameName(speaker.name, name) ? i : []));
    // Who has just got the name goes: if that is taken back, the name stays with the one who had it.
    const [gone, other] = index === first ? [first, second] : [second, first];
    if (second) {
      this.renameSpeaker(id, gone, row.speakers[index].name);
      this.correctJob(id, (now) => asOne(now, gone, other), { speaker: gone, joins: true });
    }
    await this.flushHistoryEdits(id);
  },

  /** None of the names is chosen until an arrow key has done so. */
  openSpeakerSuggest(lineIndex) {
    this.setState({ speakerSuggestAt: lineIndex, speakerSuggestHi: -1 });
  },
  closeSpeakerSuggest() {
    this.setState({ speakerSuggestAt: null, speakerSuggestHi: -1 });
  },

  /** The bin is beside the pencil: who missed learns the way back. */
  deleteSpeaker(id, index) {
    const { name } = this.findJob(id).speakers[index];
    this.correctJob(id, (row) => withoutSpeaker(row, index), { speaker: index });
    this.addToast(`Спикер «${name}» удалён. Вернуть: Ctrl+Z`);
  },

  // ---- whose line --------------------------------------------------------------------------

  reassignLineSpeaker(id, index, speakerIdx) {
    this.assignSpeakerRange(id, index, index, speakerIdx);
  },

  assignSpeakerRange(id, from, to, speakerIdx) {
    const [first, last] = from <= to ? [from, to] : [to, from];
    // Choosing who is chosen already is no correction.
    const lines = this.findJob(id)?.transcript.slice(first, last + 1) || [];
    if (lines.every((line) => (line.speakerIdx ?? -1) === speakerIdx)) return;
    this.correctJob(id, (row) => ({
      ...row,
      transcript: row.transcript.map((line, i) => (i >= first && i <= last ? { ...line, speakerIdx } : line)),
    }), { from: { index: from }, to: { index: to } });
  },

  createSpeakerForLine(id, index) {
    const position = this.findJob(id).speakers.length;
    this.correctJob(id, (row) => {
      const { speakers } = row;
      const color = SPEAKER_COLORS.find((one) => !speakers.some((speaker) => speaker.color === one))
        || SPEAKER_COLORS[position % SPEAKER_COLORS.length];
      return {
        ...row,
        speakers: [...speakers, { name: freeName(speakers, 'Спикер ', position + 1), color }],
        speakerCount: position + 1,
        transcript: row.transcript.map((line, i) => (i === index ? { ...line, speakerIdx: position } : line)),
      };
    }, { speaker: position, from: { index }, to: { index } });
  },

  startSpeakerDrag(id, index, e) {
    const line = this.findJob(id)?.transcript?.[index];
    if (e.button !== 0 || !line) return;
    e.preventDefault();
    this._suppressClick = false;  // a drag that ended over another line had no click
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

  // ---- participants ------------------------------------------------------------------------

  stepNumSpeakers(step) {
    return (e) => {
      this.stop(e);
      const wanted = clamp((this.activeJob()?.numSpeakers || 0) + step, 0, MAX_SPEAKERS);
      this.setNumSpeakers(wanted);
      this.say(wanted ? String(wanted) : 'Авто');  // stands beside the button that was pressed
    };
  },

  setNumSpeakers(value) {
    const row = this.activeJob();
    if (!row || value === (row.numSpeakers || 0)) return;
    const numSpeakers = clamp(value, 0, MAX_SPEAKERS);
    this.updateJob(row.id, { numSpeakers });
    if (isRunning(row) || !isStored(row)) {  // or for the next try
      this.updateRun(row.id, { numSpeakers });
      this.backend.chooseSpeakers(row.file, numSpeakers);
    } else {
      this.persistJobHistory(row.id);
    }
  },
};
