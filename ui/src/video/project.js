// The edit project: every member with its range and default, and the reading of a stored one.
import { asList, asRecord, clamp, isRecord } from '../common.js';
import { filtersJob, normaliseChain } from './filter-types.js';
import { CORNERS } from './geometry.js';
import { BG_PRESETS, CURSOR_STYLES, WALLPAPERS } from './looks.js';
import { even, evenDown } from './numbers.js';
import { choice, colour, flag, number, readAll, text } from './readers.js';

export const LIMITS = { cuts: 2000, splits: 2000, speed: 500, blocks: 500, points: 64, segments: 2001 };
export const MIN_KEPT_MS = 100;
export const MIN_BLOCK_MS = 300;
export const MIN_AREA = 16;
export const MIN_CROP = 64;
export const SPEEDS = [1, 1.5, 2, 3, 4, 8];

export const defaultFps = (format) => (format === 'mp4' ? 30 : 15);
/** Browsers show a GIF's frame that lasts less than 20 ms for 100 ms. */
export const mostFps = (format) => (format === 'gif' ? 50 : 60);

const share = number(0, 1, 1, 3);
const shape = choice(['circle', 'square', 'rect', 'tall']);
const volume = number(0, 200, 100);

/** The members that make the look of a clip. */
export const LOOK = {
  frame: {
    aspect: choice(['source', '16:9', '1:1', '9:16', '4:3']),
    pad: number(0, 400, 64),
    round: number(0, 100, 3),
    smooth: number(0, 100, 60),
    shadow: number(0, 1, 0.45, 2),
    shadow_blur: number(0, 100, 47),
    shadow_x: number(-60, 60, 0),
    shadow_y: number(-60, 60, 18),
    // Older projects may name a title bar; none is drawn any more.
    chrome: choice(['none']),
    chrome_dark: flag(false),
    chrome_title: text(120),
  },
  background: {
    kind: choice(['gradient', 'none', 'color', 'image', 'wallpaper']),
    preset: choice([...BG_PRESETS.map(({ id }) => id), 'custom']),
    color: colour('#1b1f24'),
    image: (path) => (typeof path === 'string' && path && path.length <= 1024 ? path : null),
    blur: number(0, 60, 0),
    wallpaper: choice(WALLPAPERS.map(({ id }) => id)),
    from: colour('#2b5cff'),
    to: colour('#22d3ee'),
    angle: number(0, 359, 135),
  },
  cursor: {
    show: flag(true),
    style: choice(Object.keys(CURSOR_STYLES)),
    scale: number(50, 300, 100),
    smooth: number(0, 100, 60),
    click: choice(['ring', 'none', 'press']),
    click_size: number(50, 200, 100),
  },
  webcam: {
    show: flag(true),
    shape,
    at: (at) => [share(asList(at)[0]), share(asList(at)[1])],
    size: number(10, 50, 26),
    margin: number(0, 10, 3),
    radius: number(0, 100, 20),
    border: number(0, 12, 0),
    border_color: colour('#ffffff'),
  },
  sound: { mic: volume, sys: volume, mix: volume, filters: filtersJob, mic_clean: flag(false) },
  zoom: { level: number(1, 4, 1.8, 2) },
};

// ---- rectangles and blocks -------------------------------------------------------------------

export const wholeFrame = (source) => ({ x: 0, y: 0, w: evenDown(source.w), h: evenDown(source.h) });

/** Even, inside the frame and no side shorter than `least`; the default is given in shares of the frame. */
const rectangle = (source, least, [x0, y0, w0, h0]) => (stored) => {
  const { w: width, h: height } = wholeFrame(source);
  const read = (name, fallback, min, max) => clamp(even(Number.isFinite(stored?.[name]) ? stored[name] : fallback), min, max);
  const w = read('w', w0 * width, Math.min(least, width), width);
  const h = read('h', h0 * height, Math.min(least, height), height);
  return { x: read('x', x0 * width, 0, width - w), y: read('y', y0 * height, 0, height - h), w, h };
};

const points = ({ w, h, ms }) => (stored) => asList(stored)
  .filter((point) => Array.isArray(point) && point.length === 3 && point.every(Number.isFinite))
  .map((point) => point.map((value, i) => clamp(Math.round(value), 0, [ms, w, h][i])))
  .sort((a, b) => a[0] - b[0]).slice(0, LIMITS.points);

