// The main window's page: one component owns the state, offers every action and draws the frame.
import { ai } from './app/ai.js';
import { aiEdit } from './app/ai-edit.js';
import { aiModels } from './app/ai-models.js';
import { aiServices } from './app/ai-services.js';
import { calls } from './app/calls.js';
import { find } from './app/find.js';
import { frame, renderResizeHandles } from './app/frame.js';
import { history } from './app/history.js';
import { historyLines } from './app/history-lines.js';
import { hotkeys } from './app/hotkeys.js';
import { media } from './app/media.js';
import { monitors } from './app/monitors.js';
import { navigation, placeOf } from './app/navigation.js';
import { popups } from './app/popups.js';
import { prompts } from './app/prompts.js';
import { reading } from './app/reading.js';
import { rows } from './app/rows.js';
import { saving } from './app/saving.js';
import { settings } from './app/settings.js';
import { speakers } from './app/speakers.js';
import { steps } from './app/steps.js';
import { transcript } from './app/transcript.js';
import { video } from './app/video.js';
import { wizard } from './app/wizard.js';
import { renderFilters } from './audio-filters.js';
import { Backend } from './backend.js';
import { copyAsText } from './copied-text.js';
import { keepKeysInOrder } from './late-keys.js';
import { readNewsOut } from './live-regions.js';
import { setTimecodeHandler } from './md.js';
import { addMethods } from './methods.js';
import { Player } from './player.js';
import { renewFocusedControls } from './renewed-controls.js';
import { renderAiSetup } from './screens/ai-setup.js';
import { renderHistory } from './screens/history.js';
import { renderHome } from './screens/home.js';
import { renderJob } from './screens/job.js';
import { renderOnboarding } from './screens/onboarding.js';
import { renderPeople } from './screens/people.js';
import { renderSettings } from './screens/settings.js';
import { AuroraCanvas } from './shader.js';
import {
  renderAnchoredPop, renderBug, renderCallsPicker, renderConfirm, renderDropOverlay, renderHeader, renderIconPicker,
  renderNav, renderPatchnotes, renderPermissions, renderToasts, renderVideoPlayer, screenName,
} from './shell.js';
import { INITIAL_STATE } from './state.js';
import { Component, IS_NATIVE, NATIVE_TITLEBAR, createRef, html, render } from './util.js';
import { buildVals } from './vals.js';
import { VideoDefaults } from './video-defaults.js';
import { VideoEditor } from './video-editor.js';
import { tellFocusOfWindow } from './window-focus.js';

const ACTIONS = [
  frame, navigation, rows, popups, saving, history, historyLines, steps, transcript, speakers, reading, find, media, settings, hotkeys,
  calls, monitors, wizard, ai, aiEdit, aiModels, aiServices, prompts, video,
];

const REFS = ['panelRef', 'glowRef', 'frameRef', 'screenRef', 'transcriptScrollRef', 'findInputRef', 'historySearchRef',
  'aiStreamRef', 'thinkRef', 'aiClockRef', 'aiStepClockRef'];

class App extends Component {
  constructor(props) {
    super(props);
    this.state = { ...INITIAL_STATE };
    this.jobSidebarTab = 'speakers';
    this.backend = new Backend(this, props.program);
    this.player = new Player(this);
    this.videoEd = new VideoEditor(this);
    this.videoDefaults = new VideoDefaults(this);
    this.defFilters = this.videoDefaults.filters;
    for (const name of REFS) this[name] = createRef();
    addMethods(this, ACTIONS);
    Object.assign(this, {
      // saving
      _historyVersions: new Map(), _textPersistTimers: new Map(), _fieldWrites: new Map(), _steps: new Map(),
      _runningWrites: new Set(), _closingRequest: null,
      // drawing
      _shownPrograms: new Set(),
      // reading
      _autoScrollTop: -1, _stickBottom: true,
      // levels
      _micOn: false, _audioMicOn: false, _micListShown: false,
      _rows: [], _rowsOver: [], _typed: {}, _buttons: 0, _pressed: {}, _stoppedAt: 0,
      // AI runs
      _aiGen: 0,
      // notices that came while the user was elsewhere
      _unseen: [],
    });
    this.listeners = [
      [window, 'keydown', this.onGlobalKey],
      ...['mousedown', 'click'].map((event) => [window, event, this.ignoreOldClick, true]),
      [window, 'keydown', this.noteWork, true],
      [window, 'pointerdown', this.noteWork, true],
      ...['pointermove', 'pointerup', 'pointercancel'].map((event) => [window, event, this.notePointer, true]),
      ...['focus', 'blur'].map((event) => [window, event, this.noteUser]),
      [document, 'visibilitychange', this.noteUser],
      [window, 'resize', this.onWindowResize],
      // Text dragged inside the page must not look like a file to drop.
      [document, 'dragstart', (e) => e.preventDefault()],
      [document, 'mousemove', this.onPanelGlow],
      [document, 'mouseover', this.onNameHover],
      [document, 'focusin', this.onFocus],
      [document, 'fullscreenchange', this.focusShownScreen],
      [document, 'focusout', this.onFieldLeft],
      [document, 'change', this.onFieldLeft],
      [document, 'input', ({ target }) => { this._typed = { target, at: Date.now() }; }],
    ];
  }

