// Text of the language models as page elements. The text is outside input: no markup of its own gets in.
import { html, hov } from './util.js';
import { C, FONT, nbsp } from './ds.js';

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
const MARKERS = [
  [/\*\*([^*]+)\*\*|__([^_]+)__/y, (text) => html`<b style=${{ fontWeight: 600, color: C.ink(0.96) }}>${nbsp(text)}</b>`],
  [/`([^`]+)`/y, (text) => html`<code style=${CODE}>${text}</code>`],
  [/\*([^*\n]+)\*/y, (text) => html`<i>${nbsp(text)}</i>`],
];
const MONO = "ui-monospace,Consolas,'DejaVu Sans Mono',monospace";
const CODE = { fontFamily: MONO, fontSize: '0.92em', padding: '1px 5px', borderRadius: 5, background: C.hover };
const PILL = {
  display: 'inline-block', padding: '1px 6px', margin: '0 1px', borderRadius: 6, whiteSpace: 'nowrap',
  fontSize: '0.85em', cursor: 'pointer', color: C.accentText, background: `var(--hb-time, ${C.selFaint})`,
  boxShadow: `inset 0 0 0 1px ${C.cyan(0.2)}`, ...FONT.nums,
};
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
  return {
    length: match[0].length,
    element: html`<button type="button" class="ui-button" title=${TIMECODE_LABEL}
      style=${PILL} ...${hov({ '--hb-time': C.cyan(0.2) })} onClick=${() => onTimecode(seconds)}>${label}</button>`,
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

const PARAGRAPH = { margin: 0, fontSize: 14, lineHeight: '22px', overflowWrap: 'anywhere' };
const HEADING = { margin: '6px 0 0', fontFamily: FONT.text, fontWeight: 600, letterSpacing: '0.01em', color: C.text };

function heading(level, text) {
  if (level <= 2) return html`<h3 style=${{ ...HEADING, fontSize: 16, lineHeight: '22px' }}>${inline(text)}</h3>`;
  const style = { ...HEADING, fontSize: 14, lineHeight: '20px' };
  return level <= 4 ? html`<h4 style=${style}>${inline(text)}</h4>` : html`<h5 style=${style}>${inline(text)}</h5>`;
}

const listRow = (mark, text) => html`<div style=${{ ...PARAGRAPH, display: 'flex', alignItems: 'flex-start', gap: 9 }}>
  <span style=${{ flex: 'none', minWidth: 14, color: C.accentText }}>${mark}</span>
  <span style=${{ minWidth: 0 }}>${inline(text)}</span></div>`;

const codeBlock = (lines, closed) => html`<pre style=${{
  margin: 0, padding: '11px 13px', borderRadius: 10, overflowX: 'auto', background: C.card,
  border: closed ? `1px solid ${C.line}` : 'none', fontFamily: MONO, fontSize: 13, lineHeight: '19px', letterSpacing: 0,
}}>${lines.join('\n')}</pre>`;

const TABLE_LINE = /^\s*\|.*\|$/;
const TABLE_RULE = /^[\s|:-]*$/;
const CELL = {
  minWidth: 72, padding: '6px 12px 6px 0', borderBottom: `1px solid ${C.line}`, textAlign: 'left', verticalAlign: 'top', overflowWrap: 'break-word',
};

/** Cells wrap as long as the panel is wide enough, then the table scrolls as one. */
function table(lines) {
  const hasHead = lines.length > 1 && TABLE_RULE.test(lines[1]);
  const rows = lines.filter((line) => !TABLE_RULE.test(line)).map((line) => line.trim().slice(1, -1).split('|'));
  const row = (cells, i) => html`<tr>${cells.map((cell) => (hasHead && i === 0
    ? html`<th style=${{ ...CELL, fontWeight: 600, color: C.text }}>${inline(cell.trim())}</th>`
    : html`<td style=${CELL}>${inline(cell.trim())}</td>`))}</tr>`;
  return rows.length > 0 && html`<div style=${{ overflowX: 'auto', paddingBottom: 10 }}><table style=${{
    width: '100%', borderCollapse: 'collapse', fontSize: 13, lineHeight: '19px',
  }}>${rows.map(row)}</table></div>`;
}

const quote = (text) => html`<div style=${{ ...PARAGRAPH, paddingLeft: 11, borderLeft: `2px solid ${C.cyan(0.5)}` }}>
  ${inline(text)}</div>`;

const rule = () => html`<hr style=${{ width: '100%', height: 1, margin: '2px 0', border: 0, background: C.line }} />`;

// Each: pattern of a whole line, what it becomes (nothing for a line that only ends the paragraph).
const LINE_KINDS = [
  [/^$/, () => null],
  [/^(#{1,6})\s+(.+)$/, ([, marks, text]) => heading(marks.length, text)],
  [/^\s*([-*_])\1{2,}$/, rule],
  [/^ *[-*•]\s+(.+)$/, ([, text]) => listRow('•', text)],
  [/^ *(\d{1,3})[.)]\s+(.+)$/, ([, number, text]) => listRow(`${number}.`, text)],
  [/^ *> ?(.+)$/, ([, text]) => quote(text)],
];

const SHEET = /^\s*```\s*(?:markdown|md)$/i;

/** The elements of a text; nothing for a missing one. */
export function renderMarkdown(text) {
  if (!text) return null;
  const blocks = [];
  let paragraph = [];
  let rows = [];
  let code = null;
  let sheet = false;  // some models hand an answer over as a file of Markdown

  const endParagraph = () => {
    if (paragraph.length) blocks.push(html`<p style=${PARAGRAPH}>${inline(paragraph.join(' '))}</p>`);
    if (rows.length) blocks.push(table(rows));
    paragraph = [];
    rows = [];
  };

  for (const raw of String(text).replaceAll('\r', '').split('\n')) {
    const line = raw.trimEnd();
    if (line.trimStart().startsWith('```')) {
      endParagraph();
      if (!code && (sheet ? line.trim() === '```' : SHEET.test(line))) {
        sheet = !sheet;
      } else {
        if (code) blocks.push(codeBlock(code, true));
        code = code ? null : [];
      }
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
