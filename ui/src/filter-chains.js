// The controller of the filter window, for the tracks of a record and for the channels of the recording defaults.
// Every change applies at once.
import { errorText } from './format.js';
import {
  EXPANDER_PRESETS, MAX_FILTERS, filterTitle, isPlugin, newFilterId, normaliseFilter,
} from './video/filter-types.js';
import { release } from './video/sources.js';

/** The copied filter and whose it was; it can be pasted into any chain of the page. */
let copied = null;

/** The same filter under a new id. A plug-in's settings lie in a file named by the id, so that is copied too. */
export function cloneFilter(app, filter, fromKey, toKey) {
  const clone = { ...filter, id: newFilterId() };
  if (isPlugin(filter)) {
    app.backend.vstStateCopy(fromKey, filter.id, toKey, clone.id)
      .catch((error) => app.addError(`Настройки плагина не скопировались: ${errorText(error)}`));
  }
  return clone;
}

const CLOSED = { track: null, sel: null, renaming: null, menu: null, dragged: null, over: null, hearing: null, problem: '' };

export class FilterChains {
  /** `hearing` is {withFilters, loading} while a preview is made or plays; `problem` why the last one was refused. */
  state = CLOSED;
  /** By filter id: what went wrong with it. */
  errors = new Map();
  /** Ids of the plug-ins whose windows are open. */
  windows = new Set();

  #app;
  #owner;
  #audio = null;

  /**
   * The owner has `get()` (the three chains), `set(track, chain, group)`, `key()` and `at()` (where a preview starts);
   * it may have `commit()`, `beforePreview()` and `onPluginSaved()`.
   */
  constructor(app, owner) {
    this.#app = app;
    this.#owner = owner;
  }

  update(patch = {}) {
    this.state = { ...this.state, ...patch };
    this.#app.forceUpdate();
  }

