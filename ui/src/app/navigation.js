// Which screen is open, where "back" leads, and the window's buttons.
import { focusQuietly, isReachable, reachableIn } from '../dialog.js';
import { runsHere } from '../language-models.js';
import { invoke } from '../native.js';

const WRITING_MS = 10000;  // who pauses for longer has finished
const FREE_AGAIN_MS = 500;
const LOOKS_ON_MS = 60_000;  // from the window beside it, where he turns up his microphone say
const SLOW_DOUBLE_CLICK_MS = 700;  // desktops take 400 for one, many people more
const LISTS = ['home', 'history'];  // where one waits for a record

/** Also for a moment while Tab leads from a changed field to the next control. */
const isFocusLost = () => (document.activeElement === document.body || document.activeElement?.closest('[hidden], [inert], :disabled'))
  && !document.querySelector('.popup');

/**
 * What holds controls that belong together says what it is (`data-row`): a line of a list, a field with its buttons, a panel. Of
 * each around the element: the screen it stands in, and those of its kind behind it.
 */
function rowsAround(element) {
  const row = element?.closest('[data-row]');
  if (!row) return [];
  const screen = row.closest('main > *') || row.parentElement;
  const place = { row, screen, kind: `[data-row="${row.dataset.row}"]` };
  const all = [...screen.querySelectorAll(place.kind)];
  return [{ ...place, behind: all.slice(all.indexOf(row) + 1) }, ...rowsAround(row.parentElement)];
}

/** The part of a row that takes the focus as a whole, else its first control. */
const entryOf = (row) => [...row.querySelectorAll('[tabindex="-1"]:not(button)')].find(isReachable) || reachableIn(row)[0];

/**
 * In the row itself, else in the next one of its kind, else in the one before. The next ones may have been drawn anew: their
 * places count from the first one behind them that is still there, or from the end.
 */
function entryNear({ row, screen, kind, behind }) {
  const all = [...screen.querySelectorAll(kind)];
  const anew = behind.findIndex((one) => all.includes(one));
  const next = anew < 0 ? all.length - behind.length : all.indexOf(behind[anew]) - anew;
  const at = all.includes(row) ? all.indexOf(row) : Math.max(next, 0);
  const nearest = [...all.slice(at), ...all.slice(0, at).reverse()].find(entryOf);
  return nearest && entryOf(nearest);
}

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
   * on from there, and a screen reader would fall silent. An open list hears the keys even so. Nor does what is selected there
   * stay so: Ctrl+C would put it in the place of what was copied before.
   */
  focusShownScreen() {
    const selection = window.getSelection();
    if (selection.anchorNode?.parentElement?.closest('[hidden]')) selection.removeAllRanges();
    if (isFocusLost()) setTimeout(() => isFocusLost() && this.focusNearby());
  },

  focusNearby() {
    const near = [...this._rowsOver, ...this._rows].map(entryNear).find(Boolean);
    // A screen reader would read an old name of what stays, so each screen has a start of its own.
    focusQuietly(document.querySelector('.wiz') || near || this.screenRef.current.firstChild);
  },

  /** What lies over the screen, a dialog say, leaves the place known that it was opened from. */
  onFocus({ target }) {
    this._hadFocus = true;
    const isOver = !target.closest('.titlebar, .body');
    this._rowsOver = isOver ? rowsAround(target) : [];
    if (!isOver) this._rows = rowsAround(target);
  },

  /** What has just got this name may have another place in its list. */
  followRow(name) {
    const renamed = [...document.querySelectorAll('[data-row] .nm')].find((each) => each.textContent === name && isReachable(each));
    if (renamed) this._rows = rowsAround(renamed);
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
  notePointer({ buttons }) {
    this._buttons = buttons;
    if (!document.hasFocus()) this.noteUser();
  },

  /**
   * The user comes to this window or leaves it, or points at it from another one. Whether that covers it nobody knows:
   * `document.hidden` is true only for a minimised window.
   */
  noteUser() {
    const isLeft = document.hidden;
    clearTimeout(this._leaving);
    if (isLeft !== this.state.isLeft) this.setState({ isLeft });
    if (isLeft) return;
    this._unseen.splice(0).forEach((leaveLater) => leaveLater());
    if (!document.hasFocus()) this._leaving = setTimeout(() => this.setState({ isLeft: true }), LOOKS_ON_MS);
  },

  /** A window that stays open over night calls the days anew. */
  followDay() {
    const today = new Date().toDateString();
    if (today !== this.state.today) this.setState({ today });
  },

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
    if (this.state.settingsPage === 'watch') this.backend.loadWatchProblem();  // its disk may have been unplugged meanwhile
  },

  goSettingsModels() {
    const settingsPage = runsHere(this.state.ai, this.aiProvider()) ? 'models' : 'cloud';
    this.setState({ screen: 'settings', settingsPage, settingsBackTo: null });
    this.loadSettingsPage(settingsPage);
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
      watch: () => this.backend.loadWatchProblem(),
    };
    if (Object.hasOwn(loads, page)) loads[page]();
  },

  // ---- window ------------------------------------------------------------------------------

  windowMinimize() { return invoke('window_minimize'); },
  windowToggleMaximize() { return invoke('window_toggle_maximize'); },
  windowClose() { return invoke('window_close'); },
  quit() { return invoke('quit_app'); },
};
