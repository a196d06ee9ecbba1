// Which screen is open, where "back" leads, and the window's buttons.
import { focusQuietly, isReachable, reachableIn } from '../dialog.js';
import { invoke } from '../native.js';

const WRITING_MS = 10000;  // who pauses for longer has finished
const FREE_AGAIN_MS = 500;
const SLOW_DOUBLE_CLICK_MS = 700;  // desktops take 400 for one, many people more
const LISTS = ['home', 'history'];  // where one waits for a record

/** Also for a moment while Tab leads from a changed field to the next control. */
const isFocusLost = () => (document.activeElement === document.body || document.activeElement?.closest('[hidden], [inert], :disabled'))
  && !document.querySelector('.popup');

/**
 * The lines of lists: records, known voices, speakers of a record; a number between its buttons, which rest at its ends; a
 * search and a question, whose buttons need words; and the buttons over a picture, which can't have the focus while it fills
 * the screen.
 */
const ROWS = '.hrow, .person, .spk, .stepper, .search, .ssearch, .composer, .vid .over';
/** Where the focus was, for when that goes. */
export const NOWHERE = { _focusedPanel: null, _rowsNear: [], _rowsAfter: null, _renamedTo: null };

/** The part of the window that an open list belongs to. */
export const placeOf = ({ screen, settingsPage, activeJobId }) => (
  `${screen}/${{ settings: settingsPage, job: activeJobId }[screen] ?? ''}`);

