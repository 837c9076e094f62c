/*
 * Reads the cursor's row up to the cursor, keeping trailing blanks, which prompts end with.
 */
import type { Terminal } from '@xterm/xterm';

export function textBeforeCursor({ buffer: { active } }: Pick<Terminal, 'buffer'>): string {
  return active.getLine(active.baseY + active.cursorY)?.translateToString(false, 0, active.cursorX) ?? '';
}
