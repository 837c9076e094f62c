import { afterAll, beforeAll, expect, test } from 'vitest';
import { CloudService } from '../peers/cloud_service';
import { findBarriers } from './accessibility';
import { type Program, startProgram } from './program';

const CHANGELOG = `
## New
- **Faster** sync, see [the notes](/notes) <img src="none" alt="none" onerror="window.harmed = true">
<form action="/notes"><button>Read on</button></form>
`;

const service = new CloudService();
let program: Program;
beforeAll(async () => {
  service.releases = [
    { version: '9.0.0', createdAt: 1_767_000_000, changelog: CHANGELOG },
    { version: '3.2.0', createdAt: 1_757_000_000, changelog: 'The first one' },
  ];
  program = await startProgram({ env: { KV_TERM_CLOUD: await service.listen() } });
});
afterAll(async () => {
  await program?.stop();
  service.close();
});

test('a newer version is shown with what it changes, and a failed update says why and can be tried again', async () => {
  const { page } = program;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Kelvo账号').click();
  await button('设置').click();
  await page.getByRole('button', { name: '版本更新' }).click();
  await page.getByText('有新版本可用 9.0.0').waitFor();
  // Nothing in a changelog leads the window away.
  await page.getByRole('link', { name: 'the notes' }).click();
  await button('Read on').click();
  await page.getByRole('switch', { name: '更新提醒' }).press('Space');
  await expect
    .poll(() => page.evaluate(() => window.settings.get()))
    .toMatchObject({ data: { system: { updateTips: 1 } } });
  expect(await page.evaluate(() => [location.pathname, 'harmed' in window])).toEqual(['/', false]);
  expect(await findBarriers(page)).toEqual([]);

  await button('立即更新').click();
  const dialog = page.getByRole('dialog', { name: '版本更新' });
  await dialog.getByText('获取更新地址失败').waitFor();
  service.feed = 'http://127.0.0.1:9/';
  await button('重新检查').click();
  // This copy is somebody's working tree.
  await dialog.getByText('当前程序不是安装版本，无法自动更新。').waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'hidden' });
});
