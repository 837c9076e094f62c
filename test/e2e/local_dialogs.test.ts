/*
 * Takes the dialogs of the file browser through deleting, renaming, changing rights, showing
 * pictures and marking folders, and checks the outcome in the page or on the disk. Several tests
 * change a file between the moment a dialog opens and the moment it is answered, to see that the
 * answer is not applied to something else. They share one program and one folder and depend on
 * their order: kept.txt from the second test becomes late.txt in the fourth and gets a Chinese
 * name in the fifth.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBarriers } from './accessibility';
import { label } from './label';
import { compose, type Program, startProgram } from './program';

let program: Program;
let page: Page;
let folder: string;

beforeAll(async () => {
  program = await startProgram();
  ({ page } = program);
  folder = join(program.home, 'work');
  mkdirSync(join(folder, 'site/css'), { recursive: true });
  // The helpers used here are declared further down, which works because the hook runs only after
  // the whole module has been evaluated. The file broken.png holds the word text and so is no
  // picture.
  for (const name of ['notes.txt', 'old.txt', 'tool.bin', 'broken.png']) writeFileSync(at(name), 'text');
  // The leading 4 is the set-user-ID bit, which the test of the rights expects to survive.
  chmodSync(at('tool.bin'), 0o4755);
  // Listed before the files are opened, so that the browser starts in this folder.
  await list(folder);
  await button(label('word.localTerminal')).first().waitFor();
  await button(label('word.files')).click();
  await row('site').waitFor();
});
afterAll(() => program?.stop());

const at = (name: string) => join(folder, name);
const row = (name: string) => page.locator('.local-file-browser [data-row-key]').filter({ hasText: name });
const button = (name: string) => page.getByRole('button', { name, exact: true });
const dialog = () => page.getByRole('dialog');
const refresh = () =>
  page
    .getByRole('region', { name: label('word.localFiles') })
    .getByRole('button', { name: label('word.refresh') })
    .click();
const press = (key: string) => page.keyboard.press(key);
/**
 * The function runs in the page and cannot see variables of the test, so the path is handed over
 * as an argument.
 */
const list = (path: string) =>
  page.evaluate((path) => window.localFile.list({ path, requestId: crypto.randomUUID(), filter: '' }), path);

async function choose(name: string, action: string): Promise<void> {
  await row(name).click({ button: 'right' });
  await page.getByRole('menuitem', { name: action, exact: true }).click();
}

test('a file goes to the trash by a yes that is not the first key, and for good only after a tick', async () => {
  await row('old.txt').click();
  await press('Delete');
  // The focus starts on cancel, so an Enter pressed too quickly deletes nothing; one Tab leads on
  // to the yes.
  await button(label('word.cancel')).and(page.locator(':focus')).waitFor();
  await press('Tab');
  await press('Enter');
  await row('old.txt').waitFor({ state: 'detached' });
  expect(readdirSync(folder)).not.toContain('old.txt');

  await row('site').click();
  await press('Shift+Delete');
  // The one folder inside is css. The dialog has to have counted before its button is looked at.
  await dialog().getByText('其中包含 1 个目录').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  expect(await button(label('word.deletePermanently')).isDisabled()).toBe(true);
  // No click comes before it: the box to tick has the focus when the dialog opens.
  await press('Space');
  await button(label('word.deletePermanently')).click();
  await row('site').waitFor({ state: 'detached' });
  expect(existsSync(at('site'))).toBe(false);
});

test('what changes between the question and the answer stays, and is named', async () => {
  writeFileSync(at('kept.txt'), 'one');
  writeFileSync(at('gone.txt'), 'one');
  await refresh();
  await row('kept.txt').click();
  await row('gone.txt').click({ modifiers: ['Control'] });
  await press('Delete');
  await button(label('word.moveToTrash')).waitFor();
  // The same name now belongs to another file with a longer text, which must not go to the trash
  // on a yes given for the old one.
  rmSync(at('kept.txt'));
  writeFileSync(at('kept.txt'), 'another one');
  await button(label('word.moveToTrash')).click();
  // One bad entry does not hold up the others: gone.txt goes, kept.txt stays and is listed as
  // changed.
  await dialog().getByText('1 项成功，1 项未完整完成').waitFor();
  await dialog().locator('li').filter({ hasText: 'kept.txt' }).getByText('已改变').waitFor();
  await button(label('global.closeModal')).last().click();
  expect(readdirSync(folder)).toContain('kept.txt');
  expect(readdirSync(folder)).not.toContain('gone.txt');
});

