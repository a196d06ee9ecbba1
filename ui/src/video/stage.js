// The stage. The screen gives it its elements once; what moves is written straight into them, in the pixels of the
// exported file, and one transform makes the whole scene fit the room.
import { dragCover, followDrag } from '../common.js';
import { watchFrames } from '../player/frames.js';
import { backdrop, pointerSprite, ringSprite, webcamRing } from '../video-paint.js';
import { SLOTS } from '../video-plan.js';
import {
  MIN_AREA, MIN_CROP, aimedZoom, blockOnFrame, blurAt, blurSpec, cameraAt, contentRect, draggedRect, fxAt, outline, ownHeight,
  spotAt, spotSpec, spritePlace, stageSize, unit, webcamAt, webcamKey, webcamRectAt, wholeFrame, withBlock, withPart,
} from '../video-timeline.js';
import { Follower } from './follower.js';
import { HiddenArea } from './hidden-area.js';
import { release } from './sources.js';

const AIR = 20;
const SPRITE_BOX = 100;   // the side that editor.css gives a sprite
const CAMERA_LINGERS_MS = 500;
const CROP_DIM = 0.62;
const KEY_STEP = 8;   // window pixels
const PARTS = ['fit', 'stage', 'scene', 'backdrop', 'content', 'source', 'blur', 'spot', 'pointer', 'camera', 'handles'];

const px = (n) => `${n}px`;
const put = (element, { x, y, w, h }) => Object.assign(element.style, { left: px(x), top: px(y), width: px(w), height: px(h) });
const clipPath = (...shape) => `path("${outline(...shape)}")`;

function show(canvas, picture) {
  Object.assign(canvas, { width: picture.width, height: picture.height });
  canvas.getContext('2d').drawImage(picture, 0, 0);
}

function setHidden(element, hidden) {
  if (element.hidden !== hidden) element.hidden = hidden;
}

/** The untouched frame, as it is shown for cropping and while the project is still to come. */
const bare = (source) => ({
  source, crop: wholeFrame(source), frame: { aspect: 'source' }, background: { kind: 'none' }, export: { height: ownHeight(source) },
  lanes: { zoom: [], camera: [], blur: [], spot: [] },
});

