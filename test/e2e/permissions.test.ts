/** Rights of files on FTP sites and a server, changed in the real window from tabs that look alike. */
import { execFileSync } from 'node:child_process';
import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { accessByKey, type SshServer, startSshServer } from '../peers/sshd';
import { until } from '../peers/until';
import { accessToFtp, canRunFtpServer, type FtpServer, startFtpServer } from '../peers/vsftpd';
import { fileRow } from './file_row';
import { label } from './label';
import { type Program, startProgram } from './program';

// Without a usable FTP server on the machine the whole suite is skipped. Both tests share one
// program and one page, so the second begins in the window that the first has left behind.
describe.runIf(canRunFtpServer)('permissions', () => {
  let program: Program;
  let page: Page;
  let shop: FtpServer;
  let blog: FtpServer;
  let server: SshServer;

  beforeAll(async () => {
    [program, server, shop, blog] = await Promise.all([
      startProgram(),
      startSshServer(),
      startFtpServer(),
      startFtpServer(),
    ]);
    page = program.page;
    server.trustIn(program.dataDir);
    // Both sites get the same three names, so a change that lands in the wrong tab still finds a
    // file to hit and shows up in the modes.
    for (const site of [shop, blog]) {
      site.write('assets/logo.svg', '');
      site.write('config.php', '', 0o600);
      site.write('index.html', '');
    }
    const notes = join(server.home, 'notes.txt');
    writeFileSync(notes, '');
    // The test process has written the file as its own user. Over SSH a mode can be changed by the
    // file's owner, so the file takes over the owner of the home folder.
    execFileSync('chown', ['--reference', server.home, notes]);
    const host = { ...accessByKey(server), name: 'server', osType: 0, homeDir: server.home };
    await page.evaluate(
      async ([sites, added]) => {
        for (const site of sites) await window.ftp.add(site);
        await window.terminal.add(added);
      },
      [
        [
          { ...accessToFtp(shop), name: 'shop' },
          { ...accessToFtp(blog), name: 'blog' },
        ],
        host,
      ] as const,
    );
  });
  // `program.stop()` throws if the page's policy has refused anything, so that fails the suite
  // here even after both tests have passed.
  afterAll(() => Promise.all([program.stop(), server.stop(), shop.stop(), blog.stop()]));

  const pane = () => page.locator('.file-pane:visible');
  const dialog = (name: string) => page.getByRole('dialog', { name });
  const rights = () => dialog(label('sftp.mode.tit'));
  const mode = () => rights().getByRole('textbox', { name: label('word.permissions') });
  const ok = () => rights().getByRole('button', { name: label('word.ok') });
  // Reads the modes from the disk, not from the window. The mask cuts off the file type: 0o100644
  // becomes '644'. A file that has gone makes `statSync` throw, so this checks the place as well.
  const modesAt = ({ home }: { home: string }, ...files: string[]) =>
    files.map((file) => (statSync(join(home, file)).mode & 0o7777).toString(8));

  // The name has to match exactly, as a menu item is otherwise found by any part of its text.
  async function choose(file: string, action: string): Promise<void> {
    await fileRow(pane(), file).click({ button: 'right' });
    await page.getByRole('menuitem', { name: action, exact: true }).click();
  }

  test('OK changes the files that the dialog names, to the mode that was typed, in each of two tabs', async () => {
    await page.getByRole('button', { name: 'FTP' }).click();
    await page.getByRole('treeitem', { name: 'shop' }).dblclick();
    await fileRow(pane(), 'index.html').click();
    // All three entries of the shop stay selected behind the later steps. Had the dialogs of the
    // second tab acted on this selection, the shop's modes at the end would differ.
    await page.keyboard.press('Control+a');
    await choose('index.html', label('word.permissions'));
    // Somebody who only looks changes nothing, whatever they press.
    await mode().and(page.locator(':focus')).waitFor();
    await page.keyboard.press('Enter');
    expect(await ok().isDisabled()).toBe(true);
    await page.keyboard.press('Escape');
    await choose('index.html', label('rightClick.shift'));
    await dialog(label('moveFile.tit')).getByRole('textbox').and(page.locator(':focus')).waitFor();
    await page.keyboard.press('Escape');

    await page.getByRole('treeitem', { name: 'blog' }).dblclick();
    // A row `index.html` exists in both sites, so waiting for the row would not tell which tab is
    // on screen.
    await page
      .getByRole('treeitem', { name: 'blog' })
      .getByRole('img', { name: label('word.connected') })
      .waitFor();
    await choose('index.html', label('word.permissions'));
    await mode().and(page.locator(':focus')).waitFor();
    // Nothing is cleared first: the digits have to take the place of the mode that the field shows
    // when it opens.
    await page.keyboard.type('600');
    await ok().click();
    await page.getByText(label('resultModel.succeed')).first().waitFor();
    await page.keyboard.press('Escape');
    await choose('index.html', label('rightClick.shift'));
    await dialog(label('moveFile.tit')).getByRole('textbox').and(page.locator(':focus')).waitFor();
    await page.keyboard.type('assets');
    await dialog(label('moveFile.tit'))
      .getByRole('button', { name: label('word.ok') })
      .click();
    // The move goes on after the click, hence the retries. Mode 600 at the new place shows that
    // both dialogs meant the same file of the blog.
    await until(() => expect(modesAt(blog, 'assets/index.html', 'config.php')).toEqual(['600', '600']));
    // The shop is as it began, and `index.html` still lies beside `assets`, not in it.
    expect(modesAt(shop, 'assets', 'config.php', 'index.html')).toEqual(['755', '600', '644']);

    const ids = await page.locator('[id]').evaluateAll((all) => all.map(({ id }) => id));
    // Keeps an id that has occurred further up: `['a', 'b', 'a']` gives `['a']`. Two tabs are open
    // here, so an id fixed in a component that both draw would be found twice.
    expect(ids.filter((id, at) => ids.indexOf(id) !== at)).toEqual([]);
  });

  test('over SSH, too, the typed mode replaces the old one', async () => {
    await page
      .getByRole('button', { name: label('word.terminal') })
      .first()
      .click();
    await page.getByRole('treeitem', { name: 'server' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: label('word.files') }).click();
    await choose('notes.txt', label('word.permissions'));
    await mode().and(page.locator(':focus')).waitFor();
    await page.keyboard.type('600');
    // With a changed mode Enter does what the OK button did in the first test; there, with nothing
    // typed, it had no effect.
    await page.keyboard.press('Enter');
    await until(() => expect(modesAt(server, 'notes.txt')).toEqual(['600']));
  });
});
