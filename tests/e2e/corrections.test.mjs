// What the user corrected is never lost without a question, in the real window with real keys.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, readdirSync, readlinkSync } from 'node:fs';
import { basename, join } from 'node:path';
import { test } from 'node:test';

import { Korvel, ROOT, click, newHome, until } from './korvel.mjs';
import { ffmpeg, run, windowNamed, xdotool } from './programs.mjs';

const TINY = join(ROOT, 'tests/data/tiny-speech');
const env = { KORVEL_RESOURCES: join(TINY, 'resources') };

/** A program that was started with a file and has transcribed it. */
async function withRecord(t) {
  const home = newHome(t, join(TINY, 'models'));
  const file = join(home, 'talk.wav');
  execFileSync('python3', [join(ROOT, 'tests/tools/make_tiny_speaker_models.py'), 'wav', file, '~0.3', '1:1,2', '~0.5', '2:3,4']);
  const settings = { onboarding: { completed: true }, sounds: { enabled: false } };
  const app = await Korvel.start(t, { home, settings, env, folder: '/', args: [file.slice(1)] });
  await until(() => stored(app), 'the record');
  assert.doesNotMatch(readFileSync(`/proc/${app.child.pid}/cmdline`, 'utf8'), /talk\.wav/, 'other accounts can read it');
  assert.equal(readlinkSync(`/proc/${app.child.pid}/cwd`), home, 'a disk that the file lies on can be taken out, and dialogs for saving begin at home');
  return { app, file };
}

const stored = async (app) => (await app.call('history_list'))[0];
const firstLine = async (app) => (await stored(app)).utterances[0].text;
const shows = (app, text) => until(() => app.evaluate(`document.body.innerText.replaceAll('\\u00a0', ' ').includes('${text}')`)
  .catch(() => false), text);
const press = (app, label) => until(() => app.evaluate(`(() => {
  const button = [...document.querySelectorAll('button')].findLast((one) => one.offsetParent
    && (one.innerText.replaceAll('\\u00a0', ' ').trim() === '${label}' || one.getAttribute('aria-label') === '${label}'));
  button?.focus();
  button?.click();
  return !!button;
})()`).catch(() => false), label);

async function placeOf(app, selector) {
  const [x, y] = await until(() => app.evaluate(`(() => {
    const place = document.querySelector('${selector}')?.getBoundingClientRect();
    return document.hasFocus() && place?.width && [place.x + 2, place.y + place.height / 2];
  })()`), selector);
  return ['--window', windowNamed('Korvel').split('\n')[0], Math.round(x), Math.round(y)];
}
const clickOn = async (app, selector, button) => xdotool('mousemove', ...await placeOf(app, selector), 'click', button);

async function correct(app, text) {
  const { key, names, utterances } = await stored(app);
  await app.call('update_history', { key, names, utterances: [{ ...utterances[0], text }, ...utterances.slice(1)] });
}

test('a corrected record is replaced only after a question, and never by a restart', async (t) => {
  const { app, file } = await withRecord(t);
  await correct(app, 'Привет, мир!');

  await app.call('restart_app');
  await until(() => app.log().split('старт Korvel').length === 3, 'the second start');
  assert.match(app.log(), /закрытие: запрос 1 \(Restart\) отправлен интерфейсу/);
  await app.connect();
  await shows(app, 'talk.wav');
  assert.deepEqual(await app.call('queue_snapshot'), { active: null, pending: [] });

  await app.launch([file]).exit;
  await press(app, 'Оставить правки');
  await until(async () => !(await app.call('queue_snapshot')).held, 'the answer');
  await app.launch([join(app.home, 'gone.mp4'), app.home]).exit;
  await shows(app, '«gone.mp4»: файл не найден');
  await shows(app, `«${basename(app.home)}»: папку целиком взять нельзя`);
  await app.stop();

  // The question waits for a page that isn't there yet.
  const next = await Korvel.start(t, { home: app.home, env, args: [file] });
  await shows(next, 'вы уже правили');
  assert.equal(await firstLine(next), 'Привет, мир!');
  assert.match(readFileSync((await stored(next)).app_md, 'utf8'), /Привет, мир!/);
  await press(next, 'Расшифровать заново');
  await next.event('job:done');
  assert.equal(await firstLine(next), 'привет мир');

  await correct(next, 'Ещё раз');
  await shows(next, 'Сохранено');  // the record's own screen; a line of the home screen has such a button, too
  await press(next, 'Действия');
  await press(next, 'Расшифровать заново');
  await shows(next, 'вы уже правили');
  assert.equal(await firstLine(next), 'Ещё раз');
});

