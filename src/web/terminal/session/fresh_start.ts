import type { Terminal } from '@xterm/xterm';

/** Resets what a program may have changed: modes, the mouse, the cursor and the colours. */
const AS_NEW =
  '\x1b[!p\x1b[?1000l\x1b[?1006l\x1b[?2026l\x1b[0 q\x1b]104\x07\x1b]110\x07\x1b]111\x07\x1b]112\x07';
const MOUSE_OFF = '\x1b[?1000l';
/** Leaves the alternate screen, which full-screen programs use. */
const LEAVE = '\x1b[?1049l';

/**
 * The text that makes a terminal ready for another session, below everything that the last one has written.
 */
export function freshStart({ buffer, rows }: Pick<Terminal, 'buffer' | 'rows'>): string {
  const newLine = buffer.normal.cursorX > 0 ? '\r\n' : '';
  if (buffer.active.type === 'normal') return AS_NEW + newLine;
  // The text of the alternate screen disappears with it, so it is written again below the normal output.
  const lines = Array.from({ length: rows }, (_, row) => buffer.active.getLine(row)?.translateToString(true));
  return `${LEAVE}${AS_NEW}${newLine}${lines.join('\r\n').trimEnd()}\r\n`;
}

/**
 * The text that gives a terminal back to the shell after a full-screen program was killed. Everything on the
 * screen stays readable.
 */
export function backToLine({ buffer: { active, normal } }: Pick<Terminal, 'buffer'>): string {
  if (active.type === 'normal') return MOUSE_OFF;
  const newLine = normal.cursorX > 0 ? '\r\n' : '';
  const lines = Array.from({ length: active.cursorY }, (_, row) =>
    active.getLine(row)?.translateToString(true),
  );
  const line = active.getLine(active.cursorY)?.translateToString(false, 0, active.cursorX);
  return `${LEAVE}${MOUSE_OFF}${newLine}${[...lines, line].join('\r\n')}`;
}
