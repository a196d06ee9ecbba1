// Text of the language models as page elements, whose look stands in record.css. The text is outside input: no markup of its
// own gets in.
import { nbsp } from './ds.js';
import { html } from './util.js';

let onTimecode = null;
let lengthOf = null;

/** `handler` takes seconds; without one, time codes stay plain text, as do those beyond the recording's length. */
export function setTimecodeHandler(handler, recordingLength = () => 0) {
  onTimecode = handler;
  lengthOf = recordingLength;
}

// ---- inline --------------------------------------------------------------------------------

// Sticky: tried at one position only, without copying the rest of the text.
const TIMECODE = /\[?(\d{1,2}):(\d\d)(?::(\d\d))?(?!\d)\]?/y;
const DIGITS = /\d+/y;
const CLOSING = /[.,;:!?)»…]+/y;
const MARKERS = [
  [/\*\*([^*]+)\*\*|__([^_]+)__/y, (text) => html`<b>${nbsp(text)}</b>`],
  [/`([^`]+)`/y, (text) => html`<code>${text}</code>`],
  [/\*([^*\n]+)\*/y, (text) => html`<i>${nbsp(text)}</i>`],
];
const TIMECODE_LABEL = 'Перейти к этому месту записи';

function matchAt(pattern, text, at) {
  pattern.lastIndex = at;
  return pattern.exec(text);
}

function timecodeSeconds([, first, second, third]) {
  if (Number(second) > 59 || Number(third || 0) > 59) return null;
  return third === undefined
    ? Number(first) * 60 + Number(second)
    : Number(first) * 3600 + Number(second) * 60 + Number(third);
}

function timecodeAt(text, at) {
  const match = matchAt(TIMECODE, text, at);
  const seconds = match && timecodeSeconds(match);
  if (seconds === null || seconds > (lengthOf() || Infinity)) return null;
  const label = match[0].replace(/^\[|\]$/g, '');
  const button = html`<button type="button" class="at" title=${TIMECODE_LABEL} onClick=${() => onTimecode(seconds)}>${label}</button>`;
  // A line may break after a button, and the next one would begin with the full stop.
  const [closing = ''] = matchAt(CLOSING, text, at + match[0].length) || [];
  return {
    length: match[0].length + closing.length,
    element: closing ? html`<span class="whole">${button}${closing}</span>` : button,
  };
}

function markerAt(text, at) {
  for (const [pattern, element] of MARKERS) {
    const match = matchAt(pattern, text, at);
    if (match) return { length: match[0].length, element: element(match[1] ?? match[2]) };
  }
  return null;
}

const MAY_START = /[*_`[\d]/g;

function inline(text) {
  const pieces = [];
  let plainFrom = 0;
  let at = 0;
  while (at < text.length) {
    MAY_START.lastIndex = at;
    const start = MAY_START.exec(text);
    if (!start) break;
    at = start.index;
    const isTime = start[0] === '[' || (start[0] >= '0' && start[0] <= '9');
    const found = isTime ? onTimecode && timecodeAt(text, at) : markerAt(text, at);
    if (found) {
      if (at > plainFrom) pieces.push(nbsp(text.slice(plainFrom, at)));
      pieces.push(found.element);
      at += found.length;
      plainFrom = at;
    } else {
      // A number is tried once, at its first digit: "112:30" holds no time.
      const digits = matchAt(DIGITS, text, at);
      at += digits ? digits[0].length : 1;
    }
  }
  if (plainFrom < text.length) pieces.push(nbsp(text.slice(plainFrom)));
  return pieces;
}

// ---- blocks --------------------------------------------------------------------------------

function heading(level, text) {
  if (level <= 2) return html`<h3>${inline(text)}</h3>`;
  return level <= 4 ? html`<h4>${inline(text)}</h4>` : html`<h5>${inline(text)}</h5>`;
}

const listRow = (mark, text) => html`<div class="item"><span>${mark}</span><span>${inline(text)}</span></div>`;

const codeBlock = (lines, closed) => html`<pre class=${closed ? '' : 'cut-off'}>${lines.join('\n')}</pre>`;

const TABLE_LINE = /^\s*\|.*\|$/;
const TABLE_RULE = /^[\s|:-]*$/;
/** Cells wrap as long as the panel is wide enough, then the table scrolls as one. */
function table(lines) {
  const hasHead = lines.length > 1 && TABLE_RULE.test(lines[1]);
  const rows = lines.filter((line) => !TABLE_RULE.test(line)).map((line) => line.trim().slice(1, -1).split('|'));
  const row = (cells, i) => html`<tr>${cells.map((cell) => (hasHead && i === 0
    ? html`<th>${inline(cell.trim())}</th>` : html`<td>${inline(cell.trim())}</td>`))}</tr>`;
  return rows.length > 0 && html`<div class="sheet"><table>${rows.map(row)}</table></div>`;
}

const quote = (text) => html`<div class="quote">${inline(text)}</div>`;

