import type { Terminal } from '@xterm/xterm';

type Handler = (params: { params: Int32Array }) => boolean;

/** The library's own door to its parser. The public one hands out a copy of the numbers. */
interface Parser {
  registerCsiHandler(id: { final: string }, handler: Handler): void;
}

/** What is done once for each line: lines put in and taken out, and scrolling. */
const BY_LINES = ['L', 'M', 'S', 'T'];
/** Tabs, forward and back. */
const BY_TABS = ['I', 'Z'];
/** The last character, once more. */
const BY_CHARACTERS = ['b'];

/**
 * A program may ask for two billion repeats, by a few bytes of a file that isn't text. The emulator would go
 * through them one by one, and the window with every other terminal stand still. More than fill the screen change
 * nothing.
 */
export function boundRepeats(emulator: Pick<Terminal, 'rows' | 'cols'>): void {
  const parser = (emulator as unknown as { _core: Parser })._core;
  const bound = (finals: string[], most: () => number) => {
    for (const final of finals) {
      parser.registerCsiHandler({ final }, ({ params }) => {
        params[0] = Math.min(params[0] ?? 0, most());
        // The emulator's own handler follows, with the same numbers.
        return false;
      });
    }
  };
  bound(BY_LINES, () => emulator.rows);
  bound(BY_TABS, () => emulator.cols);
  bound(BY_CHARACTERS, () => emulator.rows * emulator.cols);
}
