import { execFileSync } from 'node:child_process';
import { dirname } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { commandsWith, longSleep } from '../peers/processes';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { label } from './label';
import { letTimePass, type Program, startProgram } from './program';

/** Whatever would end running work asks first, in one and the same question. */
let program: Program;
let page: Page;
let server: SshServer;

beforeAll(async () => {
  [server, program] = await Promise.all([startSshServer(), startProgram()]);
  page = program.page;
  server.trustIn(program.dataDir);
  await page.evaluate(async (key) => {
    await window.settings.setExplorerPosition('hidden');
    await window.terminal.add({ ...key, name: '工作机', osType: 0 });
  }, accessByKey(server));
});
afterAll(async () => {
  await Promise.all([program.stop(), server.stop()]);
});

const paneWith = (text: string | RegExp) => page.locator('.pane:visible').filter({ hasText: text });
const question = () => page.getByRole('dialog', { name: label('extra.ending.title') });
const closeServer = () =>
  page
    .locator('#kv-header .tab-card', { hasText: '工作机' })
    .getByRole('button', { name: label('word.close') })
    .click();

async function openHost(): Promise<void> {
  await page.getByRole('treeitem', { name: '工作机' }).dblclick();
  await paneWith('tester$').waitFor();
}

/** Ends all connections, as a restart does. Each has up to two processes. */
function cutConnections(): void {
  const listener = execFileSync('pgrep', ['-f', `${dirname(server.home)}/sshd_config`], { encoding: 'utf8' });
  const script = 'for one in $(pgrep -P $1); do pkill -9 -P $one; kill -9 $one; done; true';
  execFileSync('sh', ['-c', script, 'sh', listener.trim()]);
}

test('a server that was away comes back with one key, but for the shell that somebody has left', async () => {
  const panes = page.locator('.pane:visible');
  await openHost();
  for (const count of [2, 3]) {
    await page.keyboard.press('Control+Shift+D');
    await expect.poll(() => panes.filter({ hasText: 'tester$' }).count()).toBe(count);
  }
  await page.keyboard.type('exit\n');
  await paneWith('按回车键重新连接').waitFor();
  await page.getByRole('button', { name: label('word.files'), exact: true }).click();
  const file = page.locator('.sftp-explorer:visible [data-row-key]').first();
  await page.locator('.sftp-explorer:visible').waitFor();
  await panes.first().click();
  await page.keyboard.type('touch there\n');
  cutConnections();
  await expect.poll(() => panes.filter({ hasText: '按回车键重试' }).count()).toBe(2);
  await letTimePass(page);
  await page.keyboard.press('Enter');
  await file.waitFor();
  await expect
    .poll(async () => (await panes.allInnerTexts()).map((text) => /tester\$\s*$/.test(text)))
    .toEqual([true, true, false]);
  await closeServer();
  await page.locator('.home').waitFor();
});

test('an idle shell closes unasked; a command is named before any key, button or signal ends it', async () => {
  await openHost();
  await page.keyboard.type('nohup sleep 997 >/dev/null 2>&1 &\n');
  await paneWith('sleep 997').waitFor();
  await closeServer();
  await page.locator('.home').waitFor();

  await openHost();
  const sleep = longSleep();
  await page.keyboard.type(`echo at-$((6*7)); ${sleep}\n`);
  await paneWith('at-42').waitFor();
  await until(() => expect(commandsWith(sleep)).toHaveLength(1));
  const ways: [string, () => unknown][] = [
    ['close a tab', () => page.keyboard.press('Control+Shift+W')],
    [
      'connect anew',
      async () => {
        // Whoever asks twice has one question to answer.
        for (const _ of 'ab') await page.keyboard.press('Control+Shift+R');
      },
    ],
    ['close the server', closeServer],
    [
      'quit by key',
      async () => {
        // A terminal keeps this key, and every other one but Ctrl+F6.
        await page.keyboard.press('Control+F6');
        await program.display.run('xdotool', 'key', 'ctrl+q');
      },
    ],
  ];
  for (const [name, end] of ways) {
    await end();
    await question().getByText('工作机：sleep').waitFor();
    await question()
      .getByRole('button', { name: label('word.cancel') })
      .and(page.locator(':focus'))
      .waitFor();
    // The rest of a line is no answer, whatever the Tab in it leads to.
    await page.keyboard.type('cd pro');
    for (const key of ['Tab', 'Enter']) await page.keyboard.press(key);
    await letTimePass(page);
    await page.keyboard.press('Space');
    await question().waitFor({ state: 'hidden' });
    expect([name, await paneWith('at-42').count()]).toEqual([name, 1]);
  }
  const showsPrompt = () => expect.poll(() => paneWith('at-42').innerText()).toMatch(/tester\$\s*$/);
  await paneWith('at-42').click();
  await page.keyboard.press('Control+C');
  await showsPrompt();
  await page.keyboard.type('echo ');
  await page.keyboard.press('Control+Shift+R');
  // It was meant for the shell that is gone.
  await page.keyboard.type('A=half; echo half-$((6*7))\n');
  await showsPrompt();
  await letTimePass(page);
  // A loop of the shell itself is work, too, though it has started nothing.
  await page.keyboard.type('while read -r line; do echo "got-$line"; done\n');
  await page.keyboard.press('Control+Shift+W');
  await question().getByText('工作机：bash').waitFor();
  await page.keyboard.press('Escape');
  await question().waitFor({ state: 'hidden' });
  await paneWith('tester$').click();
  await page.keyboard.type('on\n');
  await paneWith('got-on').waitFor();
  await page.keyboard.press('Control+C');
  await showsPrompt();
  // Nothing is left of the shell that was idle.
  await page.keyboard.type('echo whole-$A; exec sleep 998\n');
  await expect.poll(() => paneWith('whole-').innerText()).toMatch(/^whole-$/m);
  expect(await paneWith('half-42').count()).toBe(0);

  // Whoever closes the window by its frame, or by a key of the desktop, has asked for the question.
  const offer = page.getByRole('dialog', { name: label('exitTips.tit') });
  await program.display.run('wmctrl', '-c', 'Kelvo');
  await offer.locator(':focus').waitFor();
  await page.keyboard.press('Escape');
  await offer.waitFor({ state: 'hidden' });
  // The terminal that it was started from closes; whoever types goes on.
  await paneWith('whole-').click();
  await page.keyboard.type('typed');
  // All that it has started hears of that, too.
  process.kill(-Number(program.process.pid), 'SIGHUP');
  await question().getByText('工作机：sleep').waitFor();
  await question().getByRole('alert').getByText(label('dialog.answerByKey')).waitFor();
  await page.keyboard.press('Control+F6');
  await page.keyboard.press('Escape');
  await question().waitFor({ state: 'hidden' });
  // A tab or the window was to close, and now the whole program is: that question takes the place of the first one.
  await closeServer();
  await question().evaluate((first) => first.setAttribute('data-first', ''));
  program.process.kill('SIGINT');
  await page.locator('[data-first]').waitFor({ state: 'detached' });
  await question()
    .getByRole('button', { name: label('word.cancel') })
    .click();
  await question().waitFor({ state: 'hidden' });
  await program.display.run('wmctrl', '-c', 'Kelvo');
  await offer.waitFor();
  program.process.kill('SIGINT');
  await question().waitFor();
  await offer.waitFor({ state: 'hidden' });
  // The desktop session ends.
  program.process.kill('SIGTERM');
  expect(await program.ended).toBe(0);
});
