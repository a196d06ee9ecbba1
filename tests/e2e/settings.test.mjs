// The settings pages in the real window, used as a user does, and what follows from them.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';

import { Korvel, ROOT, newHome, until } from './korvel.mjs';
import { xdotool } from './programs.mjs';

const SPEECH = join(ROOT, 'tests/data/espeak-speech');
const MODEL = 'dornvik/gigaam-v3-onnx';

/** The program with a small recogniser; gives hands for its settings pages. */
async function start(t, { settings = {}, env = {} } = {}) {
  const home = newHome(t, join(SPEECH, 'models'));
  const app = await Korvel.start(t, {
    home, env: { KORVEL_RESOURCES: join(SPEECH, 'resources'), ...env },
    settings: { model: { asr_model: MODEL }, ...settings },
  });
  const inPage = (body) => app.evaluate(`(() => {
    const root = document.querySelector('[role="dialog"]') || document.querySelector('.spage') || document;
    const named = (name, row = '') => [...root.querySelectorAll('button, input')].find((one) => (
      [one.getAttribute('aria-label'), one.title, one.innerText?.trim()].includes(name) && !one.disabled
      && (!row || one.closest('.mem').innerText.includes(row))));
    ${body}
  })()`);
  app.press = (...name) => until(() => inPage(`const it = named(...${JSON.stringify(name)}); it?.click(); return !!it;`), `the control "${name}"`);
  app.type = (name, text, { leave = true } = {}) => until(() => inPage(`const it = named(${JSON.stringify(name)});
    if (!it) return false;
    it.focus();
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(it, ${JSON.stringify(text)});
    it.dispatchEvent(new Event('input', { bubbles: true }));
    if (${leave}) it.dispatchEvent(new Event('change', { bubbles: true }));
    return true;`), `the field "${name}"`);
  app.shows = (text) => until(() => inPage(`return document.body.innerText.replaceAll('\\u00a0', ' ').includes(${JSON.stringify(text)});`), `"${text}" on the page`);
  app.open = (page) => until(() => inPage(`document.getElementById('settings-nav-${page}')?.click();
    return !!document.querySelector('#settings-nav-${page}[aria-current]');`), `the page ${page}`);
  app.stored = (path, value) => until(() => path.split('.').reduce((at, name) => at?.[name], app.settings()) === value,
    `${path} to be ${value}`);
  app.folder = (name) => {
    mkdirSync(join(home, name));
    return join(home, name);
  };
  await app.press('Настройки');
  return app;
}

/** Takes the place of Notion and of the webhook's server. */
async function startService(t) {
  const requests = [];
  const server = createServer((request, response) => {
    let body = '';
    request.setEncoding('utf8').on('data', (piece) => { body += piece; }).on('end', () => {
      requests.push({ line: `${request.method} ${request.url}`, body: body && JSON.parse(body), key: request.headers.authorization });
      response.end(JSON.stringify(request.method === 'POST' && request.url === '/v1/pages' ? { id: 'new', url: 'https://www.notion.so/new' }
        : { properties: { title: { type: 'title', title: [{ plain_text: 'Встречи' }] } } }));
    });
  });
  await new Promise((done) => { server.listen(0, '127.0.0.1', done); });
  const host = `http://127.0.0.1:${server.address().port}`;
  const endpoints = join(mkdtempSync(join(tmpdir(), 'korvel-service-')), 'endpoints.json');
  writeFileSync(endpoints, JSON.stringify({ notion: host }));
  t.after(() => {
    server.close();
    rmSync(join(endpoints, '..'), { recursive: true });
  });
  return { host, requests, env: { KORVEL_ENDPOINTS: endpoints } };
}

test('a field that is being typed in when the session ends is saved', async (t) => {
  const app = await start(t);
  const notes = app.folder('Заметки');
  await app.open('integrations');
  await app.press('Obsidian');
  await app.type('Папка хранилища', notes, { leave: false });
  // Desktops end a session by a signal to every process in it.
  for (const pid of [...app.pages(), app.child.pid]) process.kill(pid, 'SIGTERM');
  assert.equal(await app.ended(), 0);
  assert.equal(app.settings().integrations.obsidian.folder, notes);
});

test('Tab leads from a changed field to the next control, though what was typed is wrong', async (t) => {
  const app = await start(t);
  await app.open('integrations');
  await app.press('Obsidian');
  await until(() => app.evaluate(`document.querySelector('[aria-label="Папка хранилища"]')?.focus();
    document.hasFocus() && document.activeElement.ariaLabel === 'Папка хранилища'`), 'the field to have the keys');
  xdotool('type', 'notes');
  xdotool('key', 'Tab');
  await app.shows('Нужен полный путь к папке');
  assert.equal(await app.evaluate('document.activeElement.title'), 'Папка хранилища: выбрать');
});

