// The editor's pure side: reading a project, the edits, and the plan that the export is made from.
import assert from 'node:assert/strict';
import test from 'node:test';
import { menuPlace, playheadGeom, rulerMarks, stripPieces, timelineStrip } from '../../ui/src/ds-video.js';
import { exportPlan, needsBackdrop } from '../../ui/src/video-plan.js';
import * as V from '../../ui/src/video-timeline.js';
import { footerState } from '../../ui/src/video/export-states.js';
import { normaliseChain } from '../../ui/src/video/filter-types.js';
import { musicAt, trackGains } from '../../ui/src/video/sound.js';

const FACTS = { path: '/v.mp4', size: 10, mtime: 20, w: 1920, h: 1080, ms: 276000 };
const project = (stored, facts) => V.normalise(stored, { ...FACTS, ...facts });
const spans = (list) => list.map(({ from, to }) => [from, to]);
const SONG = 'Урок.video-music-1.MP3';

function trailOf(rows) {
  return V.parseTrail([{ v: 1, w: 1920, h: 1080 }, ...rows].map((row) => JSON.stringify(row)).join('\n'), FACTS);
}

test('a damaged project is mended member by member, and reading it again changes nothing', () => {
  const p = project({
    trim: { start: 5000, end: 5020.4 }, crop: { x: 1900, y: -4, w: 11, h: 'x' }, export: { format: 'gif', height: 9999, fps: 60 },
    frame: { pad: 1e9, shadow: 0.456, chrome: 'macos', aspect: 'wide' }, background: { color: '#ABCDEF', from: 'red', wallpaper: '../x' },
    webcam: { at: [7] }, sound: null, shown: ['blur', 'zoom', 'blur', 1],
    lanes: {
      zoom: [{ id: 'a', from: 2000, to: 5000 }, { id: 'a', from: 1000, to: 3000 }, { from: 4800, to: 5200 }, { id: 'Я', from: 6000, to: 1e12 }, null],
      music: [{ from: 0, to: 1000, file: `../${SONG}` }, { from: 2000, to: 3000, file: SONG }],
      camera: [{ from: 0, to: 1000, layout: 'corner', size: 80 }, { from: 1000, to: 2000, size: 10 }],
    },
  });
  assert.deepEqual([p.trim, p.crop], [{ start: 5000, end: 5100 }, { x: 1856, y: 0, w: 64, h: 1080 }]);
  assert.deepEqual(p.export, { format: 'gif', height: 2160, fps: 50, audio: 'mix' });
  assert.deepEqual([p.frame.pad, p.frame.shadow, p.frame.chrome, p.frame.aspect], [400, 0.46, 'none', 'source']);
  assert.deepEqual([p.background.color, p.background.from, p.background.wallpaper], ['#abcdef', '#2b5cff', 'beautiful-blue-001']);
  assert.deepEqual([p.webcam.at, p.sound.mic, p.shown], [[1, 1], 100, ['blur']]);
  assert.deepEqual(p.lanes.zoom.map(({ id, from, to }) => [id, from, to]), [['a', 1000, 3000], ['a-2', 3000, 5000], ['zoom3', 6000, 276000]]);
  assert.deepEqual([p.lanes.music.map(({ file }) => file), p.lanes.camera.map(({ size }) => size)], [[SONG], [50, 30]]);
  assert.deepEqual(project(JSON.parse(JSON.stringify(p))), p);
});

test('members of older projects are read into their present places', () => {
  const p = project({
    v: 1, frame: { radius: 48 }, webcam: { corner: 'tr' }, cursor: { clicks: false }, zoom: { level: 2.5, manual: [{ from: 0, to: 900 }] },
    lanes: { speed: [{ from: 1000, to: 4000, speed: 2 }] },
  });
  assert.deepEqual([p.frame.round, p.webcam.at, p.cursor.click, p.lanes.zoom[0].level], [10, [1, 0], 'none', 2.5]);
  assert.deepEqual([p.speed, p.splits], [[{ from: 1000, to: 4000, speed: 2, mute: false }], [1000, 4000]]);
  assert.ok(!('radius' in p.frame) && !('manual' in p.zoom) && !('speed' in p.lanes));
});

