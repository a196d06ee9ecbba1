// A blurred or pixelated area on the stage: a small copy of that part of the frame, laid over it.
import { clamp } from '../common.js';
import { sigma } from '../video-timeline.js';

// The deviation that a blurred copy keeps in its own pixels; more pixels would only be blurred away.
const COPY_DEVIATION = 3;

function resize(canvas, width, height) {
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
  return canvas.getContext('2d');
}

export class HiddenArea {
  #box;
  #video;
  #canvas;
  #copies = Array.from({ length: 4 }, () => document.createElement('canvas'));
  #placed = '';

  constructor(box, video) {
    this.#box = box;
    this.#video = video;
    this.#canvas = box.querySelector('canvas');
  }

  /** `spec` is a `blurSpec`; `source` the frame that its pixels count in. */
  draw(spec, source) {
    const { w, h, kind, size } = spec;
    const shrink = kind === 1 ? size : Math.max(1, sigma(size) / COPY_DEVIATION);
    const [width, height] = [Math.ceil(w / shrink), Math.ceil(h / shrink)];
    const margin = kind === 1 ? 0 : Math.ceil((3 * sigma(size)) / shrink);
    this.#place(spec, [(margin * w) / width, (margin * h) / height]);
    if (this.#video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return;
    // A preview copy has fewer pixels than the source.
    const [across, down] = [this.#video.videoWidth / source.w, this.#video.videoHeight / source.h];
    const halvings = clamp(Math.round(Math.log2(shrink)) - 1, 0, this.#copies.length - 1);
    // A canvas that shrinks by more than half picks single pixels; halving again and again takes their mean.
    let from = [this.#video, spec.x * across, spec.y * down, w * across, h * down];
    for (let step = halvings; step >= 0; step -= 1) {
      const copy = this.#copies[step];
      resize(copy, width << step, height << step).drawImage(...from, 0, 0, copy.width, copy.height);
      from = [copy];
    }
    this.#mirror(width, height, margin);
  }

  /** The converter blurs an area as if it were mirrored at its edges. */
  #mirror(width, height, margin) {
    const pen = resize(this.#canvas, width + 2 * margin, height + 2 * margin);
    const turns = (length) => (margin ? [[1, 0], [-1, 0], [-1, 2 * length]] : [[1, 0]]);
    for (const [across, x] of turns(width)) {
      for (const [down, y] of turns(height)) {
        pen.setTransform(across, 0, 0, down, margin + x, margin + y);
        pen.drawImage(this.#copies[0], 0, 0);
      }
    }
  }

  #place({ x, y, w, h, kind, size }, [left, top]) {
    const key = [x, y, w, h, kind, size].join();
    if (key === this.#placed) return;
    this.#placed = key;
    const box = (...sides) => ['left', 'top', 'width', 'height'].map((name, i) => `${name}:${sides[i]}px`).join(';');
    this.#box.style.cssText = box(x, y, w, h);
    const look = kind === 1 ? 'image-rendering:pixelated' : `filter:blur(${sigma(size)}px)`;
    this.#canvas.style.cssText = `${box(-left, -top, w + 2 * left, h + 2 * top)};${look}`;
  }
}
