// The sound of the stage: the recorded tracks at their levels, and the music.
// Plain media elements play it. An element that goes through web audio is heard a second behind its own time in this web
// view, and on after a pause; decoded buffers can't change their speed and keep their pitch. So nothing gets louder than
// its file, and levels above that keep the balance by making the others quieter.
import { clamp } from '../common.js';
import { blockAt, musicSpan, toOut } from '../video-timeline.js';
import { Follower } from './follower.js';
import { Meters } from './meters.js';
import { release } from './sources.js';

// As in the export, where one channel is spread over two when both sides are heard.
const MONO_GAIN = 0.71;

/** The gain of every recorded track, in a piece that is or isn't muted. */
export function trackGains({ sound, export: { audio } }, hasTracks, mute) {
  const gain = (track) => (mute || audio === 'none' || (hasTracks && audio !== 'mix' && audio !== track) ? 0 : sound[track] / 100);
  return hasTracks ? { mic: gain('mic') * (audio === 'mic' ? 1 : MONO_GAIN), sys: gain('sys') } : { mix: gain('mix') };
}

/** The music at a time of the recording: its file, the place in it and its gain; or null. */
export function musicAt(t, p, segments) {
  const block = blockAt(p.lanes.music, t);
  if (!block) return null;
  const { at, len, offset } = musicSpan(block, p, segments);
  const since = toOut(t, p, segments) - at;
  if (since > len) return null;
  const fade = (ms, length) => (length > 0 && len > 0 ? clamp(ms / Math.min(length, len), 0, 1) : 1);
  return { file: block.file, ms: offset + since, gain: (block.volume / 100) * fade(since, block.fade_in) * fade(len - since, block.fade_out) };
}

function setVolume(element, volume) {
  if (Math.abs(element.volume - volume) > 0.004 || (!volume && element.volume)) element.volume = volume;
}

export class Sound {
  #editor;
  #app;
  #meters;
  /** By path of the file. */
  #followers = new Map();

  constructor(editor, app) {
    this.#editor = editor;
    this.#app = app;
    this.#meters = new Meters(editor, app);
  }

  #follower(path) {
    if (!this.#followers.has(path)) this.#followers.set(path, new Follower(new Audio(this.#app.backend.fileSrc(path))));
    return this.#followers.get(path);
  }

  /** Opens the tracks and fetches their levels ahead of playing from `t`. */
  prepare(t) {
    const { p, tracks } = this.#editor;
    Object.values(tracks || {}).forEach((path) => this.#follower(path));
    this.#openMusic(t);
    this.#meters.prepare(t, Object.keys(trackGains(p, !!tracks, false)));
  }

  /** A file takes a moment to open, so that of the next block is opened early. */
  #openMusic(t) {
    const { p, music } = this.#editor;
    for (const { file } of p.lanes.music.filter(({ to }) => to > t).slice(0, 2)) if (music.has(file)) this.#follower(music.get(file));
  }

  /** `segment` is the one that plays at `t`; there is none during a jump. */
  follow(t, segment) {
    const { p, tracks, music: musicPaths, playback } = this.#editor;
    const video = this.#app.player.element;
    const gains = trackGains(p, !!tracks, !segment || segment.mute);
    const scale = 1 / Math.max(1, ...Object.values(trackGains(p, !!tracks, false)));
    const music = musicAt(t, p, playback.segments);
    // While the picture jumps the tracks wait, or they would run on into what was cut.
    const voices = Object.entries((!video.seeking && tracks) || {}).map(([track, path]) => ({ path, ms: t, rate: video.playbackRate, gain: gains[track] }));
    if (musicPaths.has(music?.file)) voices.push({ ...music, path: musicPaths.get(music.file), rate: 1 });

    setVolume(video, (gains.mix ?? 0) * scale);
    for (const [path, follower] of this.#followers) if (!voices.some((voice) => voice.path === path)) follower.pause();
    for (const { path, ms, rate, gain } of voices) {
      const follower = this.#follower(path);
      setVolume(follower.element, gain * scale);
      if (!video.seeking) follower.run(ms, rate);
    }
    this.#openMusic(t);
    this.#meters.show(t, gains);
  }

  /** The desktop remembers a program's last volume and gives it to its next sound, so each is left at full. */
  pause() {
    this.#followers.forEach((follower) => follower.pause());
    for (const { element } of [...this.#followers.values(), this.#app.player]) setVolume(element, 1);
    this.#meters.rest();
  }

  close() {
    this.pause();
    this.#followers.forEach(({ element }) => release(element));
    this.#followers.clear();
    this.#meters.forget();
  }
}