test('a stored project holds only while it fits the video; else the default look applies', () => {
  const defaults = { frame: { pad: 10 }, trim: { start: 900 }, export: { format: 'webp', height: 200 }, background: { kind: 'image' } };
  const stored = (source) => ({ v: 2, source, frame: { pad: 99 } });
  for (const [saved, pad] of [[stored({ size: 10, mtime: 20 }), 99], [stored({ size: 0 }), 99], [stored({ size: 10, mtime: 21 }), 10], [{ newer: true }, 10]]) {
    assert.equal(V.projectFor({ project: saved }, FACTS, defaults).frame.pad, pad, JSON.stringify(saved));
  }
  const fresh = V.projectFor({ project: null, bg: null }, FACTS, defaults);
  assert.deepEqual([fresh.trim.start, fresh.export.format, fresh.export.height, fresh.background.kind], [0, 'webp', 1080, 'gradient']);
});

test('an edit follows its video into another size, but not into another video', () => {
  const p = project({
    trim: { start: 5000 }, crop: { x: 960, y: 0, w: 960, h: 1080 },
    lanes: {
      zoom: [{ from: 0, to: 2000, x: 900, y: 600, pts: [[100, 300, 600]] }],
      blur: [{ from: 0, to: 2000, rect: { x: 300, y: 150, w: 600, h: 300 } }],
    },
  });
  const copy = { path: '/v_compressed.mp4', size: 5, mtime: 99, w: 1280, h: 720, ms: FACTS.ms - 40 };
  const fitted = V.projectFor({ project: p }, copy, {});
  assert.deepEqual([fitted.trim, fitted.crop], [{ start: 5000, end: copy.ms }, { x: 640, y: 0, w: 640, h: 720 }]);
  const { zoom: [zoom], blur: [blur] } = fitted.lanes;
  assert.deepEqual([zoom.x, zoom.y, zoom.pts, blur.rect], [600, 400, [[100, 200, 400]], { x: 200, y: 100, w: 400, h: 200 }]);
  assert.equal(fitted.export.height, 720);
  assert.deepEqual(V.projectFor({ project: fitted }, FACTS, {}).crop, p.crop);

  const other = { ...copy, ms: FACTS.ms - 5000 };
  assert.deepEqual([V.isOfAnotherVideo(p, copy), V.isOfAnotherVideo(p, other), V.isOfAnotherVideo(null, other)], [false, true, false]);
  assert.equal(V.projectFor({ project: p }, other, {}).trim.start, 0);
});

test('filter chains come out as the program accepts them', () => {
  const cid = 'a'.repeat(32);
  const chain = normaliseChain([
    { id: 'a', type: 'gain', db: 31, on: false }, { id: 'a', type: 'expander', presets: 'gate', ratio: 3 }, { id: 'B', type: 'constructor' },
    { id: 'p', type: 'vst3', path: '/p.vst3', cid }, { id: 'q', type: 'vst3', path: '', cid }, ...Array(40).fill({ type: 'invert' }),
  ]);
  assert.deepEqual(chain[0], { id: 'a', type: 'gain', on: false, db: 30 });
  assert.deepEqual([chain[1].ratio, chain[1].release_time, chain[2].cid, chain[2].name, chain[3].type], [3, 125, cid.toUpperCase(), 'Плагин', 'invert']);
  assert.equal(new Set(chain.map(({ id }) => id).filter((id) => /^[a-z0-9]{1,16}$/.test(id))).size, 32);
});

test('trimming, splitting, cutting and speeding up give the segments of the job', async () => {
  let p = V.trimmed(V.trimmed(project(), 'start', 4210), 'end', 270590);
  for (const t of [66000, 81000, 81010, 81066, 119000, 148000, 1000]) p = V.splitAt(p, t);
  assert.deepEqual(p.splits, [66000, 81000, 119000, 148000]);
  p = V.withoutPiece(p, V.pieceAt(70000, p));
  p = V.withSpeed(V.withSpeed(p, V.pieceAt(120000, p), { speed: 4 }), V.pieceAt(120000, p), { mute: true });
  const plan = await exportPlan(p, null);
  assert.deepEqual(plan.segments, [[4200, 66000], [81000, 119000], [119000, 148000, 7250, 1], [148000, 270600]]);
  assert.deepEqual([V.outDuration(p), plan.frames, plan.camera], [229650, 6890, [[0, 0, 0, 1920, 1080]]]);

  const halved = V.splitAt(p, 130000);
  assert.deepEqual(spans(V.withSpeed(halved, V.pieceAt(120000, halved), { speed: 1, mute: false }).speed), [[130000, 148000]]);
  assert.deepEqual(spans(V.withoutPiece(p, V.pieceAt(5000, p)).cuts), [[4200, 81000]]);
  assert.deepEqual(spans(V.trimmed(p, 'start', 70000).cuts), [[70000, 81000]]);
  assert.deepEqual(V.trimmed(p, 'end', 0).trim, { start: 4200, end: 4300 });
  assert.deepEqual([120010, 120100, 70000].map((t) => Math.round(V.exportMoment(t, p))), [120067, 120067, 70000]);
});

