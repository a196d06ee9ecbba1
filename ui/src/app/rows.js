// Finding and changing the rows of `jobs`, the one list of running jobs and saved records.
import { findRow, rowOf, withChange } from '../backend/rows.js';

const DRAW_MS = 100;

export const rows = {
  findJob(id) { return findRow(this.state.jobs, id); },

  activeJob() {
    const { jobs, activeJobId } = this.state;
    return activeJobId === null ? undefined : jobs.find((row) => row.id === activeJobId);
  },

  /** Changes the record; `quiet` leaves the drawing to the next update. */
  updateJob(id, patch, quiet = false) {
    const change = typeof patch === 'function' ? patch : (record) => ({ ...record, ...patch });
    this.changeRow(id, (row) => withChange(row, change), quiet);
  },

  /** Changes the run that is over the record, if there is one. */
  updateRun(id, patch) {
    this.changeRow(id, (row) => (row.run ? rowOf(row.record, { ...row.run, ...patch }) : row));
  },

  changeRow(id, change, quiet = false) {
    const update = ({ jobs }) => {
      const row = findRow(jobs, id);
      const next = row && change(row);
      return next === row ? null : { jobs: jobs.map((each) => (each === row ? next : each)) };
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
