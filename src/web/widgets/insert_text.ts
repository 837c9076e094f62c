/**
 * Puts a text into the field that has the keys, in place of what is selected there. Ctrl+Z takes it out again.
 *
 * The browser's command `insertText` does the same, but it takes eight seconds for 3000 lines.
 */
export function insertText(text: string): void {
  const written = document.createElement('span');
  written.textContent = text;
  document.execCommand('insertHTML', false, written.innerHTML);
}
