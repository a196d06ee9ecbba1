// What the editor's tests and its benchmark share: a screen recording as the recorder leaves it, and the way to it.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { Korvel, NOTES_SEEN, until } from './korvel.mjs';

export const H264 = ['-c:v', 'libx264', '-preset', 'ultrafast', '-g', 30, '-pix_fmt', 'yuv420p',
  '-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709'];

const lines = (rows) => rows.map((row) => `${JSON.stringify(row)}\n`).join('');

/**
 * Puts a recording into a home folder. `video(file)` and `camera(file)` make the files; `trail` holds the pointer's
 * header and rows, `project` a stored edit, `record` more of what the history knows.
 */
export function seedRecording(home, { video, camera, cameraInfo, trail, project, record }) {
  const seed = new Korvel(home);
  const key = seed.path('Созвоны/Урок.wav');
  const file = join(home, 'Видео/Урок.mp4');
  mkdirSync(join(home, 'Видео/.korvel'), { recursive: true });
  video(file);
  if (camera) {
    camera(join(home, 'Видео/.korvel/Урок.camera.mp4'));
    writeFileSync(join(home, 'Видео/.korvel/Урок.camera.json'), JSON.stringify(cameraInfo));
  }
  seed.write('Созвоны/Урок.wav', '');
  if (trail) seed.write('Созвоны/Урок.cursor.jsonl', lines(trail));
  if (project) seed.write('Созвоны/Урок.video-edit.json', JSON.stringify({ v: 2, ...project }));
  seed.write('transcripts/1766000000-Урок.json', JSON.stringify({
    key, file: key, kind: 'call', title: 'Урок', video: file, video_mode: 'screen', created_at: 1766000000, utterances: [], names: [], ...record,
  }));
  seed.write('config.json', JSON.stringify({
    onboarding: { completed: true }, ui: { notes_seen: NOTES_SEEN }, sounds: { enabled: false }, video: { export_dir: home },
  }));
  return { key, file };
}

/** From here on the page knows its component as `app` and its editor as `ed`. */
const EXPOSE = `window.app = document.getElementById('app').__k?.__k[0].__c; window.ed = window.app?.videoEd;`;

/** The system's dialog for opening a file answers with this path, and so does the one for saving unless `save` is false. */
export const choose = (korvel, path, { save = true } = {}) => korvel.evaluate(`(() => {
  ${EXPOSE}
  const answer = async () => ${JSON.stringify(path)};
  app.backend.dialog = { open: answer, save: ${save} ? answer : app.backend.dialog.save };
})()`);

/** Opens the newest record on its text. */
export const openRecord = (korvel) => until(() => korvel.evaluate(`(() => {
  ${EXPOSE}
  if (!window.app?.state.jobs.length) return false;
  // A notice comes and goes by the clock: its shadow would fall on the stage, and it may take a click.
  document.styleSheets[0].insertRule('.toast { display: none !important }', document.styleSheets[0].cssRules.length);
  app.openHistoryJob(app.state.jobs[0].id)();
  return true;
})()`), 'the record');

/** Until the stage stands still at the playhead: every video on it holds the frame of that moment, and it is drawn. */
export const stageSettled = (korvel) => until(() => korvel.evaluate(`(async () => {
  const { frameTime } = await import('./src/player/frames.js');
  const frame = () => new Promise(requestAnimationFrame);
  const holdsFrame = (video) => {
    const ms = ed.playback.moment - (video === app.player.element ? 0 : ed.cam.offset_ms);
    const wanted = Math.max(0, Math.min(ms, video.duration * 1000 - 20)) / 1000;
    return video.paused && !video.seeking && Math.abs(frameTime(video) - wanted) < 0.005;
  };
  const stands = () => ed.p && [app.player.element, ...document.querySelectorAll('.ve-camera > video[src]')].every(holdsFrame);
  await ed.background.loading;
  for (let i = 0; i < 4; i += 1) if (await frame().then(() => !stands())) return false;
  return true;
})()`), 'the stage to stand still');
