import type { Terminal } from '@xterm/xterm';

/** How the emulator selects text that goes on from line to line. */
const BY_CHARACTERS = 0;

/** Selects all text. By itself the emulator would go on in rectangles after one, and copy wrapped lines in pieces. */
export function selectAll(emulator: Terminal): void {
  const { _core } = emulator as unknown as {
    _core: { _selectionService: { _activeSelectionMode: number } };
  };
  _core._selectionService._activeSelectionMode = BY_CHARACTERS;
  emulator.selectAll();
}
