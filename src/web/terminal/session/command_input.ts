const PASTE_START = '\x1b[200~';
const PASTE_END = '\x1b[201~';

/**
 * What types a command of any number of lines and runs it. A shell that knows pasting takes all lines as one;
 * any other one would take the marks for a part of the command.
 */
export function commandInput(command: string, knowsPasting: boolean): string {
  return `${knowsPasting ? markPaste(command) : command}\r`;
}

/** What the browser's own paste sends: a shell that knows pasting runs nothing of it before the next Enter. */
export function pasteInput(text: string, knowsPasting: boolean): string {
  const lines = text.replaceAll(/\r?\n/g, '\r');
  return knowsPasting ? markPaste(lines) : lines;
}

function markPaste(text: string): string {
  let marked = text;
  // An end within the text would let the rest of it run by itself. Taking one out can leave another.
  while (marked.includes(PASTE_END)) marked = marked.replaceAll(PASTE_END, '');
  return `${PASTE_START}${marked}${PASTE_END}`;
}
