// Dragging a frameless floating panel, and remembering where the user left it.
const CONTROLS = '.btn, #stop, #pause, #expand, #cancel, a, input, button';

// The system runs the drag and no release reaches the page, so the place is read a few times after.
const SAVE_AFTER_MS = [500, 1200, 2600];

export function enableDrag(root, label) {
  const api = window.korvel;
  if (!api || !api.window) return;
  let timers = [];

  const save = async () => {
    try {
      const { x, y } = await api.window.outerPosition();
      await api.invoke('overlay_save_pos', { label, x, y });
    } catch {
      // The panel then opens in its usual corner.
    }
  };

  root.style.cursor = 'grab';
  root.addEventListener('mousedown', (e) => {
    if (e.button !== 0 || e.target.closest(CONTROLS) || root.classList.contains('counting')) return;
    Promise.resolve(api.window.startDragging()).catch(() => {});
    timers.forEach(clearTimeout);
    timers = SAVE_AFTER_MS.map((ms) => setTimeout(save, ms));
  });
}
