// The models that a service offers, and those marked for the chat's list.
import { asList } from '../common.js';
import { errorText, plural } from '../format.js';
import { aiReady, markedOf, runsHere } from '../language-models.js';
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

const withMarked = (ai, provider, marked) => ({ ...ai, picked_by: { ...ai?.picked_by, [provider]: marked } });

export const aiModels = {
  async loadAiModels(provider, force = false) {
    if (!force && this.state.aiModelsFor === provider && this.state.aiModels.length) return;
    const asked = {};
    this._modelsAsked = asked;
    this.setState({ aiModelsLoading: true });
    let aiModelsError = '';
    const reply = await this.backend.aiListModels(provider, this.aiBaseForRequest(provider))
      .catch((error) => { aiModelsError = errorText(error, 240); });
    const models = asList(reply);
    if (this._modelsAsked !== asked) return;  // another service's list is on its way
    this.setState({ aiModels: models, aiModelsError, aiModelsFor: provider, aiModelsLoading: false });
    this.autoPickModels(provider, models);
  },

  onAiModelFilter(e) { this.setState({ aiModelFilter: e.target.value }); },

  toggleAiPicked(model) {
    const provider = this.cloudProvider();
    let refused = false;
    let next = null;
    let connects = false;
    // Inside the update, so that quick clicks never start from an old list.
    this.setState(({ ai }) => {
      const marked = markedOf(ai, provider);
      const isMarked = marked.includes(model);
      refused = !isMarked && marked.length >= PICKED_MAX;
      if (refused) return null;
      next = isMarked ? marked.filter((id) => id !== model) : [...marked, model];
      // Who has switched the assistant off leaves somebody who would answer.
      connects = !isMarked && !aiReady({ ai: { ...ai, enabled: true } });
      return { ai: withMarked(ai, provider, next) };
    });
    if (refused) {
      this.addWarn(`Больше ${PICKED_MAX} не поместится в выпадашку чата`);
      return;
    }
    this.backend.setConfig(`ai.picked.${provider}`, next);
    if (connects) this.setAiModel(model, provider);  // who ticks a model while nobody answers means to use it
  },

  /** The first marks for a new service; a list the user has marked is never touched. */
  autoPickModels(provider, models) {
    const { ai } = this.state;
    if (runsHere(ai, provider) || markedOf(ai, provider).length) return;
    const names = models.map((model) => model.id ?? model);
    const found = AUTO_PICKS.map(([vendor, preferred]) => pickLatest(names, vendor, preferred)).filter(Boolean);
    if (!found.length) return;
    this.setState((state) => ({ ai: withMarked(state.ai, provider, found) }));
    this.backend.setConfig(`ai.picked.${provider}`, found);
    this.addToast(`Отметили ${plural(found.length, 'модель', 'модели', 'моделей')} — поменять можно здесь же`);
  },
};
