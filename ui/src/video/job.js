// The export job: the plan's numbers and the painted pictures, as the program takes them.
import {
  backdrop, contentMask, png, pointerSprite, ringSprite, spotMask, webcamMask, webcamRing,
} from '../video-paint.js';
import { SPRITE, needsBackdrop } from '../video-plan.js';
import { contentRect, webcamRect } from '../video-timeline.js';

/** Runs of one size and rounding share a mask; sharp corners need none. */
function spotlights(runs) {
  if (!runs.length) return null;
  const masks = [];
  const numbers = new Map();
  const maskOf = (w, h, radius) => {
    const key = [w, h, radius].join();
    if (!numbers.has(key)) numbers.set(key, masks.push(png(spotMask(w, h, radius))) - 1);
    return numbers.get(key);
  };
  return { runs: runs.map(([first, end, x, y, w, h, dim, radius]) => [first, end, x, y, w, h, dim, radius > 0 ? maskOf(w, h, radius) : -1]), masks };
}

const cameraView = (place, p) => ({
  x: place.x, y: place.y, w: place.w, h: place.h, crop: place.crop, mask_png: png(webcamMask(place)),
  ring_png: place.border > 0 ? png(webcamRing(place, p.webcam.border_color)) : null,
});

export function exportJob({ key, p, cam, picture, path }, { webcamLooks, ...plan }) {
  const { w, h, radius } = contentRect(p, plan.stage);
  const usualView = webcamRect(p, cam, plan.stage);
  return {
    ...plan,
    key,
    dest_path: path,
    backdrop_png: needsBackdrop(p) ? png(backdrop(p, plan.stage, picture)) : null,
    chrome: null,
    mask_png: radius > 0 ? png(contentMask(w, h, radius, p.frame.smooth / 100)) : null,
    ripples: plan.ripples && { png: png(ringSprite(SPRITE)), slots: plan.ripples },
    cursor: plan.cursor && { png: png(pointerSprite(2 * SPRITE, p.cursor.style)), track: plan.cursor },
    webcam: usualView && cameraView(usualView, p),
    webcam_layouts: webcamLooks.map((place) => cameraView(place, p)),
    spot: spotlights(plan.spot),
  };
}