test('a recording goes where the pages say, and a reset takes everything back', async (t) => {
  const service = await startService(t);
  const app = await start(t, { env: service.env });
  const [copies, notes, media] = ['Копии', 'Заметки', 'media'].map(app.folder);

  await app.press('Рядом с исходником');
  await app.stored('output.dest', 'near');
  await app.type('Имя файла', '{name} от {date}');
  await app.call('set_config_value', { key: 'output.kb_folder', value: copies });
  await app.open('compression');
  await app.type('Суффикс имени сжатого файла', ' мал');
  await app.press('480p');
  await app.press('H.264');
  await app.stored('compression.codec', 'h264');

  await app.open('integrations');
  await app.press('Obsidian');
  await app.type('Папка хранилища', 'Заметки');
  await app.shows('Нужен полный путь к папке');
  await app.type('Папка хранилища', join(notes, 'нет'));
  await app.shows('Такой папки нет');
  await app.type('Папка хранилища', ` ${notes} `);
  await app.stored('integrations.obsidian.folder', notes);
  await app.press('Notion');
  await app.type('Новый ключ интеграции Notion', 'ntn_secret');
  await app.press('Сохранить ключ');
  await app.shows('Ключ защищён системой');
  await app.type('Родительская страница Notion', '0123456789abcdef0123456789abcdef');
  await app.press('Проверить доступ');
  await app.shows('Notion: доступ к «Встречи»');
  await app.press('n8n');
  await app.type('Адрес вебхука из n8n', `${service.host}/hook`);
  await app.press('Проверить вебхук');
  await app.shows('Адрес ответил: 200');
  await app.stored('integrations.webhook.url', `${service.host}/hook`);

  await app.open('watch');
  await app.press('Следить за папкой');
  await app.type('Папка для слежения', media);
  await app.press('Текст + сжатие');
  await app.stored('watch_folder', media);
  await app.stored('watch.action', 'both');
  service.requests.length = 0;
  const video = join(app.home, 'Планёрка.mkv');
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=size=1280x720:rate=10', '-i', join(SPEECH, 'samples/1-sentence-male.wav'),
    '-shortest', '-c:v', 'mpeg4', '-q:v', '2', video]);
  cpSync(video, join(media, 'Планёрка.mkv'));
  const { payload } = await app.event('job:done');

  const files = readdirSync(media).sort();
  assert.deepEqual([files[0], files[2], files.length], ['Планёрка мал.mp4', 'Планёрка.mkv', 3]);
  assert.match(files[1], /^Планёрка от \d{4}-\d\d-\d\d\.md$/);
  assert.equal(payload.compress_tech, 'H.264 · CPU');
  const probe = execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'stream=codec_name,height', '-of', 'csv=p=0', payload.compressed]);
  assert.match(probe.toString(), /^h264,480/);
  assert.equal(readdirSync(notes).length, 1);
  assert.deepEqual(service.requests.map(({ line, key }) => [line, key]),
    [['POST /v1/pages', 'Bearer ntn_secret'], ['POST /hook', undefined]]);

  await app.open('advanced');
  await app.press('Сбросить все настройки');
  await app.press('Сбросить');
  await app.shows('Настройки сброшены');
  assert.deepEqual(Object.keys(app.settings()).filter((key) => !['onboarding', 'ui'].includes(key)), []);
  await app.open('integrations');
  assert.equal(await app.evaluate('document.querySelectorAll(\'main [role="switch"][aria-checked="true"]\').length'), 0);
});

test('the storage page shows what lies on the disk and clears it', async (t) => {
  const app = await start(t);
  app.write('words/one.json', 'x'.repeat(3_000_000));
  await app.open('storage');
  await app.shows('3 МБ');
  await app.shows('Посчитано');
  await app.press('Кэш слов: убрать из полосы');
  await until(() => app.settings().storage.off?.[0] === 'words', 'the hidden area in the settings');
  await app.press('Очистить', 'Кэш слов');
  await app.press('Очистить');
  await app.shows('Освободилось 3 МБ');
  assert.ok(existsSync(app.path('words')) && !existsSync(app.path('words/one.json')));
  await until(() => app.evaluate('!document.querySelector("main").innerText.includes("Кэш слов")'), 'the row to go');
});

test('the speed page measures the models and keeps the result', async (t) => {
  const app = await start(t);
  await app.open('bench');
  await app.press('Замерить');
  await app.shows('Замер закончен');
  await app.shows('Замерить заново');
  const { rows } = app.settings().model.bench;
  assert.ok(rows.length && rows.every(({ x, error }) => x > 1 && !error), JSON.stringify(rows));
  await app.shows('быстрее записи');
});
