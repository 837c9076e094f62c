import type { Terminal } from '@xterm/xterm';

const BACK = '\b';
/** Shells switch this mode on when they show a prompt. */
const PROMPT = '\x1b[?2004h';
/** In characters. A longer text goes over several rows, which bash draws in another way. */
const LONGEST = 200;

interface Paste {
  /** The text as bash highlights it. */
  highlighted: string;
  text: string;
  bytes: number;
  columns: number;
}

/**
 * Keeps a line right that bash draws without a locale. It highlights a paste, and draws it anew at the next
 * key. Without a locale it takes each byte for a column: it goes back six for `记录`, which stands on four, and
 * the line would show another command than the one that runs.
 */
export class ByteColumns {
  /** Pastes on the current line that the shell hasn't drawn anew yet. */
  private waiting: Paste[] = [];
  private readonly countColumns: (text: string) => number;

  constructor(emulator: Terminal) {
    const { _core } = emulator as unknown as {
      _core: { unicodeService: { getStringCellWidth(text: string): number } };
    };
    this.countColumns = (text) => _core.unicodeService.getStringCellWidth(text);
  }

  /** To be called with each text that goes to the shell as a paste. */
  notePaste(text: string): void {
    if (text.length > LONGEST || !/\P{ASCII}/u.test(text)) return;
    const bytes = new TextEncoder().encode(text).length;
    const highlighted = `\x1b[7m${text}\x1b[27m`;
    this.waiting.push({ highlighted, text, bytes, columns: this.countColumns(text) });
  }

  /** Gives the shell's output with as many columns as the pasted texts in it take. */
  correct(output: string): string {
    if (this.waiting.length === 0) return output;
    let corrected = output;
    let from = 0;
    this.waiting = this.waiting.filter(({ highlighted, text, bytes, columns }) => {
      // In the middle of a line, bash first makes room for the text.
      corrected = corrected.replace(`\x1b[${bytes}@${highlighted}`, () => `\x1b[${columns}@${highlighted}`);
      const at = corrected.indexOf(BACK + text, from) + 1;
      if (at === 0) return true;
      const before = corrected.slice(0, at).replace(/[\b]+$/, '');
      // With a locale, bash may go back as far, but then over other text as well.
      const isOverText = before === '' || before.endsWith(highlighted);
      const isByBytes = isOverText && at - before.length === bytes;
      const drawn = before + BACK.repeat(isByBytes ? columns : at - before.length) + text;
      corrected = drawn + corrected.slice(at + text.length);
      from = drawn.length;
      return false;
    });
    if (output.includes(PROMPT)) this.waiting = [];
    return corrected;
  }
}
