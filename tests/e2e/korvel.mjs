// Drives the real program from outside: each test starts its own, with an own home folder.
//
//   const app = await Korvel.start(t);                  // ended with the test
//   await app.call('get_settings');                     // as the main page calls; {window: 'call'} for another one
//   await app.evaluate('document.title');
//   const { payload } = await app.event('job:done');    // the next one, or one that came since the last wait for it
//   await app.snapshot('/tmp/page.png');
//
// Runs inside tools/session: tools/session node --test tests/e2e/start.test.mjs
import { spawn, spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

export const ROOT = join(dirname(fileURLToPath(import.meta.url)), '../..');
export const VERSION = readFileSync(join(ROOT, 'CMakeLists.txt'), 'utf8').match(/VERSION ([\d.]+) LANG/)[1];
export const NOTES_SEEN = VERSION.replace(/\.\d+$/, '');
export const PROGRAM = resolve(process.env.KORVEL_PROGRAM || join(ROOT, 'build/test/korvel'));

// For what a page or a file shows. Work runs at low priority: on a busy machine its events and answers come late.
const LIMIT = 240_000;
const WORK_LIMIT = 600_000;
const CRASHES = ['SIGABRT', 'SIGSEGV', 'SIGBUS', 'SIGFPE', 'SIGILL', 'SIGTRAP', 'SIGPIPE'];
const DATA = 'Library/Application Support/Korvel';

const started = new Set();

let trayHost;
process.on('exit', () => trayHost?.kill());

/** Gives the desktop a place for tray icons, or takes it away. */
async function setTray(wanted) {
  if (wanted === Boolean(trayHost)) return;
  if (!wanted) {
    const host = trayHost;
    trayHost = null;
    host.ref();  // nothing else may keep this process waiting
    const gone = new Promise((done) => { host.on('exit', done); });
    host.kill();
    return gone;
  }
  trayHost = spawn('/usr/bin/python3', [join(ROOT, 'tests/support/tray_host.py')], { stdio: ['ignore', 'pipe', 'inherit'] });
  await new Promise((done) => { trayHost.stdout.once('data', done); });
  trayHost.unref();
  trayHost.stdout.unref();
}

/** Ends the programs that live in the folder and deletes it; their pages may write for a moment longer. */
export async function removeHome(home) {
  await Promise.all([...started].filter((app) => app.home === home).map((app) => app.stop()));
  await until(() => {
    try {
      rmSync(home, { recursive: true, force: true });
      return true;
    } catch {
      return false;
    }
  }, `${home} to be deleted`);
}

/** A home folder that goes with the test; `models` is a folder of models to lie in it. */
export function newHome(t, models) {
  const home = mkdtempSync(join(tmpdir(), 'korvel-e2e-'));
  t.after(() => removeHome(home));
  if (models) cpSync(models, join(home, DATA, 'models'), { recursive: true });
  return home;
}

/** Asks until the answer is true (or the time is up) and gives it. */
export async function until(question, what = String(question), limit = LIMIT) {
  const end = Date.now() + limit;
  for (;;) {
    const answer = await question();
    if (answer) return answer;
    if (Date.now() > end) throw new Error(`still waiting: ${what}`);
    await sleep(50);
  }
}

/** Clicks, by script, the first such element of the main page that holds the text. */
export const click = (app, selector, text = '') => until(() => app.evaluate(`(() => {
  const found = [...document.querySelectorAll(${JSON.stringify(selector)})].find((each) => each.textContent.includes(${JSON.stringify(text)}));
  found?.click();
  return Boolean(found);
})()`), `${selector} ${text}`);

export class Korvel {
  constructor(home) {
    started.add(this);
    this.home = home;
    this.data = join(home, DATA);
    this.env = { ...process.env, HOME: home, KORVEL_TEST_SOCKET: join(home, 'test.sock') };
  }

  /**
   * home: a folder to start in, to go on where another run ended; settings: written to config.json first;
   * wizard: true leaves the first run as it is; env, args: for the program; folder: where it is started, else in
   * its home; program: another copy of it; tray: false for a desktop without one.
   */
  static async start(t, { home, settings, wizard = false, env = {}, args = [], folder, page = true, program, tray = true } = {}) {
    await setTray(tray);
    const app = new Korvel(home || mkdtempSync(join(tmpdir(), 'korvel-e2e-')));
    Object.assign(app.env, env);
    app.program = program;
    app.folder = folder;
    if (!home || settings) {
      // Unseen release notes would open over the page.
      const document = wizard ? { ...settings }
        : { onboarding: { completed: true }, ...settings, ui: { notes_seen: NOTES_SEEN, ...settings?.ui } };
      if (Object.keys(document).length) app.write('config.json', JSON.stringify(document));
    }
    t.after(async () => {
      await app.stop();
      if (!home) await removeHome(app.home);
      // Also after the test's last question, and on the way out.
      if (CRASHES.includes(app.child.signalCode)) throw new Error(`the program died of ${app.child.signalCode}: ${app.child.errors}`);
    });
    app.launch(args);
    await app.connect();
    if (page) await until(() => app.evaluate('!!window.korvel && document.readyState === "complete"').catch(() => false), 'the page');
    return app;
  }

  /** A launch in the same home folder: the first becomes this.child, another one hands its arguments over. */
  launch(args = []) {
    const child = spawn(this.program || PROGRAM, args, { cwd: this.folder || this.home, env: this.env, stdio: ['ignore', 'ignore', 'pipe'] });
    child.errors = '';
    child.stderr.on('data', (text) => { child.errors += text; });
    child.stderr.unref(); // what the program opened, a file manager, may hold it for longer
    child.exit = new Promise((done) => { child.on('exit', (code, signal) => done(code ?? signal)); });
    this.child ||= child;
    return child;
  }

  async connect() {
    this.events = [];
    this.replies = new Map();
    this.lastId = 0;
    this.socket = await until(() => new Promise((done) => {
      const socket = connect(this.env.KORVEL_TEST_SOCKET, () => done(socket)).on('error', () => done(null));
    }), `the program's socket; it said: ${this.child.errors}`);
    let text = '';
    this.socket.setEncoding('utf8').on('data', (piece) => {
      const lines = (text + piece).split('\n');
      text = lines.pop();
      lines.forEach((line) => this.receive(JSON.parse(line)));
    });
    this.socket.on('close', () => this.replies.forEach(({ reject }) => reject(new Error('the program has ended'))));
  }

  receive(message) {
    if (message.event) return this.events.push(message);
    const reply = this.replies.get(message.id);
    this.replies.delete(message.id);
    return 'error' in message ? reply.reject(new Error(message.error)) : reply.resolve(message.ok);
  }

  request(fields) {
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      if (this.socket.destroyed) throw new Error('the program has ended');
      setTimeout(() => reject(new Error(`no answer: ${JSON.stringify(fields).slice(0, 200)}`)), WORK_LIMIT).unref();
      this.replies.set(id, { resolve, reject });
      this.socket.write(`${JSON.stringify({ id, window: 'main', ...fields })}\n`);
    });
  }

  /** A command as the window's page calls it; rejects with the error text as its message. */
  call(name, args = {}, { window = 'main' } = {}) { return this.request({ name, args, window }); }
  evaluate(script, window = 'main') { return this.request({ script, window }); }
  snapshot(file, window = 'main') { return this.request({ snapshot: file, window }); }
  windows() { return this.request({ windows: true }); }
  pressClose(window = 'main') { return this.request({ close: window }); }
  /** The processes that show its pages. */
  pages() {
    const { stdout } = spawnSync('ps', ['--ppid', this.child.pid, '-o', 'pid=,comm='], { encoding: 'utf8' });
    return stdout.split('\n').filter((line) => line.includes('WebKitWebP')).map((line) => parseInt(line, 10));
  }

  /** The oldest event of that name that nobody has waited for yet. */
  async event(name, fits = () => true) {
    const index = () => this.events.findIndex((message) => message.event === name && fits(message.payload));
    await until(() => index() >= 0, `event ${name}`, WORK_LIMIT);
    return this.events.splice(index(), 1)[0];
  }

  path(name) { return join(this.data, name); }
  exists(name) { return existsSync(this.path(name)); }
  read(name) { return readFileSync(this.path(name), 'utf8'); }
  write(name, text) {
    mkdirSync(dirname(this.path(name)), { recursive: true });
    writeFileSync(this.path(name), text);
  }
  settings() { return JSON.parse(this.read('config.json')); }
  log() { return this.exists('logs/app.log') ? this.read('logs/app.log') : ''; }
  logged(text) { return until(() => this.log().includes(text), `the log to say "${text}"`); }

  /** Resolves with the exit code once the program has ended by itself. */
  ended() { return this.child.exit; }

  async stop() {
    const { child } = this;
    if (!child || child.exitCode !== null || child.signalCode) return;
    child.kill('SIGTERM');
    if (await Promise.race([child.exit.then(() => true), sleep(WORK_LIMIT, false, { ref: false })])) return;
    child.kill('SIGKILL');
    throw new Error('the program did not end');
  }
}
