import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBarriers } from './accessibility';
import { type Program, startProgram } from './program';

let program: Program;
let page: Page;

beforeAll(async () => {
  program = await startProgram();
  ({ page } = program);
  await button('本机终端').last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: '配置' }).click();
  await button('添加配置').waitFor();
});
afterAll(() => program?.stop());

const button = (name: string) => page.getByRole('button', { name, exact: true });
const row = (name: string) => page.getByRole('listitem').filter({ hasText: name });
const argument = () => page.getByRole('textbox', { name: '第 1 个启动参数' });
const press = (key: string) => page.keyboard.press(key);

async function profiles() {
  const list = await page.evaluate(() => window.localTerminal.listProfiles());
  return list.ok ? list.data.profiles : [];
}

test('a shell is added with its arguments, made the default, changed and deleted', async () => {
  await button('添加配置').click();
  await page.getByPlaceholder('日常终端').fill(' Work ');
  const advanced = page.getByRole('button', { name: '高级配置' });
  await advanced.click();
  await page.getByPlaceholder('用户主目录').fill('here');
  await advanced.click();
  await button('保存').click();
  // What is wrong may stand where nobody looks.
  await page.getByText('请输入当前平台的绝对目录').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await page.getByPlaceholder('用户主目录').fill('/tmp');
  await argument().fill('-l');
  await button('添加参数').click();
  await press('Enter');
  await row('Work').waitFor();
  expect(await profiles()).toContainEqual(
    expect.objectContaining({ name: 'Work', directory: '/tmp', args: ['-l'], isDefault: false }),
  );

  await row('Work').getByRole('button', { name: '设为默认' }).click();
  await row('Work').getByText('默认', { exact: true }).waitFor();
  await row('Work').getByRole('button', { name: '编辑' }).click();
  // A saved argument without text is one all the same.
  await argument().fill('');
  await press('Enter');
  await page.getByRole('dialog', { name: '编辑配置' }).waitFor({ state: 'hidden' });
  expect((await profiles()).find(({ name }) => name === 'Work')?.args).toEqual(['']);

  await row('Work').getByRole('button', { name: '删除' }).click();
  await page
    .getByRole('dialog')
    .filter({ hasText: '将自动选择其他可用' })
    .getByText('删除', { exact: true })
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
      return files.ok && transfers.ok && { ...files.data.preferences, ...transfers.data };
    });
  await page.getByRole('radio', { name: '文件' }).click();
  await page.getByText('显示隐藏文件').click();
  await page.getByLabel('最大深度').fill('65');
  await press('Tab');
  await page.getByText('请输入 1–64 的整数').waitFor();
  await page.getByLabel('最大深度').fill('7');
  await press('Tab');
  await expect.poll(stored).toMatchObject({ showHidden: true, searchDepth: 7 });
  expect(await findBarriers(page)).toEqual([]);

  await page.getByRole('radio', { name: '传输' }).click();
  await page.getByLabel('默认冲突策略').press('Enter');
  await page.getByRole('option', { name: '跳过' }).click();
  await expect.poll(stored).toMatchObject({ conflictPolicy: 'skip' });
  await page.getByRole('radio', { name: '文件' }).click();
  await expect.poll(() => page.getByLabel('最大深度').inputValue()).toBe('7');
});
