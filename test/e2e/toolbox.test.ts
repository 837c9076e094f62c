import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBarriers } from './accessibility';
import { type Program, startProgram } from './program';

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = program.page;
});
afterAll(() => program.stop());

const button = (name: string) => page.getByRole('button', { name, exact: true }).last();
/** Each test finds its own way, whatever was open before. */
const goTo = (path: string) => page.evaluate((to) => location.replace(`#${to}`), path);
const cells = () => page.getByRole('cell').allInnerTexts();

test('a login and a proxy that are added on the way to a server are kept for others', async () => {
  await goTo('/');
  await button('服务器').click();
  await page.getByPlaceholder('请输入终端名称').fill('web');
  await page.getByPlaceholder('请输入服务器地址').fill('10.0.0.1');
  await page.getByRole('radio', { name: '登录凭证' }).click();
  await page.locator('.el-select').last().click();
  await button('添加登录凭证').click();
  const login = page.getByRole('dialog', { name: '添加登录凭证' });
  await login.getByPlaceholder('请输入凭证名称').fill('deploy');
  await login.getByPlaceholder('请输入用户名').fill('root');
  await login.getByPlaceholder('请输入密码').fill(' secret ');
  await login.getByRole('button', { name: '确认' }).click();
  await page.locator('.el-select').getByText('deploy').waitFor();

  await page.getByRole('button', { name: '高级配置' }).click();
  await page.getByRole('radio', { name: '代理' }).click();
  await button('保存').click();
  await page.locator('.el-form-item__error', { hasText: '请选择代理' }).waitFor();
  await page.locator('.el-select').last().click();
  await button('添加代理').click();
  const proxy = page.getByRole('dialog', { name: '新建代理' });
  await proxy.getByPlaceholder('请输入代理名称').fill('office');
  await proxy.getByPlaceholder('请输入IP或域名地址').fill('10.0.0.9');
  await proxy.getByPlaceholder('请输入端口').fill('65536');
  await proxy.getByRole('button', { name: '确认' }).click();
  await proxy.getByText('端口格式错误').waitFor();
  await proxy.getByRole('radio', { name: 'SOCKS5' }).click();
  await proxy.getByRole('button', { name: '确认' }).click();
  await proxy.waitFor({ state: 'hidden' });
  await page.locator('.el-select').last().click();
  await page.getByRole('option', { name: 'office（SOCKS5 · 10.0.0.9:1080）' }).click();
  expect(await findBarriers(page)).toEqual([]);
  await button('保存').click();
  await page.getByRole('treeitem', { name: 'web' }).waitFor();

  const hosts = await page.evaluate(() => window.terminal.flatList());
  const logins = await page.evaluate(() => window.terminalCredential.list());
  expect(logins).toMatchObject({ data: [{ pass: 'secret' }] });
  const id = logins.ok && logins.data[0]?.id;
  expect(hosts).toMatchObject({ data: [{ au_type: 2, credential_id: id, proxy_type: 1 }] });

  await button('工具箱').click();
  // Away from the button, whose hint stands beside every part of the page.
  await page.mouse.move(800, 800);
  expect(await findBarriers(page)).toEqual([]);
  await button('凭证管理').click();
  await expect.poll(cells).toEqual(['deploy', 'root', '密码验证', expect.stringContaining('编辑')]);
  expect(await findBarriers(page)).toEqual([]);
});

