// Finding and changing the rows of `jobs`, the one list of running jobs and saved records.
import { matchesJobKey } from '../backend/rows.js';

const DRAW_MS = 100;

export const rows = {
  findJob(id) {
    const { jobs } = this.state;
    return jobs.find((row) => row.id === id) || jobs.find((row) => matchesJobKey(row, id));
  },

  activeJob() {
    const { jobs, activeJobId } = this.state;
    return activeJobId === null ? undefined : jobs.find((row) => row.id === activeJobId);
  },

  /** Changes every row of the record; `quiet` leaves the drawing to the next update. */
  updateJob(id, patch, quiet = false) {
    const change = typeof patch === 'function' ? patch : (row) => ({ ...row, ...patch });
    const update = ({ jobs }) => {
      const next = jobs.map((row) => (row.id === id || matchesJobKey(row, id) ? change(row) : row));
      return next.some((row, i) => row !== jobs[i]) ? { jobs: next } : null;
    };
    if (quiet) this.patchQuietly(update);
    else this.setState(update);
  },

  /** One drawing for whatever changed quietly or outside the state, at most ten a second. */
  drawSoon() {
    this._drawTimer ??= setTimeout(() => {
      this._drawTimer = null;
      this.forceUpdate();
    }, DRAW_MS);
  },
};
