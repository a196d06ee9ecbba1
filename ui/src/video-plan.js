// The export's plan: every frame of the clip, walked with the functions that move the stage, and written down as
// rows and runs. The program computes nothing of it again. No document, no window.
import { wait } from './common.js';
import {
  blurAt, blurSpec, cameraAt, contentRect, frameCount, fxAt, isPlain, laneOf, musicSpan, outDuration, outSegments,
  spotAt, spotSpec, spritePlace, stageSize, toSrc, webcamKey, webcamRect, webcamRectAt,
} from './video-timeline.js';
import { filtersJob } from './video/filter-types.js';

/** A ring lives 0.4 s, and nobody clicks ten times a second. */
export const SLOTS = 4;
export const SPRITE = 256;

export function needsBackdrop(p) {
  const stage = stageSize(p);
  const content = contentRect(p, stage);
  return !isPlain(p) || content.w !== stage.w || content.h !== stage.h;
}

/** Rows [frame, …values], written only where the values change. */
class Changes {
  rows = [];

  put(frame, values) {
    const last = this.rows.at(-1);
    if (!last || values.some((value, i) => value !== last[i + 1])) this.rows.push([frame, ...values]);
  }
}

/** A sprite's rows; while it is hidden it keeps its last place. */
class SpriteTrack extends Changes {
  place = [0, 0, 2];

  show(frame, sprite) {
    if (sprite) this.place = spritePlace(sprite);
    this.put(frame, [...this.place, sprite?.a ?? 0]);
  }

  get wasSeen() {
    return this.rows.some((row) => row[4] > 0);
  }
}

/** A ring keeps its slot for its whole life. */
class RingSlots {
  tracks = Array.from({ length: SLOTS }, () => new SpriteTrack());

  rings = Array(SLOTS).fill(null);

  show(frame, rings) {
    this.rings = this.rings.map((owner) => (owner && rings.find(({ t }) => t === owner.t)) || null);
    for (const ring of rings) {
      const free = this.rings.indexOf(null);
      if (free >= 0 && !this.rings.includes(ring)) this.rings[free] = ring;
    }
    this.tracks.forEach((track, slot) => track.show(frame, this.rings[slot]));
  }
}

/** Runs [first, end, value] of the frames that have a value. */
class Runs {
  runs = [];

  put(frame, value) {
    if (value === null) return;
    const last = this.runs.at(-1);
    if (last?.[1] === frame && last[2] === value) last[1] += 1;
    else this.runs.push([frame, frame + 1, value]);
  }
}

/** Numbers the camera's views: −1 is hidden, and the panel's own view needs no run. */
class CameraViews extends Runs {
  looks = [];

  numbers = new Map();

  constructor(usual) {
    super();
    this.numbers.set(webcamKey(usual), null).set(webcamKey(null), -1);
  }

  show(frame, place) {
    const key = webcamKey(place);
    if (!this.numbers.has(key)) this.numbers.set(key, this.looks.push(place) - 1);
    this.put(frame, this.numbers.get(key));
  }
}

function musicOf(p, segments) {
  const length = outDuration(p);
  return laneOf(p, 'music').map((block) => ({ block, ...musicSpan(block, p, segments) }))
    .filter(({ at, len }) => len > 0 && at < length)
    .map(({ block, at, len, offset }) => ({
      file: block.file, at_ms: at, len_ms: Math.min(len, length - at), offset_ms: offset, volume: block.volume,
      fade_in_ms: block.fade_in, fade_out_ms: block.fade_out, duck: block.duck,
    }));
}

function soundOf(p, segments) {
  const { mic, sys, mix, filters, mic_clean: micClean } = p.sound;
  const levels = { volume: { mic, sys, mix }, mic_clean: !!micClean };
  return p.export.format === 'mp4'
    ? { ...levels, audio: p.export.audio, filters: filtersJob(filters), music: musicOf(p, segments) }
    : { ...levels, audio: 'none', filters: null, music: [] };
}

const segmentRow = ({ from, to, out, mute }) => (out === to - from && !mute ? [from, to] : [from, to, out, mute ? 1 : 0]);
const box = ({ x, y, w, h }) => [x, y, w, h];

function blurRow([first, end, block], p) {
  const spec = blurSpec(block, p);
  return [first, end, ...box(spec), spec.kind, spec.size];
}

function spotRow([first, end, block]) {
  const spec = spotSpec(block);
  return [first, end, ...box(spec), Math.round(spec.dim * 100), spec.radius];
}

/** `webcam` is the size of the camera's frame. Yields now and then, so that the window lives through an hour's clip. */
export async function exportPlan(p, trail, { yieldEvery = 5000, onProgress, webcam = null } = {}) {
  const { format, fps } = p.export;
  const frames = frameCount(p);
  const segments = outSegments(p);
  const stage = stageSize(p);
  const content = contentRect(p, stage);
  const [camera, cursor, rings, blur, spot] = [new Changes(), new SpriteTrack(), new RingSlots(), new Runs(), new Runs()];
  const views = new CameraViews(webcamRect(p, webcam, stage));
  const viewsChange = !!webcam && laneOf(p, 'camera').length > 0;

  for (let i = 0; i < frames; i += 1) {
    if (i > 0 && i % yieldEvery === 0) {
      onProgress?.(i / frames);
      await wait(0);
    }
    const t = toSrc((i * 1000) / fps, p, segments);
    const view = cameraAt(t, p, trail);
    camera.put(i, box(view));
    blur.put(i, blurAt(t, p));
    spot.put(i, spotAt(t, p));
    if (viewsChange) views.show(i, webcamRectAt(t, p, webcam, stage));
    if (!trail) continue;
    const fx = fxAt(t, p, trail, view, stage, content);
    cursor.show(i, fx.cursor);
    rings.show(i, fx.rings);
  }
  onProgress?.(1);

  const slots = rings.tracks.filter((track) => track.wasSeen).map((track) => track.rows);
  return {
    format,
    fps,
    frames,
    stage,
    segments: segments.map(segmentRow),
    content: { x: content.x, y: content.y, w: content.w, h: content.h },
    camera: camera.rows,
    highlight: null,
    ripples: slots.length ? slots : null,
    cursor: cursor.wasSeen ? cursor.rows : null,
    webcamLooks: views.looks,
    webcam_runs: views.runs,
    blur: blur.runs.map((run) => blurRow(run, p)),
    spot: spot.runs.map(spotRow),
    ...soundOf(p, segments),
  };
}
