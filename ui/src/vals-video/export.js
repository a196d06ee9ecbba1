// The export's foot, and its button in the header of a narrow window.
import { homePath } from '../format.js';
import { defaultFps, mostFps, outDuration, ownHeight, restoredAll, withPart } from '../video-timeline.js';
import { footerState } from '../video/export-states.js';
import { isUnderWay } from '../video/exports.js';
import { TRACK_TITLES, isPlugin } from '../video/filter-types.js';

const FORMATS = { mp4: ['MP4', 'видео со звуком'], gif: ['GIF', 'без звука'], webp: ['WebP', 'без звука'] };
const OFF_REASONS = { missing: 'Ролика нет на диске', broken: 'Ролик не открылся' };

const sortedSet = (numbers) => [...new Set(numbers)].sort((a, b) => a - b);

function formatVals(app, editor) {
  const { p, vEd } = editor;
  if (!p) return { label: FORMATS.mp4[0] };
  const { format, height, fps } = p.export;
  const choose = (values) => () => editor.edit((now) => withPart(now, 'export', values));
  const folder = app.state.recInfo?.export_next_dir;
  return {
    label: FORMATS[format][0],
    open: vEd.openSel === 'format',
    onToggle() {
      app.closeAnchored();
      if (!vEd.openSel) app.backend.loadRecording();
      editor.set({ openSel: vEd.openSel ? null : 'format' });
    },
    onClose: () => editor.closeList(),
    options: Object.entries(FORMATS).map(([key, [label, meta]]) => (
      { label, meta, on: key === format, onClick: choose(key === format ? {} : { format: key, fps: defaultFps(key) }) })),
    choices: [
      ['Размер', sortedSet([720, 1080, 2160, ownHeight(p.source), height])
        .map((value) => ({ label: value === 2160 ? '4K' : `${value}p`, on: value === height, onClick: choose({ height: value }) }))],
      ['Кадров в секунду', sortedSet([15, 30, Math.min(60, mostFps(format)), fps]).map((value) => ({ label: String(value), on: value === fps, onClick: choose({ fps: value }) }))],
    ],
    folder: { label: folder ? homePath(folder) : 'Рабочий стол', path: folder, onPick: app.pickExportDir },
  };
}

/** A refused start names no filter, but its sentence names the track and the plug-in. */
function openFailedFilter(editor, { filter, reason }) {
  const tracks = Object.keys(TRACK_TITLES);
  const track = filter?.track || tracks.find((name) => reason.includes(`дорожке «${TRACK_TITLES[name]}»`)) || (editor.tracks ? 'mic' : 'mix');
  const named = editor.filters.chainOf(track).find((one) => isPlugin(one) && reason.startsWith(`Плагин «${one.name}»`));
  editor.filters.open(track, { id: filter?.id ?? named?.id, text: reason });
}

function stateOf(editor, entry) {
  const { p, vEd } = editor;
  if (isUnderWay(entry)) return footerState(entry);
  if (!p) return { state: 'off', why: OFF_REASONS[vEd.status] || 'Ролик ещё открывается' };
  return outDuration(p) > 0 ? footerState(entry) : { state: 'empty' };
}

export function exportVals(app, editor) {
  const { key, exports } = editor;
  const entry = exports.of(key);
  const state = stateOf(editor, entry);
  const start = () => {
    editor.closeList();
    exports.start();
  };
  return {
    footer: {
      ...state,
      format: formatVals(app, editor),
      onExport: start,
      onRetry: start,
      onCancel: () => exports.cancel(key),
      onShow: () => app.backend.reveal(entry.path),
      onChangeFolder: app.pickExportDir,
      onPickExportDir: app.pickExportDir,
      onRestoreAll: () => editor.edit(restoredAll),
      onFix: () => openFailedFilter(editor, entry),
    },
    headerExport: {
      label: { running: `Выгружаю… ${state.pct} %`, queued: 'Ждёт' }[state.state] || 'Выгрузить',
      disabled: ['off', 'empty'].includes(state.state),
      // Progress, its cancel and any failure stand in the drawer.
      onClick() {
        if (!app.state.jobSidebarOpen) app.toggleJobSidebar();
        if (!isUnderWay(entry)) start();
      },
    },
  };
}
