// The recording's time and the clip's: what is kept, how fast it runs, where a moment ends up.
import { two } from '../format.js';
import { blockAt } from './numbers.js';

export const STEP_FPS = 30;

/** The whole ms of the timeline's frame that is nearest to a time. */
export const onFrame = (ms) => Math.round((Math.round((ms * STEP_FPS) / 1000) * 1000) / STEP_FPS);

// Times are whole ms and frames begin at fractions: what means a frame aims a little into it.
export const INTO_FRAME_MS = 2;

/** When the frame began that is seen at `t`, out of the times at which all frames begin. */
export function frameStart(starts, t) {
  let [low, high] = [0, starts.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (starts[middle] <= t + INTO_FRAME_MS) low = middle + 1;
    else high = middle;
  }
  return low ? Math.min(starts[low - 1], t) : t;
}

/**
 * The block that lies on the frame of a moment. Frame 104 begins at 3466.7 ms, and a block that begins with it at 3467.
 * The recording's last frame may begin right before its end.
 */
export const blockOnFrame = (blocks, t, { source }) => blockAt(blocks, Math.min(t + INTO_FRAME_MS, source.ms - 1));

/** Minutes, seconds and the frame inside the second: "0:01:15". */
export function frameText(ms) {
  const frames = Math.floor(((ms > 0 ? ms : 0) * STEP_FPS) / 1000 + 1e-6);
  const seconds = Math.floor(frames / STEP_FPS);
  const minutes = Math.floor(seconds / 60);
  const head = minutes < 60 ? minutes : `${Math.floor(minutes / 60)}:${two(minutes % 60)}`;
  return `${head}:${two(seconds % 60)}:${two(frames % STEP_FPS)}`;
}

const endsOf = (spans) => spans.flatMap(({ from, to }) => [from, to]);

const edgesInside = ({ start, end }, times) => [...new Set([start, end, ...times])]
  .filter((t) => t >= start && t <= end).sort((a, b) => a - b);

/**
 * Ends are rounded to whole ms, so a frame of the file may fall just before a cut and show the first frame of what was cut.
 * The segment then ends before that frame.
 */
function endBeforeCuts(segments, { source, export: { fps } }) {
  let clipMs = 0;
  return segments.map((segment, i) => {
    const { to, out, speed } = segment;
    const end = clipMs + out;
    const beyondFrame = end - ((Math.ceil((end * fps) / 1000 - 1e-9) - 1) * 1000) / fps;
    const isCut = to < source.ms && segments[i + 1]?.from !== to;
    const spare = isCut && beyondFrame * speed <= INTO_FRAME_MS ? Math.min(Math.ceil(beyondFrame), out - 1) : 0;
    clipMs = end - spare;
    return { ...segment, to: to - Math.round(spare * speed), out: out - spare };
  });
}

/** What is kept, in stretches of one speed and one mute mark; `out` is a stretch's length in the clip. */
export function outSegments(p) {
  const { trim, cuts, speed: speeds } = p;
  const edges = edgesInside(trim, [...endsOf(cuts), ...endsOf(speeds)]);
  const segments = [];
  for (let i = 1; i < edges.length; i += 1) {
    const [from, to] = [edges[i - 1], edges[i]];
    if (blockAt(cuts, from)) continue;
    const { speed = 1, mute = false } = blockAt(speeds, from) || {};
    const last = segments.at(-1);
    if (last?.to === from && last.speed === speed && last.mute === mute) last.to = to;
    else segments.push({ from, to, speed, mute });
  }
  return endBeforeCuts(segments.map((s) => ({ ...s, out: Math.max(1, Math.round((s.to - s.from) / s.speed)) })), p);
}

export const outDuration = (p) => outSegments(p).reduce((sum, { out }) => sum + out, 0);

/** Time of the clip → time of the recording. Whoever asks often passes the segments in. */
export function toSrc(t, p, segments = outSegments(p)) {
  let start = 0;
  for (const { from, to, out } of segments) {
    if (t < start + out) return from + ((t - start) * (to - from)) / out;
    start += out;
  }
  return segments.at(-1)?.to ?? 0;
}

/** Time of the recording → time of the clip; a time inside a cut gives the cut's place. */
export function toOut(t, p, segments = outSegments(p)) {
  let start = 0;
  for (const { from, to, out } of segments) {
    if (t < from) return start;
    if (t < to) return start + ((t - from) * out) / (to - from);
    start += out;
  }
  return start;
}

const songLeft = ({ dur, offset = 0 }) => (dur > 0 ? Math.max(0, dur - offset) : Infinity);

/** Music plays on through cuts and fast pieces: only its ends move. It fades out with the song where that is shorter. */
export function musicSpan(block, p, segments = outSegments(p)) {
  const at = Math.round(toOut(block.from, p, segments));
  return { at, len: Math.min(Math.round(toOut(block.to, p, segments)) - at, songLeft(block)), offset: block.offset || 0 };
}

/** The time of the recording at which a song that begins at `from` is over. */
export function songEnd(from, song, p) {
  const segments = outSegments(p);
  const end = toOut(from, p, segments) + songLeft(song);
  return end < outDuration(p) ? toSrc(end, p, segments) : Infinity;
}

export const frameCount = (p) => Math.max(0, Math.ceil((outDuration(p) * p.export.fps) / 1000 - 1e-9));

/**
 * The moment of the file's frame that is nearest to `t`. What isn't in the clip has no frame and stays as it is; the clip's end
 * shows its last frame.
 */
export function exportMoment(t, p, segments = outSegments(p)) {
  const beyond = t - segments.at(-1)?.to;
  if (!blockAt(segments, t) && !(beyond >= 0 && beyond <= INTO_FRAME_MS)) return t;
  const { fps } = p.export;
  const length = segments.reduce((sum, { out }) => sum + out, 0);
  const frame = Math.min(Math.round((toOut(t, p, segments) * fps) / 1000), Math.ceil((length * fps) / 1000 - 1e-9) - 1);
  return toSrc((frame * 1000) / fps, p, segments);
}

/** The first time inside a block whose picture is the block's own: after a fast piece its first may be that of a moment before. */
export function firstShown(block, p, segments = outSegments(p)) {
  for (let t = block.from; t < block.to; t += 1000 / STEP_FPS) if (blockOnFrame([block], exportMoment(t, p, segments), p)) return t;
  return block.from;
}

/** The kept part, divided wherever the user split it, cut it or changed its speed. */
export function piecesOf({ trim, cuts, splits, speed: speeds }) {
  const edges = edgesInside(trim, [...splits, ...endsOf(cuts), ...endsOf(speeds)]);
  return edges.slice(1).map((to, i) => ({ from: edges[i], to })).filter(({ from }) => !blockAt(cuts, from));
}

export const pieceAt = (t, p) => blockAt(piecesOf(p), t);

export function speedAt(t, p) {
  const { speed = 1, mute = false } = blockAt(p.speed, t) || {};
  return { speed, mute };
}
