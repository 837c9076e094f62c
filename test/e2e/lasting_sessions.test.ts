import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type SshServer, startSshServer } from '../peers/sshd';
import { type Program, startProgram } from './program';

let program: Program;
let page: Page;
let server: SshServer;

beforeAll(async () => {
  [server, program] = await Promise.all([startSshServer(), startProgram()]);
  page = program.page;
  server.trustIn(program.dataDir);
  const { host, port, user, privateKey } = server;
  await page.evaluate(
    async (key) => {
      await window.settings.setExplorerPosition('hidden');
      await window.terminal.add({ osType: 0, proxyType: 0, ...key, name: '工作机', auType: 1 });
    },
    { host, port, user, privateKey },
  );
});
afterAll(async () => {
  await Promise.all([program.stop(), server.stop()]);
});

const paneWith = (text: string) => page.locator('.pane:visible').filter({ hasText: text });

/** Types into whatever has the focus, and waits until some terminal on screen shows the answer. */
async function run(command: string, answer: string): Promise<void> {
  await page.keyboard.type(`${command}\n`);
  await paneWith(answer).first().waitFor();
}

test('keys for a server that answers nothing are held back, and the session goes on once it does', async () => {
  await page.getByRole('treeitem', { name: '工作机' }).dblclick();
  await paneWith('tester$').waitFor();
  await run('A=here; echo $A-$((6*7))', 'here-42');
  server.freeze();
  await page.keyboard.type('#');
  const notice = page.getByText('线路没有回应');
  await notice.waitFor();
  await page.keyboard.type('touch never\n');
  server.thaw();
  await notice.waitFor({ state: 'hidden' });
  await run('\b\becho $A-$((7*7))', 'here-49');
  expect(await paneWith('never').count()).toBe(0);
});
