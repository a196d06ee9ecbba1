// The caret and the selection within the text of one element.

export function caretOffset(element) {
  const selection = window.getSelection();
  if (!selection.rangeCount) return 0;
  const before = selection.getRangeAt(0).cloneRange();
  before.setStart(element, 0);
  return before.toString().length;
}

export function selectRange(range) {
  window.getSelection().removeAllRanges();
  window.getSelection().addRange(range);
}

export function putCaret(element, atEnd) {
  element.focus();
  const selection = window.getSelection();
  selection.selectAllChildren(element);
  if (atEnd) selection.collapseToEnd();
  else selection.collapseToStart();
}

/** Found words stand in elements of their own. */
export function putCaretAt(element, offset) {
  putCaret(element, true);
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  for (let left = offset; texts.nextNode(); left -= texts.currentNode.length) {
    if (left <= texts.currentNode.length) return window.getSelection().collapse(texts.currentNode, left);
  }
}

/** As a double click does it. */
export function selectWordAtCaret() {
  const selection = window.getSelection();
  selection.modify('move', 'forward', 'character');  // before a word's first letter one stands at the end of the word before
  selection.modify('move', 'backward', 'word');
  selection.modify('extend', 'forward', 'word');
}

/** What is selected of an element's text. */
export function selectedIn(element, selection) {
  const range = selection.getRangeAt(0);
  const words = document.createRange();
  words.selectNodeContents(element);
  if (range.compareBoundaryPoints(Range.START_TO_START, words) > 0) words.setStart(range.startContainer, range.startOffset);
  if (range.compareBoundaryPoints(Range.END_TO_END, words) < 0) words.setEnd(range.endContainer, range.endOffset);
  return words.toString();
}
