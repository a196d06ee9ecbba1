// The main page in a headless browser: a static server over `ui/` and, when asked for, a scripted back end.
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { extname, join, normalize } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium } from 'playwright-core';

import { NOTES_SEEN, VERSION } from '../e2e/korvel.mjs';

const PATIENCE = 240_000;
const UI = fileURLToPath(new URL('../../ui/', import.meta.url));
const TYPES = {
  '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css', '.svg': 'image/svg+xml', '.png': 'image/png',
  '.jpg': 'image/jpeg', '.woff2': 'font/woff2',
};

/** A minute of silence, eight thousand samples a second. */
function silence() {
  const data = Buffer.alloc(60 * 8000, 128);
  const head = Buffer.alloc(44);
  head.write('RIFF');
  head.writeUInt32LE(36 + data.length, 4);
  head.write('WAVEfmt ', 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(8000, 24);
  head.writeUInt32LE(8000, 28);
  head.writeUInt16LE(1, 32);
  head.writeUInt16LE(8, 34);
  head.write('data', 36);
  head.writeUInt32LE(data.length, 40);
  return Buffer.concat([head, data]);
}

async function serve() {
  const server = createServer(async (request, response) => {
    const path = normalize(decodeURIComponent(new URL(request.url, 'http://localhost').pathname));
    if (path.endsWith('.wav')) {
      const sound = silence();
      const from = Number(/bytes=(\d+)/.exec(request.headers.range || '')?.[1] || 0);
      response.writeHead(206, {
        'content-type': 'audio/wav', 'accept-ranges': 'bytes', 'content-range': `bytes ${from}-${sound.length - 1}/${sound.length}`,
      }).end(sound.subarray(from));
      return;
    }
    try {
      const body = await readFile(join(UI, path.endsWith('/') ? `${path}index.html` : path));
      response.writeHead(200, { 'content-type': TYPES[extname(path)] || 'text/html' }).end(body);
    } catch {
      response.writeHead(404).end();
    }
  });
  await new Promise((resolve) => { server.listen(0, '127.0.0.1', resolve); });
  return server;
}

/** Installed before the page's scripts: answers commands from a table and keeps every call. */
function fakeBackEnd(replies) {
  // What goes away or gives up after a while must not do so because the machine is busy: `page.clock` runs such timers.
  const setSoon = window.setTimeout;
  window.setTimeout = (work, time, ...args) => (time >= 1000 ? 0 : setSoon(work, time, ...args));
  const handlers = {};
  const calls = [];
  const clone = (value) => (value === undefined ? null : JSON.parse(JSON.stringify(value)));
  window.fake = {
    calls,
    replies,
    emit: (event, payload) => (handlers[event] || []).forEach((handler) => handler({ event, payload })),
    named: (name) => calls.filter((call) => call.name === name).map((call) => call.args),
  };
  const unlisten = () => {};
  window.korvel = {
    label: 'main',
    async invoke(name, args) {
      calls.push({ name, args: clone(args) });
      if (name === 'ui_close_keys') window.dispatchEvent(new KeyboardEvent('keyup', { key: 'F20' }));
      if (replies[name]?.hangs) return new Promise(() => {});
      if (replies[name]?.fails) throw replies[name].fails;
      return clone(await replies[name]);
    },
    async listen(event, handler) {
      (handlers[event] ||= []).push(handler);
      return unlisten;
    },
    dialog: { open: async () => window.fake.chosen ?? null, save: async () => window.fake.chosen ?? null },
    opener: { openUrl: async () => {}, reveal: async () => {} },
    webview: {
      onDragDrop: async (handler) => {
        window.fake.drop = (payload) => handler({ payload });
        return unlisten;
      },
    },
    window: {
      startDragging() {}, startResizeDragging() {}, outerPosition: async () => ({ x: 0, y: 0 }),
      isFullscreen: async () => false, onResized: async () => unlisten,
    },
    fileUrl: (path) => `/media${path}`,
  };
}

const REPLIES = {
  get_settings: { clarity: 70, match_threshold: 75, num_speakers: 0 },
  get_integrations: { autostart: false, context_menu: false, watch_enabled: false, watch_folder: '' },
  list_models: [{ repo: 'gigaam-v4-rnnt', label: 'GigaAM v4 — лучший русский', name: 'GigaAM v4', downloaded: true, active: true, size_mb: 892 }],
  models_status: { asr: true, diar: true, ffmpeg: true, ytdlp: true }, app_version: VERSION, list_speakers: [],
  platform_info: {
    os: 'linux', calls: true, contextMenu: false, dictation: true, gpuChoice: false, needsPermissionHints: false,
    updates: true, statistics: true,
  },
  queue_snapshot: { pending: [], active: null }, history_page: { items: [], total: 0, nextCursor: null },
  onboarding_status: { needed: false, returning: true }, list_permissions: [], get_update_status: { stage: 'idle' }, ui_close_pending: null,
  app_icons: {}, allow_asset: null, delete_history: true, bench_status: null, video_export_status: { recent: [], queued: [], current: null },
};

/** Resolves once what the last change led to is drawn: some parts measure their room in one frame and are drawn for it in the next. */
export const drawn = (page) => page.evaluate(async () => {
  await document.fonts.ready;
  for (let i = 0; i < 4; i += 1) await new Promise(requestAnimationFrame);
  // Even with reduced motion an animation takes a moment.
  await Promise.allSettled(document.getAnimations().map((animation) => animation.finished));
});

/** Gives the window that size; resolves once the page is drawn for it. */
export async function resize(page, width, height) {
  await page.setViewportSize({ width, height });
  await drawn(page);
}

/** From now on the page's time goes on only with `page.clock.runFor`. */
export async function stopClock(page) {
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 3_600_000);
}

