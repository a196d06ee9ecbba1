// Values of the settings that the window's chrome and other screens share: the model vendors, the icon picker.
// The pages themselves stand in screens/settings.
import { capFirst } from './format.js';
import { iconGroups } from './screens/settings/icon-groups.js';

/** How many models of a service may be marked for the chat's list. */
export const PICKED_MAX = 10;

const VENDORS = {
  openai: 'OpenAI', anthropic: 'Anthropic', google: 'Google', deepseek: 'DeepSeek', qwen: 'Qwen', 'x-ai': 'xAI', xai: 'xAI',
  'meta-llama': 'Llama', meta: 'Llama', mistralai: 'Mistral', cohere: 'Cohere', perplexity: 'Perplexity',
  microsoft: 'Microsoft', nvidia: 'NVIDIA', yandex: 'Яндекс', sber: 'Сбер', gigachat: 'GigaChat', moonshotai: 'Moonshot',
  'z-ai': 'Z.ai', minimax: 'MiniMax', other: 'Прочие',
};
const POPULAR = ['openai', 'anthropic', 'google', 'deepseek', 'qwen', 'x-ai', 'xai', 'meta-llama', 'mistralai'];

/** The part of a model's name before the slash. */
const vendorOf = (model) => (model.indexOf('/') > 0 ? model.split('/')[0].toLowerCase() : 'other');

const popularity = ({ key }) => (POPULAR.includes(key) ? POPULAR.indexOf(key) : POPULAR.length);

/** Models grouped by vendor: the popular ones first, then the larger groups. */
export function byVendor(models) {
  const groups = new Map();
  for (const model of models) {
    const key = vendorOf(model);
    groups.set(key, [...(groups.get(key) || []), model]);
  }
  return [...groups]
    .map(([key, items]) => ({ key, label: VENDORS[key] || capFirst(key), items }))
    .sort((a, b) => popularity(a) - popularity(b) || b.items.length - a.items.length || a.key.localeCompare(b.key));
}

const MORE_FROM_PX = 240;

export function settingsVals(app) {
  const { lucide, lucideNames, iconPickerOpen, iconQuery, iconShown, aiPromptDraft } = app.state;
  if (!iconPickerOpen) return { aiIconPickerOpen: false };
  const { found, groups } = iconGroups(lucideNames, iconQuery, iconShown);
  return {
    aiIconPickerOpen: true,
    aiCloseIconPicker: app.closeIconPicker,
    aiIconQuery: iconQuery,
    aiOnIconQuery: app.onIconQuery,
    aiIconsLoading: !lucide,
    aiIconFound: found,
    aiIconHasMore: !iconQuery.trim() && found > iconShown,
    aiIconMore: app.showMoreIcons,
    aiOnIconScroll: ({ currentTarget: box }) => {
      if (box.scrollHeight - box.scrollTop - box.clientHeight < MORE_FROM_PX) app.showMoreIcons();
    },
    aiIconGroups: lucide ? groups.map(({ label, items }) => ({
      label,
      icons: items.map((name) => ({
        name, elements: lucide[name], picked: aiPromptDraft?.icon === `lucide:${name}`, onClick: () => app.pickPromptIcon(name),
      })),
    })) : [],
  };
}
