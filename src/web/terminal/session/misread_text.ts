import type { Terminal } from '@xterm/xterm';
import { pasteInput } from './command_input';
import { textBeforeCursor } from './cursor_line';

/**
 * In milliseconds. If the shell hasn't shown the text by then, it stays as it is: the next keys are waiting
 * for this.
 */
const ECHO = 1000;
/**
 * What zsh shows for a byte that it can't read. In a command, such a byte matches any character: `rm 记录`
 * removes `backup`.
 */
const MISREAD = '<ffffffff>';
const BACKSPACE = '\x7f';

/**
 * The keys that replace a text that was just typed into a zsh without a locale by the same text as a paste,
 * which zsh reads correctly. They are empty where zsh has read the typed text correctly. The result is
 * undefined for plain ASCII, which any shell can read.
 */
export function mendMisread(text: string, emulator: Terminal): Promise<string> | undefined {
  if (!/\P{ASCII}/u.test(text)) return undefined;
  const [last = ''] = [...text].slice(-1);
  return new Promise((done) => {
    const finish = (isMisread: boolean) => {
      clearTimeout(timer);
      listener.dispose();
      const { length } = new TextEncoder().encode(text);
      done(isMisread ? BACKSPACE.repeat(length) + pasteInput(text, true) : '');
    };
    const listener = emulator.onWriteParsed(() => {
      const shown = textToCursor(emulator);
      if (shown.endsWith(MISREAD)) finish(true);
      else if (shown.endsWith(last) || charAtCursor(emulator) === last) finish(false);
    });
    const timer = setTimeout(finish, ECHO, false);
  });
}

/** The character on which the cursor stands, as it does after `r` and `f` in vi mode. */
function charAtCursor({ buffer: { active } }: Terminal): string | undefined {
  return active
    .getLine(active.baseY + active.cursorY)
    ?.getCell(active.cursorX)
    ?.getChars();
}

/** The text before the cursor, with the row above, in which the line may begin. */
function textToCursor(emulator: Terminal): string {
  const { active } = emulator.buffer;
  const above = active.getLine(active.baseY + active.cursorY - 1)?.translateToString() ?? '';
  return above + textBeforeCursor(emulator);
}
