/*
 * Starts an SSH server and the program side by side, slows the page eightfold, reloads it, then
 * opens the saved host and types at once without waiting for a prompt.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { accessByKey, startSshServer } from '../peers/sshd';
import { startProgram } from './program';

test('the first server opened after a start gets every key, on a slow machine, too', async () => {
  const [server, program] = await Promise.all([startSshServer(), startProgram()]);
  try {
    const { page } = program;
    server.trustIn(program.dataDir);
    const host = { ...accessByKey(server), name: '工作机', osType: 0 };
    await page.evaluate((fields) => window.terminal.add(fields), host);
    const devtools = await page.context().newCDPSession(page);
    await devtools.send('Emulation.setCPUThrottlingRate', { rate: 8 });
    await page.evaluate(() => location.reload());
    await page.getByRole('treeitem', { name: '工作机' }).dblclick();
    await page.keyboard.type('echo whole >> typed\n');
    const typed = join(server.home, 'typed');
    // The shell creates the file when the line runs; until then existsSync keeps the read from
    // throwing and the poll tries again.
    await expect.poll(() => existsSync(typed) && readFileSync(typed, 'utf8')).toBe('whole\n');
  } finally {
    await Promise.all([program.stop(), server.stop()]);
  }
});
