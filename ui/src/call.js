// The call badge: the offer to record, the running recording, its saving and its summary, and the countdown
// before a screen recording. Events change the state, draw() shows it; the back end sets the window's size.
import { VIDEO_STANDS, cardOf, isDisproved, sizeText, voicesText } from './call-texts.js';
import { enableDrag } from './drag.js';
import { nbsp } from './ds.js';
import { clockLabel, errorText } from './format.js';
import { IS_NATIVE, invoke, invokeQuietly, listen } from './native.js';
import { $, levelShower } from './small-window.js';
import { comboLabel } from './util.js';

const MAX_LINES = 400;
const SUMMARY_MS = 12000;
const LONG_TEXT = 80;
const LONGEST_ERROR = 180;
const LINE_HEIGHT = 56;
const RING_LENGTH = 2 * Math.PI * 12;

const card = $('card');
const showLevel = levelShower(card.querySelector('.level'));

// view: "none", "ask", "idle" (a call that nobody is asked about), "recording", "saving" or "saved".
const fresh = (view, more = {}) => ({
  view, app: '', video: false, region: false, mic: true, muted: false, paused: false, open: false, voices: 0, bytes: 0,
  elapsed: 0, warning: null, textSaved: false, summary: null, ...more,
});
let state = fresh('none');
let countdown = null;   // lies over any view
const timers = {};

function after(name, ms, work) {
  clearTimeout(timers[name]);
  timers[name] = work && setTimeout(work, ms);
}

// The badge is often the only window that is open, so a refusal shows in it.
async function send(command, args) {
  try {
    await invoke(command, args);
  } catch (error) {
    change({ warning: { kind: 'command', text: errorText(error, LONGEST_ERROR) || 'Команда не выполнилась' } });
  }
}

let acting = false;

/** Clicks are ignored while one is being answered: a double click starts one recording. */
async function act(work) {
  if (acting) return;
  acting = true;
  await work();
  acting = false;
}

/** The next call may have been offered meanwhile: that question isn't answered with it. */
const dismissSummary = () => send('calls_dismiss', { summary: true });

// ---- drawing ---------------------------------------------------------------------------------

const ACTIONS = {
  video: ['Звук и видео', () => send('calls_start_video')],
  sound: ['Только звук', () => send('calls_start', { appName: state.app })],
  record: ['Записать', () => send('calls_start', { appName: state.app })],
  open: ['Открыть', () => send('open_history')],
  hide: ['Скрыть', () => (state.view === 'saved' ? dismissSummary() : send('calls_dismiss'))],
};

function element(tag, className, ...content) {
  const made = Object.assign(document.createElement(tag), { className });
  made.append(...content);
  return made;
}

function refusals() {
  const split = $('refusals').content.firstElementChild.cloneNode(true);
  const [decline, more, menu] = split.children;
  decline.onclick = () => send('calls_dismiss');
  more.onclick = (e) => {
    e.stopPropagation();
    menu.hidden = !menu.hidden;
  };
  for (const item of menu.children) item.onclick = () => send('calls_snooze', { period: item.value });
  return split;
}

function drawActions(names) {
  const actions = $('actions');
  if (actions.dataset.names === names.join()) return;
  actions.dataset.names = names.join();
  actions.replaceChildren(...names.map((name, index) => {
    if (name === 'refusals') return refusals();
    const [text, work] = ACTIONS[name];
    const button = element('button', index === 0 && names.length > 1 ? 'btn primary' : 'btn', text);
    return Object.assign(button, { onclick: () => act(work) });
  }));
}

function label(id, text) {
  $(id).title = text;
  $(id).setAttribute('aria-label', text);
}

function drawRecording() {
  $('timer').textContent = clockLabel(state.elapsed * 1000);
  $('voices').textContent = state.video ? '' : voicesText(state.voices);
  if ($('title').scrollWidth > $('title').clientWidth) $('voices').textContent = '';  // whose call it is counts for more
  $('size').textContent = state.video ? sizeText(state.bytes) : '';
  $('mic').classList.toggle('off', !state.mic || state.muted);
  label('mic', state.mic && !state.muted ? 'Микрофон пишется' : 'Микрофон выключен — ваш голос в запись не попадает');
  label('pause', state.paused ? 'Продолжить запись' : 'Пауза');
  label('expand', state.open ? 'Свернуть текст' : 'Показать текст разговора');
}

