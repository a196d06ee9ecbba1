// What is done with the sources.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

import { ROOT, newHome, until } from './korvel.mjs';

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