const MUSIC_FILE = /^[^\\/:*?"<>|\p{Cc}]{1,200}\.video-music-\d{1,6}\.(mp3|m4a|aac|wav|ogg|flac|opus)$/iu;
const DAY_MS = 86400000;

const BLOCKS = {
  zoom: ({ source, zoom }) => ({
    level: number(1, 4, zoom.level, 2),
    x: number(0, source.w, source.w / 2),
    y: number(0, source.h, source.h / 2),
    follow: flag(false),
    ease: number(0, 2000, 800),
    pts: points(source),
  }),
  camera: (p, { layout }) => ({
    layout: choice(['center', 'hide', 'corner', 'full']),
    shape,
    corner: choice(Object.keys(CORNERS), 'br'),
    size: ['hide', 'corner', 'full'].includes(layout) ? number(10, 50, 26) : number(30, 90, 60),
  }),
  blur: ({ source }) => ({
    kind: choice(['blur', 'pixel']), amount: number(1, 100, 60), rect: rectangle(source, MIN_AREA, [0.35, 0.4, 0.3, 0.2]),
  }),
  spot: ({ source }) => ({
    dim: number(10, 95, 55), round: number(0, 100, 20), rect: rectangle(source, MIN_AREA, [0.3, 0.25, 0.4, 0.5]),
  }),
  music: () => ({
    file: (file) => file,
    name: text(80, 'Музыка'),
    dur: number(0, DAY_MS, 0),
    offset: number(0, DAY_MS, 0),
    volume: number(0, 100, 60),
    fade_in: number(0, 10000, 1000),
    fade_out: number(0, 10000, 2000),
    duck: flag(true),
  }),
};

export const LANES = Object.keys(BLOCKS);

/** The readers of a block's own members; they may depend on the project and on the block. */
export const blockReaders = (p, lane, block) => BLOCKS[lane](p, block);

export const readBlock = (p, lane, block) => (
  { id: block.id, from: block.from, to: block.to, ...readAll(blockReaders(p, lane, block), block) });

// ---- lists over time -------------------------------------------------------------------------

/** The stored spans that have a length inside low…high, cut to it and sorted. */
const spansInside = (stored, low, high) => asList(stored)
  .filter((span) => isRecord(span) && Number.isFinite(span.from) && Number.isFinite(span.to))
  .map((span) => ({ ...span, from: clamp(Math.round(span.from), low, high), to: clamp(Math.round(span.to), low, high) }))
  .filter(({ from, to }) => from < to).sort((a, b) => a.from - b.from);

/** A later span starts where the earlier one ends; what is left of it must be `least` long. */
function withoutOverlap(spans, least) {
  const kept = [];
  for (const span of spans) {
    const from = Math.max(span.from, kept.at(-1)?.to ?? 0);
    if (span.to - from >= least) kept.push({ ...span, from });
  }
  return kept;
}

export function readCuts(stored, { start, end }) {
  const cuts = [];
  for (const { from, to } of spansInside(stored, start, end)) {
    const last = cuts.at(-1);
    if (last && from <= last.to) last.to = Math.max(last.to, to);
    else cuts.push({ from, to });
  }
  return cuts;
}

export const readSplits = (stored, { start, end }) => [...new Set(asList(stored).filter(Number.isFinite).map(Math.round))]
  .filter((t) => t > start && t < end).sort((a, b) => a - b);

export const readSpeeds = (stored, ms) => withoutOverlap(spansInside(stored, 0, ms)
  .map(({ from, to, speed, mute }) => ({ from, to, speed: choice(SPEEDS)(speed), mute: mute === true }))
  .filter(({ speed, mute }) => speed !== 1 || mute), 1);

function readTrim(stored, ms) {
  const least = Math.min(MIN_KEPT_MS, ms);
  const start = number(0, ms - least, 0)(stored?.start);
  return { start, end: number(start + least, ms, ms)(stored?.end) };
}

function readLane(p, lane, stored) {
  const usable = spansInside(stored, 0, p.source.ms).filter(({ file }) => lane !== 'music' || (typeof file === 'string' && MUSIC_FILE.test(file)));
  const taken = new Set();
  return withoutOverlap(usable, MIN_BLOCK_MS).slice(0, LIMITS.blocks).map((block, i) => {
    const wanted = typeof block.id === 'string' && /^[a-z0-9-]{1,24}$/.test(block.id) ? block.id : `${lane}${i + 1}`;
    let id = wanted;
    for (let n = 2; taken.has(id); n += 1) id = `${wanted}-${n}`;
    taken.add(id);
    return readBlock(p, lane, { ...block, id });
  });
}

// ---- the whole project -----------------------------------------------------------------------

/** Members of older projects, in their present places. */
function modernised(stored) {
  const [frame, webcam, cursor, zoom, lanes] = ['frame', 'webcam', 'cursor', 'zoom', 'lanes'].map((name) => asRecord(stored[name]));
  const speedLane = asList(lanes.speed).filter(isRecord);
  return {
    ...stored,
    frame: { round: Number.isFinite(frame.radius) ? clamp(frame.radius, 0, 80) / 4.8 : undefined, ...frame },
    webcam: { at: CORNERS[webcam.corner], ...webcam },
    cursor: { click: cursor.clicks === false ? 'none' : undefined, ...cursor },
    lanes: { ...lanes, zoom: [...asList(lanes.zoom), ...asList(zoom.manual)] },
    speed: [...asList(stored.speed), ...speedLane],
    splits: [...asList(stored.splits), ...speedLane.flatMap(({ from, to }) => [from, to])],
  };
}

function readSource(facts) {
  const known = [facts.w, facts.h].every((side) => side >= 2 && side <= 16384);
  const count = number(0, Number.MAX_SAFE_INTEGER, 0);
  return {
    path: String(facts.path ?? ''), size: count(facts.size), mtime: count(facts.mtime),
    w: known ? Math.round(facts.w) : 1920, h: known ? Math.round(facts.h) : 1080, ms: number(0, 1e9, 0)(facts.ms),
  };
}

export const ownHeight = (source) => clamp(evenDown(source.h), 144, 2160);

function readExport(stored, source) {
  const format = choice(['mp4', 'gif', 'webp'])(stored.format);
  return {
    format,
    height: even(number(144, 2160, ownHeight(source))(stored.height)),
    fps: number(5, mostFps(format), defaultFps(format))(stored.fps),
    audio: choice(['mix', 'mic', 'sys', 'none'])(stored.audio),
  };
}

/** A whole and sound project out of anything. `facts` are the video's: path, size, mtime, w, h, ms. */
export function normalise(project, facts) {
  const stored = modernised(asRecord(project));
  const source = readSource(facts);
  const trim = readTrim(stored.trim, source.ms);
  const p = {
    v: 2,
    source,
    trim,
    cuts: readCuts(stored.cuts, trim).slice(0, LIMITS.cuts),
    splits: readSplits(stored.splits, trim).slice(0, LIMITS.splits),
    speed: readSpeeds(stored.speed, source.ms).slice(0, LIMITS.speed),
    crop: rectangle(source, MIN_CROP, [0, 0, 1, 1])(stored.crop),
    ...Object.fromEntries(Object.entries(LOOK).map(([name, readers]) => [name, readAll(readers, stored[name])])),
    export: readExport(asRecord(stored.export), source),
    shown: [...new Set(asList(stored.shown))].filter((lane) => lane !== 'zoom' && LANES.includes(lane)),
  };
  return { ...p, lanes: Object.fromEntries(LANES.map((lane) => [lane, readLane(p, lane, stored.lanes[lane])])) };
}

/** What a clip hands on to the next recordings. Its sound filters stay with it: they suit one voice in one room. */
export function lookOf({ frame, background, cursor, webcam, zoom, sound, export: file }) {
  const { image, ...fill } = asRecord(background);
  const { mic_clean: micClean, filters, ...levels } = asRecord(sound);
  return { frame, background: fill, cursor, webcam, zoom, sound: levels, export: { format: file?.format, fps: file?.fps } };
}

// ---- the stored project and the video as it is now --------------------------------------------

const SAME_LENGTH_MS = 500;  // a smaller copy may end some frames earlier

const differs = (then, now) => ['size', 'mtime'].some((name) => then?.[name] > 0 && now[name] > 0 && then[name] !== now[name]);

/** Another video has taken the place of the one that the project cuts. */
export const isOfAnotherVideo = (stored, facts) => !!stored && !stored.newer && differs(stored.source, facts)
  && !(Math.abs(asRecord(stored.source).ms - facts.ms) <= SAME_LENGTH_MS);

/** The project for the same video in another size: a smaller copy, say. */
function fitted(stored, facts) {
  const then = asRecord(stored.source);
  if (!differs(then, facts) || !(then.w > 0 && then.h > 0)) return stored;
  const p = normalise(stored, then);
  const [sx, sy] = [facts.w / p.source.w, facts.h / p.source.h];
  const scaled = ({ x, y, w, h }) => ({ x: x * sx, y: y * sy, w: w * sx, h: h * sy });
  const { zoom, blur, spot, ...lanes } = p.lanes;
  const withRect = (block) => ({ ...block, rect: scaled(block.rect) });
  return {
    ...p,
    trim: { ...p.trim, end: p.trim.end < p.source.ms ? p.trim.end : facts.ms },
    crop: scaled(p.crop),
    export: { ...p.export, height: p.export.height === ownHeight(p.source) ? undefined : p.export.height },
    lanes: {
      ...lanes,
      zoom: zoom.map((block) => ({ ...block, x: block.x * sx, y: block.y * sy, pts: block.pts.map(([t, x, y]) => [t, x * sx, y * sy]) })),
      blur: blur.map(withRect),
      spot: spot.map(withRect),
    },
  };
}

/** The project that a record opens with: the stored one while it fits the video, else a new one in the default look. */
export function projectFor(info, facts, defaults) {
  const stored = info.project;
  if (stored && !stored.newer && !isOfAnotherVideo(stored, facts)) {
    // The photo is the record's own file, wherever the record lies by now.
    const p = fitted(stored, facts);
    return normalise({ ...p, background: { ...p.background, image: info.bg } }, facts);
  }
  const look = lookOf(asRecord(defaults));
  const noPhoto = look.background.kind === 'image' && !info.bg;
  const background = { ...look.background, image: info.bg, ...(noPhoto && { kind: undefined }) };
  const { mic, sys } = asRecord(asRecord(defaults?.sound).filters);
  // A microphone that was filtered while it recorded would be filtered twice. Where that failed, all of its clean copy is filtered.
  const live = info.mic_live;
  const micClean = !!info.mic_clean && Number.isFinite(live?.failed_at_ms) && normaliseChain(mic).some(({ on }) => on);
  const filters = { mic: live && !micClean ? [] : mic, sys };
  return normalise({ ...look, background, sound: { ...look.sound, filters, mic_clean: micClean } }, facts);
}
