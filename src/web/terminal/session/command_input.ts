const PASTE_START = '\x1b[200~';
const PASTE_END = '\x1b[201~';

/** Empties a shell's line, also one that was continued, and ends whatever else has the keys. */
export const INTERRUPT = '\x03';

/** What empties the line of a shell, of which it depends who has the keys. */
export const LINE_KEYS = {
  idle: INTERRUPT,
  /** To its start, to its end, and once more for a first one that an Escape before it has changed. Ends no program. */
  unknown: '\x15\x0b\x15',
  windows: '\x1b',
} as const;

/** To a shell they are keys, and its terminal obeys some also within a paste: behind a Ctrl+C the rest would run. */
const CONTROLS = /[^\P{Cc}\t\r\n]/gu;

/**
 * What types a command of any number of lines and runs it. A shell that knows pasting takes all lines as one;
 * any other one would take the marks for a part of the command.
 */
export function commandInput(command: string, knowsPasting: boolean): string {
  const lines = command.replaceAll(CONTROLS, '');
  return `${knowsPasting ? markPaste(lines) : lines}\r`;
}

/** What the browser's own paste sends: a shell that knows pasting runs nothing of it before the next Enter. */
export function pasteInput(text: string, knowsPasting: boolean, followsEscape = false): string {
  const lines = text.replaceAll(/\r?\n/g, '\r').replaceAll(CONTROLS, '');
  if (!knowsPasting) return lines;
  // The shell still waits for the rest of that key, and would take the mark for it.
  return (followsEscape ? '\0' : '') + markPaste(lines);
}

/**
 * What is typed into a shell that knows pasting. Without a locale it takes the bytes of Chinese for keys, and a command
 * then means other files, but whatever is pasted is text to it. It marks that on the screen until the next key, which
 * the empty paste stands for.
 */
export function typedInput(text: string): string {
  return text.replaceAll(/\P{ASCII}+/gu, (part, at: number) => {
    const isWithAlt = text[at - 1] === '\x1b';
    return isWithAlt ? part : markPaste(part) + markPaste('');
  });
}

const markPaste = (lines: string) => `${PASTE_START}${lines}${PASTE_END}`;
