/*
 * Drives the running program through its page and checks how copies of local files are questioned,
 * reported and finished in the transfer panel. The tests share one program and one page, so
 * folders under its home and earlier transfers are still there when the next test begins. Copies
 * start through the page's own bridge, the panel is then worked by keys or clicks, and the outcome
 * is read from disk as well as from the page. Folder names differ from test to test because making
 * a folder that exists already would throw.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { accessByKey, startSshServer } from '../peers/sshd';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Program, startProgram } from './program';

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = program.page;
});
afterAll(() => program.stop());

/**
 * Gives the label of the focused element, or its text if it has no such attribute. An empty label
 * counts as present, since only null and undefined are passed over.
 */
const focused = () =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent,
  );

/** Goes on by Tab until the keys are where they are wanted. */
async function tabTo(name: string): Promise<void> {
  // The name is checked before the key is pressed, so the walk stops on the wanted element and
  // needs no Tab if it is focused already. A name that is never reached ends in the time limit of
  // the poll.
  await expect
    .poll(async () => {
      if ((await focused())?.trim() === name) return true;
      await page.keyboard.press('Tab');
      return false;
    })
    .toBe(true);
}

/**
 * Puts the path on the program's clipboard, then pastes with the token that came back, which ties
 * the two calls together. The paste has to return while its transfer still waits for an answer,
 * since the tests give that answer only after this call.
 */
const copy = (source: string, target: string) =>
  page.evaluate(
    async ([path, targetPath]) => {
      const copied = await window.localTransfer.writeClipboard({ operation: 'copy', paths: [path] });
      // Thrown inside the page, this rejects the evaluate call, so the test stops here and not at
      // some later wait.
      if (!copied.ok) throw new Error(copied.error);
      const paste = { requestId: crypto.randomUUID(), token: copied.data.token, targetPath };
      await window.localTransfer.pasteClipboard({ ...paste, conflictPolicy: 'ask' });
    },
    [source, target] as const,
  );

test('a copy that waits for an answer gets it by keyboard alone, and the keys stay in the panel', async () => {
  const [source, target] = [join(program.home, 'new/notes.txt'), join(program.home, 'old')];
  mkdirSync(join(source, '..'));
  mkdirSync(target);
  writeFileSync(source, 'new');
  // The same name with other content brings up the question, and the content tells later which
  // file survived.
  writeFileSync(join(target, 'notes.txt'), 'old');
  await page.getByText(label('word.localTerminal')).first().click();
  await copy(source, target);
  const toggle = page.getByRole('button', { name: '传输任务（待处理 1）' });
  await toggle.focus();
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: label('localWorkspace.transfer.conflict.title') }).waitFor();
  // Walking there by Tab, and not focusing the button directly, shows that a person without a
  // mouse can reach it.
  await tabTo(label('localWorkspace.transfer.conflict.title'));
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').getByText('目标文件已存在').waitFor();
  expect(await findBarriers(page, '[role=dialog]')).toEqual([]);
  await tabTo(label('word.ok'));
  await page.keyboard.press('Enter');

  const panel = page.locator('#local-transfer-panel');
  await panel.getByText(label('state.completed'), { exact: true }).first().waitFor();
  // The answer keeps both: the old file under its name with its old content, and the copy as a
  // second entry.
  expect(readdirSync(target)).toHaveLength(2);
  expect(readFileSync(join(target, 'notes.txt'), 'utf8')).toBe('old');
  // A search inside the panel finds only what lies within it, so the panel itself is added as a
  // second choice. Only one element can have the focus, hence exactly 1.
  await expect
    .poll(() => panel.locator(':focus').or(page.locator('#local-transfer-panel:focus')).count())
    .toBe(1);
  await page.keyboard.press('Escape');
  await panel.waitFor({ state: 'hidden' });
  // The keys go back to the button that opened the panel. Only part of its name is compared, as
  // the count of waiting tasks in it can change.
  await expect.poll(focused).toContain('传输任务');
});

test('a copy that a socket can’t come along with is done but for that one, and names it', async () => {
  const [source, target] = [join(program.home, 'site'), join(program.home, 'there')];
  for (const path of [source, target]) mkdirSync(path);
  writeFileSync(join(source, 'page'), '');
  // Node has no call of its own that makes a named pipe, so the system's command does it. The pipe
  // is the one entry that can't be copied.
  execFileSync('mkfifo', [join(source, 'pipe')]);
  await copy(source, target);
  await page.getByRole('button', { name: '传输任务' }).first().click();
  const panel = page.locator('#local-transfer-panel');
  await panel
    .getByText(label('sftpTransfer.doneBut', { count: 1 }))
    .first()
    .waitFor();
  await panel.getByText(label('transferTaskPanel.affectedFiles')).click();
  await panel.getByText(label('localWorkspace.transfer.errors.LOCAL_TRANSFER_NO_FILE')).first().waitFor();
  // Read after the panel has reported the end, so the missing pipe was left out and isn't merely
  // late.
  expect(readdirSync(join(target, 'site'))).toEqual(['page']);
});

test('beside a server’s files, too, a copy that waits for an answer gets it', async () => {
  const server = await startSshServer();
  // Registered as soon as the server runs, so it is stopped even if a later step fails.
  onTestFinished(() => server.stop());
  server.trustIn(program.dataDir);
  const access = { ...accessByKey(server), name: 'server', osType: 0, homeDir: server.home };
  await page.evaluate((fields) => window.terminal.add(fields), access);
  await page.getByRole('treeitem', { name: 'server' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: label('word.files') }).click();
  await page
    .getByRole('button', { name: label('word.localFiles') })
    .last()
    .click();

  const [source, target] = [join(program.home, 'mine/notes.txt'), join(program.home, 'theirs')];
  for (const folder of [join(source, '..'), target]) mkdirSync(folder);
  writeFileSync(source, 'new');
  writeFileSync(join(target, 'notes.txt'), 'old');
  await copy(source, target);
  await page.getByRole('button', { name: '传输任务（待处理 1）' }).click();
  await page.getByRole('button', { name: label('localWorkspace.transfer.conflict.title') }).click();
  const question = page.getByRole('dialog').filter({ hasText: '目标文件已存在' });
  await question.getByRole('button', { name: label('word.ok') }).click();
  // Nothing on the page is waited for after the answer, so the folder is polled until the copy
  // lies beside the old file.
  await expect.poll(() => readdirSync(target)).toHaveLength(2);
});
