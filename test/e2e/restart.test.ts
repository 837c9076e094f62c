import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { findBarriers } from './accessibility';
import { type Program, removeHome, startProgram } from './program';

const home = mkdtempSync(join(tmpdir(), 'kv-restart-'));
let program: Program | undefined;
afterAll(async () => {
  await program?.stop();
  removeHome(home);
});

test('look, language and lock hold from one start to the next', async () => {
  program = await startProgram({ home });
  let { page } = program;
  const button = (name: string) => page.getByRole('button', { name, exact: true });

  await button('Kelvo账号').click();
  await button('设置').click();
  await button('个性化').click();
  await button('暗黑').click();
  await page.getByRole('combobox', { name: '界面语言' }).press('Enter');
  await page.getByRole('option', { name: 'English' }).click();
  await page.getByRole('dialog', { name: 'Settings' }).waitFor();
  await page.evaluate(async () => {
    await window.account.get();
    await window.account.setPassword('secret');
    await window.account.setStatus(1);
  });
  await page.keyboard.press('Escape');
  await button('Close').click();
  await button('Apply').click();
  expect(await program.ended).toBe(0);
  await program.stop();

  program = await startProgram({ home });
  page = program.page;
  const passphrase = page.getByRole('textbox');
  await passphrase.fill('wrong');
  await passphrase.press('Enter');
  await page.getByText('密码错误').waitFor();
  expect(await page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark');
  expect(await findBarriers(page)).toEqual([]);
  await passphrase.fill('secret');
  await button('OK').click();
  await page.getByRole('navigation').waitFor();
});
