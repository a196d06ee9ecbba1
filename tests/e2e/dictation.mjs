// The program with dictation on and a model that understands VOICE, its key, and another program to dictate into.
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

import { Korvel, ROOT, newHome, until } from './korvel.mjs';
import { windowNamed, xdotool } from './programs.mjs';

const SPEECH = join(ROOT, 'tests/data/espeak-speech');

export const VOICE = join(SPEECH, 'samples/3-dictation.wav');

export const keyDown = () => xdotool('keydown', 'ctrl+shift+space');
export const keyUp = () => xdotool('keyup', 'ctrl+shift+space');

export async function startDictating(t, dictation, env = {}) {
  const home = newHome(t, join(SPEECH, 'models'));
  t.after(keyUp);
  const settings = { model: { asr_model: 'dornvik/gigaam-v3-onnx' }, dictation: { enabled: true, ...dictation } };
  const app = await Korvel.start(t, { home, settings, env: { KORVEL_RESOURCES: join(SPEECH, 'resources'), ...env } });
  await app.call('hold_hotkeys', { held: true });  // answers once the keys are taken
  return app;
}

let fields = 0;

/** Resolves once it has the keyboard. */
export async function openField(t, app) {
  const name = `field-${fields += 1}`;
  const file = join(app.home, name);
  const program = spawn('/usr/bin/python3', [join(ROOT, 'tests/support/text_field.py'), file], { stdio: 'ignore' });
  t.after(() => program.kill('SIGKILL'));
  await until(() => existsSync(file), 'the field');
  const window = await until(() => windowNamed(name), 'its window');
  xdotool('windowactivate', '--sync', window);
  return { window, file, text: () => readFileSync(file, 'utf8') };
}
