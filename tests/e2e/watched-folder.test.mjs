import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, lchownSync, mkdirSync, mkdtempSync, readFileSync, readdirSync, renameSync, rmSync, statSync, symlinkSync,
  utimesSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';

import { startHosts } from './hosts.mjs';
import { NOTES_SEEN, until } from './korvel.mjs';
import { SETTINGS, correct, grow, sounds, start } from './media-files.mjs';

/** What the log says in place of a file's path. */
const inLog = (file) => `‹${createHash('sha256').update(file).digest('hex').slice(0, 4)}›${extname(file)}`;

/** Resolves once the list says that nothing is left to do for the file; a state that was only begun has a plus before it. */
const settled = (app, name, size = '') => until(() => {
  const state = JSON.parse(app.read('watched.json')).files[name] || '+';
  return !state.startsWith('+') && state.startsWith(size);
}, `${name} to be settled`);

/** Another folder with the same files, which have times of their own. */
function copyAnew(folder) {
  cpSync(folder, `${folder}-copy`, { recursive: true });
  rmSync(folder, { recursive: true });
  renameSync(`${folder}-copy`, folder);
}

test('files that come into the watched folder are taken once, when they are complete', async (t) => {
  const app = await start(t);
  const folder = join(app.home, 'media');
  app.media('old.wav', 'B.wav');
  await app.call('set_watch_folder', { folder });
  await until(() => app.exists('watched.json'), 'the first look at the folder');

  const sound = readFileSync(join(sounds, 'B.wav'));
  const growing = await open(join(folder, 'B.wav'), 'a');  // while it is open, a longer pause does no harm
  for (let i = 0; i < 4; i += 1) {
    await growing.write(sound.subarray((i * sound.length) / 4, ((i + 1) * sound.length) / 4));
    await sleep(1500);
  }
  await growing.close();
  const queued = await app.event('job:queued');
  assert.deepEqual(queued.payload, { key: join(folder, 'B.wav'), name: 'B.wav', mode: 'transcribe', source: 'watch' });
  assert.equal((await app.event('job:done')).payload.utterances.length, 2);

  await app.call('set_config_value', { key: 'watch.action', value: 'both' });
  const video = app.media('V.mkv');
  const { payload: { compressed } } = await app.event('job:done', ({ key }) => key === video);
  // Another computer has made one, too: sync programs keep both, each under a name of its own making.
  for (const addition of [' (конфликтующая копия 2026-05-04)', '.sync-conflict-20260504-101112-K7Q2M3A', '-laptop', ' 2'])
    cpSync(compressed, compressed.replace(/\.mp4$/, `${addition}.mp4`));
  // The user's own are heard, whatever they are called.
  const cut = compressed.replace(/\.mp4$/, ' (начало).mp4');
  execFileSync('ffmpeg', ['-v', 'error', '-i', compressed, '-t', '8', '-c', 'copy', join(app.home, 'cut.mp4')]);
  renameSync(join(app.home, 'cut.mp4'), cut);
  const named = app.media('V_compressed (Анна).wav', 'B.wav');
  for (const file of [cut, named]) await app.event('job:done', ({ key }) => key === file);
  assert.deepEqual(app.events.filter(({ event }) => event === 'job:queued').map(({ payload }) => payload.name).sort(),
    ['V.mkv', 'V_compressed (Анна).wav', 'V_compressed (начало).mp4']);
  await app.stop();

  app.media('c.wav', 'B.wav');
  execFileSync('touch', ['-d', '2024-01-01', join(app.home, 'dated.wav')]);
  cpSync(join(sounds, 'B.wav'), join(app.home, 'dated.wav'));
  execFileSync('touch', ['-d', '2024-01-01', join(app.home, 'dated.wav')]);
  execFileSync('cp', ['-p', join(app.home, 'dated.wav'), folder]);
  const next = await start(t, { home: app.home });
  for (const name of ['c.wav', 'dated.wav']) {
    const { payload } = await next.event('job:queued', ({ key }) => key === join(folder, name));
    assert.equal(payload.source, 'watch-catchup');
    await next.event('job:done', ({ key }) => key === join(folder, name));
  }
  assert.equal(next.events.filter(({ event }) => event === 'job:queued').length, 0);
});

