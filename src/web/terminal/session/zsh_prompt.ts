import type { Terminal } from '@xterm/xterm';

/** A program switches it on to tell pastes from keys. */
const BRACKETED_PASTE = 2004;

/**
 * Tells whether zsh reads the line. It shows its prompt, erases what is right of it and then has pastes marked; others
 * have them marked first.
 */
export function watchForZsh(emulator: Terminal): () => boolean {
  const cursor = () => {
    const { baseY, cursorX, cursorY } = emulator.buffer.active;
    return { column: cursorX, row: baseY + cursorY };
  };
  let erased = { column: 0, row: 0 };
  let isZsh = false;
  emulator.parser.registerCsiHandler({ final: 'K' }, () => {
    if (!emulator.modes.bracketedPasteMode) erased = cursor();
    return false;
  });
  emulator.parser.registerCsiHandler({ prefix: '?', final: 'h' }, (modes) => {
    if (modes.includes(BRACKETED_PASTE)) {
      const { column, row } = cursor();
      isZsh = column > 0 && column === erased.column && row === erased.row;
      erased = { column: 0, row: 0 };
    }
    return false;
  });
  return () => isZsh;
}
