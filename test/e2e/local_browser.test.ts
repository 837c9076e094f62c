/*
 * Drives the file browser and the terminal beside it with keys and clicks, and compares what the
 * page shows with what is on the disk. One program, its page and one folder on the disk serve the
 * whole run, and the tests build on one another: css2, made by the second, is the target of a copy
 * in the fifth. So they need the order they stand in, and the early ones end in the folder site,
 * where the next begins. Keys go to whatever has the focus, which is why so many steps first wait
 * for a row or a dialog.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBarriers } from './accessibility';
import { label } from './label';
import { makePlainShellDefault } from './plain_shell';
import { beginAnew, type Program, startProgram } from './program';

let program: Program;
let page: Page;
let folder: string;

beforeAll(async () => {
  program = await startProgram();
  ({ page } = program);
  folder = join(program.home, 'work');
  mkdirSync(join(folder, 'site/css'), { recursive: true });
  // The names try the order and the hiding: page10 is written before page9, and one name starts
  // with a dot. The content is as many x as the name has letters.
  for (const name of ['page10.html', 'page9.html', 'Notes.txt', '.secret'])
    writeFileSync(join(folder, 'site', name), 'x'.repeat(name.length));
  await makePlainShellDefault(page);
  // This listing makes the folder the last one used, so that the browser opened below starts in it
  // and the first test finds site without going anywhere.
  await page.evaluate(
    (path) => window.localFile.list({ path, requestId: crypto.randomUUID(), filter: '' }),
    folder,
  );
  await beginAnew(page);
  await page
    .getByRole('button', { name: label('word.localTerminal'), exact: true })
    .first()
    .waitFor();
  await page.getByRole('button', { name: label('word.files'), exact: true }).click();
});
// The question mark matters when the start itself failed and there is no program to stop.
afterAll(() => program?.stop());

/**
 * These are functions because page is only set in beforeAll. Only the visible browser counts,
 * since the last test opens another tab with files.
 */
const browser = () => page.locator('.local-file-browser:visible');
const rows = () => browser().locator('[data-row-key]');
/**
 * The text may be any part of a row: once css2 exists, row('css') matches two rows and needs
 * first().
 */
const row = (name: string) => rows().filter({ hasText: name });
/**
 * The name is the first line of a row's text; what follows it in the row is cut off.
 */
const names = async () => (await rows().allInnerTexts()).map((text) => text.split('\n')[0]);
const path = () =>
  browser()
    .getByRole('button', { name: label('word.path') })
    .getAttribute('title');
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

test('the last folder is there again; folders are entered, left and gone back to by keys', async () => {
  await row('site').dblclick();
  // Folders come first, then names without regard to case and with numbers by value, so 9 stands
  // before 10. The file .secret is left out until hidden files are asked for.
  await expect.poll(names).toEqual(['css', 'Notes.txt', 'page9.html', 'page10.html']);
  await press('Alt+ArrowUp');
  // Going up selects the folder that was just left and gives it the focus, so the keys can go on
  // from there.
  await row('site').and(page.locator('[aria-selected=true]:focus')).waitFor();
  await press('Alt+ArrowLeft');
  await expect.poll(path).toBe(join(folder, 'site'));
  await press('Control+l');
  await page.keyboard.type(join(folder, 'nowhere'));
  await press('Enter');
  await browser()
    .getByRole('alert')
    .filter({ hasText: join(folder, 'nowhere') })
    .waitFor();
  // What was there stays in sight, and the way back works.
  expect(await names()).toContain('css');
  // The folder that could not be opened is no step in the history. Back from site leads to work;
  // had the failed path counted, it would lead to site again.
  await browser()
    .getByRole('button', { name: label('localWorkspace.files.back') })
    .click();
  await expect.poll(path).toBe(folder);
  expect(await browser().getByRole('alert').count()).toBe(0);
  await browser()
    .getByRole('button', { name: label('word.path') })
    .click();
  // Spaces around a typed path are dropped and ~ stands for the home of the program, so this is
  // site again, where the next test starts.
  await page.keyboard.type(' ~/work/site ');
  await press('Enter');
  await row('css').waitFor();
});