test('the watched folder brings nothing back that the user has deleted or called off', async (t) => {
  const app = await start(t);
  const folder = join(app.home, 'media');
  await app.call('set_watch_folder', { folder });
  await until(() => app.exists('watched.json'), 'the first look at the folder');
  const deleted = app.media('deleted.wav', 'B.wav');
  await settled(app, 'deleted.wav');
  await app.call('delete_history', { key: deleted, createdAt: null, withVideo: false });
  renameSync(deleted, join(folder, 'renamed.wav'));

  const paths = ['late.wav', 'next in line.wav'].map((name) => join(folder, name));
  const [late] = paths;
  const callOff = async (text = '') => {
    const writing = await Promise.all(paths.map((file) => open(file, 'a')));  // their jobs wait for the rest
    for (const file of writing) await file.write(text);
    await app.call('enqueue_paths', { paths });
    for (const file of paths.toReversed()) await app.call('cancel_job', { file });
    for (const file of writing) await file.close();
  };
  await callOff(readFileSync(join(sounds, 'B.wav')));
  for (const name of ['renamed.wav', 'late.wav', 'next in line.wav']) await settled(app, name);
  assert.deepEqual(app.events.filter(({ event, payload }) => event === 'job:queued' && payload.source === 'watch')
    .map(({ payload }) => payload.name), ['deleted.wav']);

  // Another recording with the name is a new one, and so is a copy, whatever else goes meanwhile.
  await callOff();
  const copy = join(folder, 'copy.wav');
  rmSync(paths[1]);
  execFileSync('cp', ['-p', join(folder, 'renamed.wav'), copy]);
  await app.event('job:done', ({ key }) => key === copy);
  cpSync(join(sounds, 'A.wav'), late);
  await app.event('job:done', ({ key }) => key === late);

  // Who empties the folder and puts one in again wants it.
  await app.call('delete_history', { key: copy });
  for (const name of readdirSync(folder)) rmSync(join(folder, name));
  await until(() => app.read('watched.json').includes('"files":{}'), 'the empty folder to be seen');
  app.media('copy.wav', 'B.wav');
  await app.event('job:done', ({ key }) => key === copy);
});

test('the watched folder: a file that grew is read again, one that was moved in is found, none runs twice unchanged', async (t) => {
  const app = await start(t);
  const folder = join(app.home, 'media');
  const moved = join(app.home, 'moved.wav');
  cpSync(join(sounds, 'other.wav'), moved);
  const future = app.media('future.wav', 'B.wav');
  utimesSync(future, new Date('2099-01-01'), new Date('2099-01-01'));
  const grown = app.media('grown.wav', 'B.wav');
  await app.process(future, grown);
  await app.stop();

  // As if it had grown while it was read: its record is the younger of the two.
  cpSync(join(sounds, 'A.wav'), grown);
  const name = readdirSync(app.path('transcripts')).find((file) => file.includes('grown'));
  app.write(`transcripts/${name}`, JSON.stringify({ ...JSON.parse(app.read(`transcripts/${name}`)), created_at: 4e9 }));
  const seenUntil = Math.ceil(statSync(moved).ctimeMs / 1000);
  await until(() => Date.now() / 1000 > seenUntil + 1.1, 'the next second');
  renameSync(moved, join(folder, 'moved.wav'));
  for (const file of [future, grown]) execFileSync('chmod', ['644', file]);
  app.write('config.json', JSON.stringify({ ...SETTINGS, watch_folder: folder }));
  app.write('watched.json', JSON.stringify({ folder, seen_until: seenUntil }));

  const next = await start(t, { home: app.home });
  await next.event('job:done', ({ key }) => key === join(folder, 'moved.wav'));
  assert.equal((await next.event('job:done', ({ key }) => key === grown)).payload.duration_sec, 15);
  assert.deepEqual([grown, future].map((each) => next.log().includes(`${inLog(each)} (watch`)), [true, false]);
});

test('the watched folder replaces no corrections unasked, and another folder under its name brings nothing old', async (t) => {
  const app = await start(t);
  const folder = join(app.home, 'media');
  mkdirSync(join(app.home, 'other'));
  for (const name of ['old.wav', 'older.wav']) cpSync(join(sounds, 'other.wav'), join(app.home, 'other', name));
  // Recorders use names again, and may cut what they record into pieces of one length.
  for (const name of ['gone.wav', 'new.wav']) writeFileSync(join(folder, name), Buffer.alloc(statSync(join(sounds, 'A.wav')).size));
  await app.call('set_watch_folder', { folder });
  await until(() => app.exists('watched.json'), 'the first look at the folder');
  const file = app.media('B.wav');
  await app.event('job:done');
  await correct(app, file);
  grow(file);
  assert.equal((await app.event('job:held')).payload.key, file);
  assert.equal((await app.record(file)).utterances[0].text, 'исправлено');
  await app.call('cancel_job', { file });
  await settled(app, 'B.wav', `${statSync(file).size}:`);

  app.events.length = 0;
  renameSync(folder, join(app.home, 'moved'));
  renameSync(join(app.home, 'other'), folder);
  for (const name of ['gone.wav', 'new.wav']) app.media(name, 'A.wav');
  for (const name of ['gone.wav', 'new.wav']) await app.event('job:done', ({ key }) => key === join(folder, name));
  assert.deepEqual(app.events.filter(({ event }) => event === 'job:queued').map(({ payload }) => payload.name), ['gone.wav', 'new.wav']);

  // Another disk, or computer. What is as long may still be another recording.
  app.media('kept.wav', 'other.wav');
  await app.event('job:done', ({ key }) => key.endsWith('kept.wav'));
  await app.stop();
  copyAnew(folder);
  const bytes = readFileSync(join(folder, 'new.wav'));
  writeFileSync(join(folder, 'new.wav'), Buffer.concat([bytes.subarray(0, 44), bytes.subarray(200_044), bytes.subarray(44, 200_044)]));
  app.media('last.wav', 'silence.wav');
  const next = await start(t, { home: app.home });
  for (const name of ['last.wav', 'new.wav']) await next.event('job:done', ({ key }) => key === join(folder, name));
  assert.deepEqual(next.events.filter(({ event }) => event === 'job:queued').map(({ payload }) => payload.name).sort(), ['last.wav', 'new.wav']);
});

