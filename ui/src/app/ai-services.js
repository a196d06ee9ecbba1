// Where language models run, which one answers, their keys and the small set-up wizard.
// Keys are never held here: the page knows only whether one is stored.
import { errorText } from '../format.js';
import { isOpen, keyOf, offeredModel, providerOf, runsHere } from '../language-models.js';
import { aiWhere } from '../vals-ai-setup.js';

/** A draft on the way to a setting that is written when the user leaves the field. */
const draftInput = (field) => function input(e) { this.setState({ [field]: e.target.value }); };

const NO_DRAFTS = { aiKeyDraft: '', aiKeyShown: false, aiKeyEditing: false, aiTestResult: '', aiTestFailed: false };

export const aiServices = {
  // ---- which service -----------------------------------------------------------------------

  aiProvider() { return providerOf(this.state.ai); },

  // Those that the settings, the dialog and the wizard show. Looking at one changes nothing else.
  localProvider() { return this.shownOf(this.state.aiLocalProvider, ({ local }) => local, 'ollama'); },
  cloudProvider() { return this.shownOf(this.state.aiCloudProvider, ({ local }) => !local, 'polza'); },

  /** The one that the user has turned to, else the one that answers or did so before a local one, else one whose key is there. */
  shownOf(chosen, isMeant, otherwise) {
    const { ai, aiLastCloud } = this.state;
    const ids = (ai?.presets || []).filter(isMeant).map(({ id }) => id);
    return chosen || [providerOf(ai), aiLastCloud].find((id) => ids.includes(id)) || ids.find((id) => keyOf(ai, id)) || otherwise;
  },

  /** The one that the dialog and the wizard have come to. */
  shownProvider() { return aiWhere(this.state) === 'local' ? this.localProvider() : this.cloudProvider(); },

  aiBaseForRequest(provider) {
    const { ai, aiOllamaDraft, aiBaseDraft, aiSvcDraft } = this.state;
    if (provider === 'ollama') return aiOllamaDraft ?? ai?.ollama?.base_url ?? '';
    if (provider === 'custom') return aiBaseDraft ?? ai?.base_url ?? '';
    return aiSvcDraft ?? ai?.[provider]?.base_url ?? '';
  },

  changeAi(patch) {
    this.setState(({ ai }) => ({ ai: { ...ai, ...patch } }));
  },

  /** The only way to change who answers. Who did until now keeps the model chosen for him. */
  setAiModel(model, provider) {
    const { ai } = this.state;
    const last = providerOf(ai);
    const isKept = last !== provider && last !== 'ollama' && !!ai?.model;
    const leavesCloud = isKept && !runsHere(ai, last) && runsHere(ai, provider);
    this.setState((state) => ({
      aiModelDraft: null,
      ...(leavesCloud && { aiLastCloud: last }),
      ai: {
        ...state.ai, enabled: true, provider, ...(isKept && { [last]: { ...state.ai[last], model: ai.model } }),
        ...(provider === 'ollama' ? { ollama: { ...state.ai?.ollama, model } } : { model }),
      },
    }));
    if (isKept) this.backend.setConfig(`ai.${last}.model`, ai.model);
    if (leavesCloud) this.backend.setConfig('ai.last_cloud', last);
    this.backend.setConfig(provider === 'ollama' ? 'ai.ollama.model' : 'ai.model', model);
    if (provider !== last) this.backend.setConfig('ai.provider', provider);
    if (ai?.enabled === false) this.backend.setConfig('ai.enabled', true);
  },

  /** The end of the dialog and of the wizard: what they show is what the user wants. */
  chooseShown() {
    const { ai } = this.state;
    const provider = this.shownProvider();
    const model = offeredModel(ai, provider);
    if (model && isOpen(ai, provider)) this.setAiModel(model, provider);
  },

  onAiModelInput: draftInput('aiModelDraft'),
  commitAiModel(provider) {
    const model = this.state.aiModelDraft?.trim();
    if (model) this.setAiModel(model, provider);
    else this.setState({ aiModelDraft: null });  // an emptied field shows again what is chosen
  },

  onAiBaseInput: draftInput('aiBaseDraft'),
  commitAiBase() {
    this.commitAddress('aiBaseDraft', 'ai.base_url', (base) => ({ base_url: base }));
  },

  onAiOllamaInput: draftInput('aiOllamaDraft'),
  commitAiOllama() {
    this.commitAddress('aiOllamaDraft', 'ai.ollama.base_url', (base, ai) => ({ ollama: { ...ai?.ollama, base_url: base } }));
  },

  onAiSvcBaseInput: draftInput('aiSvcDraft'),
  commitAiSvcBase(id) {
    this.commitAddress('aiSvcDraft', `ai.${id}.base_url`, (base, ai) => ({ [id]: { ...ai?.[id], base_url: base } }));
  },

  commitAddress(field, key, toAi) {
    const draft = this.state[field];
    if (typeof draft !== 'string') return;
    const base = draft.trim();
    // Another server has other models.
    this.setState(({ ai }) => ({ [field]: null, aiModels: [], aiModelsFor: '', ai: { ...ai, ...toAi(base, ai) } }));
    this.backend.setConfig(key, base);
    this.backend.loadAi();  // the stored key may be another server's
  },

  pickCloudProvider(id) {
    this.setState({ aiCloudProvider: id, ...NO_DRAFTS }, this.refreshAiBalance);
  },

  async pickLocalProvider(id) {
    this.setState({ aiLocalProvider: id });
    if (id !== 'ollama') return;
    await this.wakeOllama();
    this.backend.loadOllamaCatalog();
  },

  forgetAiService(id, label) {
    this.askConfirm({
      title: `Забыть настройки ${label || id}?`,
      text: 'Адрес и ключ будут стёрты с этого компьютера. Сервис останется в списке — настроить заново можно в любой '
        + 'момент.',
      danger: true,
      confirmLabel: 'Забыть',
      onConfirm: async () => {
        const isCustom = id === 'custom';
        if (!await this.backend.setLlmKey(id, '')) return;
        await this.backend.setConfig(isCustom ? 'ai.base_url' : `ai.${id}.base_url`, '');
        await this.backend.loadAi();
        this.setState({ ...NO_DRAFTS, aiBaseDraft: null, aiSvcDraft: null });
        this.addToast('Настройки сервиса стёрты');
      },
    });
  },

  // ---- keys --------------------------------------------------------------------------------

  /** It is for the service that is shown now, whatever is chosen elsewhere meanwhile. */
  onAiKeyInput(e) { this.setState({ aiKeyDraft: e.target.value, aiCloudProvider: this.cloudProvider() }); },
  toggleAiKeyShown() { this.setState((state) => ({ aiKeyShown: !state.aiKeyShown })); },

  async saveAiKey() {
    const key = this.state.aiKeyDraft.trim();
    if (!key || !await this.backend.setLlmKey(this.cloudProvider(), key)) return false;
    this.setState(NO_DRAFTS, this.refreshAiBalance);
    return true;
  },

  async onbSaveAndCheckKey() {
    if (await this.saveAiKey()) await this.testAi();
  },

  replaceAiKey() { this.setState({ ...NO_DRAFTS, aiKeyEditing: true }); },
  cancelAiKeyEdit() { this.setState(NO_DRAFTS); },

  forgetAiKey() {
    const provider = this.cloudProvider();
    this.askConfirm({
      title: 'Удалить ключ?',
      text: `Сохранённый ключ будет стёрт с этого компьютера.${provider === this.aiProvider()
        ? ' Конспект и чат перестанут работать, пока не введёте новый.' : ''}`,
      danger: true,
      confirmLabel: 'Удалить',
      onConfirm: async () => {
        this.setState({ aiCloudProvider: provider });  // the page stays there, though another one still has a key
        if (!await this.backend.setLlmKey(provider, '')) return;
        this.setState({ ...NO_DRAFTS, aiModels: [], aiModelsFor: '' });
        this.addToast('Ключ удалён');
      },
    });
  },

  // ---- checks ------------------------------------------------------------------------------

  async refreshAiFit() {
    const asks = this.aiProvider() === 'ollama';
    const aiFit = asks ? await this.backend.aiLocalFit().catch(() => null) : null;
    if ((this.state.aiFit ?? null) !== aiFit) this.setState({ aiFit });
  },

  /** What the service says of its key. Without one nothing is asked: a fresh page must not greet the user with an error. */
  async refreshAiBalance() {
    const provider = this.cloudProvider();
    const asked = {};
    this._balanceAsked = asked;
    const hasKey = !!keyOf(this.state.ai, provider);
    // A list that didn't come is asked for anew: the service may answer by now.
    this.setState(({ aiModels, aiModelsFor }) => (
      { aiBalance: null, aiBalanceLoading: hasKey, aiModelsFor: aiModels.length ? aiModelsFor : '' }));
    if (!hasKey) return;
    const told = await this.backend.aiBalance(provider).catch((error) => ({ error: errorText(error) }));
    // Another key or service may be asked about by now.
    if (this._balanceAsked === asked) this.setState({ aiBalance: told, aiBalanceLoading: false });
  },

  async testAi() {
    const provider = this.cloudProvider();
    const finish = (result) => this.setState({ aiTesting: false, ...(provider === this.cloudProvider() && result) });
    this.setState({ aiTesting: true, aiTestResult: '', aiTestFailed: false });
    try {
      await this.loadAiModels(provider, true);  // only a model's answer proves the key: the one that is offered then is asked
      await this.stateApplied();
      const reply = await this.backend.aiTest(provider, this.aiBaseForRequest(provider), offeredModel(this.state.ai, provider));
      finish({ aiTestResult: String(reply?.message ?? reply ?? '') });
    } catch (error) {
      finish({ aiTestFailed: true });
      this.addError(errorText(error, 240));
    }
  },

  // ---- the local server --------------------------------------------------------------------

  /** Called only where the user turns to the local model; callers at the same time share one request. */
  wakeOllama() {
    this._ollamaWake ??= this.startOllama().finally(() => { this._ollamaWake = null; });
    return this._ollamaWake;
  },

  async startOllama() {
    const wasReachable = !!this.state.ai?.ollama?.reachable;
    this.setState({ aiOllamaWaking: true });
    const reply = await this.backend.wakeOllama();
    this.setState({ aiOllamaWaking: false });
    if (reply.started) this.addToast('Ollama запущена');
    if (reply.started || !!reply.reachable !== wasReachable) {
      await Promise.all([this.backend.loadAi(), this.backend.loadOllamaCatalog()]);
    }
    return reply;
  },

  async findOllama() {
    this.setState({ aiOllamaChecking: true });
    try {
      const { reachable, started, error } = await this.wakeOllama();
      if (!reachable) this.addWarn(error || 'Ollama не отвечает');
      else if (!started) this.addToast('Ollama на месте');
      if (reachable) {
        await this.backend.loadAi();
        await this.loadAiModels('ollama', true);
      }
    } catch {
      this.addError('Не удалось проверить Ollama');
    }
    this.setState({ aiOllamaChecking: false });
  },

  confirmRemoveOllama(id) {
    this.askConfirm({
      title: `Удалить ${id}?`,
      text: 'Файлы модели будут стёрты с диска. Скачать заново можно в любой момент — но это снова займёт время и '
        + 'трафик.',
      danger: true,
      confirmLabel: 'Удалить',
      onConfirm: () => this.backend.removeOllamaModel(id),
    });
  },

  // ---- connecting a model ------------------------------------------------------------------

  toggleAiThink() {
    const think = !this.state.ai?.think;
    this.changeAi({ think });
    this.backend.setConfig('ai.think', think);
  },

  enableAi(enabled) {
    this.changeAi({ enabled });
    this.backend.setConfig('ai.enabled', enabled);
  },

  /** The dialog and the wizard begin at the service that answers, not at the one last seen in the settings. */
  turnToAnswering() { this.setState({ aiLocalProvider: '', aiCloudProvider: '', ...NO_DRAFTS }); },

  openAiSetup() {
    this.setState({ aiSetupOpen: true, aiSetupStep: 'where' });
    this.turnToAnswering();
    this.loadHardware();
    this.backend.loadAi();
  },
  aiSetupClose() { this.setState({ aiSetupOpen: false }); },

  pickAiWhere(aiWhere) {
    this.setState({ aiWhere });
    if (aiWhere === 'local') this.pickLocalProvider(this.localProvider());
  },
  aiSetupNext() {
    if (this.state.aiSetupStep === 'where') {
      this.setState({ aiSetupStep: 'how' });
      return;
    }
    this.chooseShown();
    this.aiSetupClose();
  },
  aiSetupBack() {
    if (this.state.aiSetupStep === 'how') this.setState({ aiSetupStep: 'where' });
    else this.aiSetupClose();
  },

  onbToggleLocalPop(e) {
    if (!this.state.onbLocalPop && !this.state.ollamaCatalog) this.backend.loadOllamaCatalog();
    this.toggleFlagPop('onbLocalPop')(e);
  },
  onbToggleCloudModelPop(e) {
    if (!this.state.onbCloudModelPop) this.loadAiModels(this.cloudProvider());
    this.toggleFlagPop('onbCloudModelPop')(e);
  },

  onbPickLocalModel(id, installed) {
    this.setState({ onbLocalPop: false });
    this.setAiModel(id, 'ollama');
    if (installed) this.backend.loadAi();
    else this.backend.pullOllamaModel(id);
  },
  onbPickCloudModel(model) {
    this.setState({ onbCloudModelPop: false });
    this.setAiModel(model, this.cloudProvider());
    return this.testAi();
  },

  openExternal(url) { return this.backend.openExternal(url); },
};
