/*
 * Works the settings of the program as a person would, by labels, roles and keys, and checks
 * through the page's own interfaces what has been stored. The hook opens the settings of the local
 * terminal once, and both tests go on in that page: the first with shell profiles, the second with
 * preferences for files and transfers. Fixed Chinese texts are matched beside those from label, so
 * the program has to run in Chinese.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Program, startProgram } from './program';

let program: Program;
let page: Page;

beforeAll(async () => {
  program = await startProgram();
  ({ page } = program);
  await button(label('word.localTerminal')).last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: '配置' }).click();
  // The tests begin on this view, so the hook ends only when its button can be seen.
  await button(label('localWorkspace.addProfile')).waitFor();
});
// Without a program, because its start has failed, there is nothing to stop.
afterAll(() => program?.stop());

const button = (name: string) => page.getByRole('button', { name, exact: true });
const row = (name: string) => page.getByRole('listitem').filter({ hasText: name });
const argument = () => page.getByRole('textbox', { name: '第 1 个启动参数' });
const press = (key: string) => page.keyboard.press(key);

/**
 * A refused call gives an empty list, so a test fails on the profile that it misses.
 */
async function profiles() {
  const list = await page.evaluate(() => window.localTerminal.listProfiles());
  return list.ok ? list.data.profiles : [];
}

test('a shell is added with its arguments, made the default, changed and deleted', async () => {
  await button(label('localWorkspace.addProfile')).click();
  // The spaces around the name are meant: the profile is expected as 'Work' further down.
  await page.getByPlaceholder('日常终端').fill(' Work ');
  const advanced = page.getByRole('button', { name: label('extra.terminal.advancedConfig') });
  await advanced.click();
  await page.getByPlaceholder(label('word.homeFolder')).fill('here');
  // Folds the section again, so that the relative folder 'here' is out of sight when it is
  // refused.
  await advanced.click();
  await button(label('word.save')).click();
  // What is wrong may stand where nobody looks.
  await page.getByText('请输入当前平台的绝对目录').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  // fill waits for a field that can be seen, and nothing here unfolds the section again. This
  // passes only if the refused save has opened it.
  await page.getByPlaceholder(label('word.homeFolder')).fill('/tmp');
  await argument().fill('-l');
  // This second argument stays blank and is not saved: the profile is expected with ['-l'] alone.
  await button(label('localWorkspace.addArgument')).click();
  await press('Enter');
  await row('Work').waitFor();
  expect(await profiles()).toContainEqual(
    expect.objectContaining({ name: 'Work', directory: '/tmp', args: ['-l'], isDefault: false }),
  );

  await row('Work')
    .getByRole('button', { name: label('terminalTheme.setDefault') })
    .click();
  await row('Work').getByText(label('word.default'), { exact: true }).waitFor();
  await row('Work')
    .getByRole('button', { name: label('global.handel1') })
    .click();
  // A saved argument without text is one all the same.
  await argument().fill('');
  await press('Enter');
  // The profiles are read only once the dialog has gone, which is when the change has been taken.
  await page.getByRole('dialog', { name: label('localWorkspace.editProfile') }).waitFor({ state: 'hidden' });
  expect((await profiles()).find(({ name }) => name === 'Work')?.args).toEqual(['']);

  await row('Work')
    .getByRole('button', { name: label('word.delete') })
    .click();
  // The text is that of the question asked for a default profile, which says that another one will
  // be chosen.
  await page
    .getByRole('dialog')
    .filter({ hasText: '将自动选择其他可用' })
    .getByRole('button', { name: label('localWorkspace.deleteProfile') })
    .click();
  await row('Work').waitFor({ state: 'detached' });
});

test('preferences hold as soon as they are changed, and never a number that is out of bounds', async () => {
  const stored = () =>
    page.evaluate(async () => {
      const [files, transfers] = [
        await window.localFile.getState(),
        await window.localTransfer.getPreferences(),
      ];
      // False when either call is refused; the polls that use it then simply ask again.
      return files.ok && transfers.ok && { ...files.data.preferences, ...transfers.data };
    });
  await page.getByRole('radio', { name: label('word.files') }).click();
  await page.getByText(label('localWorkspace.files.preferences.showHidden')).click();
  await page.getByLabel(label('localWorkspace.files.search.depth')).fill('65');
  // Leaving the field is what hands the number over. 65 brings up the message, while 7 is stored.
  await press('Tab');
  await page.getByText(label('localWorkspace.files.search.invalidDepth')).waitFor();
  await page.getByLabel(label('localWorkspace.files.search.depth')).fill('7');
  await press('Tab');
  await expect.poll(stored).toMatchObject({ showHidden: true, searchDepth: 7 });
  expect(await findBarriers(page)).toEqual([]);

  await page.getByRole('radio', { name: label('localWorkspace.transfer.preferences.tab') }).click();
  await page.getByLabel(label('localWorkspace.transfer.fields.policy')).press('Enter');
  await page.getByRole('option', { name: label('word.skip') }).click();
  await expect.poll(stored).toMatchObject({ conflictPolicy: 'skip' });
  await page.getByRole('radio', { name: label('word.files') }).click();
  // The view has been left and opened again, so the field shows what was kept and not what was
  // typed.
  await expect.poll(() => page.getByLabel(label('localWorkspace.files.search.depth')).inputValue()).toBe('7');
});