test('the watched folder knows what a sync program takes away and brings back, file by file', async (t) => {
  const app = await start(t);
  const folder = join(app.home, 'media');
  const names = Array.from({ length: 60 }, (_, i) => `${i}.wav`);
  const [first, ...others] = names;
  const bring = (name) => writeFileSync(join(folder, name), `the sound of ${name}`);
  const known = (name) => {
    const { size, mtimeNs } = statSync(join(folder, name), { bigint: true });
    return settled(app, name, `${size}:${mtimeNs} `);
  };
  names.forEach(bring);
  await app.call('set_watch_folder', { folder });
  await until(() => app.exists('watched.json'), 'the first look at the folder');
  for (const name of names) await known(name);

  for (const name of names) {
    rmSync(join(folder, name));
    await sleep(50);  // some looks see the folder half empty
  }
  renameSync(folder, join(app.home, 'gone'));
  mkdirSync(folder);
  bring(first);
  await known(first);
  others.forEach(bring);
  for (const name of others) await known(name);
  assert.deepEqual(app.seen(), []);
  await app.stop();

  // Many disks give a new folder the number of the one that was deleted.
  for (const name of names) rmSync(join(folder, name));
  app.write('watched.json', JSON.stringify({ ...JSON.parse(app.read('watched.json')), birth: 1, awaited: { 'never.wav': { mark: '1:1', since: 1 } } }));
  const next = await start(t, { home: app.home });
  for (const some of [[first], others]) {
    some.forEach(bring);
    for (const name of some) await known(name);
  }
  assert.deepEqual(next.seen(), []);
  assert.ok(!next.read('watched.json').includes('never.wav'));

  // Who takes one out and puts it in again wants it.
  rmSync(join(folder, first));
  await until(() => !next.read('watched.json').includes(`"${first}"`), 'it to be forgotten');
  bring(first);
  await next.event('job:held', ({ key }) => key === join(folder, first));
});

const canMount = spawnSync('unshare', ['--mount', 'true']).status === 0;
test('what was taken off a drive elsewhere is new when it is put there again', { skip: !canMount && 'no right to mount' }, async (t) => {
  const app = await start(t);
  const drive = mkdtempSync(join(tmpdir(), 'korvel-drive-'));
  const unplug = () => until(() => spawnSync('umount', [drive]).status === 0, 'nobody to use the drive');
  const plug = (...names) => {  // another one each time, as a card is to some systems
    execFileSync('mount', ['-t', 'tmpfs', 'drive', drive]);
    for (const name of names) writeFileSync(join(drive, name), `the sound of ${name}`);
  };
  t.after(() => { spawnSync('umount', ['--lazy', drive]); rmSync(drive, { recursive: true }); });
  plug('kept.wav', 'taken.wav');
  await app.call('set_watch_folder', { folder: drive });
  const marks = () => (app.exists('watched.json') ? Object.values(JSON.parse(app.read('watched.json')).files).filter((state) => state.includes(' ')).length : 0);
  await until(() => marks() === 2, 'both to be read');
  await unplug();
  plug('kept.wav');
  await until(() => marks() === 1, 'the drive to be looked at again');
  writeFileSync(join(drive, 'taken.wav'), 'the sound of taken.wav');
  await app.event('job:held', ({ key }) => key === join(drive, 'taken.wav'));
  assert.equal(app.events.filter(({ event }) => event === 'job:held').length, 0);
  await app.stop();
  await unplug();
});

