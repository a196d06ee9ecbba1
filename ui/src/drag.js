// Dragging a frameless floating panel, and remembering where the user left it.
const CONTROLS = '.btn, #stop, #pause, #expand, #cancel, a, input, button';
const isScrollBar = ({ target, offsetX }) => target.clientWidth > 0 && offsetX >= target.clientWidth;
const SETTLES_MS = 200;  // the last step of a drag comes late

/** A panel that has grown upwards is remembered where it will stand with its usual height. */
export function enableDrag(root, usualHeight) {
  const api = window.korvel;
  if (!api || !api.window) return;
  let start = null;

  // A click moves nothing, and so pins nothing.
  async function save(began) {
    try {
      const [from, to] = [await began, await api.window.outerPosition()];
      if (from.x === to.x && from.y === to.y) return;
      const enlarged = outerHeight / innerHeight;  // with the desktop's text
      const grown = Math.round((innerHeight - usualHeight) * enlarged * devicePixelRatio);
      await api.invoke('overlay_save_pos', { label: 'call', x: to.x, y: to.y + grown });
    } catch {
      // The panel then opens in its usual corner.
    }
  }

  root.style.cursor = 'grab';
  root.addEventListener('mousedown', (e) => {
    start = null;
    if (e.button !== 0 || e.target.closest(CONTROLS) || isScrollBar(e) || root.classList.contains('counting')) return;
    start = api.window.outerPosition();
    Promise.resolve(api.window.startDragging()).catch(() => {});
  });
  window.addEventListener('mouseup', () => {
    if (start) setTimeout(save, SETTLES_MS, start);
    start = null;
  });
}
