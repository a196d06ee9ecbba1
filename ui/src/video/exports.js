// Exports, by record: from the question for the file to the program's last word about it.
import { wait } from '../common.js';
import { errorText } from '../format.js';
import { exportPlan } from '../video-plan.js';
import { outDuration } from '../video-timeline.js';
import { exportJob } from './job.js';

const PICTURE_LIMIT_MS = 5000;
const UNDER_WAY = ['preparing', 'queued', 'waiting', 'running'];

export const isUnderWay = (entry) => UNDER_WAY.includes(entry?.state);

export class Exports {
  #editor;
  #app;
  /** By record: stands for the preparation that may go on. */
  #tokens = new Map();
  #asking = false;

  constructor(editor, app) {
    this.#editor = editor;
    this.#app = app;
  }

  of(key) { return this.#editor.vEd.exp[key]; }

  #put(key, entry) {
    const { [key]: old, ...others } = this.#editor.vEd.exp;
    this.#editor.set({ exp: entry ? { ...others, [key]: entry } : others });
  }

  /** Forgets how an export ended; one under way isn't touched. */
  forget(key, states = ['done', 'cancelled', 'error']) {
    if (states.includes(this.of(key)?.state)) this.#put(key, null);
  }

  async start() {
    // Taken before the first wait: the user may edit on, or turn to another record.
    const { key, p, trail, cam, background: { loading } } = this.#editor;
    if (!p || outDuration(p) <= 0 || isUnderWay(this.of(key)) || this.#asking) return;
    const path = await this.#askPath(key, p.export.format).catch((error) => this.#fail(key, error));
    // Who closes the window now counts on the program to go on with it.
    if (path) await this.#app.holdWindowFor(this.#handOver({ key, p, cam, path }, trail, loading));
  }

  #fail(key, error) {
    this.#put(key, { state: 'error', reason: errorText(error, Infinity) });
    this.#tellFailure(key, error);
  }

  /** The foot of the record's panel tells it, unless the user has left that or the narrow window hides it. */
  #tellFailure(key, reason) {
    const isShown = key === this.#editor.key && document.querySelector('.ve-export')?.getClientRects().length > 0;
    if (!isShown) this.#app.addError(`Ролик не выгрузился. ${errorText(reason)}`);
  }

  async #handOver(wish, trail, loadingPicture) {
    const { key } = wish;
    try {
      const job = await this.#prepare(wish, trail, loadingPicture);
      if (job) await this.#app.backend.videoExportStart(job);  // "queued" tells its number
    } catch (error) {
      this.#tokens.delete(key);
      this.#fail(key, error);
    }
  }

  #askPath(key, format) {
    this.#asking = true;
    return this.#app.backend.askExportPath(key, format).finally(() => { this.#asking = false; });
  }

  /** The job, or null when it was cancelled meanwhile. */
  async #prepare(wish, trail, loadingPicture) {
    const { key, p, cam } = wish;
    const token = {};
    const goesOn = () => this.#tokens.get(key) === token;
    const onProgress = (share) => goesOn() && this.#put(key, { state: 'preparing', pct: Math.round(share * 100) });
    this.#tokens.set(key, token);
    onProgress(0);
    const plan = await exportPlan(p, trail, { webcam: cam, onProgress });
    const picture = await Promise.race([loadingPicture, wait(PICTURE_LIMIT_MS)]);
    if (!goesOn()) return null;
    if (p.background.kind === 'wallpaper' && !picture) throw new Error('Обои не загрузились');
    const job = exportJob({ ...wish, picture }, plan);
    this.#tokens.delete(key);
    // The bar goes on from the start with the program's own progress.
    this.#put(key, { state: 'preparing', pct: 0 });
    return job;
  }

  cancel(key) {
    const entry = this.of(key);
    if (this.#tokens.delete(key)) {
      this.#put(key, null);
      this.#app.addInfo('Выгрузка отменена');
    } else if (entry?.state === 'preparing') {
      // The job is on its way and has no number yet.
      this.#put(key, { ...entry, cancelled: true });
    } else if (isUnderWay(entry)) {
      this.#cancelStarted(entry.id);
    }
  }

  #cancelStarted(id) { this.#app.backend.videoExportCancel(id).catch(() => {}); }

  onEvent({ key, id, state, pct, eta_sec: eta, reason, path, filter }, quiet) {
    if (!key) return;
    if (this.of(key)?.cancelled) this.#cancelStarted(id);
    this.#put(key, { state, id, pct: Math.round((pct || 0) * 100), eta, reason, path, filter });
    if (!Object.values(this.#editor.vEd.exp).some(isUnderWay)) this.#app.onExportsEnded();
    if (quiet) return;
    if (state === 'done') this.#app.addToast(reason || 'Ролик выгружен', reason ? 'warn' : 'ok', { label: 'Показать в папке', onClick: () => this.#app.backend.reveal(path) });
    if (state === 'cancelled') this.#app.addInfo('Выгрузка отменена');
    if (state === 'error') this.#tellFailure(key, reason);
  }

  /** A window that opens again learns what became of its exports; an event that came meanwhile is newer. */
  async replay() {
    const { recent = [], queued = [], current } = await this.#app.backend.videoExportStatus().catch(() => null) || {};
    const known = this.#editor.vEd.exp;
    for (const event of [...recent.toReversed(), ...queued, current]) if (event && !known[event.key]) this.onEvent(event, true);
  }
}