  chainOf(track) { return this.#owner.get()?.[track] || []; }
  get chain() { return this.chainOf(this.state.track); }
  get selected() { return this.#find(this.state.sel) || this.chain[0]; }
  get isFull() { return this.chain.length >= MAX_FILTERS; }
  get canPaste() { return !!copied && !this.isFull; }
  get at() { return this.#owner.at(); }

  #find(id) { return this.chain.find((filter) => filter.id === id); }
  #store(chain, group) { this.#owner.set(this.state.track, chain, group); }

  // ---- the window --------------------------------------------------------------------------

  /** `failure` {id, text} marks the filter that an export stumbled over. */
  open(track, failure) {
    if (failure?.id) this.errors.set(failure.id, failure.text);
    this.update({ ...CLOSED, track, sel: failure?.id ?? null, problem: failure && !failure.id ? failure.text : '' });
    if (!this.#app.state.vstList) this.listPlugins();
  }

  close() {
    this.stopPreview();
    this.update(CLOSED);
  }

  /** The owner turns to another record. */
  leave() {
    if (this.windows.size) this.#app.backend.vstEditCloseAll().catch(() => {});
    this.windows.clear();
    this.errors.clear();
    this.close();
  }

  select(id) { this.update({ sel: id, menu: null }); }

  /** The list is the page's: both windows share it. */
  async listPlugins(force = false) {
    const app = this.#app;
    if (app.state.vstList?.loading) return;
    const empty = { plugins: [], failed: [] };
    app.setState({ vstList: { ...empty, ...app.state.vstList, loading: true } });
    const list = await app.backend.vstList(force).catch((error) => ({ error: errorText(error) }));
    app.setState({ vstList: { ...empty, ...list } });
  }

  /** What failed at the filter, or that its plug-in is no longer among the installed ones. */
  errorOf(filter) {
    const list = this.#app.state.vstList;
    const isMissing = isPlugin(filter) && list && !list.loading && !list.error
      && !list.plugins.some(({ path, cid }) => path === filter.path && cid === filter.cid);
    return this.errors.get(filter.id) ?? (isMissing ? 'Плагин не найден в папке плагинов — выберите его заново.' : undefined);
  }

  // ---- the chain ---------------------------------------------------------------------------

  #insert(filter, afterId) {
    const at = this.chain.findIndex(({ id }) => id === afterId) + 1 || this.chain.length;
    this.#store([...this.chain.slice(0, at), filter, ...this.chain.slice(at)]);
    this.select(filter.id);
  }

  /** `kind` is {type}, for a plug-in with its path, cid, name and vendor. */
  add(kind) {
    if (!this.isFull) this.#insert(normaliseFilter({ ...kind, id: newFilterId() }));
  }

  remove(id) {
    const at = this.chain.findIndex((filter) => filter.id === id);
    const rest = this.chain.filter((filter) => filter.id !== id);
    const sel = this.selected?.id === id ? (rest[at] || rest.at(-1))?.id : this.state.sel;
    this.errors.delete(id);
    this.#store(rest);
    this.select(sel);
  }

  /** Puts the filter at a place of the chain. */
  move(id, to) {
    const rest = this.chain.filter((filter) => filter.id !== id);
    if (to >= 0 && to <= rest.length && this.#find(id)) this.#store([...rest.slice(0, to), this.#find(id), ...rest.slice(to)]);
  }

  #change(id, values, group) {
    this.errors.delete(id);
    this.#store(this.chain.map((filter) => (filter.id === id ? normaliseFilter({ ...filter, ...values }) : filter)), group);
  }

  toggle(id) { this.#change(id, { on: !this.#find(id).on }); }

  rename(id, name) {
    const filter = this.#find(id);
    if (filter) this.#change(id, { label: name.trim() === filterTitle({ ...filter, label: '' }) ? '' : name });
    this.update({ renaming: null });
  }

  set(id, param, value) {
    const preset = param === 'presets' && EXPANDER_PRESETS[value];
    this.#change(id, { [param]: value, ...preset }, typeof value === 'number' ? `filter ${id} ${param}` : null);
  }

  commit() { this.#owner.commit?.(); }

  duplicate(id) {
    const key = this.#owner.key();
    if (!this.isFull) this.#insert(cloneFilter(this.#app, this.#find(id), key, key), id);
  }

  copy(id) { copied = { filter: this.#find(id), key: this.#owner.key() }; }

  paste(afterId) {
    if (this.canPaste) this.#insert(cloneFilter(this.#app, copied.filter, copied.key, this.#owner.key()), afterId);
  }

  // ---- plug-in windows ---------------------------------------------------------------------

  fail(id, text) {
    this.errors.set(id, text);
    this.update({ sel: id });
  }

  openPlugin(id) {
    this.errors.delete(id);
    // It counts as open from here on, so that leaving the record also closes a window that is still coming up.
    this.windows.add(id);
    this.update();
    this.#app.backend.vstEdit(this.#owner.key(), this.state.track, this.#find(id)).catch((error) => {
      this.windows.delete(id);
      this.fail(id, errorText(error, 300));
    });
  }

  onPluginEvent({ key, id, state, error }) {
    if (key !== this.#owner.key()) return;
    if (state === 'open' || state === 'saved') this.windows.add(id);
    else this.windows.delete(id);
    if (state === 'error') this.errors.set(id, error);
    if (state === 'saved') this.#owner.onPluginSaved?.();
    this.update();
  }

  // ---- preview -----------------------------------------------------------------------------

  stopPreview() {
    if (this.#audio) release(this.#audio);
    this.#audio = null;
    if (this.state.hearing) this.update({ hearing: null });
  }

  async preview(withFilters) {
    const { backend } = this.#app;
    this.stopPreview();
    this.#owner.beforePreview?.();
    const hearing = { withFilters, loading: true };
    if (withFilters) this.chain.forEach(({ id }) => this.errors.delete(id));
    this.update({ hearing, problem: '' });
    const reply = await backend.audioFiltersPreview(this.#owner.key(), this.state.track, withFilters ? this.chain : [], this.at)
      .catch((error) => ({ problem: errorText(error, 300) }));
    if (this.state.hearing !== hearing) return;
    this.update({ hearing: reply.path ? { withFilters } : null, problem: reply.problem || '' });
    if (reply.error) this.fail(reply.id, reply.error);
    if (!reply.path) return;
    const audio = new Audio(backend.fileSrc(reply.path));
    const over = () => this.#audio === audio && this.stopPreview();
    this.#audio = Object.assign(audio, { onended: over, onerror: over });
    audio.play().catch(over);
  }
}