test('what is corrected while the file waits for its turn stays until the answer', async (t) => {
  const { app, file } = await withRecord(t);
  const video = join(app.home, 'video.mkv');
  ffmpeg('-f', 'lavfi', '-i', 'testsrc2=size=640x360:rate=25:duration=20', '-c:v', 'mpeg4', '-q:v', 2, video);
  await app.call('set_compression', { value: true });
  await app.call('enqueue_paths', { paths: [video] });
  await app.event('job:stage', ({ stage }) => stage === 'compress');
  const hold = () => { try { return run('pkill', '-STOP', '-P', app.child.pid, 'ffmpeg'); } catch { return false; } };
  await until(hold, 'the converter');
  await app.call('regenerate', { file });
  await correct(app, 'Привет, мир!');
  await press(app, 'Назад');
  await shows(app, 'В очереди');
  await app.call('cancel_job', { file: video });  // a busy machine would take minutes for the rest

  await press(app, 'Оставить правки');
  await until(async () => !(await app.call('queue_snapshot')).held, 'the answer');
  assert.equal((await app.call('history_list')).find(({ key }) => key === file).utterances[0].text, 'Привет, мир!');
  await until(() => app.evaluate("!document.body.innerText.replaceAll('\\u00a0', ' ').includes('В очереди')"), 'the record without a job');
});

test('the last words count, however the line is left', async (t) => {
  const { app } = await withRecord(t);
  await press(app, 'История');
  await shows(app, '1 запись');
  await press(app, 'talk.wav');
  await press(app, 'По репликам');
  await until(() => app.evaluate("!!document.querySelector('[data-idx=\"0\"] p') && document.hasFocus()"), 'the lines');
  let text = await firstLine(app);
  const typeAtEnd = async (words) => {
    text += words;
    await app.evaluate(`(() => {
      const line = document.querySelector('[data-idx="0"] p');
      line.focus();
      getSelection().selectAllChildren(line);
      getSelection().collapseToEnd();
    })()`);
    xdotool('type', '--delay', 20, words);
  };
  const line = () => app.evaluate("document.querySelector('[data-idx=\"0\"] p').textContent");
  await typeAtEnd(' before a question');
  await until(async () => await line() === text, 'the letters');
  await app.evaluate("document.querySelector('[aria-label=Переименовать]').click()");
  await until(() => app.evaluate("!!document.activeElement.closest('[role=dialog]')"), 'the question');
  xdotool('key', 'Escape');
  await until(() => app.evaluate('document.activeElement.isContentEditable'), 'the line');
  xdotool('type', '--delay', 20, ' and after it');
  text += ' and after it';
  await until(async () => await firstLine(app) === text, text);
  for (const key of ['Down', 'Tab', 'ctrl+f']) {
    await typeAtEnd(` before ${key}`);
    xdotool('key', key);
    await until(async () => await firstLine(app) === text, text);
    assert.equal(await line(), text);
  }
  // In a field, taking back ends with the field's own letters.
  await until(() => app.evaluate("document.activeElement.tagName === 'INPUT'"), 'the search field');
  xdotool('key', 'q', 'ctrl+z', 'ctrl+z', 'ctrl+z', 'ctrl+z', 'w');
  await until(() => app.evaluate("document.activeElement.value === 'w'"), 'the last key');
  assert.equal(await line(), text);
  const right = text;
  await typeAtEnd(' by mistake');
  xdotool('key', 'Down');
  await until(async () => await firstLine(app) === text, text);
  while (text !== right) {  // on a busy machine letters may come with pauses, which make more steps of them
    const before = text;
    xdotool('key', 'ctrl+z');
    text = await until(async () => [await line()].find((now) => now !== before), 'the mistake to be taken back from the next line');
  }
  await until(async () => await firstLine(app) === text, 'the right line in the record');
  await typeAtEnd(' before the end');
  await until(async () => await line() === text, 'the last key');
  await app.stop();
  const next = await Korvel.start(t, { home: app.home, env });
  assert.equal(await firstLine(next), text);
});

test('what a busy page has not heard yet when one leaves the screen or closes the window is saved, too', async (t) => {
  let { app } = await withRecord(t);
  for (const leftBy of ['desktop', 'Закрыть окно', 'Главная']) {
    await press(app, 'История');
    await press(app, 'talk.wav');
    await press(app, 'По репликам');
    const button = leftBy !== 'desktop' && await placeOf(app, `[aria-label="${leftBy}"]`);
    const text = `${await firstLine(app)} and more`;
    await until(() => app.evaluate(`(() => {
      const line = document.querySelector('[data-idx="0"] p');
      if (!line) return false;
      line.focus();
      getSelection().selectAllChildren(line);
      getSelection().collapseToEnd();
      const work = () => {
        for (const end = performance.now() + 200; performance.now() < end;);
        setTimeout(work);
      };
      setTimeout(work);
      return true;
    })()`), 'the line');
    xdotool('type', '--delay', 10, ' and more');
    if (button) xdotool('mousemove', ...button, 'click', 1);
    if (leftBy !== 'Закрыть окно') await app.pressClose();
    await app.ended();
    app = await Korvel.start(t, { home: app.home, env });
    assert.equal(await firstLine(app), text);
  }
});

