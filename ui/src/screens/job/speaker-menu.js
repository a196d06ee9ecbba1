// The list at a speaker's name: the name itself with suggestions from the known voices, and who says this line.
import { Icon, Component, createRef, html } from '../../util.js';
import { hueOf } from '../../vals-job.js';
import { knownSpeakerNames } from '../../vals-people.js';

const MAX_NAMES = 6;

/** Known voices of which some word begins like the typed text. */
export function suggestNames(names, typed) {
  const wanted = typed.trim().toLowerCase();
  if (!wanted) return [];
  const means = (name) => name !== wanted && (name.startsWith(wanted) || name.split(/[\s-]+/).some((word) => word.startsWith(wanted)));
  return names.filter((name) => means(name.toLowerCase())).slice(0, MAX_NAMES);
}

class NameField extends Component {
  constructor(props) {
    super(props);
    this.field = createRef();
    this.saved = props.name;
    this.commit = this.commit.bind(this);
    this.onKeyDown = this.onKeyDown.bind(this);
  }

  componentDidMount() {
    this.opener = document.activeElement;
    this.field.current.focus({ preventScroll: true });
    this.field.current.select();
  }

  // The list may close under the field, and then no event tells of the change.
  componentWillUnmount() {
    const { app, id, index } = this.props;
    this.commit(app.findJob(id)?.speakers?.[index]?.name ?? this.saved);
    this.gone = true;
    app.closeSpeakerSuggest();
    if (this.opener?.isConnected) this.opener.focus({ preventScroll: true });
  }

  commit(name) {
    const { app, id, index } = this.props;
    if (this.gone || name === this.saved) return;
    this.saved = name;
    app.commitSpeakerInput(id, index, name);
  }

  onKeyDown(e) {
    const { app, id, index, suggestions } = this.props;
    if (e.isComposing) return;
    const suggests = suggestions.length > 0;
    app.speakerSuggestKey(id, index, suggestions, e);
    if (e.key === 'Escape') {
      if (suggests) e.stopPropagation();
      else if (e.currentTarget.value !== this.saved) {
        app.renameSpeaker(id, index, this.saved);
        app.closeSpeakerSuggest();
      }
    } else if (e.key === 'Enter') {
      if (!suggests) this.commit(e.currentTarget.value);
      app.closeAnchored();
    }
  }

  render({ app, id, index, name, hue, suggestions, highlighted }) {
    return html`<label class="field namefield"><i class="voice" style=${{ '--c': hue }}></i><input class="no-focus-ring" type="text"
        maxlength="100" aria-label="Имя спикера" value=${name} ref=${this.field} spellcheck=${false} autocomplete="off"
        onInput=${(e) => app.renameSpeaker(id, index, e.target.value)} onChange=${(e) => this.commit(e.target.value)}
        onKeyDown=${this.onKeyDown} /></label>
      ${suggestions.map((known, i) => html`<button type="button" key=${known} class=${i === highlighted ? 'opt hi' : 'opt'} title=${known}
        onClick=${() => {
          app.pickSpeakerName(id, index, known);
          app.closeAnchored();
        }}><span class="cut">${known}</span></button>`)}`;
  }
}

function nameField(app, job, index) {
  const { name } = job.speakers[index];
  const { speakerSuggestAt, speakerSuggestHi } = app.state;
  const suggestions = typeof speakerSuggestAt === 'number' ? suggestNames(knownSpeakerNames(app.state), name) : [];
  return html`<${NameField} key=${`${job.id}#${index}`} app=${app} id=${job.id} index=${index} name=${name} hue=${hueOf(job.speakers[index])}
    suggestions=${suggestions} highlighted=${Math.min(speakerSuggestHi || 0, suggestions.length - 1)} />`;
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
export function openLineMenu(app, e, line) {
  app.openAnchored(`line:${line}`, e, () => {
    const job = app.activeJob();
    if (!job?.transcript?.[line]) return null;
    const { speakerIdx } = job.transcript[line];
    return html`${speakerIdx >= 0 && job.speakers[speakerIdx] && html`${nameField(app, job, speakerIdx)}<hr class="hr" />`}
      ${whoSays(app, job, line)}`;
  }, MENU);
}

/** Only the name, from the side panel. */
export function openNameMenu(app, e, index) {
  app.openAnchored(`voice:${index}`, e, () => {
    const job = app.activeJob();
    return job?.speakers?.[index] ? nameField(app, job, index) : null;
  }, { ...MENU, alignRight: true });
}
