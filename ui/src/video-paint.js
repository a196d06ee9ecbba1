// Every shape that is drawn into a clip. The stage and the export use the same painters: the stage at its shown
// size (`scale`), the export in full.
import {
  ARROW, CURSOR_STYLES, bgPreset, contentRect, isPlain, outline, spotPercents, unit,
} from './video-timeline.js';

/** A canvas for w × h units, on which `draw` paints in those units. */
export function painted(w, h, scale, draw) {
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(w * scale));
  canvas.height = Math.max(1, Math.round(h * scale));
  const pen = canvas.getContext('2d');
  pen.imageSmoothingQuality = 'high';
  pen.scale(canvas.width / w, canvas.height / h);
  draw(pen);
  return canvas;
}

export const png = (canvas) => canvas.toDataURL('image/png').split(',')[1];

// ---- background ------------------------------------------------------------------------------

function fill(pen, { w, h }, style) {
  pen.fillStyle = style;
  pen.fillRect(0, 0, w, h);
}

/** As in CSS: the line runs through the middle, and its ends give the corners their colours. */
function linear(pen, stage, { angle, stops }) {
  const [dx, dy] = [Math.sin((angle * Math.PI) / 180), -Math.cos((angle * Math.PI) / 180)];
  const half = (Math.abs(stage.w * dx) + Math.abs(stage.h * dy)) / 2;
  const [x, y] = [stage.w / 2, stage.h / 2];
  const gradient = pen.createLinearGradient(x - dx * half, y - dy * half, x + dx * half, y + dy * half);
  stops.forEach((colour, i) => gradient.addColorStop(i / (stops.length - 1), colour));
  fill(pen, stage, gradient);
}

function spots(pen, stage, { base, blobs }) {
  fill(pen, stage, base);
  // The first spot lies on top.
  for (const blob of [...blobs].reverse()) {
    const [across, down, reach] = spotPercents(blob).map((percent) => percent / 100);
    const [x, y] = [across * stage.w, down * stage.h];
    const farthest = Math.hypot(Math.max(x, stage.w - x), Math.max(y, stage.h - y));
    const gradient = pen.createRadialGradient(x, y, 0, x, y, reach * farthest);
    gradient.addColorStop(0, blob[3]);
    gradient.addColorStop(1, `${blob[3]}00`);
    fill(pen, stage, gradient);
  }
}

/** Covers the stage and `beyond` more on every side. */
function cover(pen, stage, picture, beyond) {
  const k = Math.max((stage.w + 2 * beyond) / picture.naturalWidth, (stage.h + 2 * beyond) / picture.naturalHeight);
  const [w, h] = [picture.naturalWidth * k, picture.naturalHeight * k];
  pen.drawImage(picture, (stage.w - w) / 2, (stage.h - h) / 2, w, h);
}

/** Blurs the rows of opaque pixels and writes them as columns, so that two calls blur both ways. */
function blurRows(from, to, width, height, weights) {
  const reach = weights.length >> 1;
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      let [r, g, b] = [0, 0, 0];
      for (let k = -reach; k <= reach; k += 1) {
        const at = 4 * (y * width + Math.min(width - 1, Math.max(0, x + k)));
        const weight = weights[k + reach];
        r += from[at] * weight;
        g += from[at + 1] * weight;
        b += from[at + 2] * weight;
      }
      const at = 4 * (x * height + y);
      to[at] = r;
      to[at + 1] = g;
      to[at + 2] = b;
    }
  }
}

/** The web view's canvas has no `filter`. */
function gaussian(canvas, deviation) {
  const reach = Math.ceil(2.5 * deviation);
  const bell = Array.from({ length: 2 * reach + 1 }, (_, i) => Math.exp(-((i - reach) ** 2) / (2 * deviation ** 2)));
  const sum = bell.reduce((a, b) => a + b);
  const weights = bell.map((weight) => weight / sum);
  const pen = canvas.getContext('2d');
  const image = pen.getImageData(0, 0, canvas.width, canvas.height);
  const turned = new Uint8ClampedArray(image.data.length);
  blurRows(image.data, turned, canvas.width, canvas.height, weights);
  blurRows(turned, image.data, canvas.height, canvas.width, weights);
  pen.putImageData(image, 0, 0);
}

const fitted = new WeakMap();   // by picture: the last answer, because most sliders don't change it

