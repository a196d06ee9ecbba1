// The window of a track's sound filters, over the editor or over the settings.
import { followDrag } from './common.js';
import { Dialog } from './dialog.js';
import { contextMenu, filterError, filterRow, own, slider, timeText } from './ds-video.js';
import { btn, iconButton, nbsp, segmentBar, spinner } from './ds.js';
import { basename, decimal } from './format.js';
import { isOpen, stopGlyph } from './screens/parts.js';
import { Z } from './styles.js';
import { html } from './util.js';
import { FILTER_TYPES, TRACK_TITLES, filterTitle, isPlugin } from './video/filter-types.js';

const ADD_LIST = 'filters:add';

// ---- values ----------------------------------------------------------------------------------

/** Rows follow the pointer itself: the window keeps the system's drags for files that are dropped on it. */
function dragVals(chains, id) {
  const onPointerDown = (e) => {
    if (e.target.closest('button, input')) return;
    const row = e.currentTarget;
    const rows = [...row.parentElement.children];
    const placeOf = ({ clientY }) => Math.max(0, rows.findLastIndex((one) => one.getBoundingClientRect().top <= clientY));
    const move = (now) => {
      const over = chains.chain[placeOf(now)]?.id;
      if (over !== chains.state.over) chains.update({ dragged: id, over });
    };
    const end = (last) => {
      if (last.type === 'pointerup' && rows[placeOf(last)] !== row) chains.move(id, placeOf(last));
      chains.update({ dragged: null, over: null });
    };
    row.focus();
    followDrag(e, { move, end });
  };
  return { onPointerDown };
}

function rowVals(chains, filter, position) {
  const { id, on } = filter;
  const { renaming, over, dragged } = chains.state;
  const title = filterTitle(filter);
  const isTarget = over === id && dragged !== id;
  return {
    id, title, on, sel: chains.selected === filter, bad: !!chains.errorOf(filter), over: isTarget,
    below: isTarget && chains.chain.findIndex((other) => other.id === dragged) < position,
    eyeTitle: on ? 'Выключить' : 'Включить', eyeLabel: `Включить: ${title}`, removeLabel: `Удалить: ${title}`,
    rename: renaming === id && { value: title, onCommit: (name) => chains.rename(id, name), onCancel: () => chains.update({ renaming: null }) },
    drag: dragVals(chains, id),
    onSelect: () => chains.select(id),
    onEye: () => chains.toggle(id),
    onRemove: () => chains.remove(id),
    onRename: () => chains.update({ renaming: id, sel: id }),
    onMove: (step) => chains.move(id, position + step),
    onContext: menuOpener(chains, id),
  };
}

/** The menu key opens it below what has the focus, so the web view names the list as its place. */
const focusedRow = (chains, { buttons, currentTarget }) => (
  !buttons && chains.chain[[...currentTarget.children].indexOf(document.activeElement)]?.id) || null;

const menuOpener = (chains, row) => own((e) => {
  e.preventDefault();
  const id = row ?? focusedRow(chains, e);
  chains.update({ menu: { id, x: e.clientX, y: e.clientY }, sel: id ?? chains.state.sel });
});

function menuVals(chains) {
  const { menu } = chains.state;
  if (!menu) return null;
  const { id, x, y } = menu;
  const onClose = () => chains.update({ menu: null });
  const paste = { key: 'paste', label: 'Вставить', icon: 'i-clip', disabled: !chains.canPaste, run: () => chains.paste(id) };
  const items = !id ? [paste] : [
    { key: 'rename', label: 'Переименовать', icon: 'i-pencil', hint: 'F2', run: () => chains.update({ renaming: id }) },
    { key: 'duplicate', label: 'Дублировать', icon: 'i-plus', disabled: chains.isFull, run: () => chains.duplicate(id) },
    { key: 'copy', label: 'Копировать', icon: 'i-copy', run: () => chains.copy(id) },
    paste,
    { key: 'remove', label: 'Удалить', icon: 'i-trash', hint: 'Del', danger: true, sep: true, run: () => chains.remove(id) },
  ];
  const closing = (run) => () => {
    onClose();
    run();
  };
  return { x, y, onClose, items: items.map((item) => ({ ...item, onClick: closing(item.run) })) };
}

function paramVals(chains, filter, [param, { label, names, unit, step, read }]) {
  const value = filter[param];
  const set = (next) => chains.set(filter.id, param, next);
  if (names) return { label, options: Object.entries(names).map(([key, name]) => ({ label: name, on: key === value, onClick: () => set(key) })) };
  return {
    label, value, step, min: read.min, max: read.max, text: `${decimal(value)}\u00a0${unit}`,
    onInput: (e) => set(Number(e.target.value)), onCommit: () => chains.commit(),
  };
}

function settingsVals(chains, filter) {
  const common = { id: filter.id, title: filterTitle(filter), error: chains.errorOf(filter) };
  if (isPlugin(filter)) {
    const isShown = chains.windows.has(filter.id);
    return {
      ...common, params: [], note: `${filter.vendor ? `Плагин ${filter.vendor}` : 'Плагин'}. Настраивается в своём окне.`,
      window: { label: isShown ? 'Окно открыто' : 'Открыть окно', disabled: isShown, onClick: () => chains.openPlugin(filter.id) },
    };
  }
  const params = Object.entries(FILTER_TYPES[filter.type].params).filter(([, { shown }]) => !shown || shown(filter));
  return { ...common, params: params.map((param) => paramVals(chains, filter, param)), note: !params.length && 'У этого фильтра нет настроек.' };
}

