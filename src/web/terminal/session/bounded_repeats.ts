import type { Terminal } from '@xterm/xterm';

type Handler = (params: { params: Int32Array }) => boolean;

/**
 * The emulator's internal access to its parser. Handlers that are registered by the public one get only a
 * copy of the parameters, which they can't change.
 */
interface Parser {
  registerCsiHandler(id: { final: string }, handler: Handler): void;
}

/** Sequences that repeat for each line: insert and delete lines, scroll up and down. */
const BY_LINES = ['L', 'M', 'S', 'T'];
/** Sequences that move forward or back by a number of tabs. */
const BY_TABS = ['I', 'Z'];
/** The sequence that repeats the last character. */
const BY_CHARACTERS = ['b'];

/**
 * Limits how often a sequence is repeated to what fills the screen; more would change nothing. A few bytes of
 * a binary file may ask for two billion repeats. The emulator would go through them one by one, and the whole
 * window would stand still.
 */
export function boundRepeats(emulator: Pick<Terminal, 'rows' | 'cols'>): void {
  const parser = (emulator as unknown as { _core: Parser })._core;
  const bound = (finals: string[], most: () => number) => {
    for (const final of finals) {
      parser.registerCsiHandler({ final }, ({ params }) => {
        params[0] = Math.min(params[0] ?? 0, most());
        // With `false`, the emulator's own handler runs next, with the changed parameters.
        return false;
      });
    }
  };
  bound(BY_LINES, () => emulator.rows);
  bound(BY_TABS, () => emulator.cols);
  bound(BY_CHARACTERS, () => emulator.rows * emulator.cols);
}