test('files are made and renamed, never over another one, and what is new is selected', async () => {
  // The click gives the list the focus, without which the shortcut would not reach it.
  await row('css').click();
  await press('Control+Shift+N');
  await page.keyboard.type('images');
  await press('Enter');
  await browser().locator('[aria-selected=true]').filter({ hasText: 'images' }).waitFor();
  // F2 takes the selected entry, which is the new one, so images is renamed without being looked
  // for.
  await press('F2');
  // The name is typed before the dialog has drawn itself.
  await page.keyboard.type('css');
  await press('Enter');
  const dialog = page.getByRole('dialog', { name: label('word.rename') });
  await dialog.getByRole('alert').filter({ hasText: '已存在同名项目' }).waitFor();
  // After the refusal the field still has the focus and the text css, so one more key makes it
  // css2.
  await page.keyboard.type('2');
  await press('Enter');
  await browser().locator('[aria-selected=true]:focus').filter({ hasText: 'css2' }).waitFor();
  expect(readdirSync(join(folder, 'site')).sort()).toContain('css2');
});

test('a filter and hidden files change what shows, and a refresh what has changed outside', async () => {
  await browser()
    .getByRole('button', { name: label('localWorkspace.files.filterHint') })
    .click();
  // Capitals find names in small letters, and the order of the list stays as it was.
  await page.keyboard.type('PAGE');
  await expect.poll(names).toEqual(['page9.html', 'page10.html']);
  await press('Escape');
  await row('css2').waitFor();
  await browser()
    .getByRole('button', { name: label('fileToolbar.actions') })
    .click();
  await page.getByRole('menuitem', { name: label('localWorkspace.files.preferences.showHidden') }).click();
  await row('.secret').waitFor();
  // The file goes behind the program's back; the row is expected to be gone once the refresh has
  // been pressed.
  rmSync(join(folder, 'site/.secret'));
  await browser()
    .getByRole('button', { name: label('word.refresh') })
    .click();
  await row('.secret').waitFor({ state: 'detached' });
});

