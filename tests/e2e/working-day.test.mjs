// One day with the whole program, by real mouse and keys: from the first run to an empty history.
import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, readFileSync, readdirSync, statSync } from 'node:fs';
import { join, relative } from 'node:path';
import { test } from 'node:test';

import { VOICE, keyDown, keyUp, openField } from './dictation.mjs';
import { choose } from './editor.mjs';
import { speakerModels, startHosts } from './hosts.mjs';
import { Korvel, ROOT, newHome, until } from './korvel.mjs';
import { joinMeeting } from './meeting.mjs';
import { speak } from './microphone.mjs';
import { startModels } from './model-servers.mjs';
import { draw, holds, pointAt, press, says } from './panels.mjs';
import { ffmpeg, windowNamed, xdotool } from './programs.mjs';
import { filmed, loudness, makeCamera, showWindow, streams } from './screen.mjs';

const SPEECH = join(ROOT, 'tests/data/espeak-speech');
const STRIPE = { colour: 'red', tone: 440, x: 296, y: 100, width: 8, height: 300 };  // down the middle of the region
const MUSIC = 2000;  // Hz
// The desktop's own files, the bin, the other program's field, and what the program keeps for all records.
const NOT_OF_RECORDS = new RegExp('^(.cache/(mesa|gstreamer|fontconfig)|.config/|.local/|field-)'
  + '|Korvel/(config.json|compressing.json|data-folder.txt|instance.lock|logs/|models/|queue.json|rnnoise/|transcripts-index.json|video-defaults/|vst3-plugins.json|web/)');

const event = (app, name, fits = () => true) => app.event(name, fits)
  .then(({ payload }) => payload, (error) => assert.fail(`${error.message}\n${app.log()}`));
