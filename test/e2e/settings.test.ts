/*
 * Starts the whole program on a data folder of its own for each test and looks at what becomes of
 * saved settings and passwords when it is killed, finds a damaged document or is locked. Starting
 * again with the same `home` goes on with the same data, which is how the tests look across
 * restarts. The display is opened once and serves every start.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { removeFolder } from '../remove_folder';
import { label } from './label';
import { type Display, openDisplay, type Program, startProgram } from './program';

let display: Display;
beforeAll(async () => {
  display = await openDisplay();
});
afterAll(() => display.close());

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'kv-settings-'));
});
// Each test stops its programs itself, so nothing should still write to the folder when it goes.
afterEach(() => removeFolder(home));

/** Changes one setting after another until the program is killed; gives the last value that it confirmed. */
async function killWhileChanging(program: Program, from: number): Promise<number> {
  let confirmed = from;
  // Carries each confirmed value out of the page into this process, where it outlasts the kill.
  await program.page.exposeFunction('confirm', (value: number) => {
    confirmed = value;
  });
  // The loop is started but not awaited: it has no end, and `evaluate` would never return.
  await program.page.evaluate((from) => {
    const { confirm } = window as unknown as { confirm(value: number): void };
    void (async () => {
      for (let value = from + 1; ; value++) {
        // Each change waits for its answer, so at any moment at most one is under way without
        // being confirmed.
        const answer = await window.settings.setTerminalKeepAliveInterval(value);
        if (answer.ok) confirm(value);
      }
    })();
  }, from);
  // At least one change must be confirmed first, or the kill would prove nothing.
  await expect.poll(() => confirmed).toBeGreaterThan(from);
  // A random moment within 200 ms lets the kill meet different stages of saving.
  await new Promise((wait) => setTimeout(wait, Math.random() * 200));
  await program.stop();
  // Read only after the stop, since confirmations may come in until then.
  return confirmed;
}

test('a program killed in the middle of its changes has lost none that it confirmed', async () => {
  // Each round goes on from what the file held after the last kill, so the values only rise: 61,
  // 62 and so on in the first round.
  let last = 60;
  for (let kills = 0; kills < 3; kills++) {
    const confirmed = await killWhileChanging(await startProgram({ home, display }), last);
    const { app } = JSON.parse(readFileSync(join(home, 'data/config.json'), 'utf8'));
    last = app.terminal.keepAlive.interval;
    // The file may be ahead, as a value can be saved without its answer getting through. With 75
    // confirmed, 75 or 76 is fine and 74 is a loss.
    expect(last).toBeGreaterThanOrEqual(confirmed);
  }
});

test('a damaged document of the device costs only its own settings, and keeps its every byte', async () => {
  const file = join(home, 'data/device-state.json');
  // Breaks off after a key, so it can not be parsed, although the start page before the break
  // looks whole.
  const damaged = '{"startupPage":"local","localTerminal":{"deviceId":';
  mkdirSync(join(home, 'data'));
  writeFileSync(file, damaged);
  const program = await startProgram({ home, display });
  // The calls run one after another in the order written, so `all` already sees the language set
  // before it.
  const answers = await program.page.evaluate(async () => {
    const { settings } = window;
    // The cast allows an argument that the type forbids.
    const getTerminalTheme = settings.getTerminalTheme as (...args: unknown[]) => Promise<unknown>;
    return {
      page: await settings.getStartupPage(),
      savedPage: await settings.setStartupPage('remote'),
      theme: await settings.getTerminalTheme(),
      // An argument without a value is one too many all the same.
      strict: await getTerminalTheme(undefined),
      language: await settings.setLanguage('en-US'),
      fonts: await settings.getSystemFonts(),
      all: await settings.get(),
    };
  });
  await program.stop();
  expect(answers).toMatchObject({
    page: { ok: false, code: 'STARTUP_STATE_INVALID' },
    savedPage: { ok: false, code: 'STARTUP_STATE_INVALID' },
    theme: { ok: false, code: 'TERMINAL_THEME_READ_FAILED' },
    strict: { ok: false, code: 'TERMINAL_THEME_INVALID' },
    language: { ok: true },
    fonts: { ok: true, data: expect.arrayContaining([expect.any(String)]) },
    all: { ok: true, data: { ui: { language: 'en-US' }, runtime: { platform: 'linux' } } },
  });
  // Compared after the refused `setStartupPage` and after the stop, either of which could have
  // written the file anew.
  expect(readFileSync(file, 'utf8')).toBe(damaged);
});

