// The level bars of the sound tab. The peaks come from the program's ten-second pieces of a track, fetched a little
// ahead of the playhead and only while the bars are on the screen.
import { meterColor, meterPct } from '../ds.js';

const PIECE_MS = 10000;
const STEP_MS = 50;
const STEP_SAMPLES = (2 * 48000 * STEP_MS) / 1000;

/** The peak of every step of a stereo WAV file of 16 bits. */
function peaksOf(file) {
  const view = new DataView(file);
  let at = 12;
  while (view.getUint32(at) !== 0x64617461) at += 8 + view.getUint32(at + 4, true);   // "data"
  const samples = new Int16Array(file, at + 8, (file.byteLength - at - 8) >> 1);
  const peaks = new Float32Array(Math.ceil(samples.length / STEP_SAMPLES));
  for (let i = 0; i < samples.length; i += 1) {
    const step = Math.floor(i / STEP_SAMPLES);
    peaks[step] = Math.max(peaks[step], Math.abs(samples[i]) / 32768);
  }
  return peaks;
}

const bars = () => document.querySelectorAll('.ve-side [data-meter]');
const fill = (bar, level) => Object.assign(bar.style, { width: `${meterPct(level)}%`, background: meterColor(level) });

export class Meters {
  #editor;
  #app;
  /** By track and number of the piece. */
  #peaks = new Map();
  #wanted = [];
  #fetching = false;
  #shownAt = 0;

  constructor(editor, app) {
    this.#editor = editor;
    this.#app = app;
  }

  show(t, gains) {
    if (this.#editor.vEd.tab !== 'sound' || performance.now() - this.#shownAt < STEP_MS) return;
    this.#shownAt = performance.now();
    const piece = Math.floor(t / PIECE_MS);
    for (const bar of bars()) {
      const track = bar.dataset.meter;
      fill(bar, (this.#peaks.get(`${track} ${piece}`)?.[Math.floor((t % PIECE_MS) / STEP_MS)] ?? 0) * (gains[track] ?? 0));
    }
    this.prepare(t, Object.keys(gains));
  }

  prepare(t, tracks) {
    const piece = Math.floor(t / PIECE_MS);
    this.#wanted = [piece, piece + 1].flatMap((number) => tracks.map((track) => [track, number]));
    this.#fetchWanted();
  }

  /** A request cancels the one before it, also that of the filter window. */
  async #fetchWanted() {
    const { p, vEd, filters } = this.#editor;
    if (this.#fetching || !p || vEd.tab !== 'sound' || filters.state.track) return;
    const next = this.#wanted.find(([track, piece]) => !this.#peaks.has(`${track} ${piece}`) && piece * PIECE_MS < p.source.ms);
    if (!next) return;
    this.#fetching = true;
    await this.#fetch(...next);
    this.#fetching = false;
    this.#fetchWanted();
  }

  async #fetch(track, piece) {
    const { backend } = this.#app;
    const { key } = this.#editor;
    const peaks = this.#peaks;
    const name = `${track} ${piece}`;
    try {
      const { path, cancelled } = await backend.audioFiltersPreview(key, track, [], piece * PIECE_MS);
      if (!cancelled) peaks.set(name, peaksOf(await (await fetch(backend.fileUrl(path, 'asset'))).arrayBuffer()));
    } catch {
      peaks.set(name, []);   // a video without sound
    }
  }

  rest() { bars().forEach((bar) => fill(bar, 0)); }
  forget() { this.#peaks = new Map(); }
}
