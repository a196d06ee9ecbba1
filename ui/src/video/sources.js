// What the editor loads besides the project: the video's measures, pictures, thumbnails, the length of music.
import { clamp } from '../common.js';
import { painted } from '../video-paint.js';

const METADATA_LIMIT_MS = 5000;

/** Resolves when the element knows its file, has given up on it, or takes too long. */
function metadata(element) {
  if (element.readyState || element.error) return Promise.resolve();
  return new Promise((resolve) => {
    const watching = new AbortController();
    const done = () => {
      watching.abort();
      resolve();
    };
    for (const name of ['loadedmetadata', 'error']) element.addEventListener(name, done, { signal: watching.signal });
    setTimeout(done, METADATA_LIMIT_MS);
  });
}

/** A media element keeps its decoder until it is told to let go. */
export function release(element) {
  element.pause();
  element.removeAttribute('src');
  element.load();
}

/**
 * Puts the source into the player and gives its {w, h, ms}, or null. The export cuts the file by the probe's numbers:
 * a preview copy has others, and a foreign file with turned or oblong pixels may have, too.
 */
export async function measureVideo({ player, backend }, row, key, { imported, source }) {
  const loading = imported && player.state.path !== source.path ? player.load(row, source.path) : player.ensureLoaded();
  const probed = () => backend.videoSourceMeta(key).catch(() => null);
  const shown = async () => {
    if (await loading) await metadata(player.element);
    const { videoWidth: w, videoHeight: h, duration } = player.element;
    const isOriginal = player.state.path === source.path && !player.state.isCopy;
    return isOriginal && w > 0 && h > 0 && duration > 0 && Number.isFinite(duration) ? { w, h, ms: Math.round(duration * 1000) } : null;
  };
  return imported ? await probed() || shown() : await shown() || probed();
}

/** The length in ms; 0 when it can't be told. */
export async function soundLength(address) {
  const element = Object.assign(new Audio(), { preload: 'metadata', src: address });
  await metadata(element);
  const { duration } = element;
  release(element);
  return Number.isFinite(duration) ? Math.round(duration * 1000) : 0;
}

/** Resolves with the picture, fit for a canvas that is read back, or with null. */
const loadPicture = (address) => new Promise((resolve) => {
  const picture = Object.assign(new Image(), { crossOrigin: 'anonymous', onload: () => resolve(picture), onerror: () => resolve(null) });
  picture.src = address;
});

export const NO_THUMBNAILS = { tiles: [], loading: false };

/** The strip picture, cut into tiles with blob addresses; the caller releases them. */
export async function loadThumbnails(backend, key, ms) {
  const strip = await backend.videoThumbs(key, clamp(Math.ceil(ms / 3000), 8, 120)).catch(() => null);
  const picture = strip && await loadPicture(backend.fileSrc(strip.path));
  if (!picture) return NO_THUMBNAILS;
  const { count, tile_w: w, tile_h: h } = strip;
  const tile = (i) => new Promise((resolve) => {
    painted(w, h, 1, (pen) => pen.drawImage(picture, i * w, 0, w, h, 0, 0, w, h)).toBlob(resolve, 'image/jpeg', 0.9);
  });
  const blobs = await Promise.all(Array.from({ length: count }, (_, i) => tile(i)));
  return {
    tiles: blobs.map((blob) => URL.createObjectURL(blob)), tileMs: strip.interval_ms ?? ms / count, stillMs: strip.video_ms, aspect: w / h, loading: false,
  };
}

export const releaseThumbnails = ({ tiles }) => tiles.forEach((address) => URL.revokeObjectURL(address));

/** The wallpaper or photo of the background. The one before stays until the next has come. */
export class BackgroundPicture {
  picture = null;
  loading = Promise.resolve(null);

  #app;
  #onLoaded;
  #address = '';
  #version = Date.now();

  constructor(app, onLoaded) {
    this.#app = app;
    this.#onLoaded = onLoaded;
  }

  /** A new photo may come under the old one's path. */
  renewPhoto() { this.#version += 1; }

  photoAddress(path) { return path ? `${this.#app.backend.fileSrc(path)}?${this.#version}` : ''; }

  follow({ kind, wallpaper, image } = {}) {
    const address = kind === 'wallpaper' ? `wallpapers/${wallpaper}.jpg` : this.photoAddress(kind === 'image' && image);
    if (address === this.#address) return;
    this.#address = address;
    if (!address) this.picture = null;
    this.loading = address ? loadPicture(address) : Promise.resolve(null);
    this.loading.then((picture) => {
      if (address !== this.#address) return;
      this.picture = picture;
      this.#onLoaded();
    });
  }
}
