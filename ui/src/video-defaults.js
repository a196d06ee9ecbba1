// What new recordings start with: the look of the last clip, and the filters that the settings edit and let one hear.
import { asRecord } from './common.js';
import { FilterChains } from './filter-chains.js';
import { errorText, plural } from './format.js';
import { filtersJob } from './video/filter-types.js';
import { release } from './video/sources.js';

/** The name under which the program knows the defaults where it expects a record. */
export const DEFAULTS_KEY = ':defaults';
const SAVE_DELAY_MS = 600;
const TEST_SECONDS = 5;
const TRACKS = ['mic', 'sys'];
const HINT = 'Запишет 5 секунд микрофона и звука компьютера — послушать с фильтрами и без.';
const BUSY_LABELS = { recording: 'Записываю…', loading: 'Готовлю…' };

/** The button of a track's filters, with the number of those that work. */
export function filterLine(chains, track) {
  const chain = chains.chainOf(track);
  const count = chain.filter(({ on }) => on).length;
  return {
    label: count ? plural(count, 'фильтр', 'фильтра', 'фильтров') : 'без фильтров',
    active: count > 0,
    bad: chain.some(({ id }) => chains.errors.has(id)),
    onOpen: () => chains.open(track),
  };
}

export class VideoDefaults {
  look = null;
  /** The filter test: its `phase` (null, "recording", "loading", "playing"), the tracks it has, and which way it is heard. */
  test = { phase: null, tracks: [], withFilters: true, error: '' };

  #app;
  #isShown = false;
  #edits = 0;
  #saving = null;
  /** Stands for the test's step that may go on. */
  #token = null;
  #playing = [];
  /** By track and chain: the piece that was made of the test recording. */
  #pieces = new Map();

  constructor(app) {
    this.#app = app;
    this.filters = new FilterChains(app, {
      get: () => this.look?.sound.filters,
      set: (track, chain) => this.#setChain(track, chain),
      key: () => DEFAULTS_KEY,
      at: () => 0,
      beforePreview: () => {
        // The program keeps only its last few pieces.
        this.#pieces.clear();
        if (this.test.phase !== 'recording') this.stopTest();
      },
      onPluginSaved: () => this.#pieces.clear(),
    });
  }

  adopt(look) {
    const copy = structuredClone(asRecord(look));
    this.look = { ...copy, sound: { ...asRecord(copy.sound), filters: filtersJob(copy.sound?.filters) } };
    this.#app.setState({ videoDefaults: this.look });
  }

  async load() {
    await this.flush();
    const edits = this.#edits;
    const look = await this.#app.backend.videoDefaultsGet().catch(() => null);
    if (edits === this.#edits) this.adopt(look);
  }

  /** The defaults as they are now, read first if nobody has yet. */
  async present() {
    await (this.look ? this.flush() : this.load());
    return this.look;
  }

  flush() { return Promise.allSettled([this.#app.writeField('video defaults'), this.#saving]); }

  #setChain(track, chain) {
    if (!this.look) return;
    const { sound } = this.look;
    this.#edits += 1;
    this.adopt({ ...this.look, sound: { ...sound, filters: { ...sound.filters, [track]: chain } } });
    this.#app.writeLater('video defaults', () => {
      this.#saving = this.#app.backend.videoDefaultsSave(null, this.look).catch((error) => this.#app.addError(errorText(error, 300)));
      return this.#saving;
    }, SAVE_DELAY_MS);
  }

  /** After every render: coming to their page reads the defaults, leaving it stops the sound. */
  sync() {
    const { screen, settingsPage } = this.#app.state;
    const isShown = screen === 'settings' && settingsPage === 'audio';
    if (isShown === this.#isShown) return;
    this.#isShown = isShown;
    if (isShown) {
      this.load();
    } else {
      this.stopTest();
      this.filters.close();
    }
  }

  lineVals(track) { return filterLine(this.filters, track); }

  // ---- the filter test ---------------------------------------------------------------------

  #setTest(patch) {
    this.test = { ...this.test, ...patch };
    this.#app.setState({ defTest: this.test });
  }

  stopTest() {
    this.#token = null;
    this.#playing.forEach(release);
    this.#playing = [];
    // The program records to the end, and no second test may start until then.
    if (this.test.phase !== 'recording') this.#setTest({ phase: null });
  }

  async startTest() {
    if (BUSY_LABELS[this.test.phase]) return;
    this.stopTest();
    const token = {};
    this.#token = token;
    this.#pieces.clear();
    this.#setTest({ phase: 'recording', tracks: [], error: '' });
    try {
      const opened = await this.#app.backend.filtersTestRecord(TEST_SECONDS);
      this.#setTest({ phase: null, tracks: TRACKS.filter((track) => opened[track]) });
      if (this.#token === token) await this.hear(true);
    } catch (error) {
      this.#setTest({ phase: null, error: errorText(error, 300) });
    }
  }

  /** Plays all tracks of the test together. */
  async hear(withFilters) {
    this.stopTest();
    const token = {};
    this.#token = token;
    this.#setTest({ phase: 'loading', withFilters, error: '' });
    try {
      const paths = [];
      // One after another: a newer preview cancels the older.
      for (const track of this.test.tracks) {
        const [filtered, plain] = [await this.#piece(track, this.filters.chainOf(track)), await this.#piece(track, [])];
        if (this.#token !== token) return;
        paths.push(withFilters ? filtered : plain);
      }
      this.#play(paths.filter(Boolean), token);
    } catch (error) {
      if (this.#token === token) this.#setTest({ phase: null, error: errorText(error, 300) });
    }
  }

  async #piece(track, chain) {
    const name = JSON.stringify([track, chain]);
    if (this.#pieces.has(name)) return this.#pieces.get(name);
    if (this.#pieces.size >= 6) this.#pieces.clear();
    const { path, error, id } = await this.#app.backend.audioFiltersPreview(DEFAULTS_KEY, track, chain, 0);
    if (error) {
      this.filters.fail(id, error);
      throw new Error(error);
    }
    if (path) this.#pieces.set(name, path);
    return path;
  }

  #play(paths, token) {
    const over = () => this.#token === token && this.stopTest();
    this.#playing = paths.map((path) => Object.assign(new Audio(this.#app.backend.fileSrc(path)), { onended: over, onerror: over }));
    this.#playing.forEach((audio) => audio.play().catch(over));
    this.#setTest({ phase: paths.length ? 'playing' : null });
  }

  vals() {
    const { phase, tracks, withFilters, error } = this.test;
    const busy = !!BUSY_LABELS[phase];
    const mode = (label, filtered) => ({ key: label, label, on: withFilters === filtered, disabled: busy, onClick: () => !busy && this.hear(filtered) });
    return {
      test: { label: BUSY_LABELS[phase] || 'Проверить', disabled: busy, onClick: () => this.startTest(), hint: error || HINT, bad: !!error },
      modes: tracks.length ? [mode('С фильтрами', true), mode('Без фильтров', false)] : [],
    };
  }
}
