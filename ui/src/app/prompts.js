// The user's prompts for summaries and the chat, and the picker of their icons.
import { asList } from '../common.js';

const ICON_PORTION = 240;
const PROMPT_ICON = 'i-sparkle';
const PROMPT_COLOR = '#63c9f5';

export const prompts = {
  editPrompt(id) {
    const prompt = (this.state.ai?.prompts || []).find((item) => item.id === id);
    if (!prompt) return;
    const { title, body, icon, color, kind = 'both', builtin } = prompt;
    this.setState({ aiPromptErrors: {}, aiPromptDraft: { id, title, body, icon, color, kind, builtin } });
  },

  newPrompt() {
    const id = `p${Date.now().toString(36)}`;
    const kind = { chatprompts: 'chat', prompts: 'summary' }[this.state.settingsPage] || 'both';
    this.setState({
      aiPromptErrors: {}, aiPromptDraft: { id, title: '', body: '', icon: PROMPT_ICON, color: PROMPT_COLOR, kind, builtin: false },
    });
  },

  /** Back to the list; what was written there goes only when the user says so. */
  leavePrompt() {
    const { aiPromptDraft: draft, ai } = this.state;
    const stored = ai.prompts.find((item) => item.id === draft.id) || { title: '', body: '' };
    if (draft.title === stored.title && draft.body === stored.body) {
      this.closePrompt();
      return;
    }
    this.askConfirm({
      title: 'Закрыть без сохранения?',
      text: 'То, что вы написали в промпте, пропадёт.',
      danger: true,
      confirmLabel: 'Не сохранять',
      cancelLabel: 'Вернуться',
      onConfirm: this.closePrompt,
    });
  },

  closePrompt() {
    this.setState({ aiPromptDraft: null, aiPromptErrors: {} });
    this.keepPromptDraft();
  },

  /** What is being written outlives the window, as it does a look at another page. */
  keepPromptDraft() {
    this.writeLater('prompt draft', () => this.backend.setConfig('ui.prompt_draft', this.state.aiPromptDraft));
  },

  onPromptField(field) {
    return (e) => {
      const { value } = e.target;
      this.setState(({ aiPromptDraft, aiPromptErrors }) => ({
        aiPromptDraft: { ...aiPromptDraft, [field]: value }, aiPromptErrors: { ...aiPromptErrors, [field]: '' },
      }));
      this.keepPromptDraft();
    };
  },

  setPromptField(field, value) {
    this.setState(({ aiPromptDraft }) => ({ aiPromptDraft: { ...aiPromptDraft, [field]: value } }));
    this.keepPromptDraft();
  },

  /** Always from what is stored: the shown list lacks hidden prompts, and they would come back. */
  promptOverrides() {
    return [...asList(this.state.ai?.prompt_overrides)];
  },

  async writePromptOverrides(overrides, message) {
    if (await this.backend.savePrompts(overrides) === undefined) return;
    this.closePrompt();
    this.addToast(message);
  },

  savePrompt() {
    const { id, title, body, icon, color, kind } = this.state.aiPromptDraft;
    const errors = {
      ...(title.trim() ? {} : { title: 'Дайте промпту название — по нему вы найдёте его в списке' }),
      ...(body.trim() ? {} : { body: 'Напишите, что нейронка должна сделать с расшифровкой' }),
    };
    if (Object.keys(errors).length) {
      this.setState({ aiPromptErrors: errors });
      return undefined;
    }
    const prompt = {
      id, title: title.trim(), body: body.trim(), icon: icon || PROMPT_ICON, color: color || PROMPT_COLOR,
      kind: kind || 'both',
    };
    return this.savePromptEdits(id, prompt, 'Промпт сохранён');
  },

  savePromptEdits(id, replacement, message) {
    const others = this.promptOverrides().filter((item) => item.id !== id);
    return this.writePromptOverrides(replacement ? [...others, replacement] : others, message);
  },

  setPromptHidden(id, hidden, message) {
    const stored = this.promptOverrides().find((item) => item.id === id);
    return this.savePromptEdits(id, { ...stored, id, hidden }, message);
  },
  hidePrompt(id) { return this.setPromptHidden(id, true, 'Промпт убран из списка'); },
  restorePrompt(id) { return this.setPromptHidden(id, false, 'Промпт вернулся в список'); },
  resetPrompt(id) {
    this.askConfirm({
      title: 'Вернуть исходный промпт?',
      text: 'Ваш текст пропадёт. Вернуть его не получится.',
      danger: true,
      confirmLabel: 'Вернуть исходный',
      onConfirm: () => this.savePromptEdits(id, null, 'Промпт возвращён к исходному'),
    });
  },
  deletePrompt(id) {
    const { title } = this.promptOverrides().find((item) => item.id === id) || {};
    this.askConfirm({
      title: 'Удалить промпт?',
      text: `«${title || 'Без названия'}» пропадёт вместе с текстом. Вернуть его не получится.`,
      danger: true,
      confirmLabel: 'Удалить',
      onConfirm: () => this.savePromptEdits(id, null, 'Промпт удалён'),
    });
  },

  setDefaultPrompt(id) {
    this.changeAi({ default_prompt: id });
    this.backend.setConfig('ai.default_prompt', id);
  },

  // ---- icon picker -------------------------------------------------------------------------

  /** About two thousand icons: loaded on first use only. */
  async loadLucide() {
    if (this.state.lucide || this._lucideLoading) return;
    this._lucideLoading = true;
    try {
      const { LUCIDE, LUCIDE_NAMES } = await import('../icons-lucide.js');
      this.setState({ lucide: LUCIDE, lucideNames: LUCIDE_NAMES });
    } catch {
      this.addError('Набор значков не загрузился');
    }
    this._lucideLoading = false;
  },

  openIconPicker() {
    this.loadLucide();
    this.setState({ iconPickerOpen: true, iconQuery: '', iconShown: ICON_PORTION });
  },
  showMoreIcons() {
    this.setState(({ iconShown, lucideNames }) => (
      iconShown < lucideNames.length ? { iconShown: iconShown + ICON_PORTION } : null));
  },
  closeIconPicker() { this.setState({ iconPickerOpen: false }); },
  onIconQuery(e) { this.setState({ iconQuery: e.target.value, iconShown: ICON_PORTION }); },
  pickPromptIcon(name) {
    this.setPromptField('icon', `lucide:${name}`);
    this.closeIconPicker();
  },
};
