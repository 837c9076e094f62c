import type { Terminal } from '@xterm/xterm';

/** The emulator's mode for a selection that continues from line to line. */
const BY_CHARACTERS = 0;

/**
 * Selects all text. After a rectangular selection the emulator would stay in that mode, and copy wrapped
 * lines in pieces.
 */
export function selectAll(emulator: Terminal): void {
  const { _core } = emulator as unknown as {
    _core: { _selectionService: { _activeSelectionMode: number } };
  };
  _core._selectionService._activeSelectionMode = BY_CHARACTERS;
  emulator.selectAll();
}
