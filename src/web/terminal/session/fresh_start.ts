import type { Terminal } from '@xterm/xterm';

/** Takes back what a program may have changed: modes, the mouse, the cursor and the colours. */
const AS_NEW =
  '\x1b[!p\x1b[?1000l\x1b[?1006l\x1b[?2026l\x1b[0 q\x1b]104\x07\x1b]110\x07\x1b]111\x07\x1b]112\x07';
const MOUSE_OFF = '\x1b[?1000l';
/** Leaves the screen that a program has for itself. */
const LEAVE = '\x1b[?1049l';

/** Makes a terminal ready for another session, below all that the last one has left to read. */
export function freshStart({ buffer, rows }: Pick<Terminal, 'buffer' | 'rows'>): string {
  const newLine = buffer.normal.cursorX > 0 ? '\r\n' : '';
  if (buffer.active.type === 'normal') return AS_NEW + newLine;
  // That screen goes with its text.
  const lines = Array.from({ length: rows }, (_, row) => buffer.active.getLine(row)?.translateToString(true));
  return `${LEAVE}${AS_NEW}${newLine}${lines.join('\r\n').trimEnd()}\r\n`;
}

/** Gives a terminal back to the shell whose line a killed program has left it in, with all that is there to read. */
export function backToLine({ buffer: { active, normal } }: Pick<Terminal, 'buffer'>): string {
  if (active.type === 'normal') return MOUSE_OFF;
  const newLine = normal.cursorX > 0 ? '\r\n' : '';
  const lines = Array.from({ length: active.cursorY }, (_, row) =>
    active.getLine(row)?.translateToString(true),
  );
  const line = active.getLine(active.cursorY)?.translateToString(false, 0, active.cursorX);
  return `${LEAVE}${MOUSE_OFF}${newLine}${[...lines, line].join('\r\n')}`;
}