async function load(page, address, replies, file) {
  // Unseen release notes would open over the page.
  const config = { ...replies?.get_config, ui: { notes_seen: NOTES_SEEN, ...replies?.get_config?.ui } };
  if (replies) await page.addInitScript(fakeBackEnd, { ...REPLIES, ...replies, get_config: config });
  await page.goto(`${address}/${file}`);
  if (file) return;
  await page.waitForSelector('.frame .body', { state: 'attached' });
  // The component behind the page, to act where no screen offers a control for it.
  await page.evaluate(() => { window.app = document.getElementById('app').__k.__k[0].__c; });
  if (!replies) await page.waitForFunction(() => app.state.historyTotal > 0);
}

/**
 * Opens the page. Without `replies` it runs on its sample data. `problems` collects every console error,
 * uncaught exception and missing file.
 * `file` opens the page of a small window instead.
 */
export async function openPage(replies, { width = 1360, height = 900, file = '' } = {}) {
  const server = await serve();
  const browser = await chromium.launch({
    // Scroll bars take their room in the real window too.
    executablePath: '/usr/bin/chromium', args: ['--no-sandbox'], ignoreDefaultArgs: ['--hide-scrollbars'],
  });
  const close = async () => {
    await browser.close();
    server.close();
  };
  try {
    const page = await browser.newPage({ viewport: { width, height }, reducedMotion: 'reduce', locale: 'ru-RU' });
    page.setDefaultTimeout(PATIENCE);
    const problems = [];
    // The media of the sample records aren't there.
    const isMedia = (url) => url.includes('/media/');
    page.on('console', (message) => {
      if (message.type() === 'error' && !isMedia(message.location().url)) problems.push(message.text());
    });
    // What the test waits for would never come.
    page.on('pageerror', (error) => {
      problems.push(String(error.stack || error));
      console.error(`The page has failed. ${problems.at(-1)}`);
      browser.close();
    });
    page.on('response', (response) => {
      if (response.status() >= 400 && !isMedia(response.url())) problems.push(`${response.status()} ${response.url()}`);
    });
    await load(page, `http://127.0.0.1:${server.address().port}`, replies, file);
    return { page, problems, close };
  } catch (error) {
    await close();  // else the browser would hold the test's process
    throw error;
  }
}
