// Language-model work on a record: summaries and the chat, and what its corrections (ai-edit.js) share. One run at a time;
// its generation number travels to the back end and back, so late events of an old run are dropped.
import { recordId } from '../backend/rows.js';
import { clockLabel, errorText } from '../format.js';
import { growingMarkdown } from '../md.js';
import { render } from '../util.js';

const STICK_PX = 40;
// Words may come faster than anybody reads: their drawing takes at most this share of the time.
const PAINT_SHARE = 0.05;
/** Where the processor draws the window, a picture costs far more than the words in it. */
const paintPause = () => (document.documentElement.classList.contains('plain-glass') ? 120 : 40);
const WAIT_TEXT = 'Дождитесь текущего ответа или остановите его';

export const IDLE = { aiRunning: false, aiPhase: '', aiPct: 0, aiNote: '' };
const newStep = (label) => ({ label, t0: Date.now(), t1: 0 });
const newStream = (key, kind) => ({ key, kind, text: '', think: '', markdown: growingMarkdown() });

export const ai = {
  // ---- modes and options -------------------------------------------------------------------

  setAiMode(mode) {
    const row = this.activeJob();
    if (!row) return;
    this.videoEd.closeList();
    this.updateJob(row.id, { aiMode: mode });
    this.setState({ aiTestResult: '' });
    if (mode === 'summary') this.refreshAiFit();
  },

  toggleAiOpt(name) { this.flipSwitch(name); },

  aiOptions() {
    const { state } = this;
    return {
      timestamps: state.aiOptTimestamps,
      speakers: state.aiOptSpeakers,
      sections: state.aiOptSections,
      bullets: state.aiOptBullets,
      actions: state.aiOptActions,
      key_only: false,
      lang: state.aiOptLang,
    };
  },

  pickAiPrompt(id) { this.setState({ aiPromptPick: id, aiOwnSummary: '' }); },

  promptTitle(id) { return this.state.ai?.prompts?.find((prompt) => prompt.id === id)?.title; },

  aiSummaryRequest(body) {
    if (body) return 'Конспект по моему описанию';
    const { ai: settings, aiPromptPick } = this.state;
    return `Конспект: ${this.promptTitle(aiPromptPick || settings?.default_prompt || 'summary') || 'краткое содержание'}`;
  },

  // ---- starting ----------------------------------------------------------------------------

  /** Everything a new run starts with; returns its generation. */
  beginAiRun(key, kind, request, gen = this._aiGen + 1) {
    this._aiStream = newStream(key, kind);
    this._stickAiBottom = true;
    this._aiGen = gen;
    this.setState({
      aiRunning: true, aiKind: kind, aiKey: key, aiPhase: kind === 'edit' ? 'edit' : 'start', aiPct: 0, aiNote: '',
      aiError: '', aiRequest: request, ...(kind === 'summary' && this.state.aiPiece?.key === key ? { aiPiece: null } : {}),
      ...(kind === 'edit' && { aiEditResult: null }),
    });
    if (kind !== 'edit') this.aiBeginSteps();
    return this._aiGen;
  },

  failAiRun(gen, key, error) {
    if (gen !== this._aiGen) return;
    this.aiEndSteps('error');
    this._aiStream = null;
    this.setState({ ...IDLE, aiError: errorText(error, 300), aiErrorKey: key });
  },

  /** A question may be a ready command; a summary may follow words of the user's own, an edit always does, under a title. */
  async startAi(kind, { promptId = '', body = '', title } = {}) {
    if (this.state.aiRunning) {
      this.addInfo(WAIT_TEXT);
      return;
    }
    const row = this.activeJob();
    const isChat = kind === 'chat';
    const question = isChat ? this.typedQuestion() : '';
    if (!row || (isChat && !question && !promptId)) return;
    const key = recordId(row);
    const { aiPromptPick } = this.state;
    const gen = this.beginAiRun(key, kind, isChat ? '' : title ?? this.aiSummaryRequest(body));
    if (isChat) {
      this._question = { key, typed: question, shown: question || this.promptTitle(promptId) || 'Промпт' };
      this.updateJob(key, { aiChatInput: '' });
    }
    try {
      // It reads the record and the settings from the disk.
      await Promise.all([this.flushHistoryEdits(row.id), this.backend.afterWrites(() => {})]);
      if (gen !== this._aiGen) return;
      if (isChat) await this.backend.aiChat(key, gen, question, promptId, this.aiOptions());
      else if (kind === 'edit') await this.backend.aiEditTranscript(key, gen, body);
      else await this.backend.aiSummarize(key, gen, aiPromptPick, this.aiOptions(), body);
    } catch (error) {
      this.failAiRun(gen, key, error);
    }
  },

  /** The program summarises by itself what has just been transcribed. A question that came a moment too late goes back. */
  followAi({ key, kind, gen }) {
    this.giveQuestionBack();
    this.beginAiRun(key, kind, 'Конспект по готовности расшифровки', gen);
  },

  runAiPrompt(promptId) { return this.startAi('chat', { promptId }); },
  submitAiChat() { return this.startAi('chat'); },
  runOwnSummary() { return this.startAi('summary', { body: this.state.aiOwnSummary.trim() }); },

  // ---- the answer as it comes --------------------------------------------------------------

  /** Tokens go straight into their element: a state change for each would rebuild the whole page. */
  pushAiDelta({ key, kind, text, reasoning }) {
    const stream = this._aiStream ??= newStream(key, kind);
    if (reasoning && !stream.think && !stream.text) this.aiStep('Размышляет');
    // Of an answer that began before this window was opened only the rest comes; its end brings all of it.
    if (text && !stream.text && !this.state.aiStartedAt) stream.text = '…';
    stream.text += text || '';
    stream.think += reasoning || '';
    this.paintSoon();
    const shows = stream.text ? 'answer' : 'thinking';
    if (stream.shows === shows) return;
    // The element for it comes with this drawing, and its first words with it.
    stream.shows = shows;
    if (stream.text) this.aiStep(kind === 'chat' ? 'Пишет ответ' : 'Пишет конспект');
    this.forceUpdate();
  },

  paintSoon() {
    this._aiPaint ??= setTimeout(() => {
      const start = performance.now();
      this._aiPaint = null;
      this.paintStream();
      this._aiPause = Math.max(paintPause(), (performance.now() - start) / PAINT_SHARE);
    }, this._aiPause || paintPause());
  },

  paintStream() {
    const stream = this._aiStream;
    const row = this.activeJob();
    if (!stream || !row || recordId(row) !== stream.key) return;
    const thoughts = this.thinkRef.current;
    if (thoughts && !stream.text) {
      thoughts.textContent = stream.think;
      thoughts.scrollTop = thoughts.scrollHeight;
    }
    const answer = this.aiStreamRef.current;
    if (!answer || !stream.text) return;
    render(stream.markdown(stream.text), answer);
    const box = answer.closest('[role="tabpanel"]');
    if (box && this._stickAiBottom) box.scrollTop = box.scrollHeight;
  },

  /** Elements that have just been drawn get the text so far. */
  repaintAnswer() {
    const { text, think } = this._aiStream || {};
    const isEmpty = ({ current }) => current && !current.firstChild;
    if ((text && isEmpty(this.aiStreamRef)) || (think && isEmpty(this.thinkRef))) this.paintStream();
  },

  onAiScroll(e) {
    const element = e.currentTarget;
    this._stickAiBottom = element.scrollHeight - element.scrollTop - element.clientHeight <= STICK_PX;
  },

  onAiProgress({ phase, pct, note, detail, step }) {
    // What an attempt at the whole text wrote before it broke off doesn't belong to the answer.
    if (phase === 'map' && this._aiStream?.text) this._aiStream = newStream(this._aiStream.key, this._aiStream.kind);
    this.setState({
      aiPhase: phase || '', aiPct: Math.round((pct || 0) * 100), aiNote: note || '',
      ...(detail ? { aiPlan: detail } : {}),
    });
    if (step) this.aiStep(step);
  },

  // ---- the thinking block ------------------------------------------------------------------

  aiBeginSteps() {
    clearInterval(this._aiClock);
    this.setState({ aiSteps: [], aiPlan: '', aiStartedAt: Date.now() });
    this._aiClock = setInterval(this.aiTick, 1000);
  },

  /** The clocks' text nodes belong to the page's render; only their data changes here. */
  aiTick() {
    const { aiRunning, aiStartedAt, aiSteps } = this.state;
    if (!aiRunning) return;
    const show = (element, since) => {
      if (!element || !since) return;
      const text = clockLabel(Date.now() - since);
      if (element.firstChild) element.firstChild.data = text;
      else element.textContent = text;
    };
    show(this.aiClockRef.current, aiStartedAt);
    show(this.aiStepClockRef.current, aiSteps.at(-1)?.t0);
  },

  aiStep(label) {
    this.setState(({ aiSteps }) => {
      const running = aiSteps.at(-1);
      if (running?.label === label && !running.t1) return null;
      return { aiSteps: [...closedSteps(aiSteps), newStep(label)] };
    });
  },

  aiEndSteps(status) {
    clearInterval(this._aiClock);
    const think = this._aiStream?.think || '';
    if (status === 'ok') this._question = null;
    else this.giveQuestionBack();
    this.setState((state) => {
      const ended = { aiSteps: [], aiPlan: '', aiStartedAt: 0, aiLastRunOpen: false };
      if (!state.aiStartedAt) return ended;
      return {
        ...ended,
        aiLastRun: {
          key: state.aiKey, kind: state.aiKind, status, plan: state.aiPlan, think, request: state.aiRequest,
          steps: closedSteps(state.aiSteps), startedAt: state.aiStartedAt, endedAt: Date.now(),
        },
      };
    });
  },
  toggleAiThought() { this.setState((state) => ({ aiThoughtOpen: !state.aiThoughtOpen })); },
  toggleAiLastRun() { this.setState((state) => ({ aiLastRunOpen: !state.aiLastRunOpen })); },

  // ---- the end of a run --------------------------------------------------------------------

  finishAi(payload) {
    const { key, kind, ok, code, error, text } = payload;
    const failure = ok ? payload.broken || '' : errorText(error, 300);
    this.aiEndSteps(!failure ? 'ok' : code === 'cancelled' ? 'cancelled' : 'error');
    this._aiStream = null;
    this.setState({ ...IDLE, aiError: failure, aiErrorKey: failure && key });
    if (!ok) return;
    // An answer is read out without the marks of its layout.
    if (!failure) this.say(kind === 'chat' ? text.replace(/[*#`|]/g, '') : 'Конспект готов');
    if (payload.saved === false) this.addWarn('Ответ готов, но не сохранился в записи. Скопируйте его, пока он на экране.');
    if (kind === 'chat') {
      const { asked, at } = payload;
      const turn = [{ role: 'user', content: asked, at }, { role: 'assistant', content: text, at }];
      this.updateJob(key, (row) => ({ ...row, ai: { ...row.ai, chat: [...(row.ai?.chat || []), ...turn] } }));
      return;
    }
    const summary = {
      text, created_at: payload.createdAt, model: payload.model, provider: payload.provider,
      prompt_id: payload.promptId, source_chars: payload.sourceChars,
    };
    if (payload.stored === false) this.setState({ aiPiece: { key, summary } });
    else this.showSummary(key, summary);
  },

  showSummary(key, summary) {
    this.updateJob(key, (row) => ({ ...row, ai: { ...row.ai, summary } }));
  },

  /** A new summary that broke off stands beside the old one until the user decides. */
  async takeAiPiece() {
    const { key, summary } = this.state.aiPiece;
    if (await this.backend.aiSetSummary(key, summary) === undefined) return;
    this.showSummary(key, summary);
    this.dismissAiPiece();
  },
  dismissAiPiece() { this.setState({ aiPiece: null, aiError: '' }); },

  cancelAi(e) {
    if (e?.detail && this._isSecondClick) return;  // the first one has begun the answer
    this.backend.aiCancel();
    this.aiEndSteps('cancelled');
    // Late events of the orphaned stream must not paint over a new answer.
    this._aiGen += 1;
    this._aiStream = null;
    this.setState(IDLE);
  },

  clearAi(kind) {
    if (this.state.aiRunning) {
      // The back end writes its own copy of the chat at the end and would bring the deleted part back.
      this.addInfo('Дождитесь ответа или остановите его');
      return;
    }
    const row = this.activeJob();
    if (!row) return;
    const isChat = kind === 'chat';
    this.askConfirm({
      ...(isChat
        ? { title: 'Очистить чат?', text: 'Вопросы и ответы пропадут. Вернуть их не получится.', confirmLabel: 'Очистить' }
        : { title: 'Удалить конспект?', text: 'Вернуть его не получится, только сделать новый.', confirmLabel: 'Удалить' }),
      danger: true,
      onConfirm: async () => {
        if (await this.backend.aiClear(recordId(row), kind) === undefined) return;
        const cleared = isChat ? { chat: [] } : { summary: undefined };
        this.updateJob(row.id, (now) => ({ ...now, ai: { ...now.ai, ...cleared } }));
        this.setState({ aiLastRun: null });
      },
    });
  },

  // ---- the chat field ----------------------------------------------------------------------

  /** What is typed and not sent waits with its record. */
  onAiChatInput(e) { this.updateJob(this.state.activeJobId, { aiChatInput: e.target.value }); },
  typedQuestion() { return (this.activeJob()?.aiChatInput || '').trim(); },

  /** One without an answer goes back into its field. */
  giveQuestionBack() {
    const { key, typed } = this._question || {};
    this._question = null;
    if (typed) this.updateJob(key, (row) => ({ ...row, aiChatInput: row.aiChatInput || typed }));
  },

  onAiChatKey(e) {
    if (e.key !== 'Enter' || e.shiftKey || e.isComposing) return;
    e.preventDefault();
    this.submitAiChat();
  },

  toggleChatMic() {
    const on = !this.state.chatMicOn;
    this.setState({ chatMicOn: on });
    if (!on) this._chatAwaitsText = true;  // the last words are still to be recognised
    else if (!this._chatAwaitsText) this._chatBefore = this.chatNow();
    if (on) this.backend.startChatDictation();
    else this.backend.stopChatDictation();
  },

  /** This dictation has no orb: it ends with the only button that shows it. */
  syncChatMic() {
    const shown = this.state.screen === 'job' && this.activeJob()?.aiMode === 'chat' ? this.state.activeJobId : null;
    const left = this._chatShown && this._chatShown !== shown;
    this._chatShown = shown;
    if (left && this.state.chatMicOn) this.toggleChatMic();
  },

  chatNow() { return { typed: this.typedQuestion(), key: recordId(this.activeJob()) }; },

  /** Each event brings the whole heard text anew; what was typed before it stays. The last one may find another record open. */
  setChatDictated(text, final) {
    const { typed, key } = this._chatBefore ??= this.chatNow();
    this.updateJob(key, { aiChatInput: [typed, text].filter(Boolean).join(' ') });
    if (final) this._chatBefore = null;
  },
};

/** The steps with the running one ended now. */
function closedSteps(steps) {
  const running = steps.at(-1);
  return running && !running.t1 ? [...steps.slice(0, -1), { ...running, t1: Date.now() }] : steps;
}
