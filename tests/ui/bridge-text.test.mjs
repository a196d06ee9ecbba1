// Labels of keys and durations, and the text of the language models, without a browser.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import test from 'node:test';
import { clockLabel, spanLabel } from '../../ui/src/format.js';
import { plainText, renderMarkdown, setTimecodeHandler } from '../../ui/src/md.js';
import * as here from '../../ui/src/util.js';

test('keys are labelled as the system writes them', async () => {
  const combos = ['ctrl+shift+space', 'super+KeyD', 'alt+Minus', 'Numpad5', 'F13', ''];
  assert.deepEqual(combos.map(here.comboLabel), ['Ctrl + Shift + Space', 'Super + D', 'Alt + −', 'Num 5', 'F13', '']);
  Object.defineProperty(globalThis, 'navigator', { value: { platform: 'MacIntel' }, configurable: true });
  const mac = await import('../../ui/src/util.js?mac');
  delete globalThis.navigator;
  assert.deepEqual(combos.map(mac.comboLabel), ['⌃⇧Space', '⌘D', '⌥−', 'Num 5', 'F13', '']);
  assert.equal(mac.hotkeyFailureText('«ctrl+shift+KeyR» занята'), '«⌃⇧R» занята');
  assert.deepEqual([here.codeToName('F21'), mac.codeToName('F21'), here.codeToName('ShiftLeft')], ['F21', null, null]);
  assert.deepEqual([here.sameCombo('Shift+Ctrl+space', 'ctrl+shift+Space'), here.sameCombo('', '')], [true, false]);
});

test('durations, colours and file kinds', () => {
  assert.deepEqual([0, 208e3, 3600e3, 3900e3].map(spanLabel), ['1 с', '3 мин 28 с', '1 ч', '1 ч 05 мин']);
  assert.deepEqual([7e3, 3725e3].map(clockLabel), ['0:07', '1:02:05']);
  assert.deepEqual([here.hexToRgba('#0a0b0c', 0.5), here.hexToRgba('rgba(1,2,3,1)', 0.5)], ['rgba(10,11,12,0.5)', 'rgba(136,136,136,0.5)']);
  assert.deepEqual(['a.MOV', 'a.m4a', 'mp4', undefined].map(here.isVideoPath), [true, false, false, false]);
  const [videos, sounds] = readFileSync('src/base/media_endings.h', 'utf8').match(/\{"[^}]+\}/g).map((list) => list.match(/\w+/g));
  assert.deepEqual([here.VIDEO_EXTS, here.AUDIO_EXTS], [videos, sounds], 'the program takes the same files');
});

// The tree as text: elements in angle brackets, texts as they are.
const flat = (node) => {
  if (Array.isArray(node)) return node.map(flat).join('');
  if (node === null || node === undefined || typeof node === 'boolean') return '';
  if (typeof node !== 'object') return String(node);
  return `<${node.type}>${flat(node.props.children)}</>`;
};
// Short words are tied to the next one, which is no matter here.
const shown = (text) => flat(renderMarkdown(text)).replaceAll('\u00a0', ' ');

test('answers are formatted, and bring no markup of their own', () => {
  const cases = [
    ['**Итог** <img src=x onerror=1>', '<p><b>Итог</> <img src=x onerror=1></>'],
    ['раз\nдва\n\nтри', '<p>раз два</><p>три</>'],
    ['## Тема\n#### Мысль\n####### мимо', '<h3>Тема</><h4>Мысль</><p>####### мимо</>'],
    ['1) раз\n• два', '<div><span>1.</><span>раз</></><div><span>•</><span>два</></>'],
    ['a_b_c `код` *слово* 2 * 3', '<p>a_b_c <code>код</> <i>слово</> 2 * 3</>'],
    ['срок:\n| а | **б** |\n|---|:-:|\n| 1 |  |\nвсё',
      '<p>срок:</><div><table><tr><th>а</><th><b>б</></></><tr><td>1</><td></></></></><p>всё</>'],
    ['```markdown\n# Да\n```\nкод\n```\n```\nвсё', '<h3>Да</><p>код</><pre></><p>всё</>'],
    ['```\n**не** жирно\n```\n---\n> цитата', '<pre>**не** жирно</><hr></><div>цитата</>'],
    ['```\nобрыв', '<pre>обрыв</>'],
  ];
  for (const [text, expected] of cases) assert.equal(shown(text), expected);
  assert.equal(renderMarkdown(''), null);
});

test('for a letter an answer keeps its lines, and loses only the signs that shape it', () => {
  const cases = [
    ['## Участники\nАнна\r\n\n---\n\nОлег', 'Участники\nАнна\n\nОлег'],
    ['1. **Зал:**малый\n   - ***да*** [00:01]\n* **Срок: **март', '1. Зал:малый\n   • да [00:01]\n• Срок: март'],
    ['Сроки:\n-\n***\n| # | **а** |\n|---|:-:|\n| > 5 | б |', 'Сроки:\n-\n#\tа\n> 5\tб'],
    ['под**вод**ный **API**шный, `a *b* **c**`', 'подводный APIшный, a *b* **c**'],
    ['> *слово* и _ещё_, **`a_b` и *так***\n```\n**код**\n```', 'слово и ещё, a_b и так\n**код**'],
    ['***Итог:** да*, *до **5** марта*', 'Итог: да, до 5 марта'],
  ];
  for (const [text, expected] of cases) assert.equal(plainText(text), expected);
  const words = ['2*3*4, 5 * 6 * 7, a**2 + b**2, __init__.py, *.txt и *.doc, (*.jpg/*.png)', 'х**ня и б***, *без НДС',
    'https://a.ru/_b_/Иванов,_Иван_(поэт)', 'C:\\_Общая\\*.docx'];
  assert.deepEqual(words.map(plainText), words);
});

test('time codes lead to their place, ratios stay text', () => {
  assert.equal(shown('[04:17]'), '<p>[04:17]</>');
  const sought = [];
  setTimecodeHandler((seconds) => sought.push(seconds));
  try {
    assert.equal(shown('В [04:17] и 1:02:03, 16:9, 12:60, 112:30, [1]'), '<p>В <button>04:17</> и <span><button>1:02:03</>,</> 16:9, 12:60, 112:30, [1]</>');
    const buttons = renderMarkdown('[04:17] 1:02:03 00:00')[0].props.children.filter((part) => part.type === 'button');
    buttons.forEach((button) => button.props.onClick());
    assert.deepEqual(sought, [257, 3723, 0]);
  } finally {
    setTimecodeHandler(null);
  }
});
