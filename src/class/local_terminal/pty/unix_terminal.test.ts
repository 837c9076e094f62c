import { expect, test, vi } from 'vitest';
import { until } from '../../../../test/peers/until';
import { UnixTerminal } from './unix_terminal';

// On macOS the system takes a terminal away from all programs when its shell ends. Here the same happens if
// nobody else holds it open, so opening the other side fails in this test.
vi.mock('node:fs', async (original) => ({
  ...(await original<typeof import('node:fs')>()),
  openSync: () => {
    throw new Error('nothing to hold');
  },
}));

test('what still waits to be typed when a terminal goes is no failure and reaches no other file', async () => {
  const script =
    'stty raw -echo; echo ready; sleep 0.2; echo last words; exec </dev/null >&0 2>&0; sleep 0.2';
  const environment = { PATH: '/usr/bin:/bin' };
  const program = { executable: '/bin/sh', args: ['-c', script], environment, directory: '/' };
  const seen: unknown[] = [];
  const terminal = new UnixTerminal(
    { ...program, cols: 80, rows: 24 },
    {
      onData(text) {
        seen.push(text);
        // The program ends without reading this.
        if (text === 'ready\n') terminal.write('x'.repeat(300_000));
      },
      onExit: (exitCode) => seen.push(exitCode),
      onError: (error) => seen.push(error),
    },
  );
  await until(() => expect(seen).toEqual(['ready\n', 'last words\n', 0]));
});