/** What is blurred needs few pixels: it is painted so small that the deviation is at most two of them. */
function fittedPicture(picture, stage, deviation, scale) {
  const key = [stage.w, stage.h, deviation, scale].join();
  if (fitted.get(picture)?.key === key) return fitted.get(picture).canvas;
  const small = Math.min(scale, 2 / deviation);
  const canvas = painted(stage.w, stage.h, small, (pen) => {
    fill(pen, stage, '#000');
    cover(pen, stage, picture, 3 * deviation);
  });
  if (deviation > 0) gaussian(canvas, deviation * small);
  fitted.set(picture, { key, canvas });
  return canvas;
}

function background(pen, { kind, preset, color, from, to, angle, blur }, stage, picture, scale) {
  if (kind === 'gradient') {
    const look = preset === 'custom' ? { angle, stops: [from, to] } : bgPreset(preset);
    (look.blobs ? spots : linear)(pen, stage, look);
  } else if (picture && (kind === 'image' || kind === 'wallpaper')) {
    pen.drawImage(fittedPicture(picture, stage, blur * unit(stage), scale), 0, 0, stage.w, stage.h);
  } else {
    fill(pen, stage, kind === 'none' ? '#000' : color);
  }
}

/** The shadow is cast by a shape that stands off the canvas, on a canvas so small that casting it is quick. */
function shadow(pen, p, stage, scale) {
  const { shadow: alpha, shadow_blur: blur, shadow_x: dx, shadow_y: dy, smooth } = p.frame;
  const content = contentRect(p, stage);
  const u = unit(stage);
  const deviation = 0.6 * blur * u;
  const layer = painted(stage.w, stage.h, Math.min(scale, 6 / deviation), (caster) => {
    const k = caster.canvas.width / stage.w;
    const aside = 2 * stage.w;
    Object.assign(caster, { shadowColor: '#000', shadowBlur: 2 * deviation * k, shadowOffsetX: aside * k });
    caster.translate(content.x + dx * u - aside, content.y + dy * u);
    caster.fill(new Path2D(outline(content.w, content.h, content.radius, smooth / 100)));
  });
  pen.globalAlpha = alpha;
  pen.imageSmoothingQuality = 'low';
  pen.drawImage(layer, 0, 0, stage.w, stage.h);
}

/** All that lies under the recording. `picture` is the loaded wallpaper or photo, when the background is one. */
export const backdrop = (p, stage, picture, scale = 1) => painted(stage.w, stage.h, scale, (pen) => {
  background(pen, p.background, stage, picture, scale);
  if (!isPlain(p) && p.frame.shadow > 0) shadow(pen, p, stage, scale);
});

// ---- masks -----------------------------------------------------------------------------------

export const contentMask = (w, h, radius, smooth) => painted(w, h, 1, (pen) => {
  pen.fillStyle = '#fff';
  pen.fill(new Path2D(outline(w, h, radius, smooth)));
});

export const spotMask = (w, h, radius) => contentMask(w, h, radius, 0);
export const webcamMask = ({ w, h, radius }) => contentMask(w, h, radius, 0);

/** The border lies inside the camera's outline. */
export const webcamRing = ({ w, h, radius, border }, colour, scale = 1) => painted(w, h, scale, (pen) => {
  const ring = new Path2D(outline(w, h, radius));
  const hole = new Path2D(outline(w - 2 * border, h - 2 * border, Math.max(0, radius - border)));
  ring.addPath(hole, new DOMMatrix().translate(border, border));
  pen.fillStyle = colour;
  pen.fill(ring, 'evenodd');
});

// ---- sprites: drawn in shares of their side, with the tip in the middle ----------------------

const sprite = (side, draw) => painted(1, 1, side, (pen) => {
  pen.translate(0.5, 0.5);
  draw(pen);
});

export const ringSprite = (side) => sprite(side, (pen) => {
  pen.arc(0, 0, 0.44, 0, 2 * Math.PI);
  Object.assign(pen, { fillStyle: 'rgba(255,255,255,0.28)', strokeStyle: '#fff', lineWidth: 0.055 });
  pen.fill();
  pen.stroke();
});

export const pointerSprite = (side, style) => sprite(side, (pen) => {
  const look = CURSOR_STYLES[style];
  if (look.dot) pen.arc(0, 0, 0.11, 0, 2 * Math.PI);
  else ARROW.forEach(([x, y]) => pen.lineTo(0.44 * x, 0.44 * y));
  pen.closePath();
  Object.assign(pen, { fillStyle: look.fill, strokeStyle: look.line, lineWidth: 0.05, lineJoin: 'round' });
  pen.stroke();
  pen.fill();
});
