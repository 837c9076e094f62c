import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { findBarriers } from './accessibility';
import { label } from './label';
import { type Program, removeHome, startProgram } from './program';

const home = mkdtempSync(join(tmpdir(), 'kv-restart-'));
let program: Program | undefined;
let page: Page;
afterAll(async () => {
  await program?.stop();
  removeHome(home);
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const passphrase = (name: string) => page.getByPlaceholder(name, { exact: true });

async function choose(setting: string, option: string): Promise<void> {
  await page.getByRole('combobox', { name: new RegExp(`^${setting}`) }).press('Enter');
  await page.getByRole('option', { name: option, exact: true }).click();
}

/** What the controls of the section on screen show. */
const shown = () =>
  page.locator('.setting-row').evaluateAll((rows) =>
    rows.map((row) => {
      const field = row.querySelector('input');
      const isSwitch = field?.getAttribute('role') === 'switch';
      const text = row.querySelector('.el-select__selected-item:not(.el-select__input-wrapper)')?.textContent;
      return isSwitch ? field?.ariaChecked : (text ?? field?.value);
    }),
  );

test('what is set in the settings, and the lock, hold from one start to the next', async () => {
  program = await startProgram({ home });
  page = program.page;
  await button(label('setting.account.user')).click();
  await button(label('global.setting')).click();
  await button(label('setting.theme.title')).click();
  await button(label('setting.theme.dark')).click();
  await choose(label('setting.theme.langSetting'), 'English');
  await page.getByRole('dialog', { name: 'Settings' }).waitFor();

  await button('System').click();
  await choose('Startup page', 'Server home');
  await choose('When the main window is closed', 'Keep running in the tray');
  await choose('File view', 'Grid');
  await page.getByRole('switch', { name: 'Keep sessions alive' }).press('Space');
  const interval = page.getByRole('textbox', { name: 'Keep-alive interval (seconds)' });
  await interval.fill('3601');
  await interval.press('Tab');
  await page.getByText('The SSH keep-alive interval must be a whole number from 1 to 3600 seconds').waitFor();
  await expect.poll(() => interval.inputValue()).toBe('60');
  await choose('Assistant', 'Unfold');
  await choose('File browser', 'Right');
  await page.getByRole('switch', { name: 'Remember last directory' }).press('Space');
  await choose('When a file already exists .* SFTP', 'Replace');
  await choose('When a file already exists .* FTP', 'Skip');
  await interval.fill(' 30 ');
  await page.keyboard.press('Escape');
  await page.getByRole('dialog', { name: 'Settings' }).waitFor({ state: 'hidden' });

  await button('Kv Cloud Account').click();
  await button('Settings').click();
  await button('Security').click();
  // The first time there is nothing yet to lock with.
  const lock = page.getByRole('switch', { name: 'Passphrase' });
  await lock.press('Space');
  await passphrase('Enter new passphrase').fill(' secret ');
  await passphrase('Confirm new passphrase').fill('secret!');
  await button('OK').click();
  await page.getByText('Passphrases do not match').waitFor();
  await passphrase('Confirm new passphrase').fill('secret');
  await button('OK').click();
  await button('Clear passphrase').waitFor();
  await expect.poll(() => lock.isChecked()).toBe(true);
  await lock.press('Space');
  await passphrase('Enter passphrase').fill('wrong');
  await button('OK').click();
  await page.getByText('The password is wrong').waitFor();
  await button('Cancel').click();
  await expect.poll(() => lock.isChecked()).toBe(true);
  await page.keyboard.press('Escape');
  await program.stop();

  program = await startProgram({ home });
  page = program.page;
  const field = page.getByRole('textbox');
  await field.fill('wrong');
  await field.press('Enter');
  await page.getByText('The password is wrong').waitFor();
  expect(await page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark');
  expect(await findBarriers(page)).toEqual([]);
  // Nor does the program behind the page give anything away.
  const readHosts = () => page.evaluate(() => window.terminal.list());
  expect(await readHosts()).toMatchObject({ ok: false, code: 'APP_LOCKED' });
  await field.fill('secret');
  await button('OK').click();
  await page.getByRole('navigation').waitFor();
  expect(await readHosts()).toMatchObject({ ok: true });

  await button('Kv Cloud Account').click();
  await button('Settings').click();
  await button('System').click();
  await expect
    .poll(shown)
    .toEqual([
      'Server home',
      'false',
      'Keep running in the tray',
      'Grid',
      'true',
      '30',
      'false',
      'Unfold',
      'Right',
      'false',
      'Replace',
      'Skip',
    ]);
  expect(await findBarriers(page)).toEqual([]);
});