const savedVideo = (app) => event(app, 'history:added', (record) => record.video && !record.in_progress && !record.video_pending);
const spoken = ({ utterances }) => utterances.map(({ text }) => text).join(' ');
const filesIn = (home) => readdirSync(home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  .map(({ parentPath, name }) => relative(home, join(parentPath, name)));

async function click(app, ...names) {
  for (const name of names) await press(app, 'main', name);
}

async function clickOn(app, selector) {
  await pointAt(app, 'main', `document.querySelector('${selector}')`);
  xdotool('click', 1);
}

function offerModels(t) {
  const { files, values } = speakerModels(join(SPEECH, 'models'));
  for (const name of ['v3_e2e_ctc.onnx', 'v3_e2e_ctc_vocab.txt']) {
    files[`/ours/v3/resolve/main/${name}`] = readFileSync(join(SPEECH, 'models/asr/dornvik_gigaam-v3-onnx', name));
  }
  return startHosts(t, files, { values: { ...values, gigaam_v3: 'ours/v3' } });
}

async function firstRun(app, models) {
  await click(app, 'Диктовка', 'Ассистент звонков', 'AI-обработка текста', 'Дальше', 'Удержанием', 'Дальше', 'Добавить свою', 'Chromium');
  await says(app, 'main', 'Созвон в Chromium');
  await click(app, 'Дальше', 'В облаке', 'Свой адрес', 'Адрес сервера');
  xdotool('type', models.address);
  xdotool('key', 'Return');
  await click(app, 'Модель:', 'small', 'Дальше');
  await says(app, 'main', 'Всё готово');
  await click(app, 'Завершить настройку', 'Настройки', 'Анимация фона', 'Запись экрана', '480p', 'Микрофон и звук', 'Применять фильтры при записи');
  await click(app, 'Фильтры: микрофон', 'Добавить фильтр', 'ZamGEQ31', 'Готово', 'Главная');
}

/** Meanwhile a file is given for compression and a sentence is dictated; gives that sentence. */
async function callWithVideo(t, app, hangUp, file) {
  await press(app, 'call', 'Звук и видео');
  await event(app, 'call:video');
  await choose(app, file, { save: false });
  await click(app, 'Сжать видео', 'Выбрать файлы');
  await says(app, 'main', 'Ждёт, пока идёт запись видео');

  const field = await openField(t, app);
  keyDown();
  await event(app, 'dictation:state', ({ phase }) => phase === 'listening');
  await speak(t, VOICE);
  keyUp();
  await until(() => /коллег|готов|отчет/.test(field.text()), 'the dictated text');
  xdotool('windowminimize', field.window);

  await event(app, 'call:line', ({ side, text }) => side === 'them' && /план|работ|недел/.test(text));
  hangUp();
  const call = await savedVideo(app);
  assert.match(spoken(call), /план|работ|недел/);
  assert.deepEqual(streams(call.video).map(({ codec_type: type }) => type), ['video', 'audio', 'audio', 'audio']);
  await event(app, 'video:open_editor');
  await says(app, 'main', 'Разрезать');
  const { compressed } = await event(app, 'job:done');
  assert.ok(statSync(compressed).size < statSync(file).size);
  return field.text();
}

async function recordRegion(t, app) {
  const stripe = await showWindow(t, STRIPE);
  await click(app, 'Главная', 'Записать');
  await press(app, 'capture', 'Камера не пишется');
  await press(app, 'capture', 'Область');
  await draw(app, [100, 100], [500, 400]);
  const { key } = await event(app, 'history:added', (record) => record.in_progress && !record.call_exe);
  await event(app, 'call:video');
  await speak(t, VOICE);
  await filmed(key.replace(/wav$/, 'video.mp4'), 8);
  await filmed(key.replace(/wav$/, 'camera.1.mp4'), 1);
  await press(app, 'call', 'Остановить запись');
  await stripe.close();
  const record = await event(app, 'history:added', (one) => one.key === key && !one.in_progress && !one.video_pending);
  assert.deepEqual(record.mic_live.chain.map(({ name }) => name), ['ZamGEQ31']);
  assert.match(spoken(record), /коллег|готов|отчет/i);
  await holds(app, 'main', `ed.key === ${JSON.stringify(key)} && !!ed.p && !!ed.cam`);
}

/** Music throughout; the first second goes, the next stays as it is, three are blurred and the next three zoomed. */
async function edit(app, song) {
  const forward = (seconds) => xdotool('key', ...Array(seconds).fill('shift+Right'));
  await choose(app, song, { save: false });
  await click(app, 'Звук', 'Добавить музыку');
  await says(app, 'main', 'Тише под речью');
  forward(1);
  await click(app, 'Разрезать');
  await holds(app, 'main', 'ed.p.splits[0] === 1000');
  forward(1);
  await click(app, 'Эффекты', 'Размытие');
  await holds(app, 'main', 'ed.p.lanes.blur[0]?.from === 2000');
  forward(3);
  await click(app, 'Эффекты', 'Приближение');
  await holds(app, 'main', 'ed.p.lanes.zoom[0]?.from === 5000');
  await clickOn(app, '.tl-piece');
  xdotool('key', 'Delete');
  await holds(app, 'main', 'ed.p.trim.start === 1000 || ed.p.cuts[0]?.to === 1000');
}

async function exportAs(app, format) {
  await clickOn(app, '.ve-split [aria-expanded]');
  await click(app, format);
  await clickOn(app, '.ve-split button');
  const dialog = await until(() => windowNamed('Сохранить'), 'the dialog');
  xdotool('windowactivate', '--sync', dialog, 'key', 'Return');
  const { state, path } = await event(app, 'video:export', (news) => ['done', 'error'].includes(news.state));
  assert.equal(state, 'done', app.log());
  return path;
}

/** How many pixels of the middle row are of the stripe's pure red, at that second. */
function stripeWidth(file, second) {
  const row = ffmpeg('-i', file, '-ss', second, '-frames:v', 1, '-vf', 'format=rgb24,crop=iw:1', '-f', 'rawvideo', '-');
  return row.filter((red, at) => at % 3 === 0 && red > 200 && row[at + 1] < 60).length;
}

async function deleteAll(app) {
  for (let left = 4; left > 0; left -= 1) {
    await holds(app, 'main', `document.querySelectorAll('.rows .hrow').length === ${left}`);
    await pointAt(app, 'main', 'document.querySelector(".rows .hrow")');
    await click(app, 'Удалить');
    await says(app, 'main', 'Отмена');
    if (await app.evaluate('!!document.querySelector(".mcheck")')) await click(app, 'Удалить и ролик');
    await click(app, 'Удалить');
  }
  await says(app, 'main', 'Здесь появятся ваши записи');
}

test('a working day', async (t) => {
  const home = newHome(t);
  const [file, song] = [join(home, 'Планёрка.mp4'), join(home, 'Вечер.wav')];
  ffmpeg('-f', 'lavfi', '-i', 'testsrc2=320x180:10', '-i', VOICE, '-shortest', '-crf', 1, '-pix_fmt', 'yuv420p', file);
  ffmpeg('-f', 'lavfi', '-i', `sine=${MUSIC}:d=20`, song);
  mkdirSync(join(home, '.vst'));
  copyFileSync('/usr/lib/vst/ZamGEQ31-vst.so', join(home, '.vst/ZamGEQ31-vst.so'));
  const env = {
    ...await offerModels(t),
    KORVEL_RESOURCES: join(SPEECH, 'resources'), KORVEL_PLUGIN_LIBRARY: '/nonexistent', KORVEL_TEST_CAMERA: makeCamera(join(home, 'camera.mp4')),
  };
  const models = await startModels(t);
  const before = filesIn(home);
  const hangUp = await joinMeeting(t, join(SPEECH, 'samples/1-sentence-male.wav'));
  const app = await Korvel.start(t, { home, wizard: true, env });
  t.after(keyUp);
  await firstRun(app, models);

  const dictated = await callWithVideo(t, app, hangUp, file);
  await recordRegion(t, app);
  await edit(app, song);
  const [mp4, gif, webp] = [await exportAs(app, 'MP4'), await exportAs(app, 'GIF'), await exportAs(app, 'WebP')];
  const length = (await app.evaluate('ed.p.source.ms')) / 1000;
  assert.ok(Math.abs(streams(mp4)[0].duration - (length - 1)) < 0.1);
  for (const clip of [mp4, gif]) {
    const [plain, blurred, zoomed] = [0.5, 2.5, 5.5].map((second) => stripeWidth(clip, second));
    assert.ok(plain > 0 && blurred === 0 && zoomed > 1.4 * plain, `${clip}: ${[plain, blurred, zoomed]}`);
  }
  assert.ok(loudness(mp4, STRIPE.tone) > 0.1 && loudness(mp4, MUSIC) > 0.005);
  assert.match(readFileSync(webp, 'latin1'), /^RIFF.{4}WEBP.*ANIM.*ANMF.*ANMF/s);

  models.answer({ pieces: ['Ждут ', 'отчёт.'] });
  await click(app, 'Текст', 'Конспект', 'Сделать конспект');
  await says(app, 'main', 'Сделать новый');
  await says(app, 'main', 'Ждут отчёт.');
  assert.match(JSON.stringify(models.chats()), /коллег|готов|отчет/i);

  await click(app, 'История');
  for (const text of ['Запись области', 'Планёрка.mp4', 'Созвон в Chromium', dictated.split(/\s/)[0]]) await says(app, 'main', text);
  await deleteAll(app);
  await app.stop();
  const results = [mp4, gif, webp, join(home, 'Планёрка_compressed.mp4')].map((path) => relative(home, path));
  assert.deepEqual(filesIn(home).filter((name) => !before.includes(name) && !NOT_OF_RECORDS.test(name)).sort(), results.sort());
  for (const list of ['queue.json', 'transcripts-index.json']) assert.ok(!app.exists(list) || app.read(list) === '[]', list);
  assert.doesNotMatch(app.log(), /\[ERROR\]/);
});
