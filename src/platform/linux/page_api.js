// The page's way to the program, as window.korvel. Runs before the page's own scripts.
(function ({ label, mediaRoot, linksRoot, streams }) {
  const channel = window.webkit.messageHandlers.korvel;

  // The page stands still while a message is written and carried over, so a long one goes in slices, each marked with
  // "+"; "=" marks the last or only one.
  const SLICE = 1 << 18;
  let slicing = null; // until the last long message is on its way; later ones keep their order behind it

  /** About the length of its JSON text; the count ends once it is above `most`. */
  function lengthOf(value, most) {
    if (typeof value === 'string') return value.length;
    let length = 4;
    if (typeof value !== 'object' || !value) return length;
    for (const member of Array.isArray(value) ? value : Object.values(value)) {
      length += lengthOf(member, most - length);
      if (length > most) break;
    }
    return length;
  }
  const isShort = (value) => lengthOf(value, SLICE) <= SLICE;

  /** The JSON text of a value, in pieces that are written when they are asked for. */
  function* piecesOf(value) {
    if (isShort(value)) {
      yield JSON.stringify(value);
    } else if (typeof value === 'string' || Array.isArray(value)) {
      const [opening, between, closing] = Array.isArray(value) ? ['[', ',', ']'] : ['"', '', '"'];
      yield opening;
      yield* halves(value, between);
      yield closing;
    } else {
      for (const [i, key] of Object.keys(value).filter((name) => value[name] !== undefined).entries()) {
        yield `${i ? ',' : '{'}${JSON.stringify(key)}:`;
        yield* piecesOf(value[key]);
      }
      yield '}';
    }
  }

  // A character that is cut in two is written as two escapes, which are read as one again.
  function* halves(row, between) {
    if (isShort(row)) {
      yield JSON.stringify(row).slice(1, -1);
    } else if (row.length === 1) {
      yield* piecesOf(row[0]);
    } else {
      yield* halves(row.slice(0, row.length >> 1), between);
      yield between;
      yield* halves(row.slice(row.length >> 1), between);
    }
  }

  async function postInSlices(pieces) {
    let text = '';
    try {
      for (const piece of pieces) {
        if (text.length >= SLICE) {
          await channel.postMessage(`+${text}`);
          text = '';
        }
        text += piece;
      }
    } catch (error) {
      channel.postMessage('=').catch(() => {}); // or the next message would be taken for the rest of this one
      throw error;
    }
    return { answer: channel.postMessage(`=${text}`) };
  }

  function post(message) {
    const text = isShort(message) && JSON.stringify(message);
    if (text && !slicing) return channel.postMessage(`=${text}`);
    const sent = Promise.resolve(slicing).then(() => postInSlices(text ? [text] : piecesOf(message)));
    const over = sent.catch(() => {}).then(() => { if (slicing === over) slicing = null; });
    slicing = over;
    return sent.then(({ answer }) => answer);
  }

  /**
   * Resolves with the JSON reply or an ArrayBuffer, is rejected with the error's text. Long arguments are read bit by bit,
   * so they mustn't be changed before that.
   */
  async function invoke(name, args = {}) {
    let answer;
    try {
      await post([name, args]);
    } catch (error) { // which is how all answers come
      answer = typeof error === 'string' ? error : error.message;
    }
    const text = answer.slice(1);
    if (answer[0] === '=') return JSON.parse(text);
    // The number of raw bytes, which are fetched like a file.
    if (answer[0] === '#') return (await fetch(`korvel://localhost/.reply/${text}`)).arrayBuffer();
    throw answer[0] === '!' ? text : answer;
  }

  // ---- events --------------------------------------------------------------------------------

  const listeners = new Map();
  let early = []; // what came before the page's scripts could listen

  function receive(batch) {
    for (const [event, payload] of batch) {
      early?.push([event, payload]);
      for (const listener of [...(listeners.get(event) || [])]) deliver(listener, event, payload);
    }
  }

  // One listener's fault is reported like any other and keeps nothing from the rest.
  function deliver(listener, event, payload) {
    if (listener.held) return void listener.held.push([event, payload]);
    try {
      listener.fn({ event, payload });
    } catch (error) {
      reportError(error);
    }
  }

  async function listen(event, fn) {
    // Holds its events back until the window's permission is known.
    const listener = { fn, held: (early || []).filter(([name]) => name === event) };
    const group = listeners.get(event) || new Set();
    listeners.set(event, group.add(listener));
    const remove = () => group.delete(listener);
    try {
      await invoke('plugin:event|listen', { event });
    } catch (error) {
      remove();
      throw error;
    }
    const { held } = listener;
    listener.held = null;
    held.forEach(([, payload]) => deliver(listener, event, payload));
    return remove;
  }

  Object.defineProperty(window, '__korvelReceive', { value: receive });
  window.addEventListener('load', () => { early = null; }, { once: true });

  // ---- services ------------------------------------------------------------------------------

  const call = (name) => (args) => invoke(`plugin:${name}`, args);

  // FNV-1a, as the program names its links.
  function linkName(path) {
    const step = (hash, byte) => BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n);
    return new TextEncoder().encode(path).reduce(step, 0xcbf29ce484222325n).toString(16);
  }

  function fileUrl(path, scheme) {
    if (!path && scheme === 'kvvideo') return `${mediaRoot}${streams}/`;
    if (linksRoot && scheme === 'kvvideo') return linksRoot + linkName(path);
    return `${mediaRoot}file/${encodeURIComponent(path)}`;
  }

  const api = {
    label,
    invoke,
    listen,
    fileUrl,
    dialog: { open: call('dialog|open'), save: call('dialog|save') },
    opener: {
      openUrl: (url) => invoke('plugin:opener|open_url', { url }),
      reveal: (path) => invoke('plugin:opener|reveal_item_in_dir', { paths: [path] }),
    },
    webview: { onDragDrop: (fn) => listen('window:drag-drop', fn) },
    window: {
      startDragging: () => invoke('plugin:window|start_dragging'),
      startResizeDragging: (direction) => invoke('plugin:window|start_resize_dragging', { direction }),
      outerPosition: () => invoke('plugin:window|outer_position'),
      isFullscreen: () => invoke('plugin:window|is_fullscreen'),
      async onResized(fn) {
        const report = () => fn({ payload: { width: window.innerWidth, height: window.innerHeight } });
        window.addEventListener('resize', report);
        return () => window.removeEventListener('resize', report);
      },
    },
  };
  Object.values(api).forEach(Object.freeze);
  Object.defineProperty(window, 'korvel', { value: Object.freeze(api), enumerable: true });
  channel.postMessage('started');
})
