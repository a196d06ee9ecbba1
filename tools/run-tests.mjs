#!/usr/bin/env node
// tools/run-tests.mjs BUILD [NAME…]: runs the C++ test programs of a build folder, the test files of the pages and of the
// whole program, and tries the benchmarks (bench-NAME), side by side, each in a desktop of its own. What each printed stays
// in BUILD/logs.
import { spawn } from 'node:child_process';
import { closeSync, existsSync, mkdirSync, openSync, readFileSync, readdirSync, rmSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { basename, join, resolve } from 'node:path';

const SHOWN_LINES = 120;

const [build, ...names] = process.argv.slice(2);
const logs = join(build, 'logs');
const LIMIT_SECONDS = build.includes('sanitize') ? 2700 : 1800;

// The last one: a test may run its program once more.
const number = (text, pattern) => Number([...text.matchAll(new RegExp(pattern, 'gm'))].at(-1)?.[1] || 0);

const googleTest = {
  count: (text) => ({
    passed: number(text, /^\[ {2}PASSED {2}\] (\d+) test/m),
    failed: number(text, /^\[ {2}FAILED {2}\] (\d+) test/m),
    skipped: number(text, /^\[ {2}SKIPPED \] (\d+) test/m),
  }),
  // All but the tests that passed in silence.
  trouble: (text) => text.replace(/^\[ RUN {6}\].*\n\[ {7}OK \].*\n|^\[-{10}\].*\n|^\n/gm, ''),
};

const nodeTest = {
  count: (text) => ({
    passed: number(text, /^# pass (\d+)$/m),
    failed: number(text, /^# fail (\d+)$/m) + number(text, /^# cancelled (\d+)$/m),
    skipped: number(text, /^# skipped (\d+)$/m),
  }),
  trouble: (text) => text.replace(/^ *# Subtest:.*\n *ok \d+.*\n *---\n(?:.*\n)*? *\.\.\.\n/gm, ''),
};

function scripts(folder) {
  return readdirSync(folder).filter((file) => file.endsWith('.test.mjs')).map((file) => ({
    name: file.replace('.test.mjs', ''),
    title: join(folder, file),
    command: ['node', '--test', '--test-reporter=tap', join(folder, file)],
    kind: nodeTest,
  }));
}

// Each is tried for a moment: its figures are nothing here, but that it still gives them.
const benchmark = {
  count: (text) => ({ passed: text ? 1 : 0, failed: 0, skipped: 0 }),
  trouble: (text) => text,
};

function benchmarks() {
  if (build.includes('sanitize')) return [];
  const commandOf = (name) => {
    const script = [`benchmarks/${name}.mjs`, `benchmarks/${name}/${name}.mjs`].find(existsSync);
    return script ? ['node', script, resolve(build)] : [join(build, `bench/bench_${name}`)];
  };
  return readdirSync('benchmarks').filter((file) => !/^measure|^CMake/.test(file)).map((file) => basename(file, '.mjs')).map((name) => ({
    name: `bench-${name}`, title: `benchmarks/${name}`, command: ['env', 'KORVEL_BENCH_TRIAL=1', ...commandOf(name)], kind: benchmark,
  }));
}

function programs() {
  const hasSources = (folder) => readdirSync(join('tests', folder.name)).some((file) => file.endsWith('.cpp'));
  return readdirSync('tests', { withFileTypes: true }).filter((entry) => entry.isDirectory() && hasSources(entry))
    .map(({ name }) => ({ name, title: `tests/${name}`, command: [join(build, 'tests', `test_${name}`)], kind: googleTest }));
}

const SANITIZERS = {
  ASAN_OPTIONS: 'detect_leaks=0', // what threads may use to the very end is never freed, on purpose
  UBSAN_OPTIONS: 'print_stacktrace=1',
  TSAN_OPTIONS: `halt_on_error=1:suppressions='${resolve('tools/thread-sanitizer.supp')}'`,
};

// Each process reports into a file of its own: nobody reads what a child prints, and its death may pass for a plug-in's.
const sanitizerOptions = (stem) => Object.fromEntries(Object.entries(SANITIZERS).map(([name, options]) => (
  [name, `${options}:abort_on_error=1:log_path='${resolve(logs, stem)}':${process.env[name] ?? ''}`])));

// The web view's collector stops threads by a signal, which ThreadSanitizer holds back while they wait inside a library, for
// ever if need be. Signal 31 (SIGSYS) is one of those that it lets through at once.
if (build.includes('sanitize-thread')) process.env.JSC_SIGNAL_FOR_GC = '31';

const sanitizerReports = (stem) => readdirSync(logs).filter((file) => file.startsWith(`${stem}.`)).map((file) => join(logs, file));

async function run({ title, command, kind }) {
  const stem = title.replaceAll('/', '-');
  const log = join(logs, `${stem}.log`);
  const output = openSync(log, 'w');
  const start = Date.now();
  const child = spawn('tools/session', ['timeout', '-k', '10', String(LIMIT_SECONDS), ...command], {
    stdio: ['ignore', output, output],
    env: { ...process.env, ...sanitizerOptions(`${stem}.report`), KORVEL_PROGRAM: resolve(build, 'korvel') },
  });
  const status = await new Promise((done) => { child.on('exit', (code, signal) => done(code ?? signal)); });
  closeSync(output);

  const text = readFileSync(log, 'utf8');
  const counts = kind.count(text);
  const reports = sanitizerReports(`${stem}.report`);
  // A crash counts nothing by itself, and neither does a program that ran no test.
  if (status !== 0 || counts.passed + counts.skipped === 0 || reports.length) counts.failed ||= 1;
  const seconds = Math.round((Date.now() - start) / 1000);
  console.log(`${counts.failed ? 'FAILED' : 'ok    '} ${title} (${counts.passed}, ${seconds} s)`);
  if (counts.failed) {
    console.log(kind.trouble(text).split('\n').slice(-SHOWN_LINES).join('\n'));
    if (reports.length) console.log(readFileSync(reports[0], 'utf8').split('\n').slice(0, SHOWN_LINES).join('\n'));
    for (const report of reports) console.log(`a sanitizer's report: ${report}`);
    console.log(`ended with ${status === 124 ? 'the time limit' : status}; all of its output: ${log}\n`);
  }
  return counts;
}

// The long ones first, so that none is left to run alone at the end.
const all = [...scripts('tests/e2e'), ...scripts('tests/ui'), ...programs(), ...benchmarks()];
const unknown = names.filter((name) => !all.some((test) => test.name === name));
if (unknown.length) {
  console.error(`No such tests: ${unknown.join(' ')}. There are: ${[...new Set(all.map((test) => test.name))].sort().join(' ')}`);
  process.exit(2);
}

rmSync(logs, { recursive: true, force: true });
mkdirSync(logs);
const waiting = all.filter((test) => !names.length || names.includes(test.name));
const total = { passed: 0, failed: 0, skipped: 0 };
// Sound and windows run in real time: each desktop wants two cores or more.
const desktops = Number(process.env.KORVEL_TEST_JOBS) || Math.ceil(availableParallelism() / 3);
await Promise.all(Array.from({ length: desktops }, async () => {
  while (waiting.length) {
    const counts = await run(waiting.shift());
    for (const key of Object.keys(total)) total[key] += counts[key];
  }
}));

console.log(`${total.passed} passed, ${total.failed} failed${total.skipped ? `, ${total.skipped} skipped` : ''}`);
process.exit(total.failed ? 1 : 0);