export const navigation = {
  goHome() { this.setState({ screen: 'home' }); },
  goHistory() { this.setState({ screen: 'history' }); },
  goPeople() {
    this.setState({ screen: 'people' });
    this.backend.refreshSpeakers();
  },

  openHistoryJob(id) {
    return () => {
      this.jobSidebarTab = 'speakers';
      this.setState((state) => ({
        // From record to record the earlier way back stays.
        jobBackTo: (state.screen === 'job' ? state.jobBackTo : state.screen) || 'history',
        screen: 'job',
        activeJobId: id,
        openings: state.openings + (state.activeJobId !== id),
      }));
    };
  },

  /**
   * The focus must not stay in a screen that is hidden, nor go with a button that the press has removed: Tab would find no way
   * on from there, and a screen reader would fall silent. An open list hears the keys even so.
   */
  focusShownScreen() {
    if (isFocusLost()) setTimeout(() => isFocusLost() && this.focusNearby());
  },

  focusNearby() {
    const panel = this._focusedPanel?.querySelector('[role="tabpanel"], .spage');
    const renamed = [...document.querySelectorAll('.person')].find((row) => row.querySelector('.nm')?.title === this._renamedTo);
    // With the last record of a day or group that goes, too, and what stays of it is drawn anew: the place in the list is left.
    const { list, count } = this._rowsAfter || {};
    const after = list && [...list.querySelectorAll(ROWS)].at(-count || -1);
    const inRow = [renamed, ...this._rowsNear, after].map((row) => row && reachableIn(row)[0]);
    const tool = document.querySelector('.ve-tools button:not(:disabled)');  // the editor's panel rests while one crops
    // A screen reader would read an old name of what stays, so each screen has a start of its own.
    const start = this.screenRef.current.firstChild;
    const inFilm = this._film && reachableIn(this._film)[0];  // it has filled the screen
    focusQuietly(document.querySelector('.wiz') || [inFilm, ...inRow, panel, tool].find((place) => place && isReachable(place)) || start);
  },

  /** A dialog leaves the place known that it was opened from. */
  onFocus({ target }) {
    this._hadFocus = true;
    this._film = target.closest('.miniplayer');
    if (target.closest('.titlebar, .rail')) Object.assign(this, NOWHERE);
    if (!this.screenRef.current?.contains(target)) return;
    // The panel lists the blocks of the editor's lanes, too.
    this._focusedPanel = target.closest('.side, .spanel') || (target.closest('.tl-block') && document.querySelector('.side'));
    // The button that loads more records goes while it does, and they follow the last one.
    const row = target.closest(ROWS) || [...target.closest('.more')?.parentElement.querySelectorAll(ROWS) || []].at(-1);
    this._renamedTo = null;
    this._rowsNear = row ? [row, row.nextElementSibling, row.previousElementSibling] : [];
    const list = row?.closest('.rows');
    const rows = list && [...list.querySelectorAll(ROWS)];
    this._rowsAfter = list && { list, count: rows.length - 1 - rows.indexOf(row) };
  },

  /** He writes, drags, chooses in a list or a dialog, or watches in full screen: the next key or click is meant for that. */
  isAtWork() {
    const { target, at } = this._typed;
    const isWriting = document.activeElement === target && !!(target.value ?? target.textContent) && Date.now() - at < WRITING_MS;
    return isWriting || this._buttons > 0 || !!document.fullscreenElement || !!document.querySelector('.popup, [aria-modal="true"]');
  },

  /** A record that comes by itself leaves the screen to who is at work or listens, or has turned to something else since then. */
  keepsScreen(id, since) {
    const { screen, activeJobId } = this.state;
    const isElsewhere = screen === 'job' ? activeJobId !== id : !LISTS.includes(screen);
    return this.isAtWork() || this.player.playing || (isElsewhere && this._workedAt > since);
  },

  /** For dialogs that nobody has just asked for. */
  whenFree(open) {
    if (this.isAtWork()) setTimeout(() => this.whenFree(open), FREE_AGAIN_MS);
    else open();
  },

  noteWork({ buttons = 0 }) {
    this._buttons = buttons;
    this._workedAt = Date.now();
  },
  notePointer({ buttons }) { this._buttons = buttons; },

  /**
   * The first of two clicks has led to another screen, taken its button away, or given it another meaning: the second one isn't
   * for what lies there now. Who clicks on and on, or waits for a wizard's next step to show, means each step.
   */
  ignoreOldClick(e) {
    const { screen, callsRecording, onbStep, aiSetupStep } = this.state;
    const step = onbStep + aiSetupStep;
    if (e.type === 'mousedown') {
      const { at, x, y, first } = this._pressed;
      const isNear = Math.hypot(e.clientX - x, e.clientY - y) < 5;
      this._isSecondClick = !!first && (e.detail > 1 || (isNear && e.timeStamp - at < SLOW_DOUBLE_CLICK_MS));
      const now = { screen, callsRecording, step, button: e.target.closest('button') };
      this._pressed = { at: e.timeStamp, x: e.clientX, y: e.clientY, first: this._isSecondClick ? first : now };
    }
    if (!this._isSecondClick || !e.detail) return;
    const { first } = this._pressed;
    const isElsewhere = first.screen !== screen && this.screenRef.current.contains(e.target);
    const isGone = first.step !== step || (!!first.button && !isReachable(first.button));
    if (!isElsewhere && first.callsRecording === callsRecording && !(e.detail === 2 && isGone)) return;
    e.preventDefault();  // it would select a word, and the next key replace it
    e.stopPropagation();
  },

  goBackFromJob() {
    this.setState((state) => ({ screen: state.jobBackTo || 'home' }));
  },

  openCallRecord() {
    const call = this.state.jobs.find((row) => row.kind === 'call' && (row.recording || row.status === 'recording'));
    if (call) this.openHistoryJob(call.id)();
    else this.addInfo('Записи созвона нет в списке');
  },

  setJobTab(tab) {
    this.jobSidebarTab = tab;
    this.forceUpdate();
  },

  // ---- settings ----------------------------------------------------------------------------

  goSettings() {
    this.setState({ screen: 'settings', settingsBackTo: null });
  },

  goSettingsModels() {
    const settingsPage = this.aiProvider() === 'ollama' ? 'models' : 'cloud';
    this.setState({ screen: 'settings', settingsPage, settingsBackTo: null });
    this.backend.loadOllamaCatalog();
    if (settingsPage === 'models') this.wakeOllama();
  },

  goSettingsSpeakers() {
    this.openSettingsFrom('speakers');
  },

  goSettingsPage(page) {
    this.openSettingsFrom(page);
    this.loadSettingsPage(page);
  },

  openSettingsFrom(settingsPage) {
    this.setState((state) => ({
      screen: 'settings',
      settingsPage,
      settingsBackTo: state.screen === 'job' && state.activeJobId !== null
        ? { screen: 'job', jobId: state.activeJobId } : null,
    }));
  },

  goBackFromSettings() {
    this.setState(({ settingsBackTo: back, activeJobId, jobs }) => {
      const screen = typeof back === 'string' ? back : back?.screen;
      // The record may have got a new id, or gone, while the settings were open.
      const jobId = [back?.jobId, activeJobId].find((id) => jobs.some((row) => row.id === id)) ?? null;
      const lost = !screen || (screen === 'job' && jobId === null);
      return { settingsBackTo: null, ...(lost ? { screen: 'home' } : { screen, activeJobId: jobId }) };
    });
  },

  selectSettingsPage(page) {
    this.setState({ settingsPage: page });
    this.loadSettingsPage(page);
  },

  /** What a settings page shows is read when the page opens. */
  loadSettingsPage(page) {
    const loads = {
      audio: () => this.backend.loadRecording(),  // quick recording changes what the filters' switch means
      recording: () => this.backend.loadRecording(),
      models: () => {
        this.backend.loadOllamaCatalog();
        if (this.aiProvider() === 'ollama') this.wakeOllama();
        this.refreshAiFit();
      },
      cloud: () => this.refreshAiBalance(),
      storage: () => this.openStorage(),
    };
    if (Object.hasOwn(loads, page)) loads[page]();
  },

  // ---- window ------------------------------------------------------------------------------

  windowMinimize() { return invoke('window_minimize'); },
  windowToggleMaximize() { return invoke('window_toggle_maximize'); },
  windowClose() { return invoke('window_close'); },
  quit() { return invoke('quit_app'); },
};