test('no frame that was cut reaches the file, and a blur begins with its frame, wherever whole ms fall between frames', async () => {
  const at = (frame) => V.onFrame((frame * 1000) / 30);
  const span = ([from, to]) => ({ from: at(from), to: at(to) });
  const cuts = [[11, 20], [30, 40], [50, 61], [71, 80], [88, 92]];
  const kept = Array.from({ length: 100 }, (_, i) => i + 1).filter((frame) => !cuts.some(([from, to]) => frame >= from && frame < to));
  for (const fps of [30, 60]) {
    const p = project({ trim: { start: at(1), end: at(101) }, cuts: cuts.map(span), lanes: { blur: [span([23, 44])] }, export: { fps } });
    const { frames, blur: [[first, end]] } = await exportPlan(p, null);
    const shown = Array.from({ length: frames }, (_, i) => Math.floor((V.toSrc((i * 1000) / fps, p) + V.INTO_FRAME_MS) * 0.03));
    assert.deepEqual(shown, kept.flatMap((frame) => Array(fps / 30).fill(frame)));
    assert.deepEqual([first, end], [shown.indexOf(23), shown.indexOf(44)]);
  }
});

test('a blur to the end hides the last frame, in the file and on the stage that has played to its end', async () => {
  for (const [ms, start, end] of [[10001, 0, 10001], [10010, 0, 10010], [10010, 33, 5000]]) {
    const p = project({ trim: { start, end }, lanes: { blur: [{ from: 0, to: end }] } }, { ms });
    const { frames, blur } = await exportPlan(p, null);
    assert.deepEqual(blur.map((run) => run.slice(0, 2)), [[0, frames]]);
    assert.ok(V.blurAt(V.exportMoment(end, p), p), `the stage at ${end}`);
  }
});

test('what is selected after a fast piece is seen at once, and music ends with its song', () => {
  const p = project({
    speed: [{ from: 1000, to: 2100, speed: 4 }],
    lanes: { music: [{ from: 1000, to: 60000, file: SONG, dur: 10000, offset: 1000, fade_out: 2000 }] },
  }, {});
  const block = { from: 2133, to: 3000 };
  const seen = (t) => !!V.blockOnFrame([block], V.exportMoment(V.snapTime(t, p), p), p);
  assert.deepEqual([seen(block.from), seen(V.firstShown(block, p))], [false, true]);
  const segments = V.outSegments(p);
  const [song] = p.lanes.music;
  assert.deepEqual(V.musicSpan(song, p), { at: 1000, len: 9000, offset: 1000 });
  const end = V.songEnd(1000, song, p);
  assert.deepEqual([Math.round(end), V.songEnd(270000, song, p)], [10825, Infinity]);
  assert.equal(V.draggedBlock(p, 'music', song.id, 'end', 1e6).lanes.music[0].to, Math.round(end));
  assert.equal(musicAt(end + 100, p, segments), null);
  assert.ok(musicAt(end - 200, p, segments).gain < 0.1);
});

