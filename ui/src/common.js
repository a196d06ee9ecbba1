// Small rules and pointer drags that many scripts share.

export const clamp = (value, low, high) => Math.min(high, Math.max(low, value));

export const isRecord = (value) => !!value && typeof value === 'object' && !Array.isArray(value);
export const asRecord = (value) => (isRecord(value) ? value : {});
export const asList = (value) => (Array.isArray(value) ? value : []);

export const wait = (ms) => new Promise((resolve) => { setTimeout(resolve, ms); });

/** Reports the pointer's moves anywhere in the window until its button is released. */
export function followDrag(e, { move, end }) {
  if (e.button !== 0) return;
  e.preventDefault();
  const watching = new AbortController();
  const finish = (last) => {
    watching.abort();
    end?.(last);
  };
  for (const [name, handler] of [['pointermove', move], ['pointerup', finish], ['pointercancel', finish]]) {
    window.addEventListener(name, handler, { signal: watching.signal });
  }
}

/**
 * Laid over the page once a drag has begun: the cursor of what was taken stays, and nothing that the pointer passes shows
 * its own cursor or tooltip.
 */
export function dragCover({ target }) {
  const cover = document.createElement('div');
  cover.className = 'drag-cover';
  cover.style.cursor = getComputedStyle(target).cursor;
  return cover;
}

/** The same for who wants to know how far the pointer has gone. */
export const followDistance = (e, move) => followDrag(e, {
  move: ({ clientX, clientY }) => move(clientX - e.clientX, clientY - e.clientY),
});

/** The arrow keys' directions, to the right and down. */
export const ARROWS = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] };