export class Stage {
  #editor;
  #video;
  #parts = null;
  #room = { width: 0, height: 0 };
  #watcher = new ResizeObserver(([{ contentRect: room }]) => {
    this.#room = room;
    this.#editor.draw();
  });

  #area = null;
  #camera = null;
  #written = new Map();
  /** What the last drawing worked with; drags turn window pixels back through it. */
  #scene = null;

  constructor(editor, video) {
    this.#editor = editor;
    this.#video = video;
    // A hidden area is a copy of the frame, and is made anew when another frame has come.
    for (const event of ['resize', 'seeked', 'loadeddata', 'frameshown']) video.addEventListener(event, () => editor.redraw());
  }

  attach = (room) => {
    this.#watcher.disconnect();
    this.clear();
    this.#parts = room && Object.fromEntries(PARTS.map((name) => [name, room.querySelector(`.ve-${name}`)]));
    if (!room) return;
    this.#parts.rings = [...room.querySelectorAll('.ve-ring')];
    this.#area = new HiddenArea(this.#parts.blur, this.#video);
    this.#camera = new Follower(this.#parts.camera.querySelector('video'));
    watchFrames(this.#camera.element);
    for (const event of ['seeked', 'loadedmetadata']) this.#camera.element.addEventListener(event, () => this.#editor.redraw());
    this.#watcher.observe(room);
  };

  clear() {
    this.#written.clear();
    if (this.#camera?.element.src) release(this.#camera.element);
  }

  /** Runs `write` only when one of the values differs from its last run's. */
  #changed(name, values, write) {
    const last = this.#written.get(name);
    if (last && values.every((value, i) => value === last[i])) return;
    this.#written.set(name, values);
    write();
  }

  // ---- drawing -----------------------------------------------------------------------------

  draw() {
    if (!this.#parts || !this.#room.height) return;
    const { p: project, vEd: { crop }, playback } = this.#editor;
    const isBare = !project || !!crop;
    const p = isBare ? bare(project?.source || { w: this.#video.videoWidth || 1920, h: this.#video.videoHeight || 1080 }) : project;
    const t = project ? playback.moment : 0;
    const trail = isBare ? null : this.#editor.trail;
    const scene = { p, t, trail, isBare, ...this.#layOut(p), view: cameraAt(t, p, trail) };
    this.#scene = scene;
    this.#drawSource(scene);
    this.#drawAreas(scene, crop);
    this.#drawSprites(scene);
    this.#drawCamera(scene);
    this.#drawHandles(scene, crop);
  }

  #layOut(p) {
    const { fit, scene, backdrop: canvas, content: box } = this.#parts;
    const { width, height } = this.#room;
    const stage = stageSize(p);
    const content = contentRect(p, stage);
    const k = Math.max(1, Math.floor(Math.min(height - 2 * AIR, ((width - 2 * AIR) * stage.h) / stage.w))) / stage.h;
    const sharpness = k * Math.min(2, devicePixelRatio);
    this.#changed('fit', [stage.w, stage.h, width, height], () => {
      const [w, h] = [Math.floor(stage.w * k + 0.01), Math.round(stage.h * k)];
      put(fit, { x: Math.round((width - w) / 2), y: Math.round((height - h) / 2), w, h });
      Object.assign(scene.style, { width: px(stage.w), height: px(stage.h), transform: `scale(${k})` });
    });
    const { picture } = this.#editor.background;
    this.#changed('look', [p.frame, p.background, p.crop, stage.h, picture, sharpness], () => {
      show(canvas, backdrop(p, stage, picture, sharpness));
      put(box, content);
      box.style.clipPath = content.radius > 0 ? clipPath(content.w, content.h, content.radius, p.frame.smooth / 100) : '';
    });
    return { stage, content, k, sharpness };
  }

  #drawSource({ p, content, view }) {
    const transform = `scale(${content.w / view.w}, ${content.h / view.h}) translate(${-view.x}px, ${-view.y}px)`;
    this.#changed('source', [transform, p.source.w, p.source.h], () => {
      Object.assign(this.#parts.source.style, { width: px(p.source.w), height: px(p.source.h), transform });
    });
  }

  #drawAreas({ p, t }, crop) {
    const [blur, spot] = [blurAt(t, p), spotAt(t, p)];
    setHidden(this.#parts.blur, !blur);
    if (blur) this.#area.draw(blurSpec(blur, p), p.source);
    setHidden(this.#parts.spot, !spot && !crop);
    if (!spot && !crop) return;
    this.#changed('spot', [spot, crop], () => {
      const light = crop ? { ...crop, dim: CROP_DIM, radius: 0 } : spotSpec(spot);
      put(this.#parts.spot, light);
      const boxShadow = `0 0 0 ${p.source.w + p.source.h}px rgba(0,0,0,${light.dim})`;
      Object.assign(this.#parts.spot.style, { borderRadius: px(light.radius), boxShadow });
    });
  }

  #drawSprites({ p, t, trail, view, stage, content, sharpness }) {
    const { rings, pointer } = this.#parts;
    const fx = fxAt(t, p, trail, view, stage, content);
    if (trail) {
      const side = (size, percent) => Math.ceil((size * percent * unit(stage) * sharpness) / 100);
      const [ring, arrow] = [side(96, p.cursor.click_size), side(64, p.cursor.scale)];
      this.#changed('rings', [ring], () => rings.forEach((canvas) => show(canvas, ringSprite(ring))));
      this.#changed('pointer', [arrow, p.cursor.style], () => show(pointer, pointerSprite(arrow, p.cursor.style)));
    }
    [...rings, pointer].forEach((element, i) => {
      const sprite = i < SLOTS ? fx.rings[i] : fx.cursor;
      setHidden(element, !sprite);
      if (!sprite) return;
      const [x, y, d] = spritePlace(sprite);
      element.style.transform = `translate(${x}px, ${y}px) scale(${d / SPRITE_BOX})`;
      element.style.opacity = sprite.a;
    });
  }

  #drawCamera(scene) {
    const { p, t, stage, sharpness, isBare } = scene;
    const { cam, playback } = this.#editor;
    const { camera: box } = this.#parts;
    const { element } = this.#camera;
    if (cam) this.#changed('camera file', [cam], () => Object.assign(element, { muted: true, src: cam.url }));
    const own = t - (cam?.offset_ms ?? 0);
    const length = element.duration * 1000;
    const place = cam && !isBare && !(own > length + CAMERA_LINGERS_MS) ? webcamRectAt(t, p, cam, stage) : null;
    setHidden(box, !place);
    // It runs on while it is hidden, so that it comes back at the right frame.
    if (cam && playback.playing && own >= 0 && !this.#video.seeking) this.#camera.run(own, this.#video.playbackRate);
    else if (cam) this.#camera.stand(Math.max(0, Math.min(own + 2, length - 20 || 0)));
    if (!place) return;
    scene.cameraPlace = !blockOnFrame(p.lanes.camera, t, p) && place;
    box.classList.toggle('moves', !!scene.cameraPlace);
    this.#changed('camera', [webcamKey(place), p.webcam.border_color, sharpness], () => {
      const [x, y, w, h] = place.crop;
      const [across, down] = [place.w / w, place.h / h];
      put(box, place);
      put(element, { x: 0, y: 0, w: cam.w, h: cam.h });
      element.style.transform = `scale(${across}, ${down}) translate(${-x}px, ${-y}px)`;
      box.style.clipPath = clipPath(place.w, place.h, place.radius);
      const ring = box.querySelector('canvas');
      ring.hidden = !place.border;
      if (place.border) show(ring, webcamRing(place, p.webcam.border_color, sharpness));
    });
  }

  /** The selected block, while it is at work at this moment. */
  #activeBlock(...kinds) {
    const { kind, block } = this.#editor.selected || {};
    const { t, isBare } = this.#scene;
    return !isBare && kinds.includes(kind) && blockOnFrame([block], t, this.#editor.p) ? { kind, block } : null;
  }

  #aimedBlock() {
    const block = this.#activeBlock('zoom')?.block;
    return block && !(block.follow && this.#editor.trail) ? block : null;
  }

  #drawHandles({ stage, content, view, k }, crop) {
    const { handles, stage: box } = this.#parts;
    const aims = !!this.#aimedBlock();
    box.classList.toggle('aims', aims);
    if (aims) box.tabIndex = 0;
    else box.removeAttribute('tabindex');
    const rect = crop || this.#activeBlock('blur', 'spot')?.block.rect;
    const edges = (at, size, axis, side) => [at, at + size]
      .map((edge) => Math.min(stage[side], Math.max(0, content[axis] + ((edge - view[axis]) * content[side]) / view[side])) * k);
    const [left, right] = rect ? edges(rect.x, rect.w, 'x', 'w') : [0, 0];
    const [top, bottom] = rect ? edges(rect.y, rect.h, 'y', 'h') : [0, 0];
    setHidden(handles, right <= left || bottom <= top);
    if (!handles.hidden) put(handles, { x: left, y: top, w: right - left, h: bottom - top });
  }

  // ---- drags -------------------------------------------------------------------------------

  /** `move` hears the way from the press in window pixels; the whole drag is one undo step. */
  #drag(e, move, onClick) {
    const cover = dragCover(e);
    let moved = false;
    followDrag(e, {
      move: ({ clientX, clientY }) => {
        const [dx, dy] = [clientX - e.clientX, clientY - e.clientY];
        if (!moved && Math.hypot(dx, dy) > 2) {
          moved = true;
          document.body.append(cover);
        }
        if (moved && this.#editor.p) move(dx, dy);
      },
      end: () => {
        cover.remove();
        this.#editor.endGroup();
        if (!moved) onClick?.();
      },
    });
  }

  onHandleDown = (e) => this.#drag(e, this.#reshaping(e.target.dataset.handle));

  /** An arrow key moves what a zoom looks at, or the area, with Shift that one's lower right corner. */
  push([across, down], isCorner) {
    const change = this.#aimedBlock() ? this.#aiming() : this.#reshaping(isCorner ? 'se' : '');
    change(across * KEY_STEP, down * KEY_STEP);
  }

  #aiming() {
    const editor = this.#editor;
    const { p } = editor;
    const { t, content, k } = this.#scene;
    const { id, level } = this.#aimedBlock();
    const perPixel = p.crop.w / level / content.w / k;
    return (dx, dy) => editor.edit(() => aimedZoom(p, id, t, dx * perPixel, dy * perPixel), 'stage');
  }

  /** Takes the area that stands between the handles as it is now, and hears how far one of them, or all, went from there. */
  #reshaping(handle) {
    const editor = this.#editor;
    const { crop } = editor.vEd;
    const { kind, block } = this.#activeBlock('blur', 'spot') || {};
    const { content, view, k } = this.#scene;
    const perPixel = view.w / content.w / k;
    const dragged = (rect, least, dx, dy) => draggedRect(rect, handle, dx * perPixel, dy * perPixel, wholeFrame(editor.p.source), least);
    return (dx, dy) => {
      if (!crop) editor.edit((p) => withBlock(p, kind, block.id, { rect: dragged(block.rect, MIN_AREA, dx, dy) }), 'stage');
      else if (editor.vEd.crop) editor.set({ crop: dragged(crop, MIN_CROP, dx, dy) });
    };
  }

  onPointerDown = (e) => {
    const editor = this.#editor;
    if (!this.#scene || this.#scene.isBare) return;
    const { p, k, cameraPlace: place } = this.#scene;
    if (place && this.#parts.camera.contains(e.target)) {
      const at = (dx, dy) => webcamAt(place.x + dx / k, place.y + dy / k, p, place);
      this.#drag(e, (dx, dy) => editor.edit((now) => withPart(now, 'webcam', { at: at(dx, dy) }), 'stage'));
    } else if (this.#aimedBlock()) {
      editor.playback.pause();
      const aim = this.#aiming();
      this.#drag(e, (dx, dy) => aim(-dx, -dy));
    } else {
      this.#drag(e, () => {}, () => editor.togglePlay());
    }
  };
}
