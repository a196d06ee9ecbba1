// Videos whose frames carry their number, as records of the history.
import { basename } from 'node:path';

import { ffmpeg } from './programs.mjs';

const BITS = 12;

/** Filters that write the number along the top sixth of the picture, in black and white squares. */
export const NUMBERING = ['drawbox=h=ih/6:c=black:t=fill', ...Array.from({ length: BITS }, (_, bit) => (
  `drawbox=x=iw*${bit}/${BITS}:w=iw/${BITS}:h=ih/6:c=white:t=fill:enable='mod(floor(n/${1 << bit}),2)'`))].join();

/** MPEG-4 under a name that the converter knows and the web view doesn't. */
export const UNPLAYABLE = { name: 'Камера.avi', options: ['-c:v', 'mpeg4', '-q:v', '3', '-vtag', 'WAWV'] };

export function numbersIn(file) {
  const squares = ffmpeg('-i', file, '-vf', `crop=iw:ih/6:0:0,scale=${BITS}:1:flags=area`, '-pix_fmt', 'gray', '-f', 'rawvideo', '-');
  return Array.from({ length: squares.length / BITS }, (_, frame) => squares.subarray(frame * BITS, (frame + 1) * BITS)
    .reduce((number, shade, bit) => number | ((shade > 128) << bit), 0));
}

/** A script for the page: the number of the frame that its player shows, or null. */
export const SHOWN_NUMBER = `(() => {
  const video = document.querySelector('video');
  if (!video?.videoWidth || video.readyState < 2 || video.seeking) return null;
  const pen = Object.assign(document.createElement('canvas'), { width: ${BITS * 10}, height: 60 }).getContext('2d');
  pen.drawImage(video, 0, 0, ${BITS * 10}, 60);
  const squares = Array.from({ length: ${BITS} }, (_, bit) => pen.getImageData(10 * bit + 5, 5, 1, 1).data);
  return squares[0][3] ? squares.reduce((number, [shade], bit) => number | ((shade > 128) << bit), 0) : null;
})()`;

/** As if the user had had the file transcribed. */
export function addRecord(app, file, seconds) {
  app.write(`transcripts/${basename(file)}.json`, JSON.stringify({
    key: file, file, kind: 'file', title: basename(file), created_at: 1700000000, duration_sec: seconds, names: [],
    utterances: [{ start: 0, end: seconds, text: 'Начнём.', speaker: null }],
  }));
}

/** The whole of a video, as the editor sends it when nothing was changed. */
export const plainJob = (key, w, h, segments) => ({
  key, format: 'mp4', fps: 30, stage: { w, h }, segments, content: { x: 0, y: 0, w, h }, camera: [[0, 0, 0, w, h]],
});
