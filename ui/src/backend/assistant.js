// Language models: services, keys, models, prompts and the runs on a record.
import { errorText } from '../format.js';

export const assistantMethods = {
  /** The reply is returned too: the state holds it only after the next frame. */
  loadAi() {
    return this.afterWrites(async () => {
      const written = this._configWrite;
      const ai = await this.quietly('ai_config');  // which asks a local server, too: that may take seconds
      if (written !== this._configWrite) return this.loadAi();
      if (ai) this.app.setState({ ai });
      return ai;
    });
  },
  loadOllamaCatalog() { return this.quietly('ollama_catalog', {}, (ollamaCatalog) => ({ ollamaCatalog })); },
  async wakeOllama() {
    try {
      return await this.afterWrites(() => this.invoke('ollama_wake'));
    } catch (error) {
      return { reachable: false, started: false, error: errorText(error, 240) };
    }
  },
  pullOllamaModel(model) {
    this.app.setState({ ollamaBusy: model, ollamaPull: { model, pct: 0, note: 'Начинаю…' } });
    return this.loudly('ollama_pull', { model }, {
      failed: () => this.app.setState({ ollamaBusy: '', ollamaPull: null }),
    });
  },
  async removeOllamaModel(model) {
    this.app.setState({ ollamaBusy: model });
    await this.loudly('ollama_remove', { model }, { done: () => this.app.addToast('Модель удалена') });
    this.app.setState({ ollamaBusy: '' });
    this.loadOllamaCatalog();
    this.app.loadAiModels('ollama', true);
  },

  /** A window opened again during an answer keeps following it. */
  async resumeAi() {
    const run = await this.quietly('ai_status');
    if (!run || !run.running) return;
    this.app._aiGen = Number(run.gen) || 0;
    this.app.setState({
      aiRunning: true, aiKind: run.kind, aiKey: run.key, aiPhase: run.phase,
      aiPct: Math.round((run.pct || 0) * 100), aiNote: run.note, aiError: '',
    });
  },

  aiListModels(provider, baseUrl) { return this.invoke('ai_list_models', { provider, baseUrl: baseUrl || null }); },
  aiTest(provider, baseUrl, model) {
    return this.afterWrites(() => this.invoke('ai_test', { provider, baseUrl: baseUrl || null, model: model || null }));
  },
  /** True once it is stored. The key is for the server whose address stands in the settings by then. */
  async setLlmKey(provider, key) {
    const isStored = await this.afterWrites(() => this.loudly('set_llm_key', { provider, key })) !== undefined;
    if (isStored) await this.loadAi();
    return isStored;
  },
  savePrompts(prompts) {
    return this.loudly('ai_prompts_save', { prompts }, {
      done: (reply) => this.app.setState(({ ai }) => ({ ai: { ...ai, ...reply } })),
    });
  },
  aiLocalFit() { return this.invoke('ai_local_fit'); },
  aiBalance(provider) { return this.invoke('ai_balance', { provider }); },

  aiSummarize(key, gen, promptId, options, body) {
    return this.invoke('ai_summarize', { key, gen, promptId: promptId || null, options, model: null, body: body || null });
  },
  aiChat(key, gen, question, promptId, options) {
    return this.invoke('ai_chat', { key, gen, question, promptId: promptId || null, options, model: null });
  },
  aiEditTranscript(key, gen, instruction) {
    return this.invoke('ai_edit_transcript', { key, gen, instruction, model: null });
  },
  aiSetSummary(key, summary) { return this.loudly('ai_summary_set', { key, summary }); },
  aiClear(key, kind) { return this.loudly(kind === 'chat' ? 'ai_chat_clear' : 'ai_summary_clear', { key }); },
  aiCancel() { return this.quietly('ai_cancel'); },
};
