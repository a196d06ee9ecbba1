// Lists and drop-downs, the confirmation dialog, toasts, the bug report and the release notes.
import { errorText, sentence } from '../format.js';
import { invokeQuietly } from '../native.js';
import { placeOf } from './navigation.js';

const MAX_TOASTS = 3;
const TOAST_LEAVE_MS = 260;
const MAX_SCREENS = 5;
const NEXT_QUESTION_MS = 500;  // longer than a double click

const toastLife = (kind, action) => (kind === 'err' ? 8000 : action ? 6000 : 4000);

const madeQuestion = (question) => ({ ...(typeof question === 'function' ? question() : question) });

/** A patch that closes every open flag pop-up of the state. */
const closedFlags = (state) => Object.fromEntries(
  Object.keys(state).filter((name) => name.endsWith('Pop') && state[name] === true).map((name) => [name, false]));

export const popups = {
  stop(e) {
    e?.stopPropagation?.();
  },

  closePops() {
    this.videoEd.closeList();
    const rest = { anchorPop: null, navDropdownOpen: false };
    // Most clicks close nothing; those must not cost a render.
    this.setState((state) => {
      const patch = { ...rest, ...closedFlags(state) };
      return Object.keys(patch).some((name) => (state[name] ?? null) !== patch[name]) ? patch : null;
    });
  },

  toggleNavDropdown(e) {
    this.stop(e);
    this.setState((state) => ({ navDropdownOpen: !state.navDropdownOpen }));
  },

  setPop(flag, open) {
    this.setState((state) => ({ ...closedFlags(state), [flag]: open }));
  },

  toggleFlagPop(flag) {
    return (e) => {
      this.stop(e);
      this.setPop(flag, !this.state[flag]);
    };
  },

  /**
   * Opens a list over the frame beside the clicked button; a second click on the button closes it. `render` gets the
   * values of the moment. `options`: the `place` of a List, its `role` and `label`, and another `anchor` than the button.
   */
  openAnchored(kind, e, render, { anchor = e?.currentTarget, role, label, ...place } = {}) {
    this.stop(e);
    if (this.state.anchorPop?.kind === kind) this.closeAnchored();
    else if (anchor) this.setState((state) => ({ anchorPop: { kind, render, anchor, role, label, place, openedAt: placeOf(state) } }));
  },

  closeAnchored() {
    if (this.state.anchorPop) this.setState({ anchorPop: null });
  },

  // ---- confirmation ------------------------------------------------------------------------

  /**
   * A question waits until the open one is answered: a click or a key that is meant for that must not meet another. With
   * `atOnce` the user asked past it, by closing the window say: then the open one comes back afterwards, as it was.
   * A function makes its question when that is to be seen.
   */
  askConfirm(question, { atOnce = false } = {}) {
    this.setState(({ confirm, waitingConfirms: waiting }) => ((confirm || waiting.length) && !atOnce
      ? { waitingConfirms: [...waiting, question] }
      : { confirm: madeQuestion(question), waitingConfirms: confirm ? [confirm, ...waiting] : waiting }));
  },

  showNextConfirm() {
    this.setState(({ confirm, waitingConfirms: [next, ...waiting] }) => (confirm || !next ? null
      : { confirm: madeQuestion(next), waitingConfirms: waiting }));
  },

  /** Closes the open question and gives it to whoever carries the answer out. */
  takeConfirm() {
    const { confirm } = this.state;
    this.setState({ confirm: null });
    setTimeout(this.showNextConfirm, NEXT_QUESTION_MS);
    return confirm;
  },

  /** Esc, or a click beside it. The second button does the same, unless it is an answer of its own. */
  closeConfirm() {
    this.takeConfirm()?.onCancel?.();
  },

  refuseConfirm() {
    const confirm = this.takeConfirm();
    (confirm?.onRefuse || confirm?.onCancel)?.();
  },

  acceptConfirm() {
    const confirm = this.takeConfirm();
    if (!confirm) return;
    const text = confirm.input ? String(confirm.inputValue ?? confirm.input.value ?? '') : undefined;
    confirm.onConfirm?.(!!confirm.checked, text);
  },

  onConfirmInput(e) {
    const inputValue = e.target.value;
    this.setState(({ confirm }) => confirm && { confirm: { ...confirm, inputValue } });
  },

  onConfirmInputKey(e) {
    if (e.key !== 'Enter' || e.isComposing) return;
    e.preventDefault();
    this.acceptConfirm();
  },

  toggleConfirmCheck() {
    this.setState(({ confirm }) => confirm && { confirm: { ...confirm, checked: !confirm.checked } });
  },

  // ---- toasts ------------------------------------------------------------------------------

  /** To a screen reader. What a screen shows by itself must be told, too. */
  say(text) { invokeQuietly('say', { text: sentence(text) }); },

  addToast(text, kind = 'ok', action = null, action2 = null) {
    this._toastId = (this._toastId || 0) + 1;
    const id = this._toastId;
    const wrap = (given) => given && {
      label: given.label,
      onClick: () => {
        given.onClick();
        this.startRemoveToast(id);
      },
    };
    const toast = { id, text, kind, action: wrap(action), action2: wrap(action2), leaving: false };
    this.setState(({ toasts }) => ({ toasts: [...toasts, toast].slice(-MAX_TOASTS) }));
    this.say(text);
    const leaveLater = () => setTimeout(() => this.startRemoveToast(id), toastLife(kind, action));
    // An ordinary one would lie for good on what is read here by who types in the window beside.
    const isTrouble = kind === 'err' || kind === 'warn';
    if (document.hidden || (isTrouble && !document.hasFocus())) this._unseen.push(leaveLater);
    else leaveLater();
  },
  addError(text, action) { this.addToast(text, 'err', action); },
  addInfo(text, action) { this.addToast(text, 'info', action); },
  addWarn(text) { this.addToast(text, 'warn'); },

  startRemoveToast(id) {
    if (!this.state.toasts.some((toast) => toast.id === id)) return;
    this.setState(({ toasts }) => ({
      toasts: toasts.map((toast) => (toast.id === id ? { ...toast, leaving: true } : toast)),
    }));
    setTimeout(() => this.removeToast(id), TOAST_LEAVE_MS);
  },

  removeToast(id) {
    this.setState(({ toasts }) => ({ toasts: toasts.filter((toast) => toast.id !== id) }));
  },

  // ---- bug report --------------------------------------------------------------------------

  toggleBugModal(e) {
    this.stop(e);
    this.setState((state) => ({ bugOpen: !state.bugOpen, bugHint: false }));
  },

  showBugHint() {
    clearTimeout(this._bugHintTimer);
    this.setState({ bugHint: true });
    this._bugHintTimer = setTimeout(() => this.setState({ bugHint: false }), 7000);
  },

  onBugTextChange(e) {
    this.setState({ bugText: e.target.value });
  },

  async addBugScreens() {
    const paths = await this.backend.pickBugScreens();
    if (!paths.length) return;
    const sources = await Promise.all(paths.map((path) => this.backend.bugScreenSrc(path)));
    this.setState((state) => {
      const bugScreenPaths = [...state.bugScreenPaths, ...paths].slice(0, MAX_SCREENS);
      const bugScreenSrcs = [...state.bugScreenSrcs, ...sources].slice(0, MAX_SCREENS);
      return { bugScreenPaths, bugScreenSrcs, bugScreenCount: bugScreenPaths.length };
    });
  },

  removeBugScreen(position) {
    const without = (list) => list.filter((_, i) => i !== position);
    this.setState((state) => ({
      bugScreenPaths: without(state.bugScreenPaths),
      bugScreenSrcs: without(state.bugScreenSrcs),
      bugScreenCount: Math.max(0, state.bugScreenCount - 1),
    }));
  },

  toggleBugLogs() {
    this.setState((state) => ({ bugLogsOn: !state.bugLogsOn }));
  },

  async submitBug() {
    const { bugText, bugLogsOn, bugScreenPaths, bugScreenSrcs, bugScreenCount } = this.state;
    const text = bugText.trim();
    if (!text) {
      this.addWarn('Опишите проблему — пустой отчёт не уедет');
      return;
    }
    // It may take minutes, and another one may be written meanwhile.
    this.setState({ bugOpen: false, bugText: '', bugScreenCount: 0, bugScreenPaths: [], bugScreenSrcs: [] });
    try {
      const reply = await this.backend.sendBug(text, bugLogsOn, bugScreenPaths);
      if (reply?.sent) this.addToast('Баг отправлен. Спасибо!');
      else if (reply?.folder) this.addInfo(`Этой сборке некуда отправить отчёт — он сохранён в папке ${reply.folder}`);
      else if (/^HTTP /.test(reply?.error)) this.addInfo('Сервер не принял отчёт — он сохранён локально, папка открыта');
      else this.addInfo('Нет сети — отчёт сохранён локально, папка открыта');
    } catch (error) {
      this.addError(`Не удалось отправить: ${errorText(error, 120)}`);
      this.setState((state) => ({ bugOpen: true, ...(!state.bugText && { bugText, bugScreenCount, bugScreenPaths, bugScreenSrcs }) }));
    }
  },

  // ---- release notes -----------------------------------------------------------------------

  togglePatchnotes(e) {
    this.stop(e);
    this.setState((state) => ({ patchnotesOpen: !state.patchnotesOpen }));
  },
  selectNewsTab() { this.setState({ patchnotesTab: 'news' }); },
  selectPlansTab() { this.setState({ patchnotesTab: 'plans' }); },

  toggleVote(plan) {
    const voted = !this.state.planVoted[plan];
    this.setState(({ planVoted, planVotes }) => ({
      planVoted: { ...planVoted, [plan]: voted },
      planVotes: { ...planVotes, [plan]: Math.max(0, (planVotes[plan] || 0) + (voted ? 1 : -1)) },
    }));
    this.backend.setPlanVote(plan, voted);
  },
};
