// The page with a record open in the video editor, over a scripted back end and a real little video.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { drawn, openPage } from './app-page.mjs';
import { record } from './job-page.mjs';

export const KEY = '/calls/Урок.wav';
const VIDEO = '/videos/Урок.mp4';

/** A grey video of that many seconds; one frame a second keeps even an hour small. */
function greyVideo(seconds) {
  const folder = mkdtempSync(join(tmpdir(), 'korvel-editor-'));
  const file = join(folder, 'video.mp4');
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `color=gray:s=320x180:r=1:d=${seconds}`, '-preset', 'ultrafast', '-g', '5', file]);
  const bytes = readFileSync(file);
  rmSync(folder, { recursive: true });
  return bytes;
}

export const editorInfo = (patch = {}) => ({
  project: null, source: { path: VIDEO, exists: true, size: 1000, mtime: 2000 }, imported: false, cursor: false, cursor_bytes: 0,
  mic_live: null, mic_clean: false, defaults: {}, bg: null, music: [], ...patch,
});

export const screenRecord = (patch) => record({ key: KEY, file: KEY, kind: 'call', video: VIDEO, title: 'Урок', ...patch });

function serve(route, bytes) {
  const from = Number(/bytes=(\d+)/.exec(route.request().headers().range || '')?.[1] || 0);
  const headers = { 'accept-ranges': 'bytes', 'content-range': `bytes ${from}-${bytes.length - 1}/${bytes.length}` };
  return route.fulfill({ status: 206, contentType: 'video/mp4', headers, body: bytes.subarray(from) });
}

export const showVideo = (page, position = 0) => page.evaluate(async (i) => {
  app.openHistoryJob(app.state.jobs[i].id)();
  await app.stateApplied();
  app.setAiMode('video');
}, position);

/** In the page, `ed` is the editor. Closed with the test, which fails on any error of the page. */
export async function openEditor(t, { info, replies, seconds = 60, video = greyVideo(seconds), status = 'ready', size } = {}) {
  const { page, problems, close } = await openPage({
    history_page: { items: [screenRecord()], total: 1, nextCursor: null }, video_project_get: editorInfo(info), video_defaults_get: {},
    video_thumbs: { fails: 'Миниатюры не собрались — подробности в журнале.' }, vst_list: { plugins: [], failed: [] }, ...replies,
  }, size);
  t.after(async () => {
    await close();
    if (problems.length) throw new Error(problems.join('\n'));
  });
  await page.route('**/media/**.mp4', (route) => serve(route, video));
  await page.waitForFunction(() => app.state.jobs.length);
  await page.evaluate(() => { window.ed = app.videoEd; });
  await showVideo(page);
  await page.waitForFunction((wanted) => app.state.vEd?.status === wanted, status);
  await drawn(page);
  return page;
}