// Each: pattern of a whole line, what it becomes (nothing for a line that only ends the paragraph).
const LINE_KINDS = [
  [/^$/, () => null],
  [/^(#{1,6})\s+(.+)$/, ([, marks, text]) => heading(marks.length, text)],
  [/^\s*([-*_])\1{2,}$/, () => html`<hr />`],
  [/^ *[-*•]\s+(.+)$/, ([, text]) => listRow('•', text)],
  [/^ *(\d{1,3})[.)]\s+(.+)$/, ([, number, text]) => listRow(`${number}.`, text)],
  [/^ *> ?(.+)$/, ([, text]) => quote(text)],
];

const SHEET = /^\s*```\s*(?:markdown|md)$/i;

/** Some models hand an answer over as a file of Markdown. Its fence would make program code of it. */
export function withoutSheet(text) {
  let isSheet = false;
  let isCode = false;
  return String(text).replaceAll('\r', '').split('\n').map((line) => {
    if (!line.trimStart().startsWith('```')) return line;
    const isItsFence = !isCode && (isSheet ? line.trim() === '```' : SHEET.test(line.trimEnd()));
    if (isItsFence) isSheet = !isSheet;
    else isCode = !isCode;
    return isItsFence ? '' : line;
  }).join('\n');
}

/** The elements of a text; nothing for a missing one. */
export function renderMarkdown(text) {
  if (!text) return null;
  const blocks = [];
  let paragraph = [];
  let rows = [];
  let code = null;

  const endParagraph = () => {
    if (paragraph.length) blocks.push(html`<p>${inline(paragraph.join(' '))}</p>`);
    if (rows.length) blocks.push(table(rows));
    paragraph = [];
    rows = [];
  };

  for (const raw of withoutSheet(text).split('\n')) {
    const line = raw.trimEnd();
    if (line.trimStart().startsWith('```')) {
      endParagraph();
      if (code) blocks.push(codeBlock(code, true));
      code = code ? null : [];
    } else if (code) {
      code.push(raw);
    } else if (TABLE_LINE.test(line)) {
      rows.push(line);
    } else {
      if (rows.length) endParagraph();
      const kind = LINE_KINDS.find(([pattern]) => pattern.test(line));
      if (kind) {
        endParagraph();
        const block = kind[1](kind[0].exec(line));
        if (block) blocks.push(block);
      } else {
        paragraph.push(line.trim());
      }
    }
  }
  // An answer cut off inside a code block still shows what it has.
  if (code && code.length) blocks.push(codeBlock(code, false));
  endParagraph();
  return blocks;
}

// Code, and what is bold or slanted. Others belong to a word: "2*3*4", "a**2 + b**2", "__init__.py".
const SIGNS = new RegExp([
  '`([^`]+)`',
  '(?<![\\p{L}\\p{N}*])\\*(?=\\S)((?:[^*]|\\*\\*[^*]+\\*\\*)+)(?<=[^\\s\\\\])\\*(?!\\.?[\\p{L}\\p{N}*])',
  '\\*\\*([^\\s*]+)\\*\\*',
  '(?<![\\p{L}\\p{N}*])\\*\\*(?=[^\\s*])(.+?)\\*\\*(?!\\*)',
  '(?<![^\\s("«])(__?)(?=\\S)((?:(?!\\5).)+)(?<=\\S)\\5(?!\\.?[\\p{L}\\p{N}_/])',
].join('|'), 'gu');

const withoutSigns = (line) => line.replace(SIGNS, (_, code, slanted, part, bold, lines, marked) => (
  code ?? withoutSigns(slanted ?? part ?? bold ?? marked)));

const RULE = /^(\s*[|:*_-]){3,}$/;

/** For a letter: line by line as it was written, without the signs that shape it. */
export function plainText(text) {
  let isCode = false;
  return withoutSheet(text).split('\n').flatMap((raw) => {
    const line = raw.trimEnd();
    if (line.trimStart().startsWith('```')) {
      isCode = !isCode;
      return [];
    }
    if (isCode) return [line];
    if (RULE.test(line)) return [];
    if (TABLE_LINE.test(line)) return [line.trim().slice(1, -1).split('|').map((cell) => withoutSigns(cell.trim())).join('\t')];
    return [withoutSigns(line.replace(/^\s*(#{1,6}\s+|> ?)/, '').replace(/^(\s*)[-*](?=\s)/, '$1•'))];
  }).join('\n').replace(/\n{3,}/g, '\n\n');  // a line across the page stood between blank ones
}

const FENCE = /^\s*```/gm;

/** For an answer that grows: its finished blocks are made once, so that a new word costs the same in a long text. */
export function growingMarkdown() {
  let settled = [];
  let length = 0;
  return (text) => {
    const rest = text.slice(length);
    const end = rest.lastIndexOf('\n\n');
    const fences = end > 0 ? rest.slice(0, end).match(FENCE) || [] : [];
    if (end > 0 && fences.length % 2 === 0) {
      settled = [...settled, ...renderMarkdown(rest.slice(0, end))];
      length += end;
    }
    return [...settled, ...renderMarkdown(text.slice(length)) || []];
  };
}
