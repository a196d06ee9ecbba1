// Values of the people screen: the voices the application knows and the records they speak in.
import { nameKey } from './app/speakers.js';
import { touchedAt } from './backend/rows.js';
import { fmtDurationWords, fmtShortDate } from './format.js';

const byName = new Intl.Collator('ru', { numeric: true });
const COLUMNS = [
  { key: 'name', label: 'Имя', descendingFirst: false },
  { key: 'count', label: 'Записей', descendingFirst: true },
  { key: 'date', label: 'Последняя', descendingFirst: true },
];

/** A record and its compressed copy have one source. */
const sourceKey = (job) => job.file.replace(/_compressed(\s\(\d+\))?$/i, '');

const initials = (name) => name.split(/[\s-]+/).filter(Boolean).slice(0, 2).map((word) => word[0].toUpperCase()).join('');

function recordsByVoice(jobs) {
  const voices = new Map();
  for (const job of [...jobs].sort((a, b) => touchedAt(b) - touchedAt(a))) {
    for (const { name } of job.speakers || []) {
      const key = nameKey(name);
      if (!voices.has(key)) voices.set(key, new Map());
      const records = voices.get(key);
      if (!records.has(sourceKey(job))) records.set(sourceKey(job), job);
    }
  }
  return voices;
}

const ORDER = {
  name: (a, b) => byName.compare(a.name, b.name),
  count: (a, b) => a.count - b.count,
  date: (a, b) => a.lastAt - b.lastAt,
};

const NOT_EDITING = { speakerEditName: null, speakerEditValue: '' };

/** `records` are those in the list, which begins with the newest; the voice knows how many there are. */
function voiceRow(app, { name, records: known = 0, last = 0 }, records) {
  const { speakerOpenNames = [], speakerEditName, speakerEditValue } = app.state;
  const editing = speakerEditName === name;
  const count = Math.max(known, records.length);
  const lastAt = Math.max(last * 1000, records.length ? touchedAt(records[0]) : 0);
  return {
    name,
    initials: initials(name),
    count,
    countLabel: count ? String(count) : '—',
    lastAt,
    lastLabel: fmtShortDate(lastAt),
    hasRecords: count > 0,
    open: count > 0 && speakerOpenNames.includes(name),
    onToggle: () => app.setState(({ speakerOpenNames: open = [] }) => ({
      speakerOpenNames: open.includes(name) ? open.filter((other) => other !== name) : [...open, name],
    })),
    records: records.map((job) => ({
      id: job.id,
      name: job.name,
      date: fmtShortDate(touchedAt(job)),
      length: fmtDurationWords(job.durationSec, job.audioDuration),
      onClick: app.openHistoryJob(job.id),
    })),
    onMore: records.length < count && (() => app.findInHistory(name)),
    editing,
    editValue: editing ? speakerEditValue : name,
    onEdit: (e) => {
      app.stop(e);
      app.setState({ speakerEditName: name, speakerEditValue: name });
    },
    onEditInput: (e) => app.setState({ speakerEditValue: e.target.value }),
    onEditKey: (e) => {
      if (e.isComposing) return;
      if (e.key === 'Enter') {
        e.preventDefault();  // else the key goes on to the question that the new name may bring
        e.target.blur();
      }
      if (e.key !== 'Escape') return;
      e.stopPropagation();
      app.setState(NOT_EDITING);
    },
    onEditEnd: () => {
      // A record that takes the screen, or another window, takes the focus too: half a name must not go into all records.
      if (app.state.screen !== 'people' || !document.hasFocus()) return;
      let newName = '';
      app.setState((now) => {
        if (now.speakerEditName !== name) return null;  // Escape has closed the field, or it is saved
        newName = now.speakerEditValue;
        return NOT_EDITING;
      });
      app.backend.renameSavedSpeaker(name, newName);
    },
    onDelete: (e) => {
      app.stop(e);
      app.backend.deleteSavedSpeaker(name);
    },
  };
}

export const knownSpeakerNames = ({ savedSpeakers }) => savedSpeakers.map(({ name }) => name).filter(Boolean).sort(byName.compare);

export function peopleVals(app) {
  const { state } = app;
  const { speakerSort: key, speakerSortDesc: descending } = state;
  const voices = recordsByVoice(state.jobs);
  const direction = descending ? -1 : 1;
  return {
    speakerSortCols: COLUMNS.map((column) => ({
      ...column,
      on: column.key === key,
      arrow: column.key !== key ? '' : descending ? '↓' : '↑',
      onClick: () => app.setState(column.key === key
        ? { speakerSortDesc: !descending } : { speakerSort: column.key, speakerSortDesc: column.descendingFirst }),
    })),
    savedSpeakerRows: state.savedSpeakers.filter(({ name }) => name)
      .map((voice) => voiceRow(app, voice, [...(voices.get(nameKey(voice.name))?.values() || [])]))
      // Equal rows stay in the order of their names whichever way the column sorts.
      .sort((a, b) => direction * ORDER[key](a, b) || ORDER.name(a, b)),
  };
}
