// Packages are made by the real script and signed by the real minisign.
import assert from 'node:assert/strict';
import { appendFileSync, copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { machine, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';

import { Korvel, PROGRAM, ROOT, VERSION, click, until } from './korvel.mjs';
import { hearNotices } from './notices.mjs';
import { run } from './programs.mjs';
import { chooseInTray, trayMenu } from './tray.mjs';

const TARGET = `linux-${machine()}`;
const FIRST = `/korvel/updates/latest-${TARGET}.json`;
const SECOND = `/storage/v1/object/public/updates/latest-${TARGET}.json`;
const NEXT = VERSION.replace(/\d+$/, (number) => Number(number) + 1);
const BY_HAND = { update: { auto: false }, telemetry: { enabled: false } };

const base64 = (file) => readFileSync(file).toString('base64');
const press = (app, label) => click(app, `[aria-label="${label}"]`);
const shows = (app, text) => until(async () => (await app.evaluate('document.body.innerText')).replaceAll('\u00a0', ' ').includes(text), text);

/** An update host with a key pair. `files` is path → content, status or handler. */
async function startHost(t) {
  const folder = mkdtempSync(join(tmpdir(), 'korvel-updates-'));
  const files = {};
  const server = createServer((request, reply) => {
    const file = files[request.url] ?? 404;
    if (typeof file === 'function') file(request, reply);
    else if (typeof file === 'number') reply.writeHead(file).end();
    else reply.end(file);
  });
  await new Promise((done) => { server.listen(0, '127.0.0.1', done); });
  t.after(() => {
    server.close();
    rmSync(folder, { recursive: true, force: true });
  });
  const address = `http://127.0.0.1:${server.address().port}`;
  const path = (name) => join(folder, name);
  for (const key of ['ours', 'other']) run('minisign', '-G', '-W', '-p', path(`${key}.pub`), '-s', path(`${key}.key`));
  writeFileSync(path('endpoints.json'),
    JSON.stringify({ updates: address, backend: address, backend_key: 'anon', update_key: base64(path('ours.pub')) }));

  function offer(version, file, { key = 'ours', at = FIRST, forge = (text) => text } = {}) {
    run('minisign', '-S', '-s', path(`${key}.key`), '-m', file, '-x', path('signature'));
    const signature = Buffer.from(forge(readFileSync(path('signature'), 'utf8'))).toString('base64');
    files['/package'] = readFileSync(file);
    files[at] = JSON.stringify({ version, notes: '<b>Быстрее</b>', platforms: { [TARGET]: { url: `${address}/package`, signature } } });
  }
  return { files, path, offer, env: { KORVEL_ENDPOINTS: path('endpoints.json') } };
}

test('only a newer package with our signature is kept, and a copy that was installed otherwise is not replaced', async (t) => {
  const host = await startHost(t);
  const file = host.path('package');
  writeFileSync(file, 'a package');
  const [program, mark] = ['apps/korvel', 'apps/package.txt'].map(host.path);
  mkdirSync(dirname(program));
  copyFileSync(PROGRAM, program);
  writeFileSync(mark, '');
  const app = await Korvel.start(t, { program, settings: BY_HAND, env: { ...host.env, KORVEL_RESOURCES: join(ROOT, 'resources') } });
  const stage = async () => (await app.call('get_update_status')).stage;
  const check = async (outcome) => {
    await app.call('check_update_now');
    return (await app.event(outcome)).payload;
  };

  for (const version of [VERSION, '0.9.9']) {
    host.offer(version, file);
    await check('update:none');
  }
  const told = await hearNotices(t);
  await app.call('set_config_value', { key: 'dictation.enabled', value: true });  // the program outlives its window
  const askInTray = async (answer) => {
    await app.pressClose();
    await until(async () => !(await app.windows()).includes('main'), 'the window to go');
    await chooseInTray(app, 'Проверить обновление');
    await told(answer);
    await app.launch().exit;
    await until(() => app.evaluate('!!window.korvel && document.readyState === "complete"').catch(() => false), 'the new window');
  };
  await askInTray('У вас последняя версия');

  host.offer(NEXT, file, { key: 'other' });
  assert.match((await check('update:error')).message, /чужим ключом/);
  host.offer(NEXT, file, { forge: (text) => text.replace('trusted comment: timestamp', 'trusted comment: Timestamp') });
  assert.match((await check('update:error')).message, /не сходится/);
  host.offer(NEXT, file);
  host.files['/package'] = 'A package';
  assert.match((await check('update:error')).message, /не сходится/);
  assert.equal(await stage(), 'idle');
  await assert.rejects(app.call('apply_update'), /ещё не скачано/);

  host.files[FIRST] = 503;
  host.offer(NEXT, file, { at: SECOND });
  const whole = host.files['/package'];
  host.files['/package'] = ({ headers }, reply) => {  // over a line that breaks off again and again
    const from = Number(headers.range?.match(/bytes=(\d+)-/)[1] || 0);
    reply.writeHead(from ? 206 : 200, { 'content-length': whole.length - from });
    reply.write(whole.subarray(from, from + 4), () => reply.destroy());
  };
  for (let tries = 1; tries * 4 < whole.length; ++tries) await check('update:error');
  assert.deepEqual(await check('update:ready'), { version: NEXT, notes: '<b>Быстрее</b>' });
  host.files[SECOND] = 503;
  await check('update:error');
  assert.equal(await stage(), 'ready');

  await press(app, 'Обновление приложения');
  await shows(app, 'Не удалось установить обновление: пакет не читается');
  await app.call('calls_start');  // the program goes on as before
  await until(async () => (await app.call('calls_status')).elapsed_sec > 3, 'the recording');
  await app.call('calls_stop');
  await app.logged('шум микрофона убран');
  await askInTray('пакет не читается');

  rmSync(mark);
  await press(app, 'Обновление приложения');
  await shows(app, 'не обновляется сама');
  assert.equal(await stage(), 'ready');
  host.offer('99.0.0', file);
  delete host.files['/package'];
  assert.match((await check('update:error')).message, /^вышла версия 99.0.0, но эта копия программы не обновляется сама/);
});

test('an installed copy updates itself from the tray and comes back there with its settings', async (t) => {
  const host = await startHost(t);
  const [installed, next] = ['apps', 'next'].map(host.path);
  run(join(ROOT, 'tools/package'), dirname(PROGRAM), host.path('old.tar.gz'));
  for (const folder of [installed, next]) {
    mkdirSync(folder);
    run('tar', '-C', folder, '-xf', host.path('old.tar.gz'));
  }
  appendFileSync(join(next, 'korvel/korvel.bin'), 'newer');
  // It needs a library that only the user has laid beside the old one.
  const library = join(installed, 'korvel', readdirSync(join(next, 'korvel')).find((name) => name.startsWith('libfmt')));
  copyFileSync(library, library.replace('libfmt', 'libfmz'));
  run('sed', '-i', 's/libfmt/libfmz/', join(next, 'korvel/korvel.bin'));
  writeFileSync(join(next, 'korvel/version.txt'), NEXT);
  run('tar', '-C', next, '-I', 'gzip -1', '-cf', host.path('new.tar.gz'), 'korvel');
  const newSize = statSync(join(next, 'korvel/korvel.bin')).size;
  host.offer(NEXT, host.path('new.tar.gz'));

  const app = await Korvel.start(t, {
    program: join(installed, 'korvel/korvel'), args: ['--autostart'], page: false, env: host.env, settings: { language: 'de' },
  });
  await app.event('update:ready');  // nobody asked
  await chooseInTray(app, 'Проверить обновление');
  await until(() => app.log().split('жду в трее').length === 3, 'the new version in the tray');
  assert.equal(statSync(`/proc/${app.child.pid}/exe`).size, newSize);
  assert.deepEqual(readdirSync(installed), ['korvel']);
  await app.connect();
  assert.equal((await app.call('get_config')).language, 'de');
});

test('a build that names no hosts offers neither updates nor statistics, and keeps a bug report', async (t) => {
  const app = await Korvel.start(t);
  await app.logged('интерфейс загрузился');
  await press(app, 'Настройки');
  for (const [page, there, left] of [
    ['general', 'Версия приложения', /обновля|проверить/i], ['advanced', 'Папка данных', /статистик/],
  ]) {
    await click(app, `#settings-nav-${page}`);
    await shows(app, there);
    await until(async () => !left.test(await app.evaluate('document.querySelector(".spage").innerText')), `${left} to be left out`);
  }

  assert.ok(!(await trayMenu(app, 'Выход')).texts.includes('Проверить обновление'));

  await press(app, 'Сообщить о проблеме');
  await until(() => app.evaluate(`((field) => field && (field.value = 'Не играет', field.dispatchEvent(new Event('input'))))(
    document.querySelector('[aria-label="Описание проблемы"]'))`));
  await app.evaluate('[...document.querySelectorAll("button")].find((button) => button.textContent === "Отправить").click()');
  await shows(app, app.path('bugreports'));
  const [report] = readdirSync(app.path('bugreports'));
  assert.equal(app.read(`bugreports/${report}/report.txt`), 'Не играет');
  assert.ok(existsSync(app.path(`bugreports/${report}/log-tail.txt`)));
  assert.equal(app.settings().device_id, undefined);
  assert.doesNotMatch(app.log(), /updater|статистика/);
});
