import { Terminal } from '@xterm/headless';
import { expect, test } from 'vitest';
import { boundMarks } from './bounded_marks';

test('accents without end stay few, and take no room from what follows', async () => {
  const emulator = new Terminal({ allowProposedApi: true });
  boundMarks(emulator);
  const write = (text: string) => new Promise<void>((taken) => emulator.write(text, taken));
  const line = () => emulator.buffer.active.getLine(0)?.translateToString(true);
  await write(`a${'\u0301'.repeat(1000)}b`);
  expect(line()).toMatch(/^a\u0301{10}b$/);
  // What comes in its place has its own.
  await write('\re\u0301');
  expect(line()).toBe('e\u0301b');
});
