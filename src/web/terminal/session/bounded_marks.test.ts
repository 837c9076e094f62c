/*
 * Writes marks to a headless emulator and reads its first row back, to see which of them were
 * kept.
 */
import { Terminal } from '@xterm/headless';
import { expect, test } from 'vitest';
import { boundMarks } from './bounded_marks';
import { countCellsAsServersDo } from './character_widths';

test('accents without end stay few, and take no room from what follows', async () => {
  const emulator = new Terminal({ allowProposedApi: true });
  countCellsAsServersDo(emulator);
  boundMarks(emulator);
  const write = (text: string) => new Promise<void>((taken) => emulator.write(text, taken));
  const line = () => emulator.buffer.active.getLine(0)?.translateToString(true);
  await write(`a${'\u0301'.repeat(1000)}b`);
  // The check comes before adding: with 19 marks the cell's text has 20 units and takes one more;
  // with 21 units it takes none.
  expect(line()).toMatch(/^a\u0301{20}b$/);
  // A new character in the same cell can have marks again.
  await write('\re\u0301');
  expect(line()).toBe('e\u0301b');
  // This grows from 2 to 14 units, so no part is dropped.
  const wales = '\u{1f3f4}\u{e0067}\u{e0062}\u{e0077}\u{e006c}\u{e0073}\u{e007f}';
  await write(`\r${wales}`);
  expect(line()).toContain(wales);
});