function draw() {
  const { title, line, actions, warned } = countdown ? { title: countdown.title, line: '', actions: [] } : cardOf(state);
  const recording = !countdown && state.view === 'recording';
  const classes = {
    on: !!countdown || state.view !== 'none',
    counting: !!countdown,
    'rec-on': recording,
    compact: !!countdown || (recording && !warned && !state.open),
    open: recording && state.open,
    paused: recording && state.paused,
    region: countdown ? !!countdown.region : recording && state.region,
    saving: !countdown && state.view === 'saving',
    warned: !!warned,
    long: line.length > LONG_TEXT,
  };
  for (const [name, on] of Object.entries(classes)) card.classList.toggle(name, on);
  card.title = recording && state.region ? 'Потяните — область поедет следом' : '';
  $('title').textContent = title;
  $('line').textContent = nbsp(line);
  drawActions(actions);
  drawRecording();
}

function change(members) {
  Object.assign(state, members);
  draw();
}

function show(view, members) {
  after('summary');
  after('clock');
  state = fresh(view, members);
  draw();
}

function addLine({ side, text }) {
  const script = $('script');
  const followed = script.scrollHeight - script.scrollTop - script.clientHeight < 24;
  const mine = side === 'me';
  script.append(element('p', mine ? 'me' : 'them', element('b', '', mine ? 'Вы: ' : 'Собеседник: '), text));
  if (script.childElementCount > MAX_LINES) script.firstElementChild.remove();
  if (followed) script.scrollTop = script.scrollHeight;
}

// ---- the views -------------------------------------------------------------------------------

// The back end's news come a little more often than once a second and put the clock right.
function runClock(elapsed) {
  change({ elapsed });
  after('clock', 1000, state.paused ? null : () => runClock(state.elapsed + 1));
}

function showRecording({ app, mode, mic, paused = false, elapsed_sec: elapsed = 0, video_bytes: bytes = 0, note }) {
  countdown = null;
  show('recording', {
    app, video: mode !== 'audio', region: mode === 'region', mic: mic !== false, paused, bytes, warning: note,
  });
  runClock(elapsed);
}

// Why a recording had to stop stays in sight until its summary goes.
const lastWords = () => (state.warning?.kind === 'disk_full' ? state.warning : null);

/** The badge never has the keyboard: who doesn't see it hears of what must not be missed. */
const say = (text) => invokeQuietly('say', { text });

async function offer(app) {
  show('ask', { app });
  const offered = state;
  const keys = await invokeQuietly('dictation_status');
  if (state !== offered) return;
  change({ key: keys?.failures.record_sound ? '' : comboLabel(keys?.hotkeys.record_sound) });
  const { title, line } = cardOf(state);
  say(`${title}. ${line}${state.key ? '' : ' Клавишу для этого можно назначить в настройках.'}`);
}

function showSummary(summary) {
  show('saved', { summary, warning: lastWords() });
  hideSummaryLater();
}

function hideSummaryLater() {
  const waitsForUser = countdown || state.warning || state.summary.error;
  // It would lie over the editor, which already shows the video.
  after('summary', state.summary.in_editor ? 0 : SUMMARY_MS, waitsForUser ? null : dismissSummary);
}

function startCountdown({ left_ms: left, total_ms: total = 3000, title, region }) {
  const own = { end: performance.now() + Math.max(0, left), title, region };
  countdown = own;
  after('summary');
  closeMenus();
  draw();
  (function frame() {
    if (countdown !== own) return;
    const rest = Math.max(0, own.end - performance.now());
    const arc = document.querySelector('#ring .left').style;
    arc.strokeDashoffset = RING_LENGTH * (1 - rest / Math.max(1, total));
    arc.visibility = rest > 0 ? '' : 'hidden';
    $('count').textContent = rest > 0 ? Math.ceil(rest / 1000) : '';
    if (rest > 0) requestAnimationFrame(frame);
  })();
}