test('a block never lies over another of its kind', () => {
  const p = project({ lanes: { zoom: [{ id: 'a', from: 1000, to: 4000, pts: [[1000, 5, 5]] }, { id: 'b', from: 6000, to: 9000 }] } });
  for (const [part, shift, expected] of [
    ['body', 3000, [3000, 6000]], ['body', 7000, [9000, 12000]], ['body', -5000, [0, 3000]], ['end', 9000, [1000, 6000]],
    ['end', -9000, [1000, 1300]], ['start', 9000, [3700, 4000]],
  ]) {
    assert.deepEqual(spans([V.findBlock(V.draggedBlock(p, 'zoom', 'a', part, shift), 'zoom', 'a')]), [expected], `${part} by ${shift}`);
  }
  assert.deepEqual(V.draggedBlock(p, 'zoom', 'a', 'start', -500).lanes.zoom[0].pts, [[1500, 5, 5]]);
  const uneven = project({ lanes: { blur: [{ id: 'a', from: 1000, to: 4000 }] } }, { ms: 276010 });
  assert.equal(V.draggedBlock(uneven, 'blur', 'a', 'end', 272010).lanes.blur[0].to, 276010, 'the last frame too');
  assert.deepEqual([2000, 4000, 5800, 10000].map((t) => V.roomFor(p, 'zoom', t)),
    [{ refusal: 'taken' }, { from: 4000, to: 6000 }, { refusal: 'short' }, { from: 10000, to: 13000 }]);
});

test('the recording and the camera have their places on the stage', async () => {
  const p = project({}, { ms: 1001 });
  const plan = await exportPlan(p, null);
  const { x, y, w, h } = V.webcamRect(p, { w: 1280, h: 720 });
  assert.deepEqual([plan.frames, plan.content, [x, y, w, h]], [31, { x: 114, y: 64, w: 1692, h: 952 }, [1608, 768, 280, 280]]);
  const plain = V.withPart(p, 'background', { kind: 'none' });
  assert.deepEqual((await exportPlan(plain, null)).content, { x: 0, y: 0, w: 1920, h: 1080 });
  assert.deepEqual([p, plain, V.withPart(plain, 'frame', { aspect: '1:1' })].map(needsBackdrop), [true, false, true]);
});

test('the plan writes areas, camera views and music as runs of frames', async () => {
  const rect = { x: 100, y: 100, w: 400, h: 200 };
  const p = project({
    trim: { end: 10000 }, cuts: [{ from: 2000, to: 3000 }],
    lanes: {
      blur: [{ from: 1000, to: 4000, rect }, { from: 4000, to: 5000, rect, kind: 'pixel' }],
      spot: [{ from: 5000, to: 6000, rect, round: 50 }],
      camera: [{ from: 0, to: 1000, layout: 'hide' }, { from: 4000, to: 5000, layout: 'full' }, { from: 6000, to: 7000, layout: 'full' },
        { from: 7000, to: 8000, layout: 'corner' }],
      music: [{ from: 1000, to: 20000, file: SONG, offset: 500 }, { from: 30000, to: 40000, file: SONG }],
    },
  });
  const plan = await exportPlan(p, null, { webcam: { w: 640, h: 480 } });
  assert.deepEqual(plan.blur, [[30, 90, 100, 100, 400, 200, 0, 18], [90, 120, 100, 100, 400, 200, 1, 26]]);
  assert.deepEqual(plan.spot, [[120, 150, 100, 100, 400, 200, 55, 50]]);
  assert.deepEqual([plan.webcam_runs, plan.webcamLooks.length], [[[0, 30, -1], [90, 120, 0], [150, 180, 0]], 1]);
  assert.deepEqual(plan.music, [{ file: SONG, at_ms: 1000, len_ms: 8000, offset_ms: 500, volume: 60, fade_in_ms: 1000, fade_out_ms: 2000, duck: true }]);
  const gif = await exportPlan(V.withPart(p, 'export', { format: 'gif' }), null);
  assert.deepEqual([gif.audio, gif.filters, gif.music, gif.webcam_runs], ['none', null, [], []]);

  const heard = (t) => musicAt(t, p, V.outSegments(p));
  assert.deepEqual([heard(1500), heard(9000), heard(500)], [{ file: SONG, ms: 1000, gain: 0.3 }, { file: SONG, ms: 7500, gain: 0.3 }, null]);
  const gains = (audio) => trackGains(V.withPart(p, 'export', { audio }), true, false);
  assert.deepEqual([gains('mix'), gains('mic')], [{ mic: 0.71, sys: 1 }, { mic: 1, sys: 0 }]);
});

