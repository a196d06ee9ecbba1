// What the pages say of the speech models, in the entries of `list_models`.
import { capFirst } from './format.js';

/** Its full name and, after the dash, what there is to say of it. */
export const shortLabelFromEntry = ({ label, repo }) => String(label || repo || '').split(' — ')[0];
export const modelRemark = ({ label }) => capFirst(String(label || '').split(' — ').slice(1).join(' — '));

const lastPart = (repo) => String(repo || '').split('/').pop();

/** The short name, for a record's line. One that isn't on offer goes by its repository's. */
export const shortModelLabel = (models, repo) => models.find((entry) => lastPart(entry.repo) === lastPart(repo))?.name
  || lastPart(repo).replace(/-onnx$/, '');

/** The model that the next work is done with. */
export function activeModelShortLabel({ backendModels }) {
  const active = backendModels.find((entry) => entry.active);
  return active ? shortLabelFromEntry(active) : 'Модель';
}

/** The models as a list; what a ready one does when chosen differs by place. */
export function speechModelOptions(app, choose) {
  const { backendModels, modelDownloading, modelDownloadProgress } = app.state;
  return backendModels.map((entry) => {
    const loading = modelDownloading === entry.repo;
    const pct = Math.round(modelDownloadProgress || 0);
    return {
      key: entry.repo,
      label: shortLabelFromEntry(entry),
      meta: loading ? `${pct}%` : entry.downloaded ? '' : 'не скачана',
      on: !!entry.active && !!entry.downloaded,
      loading,
      pct,
      onClick: () => {
        if (loading) return;
        if (entry.downloaded) choose(entry.repo);
        else app.downloadModel(entry.repo);
      },
    };
  });
}

/** What the measured time of a phrase means for who dictates. */
export const dictationWait = (seconds) => `Диктовка: текст ${seconds < 0.5 ? 'сразу' : `через ~${Math.round(seconds)} с`}`;
