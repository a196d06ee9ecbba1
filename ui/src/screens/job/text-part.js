// A part of a record's text: its lines drawn as running text, or as segments that can be corrected.
import { hueNumber } from '../../vals-job.js';
import { Component, html } from '../../util.js';

/** Recognition sends all lines anew with every event; most of them say the same. */
const sameLine = (a, b) => a === b
  || (!!a && !!b && a.text === b.text && a.speakerIdx === b.speakerIdx && a.time === b.time);

// ---- found words -----------------------------------------------------------------------------

/** The text cut at the found places: plain strings and [text, isCurrent] pairs. */
export function foundPieces(text, found, current) {
  const pieces = [];
  let at = 0;
  for (const match of found) {
    pieces.push(text.slice(at, match.start), [text.slice(match.start, match.end), match === current]);
    at = match.end;
  }
  return [...pieces, text.slice(at)].filter((piece) => piece.length);
}

const marked = (text, found, current) => (found.length
  ? foundPieces(text, found, current).map((piece) => (typeof piece === 'string'
    ? piece : html`<mark class=${piece[1] ? 'cur' : ''}>${piece[0]}</mark>`))
  : text);

/** An editable line owns its text nodes: drawing over them would throw the caret out. */
class Words extends Component {
  constructor(props) {
    super(props);
    this.leave = this.leave.bind(this);
  }

  componentDidMount() { this.paint(); }
  componentDidUpdate() { this.paint(); }

  /** Words typed since the last drawing stay as they stand; the next one brings their marks. */
  leave() {
    if (this.base?.textContent === this.props.text) this.paint();
  }

  paint() {
    const { text, found, current } = this.props;
    const element = this.base;
    const hasMarks = found.length > 0 || !!element.firstElementChild;
    // What was typed can be taken back, and the caret stays, only as long as nobody draws over it.
    if (element.textContent === text && (!hasMarks || document.activeElement === element)) return;
    const drawn = document.createElement('p');
    drawn.append(...foundPieces(text, found, current).map((piece) => {
      if (typeof piece === 'string') return piece;
      const mark = document.createElement('mark');
      mark.textContent = piece[0];
      if (piece[1]) mark.className = 'cur';
      return mark;
    }));
    if (element.innerHTML !== drawn.innerHTML) element.replaceChildren(...drawn.childNodes);
  }

  render({ index, time }) {
    return html`<p class="no-focus-ring" contentEditable="plaintext-only" role="textbox" tabIndex="-1" spellcheck=${false}
      aria-label=${`Реплика ${time}`} data-line=${index} onBlur=${this.leave}></p>`;
  }
}

// ---- the part --------------------------------------------------------------------------------

const isLit = (index, { now, flash, drag }) => index === now || index === flash
  || (!!drag && index >= drag.from && index <= drag.to);

export class Part extends Component {
  shouldComponentUpdate(next) {
    const { lines, from, to } = this.props;
    for (const name in next) if (name !== 'lines' && next[name] !== this.props[name]) return true;
    if (lines === next.lines) return false;
    // The neighbours decide where a speaker's run begins and ends.
    for (let i = from - 1; i <= to; i += 1) if (!sameLine(lines[i], next.lines[i])) return true;
    return false;
  }

  componentDidUpdate() { this.props.changed(this.base); }

  /** For the style sheet: the web view never frees an element whose own style sets a variable, and here are thousands. */
  hue(index) {
    const { lines, speakers, drag } = this.props;
    // Lines under a dragged name already wear its colour.
    const taken = drag && index >= drag.from && index <= drag.to ? drag.speaker : lines[index].speakerIdx;
    return hueNumber(speakers[taken]);
  }

  begins(index) { return index === 0 || this.props.lines[index - 1].speakerIdx !== this.props.lines[index].speakerIdx; }
  ends(index) { return index === this.props.lines.length - 1 || this.begins(index + 1); }

  name(index, cls, shown) {
    const { lines, speakers, named } = this.props;
    const speaker = speakers[lines[index].speakerIdx];
    const label = speaker ? speaker.name : 'Без спикера';
    const look = `${cls} cut ${speaker ? '' : 'nobody'}`;
    if (!named) return html`<span class=${look} title=${label}>${shown || label}</span>`;
    return html`<button type="button" class=${look} data-line=${index} tabIndex="-1" title=${label}
      aria-haspopup="true" aria-label=${`Спикер: ${label}`}>${shown || label}</button>`;
  }

  /** `words`: the element with what one would listen to, where arrows lead past it from button to button. */
  time(index, words) {
    const { lines } = this.props;
    return html`<button type="button" class="tm" data-line=${index} tabIndex="-1" aria-label=${`Слушать с ${lines[index].time}`}
      aria-describedby=${words}>${
      lines[index].time}</button>`;
  }

  found(index) {
    const { found } = this.props;
    return found ? found.filter((match) => match.line === index) : [];
  }

  solid() {
    const { lines, from, to, speakers, current, writes } = this.props;
    const runs = [];
    for (let i = from; i < to; i += 1) {
      if (i === from || this.begins(i)) runs.push([]);
      runs.at(-1).push(i);
    }
    return runs.map((run) => {
      const begins = this.begins(run[0]);
      return html`<div class=${begins ? 'run' : 'run on'} data-row="run" key=${run[0]} data-hue=${this.hue(run[0])}>
        ${begins && speakers.length > 0 && this.name(run[0], 'who')}
        ${run.map((i) => html`<div class=${isLit(i, this.props) ? 'ln now' : 'ln'} key=${i} data-idx=${i}
          data-hue=${this.props.drag ? this.hue(i) : undefined}>${this.time(i, `words-${i}`)}<span id=${`words-${i}`}>${
          marked(lines[i].text, this.found(i), current)}</span>${writes && i === lines.length - 1 && html`<i class="caret"></i>`}</div>`)}
      </div>`;
    });
  }

  segments() {
    const { lines, from, to, current, short, menu } = this.props;
    const rows = [];
    for (let i = from; i < to; i += 1) {
      const begins = this.begins(i);
      const bubble = ['bub', begins && 'a', this.ends(i) && 'z', isLit(i, this.props) && 'now', menu === i && 'sel'];
      rows.push(html`<div class=${begins ? 'sg first' : 'sg'} key=${i} data-idx=${i} data-hue=${this.hue(i)}>
        ${this.name(i, begins || menu === i ? 'lab' : 'lab again', short[lines[i].speakerIdx])}
        <div class=${bubble.filter(Boolean).join(' ')}><${Words} index=${i} text=${lines[i].text} time=${lines[i].time}
          found=${this.found(i)} current=${current} />${this.time(i)}</div></div>`);
    }
    return rows;
  }

  render({ segments }) {
    return html`<div class="part">${segments ? this.segments() : this.solid()}</div>`;
  }
}
