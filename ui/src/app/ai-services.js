// Where language models run, which one answers, their keys and the small set-up wizard.
// Keys are never held here: the page knows only whether one is stored.
import { errorText } from '../format.js';
import { keyOf, providerOf, runsHere } from '../language-models.js';

/** A draft on the way to a setting that is written when the user leaves the field. */
const draftInput = (field) => function input(e) { this.setState({ [field]: e.target.value }); };

const NO_DRAFTS = { aiKeyDraft: '', aiKeyShown: false, aiKeyEditing: false, aiTestResult: '', aiTestFailed: false };
const NO_BALANCE = { aiBalance: '', aiBalanceSpent: '', aiBalanceFor: '', aiBalanceOk: false, aiBalanceError: '' };

export const aiServices = {
  // ---- which service -----------------------------------------------------------------------

  aiProvider() { return providerOf(this.state.ai); },

  cloudProvider() {
    const active = this.aiProvider();
    return this.state.aiCloudProvider || (active === 'ollama' ? 'polza' : active);
  },

  aiProviderFor(scope) {
    if (!scope) return this.aiProvider();
    return scope === 'cloud' ? this.cloudProvider() : scope;
  },

  aiBaseForRequest(scope) {
    const { ai, aiOllamaDraft, aiBaseDraft, aiSvcDraft } = this.state;
    const provider = this.aiProviderFor(scope);
    if (provider === 'ollama') return aiOllamaDraft ?? ai?.ollama?.base_url ?? '';
    if (provider === 'custom') return aiBaseDraft ?? ai?.base_url ?? '';
    return aiSvcDraft ?? ai?.[provider]?.base_url ?? '';
  },

  changeAi(patch) {
    this.setState(({ ai }) => ({ ai: { ...ai, ...patch } }));
  },

  withProvider(ai, provider) { return { ...ai, provider, picked: this.aiPickedOf(ai, provider) }; },

  setAiProvider(id) {
    this.setState(({ ai }) => ({ ai: this.withProvider(ai, id) }));
    this.setState({
      // A key typed from here on belongs to this service.
      ...(id === 'ollama' ? {} : { aiLastCloud: id, aiCloudProvider: id }),
      ...NO_DRAFTS, aiModels: [], aiModelsFor: '', aiBaseDraft: null,
    });
    this.backend.setConfig('ai.provider', id);
  },

  /** Choosing a model chooses where to compute; it is written to the key of the side it was chosen on. */
  setAiModel(model, scope) {
    this.switchAiOn();
    const active = this.aiProvider();
    const isLocal = scope === 'ollama' || (!scope && active === 'ollama');
    const provider = isLocal ? 'ollama' : !scope || scope === 'cloud' ? this.cloudProvider() : scope;
    this.setState(({ ai, aiLastCloud }) => ({
      ai: { ...this.withProvider(ai, provider), ...(isLocal ? { ollama: { ...ai?.ollama, model } } : { model }) },
      aiModelDraft: null,
      aiLastCloud: isLocal ? aiLastCloud : provider,
    }));
    this.backend.setConfig(isLocal ? 'ai.ollama.model' : 'ai.model', model);
    if (provider !== active) this.backend.setConfig('ai.provider', provider);
  },

  onAiModelInput: draftInput('aiModelDraft'),
  commitAiModel(scope) {
    const draft = this.state.aiModelDraft;
    if (typeof draft === 'string') this.setAiModel(draft.trim(), typeof scope === 'string' ? scope : undefined);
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
    this.setState(({ ai }) => ({ [field]: null, ai: { ...ai, ...toAi(base, ai) } }));
    this.backend.setConfig(key, base);
    this.backend.loadAi();  // the stored key may be another server's
  },

  pickCloudProvider(id) {
    this.setState({ aiCloudProvider: id, ...NO_DRAFTS });
    setTimeout(() => this.refreshAiBalance());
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

  onAiKeyInput: draftInput('aiKeyDraft'),
  toggleAiKeyShown() { this.setState((state) => ({ aiKeyShown: !state.aiKeyShown })); },

  async saveAiKey() {
    const key = this.state.aiKeyDraft.trim();
    if (!key || !await this.backend.setLlmKey(this.cloudProvider(), key)) return false;
    this.switchAiOn();
    this.setState(NO_DRAFTS);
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

  /** Without a key nothing is asked: a fresh page must not greet the user with an error. */
  async refreshAiBalance() {
    const provider = this.cloudProvider();
    if (provider === 'ollama' || this.state.aiBalanceLoading) return;
    if (!keyOf(this.state.ai, provider)) {
      this.setState(NO_BALANCE);
      return;
    }
    this.setState({ aiBalanceLoading: true });
    let patch;
    try {
      const { amount, spent } = await this.backend.aiBalance(provider);
      patch = { aiBalance: String(amount ?? ''), aiBalanceSpent: String(spent ?? ''), aiBalanceOk: true };
    } catch (error) {
      patch = { aiBalanceError: errorText(error) };
    }
    this.setState({ ...NO_BALANCE, ...patch, aiBalanceFor: provider, aiBalanceLoading: false });
    // The user may have moved on to another service meanwhile.
    if (this.cloudProvider() !== provider) this.refreshAiBalance();
  },

  async testAi() {
    const provider = this.aiProvider();
    const finish = (result) => this.setState({ aiTesting: false, ...(provider === this.aiProvider() && result) });
    this.setState({ aiTesting: true, aiTestResult: '', aiTestFailed: false });
    try {
      const reply = await this.backend.aiTest(provider, this.aiBaseForRequest());
      finish({ aiTestResult: String(reply?.message ?? reply ?? '') });
      await this.loadAiModels(undefined, true);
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

  confirmRemoveOllama(id, label) {
    this.askConfirm({
      title: `Удалить ${label || id}?`,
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

  /** Who connects a service means to use it. */
  switchAiOn() {
    if (this.state.ai?.enabled === false) this.enableAi(true);
  },

  async useLocalAi() {
    this.setAiProvider('ollama');
    await this.backend.loadAi();
    await this.wakeOllama();
  },

  /** A cloud service that works already stays. */
  useCloudAi() {
    const { ai } = this.state;
    const provider = ai?.provider;
    if (!provider || runsHere(ai, provider)) this.setAiProvider(this.state.aiLastCloud || 'polza');
    else this.setState({ aiCloudProvider: provider });
  },

  openAiSetup() {
    // The dialog shows the active service, so a key typed there must not go to the one last seen in the settings.
    this.setState({ aiSetupOpen: true, aiSetupStep: 'where', aiCloudProvider: '' });
    this.loadHardware();
    this.backend.loadAi();
  },
  aiSetupClose() { this.setState({ aiSetupOpen: false }); },

  /** Choosing is switching on. */
  computeAt(where) {
    this.enableAi(true);
    if (where === 'local') this.useLocalAi();
    else this.useCloudAi();
  },
  aiSetupPick(where) {
    this.setState({ aiSetupWhere: where });
    this.computeAt(where);
  },
  aiSetupNext() { this.aiSetupStepFrom('where', 'how'); },
  aiSetupBack() { this.aiSetupStepFrom('how', 'where'); },
  aiSetupStepFrom(step, next) {
    this.setState(({ aiSetupStep }) => (aiSetupStep === step ? { aiSetupStep: next } : { aiSetupOpen: false }));
  },

  onbPickAiWhere(where) {
    this.setState({ onbAiWhere: where });
    this.computeAt(where);
  },

  onbToggleLocalPop(e) {
    if (!this.state.onbLocalPop && !this.state.ollamaCatalog) this.backend.loadOllamaCatalog();
    this.toggleFlagPop('onbLocalPop')(e);
  },
  onbToggleCloudModelPop(e) {
    if (!this.state.onbCloudModelPop) this.loadAiModels();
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
    this.changeAi({ model });
    this.backend.setConfig('ai.model', model);
  },

  openExternal(url) { return this.backend.openExternal(url); },
};
