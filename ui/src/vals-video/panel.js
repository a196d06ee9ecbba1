// The editor's panel: its tabs, and the tabs «Эффекты» and «Звук».
import { timeText } from '../ds-video.js';
import { filterLine } from '../video-defaults.js';
import { EFFECTS, normalise, withPart } from '../video-timeline.js';
import { TRACK_TITLES } from '../video/filter-types.js';
import { trackGains } from '../video/sound.js';
import { blockTab } from './blocks.js';
import { hint, partControls } from './controls.js';
import { addRow, addRows, listRow, playheadMark } from './effects.js';
import { cameraTab, cursorTab, frameTab } from './look.js';

/** Its controls stand in the resting panel while there is no project. */
const PLACEHOLDER = normalise(null, {});

function effectsTab(editor, p) {
  const { playback } = editor;
  const mark = () => playheadMark(editor);
  const listed = EFFECTS.flatMap((kind) => p.lanes[kind].map((block) => ({ kind, block })))
    .sort((a, b) => a.block.from - b.block.from).map(({ kind, block }) => listRow(editor, kind, block));
  const adding = () => addRows(editor, playback.time, (kind) => editor.addBlock(kind, playback.time));
  return [
    { liveTitle: () => `Добавить в ${timeText(playback.time)}`, rows: [{ kind: 'rows', adding, mark }] },
    { title: 'В ролике', rows: [listed.length ? { kind: 'rows', listed } : { kind: 'note', text: 'Пока ничего. Эффект можно добавить и на дорожке под роликом.' }] },
  ];
}

function recordedGroup(editor, p) {
  const sound = partControls(editor, p, 'sound');
  const channels = (editor.tracks ? ['mic', 'sys'] : ['mix']).map((track) => {
    const filters = filterLine(editor.filters, track);
    const label = TRACK_TITLES[track];
    return { ...sound.slider(track, label), kind: 'channel', meter: true, meterKey: track, filters: { ...filters, label: `${label}: ${filters.label}` } };
  });
  const clean = editor.info.mic_clean && sound.toggle('mic_clean', 'Чистый микрофон', {
    note: 'Без фильтров, включённых при записи', onClick: () => editor.setMicClean(!p.sound.mic_clean),
  });
  const isLoud = Object.values(trackGains(p, !!editor.tracks, false)).some((gain) => gain > 1);
  const unheard = [
    'Фильтры слышно в их окне и в готовом ролике.',
    clean && p.sound.mic_clean && 'Чистый микрофон — только в готовом ролике.',
    isLoud && 'Готовый ролик будет громче, чем слышно здесь.',
  ];
  return { title: 'Запись', rows: [...channels, clean, hint(unheard.filter(Boolean).join(' '))] };
}

function soundTab(editor, p) {
  const { tracks, playback } = editor;
  const names = tracks ? { mix: 'Всё', mic: 'Микрофон', sys: 'Компьютер', none: 'Ничего' } : { mix: 'Всё', none: 'Ничего' };
  const chosen = Object.hasOwn(names, p.export.audio) ? p.export.audio : 'mix';
  const options = Object.entries(names).map(([audio, label]) => (
    { label, on: audio === chosen, onClick: () => editor.edit((now) => withPart(now, 'export', { audio })) }));
  const adding = () => [{ ...addRow(editor, 'music', playback.time, () => editor.addMusic(playback.time)), label: 'Добавить музыку' }];
  const listed = p.lanes.music.map((block) => listRow(editor, 'music', block));
  return [
    recordedGroup(editor, p),
    { title: 'В ролик попадёт', rows: [{ kind: 'pills', options }, p.export.format !== 'mp4' && hint('GIF и WebP выгружаются без звука.')] },
    { title: 'Музыка', rows: [{ kind: 'rows', listed, adding, mark: () => playheadMark(editor) }] },
  ];
}

const TABS = {
  frame: ['Кадр', 'i-frame', frameTab],
  cursor: ['Курсор', 'i-pointer', cursorTab],
  camera: ['Камера', 'i-webcam', cameraTab],
  fx: ['Эффекты', 'i-wand', effectsTab],
  sound: ['Звук', 'i-audio-lines', soundTab],
};

export function panelVals(editor, selected) {
  const { p, vEd: { tab, sel, crop } } = editor;
  const block = selected?.block && selected;
  return {
    resting: !p || !!crop,
    cropping: !!crop,
    tabs: Object.entries(TABS).map(([key, [label, icon]]) => (
      { key, label, icon, on: key === tab, onClick: () => editor.set({ tab: key, sel: block ? null : sel }) })),
    /** Another page of the panel starts at its top. */
    page: block ? `${block.kind} ${block.block.id}` : tab,
    groups: (block ? blockTab(editor, block) : TABS[tab][2](editor, p || PLACEHOLDER)).filter(Boolean),
  };
}
