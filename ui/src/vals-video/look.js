// The tabs «Кадр», «Курсор» and «Камера».
import { BG_PRESETS, CURSOR_STYLES, LOOK, WALLPAPERS, isPlain } from '../video-timeline.js';
import { PERCENT, PIXELS, hint, partControls, shapeTiles } from './controls.js';

const BACKGROUNDS = { none: 'Нет', color: 'Цвет', gradient: 'Градиент', wallpaper: 'Обои', image: 'Фото' };
const BACKGROUND_COLOURS = { '#1b1f24': 'Графит', '#f4f7f9': 'Белый', '#1f6f8b': 'Морской', '#3b5bdb': 'Синий', '#f5c261': 'Песочный' };
const BORDER_COLOURS = { '#ffffff': 'Белый', '#14181f': 'Чёрный', '#78defa': 'Голубой', '#ffd45c': 'Жёлтый', '#ff6a4d': 'Коралловый' };
const FIRST_WALLPAPERS = ['beautiful-blue-001', 'deep-dusk-022', 'green-glory-011', 'pretty-in-pink-002', 'vibrant-vista-006', 'vibrant-vista-016'];

function gradientRows(background) {
  const { preset, from, to, angle } = background.values;
  const presets = BG_PRESETS.map(({ id }) => ({ preset: id, ...background.is('preset', id) }));
  const own = { label: 'Свой градиент', dot: `linear-gradient(${angle}deg, ${from}, ${to})`, ...background.is('preset', 'custom') };
  const tiles = { kind: 'tiles', columns: 7, tiles: [...presets, own] };
  return preset !== 'custom' ? [tiles] : [
    tiles,
    { kind: 'pickers', label: 'Цвета', tiles: [background.picker('from', 'Первый цвет'), background.picker('to', 'Второй цвет')] },
    background.slider('angle', 'Угол', { text: (degrees) => `${degrees}°` }),
  ];
}

/** Folded, one row that always holds the chosen one. */
function wallpaperTiles(background, all) {
  const { wallpaper } = background.values;
  const row = FIRST_WALLPAPERS.includes(wallpaper) ? FIRST_WALLPAPERS : [wallpaper, ...FIRST_WALLPAPERS.slice(1)];
  const shown = all ? WALLPAPERS : row.map((wanted) => WALLPAPERS.find(({ id }) => id === wanted));
  return { kind: 'tiles', tiles: shown.map(({ id, name }) => ({ label: name, image: `wallpapers/thumb/${id}.jpg`, ...background.is('wallpaper', id) })) };
}

function photoTile(editor, { image }) {
  const look = image ? { label: 'Заменить фото', image: editor.background.photoAddress(image), on: true } : { label: 'Выбрать фото', icon: 'i-plus' };
  return { kind: 'tiles', big: true, tiles: [{ ...look, onClick: () => editor.pickPhoto() }] };
}

function backgroundGroup(editor, p) {
  const background = partControls(editor, p, 'background');
  const { allWallpapers } = editor.vEd;
  const blur = background.slider('blur', 'Размытие фона', PIXELS);
  const rows = {
    none: () => [],
    color: () => [background.colours('color', BACKGROUND_COLOURS)],
    gradient: () => gradientRows(background),
    wallpaper: () => [wallpaperTiles(background, allWallpapers), blur],
    image: () => [photoTile(editor, p.background), blur],
  }[p.background.kind]();
  const unfold = {
    label: allWallpapers ? 'Свернуть' : 'Все обои', after: allWallpapers ? 'i-chevup' : 'i-chevd', onClick: () => editor.set({ allWallpapers: !allWallpapers }),
  };
  return { title: 'Фон', action: p.background.kind === 'wallpaper' && unfold, rows: [background.pills('kind', BACKGROUNDS), ...rows] };
}

export function frameTab(editor, p) {
  const frame = partControls(editor, p, 'frame');
  const ratios = [['source', p.crop.w, p.crop.h, 'Как у записи'], ['16:9', 16, 9], ['1:1', 1, 1], ['9:16', 9, 16], ['4:3', 4, 3]]
    .map(([aspect, w, h, label = aspect]) => ({ w, h, label, ...frame.is('aspect', aspect) }));
  const off = isPlain(p) && 'Сначала выберите фон';
  const { min, max } = LOOK.frame.shadow_x;
  const offset = {
    kind: 'pad', x: p.frame.shadow_x, y: p.frame.shadow_y, min, max, snap: 3, unit: 'px',
    onChange: (x, y) => frame.set({ shadow_x: x, shadow_y: y }, 'shadow offset'), onEnd: () => editor.endGroup(),
  };
  return [
    { title: 'Формат кадра', action: { label: 'Обрезать', icon: 'i-crop', onClick: () => editor.startCrop() }, rows: [{ kind: 'ratios', ratios }] },
    backgroundGroup(editor, p),
    off && { rows: [hint(`${off}: отступ, углы и тень видны только на нём.`)] },
    { title: 'Рамка', off, rows: [frame.slider('pad', 'Отступ', PIXELS), frame.slider('round', 'Скругление', PERCENT), frame.slider('smooth', 'Плавность углов', PERCENT)] },
    { title: 'Тень', off, rows: [frame.slider('shadow', 'Сила', { per: 100, ...PERCENT }), frame.slider('shadow_blur', 'Размытие', PERCENT), offset] },
  ];
}

export function cursorTab(editor, p) {
  const cursor = partControls(editor, p, 'cursor');
  const off = !editor.trail && 'У этой записи нет следа мыши';
  const hidden = off || (!p.cursor.show && 'Курсор скрыт');
  const styles = Object.entries(CURSOR_STYLES).map(([style, look]) => ({ label: look.name, cursor: look, ...cursor.is('style', style) }));
  return [
    { off, rows: [cursor.toggle('show', 'Показывать курсор', off && { on: false })] },
    { title: 'Вид', off: hidden, rows: [{ kind: 'tiles', big: true, tiles: styles }] },
    { title: 'Движение', off: hidden, rows: [cursor.slider('scale', 'Размер', { step: 5, ...PERCENT }), cursor.slider('smooth', 'Плавность', PERCENT)] },
    { title: 'Клик', off, rows: [
      cursor.pills('click', { none: 'Нет', ring: 'Круги', press: 'Нажатие' }),
      cursor.slider('click_size', 'Размер кругов', { step: 5, ...PERCENT, disabled: p.cursor.click !== 'ring', hint: 'Сначала выберите круги' }),
    ] },
    { rows: [hint(off || 'Курсор дорисован по следу мыши: в записи его нет, поэтому вид можно менять когда угодно.')] },
  ];
}

export function cameraTab(editor, p) {
  const camera = partControls(editor, p, 'webcam');
  const off = !editor.cam && 'Камера в этой записи не снималась';
  return [
    { off, rows: [camera.toggle('show', 'Показывать камеру', off && { on: false })] },
    { title: 'Форма', off, rows: [shapeTiles(camera)] },
    { title: 'Вид', off, rows: [
      camera.slider('size', 'Размер', PERCENT),
      camera.slider('margin', 'Отступ от края', PERCENT),
      p.webcam.shape !== 'circle' && camera.slider('radius', 'Скругление', PERCENT),
    ] },
    { title: 'Обводка', off, rows: [camera.slider('border', 'Толщина', PIXELS), camera.colours('border_color', BORDER_COLOURS)] },
    { rows: [hint(off || 'Место выбирается на сцене: перетащите камеру мышью.')] },
  ];
}
