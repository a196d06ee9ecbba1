// What the settings tell of the services that run language models; `ai` is the state's member.

/** The service that answers. Without a choice it is the first one offered. */
export const providerOf = (ai) => ai?.provider || 'polza';

export const presetOf = (ai, id) => (ai?.presets || []).find((preset) => preset.id === id);

/** Whether that service runs on this computer. */
export const runsHere = (ai, id) => !!presetOf(ai, id)?.local;

/** The key stored for a service, of which the page knows the end. */
export const keyOf = (ai, id) => (ai?.keys || []).find(({ provider, present }) => provider === id && present);

/** Whether a model is chosen and may be used: a local one, or one whose key is there or not needed. */
export function aiReady({ ai }) {
  if (!ai || ai.enabled === false) return false;
  const provider = providerOf(ai);
  if (provider === 'ollama') return !!ai.ollama?.model;
  return !!ai.model && (!!keyOf(ai, provider) || presetOf(ai, provider)?.needs_key === false);
}
