// The page's way to the program, as window.korvel. Runs before the page's own scripts.
(function ({ label, mediaRoot, linksRoot, streams }) {
  const channel = window.webkit.messageHandlers.korvel;

  // The web view stands still while it carries a message over, so a long one goes in slices, each marked with "+";
  // "=" marks the last or only one.
  const SLICE = 1 << 19;
  let slicing = null; // until the last long message is on its way; later ones keep their order behind it

  async function postInSlices(text) {
    let from = 0;
    while (text.length - from > SLICE) {
      const to = from + SLICE - (text.codePointAt(from + SLICE - 1) > 0xffff); // not through a character
      await channel.postMessage(`+${text.slice(from, to)}`);
      from = to;
    }
    return { answer: channel.postMessage(`=${text.slice(from)}`) };
  }

  function post(text) {
    if (!slicing && text.length <= SLICE) return channel.postMessage(`=${text}`);
    const sent = Promise.resolve(slicing).then(() => postInSlices(text));
    const over = sent.catch(() => {}).then(() => { if (slicing === over) slicing = null; });
    slicing = over;
    return sent.then(({ answer }) => answer);
  }

  /** Resolves with the JSON reply or an ArrayBuffer, is rejected with the error's text. */
  async function invoke(name, args = {}) {
    let answer;
    try {
      answer = await post(JSON.stringify([name, args]));
    } catch (error) {
      throw typeof error === 'string' ? error : error.message;
    }
    // A number stands for raw bytes, which are fetched like a file.
    return typeof answer === 'number'
      ? (await fetch(`korvel://localhost/.reply/${answer}`)).arrayBuffer()
      : JSON.parse(answer);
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
