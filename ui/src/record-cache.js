// Lists of records are long and the page is redrawn several times a second while a job runs, so a line
// is built again only when its record, or what it shows of the page, has changed.
import { Component, html } from './util.js';

const lines = new WeakMap();

/** The view model of a record's line; the same object as long as nothing in it can have changed. */
export function recordLine(app, job) {
  const { appIcons, callsKnownApps, anchorPop, historyOpenId } = app.state;
  const shown = [appIcons, callsKnownApps, anchorPop?.kind === `historyMenu:${job.id}`, historyOpenId === job.id,
    app.folderAmongNamesakes(job)];
  const kept = lines.get(job);
  const isTicking = job.status === 'recording';
  if (kept && !isTicking && kept.shown.every((value, i) => value === shown[i])) return kept.line;
  const line = app.historyRowVM(job);
  lines.set(job, { shown, line });
  return line;
}

let drawn = 0;

class Line extends Component {
  id = `line-${drawn += 1}`;  // a record's own may be on two screens
  shouldComponentUpdate({ line }) { return line !== this.props.line; }
  render({ line, draw }) { return draw(line, this.id); }
}

/** A drawing function that is skipped for the same view model. */
export const drawnOnce = (draw) => (line) => html`<${Line} key=${line.id} line=${line} draw=${draw} />`;