test('a ring keeps its slot, a fifth waits for a free one, and a hidden pointer keeps its place', async () => {
  const clicks = [0, 1, 2, 3, 4].flatMap((i) => [[1000 + 40 * i, 500 + 100 * i, 500, 1, 1], [1020 + 40 * i, 500 + 100 * i, 500, 0, 1]]);
  const p = project({ background: { kind: 'none' } }, { ms: 3000 });
  const { ripples, cursor } = await exportPlan(p, trailOf([[0, 500, 500, 0, 1], ...clicks, [2000, 0, 0, 0, 0]]));
  const centres = (rows) => [...new Set(rows.filter((row) => row[4] > 0).map(([, x, , d]) => x + d / 2))];
  assert.deepEqual(ripples.map(centres), [[500, 900], [600], [700], [800]]);
  assert.deepEqual([cursor[0], cursor.at(-1)], [[0, 468, 468, 64, 1], [60, 868, 468, 64, 0]]);
  assert.equal((await exportPlan(p, trailOf([[0, 5, 5, 0, 1]]))).ripples, null);
});

test('the program\'s sentences lead to the footer\'s own texts', () => {
  const failed = (reason, filter) => footerState({ state: 'error', reason, filter });
  assert.deepEqual(failed('Не хватает места: нужно около 2,1 ГБ, на диске «Данные» свободно 640 МБ.'),
    { state: 'nospace', need: '2,1 ГБ', drive: '«Данные»', free: '640 МБ' });
  assert.deepEqual(failed('Не хватает места: нужно около 2,1 ГБ, свободно 1,5 ГБ.'), { state: 'nospace', need: '2,1 ГБ', drive: undefined, free: '1,5 ГБ' });
  assert.equal(failed('Упал', { id: 'a' }).reason, 'filter');
  assert.deepEqual(['Conversion failed!', 'В папку для выгрузки нельзя писать.', 'В папку с роликом нельзя писать.', 'Ролик больше 4 ГБ, а диск …',
    'Ролика записи больше нет на месте — …', 'В названии папки есть знак «%», …'].map((reason) => failed(reason).reason),
  ['other', 'exportdir', 'folder', 'large', 'source', 'percent']);
  assert.deepEqual([null, 20, 70, 300, 1260].map((eta) => footerState({ state: 'running', eta }).left),
    ['', 'меньше минуты', 'около минуты', 'около 5 минут', 'около 21 минуты']);
});

test('the timeline\'s builders place ticks, pieces and the playhead on whole pixels', () => {
  const usual = rulerMarks({ ms: 270000, width: 900 });
  assert.deepEqual([usual.major[1].text, usual.major[1].x, usual.minor.slice(0, 2), usual.major.at(-1).turned], ['0:30', 100, [33, 67], true]);
  assert.deepEqual(rulerMarks({ ms: 60000, width: 100000, view: { l: 1600, r: 1800 } }).major.map(({ text }) => text), ['0:00:28', '0:01', '0:01:02']);
  assert.deepEqual(rulerMarks({ ms: 3900000, width: 1000 }).major.filter(({ hidden }) => hidden).map(({ text }) => text), ['1:05:00']);
  assert.deepEqual(stripPieces({ ms: 1000, width: 1000, splits: [0, 500, 503, 1000] }).map(({ left, right }) => [left, right]), [[0, 498], [505, 1000]]);
  const crowded = stripPieces({ ms: 1000, width: 1000, splits: Array.from({ length: 333 }, (_, i) => 3 * i) });
  assert.ok(crowded.reduce((sum, { left, right }) => sum + right - left, 0) > 600, 'the strip is seen between crowded splits');
  // The last thumbnail stands for a still picture only when all of it does: the sound may end a little later.
  const [piece] = timelineStrip({ ms: 1000, width: 1000, tiles: ['a', 'b'], tileMs: 500, stillMs: 970 }).props.children[0];
  assert.deepEqual(piece.props.children[0].props.children.map((tile) => tile.props.class).filter(Boolean), []);
  assert.deepEqual([playheadGeom(1), playheadGeom(1.5).tw * 1.5], [{ dpr: 1, lw: 2, tw: 12, th: 8, tl: -5 }, 17]);
  assert.deepEqual(menuPlace({ x: 1000, y: 700, items: Array(5) }, { innerWidth: 1000, innerHeight: 700 }), { left: 762, top: 496 });
});