function endCountdown({ keep }) {
  if (!countdown) return;
  countdown = null;
  if (!keep) return show('none');
  if (state.view === 'saved') hideSummaryLater();
  return draw();
}

function showStatus(status) {
  if (status.recording) return showRecording(status);
  if (status.saved) showSummary(status.saved);
  else if (status.saving) show('saving');
  else if (status.detected) offer(status.app);
  else show('idle', { app: status.app });
  return status.countdown && startCountdown(status.countdown);
}

function closeMenus() {
  for (const menu of document.querySelectorAll('.menu')) menu.hidden = true;
}

// ---- events ----------------------------------------------------------------------------------

function dropWarning() {
  change({ warning: null });
  if (!state.open) send('call_set_expanded', { expanded: false });
}

const during = (view, handler) => (payload) => state.view === view && handler(payload);

const EVENTS = {
  'countdown:start': startCountdown,
  'countdown:end': endCountdown,
  'call:detected': ({ app, ask }) => state.view !== 'recording' && (ask ? offer(app) : show('idle', { app })),
  'call:started'(recording) {
    $('script').replaceChildren();
    showRecording(recording);
  },
  'call:mic_level': during('recording', ({ level }) => showLevel(level)),
  'call:state': during('recording', ({ elapsed_sec: elapsed, video_bytes: bytes, voices, muted = false }) => {
    change({ bytes, voices, muted });
    if (elapsed > state.elapsed || elapsed < state.elapsed - 1) runClock(elapsed);
  }),
  'call:paused': during('recording', ({ paused, elapsed_sec: elapsed }) => {
    change({ paused });
    runClock(elapsed ?? state.elapsed);
    say(paused ? 'Запись на паузе' : 'Запись идёт дальше');
  }),
  'call:line': during('recording', (line) => {
    addLine(line);
    if (state.warning && isDisproved(state.warning.kind, line.side)) dropWarning();
  }),
  'call:video': during('recording', () => VIDEO_STANDS.includes(state.warning?.kind) && dropWarning()),
  'call:warning': during('recording', ({ kind, text }) => {
    change({ open: false, warning: { kind, text: text || 'Собеседника не слышно.' } });
    say(state.warning.text);
  }),
  'call:stopping': () => show('saving', { video: state.video, warning: lastWords() }),
  'call:text_saved': during('saving', ({ video, lines }) => change({ textSaved: video && lines > 0 })),
  'call:saved': showSummary,
  'call:error': ({ message }) => state.view !== 'recording' && showSummary({ error: message }),
};

$('stop').onclick = () => send('calls_stop');
// The second half of a double click would have the recording go on.
$('pause').onclick = ({ detail }) => detail < 2 && send('calls_set_paused', { paused: !state.paused });
$('cancel').onclick = () => send('capture_countdown_cancel');
// A warning has been read once the text is opened over it.
$('expand').onclick = () => {
  change({ open: !state.open, warning: null });
  $('script').scrollTop = $('script').scrollHeight;
  send('call_set_expanded', { expanded: state.open });
};
document.addEventListener('click', closeMenus);
enableDrag(card, LINE_HEIGHT);

// The window outlives its calls, but its first one began before the page was there. News that overtake the
// answer make it stale: then it is asked for again.
async function load() {
  let news = 0;
  const counted = (name, handler) => (payload) => {
    if (!['call:mic_level', 'call:state'].includes(name)) news += 1;
    handler(payload);
  };
  await listen(Object.fromEntries(Object.entries(EVENTS).map(([name, handler]) => [name, counted(name, handler)])));
  for (let known = -1; known !== news;) {
    known = news;
    const status = await invoke('calls_status').catch(() => ({}));
    if (known === news) showStatus(status);
  }
}

if (IS_NATIVE) load();
else show('ask', { app: 'Discord' });