test('a search finds by name and content below the folder, and leads to what it found', async () => {
  // The colour is put in the second line so that the result has to name a line other than the
  // first.
  writeFileSync(join(folder, 'site/css/main.css'), 'a {}\nbody { color: teal }\n');
  const dialog = page.getByRole('dialog', { name: label('localWorkspace.files.search.title') });
  const found = dialog.locator('.result');
  // The click is there for the focus. The search still covers the open folder site and not the
  // selected css, as the path css/main.css below shows.
  await row('css').first().click();
  await press('Control+Shift+F');
  await page.keyboard.type('MAIN');
  await expect.poll(() => found.locator('.path-text').allTextContents()).toEqual(['css/main.css']);
  // What was found stays while the next words are thought of.
  await dialog.getByRole('textbox', { name: label('localWorkspace.files.search.query') }).fill(' ');
  await dialog.getByText(label('localWorkspace.files.search.canceled')).waitFor();
  expect(await found.count()).toBe(1);
  await dialog.locator('.el-select__wrapper').click();
  await page.getByRole('option', { name: label('localWorkspace.files.search.content') }).click();
  await dialog.getByRole('textbox', { name: label('localWorkspace.files.search.query') }).fill('color: ');
  await found.filter({ hasText: '第 2 行: body { color: teal }' }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await dialog.getByRole('button', { name: label('localWorkspace.files.search.locate') }).click();
  await expect.poll(path).toBe(join(folder, 'site/css'));
  await row('main.css').waitFor();
  // Back up to site, from where the next test copies.
  await press('Alt+ArrowUp');
  await row('Notes.txt').waitFor();
});

test('files are copied and moved between folders by keys, and show as soon as they are there', async () => {
  await row('Notes.txt').click();
  await press('Control+c');
  await row('css2').dblclick();
  // Only the empty folder shows that css2 has been entered; a paste sent sooner could land in
  // site.
  await browser().getByText(label('localWorkspace.files.empty')).waitFor();
  await press('Control+v');
  const dialog = page.getByRole('dialog', { name: label('localWorkspace.files.transfer.copyConfirm') });
  // Enter starts the copy only if the start button already has the focus.
  await dialog
    .getByRole('button', { name: label('localWorkspace.files.transfer.start') })
    .and(page.locator(':focus'))
    .waitFor();
  await press('Enter');
  await row('Notes.txt').waitFor();
  // The keys are the list's again, although the list of transfers has opened.
  await dialog.waitFor({ state: 'hidden' });
  // The copy is the only file in css2, so selecting all and cutting takes just that one along.
  await press('Control+a', 'Control+x', 'Alt+ArrowUp');
  await row('css2').waitFor();
  await row('css').first().dblclick();
  await row('main.css').waitFor();
  await press('Control+v');
  await page
    .getByRole('dialog', { name: label('localWorkspace.files.transfer.moveConfirm') })
    .getByRole('button', { name: label('localWorkspace.files.transfer.start') })
    .click();
  await row('Notes.txt').waitFor();
  // The row in css could also come from a copy; the empty css2 shows that the file was moved.
  expect(readdirSync(join(folder, 'site/css2'))).toEqual([]);
  // What was cut is spent.
  await row('main.css').click({ button: 'right' });
  expect(
    await page
      .getByRole('menuitem', { name: label('localWorkspace.files.transfer.paste') })
      .getAttribute('aria-disabled'),
  ).toBe('true');
  await press('Escape');
  await browser()
    .getByRole('button', { name: label('sftpFileSelector.parent') })
    .click();
  await row('Notes.txt').waitFor();
});

test('the terminal goes where its files are, and covered by them it comes back', async () => {
  const terminal = page.locator('.local-terminal-pane');
  await page.setViewportSize({ width: 800, height: 600 });
  // At this width the files cover the terminal instead of standing beside it.
  await terminal.waitFor({ state: 'hidden' });
  expect(await findBarriers(page)).toEqual([]);
  await browser()
    .getByRole('button', { name: label('fileToolbar.actions') })
    .click();
  const openTerminal = page.getByRole('menuitem', { name: label('localWorkspace.layout.openTerminal') });
  await openTerminal.click();
  // The textarea through which xterm takes its keys is kept out of sight, so it is waited for as
  // attached and not as visible.
  await terminal.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' });
  // A name without a folder lands where the shell is, so the file tells whether the terminal went
  // to site.
  await page.keyboard.type('touch "here"');
  await press('Enter');
  await expect.poll(() => existsSync(join(folder, 'site/here'))).toBe(true);

  const files = page.getByRole('button', { name: label('word.files'), exact: true });
  const quickCommand = page.getByRole('button', { name: label('terminal.commandPane.quickCommand') });
  await files.click();
  await terminal.waitFor({ state: 'hidden' });
  await quickCommand.click();
  // The shell turns 6*7 into 42, so 42-seen can only be output and not the echo of what was typed.
  await page.keyboard.type('echo $((6*7))-seen');
  await press('Control+Enter');
  await terminal.getByText('42-seen').waitFor();
  await quickCommand.click();

  await page.setViewportSize({ width: 1600, height: 900 });
  await files.click();
  await row('here').waitFor();
  expect(await findBarriers(page)).toEqual([]);

  // Half a command, of which the folder would be the rest.
  await terminal.click();
  // The backslash lets the command go on in the next line. A change of folder written there would
  // become arguments of rm, so the half command has to be dropped first. Were it still open, touch
  // would be an argument too and the file below would never appear.
  await page.keyboard.type('rm -r \\');
  await press('Enter');
  await page.keyboard.type('nothing ');
  await browser()
    .getByRole('button', { name: label('fileToolbar.actions') })
    .click();
  await openTerminal.click();
  await terminal.locator(':focus').waitFor();
  await page.keyboard.type('touch "and here"');
  await press('Enter');
  await expect.poll(() => existsSync(join(folder, 'site/and here'))).toBe(true);
});

test('whoever comes back to a tab of files types on in the text that was open', async () => {
  const tabs = page.locator('[data-workspace-tab]');
  await page.getByRole('button', { name: label('localWorkspace.layout.openFiles') }).click();
  await row('Notes.txt').dblclick();
  // This matches only while the text of the visible editor has the focus, so leaving the tab
  // detaches it, and coming back has to restore the focus without a click into the text.
  const text = page.locator('.editor-tabs:visible .ace_text-input:focus');
  await text.waitFor();
  await tabs.first().click();
  await text.waitFor({ state: 'detached' });
  await tabs.last().click();
  await text.waitFor();
});