test("the mouse's wheel pastes what was selected last, as one paragraph, and keys after a click elsewhere write nothing", async (t) => {
  const { app } = await withRecord(t);
  await press(app, 'История');
  await press(app, 'talk.wav');
  await press(app, 'По репликам');
  const text = await firstLine(app);
  const hold = (selection, input) => execFileSync('xclip', ['-selection', selection], { input, stdio: ['pipe', 'ignore', 'ignore'] });
  hold('clipboard', 'copied');
  hold('primary', 'selected\nlast ');
  await clickOn(app, '[data-idx="0"] p', 2);
  await until(async () => await firstLine(app) !== text, 'the pasted text');
  assert.equal(await firstLine(app), `selected last ${text}`);

  await clickOn(app, '[aria-label="Главная"]', 1);
  await until(() => app.evaluate("document.activeElement.ariaLabel === 'Главная'"), 'the button');
  xdotool('key', 'ctrl+c');
  xdotool('key', 'x', 'BackSpace', 'Delete');
  await clickOn(app, '[aria-label="Ссылка"]', 1);
  xdotool('key', 'y');
  await until(() => app.evaluate("document.activeElement.value === 'y'"), 'the last key');
  assert.equal(await app.evaluate("document.querySelector('[data-idx=\"0\"] p').textContent"), `selected last ${text}`);
  assert.equal(String(run('xclip', '-selection', 'clipboard', '-o')), 'copied', 'nothing was selected');
});

test('a draft comes back at the start', async (t) => {
  const { app, file } = await withRecord(t);
  const draft = { texts: { 0: 'не успело записаться' }, count: 2, ts: Date.now() + 1000 };
  await app.evaluate(`localStorage.setItem(${JSON.stringify(`draft:${file}`)}, ${JSON.stringify(JSON.stringify(draft))})`);
  await app.evaluate('setTimeout(() => location.reload())');
  await until(async () => await firstLine(app) === 'не успело записаться', 'the draft in the record');
});

test('the draft of a deleted record goes from the files of the web view, too', async (t) => {
  const { app, file } = await withRecord(t);
  const typed = 'Сервер стоит в подвале';
  const storage = app.path('web/localstorage');
  const read = (name) => { try { return readFileSync(join(storage, name)); } catch { return ''; } };  // its journal comes and goes
  const isKept = () => existsSync(storage)
    && readdirSync(storage).some((name) => read(name).includes(Buffer.from(typed, 'utf16le')));
  // Again and again: a page that is just starting clears what it can't use.
  const keep = (key) => until(async () => {
    await app.evaluate(`localStorage.setItem('draft:${key}', '${typed}')`);
    return isKept();
  }, 'the draft in a file');
  await keep(file);
  await press(app, 'История');
  await click(app, '.hrow .swap button');
  await press(app, 'Удалить');
  await until(() => !isKept(), 'the draft to go');
  await keep('/other.wav');
});

test('the keys in a record opened from the history: Tab, a list, a half-typed name', async (t) => {
  const { app } = await withRecord(t);
  const focusOn = (label) => until(() => app.evaluate(`(document.activeElement.getAttribute('aria-label')
    || document.activeElement.textContent) === '${label}'`), `the focus on ${label}`);
  const leads = (key, label) => {
    xdotool('key', key);
    return focusOn(label);
  };
  const listGone = () => until(() => app.evaluate("!document.querySelector('.popup')"), 'the list to close');
  const typeName = async (name) => {
    await app.evaluate("document.querySelector('.who').click()");
    await focusOn('Имя спикера');
    xdotool('type', name);
    await until(() => app.evaluate(`document.activeElement.value === '${name}'`), name);
  };

  await press(app, 'История');
  await shows(app, '1 запись');
  await press(app, 'talk.wav');
  await until(() => app.evaluate("!!document.querySelector('.jhead')?.offsetParent && document.hasFocus()"), 'the record');
  await leads('Tab', 'Назад');

  await press(app, 'Действия');
  await focusOn('Показать в папке');
  await leads('Up', 'Удалить запись');
  await leads('Tab', 'Показать в папке');
  await leads('shift+Tab', 'Удалить запись');
  await leads('Escape', 'Действия');
  await listGone();

  await typeName('Ko');
  await app.evaluate("document.querySelector('.job .scroll').dispatchEvent(new Event('scroll'))");  // as when it follows the sound
  await focusOn('Имя спикера');
  xdotool('key', 'Escape');
  await listGone();
  await typeName('Anna');
  xdotool('key', 'Return');
  await until(async () => (await stored(app)).names[0] === 'Anna', 'the whole name');
  await until(() => app.exists('speakers.json'), 'its voice');
  assert.deepEqual((await app.call('list_speakers')).map(({ name }) => name), ['Anna']);
});
