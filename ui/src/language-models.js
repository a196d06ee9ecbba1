// What the settings tell of the services that run language models; `ai` is the state's member.

/** The service that answers. Without a choice it is the first one offered. */
export const providerOf = (ai) => ai?.provider || 'polza';

export const presetOf = (ai, id) => (ai?.presets || []).find((preset) => preset.id === id);

/** Whether that service runs on this computer. */
export const runsHere = (ai, id) => !!presetOf(ai, id)?.local;

/** The key stored for a service, of which the page knows the end. */
export const keyOf = (ai, id) => (ai?.keys || []).find(({ provider, present }) => provider === id && present);

/** The model chosen for a service. Each keeps its own: `ai.model` is that of the one that answers, unless it is Ollama. */
export const modelOf = (ai, id) => (id === providerOf(ai) && id !== 'ollama' ? ai?.model : ai?.[id]?.model) || '';

/** The models marked for the chat's list. */
export const markedOf = (ai, id) => ai?.picked_by?.[id] || [];

/** What a dialog offers for a service: the model chosen for it, else one marked: the one used last, if it is there. */
export function offeredModel(ai, id) {
  const marked = markedOf(ai, id);
  return modelOf(ai, id) || marked.find((model) => model === ai.model) || marked[0] || '';
}

/** Whether a service may be asked: its key is there, or it needs none. */
export const isOpen = (ai, id) => !!keyOf(ai, id) || presetOf(ai, id)?.needs_key === false;

/** Whether there is somebody to answer. */
export function aiReady({ ai }) {
  const provider = providerOf(ai);
  return !!ai && ai.enabled !== false && !!modelOf(ai, provider) && isOpen(ai, provider);
}
