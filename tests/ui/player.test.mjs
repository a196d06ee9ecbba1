// The player in the page, with a minute of real sound.
import assert from 'node:assert/strict';
import test from 'node:test';
import { addMethods } from '../../ui/src/methods.js';
import { openPage } from './app-page.mjs';
import { record, utterances } from './job-page.mjs';

// The server has a minute of sound for each wave file and nothing else.
const media = (name, type, seconds = 60) => record({
  key: `/m/${name}.${type}`, file: `/m/${name}.${type}`, title: name, duration_sec: seconds, utterances: utterances(7),
});
const RECORDS = [media('a', 'wav'), media('b', 'wav', 0), media('c', 'mkv'), media('guessed', 'wav', 90), media('guessed late', 'wav', 90),
  media('refused', 'mp3'), media('refused twice', 'mp3'),
  ...['gone', 'moved'].map((name) => ({ ...media(name, 'wav'), kind: 'call', video: `/old/${name}.mp4` }))];

test('the player', async (t) => {
  const { page, problems, close } = await openPage({
    history_page: { items: RECORDS, total: RECORDS.length }, video_stream_open: { fails: 'нет конвертера' }, make_preview: null,
  });
  t.after(close);
  await page.waitForFunction(() => app.state.jobs.length);
  // Slowly, so that the minute lasts however long the machine takes.
  await page.evaluate(() => Object.assign(app.player.element, { muted: true, defaultPlaybackRate: 0.1 }) && null);
  const open = async (name) => {
    await page.evaluate((wanted) => app.openHistoryJob(app.state.jobs.find((row) => row.name === wanted).id)(), name);
    await page.getByRole('heading', { name, exact: true }).waitFor();
  };
  const press = (name) => page.getByRole('button', { name, exact: true }).click();
  const playsBeyond = (second) => page.waitForFunction((at) => !app.player.element.paused && app.player.element.currentTime > at, second);
  const paused = () => page.evaluate(() => app.player.element.paused);

  await t.test('moves its line and the lit text without a drawing of the page', async () => {
    await open('a');
    await press('Слушать');
    await playsBeyond(0);
    await page.evaluate(() => {
      app.updateLineText(app.state.activeJobId, 3, 'только что набрано', 1e6);
    });
    await page.waitForFunction(() => !app._drawTimer);  // typing is drawn a little later
    await page.evaluate(() => app.stateApplied());
    const [lit, clock, sameValues] = await page.evaluate(async () => {
      const { vals } = app;
      app.player.seek(30);
      await new Promise((resolve) => { app.player.element.addEventListener('seeked', resolve, { once: true }); });
      return [document.querySelector('.ln.now > span').textContent, document.querySelector('.player .tm').textContent, app.vals === vals];
    });
    assert.deepEqual([lit, clock.slice(0, 3), sameValues], ['только что набрано', '0:3', true]);
  });

  await t.test('comes back to a record at its place, silent, and plays on from there', async () => {
    await open('b');
    assert.equal(await page.locator('.player .tm').first().textContent(), '0:00');
    await open('a');
    const place = await page.evaluate(() => app.player.time);
    assert.ok(place >= 30 && await paused());
    await press('Слушать');
    await page.waitForFunction(() => app.player.element.readyState > 2);
    assert.ok(await page.evaluate(() => app.player.element.currentTime) >= place - 0.001);
  });

  await t.test('floats, and has the focus again when it has filled the screen', async () => {
    await page.evaluate(() => app.player.update({ floating: true }));
    const close = page.locator('.miniplayer').getByRole('button', { name: 'Закрыть' });
    await close.focus();
    await page.evaluate(() => app.player.element.requestFullscreen());
    await page.waitForFunction(() => document.activeElement === document.body);
    await page.evaluate(() => document.exitFullscreen());
    await page.waitForFunction(() => document.activeElement.closest('.miniplayer'));
    await close.click();
  });

  await t.test('falls silent with its last control', async () => {
    await page.evaluate(() => app.player.update({ floating: true }));
    await press('Главная');
    assert.equal(await page.locator('.miniplayer video[aria-label]').count(), 1);
    assert.equal(await paused(), false);
    await page.locator('.miniplayer').getByRole('button', { name: 'Закрыть' }).click();
    assert.equal(await paused(), true);
    await open('a');
    await press('Слушать');
    await press('Главная');
    assert.equal(await paused(), true);
  });

  await t.test('takes no video for a sound before the web view has told what is in it', async () => {
    await open('a');
    await page.evaluate(() => app.player.ensureLoaded());
    const opened = await page.evaluate(() => {
      const { element, state } = app.player;
      const played = app.player.state;
      app.player.state = { ...state, path: '/m/film.mp4' };
      const streams = [[0, 0], [1, 1], [0, 1]].map(([pictures, sounds]) => {
        Object.defineProperties(element, Object.fromEntries([['videoTracks', pictures], ['audioTracks', sounds]]
          .map(([name, length]) => [name, { value: { length }, configurable: true }])));
        element.dispatchEvent(new Event(pictures < sounds ? 'frameshown' : 'canplay'));  // it may be told only with a seek's frame
        return fake.named('video_stream_open').length;
      });
      ['videoTracks', 'audioTracks'].forEach((name) => delete element[name]);
      app.player.converted.cancel();
      app.player.state = played;
      return streams;
    });
    assert.deepEqual(opened, [0, 0, 1]);
  });

  await t.test('plays the preview copy of a file that neither plays nor streams, from the chosen place', async () => {
    await open('c');
    await page.evaluate(() => app.seekToSeconds(20));
    await page.waitForFunction(() => fake.named('make_preview').length === 1);
    await page.evaluate(() => fake.emit('preview:ready', { file: '/m/c.mkv', path: '/cache/c.wav' }));
    await page.waitForFunction(() => app.player.element.currentTime === 20 && app.player.element.currentSrc.endsWith('/cache/c.wav'));
    assert.deepEqual(await page.evaluate(() => [app.player.state.isCopy, fake.named('video_stream_open').length]), [true, 2]);
  });

  const copies = (file) => page.evaluate((wanted) => fake.named('make_preview').filter((call) => call.file === wanted).length, file);
  const copyIsReady = async (file) => {
    await page.waitForFunction((wanted) => fake.named('make_preview').at(-1).file === wanted, file);
    await page.evaluate((name) => fake.emit('preview:ready', { file: name, path: `/cache/${name.length}.wav` }), file);
    await page.waitForFunction((name) => app.player.element.currentSrc.endsWith(`/cache/${name.length}.wav`), file);
  };

  await t.test('seeks only in the copy of a sound whose length is a guess, whenever that turns out', async () => {
    for (const [name, event] of [['guessed', 'loadedmetadata'], ['guessed late', 'timeupdate']]) {
      await page.evaluate((teller) => {
        const { element } = app.player;
        const { get } = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, 'duration');
        let isTold = false;
        window.sought = [];
        element.addEventListener(teller, () => { isTold ||= element.readyState > 0; }, { capture: true });
        element.addEventListener('seeking', () => sought.push(element.currentSrc.includes('/cache/')));
        Object.defineProperty(element, 'duration', { get: () => (isTold ? get.call(element) : 0), configurable: true });
      }, event);
      await open(name);
      await page.evaluate(() => {
        app.seekToSeconds(20);
        app.player.play();
      });
      if (event === 'loadedmetadata') await page.waitForFunction(() => app.player.playing && app.player.state.previewPct !== null && app.player.element.paused);
      await copyIsReady(`/m/${name}.wav`);
      await playsBeyond(20);
      await page.waitForFunction(() => app.activeJob().durationSec === 60);
      assert.equal(await copies(`/m/${name}.wav`), 1);
      if (event === 'loadedmetadata') assert.deepEqual(await page.evaluate(() => [...new Set(sought)]), [true]);
    }
    await page.evaluate(() => { delete app.player.element.duration; });
    // Where the record knows no length, the file's own counts.
    await open('b');
    await page.evaluate(() => app.seekToSeconds(20));
    await page.waitForFunction(() => app.player.element.currentTime === 20 && app.activeJob().durationSec === 60);
  });

  await t.test('finds a video that was moved to another disk, and shows no black picture for one that is gone', async () => {
    await page.evaluate(() => {
      const { invoke } = korvel;
      korvel.invoke = (name, args) => (name === 'allow_asset' && args.path.startsWith('/old/') ? Promise.reject(new Error('нет')) : invoke(name, args));
    });
    await open('gone');
    await page.waitForFunction(() => app.player.state.path === '/m/gone.wav' && !document.querySelector('.vid.above'));
    await page.evaluate(() => { fake.replies.history_files = { video: '/new/moved.wav', exports: [] }; });
    await open('moved');
    await page.waitForFunction(() => app.player.state.path === '/new/moved.wav' && app.activeJob().videoPath === '/new/moved.wav');

    await page.evaluate(() => { fake.replies.allow_asset = true; });
    await open('b');
    await press('Слушать');
    await page.getByText('под именем «b.wav» теперь другой файл').waitFor();
    await page.evaluate(() => { fake.replies.allow_asset = null; });
    // What was compressed or put together meanwhile goes on from the same place.
    await page.evaluate(() => app.updateJob(app.state.activeJobId, { compressedPath: '/m/smaller.wav' }));
    await page.waitForFunction(() => app.player.element.currentSrc.endsWith('/m/smaller.wav'));
    assert.deepEqual(await page.evaluate(() => fake.named('allow_asset').at(-1)), { path: '/m/smaller.wav', copyOf: '/m/b.wav' });
    await playsBeyond(20);
  });

  await t.test('plays on with the copy of a sound that the web view refuses', async () => {
    await open('refused');
    // The program's web view may refuse to play before its event tells why.
    await page.evaluate(() => {
      const { element } = app.player;
      element.play = () => {
        delete element.play;
        return Promise.reject(new DOMException('', 'NotSupportedError'));
      };
    });
    await press('Слушать');
    await copyIsReady('/m/refused.mp3');
    await playsBeyond(0);

    await open('refused twice');
    await press('Слушать');
    await page.waitForFunction(() => fake.named('make_preview').at(-1).file === '/m/refused twice.mp3');
    await page.evaluate(() => fake.emit('preview:ready', { file: '/m/refused twice.mp3', path: '/cache/none.mp3' }));
    await page.getByText('этот звук здесь не воспроизводится').waitFor();
    assert.equal(await copies('/m/refused twice.mp3'), 1);
  });

  await t.test('plays when its disk is back', async () => {
    await page.route('**/a.wav', (request) => request.abort());
    await open('a');
    await press('Слушать');
    await page.waitForFunction(() => fake.named('make_preview').at(-1).file === '/m/a.wav');
    await page.evaluate(() => fake.emit('preview:error', { file: '/m/a.wav', message: 'файл не читается' }));
    await page.getByText('Звук не подготовился к прослушиванию: файл не читается').waitFor();
    await page.unroute('**/a.wav');
    await press('Слушать');
    await page.waitForFunction(() => app.player.element.readyState > 2 && !app.player.element.paused);
  });
  assert.deepEqual(problems.filter((text) => !/404/.test(text)), []);
});

test('a method name that is taken is an error', () => {
  assert.throws(() => addMethods({}, [{ play() {} }, { play() {} }]), /"play" twice/);
  assert.throws(() => addMethods({ state: {} }, [{ state() {} }]), /"state" twice/);
});
