/*
 * Asks for the largest signed 32-bit count of repeats, and compares the screen with what a bounded
 * count leaves.
 */
import { Terminal } from '@xterm/headless';
import { expect, test } from 'vitest';
import { boundRepeats } from './bounded_repeats';

const MOST = 2 ** 31 - 1;

test.each([
  ['lines are put in', 'L', ['', '', '']],
  ['lines are taken out', 'M', ['', '', '']],
  ['the screen scrolls up', 'S', ['', '', '']],
  ['the screen scrolls down', 'T', ['', '', '']],
  ['tabs go on', 'I', ['one', 'two', '']],
  ['tabs go back', 'Z', ['one', 'two', '']],
  ['a character comes again', 'b', ['oooooooo', 'oooooooo', 'o']],
])('%s without end, and the screen is as after a few', async (_, final, expected) => {
  const emulator = new Terminal({ rows: 3, cols: 8, allowProposedApi: true });
  boundRepeats(emulator);
  // `b` needs a printed character to repeat; the others start from the top left, so that `L` and
  // `M` reach every row.
  const text = final === 'b' ? 'o' : 'one\r\ntwo\x1b[H';
  await new Promise<void>((done) => emulator.write(`${text}\x1b[${MOST}${final}`, done));
  const { active } = emulator.buffer;
  // For `b`, 1 + 3 × 8 = 25 characters need a fourth row, so the screen has scrolled and begins at
  // `baseY`.
  const lines = [0, 1, 2].map((row) => active.getLine(active.baseY + row)?.translateToString(true));
  expect(lines).toEqual(expected);
});