test('a proxy is deleted knowing which AI providers it stops, and none of them goes past it', async () => {
  const saved = () =>
    page.evaluate(async () => {
      const providers = await window.aiProvider.list();
      return providers.ok ? providers.data.find(({ name }) => name === 'abroad')?.proxyType : undefined;
    });
  await page.evaluate(async () => {
    const proxies = await window.proxy.list();
    const proxyId = proxies.ok ? proxies.data[0]?.id : '';
    await window.aiProvider.add({ vendor: 'openai', name: 'abroad', apiKey: 'sk', proxyType: 1, proxyId });
  });
  await button('Kelvo账号').click();
  await button('设置').click();
  await button('代理池').click();
  await page
    .getByRole('row', { name: /office/ })
    .getByRole('button', { name: '删除' })
    .click();
  const question = page.getByRole('dialog', { name: '删除' });
  await question.getByText(/重新选择连接方式：abroad/).waitFor();
  await question.getByRole('button', { name: '确定' }).click();
  await page.getByRole('row', { name: /office/ }).waitFor({ state: 'hidden' });
  expect(await saved()).toBe(1);
  await page.getByRole('dialog', { name: '设置' }).getByRole('button', { name: '关闭弹窗' }).click();
  await goTo('/toolbox');
  await button('AI Agent').click();
  await button('修改服务商「abroad」').click();
  await button('保存并接入').click();
  await page.locator('.el-form-item__error', { hasText: '请选择代理' }).waitFor();
  await button('取消').click();
});

test('commands are grouped, ordered by their handles and renamed in place', async () => {
  await goTo('/toolbox');
  await button('常用命令').click();
  await button('命令').click();
  await page.getByPlaceholder('请输入命令名称').fill('磁盘');
  await page.getByPlaceholder('请输入命令内容').fill('  df -h\n');
  // A key that is held down still reaches the dialog while it closes.
  await page.evaluate(async () => {
    const form = document.querySelector<HTMLFormElement>('[role=dialog] form');
    form?.requestSubmit();
    for (let saved = 0; saved === 0; ) {
      const list = await window.command.list();
      saved = list.ok ? list.data.length : 1;
    }
    form?.requestSubmit();
  });
  await button('分组').click();
  await page.getByPlaceholder('请输入分组名称').fill('系统');
  await page.keyboard.press('Enter');
  const row = (name: string) => page.getByRole('row').filter({ hasText: name });
  await row('系统').getByRole('button', { name: '添加' }).click();
  await page.getByPlaceholder('请输入命令名称').fill('内存');
  await page.getByPlaceholder('请输入命令内容').fill('free -m');
  await button('确认').click();

  const names = () => page.getByRole('cell').locator('span[title]:not(.handle)').allInnerTexts();
  await row('系统').getByRole('button', { name: '系统' }).click();
  await expect.poll(names).toEqual(['磁盘', '系统', '内存']);
  const drag = (name: string, to: string, y: number) =>
    row(name)
      .locator('.handle')
      .dragTo(row(to), { targetPosition: { x: 200, y } });
  // In the middle of a command nothing can be dropped.
  await drag('磁盘', '内存', 16);
  await drag('磁盘', '内存', 28);
  await expect.poll(names).toEqual(['系统', '内存', '磁盘']);
  await drag('系统', '磁盘', 28);
  await drag('磁盘', '系统', 16);
  await expect.poll(names).toEqual(['系统', '磁盘', '内存']);

  await row('内存').locator('.handle').press('ArrowUp');
  await expect.poll(names).toEqual(['系统', '内存', '磁盘']);

  await row('系统').getByRole('button', { name: '编辑' }).click();
  await page.getByPlaceholder('请输入分组名称').fill('维护');
  await page.keyboard.press('Enter');
  await expect.poll(names).toEqual(['维护', '内存', '磁盘']);

  // A group is found by its name, and Enter takes it without saving yet.
  await row('磁盘').getByRole('button', { name: '编辑' }).click();
  await page.locator('.el-cascader input').click();
  await page.keyboard.type('维');
  await page.locator('.el-cascader__suggestion-item', { hasText: '维护' }).waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await button('确认').click();
  const member = { name: '磁盘', value: '  df -h\n' };
  await expect
    .poll(() => page.evaluate(() => window.command.list()))
    .toMatchObject({ data: [{ name: '维护', children: [{ name: '内存' }, member] }] });
  await row('磁盘').getByRole('button', { name: '复制' }).click();
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('  df -h\n');
  expect(await findBarriers(page)).toEqual([]);
});
