const PASTE_START = '\x1b[200~';
const PASTE_END = '\x1b[201~';

/**
 * Ctrl+C: empties the shell's line, even one that was continued over several lines, and ends any other
 * program that has the keys.
 */
export const INTERRUPT = '\x03';

/**
 * The keys that empty the line at the prompt. They depend on what is known of the program that reads them.
 */
export const LINE_KEYS = {
  idle: INTERRUPT,
  /**
   * Deletes to the start of the line, to its end, and to the start again, since an Escape before the first
   * key may have changed its meaning. These keys end no program.
   */
  unknown: '\x15\x0b\x15',
  windows: '\x1b',
} as const;

/**
 * Control characters that are removed from commands and pastes. A shell takes them for keys, and its terminal
 * obeys some even within a paste: after a Ctrl+C the rest would run as commands.
 */
const CONTROLS = /[^\P{Cc}\t\r\n]/gu;

/**
 * What has become of a command that was sent to a terminal. It is `waiting` when a program seems to be running
 * there: the shell reads the command once that has ended.
 */
export type CommandFate = 'running' | 'waiting' | 'refused';

/**
 * The input that types a command of one or more lines and runs it. A shell that knows bracketed paste takes
 * all lines as one command; others would take the marks of a paste for a part of the command.
 */
export function commandInput(command: string, knowsPasting: boolean): string {
  const lines = command.replaceAll(CONTROLS, '');
  return `${knowsPasting ? markPaste(lines) : lines}\r`;
}

/**
 * Ctrl+^, the rest of a key that does nothing. After an Escape, a line editor waits for the rest of a key, and
 * would take the start of a text for it. Other keys do more in some shell: a NUL, for example, is a blank in
 * fish.
 */
export const KEY_END = '\x1e';

/** The input for a pasted text. A shell that knows bracketed paste runs none of it before the next Enter. */
export function pasteInput(text: string, knowsPasting: boolean): string {
  const lines = text.replaceAll(/\r?\n/g, '\r').replaceAll(CONTROLS, '');
  return knowsPasting ? markPaste(lines) : lines;
}

/**
 * The input for typed text in a shell that knows bracketed paste. Without a locale, the shell takes the bytes
 * of Chinese characters for keys, and the command would mean other files; pasted characters are always text
 * to it. It highlights a paste until the next key, which the empty paste stands for.
 */
export function typedInput(text: string): string {
  return text.replaceAll(/\P{ASCII}+/gu, (part, at: number) => {
    const isWithAlt = text[at - 1] === '\x1b';
    return isWithAlt ? part : markPaste(part) + markPaste('');
  });
}

const markPaste = (lines: string) => `${PASTE_START}${lines}${PASTE_END}`;