test('a locked program gives its passwords to whoever knows the passphrase, and to nobody else', async () => {
  // Replaced at each restart; the helpers below read the variable when called and so reach the
  // program that runs now.
  let program = await startProgram({ home, display });
  const button = (name: string) => program.page.getByRole('button', { name, exact: true });
  const passphrase = () => program.page.locator('.is-focus input[type=password]');
  // Gives the password, or the message of the error when the program refuses, so one comparison
  // covers both.
  const readPassword = () =>
    program.page.evaluate(async () => {
      const host = await window.terminal.get('web');
      return host.ok ? host.data.pass : host.error;
    });
  // Reads past the program straight from its database, without writing to it. `pluck` gives the
  // bare value of the column instead of a row, and the table holds just the one host.
  const storedPassword = () => {
    const database = new Sqlite(join(home, 'data/db/app.db'), { readonly: true });
    const stored = database.prepare('SELECT pass FROM terminals').pluck().get();
    database.close();
    return stored;
  };
  try {
    await program.page.evaluate(async () => {
      const way = { host: 'web', port: 22, osType: 0, proxyType: 0 };
      await window.terminal.add({ name: 'web', ...way, auType: 0, user: 'root', pass: 'secret' }, 'web');
    });
    await button(label('setting.account.user')).click();
    await button(label('word.settings')).first().click();
    await button(label('setting.settings.title')).click();
    const lock = program.page.getByRole('switch', { name: label('word.passphrase') });
    // Who sets one means to be protected by it.
    await button(label('word.setUp')).last().click();
    await program.page
      .getByPlaceholder(label('setting.settings.model.from.ploList.newPassword'))
      .fill('passphrase');
    await program.page
      .getByPlaceholder(label('setting.settings.model.from.ploList.confirmPassword'))
      .fill('passphrase');
    await program.page.keyboard.press('Enter');
    // The form closes once the passphrase is taken; looking at the switch earlier could meet the
    // old state.
    await program.page
      .getByPlaceholder(label('setting.settings.model.from.ploList.newPassword'))
      .waitFor({ state: 'hidden' });
    await button(label('global.clearPassword')).waitFor();
    expect(await lock.isChecked()).toBe(true);
    // What every copy of the program can read is one piece shorter.
    expect(storedPassword()).toMatch(/^\w+:\w+:\w+$/);

    await program.stop();
    program = await startProgram({ home, display });
    await passphrase().fill('passphrase');
    // The passphrase is typed but not yet sent, and that alone must open nothing.
    expect(await readPassword()).toBe('程序已锁定');
    await program.page.keyboard.press('Enter');
    // Asked repeatedly, as unlocking takes a moment after Enter.
    await expect.poll(readPassword).toBe('secret');

    // A reload locks the program again, though the passphrase was given before it.
    await program.page.reload();
    await passphrase().waitFor();
    await program.stop();
    program = await startProgram({ home, display });
    await button(label('exitTips.forgotten')).click();
    await button(label('exitTips.goOnWithout')).click();
    await button(label('setting.account.user')).waitFor();
    // Whoever goes on without the passphrase gets into the program, but not to the password saved
    // before.
    expect(await readPassword()).toBe('');
  } finally {
    // Stops whichever program is the current one, also when an expectation above has failed.
    await program.stop();
  }
});
