// The values of the video editor's screen: labels, handlers and the arguments of its builders.
import { filtersVals } from './audio-filters.js';
import { homePath } from './format.js';
import { exportVals } from './vals-video/export.js';
import { panelVals } from './vals-video/panel.js';
import { timelineVals, toolVals } from './vals-video/timeline.js';

function troubleVals({ info, vEd: { status, problem } }) {
  const path = homePath(info?.source?.path);
  if (status === 'missing') return { title: 'Ролик не найден', text: 'Его удалили или перенесли.', path };
  return status === 'broken' ? { title: 'Ролик не открылся', text: problem, path } : null;
}

export function videoVals(app) {
  const editor = app.videoEd;
  const { vEd, selected } = editor;
  return {
    vFilters: filtersVals(app, editor.filters, app.state.vstList),
    video: {
      trouble: troubleVals(editor),
      notice: vEd.newer ? 'Правку сохранила более новая версия Korvel — обновите программу.' : '',
      tools: toolVals(app, editor, selected),
      timeline: timelineVals(app, editor, selected),
      panel: panelVals(editor, selected),
      ...exportVals(app, editor),
    },
  };
}
