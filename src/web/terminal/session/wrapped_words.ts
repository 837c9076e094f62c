import type { Terminal } from '@xterm/xterm';

/**
 * A word that may span several rows. `start` is a column in the row that was asked about, and negative if the
 * word begins in a row above.
 */
interface Word {
  start: number;
  length: number;
}

/** The part of the emulator that finds the word for a double click, which its types don't describe. */
interface WordFinder {
  _getWordAt(
    place: [column: number, row: number],
    takesSpace: boolean,
    above?: boolean,
    below?: boolean,
  ): Word | undefined;
}

/**
 * Makes a double click select a whole path that is wrapped before a wide character. Such a character leaves
 * the last cell of the row empty, and the emulator ends the word there. That is dangerous: half a path after
 * `rm -r` can be a folder further up.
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

  // The emulator also calls this function itself, to find the rest of a word in the rows above and below.
  finder._getWordAt = ([column, row], takesSpace, above = true, below = true) => {
    const lastColumn = emulator.cols - 1;
    if (!isBrokenAheadOfWide(row)) return find([column, row], takesSpace, above, below);
    const word = find([Math.min(column, lastColumn - 1), row], takesSpace, above, below);
    if (!word || word.start + word.length !== lastColumn) return word;
    const rest = below ? finder._getWordAt([0, row + 1], false, false, true) : undefined;
    return { start: word.start, length: word.length + 1 + (rest?.length ?? 0) };
  };
}
