// Writes projects, and the look that the next recordings start with, soon after they change.
import { sameValue } from '../video-timeline.js';

const PROJECT_DELAY_MS = 500;
const LOOK_DELAY_MS = 800;

export class ProjectSaver {
  #app;
  #report;
  /** By record: the newest project that is not on disk yet. A failed one stays until a later write succeeds. */
  #unsaved = new Map();
  #writes = Promise.resolve();
  #timer = 0;
  #failed = false;

  /** `report(key, state)` hears "saving", "saved" and "error". */
  constructor(app, report) {
    this.#app = app;
    this.#report = report;
  }

  unsaved(key) { return this.#unsaved.get(key); }

  soon(key, project) {
    this.#unsaved.set(key, project);
    this.#report(key, 'saving');
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.flush().catch(() => {}), PROJECT_DELAY_MS);
  }

  /** Writes follow one another. Rejects when a project stays unsaved. */
  flush() {
    clearTimeout(this.#timer);
    this.#writes = this.#writes.catch(() => {}).then(() => this.#writeAll());
    return this.#writes;
  }

  async #writeAll() {
    const results = await Promise.allSettled([...this.#unsaved].map(([key, project]) => this.#write(key, project)));
    const failure = results.find(({ status }) => status === 'rejected');
    if (failure && !this.#failed) this.#app.addError('Правки не сохранились.');
    this.#failed = !!failure;
    if (failure) throw failure.reason;
  }

  async #write(key, project) {
    try {
      // A deleted record has nowhere to keep its edit.
      if (this.#app.state.jobs.some((row) => row.file === key)) await this.#app.backend.videoProjectSave(key, project);
    } catch (error) {
      this.#report(key, 'error');
      throw error;
    }
    if (this.#unsaved.get(key) !== project) return;
    this.#unsaved.delete(key);
    this.#report(key, 'saved');
  }
}

export class LookSaver {
  #app;
  #waiting = null;
  #writes = Promise.resolve();
  #timer = 0;

  constructor(app) { this.#app = app; }

  /** `newPhoto`: it was changed, which the look's members don't show. */
  soon(key, look, newPhoto) {
    this.#waiting = { key, look, newPhoto: newPhoto || this.#waiting?.newPhoto };
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.flush(), LOOK_DELAY_MS);
  }

  /** Never rejects: the next change of the look tries again. */
  flush() {
    clearTimeout(this.#timer);
    const waiting = this.#waiting;
    this.#waiting = null;
    if (waiting) this.#writes = this.#writes.then(() => this.#write(waiting)).catch(() => {});
    return this.#writes;
  }

  async #write({ key, look: own, newPhoto }) {
    const defaults = await this.#app.videoDefaults.present();
    // The filters of new recordings are the settings' alone.
    const look = { ...own, sound: { ...own.sound, filters: defaults.sound.filters } };
    if (!newPhoto && sameValue(look, defaults)) return;
    await this.#app.backend.videoDefaultsSave(key, look);
    this.#app.onVideoDefaults(look);
  }
}
