// What tests of screen recordings share: another program's window, and reading the video.
import { spawn, spawnSync } from 'node:child_process';
import { statSync } from 'node:fs';
import { until } from './korvel.mjs';
import { ffmpeg, run, windowNamed } from './programs.mjs';

// The display itself then paints what is uncovered, at once: the window's program may be late on a busy machine.
const SET_BACKGROUND = `
import sys
from ctypes import *
x = CDLL('libX11.so.6')
x.XOpenDisplay.restype = c_void_p
display, window = c_void_p(x.XOpenDisplay(None)), c_ulong(int(sys.argv[1]))
x.XSetWindowBackground(display, window, c_ulong({'red': 0xff0000, 'blue': 0x0000ff}[sys.argv[2]]))
x.XClearWindow(display, window)
x.XSync(display, 0)`;

/** A window of one colour, whose program plays one tone. */
export async function showWindow(t, { colour, tone, x, y, width, height }) {
  const title = `scene-${colour}`;
  const child = spawn('ffplay', ['-v', 'quiet', '-noborder', '-window_title', title, '-left', x, '-top', y, '-f', 'lavfi',
    `color=${colour}:${width}x${height}:2,format=rgb24[out0];sine=${tone},volume=3[out1]`].map(String),
  { stdio: 'ignore', env: { ...process.env, SDL_RENDER_DRIVER: 'software', SDL_FRAMEBUFFER_ACCELERATION: '0' } });
  const ended = new Promise((done) => { child.on('exit', done); });
  const close = () => { child.kill('SIGKILL'); return ended; };
  t.after(close);
  const hwnd = Number(await until(() => windowNamed(title), `the window ${title}`));
  run('/usr/bin/python3', '-c', SET_BACKGROUND, String(hwnd), colour);
  return { hwnd, pid: child.pid, close };
}

export function makeCamera(file) {
  ffmpeg('-f', 'lavfi', '-i', 'testsrc2=320x180:30:d=2', '-pix_fmt', 'yuv420p', file);
  return file;
}

export const streams = (file) => JSON.parse(run('ffprobe', '-v', 'error', '-show_streams', '-of', 'json', file)).streams;

/** Y, Cb and Cr of one place, for each frame. */
export function colours(file, x, y) {
  const bytes = ffmpeg('-i', file, '-vf', `crop=2:2:${x}:${y}`, '-f', 'rawvideo', '-');
  return Array.from({ length: bytes.length / 6 }, (_, i) => [bytes[6 * i], bytes[6 * i + 4], bytes[6 * i + 5]]);
}

/** The highest amplitude that a tone has in any tenth of a second. */
export function loudness(file, tone) {
  const bytes = ffmpeg('-i', file, '-af', 'pan=mono|c0=c0', '-f', 'f32le', '-');
  let most = 0;
  for (let start = 0; 4 * (start + 4800) <= bytes.length; start += 4800) {
    let [real, imaginary] = [0, 0];
    for (let i = start; i < start + 4800; i += 1) {
      real += bytes.readFloatLE(4 * i) * Math.cos(2 * Math.PI * tone * i / 48000);
      imaginary += bytes.readFloatLE(4 * i) * Math.sin(2 * Math.PI * tone * i / 48000);
    }
    most = Math.max(most, Math.hypot(real, imaginary) / 2400);
  }
  return most;
}

/** Until a segment that is being written holds so many seconds. */
export function filmed(file, seconds) {
  const length = () => Number(spawnSync('ffprobe', ['-v', 'quiet', '-show_entries', 'format=duration', '-of', 'csv=p=0', file]).stdout);
  let size = 0;
  const grown = () => size < (size = statSync(file, { throwIfNoEntry: false })?.size ?? 0);
  return until(() => grown() && length() >= seconds, `${seconds} s in ${file}`);
}
