import type { Terminal } from '@xterm/xterm';

/** From a column of the row that was asked about, over any number of rows; a start in a row above it is negative. */
interface Word {
  start: number;
  length: number;
}

/** What the emulator finds words with for a double click, of which its types say nothing. */
interface WordFinder {
  _getWordAt(
    place: [column: number, row: number],
    takesSpace: boolean,
    above?: boolean,
    below?: boolean,
  ): Word | undefined;
}

/**
 * Has a double click take a path whole whose line was broken ahead of a wide character. That leaves the line's last
 * cell empty, where the emulator ends a word: behind `rm -r` the half of a path is a folder above.
 */
export function joinWrappedWords(emulator: Terminal): void {
  const finder = (emulator as unknown as { _core: { _selectionService: WordFinder } })._core
    ._selectionService;
  const find = finder._getWordAt.bind(finder);

  function isBrokenAheadOfWide(row: number): boolean {
    const { active } = emulator.buffer;
    const next = active.getLine(row + 1);
    const last = active.getLine(row)?.getCell(emulator.cols - 1);
    return Boolean(next?.isWrapped && next.getCell(0)?.getWidth() === 2 && last?.getCode() === 0);
  }

  // It looks for the rest of a word in the rows above and below by this itself.
  finder._getWordAt = ([column, row], takesSpace, above = true, below = true) => {
    const lastColumn = emulator.cols - 1;
    if (!isBrokenAheadOfWide(row)) return find([column, row], takesSpace, above, below);
    const word = find([Math.min(column, lastColumn - 1), row], takesSpace, above, below);
    if (!word || word.start + word.length !== lastColumn) return word;
    const rest = below ? finder._getWordAt([0, row + 1], false, false, true) : undefined;
    return { start: word.start, length: word.length + 1 + (rest?.length ?? 0) };
  };
}
