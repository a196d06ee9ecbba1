// Lists of records are long and the page is redrawn several times a second while a job runs, so a line
// is built again only when its record, or what it shows of the page, has changed.

const lines = new WeakMap();

/** The view model of a record's line; the same object as long as nothing in it can have changed. */
export function recordLine(app, job) {
  const { appIcons, callsKnownApps, anchorPop, historyOpenId } = app.state;
  const shown = [appIcons, callsKnownApps, anchorPop?.kind === `historyMenu:${job.id}`, historyOpenId === job.id];
  const kept = lines.get(job);
  const isTicking = job.status === 'recording';
  if (kept && !isTicking && kept.shown.every((value, i) => value === shown[i])) return kept.line;
  const line = app.historyRowVM(job);
  lines.set(job, { shown, line });
  return line;
}

/** A drawing function that hands out the same tree for the same view model, which is then skipped. */
export function drawnOnce(draw) {
  const trees = new WeakMap();
  return (line) => {
    if (!trees.has(line)) trees.set(line, draw(line));
    return trees.get(line);
  };
}