function kindsVals(app, chains, list) {
  const { plugins = [], failed = [], loading, error, user_dir: folder } = list || {};
  const adding = (kind) => () => {
    app.closeAnchored();
    chains.add(kind);
  };
  return {
    builtIn: Object.entries(FILTER_TYPES).map(([type, { name }]) => ({ name, onClick: adding({ type }) })),
    plugins: [
      ...plugins.map((plugin) => ({
        name: plugin.name, note: plugin.format, title: `${plugin.vendor}\n${plugin.path}`.trim(), onClick: adding({ ...plugin, type: 'vst3' }),
      })),
      ...failed.map(({ name, path, error: why }) => ({ name: name || basename(path), note: 'не читается', title: why })),
    ],
    loading,
    note: error || (plugins.length + failed.length ? '' : loading ? 'Ищу плагины…' : 'Плагинов не нашлось.'),
    onRefresh: () => chains.listPlugins(true),
    folderLabel: `Открыть папку плагинов${folder ? `: ${folder}` : ''}`,
    onFolder: () => app.backend.vstOpenFolder().catch((failure) => app.addError(String(failure))),
  };
}

function hearVals(chains, withFilters, label) {
  const { hearing } = chains.state;
  const active = hearing?.withFilters === withFilters;
  return { label, active, loading: active && hearing.loading, onClick: () => (active ? chains.stopPreview() : chains.preview(withFilters)) };
}

/** The window of the controller `chains`, or null while it is closed. */
export function filtersVals(app, chains, vstList) {
  const { track, problem, menu } = chains.state;
  if (!track) return null;
  return {
    track: TRACK_TITLES[track],
    rows: chains.chain.map((filter, position) => rowVals(chains, filter, position)),
    settings: chains.selected && settingsVals(chains, chains.selected),
    menu: menuVals(chains),
    kinds: kindsVals(app, chains, vstList),
    isFull: chains.isFull,
    problem,
    hear: [hearVals(chains, true, 'Прослушать'), hearVals(chains, false, 'Без фильтров')],
    heard: chains === app.defFilters ? 'на записи «Проверить»' : `10 секунд с ${timeText(chains.at)}`,
    onContext: menuOpener(chains, null),
    onClick: () => menu && chains.update({ menu: null }),
    onEscape: () => (menu ? chains.update({ menu: null }) : chains.close()),
    onClose: () => chains.close(),
  };
}

// ---- drawing ---------------------------------------------------------------------------------

const kindRow = ({ name, note, title, onClick }) => html`<button type="button" class="opt" title=${title}
  aria-disabled=${!onClick || undefined} onClick=${onClick}><span class="grow cut">${name}</span>${note && html`<span class="micro dim">${note}</span>`}</button>`;

const kindList = ({ vFilters }) => {
  if (!vFilters) return null;
  const { builtIn, plugins, loading, note, onRefresh, folderLabel, onFolder } = vFilters.kinds;
  return html`<div class="flt-kinds">${builtIn.map(kindRow)}<hr class="hr" />
    <div class="row"><span class="cap grow">Плагины</span>${
  iconButton('Обновить список', loading ? spinner(14) : 'i-rotate', onRefresh, { size: 14 })}${
  iconButton(folderLabel, 'i-folder', onFolder, { size: 14 })}</div>
    ${plugins.map(kindRow)}${note && html`<p class="small muted">${note}</p>`}</div>`;
};

const param = (o) => (o.options ? html`<div class="ve-slider"><div>${o.label}</div>${segmentBar(o.options, { label: o.label })}</div>` : slider(o));

const settings = ({ title, note, params, window: plugin, error }) => html`<h3 class="cut">${title}</h3>${note && html`<p class="small muted">${nbsp(note)}</p>`}${
  params.map(param)}${plugin && btn(plugin.label, plugin.onClick, { kind: 'sm', icon: 'i-app-window', disabled: plugin.disabled })}${
  error && filterError({ text: error })}`;

const noFilters = () => html`<p class="small muted">${nbsp('Фильтров пока нет. Они работают по порядку, сверху вниз: обычно сначала убирают шум, а потом выравнивают громкость.')}</p>`;

function hearButton({ label, active, loading, onClick }, i) {
  const icon = loading ? spinner(14) : active ? stopGlyph() : i === 0 && 'i-play';
  return btn(label, onClick, { kind: i === 0 ? 'sm' : 'sm quiet', icon, 'aria-pressed': active });
}

export function renderFilters(app, v) {
  const f = v.vFilters;
  if (!f) return null;
  const add = (e) => app.openAnchored(ADD_LIST, e, kindList, { upwards: true });
  return html`<div class="modal-shade flt-shade" style=${{ zIndex: Z.audioFilters, borderRadius: v.frameRadius }} onClick=${own(f.onClick)}><${Dialog}
    label="Фильтры звука" initialFocus="root" onClose=${f.onEscape}><div class="flt-window">
    <header><h2 class="grow">Фильтры звука <span class="muted">· ${f.track}</span></h2>${iconButton('Закрыть', 'i-x', f.onClose, { size: 16 })}</header>
    <div class="flt-body"><div class="flt-chain"><div role="listbox" aria-label="Цепочка" onContextMenu=${f.onContext}>${f.rows.map(filterRow)}</div>
      ${btn('Добавить фильтр', add, { kind: 'sm', icon: 'i-plus', disabled: f.isFull, 'aria-haspopup': 'true', 'aria-expanded': isOpen(app, ADD_LIST) })}</div>
      <div class="flt-settings ve-group" key=${f.settings?.id}>${f.settings ? settings(f.settings) : noFilters()}${f.problem && filterError({ text: f.problem })}</div></div>
    <footer>${f.hear.map(hearButton)}<span class="small muted grow cut">${f.heard}</span>${
  btn('Готово', f.onClose, { kind: 'sm primary' })}</footer></div>${f.menu && contextMenu(f.menu)}<//></div>`;
}
