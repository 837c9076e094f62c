import type { Terminal } from '@xterm/xterm';

/**
 * The most accents and similar marks on one character, in code units. No script has as many, and the flag of
 * Wales, whose parts count as marks, has 12.
 */
const MOST_MARKS = 20;

/** The emulator's class for a row of cells, which its types don't describe. */
interface Cells {
  isCombined(at: number): number;
  getString(at: number): string;
  addCodepointToCell(at: number, codepoint: number, width: number): void;
}

/** The classes that are changed already. All terminals share one, so it must be changed only once. */
const bounded = new WeakSet<Cells>();

/**
 * Leaves out marks beyond `MOST_MARKS` on one character. A server or a file may send a character with a
 * million accents; the browser would take minutes to draw it, and the whole window would stand still.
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
