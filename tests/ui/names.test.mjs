// The pages' scripts read as text. A name that nobody has declared ends a page only when its line is reached, which may be in a
// state that no test shows.
import assert from 'node:assert/strict';
import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import test from 'node:test';
import { Linter } from 'eslint-linter-browserify';
import { openPage } from './app-page.mjs';

const SOURCES = 'ui/src';
/** A window has these, too, and our scripts call them so only by mistake. */
const LIKE_OURS = /^(name|event|status|top|length|open|close|closed|find|stop|print|parent|scroll|focus|blur|origin|history|screen|frames|external)$/;
const RULES = {
  'no-undef': 'error',
  'no-unused-vars': ['error', { args: 'none', caughtErrors: 'none', ignoreRestSiblings: true, varsIgnorePattern: '^_' }],
};

test('every name is known and every import of use', async () => {
  const { page, close } = await openPage(undefined, { file: 'ds-lab.html' });
  const names = await page.evaluate(() => {
    const all = [];
    for (let at = window; at; at = Object.getPrototypeOf(at)) all.push(...Object.getOwnPropertyNames(at));
    return all;
  });
  await close();
  const globals = Object.fromEntries(names.filter((name) => !LIKE_OURS.test(name)).map((name) => [name, 'readonly']));

  const linter = new Linter();
  const found = readdirSync(SOURCES, { recursive: true }).filter((name) => name.endsWith('.js')).flatMap((name) => {
    const messages = linter.verify(readFileSync(join(SOURCES, name), 'utf8'), { languageOptions: { globals }, rules: RULES });
    return messages.map(({ line, message }) => `${name}:${line} ${message}`);
  });
  assert.deepEqual(found, []);
});
