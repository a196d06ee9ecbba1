// What is done with the sources: building and installing.
import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { appendFileSync, copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';

import { PROGRAM, ROOT, newHome, until } from './korvel.mjs';

/** A program in place of the system's. */
const stand = (folder, name, script) => writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });

test('a second build in the same folder waits for the first, and says so', async (t) => {
  const home = newHome(t);
  const log = join(home, 'log');
  mkdirSync(join(home, 'tools'));
  copyFileSync(join(ROOT, 'tools/build'), join(home, 'tools/build'));
  stand(home, 'cmake', '');
  stand(home, 'ninja', `echo begins >>${log}; until [ -e ${home}/go ]; do sleep 0.1; done; echo ends >>${log}`);
  const builds = [1, 2].map(() => {
    const build = spawn(join(home, 'tools/build'), ['release'], { env: { ...process.env, PATH: `${home}:${process.env.PATH}` } });
    build.said = '';
    build.stdout.on('data', (text) => { build.said += text; });
    build.end = new Promise((done) => { build.on('exit', done); });
    return build;
  });
  const lines = () => (existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : []);
  await until(() => (lines().length && builds.some(({ said }) => said.includes('жду'))) || lines().length > 1, 'both builds to begin');
  writeFileSync(join(home, 'go'), '');
  assert.deepEqual(await Promise.all(builds.map(({ end }) => end)), [0, 0]);
  assert.deepEqual(lines(), Array(4).fill(['begins', 'ends']).flat());
});

test('a folder with the sources that was moved is configured anew, until that has worked', (t) => {
  const home = newHome(t);
  const [first, moved, link] = ['first', 'my programs', 'link'].map((name) => join(home, name));
  mkdirSync(join(first, 'tools'), { recursive: true });
  copyFileSync(join(ROOT, 'tools/build'), join(first, 'tools/build'));
  stand(home, 'cmake', `echo >>${home}/calls
cd build/release
[ "$1" != --fresh ] || rm -f CMakeCache.txt
echo "CMAKE_HOME_DIRECTORY:INTERNAL=\${PWD%/build/release}" >>CMakeCache.txt
[ ! -e ${home}/broken ] && touch build.ninja`);
  stand(home, 'ninja', '');
  const configures = (folder) => {
    writeFileSync(join(home, 'calls'), '');
    spawnSync(join(folder, 'tools/build'), ['release'], { env: { ...process.env, PATH: `${home}:${process.env.PATH}` } });
    return readFileSync(join(home, 'calls'), 'utf8') !== '';
  };
  assert.deepEqual([first, first].map(configures), [true, false]);
  const named = 'KORVEL_UPDATES_BASE_URL:STRING=https://updates.example/my programs\n';
  appendFileSync(join(first, 'build/release/CMakeCache.txt'), named);
  renameSync(first, moved);
  symlinkSync(moved, link);
  writeFileSync(join(home, 'broken'), '');  // a package is missing
  assert.deepEqual([moved, moved].map(configures), [true, true]);
  rmSync(join(home, 'broken'));
  assert.deepEqual([moved, moved, link].map(configures), [true, false, false]);
  assert.ok(readFileSync(join(moved, 'build/release/CMakeCache.txt'), 'utf8').includes(named), 'its packages would never update themselves');
});

test('who has installed what he built finds it in the menu when the sources are gone', (t) => {
  const home = newHome(t);
  const own = join(home, '.local/share/applications/app.korvel.Korvel.desktop');
  mkdirSync(dirname(own), { recursive: true });
  stand(home, 'getent', `echo user:x:1000:1000::${home}:/bin/sh`);
  const install = (prefix) => {
    const { status, stderr } = spawnSync('cmake', ['--install', dirname(PROGRAM), '--prefix', prefix],
      { env: { ...process.env, PATH: `${home}:${process.env.PATH}` }, encoding: 'utf8' });
    assert.equal(status, 0, stderr);
  };
  writeFileSync(own, '[Desktop Entry]\nTryExec=/home/user/korvel/build/release/korvel\n');
  install(join(home, 'elsewhere'));
  assert.ok(existsSync(own), 'no menu looks there');
  install(`/usr/..${home}/system`);
  assert.ok(!existsSync(own), 'it would hide the installed one');
  writeFileSync(own, '[Desktop Entry]\nExec=korvel --autostart\n');
  install(`/usr/..${home}/system`);
  assert.ok(existsSync(own), 'the user has made it');
});
