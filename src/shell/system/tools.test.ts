/*
 * Checks runTool with real programs, printf and sleep.
 */
import { expect, test } from 'vitest';
import { runTool } from './tools';

test('a tool’s words keep all their bytes, and one that nobody waits for any more is ended', async () => {
  expect(await runTool('printf', ['/caf\\351/中'])).toBe('/caf\udce9/中');
  const late = runTool('sleep', ['60'], { signal: AbortSignal.abort() });
  await expect(late).rejects.toMatchObject({ isMissing: false });
});
