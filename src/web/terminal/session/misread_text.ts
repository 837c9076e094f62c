import type { Terminal } from '@xterm/xterm';
import { pasteInput } from './command_input';
import { textBeforeCursor } from './cursor_line';

/** In milliseconds. A shell that hasn't shown the text by then is left alone: the next keys wait for it. */
const ECHO = 1000;
/** What zsh shows for a byte that it can't read. In the command it stands for any character: `rm 记录` removes `backup`. */
const MISREAD = '<ffffffff>';
const BACKSPACE = '\x7f';

/**
 * What puts a text in the place of the same one that was just typed into zsh, if that has no locale for it: pasted, it
 * is read well. Empty where zsh shows the text itself, and undefined where any shell can read it.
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
      else if (shown.endsWith(last)) finish(false);
    });
    const timer = setTimeout(finish, ECHO, false);
  });
}

/** With the row above, from which the line may go on. */
function textToCursor(emulator: Terminal): string {
  const { active } = emulator.buffer;
  const above = active.getLine(active.baseY + active.cursorY - 1)?.translateToString() ?? '';
  return above + textBeforeCursor(emulator);
}
