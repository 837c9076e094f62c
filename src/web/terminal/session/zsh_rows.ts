import type { Terminal } from '@xterm/xterm';

/** Parts of the emulator that its types don't describe. */
interface Core {
  _bufferService: { buffer: Screen };
  registerCsiHandler(id: { final: string }, handler: (params: { params: Int32Array }) => boolean): void;
}
interface Screen {
  x: number;
  y: number;
  ybase: number;
  lines: { get(row: number): Row | undefined };
  getNullCell(): unknown;
}
interface Row {
  isWrapped: boolean;
  replaceCells(start: number, end: number, fill: unknown): void;
}

/** A value that the sequence for erasing in a row doesn't know, so that the emulator erases nothing. */
const NOTHING = 3;

/**
 * Keeps the rows of a long line together that zsh draws. It erases each new row before it writes there, and the
 * emulator then forgets that the row goes on from the one above. Copied by a triple click, the line would lose
 * its beginning or end, and `rm -r releases/2019` could become `rm -r releases/`.
 */
export function joinZshRows(emulator: Terminal, isZshReading: () => boolean): void {
  const core = (emulator as unknown as { _core: Core })._core;
  const lastCell = (row: number) => emulator.buffer.active.getLine(row)?.getCell(emulator.cols - 1);
  /** The second cell of a wide character has no characters and no width. */
  const isFull = (row: number) => lastCell(row)?.getChars() !== '' || lastCell(row)?.getWidth() === 0;

  core.registerCsiHandler({ final: 'K' }, ({ params }) => {
    const { buffer } = core._bufferService;
    const at = buffer.ybase + buffer.y;
    const row = buffer.lines.get(at);
    if (buffer.x === 0 && params[0] === 0 && row?.isWrapped && isFull(at - 1) && isZshReading()) {
      row.replaceCells(0, emulator.cols, buffer.getNullCell());
      params[0] = NOTHING;
    }
    return false;
  });

  // Where a wide character has no room at the end of a row, zsh writes a blank in reversed colours. It isn't
  // part of the line, so it must not be copied.
  core.registerCsiHandler({ final: 'm' }, () => {
    const { buffer } = core._bufferService;
    const { cols } = emulator;
    const at = buffer.ybase + buffer.y;
    const cell = buffer.x === cols ? lastCell(at) : undefined;
    if (cell?.isInverse() && cell.getChars() === ' ' && isZshReading())
      buffer.lines.get(at)?.replaceCells(cols - 1, cols, buffer.getNullCell());
    return false;
  });
}
