// Videos in the real window: one that the web view can't play as it is, and one that is played at once.
import assert from 'node:assert/strict';
import { appendFileSync, existsSync, readFileSync, readdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { test } from 'node:test';

import { H264, openRecord, seedRecording } from './editor.mjs';
import { Korvel, click, newHome, until } from './korvel.mjs';
import { ffmpeg } from './programs.mjs';
import { NUMBERING, SHOWN_NUMBER, UNPLAYABLE, addRecord } from './videos.mjs';

const SECONDS = 120;
const PATIENCE = 90_000;

test('plays as a stream from any place, and as its copy once there is one', async (t) => {
  const home = newHome(t);
  const file = join(home, UNPLAYABLE.name);
  ffmpeg('-f', 'lavfi', '-i', `color=gray:s=192x96:r=30:d=${SECONDS},${NUMBERING}`, '-f', 'lavfi', '-i', `sine=d=${SECONDS}:r=8000`,
    ...UNPLAYABLE.options, '-c:a', 'pcm_s16le', file);
  addRecord(new Korvel(home), file, SECONDS);
  const app = await Korvel.start(t, { home, settings: {} });
  const player = (script) => app.evaluate(`((video) => ${script})(document.querySelector('video'))`);
  const shows = (fits, what) => until(async () => {
    const number = await app.evaluate(SHOWN_NUMBER);
    return number !== null && fits(number);
  }, what, PATIENCE);
  const copies = () => readdirSync(app.path('Копии для просмотра'));

  await click(app, 'button.nm', UNPLAYABLE.name);
  await click(app, '.play');
  await shows((number) => number > 70, 'the stream to play into its second segment');
  assert.match(await player('video.src'), /^blob:/);

  await click(app, '.play');
  for (const second of [100.01, 50.51]) {
    await player(`void (video.currentTime = ${second})`);
    await shows((number) => Math.abs(number - second * 30) < 2, `the frame of second ${second}`);
  }

  await app.call('storage_clear', { id: 'preview' });
  assert.match(copies().join(), /^Камера-[0-9a-f]{16}\.720p\.hls$/);

  assert.equal(await app.call('make_preview', { file }), null);
  const { payload } = await app.event('preview:ready', undefined, PATIENCE);
  assert.deepEqual(await app.call('video_stream_open', { file }), { copy: payload.path });

  const strip = await app.call('video_thumbs', { key: file, count: 3 });
  rmSync(file);
  await app.call('delete_history', { key: file, createdAt: null, withVideo: false });
  assert.deepEqual([copies(), existsSync(strip.path)], [[], false]);
});

test('who has left a record can take out the disk with its file, and finds his place when he comes back', async (t) => {
  const home = newHome(t);
  const [sound, video, film] = ['Голос.mp3', 'Ролик.mp4', UNPLAYABLE.name].map((name) => join(home, name));
  ffmpeg('-f', 'lavfi', '-i', 'sine=d=60', sound);
  ffmpeg('-f', 'lavfi', '-i', 'color=gray:64x64:10:d=60', '-f', 'lavfi', '-i', 'sine=d=60', ...H264, video);
  const hours = 10 * 3600;  // the converter would go on for long
  ffmpeg('-f', 'lavfi', '-i', `color=gray:64x64:0.1:d=${hours}`, ...UNPLAYABLE.options, film);
  for (const file of [sound, video, film]) addRecord(new Korvel(home), file, file === film ? hours : 60);
  const app = await Korvel.start(t, { home, settings: { dictation: { enabled: true } } });  // it outlives its window
  const asked = (question, path) => {
    try {
      return question(path);
    } catch {
      return [];  // it has ended, or is another user's
    }
  };
  const isHeld = (file) => readdirSync('/proc').filter(Number).map((pid) => `/proc/${pid}/fd`)
    .some((folder) => asked(readdirSync, folder).some((fd) => asked(readlinkSync, `${folder}/${fd}`) === file));
  const clock = () => app.evaluate(`document.querySelector('.player .tm')?.textContent`);
  for (const file of [sound, video, film]) {
    await click(app, 'button.nm', basename(file));
    await click(app, '.play');
    await until(async () => !['0:00', undefined].includes(await clock()) && isHeld(file), `${file} to play`, PATIENCE);
    await click(app, '[aria-label=Главная]');
    await until(() => !isHeld(file), `${file} to be let go`, PATIENCE);
    await click(app, 'button.nm', basename(file));
    assert.notEqual(await clock(), '0:00');
    if (file !== film) await click(app, '[aria-label=Главная]');
  }
  const [stream] = readdirSync(app.path('Копии для просмотра'));
  const isConverted = (second) => existsSync(join(app.path('Копии для просмотра'), stream, `seg${second / 2}.ts`));
  await click(app, '.play');
  await app.evaluate(`document.querySelector('video').currentTime = ${hours / 2}`);
  await until(() => isConverted(hours / 2 + 10) && isHeld(film), 'the film to play on', PATIENCE);
  await app.pressClose();
  await until(() => !isHeld(film), 'the film to be let go with the window', PATIENCE);
  assert.equal(isConverted(hours - 2), false);
});

test('sound whose length the web view only guesses plays as a copy, and so does what it refuses', async (t) => {
  const home = newHome(t);
  const files = ['VN001.mp3', 'VN002.wav', 'VN003.wav'].map((name) => join(home, name));
  const [guessed, refused, endless] = files;
  // Noise, silence and noise take very different room in a file without a table.
  const noise = "aevalsrc='if(between(t,10,50),0,random(0)-0.5)':s=16000:d=60";
  ffmpeg('-f', 'lavfi', '-i', noise, '-c:a', 'libmp3lame', '-q:a', 5, '-write_xing', 0, guessed);
  const oddBytes = ['-f', 'lavfi', '-i', 'sine=d=60:r=8000,atrim=end_sample=479999'];
  ffmpeg(...oddBytes, '-c:a', 'pcm_alaw', refused);
  ffmpeg(...oddBytes, '-c:a', 'pcm_u8', endless);  // the web view plays it, but calls length and place infinite
  for (const file of files) addRecord(new Korvel(home), file, 60);
  const app = await Korvel.start(t, { home, settings: {} });
  for (const file of files) {
    await click(app, 'button.nm', basename(file));
    await click(app, '.play');
    await app.evaluate(`void document.getElementById('app').__k.__k[0].__c.seekToSeconds(40)`);
    await until(() => app.evaluate(`(({ duration, currentTime, paused }) => Math.abs(duration - 60) < 1 && currentTime > 40 && !paused)(document.querySelector('video'))`),
      `${file} to play`, PATIENCE);
    await click(app, '[aria-label=Главная]');
  }
});

test('joined files play beyond their joint, where the web view would stand still', async (t) => {
  const home = newHome(t);
  const [joined, rest] = ['Созвон.opus', 'rest.opus'].map((name) => join(home, name));
  for (const part of [joined, rest]) ffmpeg('-f', 'lavfi', '-i', 'sine=d=30', part);
  appendFileSync(joined, readFileSync(rest));
  addRecord(new Korvel(home), joined, 60);
  const app = await Korvel.start(t, { home, settings: {} });
  await click(app, 'button.nm', basename(joined));
  await click(app, '.play');
  await app.evaluate(`void document.getElementById('app').__k.__k[0].__c.seekToSeconds(29)`);
  await until(() => app.evaluate(`document.querySelector('video').currentTime > 31`), 'the second part to play', PATIENCE);
});

test('a recording of 64 microphones, which would end the page, plays as a copy', async (t) => {
  const home = newHome(t);
  const file = join(home, 'Пульт.wav');
  ffmpeg('-f', 'lavfi', '-i', `aevalsrc=${Array(64).fill(0).join('|')}:s=8000:d=20`, file);
  addRecord(new Korvel(home), file, 20);
  const app = await Korvel.start(t, { home, settings: {} });
  await click(app, 'button.nm', basename(file));
  await click(app, '.play');
  await app.evaluate(`void document.getElementById('app').__k.__k[0].__c.seekToSeconds(10)`);
  await until(() => app.evaluate(`document.querySelector('video').currentTime > 11`), 'the copy to play', PATIENCE);
});

test("a place in the text is found in a video in fragments, after a leap of a broadcast stream, and in a browser's recording", async (t) => {
  const home = newHome(t);
  const [whole, fragments, broadcast, rest, browsers] = ['whole.mp4', 'Запись.mp4', 'Эфир.ts', 'rest.ts', 'Встреча.webm'].map((name) => join(home, name));
  ffmpeg('-f', 'lavfi', '-i', `color=gray:s=192x96:r=30:d=20,${NUMBERING}`, '-f', 'lavfi', '-i', 'sine=d=20', ...H264, '-g', 150, whole);
  ffmpeg('-i', whole, '-c', 'copy', '-movflags', 'frag_keyframe+empty_moov', fragments);
  ffmpeg('-t', 10, '-i', whole, '-c', 'copy', broadcast);
  ffmpeg('-ss', 10, '-i', whole, '-c', 'copy', '-output_ts_offset', 500, rest);
  appendFileSync(broadcast, readFileSync(rest));
  writeFileSync(browsers, ffmpeg('-i', whole, '-c:v', 'libvpx', '-deadline', 'realtime', '-g', 100, '-c:a', 'libopus', '-f', 'webm', '-live', 1, '-'));
  for (const file of [fragments, broadcast, browsers]) addRecord(new Korvel(home), file, 20);
  const app = await Korvel.start(t, { home, settings: {} });
  for (const file of [fragments, broadcast, browsers]) {
    await click(app, 'button.nm', basename(file));
    await until(() => app.evaluate(`(() => {
      window.app = document.getElementById('app').__k?.__k[0].__c;
      return window.app.activeJob()?.file === ${JSON.stringify(file)};
    })()`), 'the record');
    await app.evaluate('app.seekToSeconds(18.02)');
    await until(async () => Math.abs(await app.evaluate(SHOWN_NUMBER) - 18 * 30) < 2, `the place in ${basename(file)}`, PATIENCE);
    assert.equal(await app.evaluate('Math.round(app.activeJob().durationSec)'), 20);
    await click(app, '[aria-label=Главная]');
  }
});

test('a slide shows at every moment until the next one, and the last one as long as somebody speaks', async (t) => {
  const home = newHome(t);
  const files = ['Слайды.mp4', 'Показ.mp4', 'Доклад.mkv'].map((name) => join(home, name));
  for (const file of files) {
    ffmpeg('-f', 'lavfi', '-i', `color=gray:s=192x96:r=30:d=20,${NUMBERING}`, '-f', 'lavfi', '-i', 'sine=d=28', '-fps_mode', 'passthrough',
      '-vf', 'select=not(mod(n\\,150))', ...(file === files[0] ? H264 : ['-c:v', 'libx264']), file);  // the others reorder their pictures
    addRecord(new Korvel(home), file, 28);
  }
  const app = await Korvel.start(t, { home, settings: {} });
  for (const file of files) {
    await click(app, 'button.nm', basename(file));
    await until(() => app.evaluate(`(() => {
      window.app = document.getElementById('app').__k?.__k[0].__c;
      return window.app.activeJob()?.file === ${JSON.stringify(file)};
    })()`), 'the record');
    for (const [second, number] of [[24, 450], [7, 150], [12.5, 300]]) {
      await app.evaluate(`void app.player.seek(${second})`);
      await until(async () => await app.evaluate(SHOWN_NUMBER) === number, `the slide of second ${second} in ${basename(file)}`, PATIENCE);
    }
    await click(app, '[aria-label=Главная]');
  }
});

test('a film plays on after a jump back from where only its sound or only its picture is left', async (t) => {
  const home = newHome(t);
  const films = [['Немое.mp4', 30, 10], ['Без конца.mp4', 10, 30]];
  for (const [name, picture, sound] of films) {
    const file = join(home, name);
    ffmpeg('-f', 'lavfi', '-i', `color=gray:s=192x96:r=30:d=${picture},${NUMBERING}`, '-f', 'lavfi', '-i', `sine=d=${sound}`, ...H264, file);
    addRecord(new Korvel(home), file, 30);
  }
  const app = await Korvel.start(t, { home, settings: {} });
  for (const [name] of films) {
    await click(app, 'button.nm', name);
    await until(() => app.evaluate(`(() => {
      window.app = document.getElementById('app').__k?.__k[0].__c;
      return window.app.activeJob()?.file === ${JSON.stringify(join(home, name))} && document.querySelector('video').readyState > 2;
    })()`), 'the film');
    await app.evaluate('app.player.seek(20), app.player.play()');
    await until(() => app.evaluate('app.player.mediaTime > 21'), 'the film to play');
    await app.evaluate('app.player.pause(), app.player.seek(5.02)');
    await until(async () => await app.evaluate(SHOWN_NUMBER) === 150, `the place in ${name}`, PATIENCE);
    await click(app, '[aria-label=Главная]');
  }
});

test('from its end a film shows the place that one goes back to, and begins anew when one goes nowhere', async (t) => {
  const home = newHome(t);
  seedRecording(home, { video: (file) => ffmpeg('-f', 'lavfi', '-i', `color=gray:s=192x96:r=30:d=60,${NUMBERING}`, '-f', 'lavfi', '-i', 'sine=d=60', ...H264, file) });
  const app = await Korvel.start(t, { home });
  await openRecord(app);
  await until(() => app.evaluate('app.player.state.src && document.querySelector("video").readyState > 2'), 'the video');
  const toEnd = async () => {
    await app.evaluate('app.player.seek(59), app.player.play()');
    await until(() => app.evaluate('app.player.element.ended && !app.player.playing'), 'the end');
  };
  const shows = (second) => until(async () => Math.abs(await app.evaluate(SHOWN_NUMBER) - second * 30) < 2, `the picture of second ${second}`, PATIENCE);
  await toEnd();
  await app.evaluate('app.player.seek(5.02)');
  await shows(5);
  await app.evaluate('app.player.seek(60), app.player.seek(7.02)');  // a drag over the end
  await shows(7);
  await toEnd();
  await app.evaluate('app.player.seek(60), app.player.play()');
  await until(() => app.evaluate('app.player.mediaTime > 0.5 && app.player.mediaTime < 50'), 'the film to begin anew', PATIENCE);
});

test('an ordinary film plays as it is, however late its pictures come', async (t) => {
  const home = newHome(t);
  seedRecording(home, { video: (file) => ffmpeg('-f', 'lavfi', '-i', 'color=gray:64x64:10:d=60', '-f', 'lavfi', '-i', 'sine=d=60', ...H264, file) });
  const app = await Korvel.start(t, { home });
  await openRecord(app);
  await until(() => app.evaluate('app.player.state.src && document.querySelector("video").readyState > 2'), 'the video');
  assert.deepEqual(await app.evaluate(`(async () => {
    const { backend, player } = app;
    const ask = backend.needsStream;
    let answer = null;
    backend.needsStream = (...place) => (answer = ask.apply(backend, place));
    player.element.dispatchEvent(new Event('framemissed'));
    const stands = await answer;
    await null;
    return [stands, player.state.isCopy];
  })()`), [false, false]);
});

test('play, pressed while the video still warms up, is not forgotten', async (t) => {
  const home = newHome(t);
  seedRecording(home, { video: (file) => ffmpeg('-f', 'lavfi', '-i', 'color=gray:64x64:10:d=60', '-f', 'lavfi', '-i', 'sine=d=60', ...H264, file) });
  const app = await Korvel.start(t, { home });
  // It is muted as long as it warms up.
  await app.evaluate(`document.querySelector('video').addEventListener('volumechange', () => document.querySelector('.play').click(), { once: true })`);
  await openRecord(app);
  await until(() => app.evaluate(`document.querySelector('video').currentTime > 1`), 'the video to play');
});

test('where the sound begins late, the time goes with the picture, and the video plays on', async (t) => {
  const home = newHome(t);
  seedRecording(home, {
    video: (file) => ffmpeg('-f', 'lavfi', '-i', 'color=gray:64x64:10:d=20', '-itsoffset', 5, '-f', 'lavfi', '-i', 'sine=d=15', ...H264, file),
  });
  const app = await Korvel.start(t, { home });
  await openRecord(app);
  await until(() => app.evaluate('app.player.state.src && document.querySelector("video").readyState > 2'), 'the video');
  await app.evaluate(`(() => {
    const video = document.querySelector('video');
    window.times = [];
    window.anew = [];
    let shown = 0, since = performance.now();
    video.addEventListener('emptied', () => {
      const stood = performance.now() - since;
      if (stood < 2000) anew.push('at ' + times.at(-1) + ' s, ' + Math.round(stood) + ' ms after its last frame');  // else the machine did
    });
    setInterval(() => {
      if (!app.player.playing) return;
      times.push(app.player.mediaTime);
      const frame = new VideoFrame(video);
      if (frame.timestamp !== shown) [shown, since] = [frame.timestamp, performance.now()];
      frame.close();
    }, 50);
    app.player.play();
  })()`);
  await until(() => app.evaluate('times.at(-1) > 6'), 'the sound to begin');
  const [times, anew] = await app.evaluate('[times, anew]');
  assert.deepEqual(anew, []);
  assert.ok(times.filter((time) => time > 0.5 && time < 4.5).length > 10, times.join(' '));
});

test('what was said before the picture of a call began is heard first, also after a seek back', async (t) => {
  const home = newHome(t);
  const { key } = seedRecording(home, {
    video: (file) => ffmpeg('-f', 'lavfi', '-i', 'color=gray:64x64:10:d=20', '-f', 'lavfi', '-i', 'sine=d=20', ...H264, file),
    record: { video_offset_ms: 3000, duration_sec: 23 },
  });
  ffmpeg('-f', 'lavfi', '-i', 'sine=d=23:r=16000', key);
  const app = await Korvel.start(t, { home });
  await openRecord(app);
  await until(() => app.evaluate('app.player.state.src && document.querySelector("video").readyState > 2'), 'the video');
  await app.evaluate(`(() => {
    const video = document.querySelector('video');
    window.times = [];
    app.player.subscribe(() => app.player.playing && times.push([app.player.time, video.paused || video.muted ? 0 : video.currentTime]));
    app.player.play();
  })()`);
  for (const from of [0, 1]) {
    await until(() => app.evaluate('times.at(-1)?.[1] > 1'), 'the picture to move');
    const times = await app.evaluate('times.splice(0)');
    assert.ok(times.filter(([time, shown]) => time > from && time < 3 && !shown).length > 3, times.join(' '));
    assert.ok(times.every(([time, shown]) => !shown || Math.abs(time - shown - 3) < 0.5), times.join(' '));
    await app.evaluate('app.player.seek(1)');
  }

  // A drag to and fro over the picture's begin doesn't stop it, and from the end it begins with the first words again.
  const shows = (second) => until(() => app.evaluate(`times.at(-1)?.[1] > ${second}`), `the picture of second ${second}`);
  await app.evaluate(`(async () => {
    for (let i = 0; i < 20; i += 1) {
      app.player.seek(i % 2 ? 9 : 1);
      await new Promise((done) => { setTimeout(done, 15); });
    }
  })()`);
  await shows(6.1);
  await app.evaluate('app.player.seek(23)');
  await until(() => app.evaluate('!app.player.playing'), 'the end');
  await app.evaluate('times.splice(0), app.player.play()');
  await until(() => app.evaluate('times.some(([time]) => time > 0.3)'), 'the sound before the picture');
  assert.ok(await app.evaluate('times.every(([time, shown]) => time < 3 && !shown)'));
  await app.evaluate('app.player.seek(9)');
  await shows(6.1);
  await app.evaluate('app.player.pause()');
  assert.equal(await app.evaluate('app.player.playing'), false);
});

test("a phone's HDR video has its colours, and plays on when its stream takes over", async (t) => {
  const home = newHome(t);
  const toHdr = 'format=gbrpf32le,zscale=pin=bt709:tin=bt709:min=gbr:rin=pc:p=bt2020:t=arib-std-b67:m=bt2020nc:r=tv:npl=203,format=yuv420p10le';
  seedRecording(home, {
    video: (file) => ffmpeg('-f', 'lavfi', '-i', `color=0xc82828:320x180:30:d=30,${toHdr}`, '-f', 'lavfi', '-i', 'sine=d=30', '-c:v', 'libx264',
      '-preset', 'ultrafast', '-color_primaries', 'bt2020', '-color_trc', 'arib-std-b67', '-colorspace', 'bt2020nc', file),
  });
  const app = await Korvel.start(t, { home });
  // On a busy machine the first frame comes after the element said that it can play.
  await app.evaluate(`(() => {
    const Frame = VideoFrame;
    let early = 3;
    window.VideoFrame = function (...args) {
      if (early > 0) { early -= 1; throw new Error('no frame'); }
      return new Frame(...args);
    };
  })()`);
  await openRecord(app);
  await app.evaluate('app.player.play()');
  await until(() => app.evaluate(`(() => {
    const video = document.querySelector('video');
    if (!(video.currentTime > 1)) return false;
    const pen = Object.assign(document.createElement('canvas'), { width: 2, height: 2 }).getContext('2d');
    pen.drawImage(video, 0, 0, 2, 2);
    const [r, g, b] = pen.getImageData(0, 0, 1, 1).data;
    return Math.max(Math.abs(r - 200), Math.abs(g - 40), Math.abs(b - 40)) < 12;
  })()`), 'the usual red');
});
