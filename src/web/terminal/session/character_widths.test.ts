/*
 * Measures a text's width by how far it moves the cursor from column 0.
 */
import { Terminal } from '@xterm/headless';
import { expect, test } from 'vitest';
import { countCellsAsServersDo } from './character_widths';

test.each([
  ['é', 1],
  ['你', 2],
  ['🙂', 2],
  ['🫠', 2],
  ['🇩🇪', 2],
  ['e\u0301', 1],
  ['⚠\ufe0f', 1],
])('%s takes %i cells', async (text, cells) => {
  const emulator = new Terminal({ allowProposedApi: true });
  countCellsAsServersDo(emulator);
  // Writing is asynchronous: the cursor has moved only once the callback runs.
  await new Promise<void>((taken) => emulator.write(text, taken));
  expect(emulator.buffer.active.cursorX).toBe(cells);
});
