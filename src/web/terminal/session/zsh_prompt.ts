import type { Terminal } from '@xterm/xterm';

/**
 * The mode in which a terminal marks the start and end of pastes, so that the program can tell them from
 * keys.
 */
const BRACKETED_PASTE = 2004;

/**
 * Returns a function that tells whether zsh is reading the line. It is recognised by the order at its prompt:
 * zsh clears the rest of the line and then switches bracketed paste on, other shells switch it on first.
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
