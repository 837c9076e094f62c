import type { Terminal } from '@xterm/xterm';

/** Accents and the like on one character, in code units. No script has as many, and the flag of Wales has 12. */
const MOST_MARKS = 20;

/** The library's own row of cells, of which its types say nothing. */
interface Cells {
  isCombined(at: number): number;
  getString(at: number): string;
  addCodepointToCell(at: number, codepoint: number, width: number): void;
}

/** All terminals share them. */
const bounded = new WeakSet<Cells>();

/**
 * The browser takes minutes to draw a character with a million accents, which a server or a file may hold, and the window
 * would stand still with every other terminal. Further ones are left out.
 */
export function boundMarks(emulator: Pick<Terminal, 'rows'>): void {
  const { _core } = emulator as unknown as {
    _core: { _bufferService: { buffer: { lines: { get(row: number): Cells } } } };
  };
  const cells: Cells = Object.getPrototypeOf(_core._bufferService.buffer.lines.get(0));
  if (bounded.has(cells)) return;
  bounded.add(cells);
  const { addCodepointToCell } = cells;
  cells.addCodepointToCell = function (at, codepoint, width) {
    if (this.isCombined(at) && this.getString(at).length > MOST_MARKS) return;
    addCodepointToCell.call(this, at, codepoint, width);
  };
}
