// The web view would copy the page's look along: light letters, which can't be read on white paper, and time codes as
// buttons, which a text program leaves out.

const plain = (text) => text.replaceAll('\u00a0', ' ').replace(/^(•|\d+\.)\n/gm, '$1 ');  // a list's marks stand apart

const isInField = ({ target }) => !!target.closest?.('input, textarea');

export function copyAsText() {
  window.addEventListener('copy', (e) => {
    const selection = window.getSelection();
    if (e.defaultPrevented || selection.isCollapsed || isInField(e)) return;
    e.preventDefault();
    e.clipboardData.setData('text/plain', plain(selection.toString()));
  });
  // Where nothing is selected, the web view would empty the clipboard.
  window.addEventListener('keydown', (e) => {
    const copies = e.ctrlKey && ['KeyC', 'Insert'].includes(e.code);
    if (copies && window.getSelection().isCollapsed && !isInField(e)) e.preventDefault();
  });
}
