/*
 * Starts the program three times on one home folder and checks that what the first run sets is
 * still in force later. The first run changes settings and sets a passphrase; the second starts
 * locked and shows the same settings once unlocked; the third checks where the keyboard goes after
 * unlocking. The helpers act on the shared `page`, which has to be set anew after a restart before
 * they are used again.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { removeFolder } from '../remove_folder';
import { findBarriers } from './accessibility';
import { englishLabel, label } from './label';
import { type Program, startProgram } from './program';

const home = mkdtempSync(join(tmpdir(), 'kv-restart-'));
/** Without a session bus, the desktop has no tray. */
const env = { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' };
let program: Program | undefined;
/**
 * The third start doesn't set this, so that part goes through `program.page` and leaves the
 * helpers alone.
 */
let page: Page;
afterAll(async () => {
  // The program stops first, so that it can't write into the folder during its removal. If the
  // first start fails, `program` is still undefined.
  await program?.stop();
  removeFolder(home);
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const passphrase = (name: string) => page.getByPlaceholder(name, { exact: true });

/**
 * `setting` becomes a regular expression held only at the start, so a caller can pass a pattern to
 * tell two similar settings apart.
 */
async function choose(setting: string, option: string): Promise<void> {
  await page.getByRole('combobox', { name: new RegExp(`^${setting}`) }).press('Enter');
  await page.getByRole('option', { name: option, exact: true }).click();
  // The next list may have an option of the same name.
  await expect.poll(() => page.getByRole('option').count()).toBe(0);
}

/** What the controls of the section on screen show. */
const shown = () =>
  page.locator('.setting-row').evaluateAll((rows) =>
    rows.map((row) => {
      const field = row.querySelector('input');
      // A switch is an input as well, but its state is in `aria-checked`, as the text 'true' or
      // 'false'.
      const isSwitch = field?.getAttribute('role') === 'switch';
      const text = row.querySelector('.el-select__selected-item:not(.el-select__input-wrapper)')?.textContent;
      // A plain field has no selected text and falls through to its value, as the interval does
      // with '30'.
      return isSwitch ? field?.ariaChecked : (text ?? field?.value);
    }),
  );

test('what is set in the settings, and the lock, hold from one start to the next', async () => {
  program = await startProgram({ home, env });
  page = program.page;
  await button(label('setting.account.user')).click();
  await button(label('word.settings')).click();
  await button(label('setting.theme.title')).click();
  await button(label('setting.theme.dark')).click();
  await choose(label('setting.theme.langSetting'), englishLabel('extra.language.english'));
  // The dialog's English name shows that the language has changed, so the English labels below can
  // be found.
  await page.getByRole('dialog', { name: englishLabel('word.settings') }).waitFor();

  await button(englishLabel('setting.system.title')).click();
  await choose(englishLabel('setting.startupPage.title'), englishLabel('setting.startupPage.remote'));
  await choose(englishLabel('setting.system.handelCol2'), englishLabel('layout.minimise'));
  await choose(englishLabel('setting.system.handelCol3'), englishLabel('word.icons'));
  await page.getByRole('switch', { name: englishLabel('setting.system.heartbeat') }).press('Space');
  const interval = page.getByRole('textbox', { name: englishLabel('setting.system.sshBeattim') });
  await interval.fill('3601');
  await interval.press('Tab');
  await page.getByText('The SSH keep-alive interval must be a whole number from 1 to 3600 seconds').waitFor();
  await expect.poll(() => interval.inputValue()).toBe('60');
  await choose(englishLabel('terminal.monitor.Monitor'), englishLabel('setting.system.monitorOpen'));
  await choose(englishLabel('setting.system.terminalSftpLayout'), englishLabel('word.right'));
  await page.getByRole('switch', { name: englishLabel('setting.system.rememberLastDir') }).press('Space');
  await choose(`${englishLabel('setting.system.overlayFile')} .*SFTP`, englishLabel('word.replace'));
  // Both settings begin with the same label. `[^S]FTP` wants a character other than S before FTP,
  // so ' FTP' matches and 'SFTP' doesn't.
  await choose(`${englishLabel('setting.system.overlayFile')} .*[^S]FTP`, englishLabel('word.skip'));
  // No Tab this time: Escape closes the dialog straight from the field, and the entry must still
  // be kept, without its spaces, as the '30' after the restart shows.
  await interval.fill(' 30 ');
  await page.keyboard.press('Escape');
  await page.getByRole('dialog', { name: englishLabel('word.settings') }).waitFor({ state: 'hidden' });

  await button(englishLabel('setting.account.user')).click();
  await button(englishLabel('word.settings')).click();
  await button(englishLabel('setting.settings.title')).click();
  // The first time there is nothing yet to lock with.
  const lock = page.getByRole('switch', { name: englishLabel('word.passphrase') });
  await lock.press('Space');
  // The spaces around the passphrase don't count: 'secret!' is refused as different, while
  // 'secret' is accepted against ' secret ' and later unlocks the program.
  await passphrase(englishLabel('setting.settings.model.from.ploList.newPassword')).fill(' secret ');
  await passphrase(englishLabel('setting.settings.model.from.ploList.confirmPassword')).fill('secret!');
  await button(englishLabel('word.ok')).click();
  await page.getByText(englishLabel('setting.settings.model.from.rules.newPassword')).waitFor();
  await passphrase(englishLabel('setting.settings.model.from.ploList.confirmPassword')).fill('secret');
  await button(englishLabel('word.ok')).click();
  await button(englishLabel('global.clearPassword')).waitFor();
  await expect.poll(() => lock.isChecked()).toBe(true);
  // Switching the lock off asks for the passphrase, so a wrong one followed by cancel has to leave
  // it on.
  await lock.press('Space');
  await passphrase(englishLabel('word.enterPassphrase')).fill('wrong');
  await button(englishLabel('word.ok')).click();
  await page.getByText('The passphrase is wrong').waitFor();
  await button(englishLabel('word.cancel')).click();
  await expect.poll(() => lock.isChecked()).toBe(true);
  await page.keyboard.press('Escape');
  await program.stop();

  program = await startProgram({ home, env });
  page = program.page;
  const field = page.getByRole('textbox');
  await field.fill('wrong');
  await field.press('Enter');
  await page.getByText('The passphrase is wrong').waitFor();
  expect(await page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark');
  expect(await findBarriers(page)).toEqual([]);
  // Nor does the program behind the page give anything away.
  const readHosts = () => page.evaluate(() => window.terminal.list());
  expect(await readHosts()).toMatchObject({ ok: false, code: 'APP_LOCKED' });
  await field.fill('secret');
  await button(englishLabel('exitTips.unlock')).click();
  await page.getByRole('navigation').waitFor();
  expect(await readHosts()).toMatchObject({ ok: true });

  await button(englishLabel('setting.account.user')).click();
  await button(englishLabel('word.settings')).click();
  await button(englishLabel('setting.system.title')).click();
  // One entry for each row, top to bottom, including rows the test hasn't touched, so a new or
  // moved row changes this list.
  await expect
    .poll(shown)
    .toEqual([
      englishLabel('setting.startupPage.remote'),
      'false',
      englishLabel('layout.minimise'),
      englishLabel('word.icons'),
      'true',
      '30',
      'false',
      englishLabel('setting.system.monitorOpen'),
      englishLabel('word.right'),
      'false',
      englishLabel('word.replace'),
      englishLabel('word.skip'),
    ]);
  expect(await findBarriers(page)).toEqual([]);

  // Whoever starts with a terminal types into it right after the passphrase.
  await page.evaluate(() => window.settings.setStartupPage('local'));
  await program.stop();
  program = await startProgram({ home, env });
  await program.page.locator('input[type=password]').fill('secret');
  await program.page.keyboard.press('Enter');
  // xterm.js takes keystrokes through this textarea but keeps it out of sight, so the wait is for
  // a focused element that is attached, not visible.
  await program.page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' });
});
