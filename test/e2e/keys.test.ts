import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PASSWORD, type Script, type ScriptedServer, startScriptedServer } from '../peers/scripted_ssh';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { type Program, startProgram } from './program';

/** Where keys end up when something else happens on the page while a person types. */
let program: Program;
let page: Page;
let server: SshServer;
let changing: ScriptedServer;
const script: Script = { shell: (channel) => channel.write('ready> ') };

beforeAll(async () => {
  [server, changing, program] = await Promise.all([
    startSshServer(),
    startScriptedServer(script),
    startProgram(),
  ]);
  page = program.page;
  server.trustIn(program.dataDir);
  const { host, port } = changing;
  await page.evaluate(
    async ([work, other]) => {
      await window.terminal.add({ ...work, name: '工作机', osType: 0 });
      await window.terminal.add({ ...other, name: '换密码', osType: 0, auType: 0, proxyType: 0 });
    },
    [accessByKey(server), { host, port, user: 'me', pass: PASSWORD }] as const,
  );
  await openHost('换密码');
  await page.getByRole('button', { name: '信任并连接' }).click();
  await paneWith('ready>').waitFor();
  await openHost('工作机');
  await paneWith('tester$').waitFor();
});
afterAll(async () => {
  await Promise.all([program.stop(), server.stop(), changing.close()]);
});

const openHost = (name: string) => page.getByRole('treeitem', { name }).dblclick();
const paneWith = (text: string) => page.locator('.pane:visible').filter({ hasText: text });

test('what is typed right after a paste follows it', async () => {
  await page.evaluate(() => navigator.clipboard.writeText('pasted'));
  await page.keyboard.type('echo ');
  await page.keyboard.press('Control+V');
  await page.keyboard.type('-typed > order\n');
  await expect.poll(() => readFileSync(join(server.home, 'order'), 'utf8')).toBe('pasted-typed\n');
});