test('new rights leave the special bits, and are refused for a file that has changed', async () => {
  await choose('tool.bin', '文件属性');
  await dialog().getByText('4755').waitFor();
  const mode = page.getByLabel(label('localWorkspace.files.properties.modeLabel'));
  await mode.press('End');
  // The digits are added behind those already in the field, which gives too many for a mode.
  await page.keyboard.type('600');
  await press('Enter');
  await dialog().getByText(label('localWorkspace.files.properties.modeInvalid')).waitFor();
  expect(await findBarriers(page)).toEqual([]);
  writeFileSync(at('tool.bin'), 'another text');
  // Linux may clear the set-user-ID bit when a file is written to. It is set again so that a
  // missing bit at the end could only come from the dialog.
  chmodSync(at('tool.bin'), 0o4755);
  await mode.fill('700');
  await press('Enter');
  // What was entered holds for the file as it is now.
  await button(label('word.reload')).click();
  await button(label('word.reload')).waitFor({ state: 'detached' });
  await mode.press('Enter');
  await dialog().waitFor({ state: 'hidden' });
  // The mask takes the file type out of the mode. What remains is the 4000 from before and the 700
  // that was entered.
  expect(statSync(at('tool.bin')).mode & 0o7777).toBe(0o4700);
});

test('a file that has changed is renamed only after another look at it', async () => {
  await choose('kept.txt', '重命名');
  // Only the part before the extension is selected, so typing late makes late.txt.
  await page.keyboard.type('late');
  const look = (path: string) => window.localFile.getMutationContext(path);
  // The answer is not used; what counts is that the file changes only after it has been looked at
  // in its old state.
  await page.evaluate(look, at('kept.txt'));
  writeFileSync(at('kept.txt'), 'a third text');
  await press('Enter');
  await dialog().getByText('目标在操作前或操作期间已改变').waitFor();
  expect(await dialog().locator('[type=submit]').isDisabled()).toBe(true);
  await button(label('word.reload')).click();
  // The typed name has survived the reload, so Enter alone is enough now.
  await press('Enter');
  await row('late.txt').waitFor();
});

test('an Escape or Enter that ends what an input method puts together leaves the dialog open', async () => {
  await choose('late.txt', '重命名');
  await compose(page, 'bei jing');
  // While a text is still being put together, both keys belong to the input method: neither may
  // rename the file or close the dialog. Only the Enter after the finished text is meant for the
  // dialog.
  await press('Enter');
  await press('Escape');
  await page.keyboard.insertText('北京');
  await press('Enter');
  await row('北京.txt').waitFor();
});

test('a picture fills the window; of any other file it is said why it does not', async () => {
  // The browser itself draws a real PNG of 60 by 40. The bytes come back as a plain array of
  // numbers, which can pass from the page to the test.
  const picture = await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(60, 40);
    canvas.getContext('2d')?.fillRect(0, 0, 9, 9);
    return [...new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())];
  });
  writeFileSync(at('drawn.png'), Buffer.from(picture));
  await refresh();
  await row('drawn.png').dblclick();
  const shown = page.locator('.el-image-viewer__img');
  // The natural width is 0 until a picture has been decoded, so 60 shows that it was really read.
  await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(60);
  await press('Escape');
  await shown.waitFor({ state: 'detached' });
  await row('broken.png').dblclick();
  await dialog().getByText('文件格式无效或内容已损坏').waitFor();
  await button(label('word.fileProperties')).click();
  await dialog().getByText(at('broken.png'), { exact: true }).waitFor();
  await press('Escape');
  // One Escape has to leave no dialog at all, neither the properties nor the message they were
  // opened from.
  await expect.poll(() => page.locator('[role=dialog]:visible').count()).toBe(0);
});

test('a folder is marked, named and gone back to', async () => {
  const open = async () => {
    await page
      .locator('.local-file-browser .path-bar')
      .getByRole('button', { name: '/', exact: true })
      .click();
    await page.getByRole('menuitem', { name: label('localWorkspace.files.locations.title') }).click();
  };
  await open();
  await button(label('localWorkspace.files.locations.addCurrent')).click();
  await button(label('localWorkspace.files.locations.rename')).click();
  // A space alone does not count as a character of a name, so this is refused as too short.
  await page.getByLabel(label('localWorkspace.files.locations.displayName')).fill(' ');
  await press('Enter');
  await dialog().getByText('请输入 1 至 128 个字符').waitFor();
  await page.getByLabel(label('localWorkspace.files.locations.displayName')).fill(' Site ');
  await press('Enter');
  await dialog().locator('strong').getByText('Site', { exact: true }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await press('Escape');
  await press('Alt+ArrowUp');
  // The browser has to be somewhere else first, or going to the marked folder would show nothing.
  await row('work').waitFor();
  await open();
  await dialog().getByRole('button', { name: 'Site' }).click();
  await row('notes.txt').waitFor();
});
