// The models that a service offers, and those marked for the chat's list.
import { asList } from '../common.js';
import { plural } from '../format.js';
import { presetOf, providerOf } from '../language-models.js';
import { PICKED_MAX } from '../vals-settings.js';

// Vendors whose newest middle model is marked for the chat, with the kind that is preferred.
const AUTO_PICKS = [
  ['deepseek', /flash|chat/i], ['x-ai', null], ['qwen', null], ['google', /flash/i], ['anthropic', /haiku/i],
  ['openai', /chat|mini/i],
];
const NOT_MIDDLE = new RegExp(['thinking', 'reason', 'codex', 'coder', 'vision', '-vl', 'nano', 'lite', 'preview',
  '-exp', 'experimental', 'distill', 'multi-agent', '-build', '-pro\\b', '-max\\b', '-opus', '-r1\\b', 'audio',
  'realtime', 'search', 'image', 'video'].join('|'), 'i');

/** The numbers of a model's version; dates, sizes and other years don't belong to it. */
function modelVersion(name) {
  const bare = name
    .replace(/(?<!\d)(?:19|20)\d\d(?:[-_.]?\d\d){0,2}(?!\d)/g, '')
    .replace(/\d+(?:\.\d+)?b\b/gi, '')
    .replace(/(?<!\d)\d{4}(?!\d)/g, '');
  return (bare.match(/\d+(?:\.\d+)?/g) || []).map(Number);
}

const byNewest = (a, b) => {
  const left = modelVersion(a);
  const right = modelVersion(b);
  for (let i = 0; i < Math.max(left.length, right.length); i += 1) {
    const difference = (right[i] || 0) - (left[i] || 0);
    if (difference) return difference;
  }
  return a.length - b.length;
};

/** The newest middle model of a vendor, a preferred one first. */
export function pickLatest(models, vendor, preferred) {
  const candidates = models
    .filter((name) => name.toLowerCase().startsWith(`${vendor}/`) && !NOT_MIDDLE.test(name))
    .sort(byNewest);
  return (preferred && candidates.find((name) => preferred.test(name))) || candidates[0];
}

/** Which model answers, and where. */
const choiceOf = ({ ai }) => [providerOf(ai), ai?.model, ai?.ollama?.model].join();

export const aiModels = {
  async loadAiModels(scope, force = false) {
    const provider = this.aiProviderFor(scope);
    if (!force && this.state.aiModelsFor === provider && this.state.aiModels.length) return;
    const choice = choiceOf(this.state);
    const asked = {};
    this._modelsAsked = asked;
    this.setState({ aiModelsLoading: true });
    const models = asList(await this.backend.aiListModels(provider, this.aiBaseForRequest(scope)).catch(() => null));
    if (this._modelsAsked !== asked) return;  // another service's list is on its way
    this.setState({ aiModels: models, aiModelsFor: provider, aiModelsLoading: false });
    // Who has chosen something else meanwhile, a local model maybe, means that.
    if (provider !== 'ollama' && models.length && choice === choiceOf(this.state)) this.autoPickModels(provider, models);
  },

  onAiModelFilter(e) { this.setState({ aiModelFilter: e.target.value }); },

  /** The models marked for the chat's list: those of the active service stand apart from the others'. */
  aiPickedOf(ai, provider) {
    return asList(provider === providerOf(ai) ? ai?.picked : ai?.picked_by?.[provider]);
  },

  withPicked(ai, provider, picked) {
    const by = { ...ai?.picked_by, [provider]: picked };
    return { ...ai, picked_by: by, ...(provider === providerOf(ai) ? { picked } : {}) };
  },

  toggleAiPicked(model) {
    const provider = this.cloudProvider();
    if (provider === 'ollama') return;
    let refused = false;
    let next = null;
    let isFirst = false;
    // Inside the update, so that quick clicks never start from an old list.
    this.setState(({ ai }) => {
      const picked = this.aiPickedOf(ai, provider);
      const isMarked = picked.includes(model);
      refused = !isMarked && picked.length >= PICKED_MAX;
      if (refused) return null;
      next = isMarked ? picked.filter((id) => id !== model) : [...picked, model];
      isFirst = !picked.length && !(provider === providerOf(ai) && ai?.model);
      return { ai: this.withPicked(ai, provider, next) };
    });
    if (refused) {
      this.addWarn(`Больше ${PICKED_MAX} не поместится в выпадашку чата`);
      return;
    }
    this.backend.setConfig(`ai.picked.${provider}`, next);
    // Who marks a service's first model means to use it.
    if (isFirst) this.setAiModel(model, provider);
  },

  /** A first choice for a new service; a list the user has marked is never touched. */
  autoPickModels(provider, models) {
    const { ai } = this.state;
    if (presetOf(ai, provider)?.local || this.aiPickedOf(ai, provider).length) return;
    const names = models.map((model) => model.id ?? model);
    const found = AUTO_PICKS.map(([vendor, preferred]) => pickLatest(names, vendor, preferred)).filter(Boolean);
    if (!found.length) return;
    this.setState((state) => ({ ai: this.withPicked(state.ai, provider, found) }));
    this.backend.setConfig(`ai.picked.${provider}`, found);
    if (ai?.enabled !== false && !names.includes(ai?.model)) this.setAiModel(found[0], provider);
    this.addToast(`Отмечено ${plural(found.length, 'модель', 'модели', 'моделей')} — поменять можно здесь же`);
  },
};