test('a recorder that is taken out too early goes on when it is plugged in again', async (t) => {
  const app = await start(t);
  await app.call('set_watch_folder', { folder: join(app.home, 'media') });
  await until(() => app.exists('watched.json'), 'the first look at the folder');
  app.write('transcripts', 'no folder');
  const file = app.media('REC001.wav', 'B.wav');
  await app.event('job:error');
  await app.stop();

  rmSync(app.path('transcripts'));
  // Such disks number their folders anew each time.
  app.write('watched.json', JSON.stringify({ ...JSON.parse(app.read('watched.json')), place: 'another', seen_until: 4e9 }));
  const next = await start(t, { home: app.home });
  await next.event('job:done', ({ key }) => key === file);
});

test('the watched folder tries again what it could not finish, and asks again what was not answered', async (t) => {
  const app = await start(t);
  const folder = join(app.home, 'media');
  const corrected = app.media('corrected.wav', 'B.wav');
  await app.process(corrected);
  await correct(app, corrected);
  await app.call('set_watch_folder', { folder });
  await until(() => app.exists('watched.json'), 'the first look at the folder');
  grow(corrected);
  await app.event('job:held');

  renameSync(app.path('transcripts'), app.path('away'));
  app.write('transcripts', 'no folder');
  const file = app.media('B.wav');
  await app.event('job:error');
  // Broken for good: told when there is a page, and not tried again.
  const broken = join(folder, 'broken.mp3');
  writeFileSync(broken, 'no sound at all');
  await app.event('job:held', ({ refusal }) => /повреждён/.test(refusal));
  await app.call('cancel_job', { file: broken });
  await settled(app, 'broken.mp3');
  await app.stop();

  rmSync(app.path('transcripts'));
  renameSync(app.path('away'), app.path('transcripts'));
  const later = app.media('later.wav', 'B.wav');
  app.write('watched.json', JSON.stringify({ ...JSON.parse(app.read('watched.json')), seen_until: 4e9 }));  // the clock was ahead
  renameSync(app.path('config.json'), app.path('settings'));
  mkdirSync(app.path('config.json'));  // can't be read for once
  await (await start(t, { home: app.home })).stop();
  rmSync(app.path('config.json'), { recursive: true });
  renameSync(app.path('settings'), app.path('config.json'));
  const next = await start(t, { home: app.home });
  for (const key of [file, later]) await next.event('job:done', (payload) => payload.key === key);
  assert.equal((await next.event('job:held')).payload.key, corrected);
  assert.ok(!next.log().split('старт Korvel').at(-1).includes(inLog(broken)));
});

test('the watched folder leaves alone what failed as the queue went on with it, and what was called off while it waited for a model', async (t) => {
  const app = await start(t);
  const folder = join(app.home, 'media');
  await app.call('set_watch_folder', { folder });
  await until(() => app.exists('watched.json'), 'the first look at the folder');
  await app.stop();

  // The list of the queue has it since its number of speakers was chosen.
  const broken = join(folder, 'broken.mp3');
  writeFileSync(broken, 'no sound at all');
  const { size, mtimeNs } = statSync(broken, { bigint: true });
  app.write('watched.json', JSON.stringify({ ...JSON.parse(app.read('watched.json')), files: { 'broken.mp3': `+${size}:${mtimeNs}` } }));
  app.write('queue.json', JSON.stringify([{ path: broken, action: 'transcribe', speakers: 2 }]));
  app.write('config.json', JSON.stringify({ ...app.settings(), ui: { notes_seen: NOTES_SEEN, start_minimized: false } }));
  const next = await start(t, { home: app.home, page: true, env: await startHosts(t, {}) });
  await next.event('job:error');
  await settled(next, 'broken.mp3');

  renameSync(next.path('models'), next.path('away'));
  const file = next.media('B.wav');
  assert.equal((await next.event('job:error')).payload.code, 'components');
  await next.call('cancel_job', { file });
  rmSync(next.path('models'), { recursive: true, force: true });
  renameSync(next.path('away'), next.path('models'));
  const later = next.media('later.wav', 'B.wav');
  await next.event('job:done', ({ key }) => key === later);
  assert.deepEqual(next.events.filter(({ event }) => event === 'job:queued').map(({ payload }) => payload.name), ['broken.mp3', 'B.wav', 'later.wav']);
});

test("a link that another person lays to the user's own files is not watched", { skip: process.getuid() !== 0 && 'only root can' }, async (t) => {
  const app = await start(t);
  const inbox = join(app.home, 'inbox');
  symlinkSync(join(app.home, 'media'), inbox);
  await app.call('set_watch_folder', { folder: inbox });
  await until(() => app.exists('watched.json'), 'the first look at his own link');
  lchownSync(inbox, 1001, 1001);
  await app.logged('слежка: папка недоступна');
});