  // ---- state -------------------------------------------------------------------------------

  setState(update, done) {
    super.setState((state) => {
      const patch = typeof update === 'function' ? update(state) : update;
      if (patch) this._mustDraw = true;
      return patch;
    }, done);
  }

  /** Changes the state without drawing: what is being typed stands in its field already. */
  patchQuietly(update, done) {
    super.setState(update, done);
  }

  shouldComponentUpdate() {
    const mustDraw = this._mustDraw;
    this._mustDraw = false;
    return mustDraw;
  }

  /** Resolves when every update so far is part of `state`. */
  stateApplied() {
    return new Promise((resolve) => { this.patchQuietly({}, resolve); });
  }

  // ---- life --------------------------------------------------------------------------------

  componentDidMount() {
    this.listeners.forEach(([target, event, handler, capture]) => target.addEventListener(event, handler, capture));
    setTimecodeHandler(this.seekToSeconds, () => this.activeJob()?.durationSec);
    this.watchPlayer();
    readNewsOut();
    if (IS_NATIVE) keepKeysInOrder();
    copyAsText();
    renewFocusedControls();
    tellFocusOfWindow();
    setInterval(this.followDay, 60_000);
    this.backend.attach();
    if (NATIVE_TITLEBAR) this.watchFullscreen();
  }

  componentDidUpdate() {
    this.backend.ensureIcons([...this._shownPrograms]);
    this.syncAudioMic();
    this.syncChatMic();
    this.syncPlayer();
    this.videoEd.sync();
    this.videoDefaults.sync();
    const { activeJobId } = this.state;
    const place = placeOf(this.state);
    // The button of an open list is gone with its place.
    const isOther = this._place !== undefined && this._place !== place;
    if (isOther) this.closeAnchored();
    if (isOther && this.state.dictationCapture) this.cancelHotkeyCapture();
    if (isOther || this._hadFocus) this.focusShownScreen(); // at the start the focus is nowhere, and Tab begins at the title bar
    this._place = place;
    this.watchTranscriptScroll();
    if (this._shownJobId !== activeJobId) {
      this._shownJobId = activeJobId;
      this._lastStreamStatus = null;
      this.startFollowing();
    }
    const row = this.activeJob();
    if (!row) return;
    this.followRecognition(row);
    this.centreSpokenLine(row);
    this.repaintAnswer();
  }

  componentWillUnmount() {
    this.listeners.forEach(([target, event, handler, capture]) => target.removeEventListener(event, handler, capture));
    this._scrollEl?.removeEventListener('scroll', this.onTranscriptScroll);
    this.stopMicMonitor();
    clearTimeout(this._drawTimer);
  }

  // ---- drawing -----------------------------------------------------------------------------

  render() {
    const v = buildVals(this);
    this.vals = v;
    const { closing, bgAnimated, onboardingOpen, aiRunning } = this.state;
    const still = !bgAnimated;
    return html`<div style=${v.outerStyle} data-screen-label="Korvel">
      <div class="frame" ref=${this.frameRef} style=${{ ...v.frameStyle, opacity: closing ? 0.5 : 1 }} onClick=${this.closePops}
        inert=${closing ? true : undefined} aria-busy=${closing ? true : undefined}>
        <${AuroraCanvas} key=${still ? 'still' : 'live'} still=${still} paused=${v.activeJobsCount > 0 || aiRunning} />
        <div class="veil"></div>
        ${!IS_NATIVE && renderResizeHandles(this)}
        ${renderHeader(this, v)}
        ${renderVideoPlayer(this, v)}
        ${renderPatchnotes(this, v)}
        ${renderBug(this, v)}
        ${renderAnchoredPop(this, v)}
        ${renderIconPicker(this, v)}
        ${renderConfirm(this, v)}
        ${renderCallsPicker(this, v)}
        ${renderFilters(this, v)}
        ${renderPermissions(this, v)}
        ${!onboardingOpen && renderDropOverlay(v)}
        ${renderAiSetup(this, v)}
        ${renderOnboarding(this, v)}
        ${renderToasts(v)}
        <div class="body" style=${onboardingOpen ? { visibility: 'hidden' } : undefined}>
          ${renderNav(this, v)}
          <main class=${v.screenClass} ref=${this.screenRef} tabIndex="-1">
            <div class="sr" key=${`at ${screenName(this, v)}`} role="region" aria-label=${screenName(this, v)} tabIndex="-1"></div>
            ${renderHome(this, v)}
            ${renderSettings(this, v)}
            ${renderJob(this, v)}
            ${renderHistory(this, v)}
            ${renderPeople(this, v)}
          </main>
        </div>
      </div>
    </div>`;
  }
}

const program = IS_NATIVE ? window.korvel : (await import('./demo/program.js')).standIn;
render(html`<${App} program=${program} />`, document.getElementById('app'));
