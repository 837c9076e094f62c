const PASTE_START = '\x1b[200~';
const PASTE_END = '\x1b[201~';

/**
 * What types a command of any number of lines and runs it. A shell that knows pasting takes all lines as one;
 * any other one would take the marks for a part of the command.
 */
export function commandInput(command: string, knowsPasting: boolean): string {
  if (!knowsPasting) return `${command}\r`;
  let text = command;
  // An end within the text would let the rest of it run by itself. Taking one out can leave another.
  while (text.includes(PASTE_END)) text = text.replaceAll(PASTE_END, '');
  return `${PASTE_START}${text}${PASTE_END}\r`;
}
