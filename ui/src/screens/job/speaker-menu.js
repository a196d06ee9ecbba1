// The list at a speaker's name: the name itself with suggestions from the known voices, and who says this line.
import { divider } from '../../ds.js';
import { Icon, Component, createRef, fold, html } from '../../util.js';
import { hueOf } from '../../vals-job.js';
import { knownSpeakerNames } from '../../vals-people.js';

const MAX_NAMES = 6;

/** Known voices of which some word begins like the typed text. Who is known with «ё» is offered so. */
export function suggestNames(names, typed) {
  const text = typed.trim().toLowerCase();
  const wanted = fold(text);
  if (!wanted) return [];
  const means = (name) => name.startsWith(wanted) || name.split(/[\s-]+/).some((word) => word.startsWith(wanted));
  return names.filter((name) => means(fold(name)) && name.toLowerCase() !== text).slice(0, MAX_NAMES);
}

/**
 * The row shows a name while it is typed, but only the user makes it count: by Enter, a suggestion or leaving the
 * field. A list that closes in any other way takes the half-typed name with it, or that would become a known voice.
 */
class NameField extends Component {
  constructor(props) {
    super(props);
    this.field = createRef();
    this.typed = false;
    this.onKeyDown = this.onKeyDown.bind(this);
  }

  componentDidMount() {
    this.props.app.nameField = this;
    this.list = this.props.app.state.anchorPop;
    this.field.current.select();
  }

  /** The record may be read again meanwhile, when the voice that was named before is known in others. */
  componentDidUpdate() {
    const { app, id, index, name } = this.props;
    if (this.typed && name !== this.shown) app.renameSpeaker(id, index, this.shown);
  }

  componentWillUnmount() {
    this.takeBack();
    this.props.app.closeSpeakerSuggest();
  }

  type(name) {
    const { app, id, index } = this.props;
    if (!this.typed) this.saved = this.props.name;
    this.typed = true;
    this.shown = name;
    app.renameSpeaker(id, index, name);
    app.openSpeakerSuggest(app.state.speakerSuggestAt ?? -1);
  }

  takeBack() {
    const { app, id, index } = this.props;
    if (this.typed) app.renameSpeaker(id, index, this.saved);
    this.typed = false;
  }

  /** In one step from the name before the typing, to which Ctrl+Z leads back. */
  give(name) {
    const { app, id, index } = this.props;
    this.takeBack();
    app.commitSpeakerName(id, index, name);
  }

  commit(name) {
    if (this.typed && name !== this.saved) this.give(name);
    this.typed = false;
  }

  pick(name) {
    this.give(name);
    this.props.app.closeAnchored();
  }

  /** The focus also goes when the list closes, and when another window comes to the front. */
  onBlur(e) {
    if (this.props.app.state.anchorPop === this.list && document.hasFocus()) this.commit(e.target.value);
  }

  onKeyDown(e) {
    const { app, suggestions, highlighted } = this.props;
    if (e.isComposing) return;
    if (e.key === 'Enter') {
      // Else the key goes on to the button that gets the focus back, and opens the list again.
      e.preventDefault();
      if (highlighted >= 0) this.pick(suggestions[highlighted]);
      else this.commit(e.currentTarget.value);
      app.closeAnchored();
    } else if (e.key === 'Escape') {
      if (suggestions.length) e.stopPropagation();
      else this.takeBack();
      app.closeSpeakerSuggest();
    } else if (suggestions.length && (e.key === 'ArrowDown' || e.key === 'ArrowUp')) {
      e.preventDefault();
      const next = highlighted + (e.key === 'ArrowDown' ? 1 : -1);
      app.setState({ speakerSuggestHi: next < 0 ? suggestions.length - 1 : next % suggestions.length });
    }
  }

  render({ name, hue, suggestions, highlighted }) {
    return html`<label class="field namefield"><i class="voice" style=${{ '--c': hue }}></i><input class="no-focus-ring" type="text"
        maxlength="100" aria-label="Имя спикера" value=${this.typed ? this.shown : name} ref=${this.field} spellcheck=${false} autocomplete="off"
        onInput=${(e) => this.type(e.target.value)} onBlur=${(e) => this.onBlur(e)}
        onKeyDown=${this.onKeyDown} /></label>
      ${suggestions.map((known, i) => html`<button type="button" key=${known} class=${i === highlighted ? 'opt hi' : 'opt'} title=${known}
        tabIndex="-1" onMouseDown=${(e) => e.preventDefault()} onClick=${() => this.pick(known)}><span class="cut">${known}</span></button>`)}`;
  }
}

function nameField(app, job, index) {
  const { name } = job.speakers[index];
  const { speakerSuggestAt, speakerSuggestHi } = app.state;
  const suggestions = typeof speakerSuggestAt === 'number' ? suggestNames(knownSpeakerNames(app.state), name) : [];
  return html`<${NameField} key=${`${job.id}#${index}`} app=${app} id=${job.id} index=${index} name=${name} hue=${hueOf(job.speakers[index])}
    suggestions=${suggestions} highlighted=${Math.min(speakerSuggestHi ?? -1, suggestions.length - 1)} />`;
}

const choice = (label, mark, on, onClick) => html`<button type="button" key=${label} class=${on ? 'opt small on' : 'opt small'}
  aria-pressed=${on} title=${label} onClick=${onClick}>${mark}<span class="cut grow">${label}</span>${on && Icon('i-check', 13, 2.4)}</button>`;

function whoSays(app, job, line) {
  const { speakerIdx = -1 } = job.transcript[line];
  const speakers = job.speakers || [];
  const give = (action) => () => {
    app.closeAnchored();
    action();
  };
  return html`<div class="optcap">Эту реплику говорит</div>
    ${speakers.map((speaker, i) => choice(speaker.name || `Спикер ${i + 1}`, html`<i class="voice" style=${{ '--c': hueOf(speaker) }}></i>`,
    i === speakerIdx, give(() => app.reassignLineSpeaker(job.id, line, i))))}
    ${choice('Новый спикер', html`<span class="voice add">${Icon('i-plus', 13, 2.4)}</span>`, false,
    give(() => app.createSpeakerForLine(job.id, line)))}
    ${choice('Без спикера', html`<i class="voice none"></i>`, !(speakerIdx >= 0), give(() => app.reassignLineSpeaker(job.id, line, -1)))}`;
}

const MENU = { minWidth: 284 };

/** The menu of a line's speaker, opened at its name. */
export function openLineMenu(app, e, line, anchor) {
  app.openAnchored(`line:${line}`, e, () => {
    const job = app.activeJob();
    if (!job?.transcript?.[line]) return null;
    const { speakerIdx } = job.transcript[line];
    return html`${speakerIdx >= 0 && job.speakers[speakerIdx] && html`${nameField(app, job, speakerIdx)}${divider()}`}
      ${whoSays(app, job, line)}`;
  }, { ...MENU, anchor });
}

/** Only the name, from the side panel. */
export function openNameMenu(app, e, index) {
  app.openAnchored(`voice:${index}`, e, () => {
    const job = app.activeJob();
    return job?.speakers?.[index] ? nameField(app, job, index) : null;
  }, { ...MENU, alignRight: true });
}
