/*
 * Starts the program as a child process and checks what carries over between runs or comes in from
 * outside: the page's storage, the choice of a browser, and a sign-in address handed over by the
 * desktop. The tests share one display and one home folder, so what an earlier run has saved is
 * there for a later one. A run must have ended before the next begins, which quit sees to by
 * waiting for the exit.
 */
import { execFile, spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { CloudService } from '../peers/cloud_service';
import { removeFolder } from '../remove_folder';
import { label } from './label';
import { type Display, openDisplay, type Program, startProgram } from './program';

const run = promisify(execFile);

let display: Display;
let home: string;
beforeAll(async () => {
  display = await openDisplay();
  home = mkdtempSync(join(tmpdir(), 'kv-start-'));
});
afterAll(() => {
  display.close();
  removeFolder(home);
});

/**
 * Code 0 means the program handled the signal and closed down in order; death by the signal itself
 * would fail here.
 */
async function quit(program: Program): Promise<void> {
  program.process.kill('SIGTERM');
  expect(await program.ended).toBe(0);
}

test('the page keeps its storage, and survives the loss of its port', async () => {
  const first = await startProgram({ home, display });
  await first.page.evaluate(() => localStorage.setItem('kept', 'yes'));
  const address = new URL(first.page.url());
  await quit(first);

  const second = await startProgram({ home, display });
  expect(new URL(second.page.url()).port).toBe(address.port);
  expect(await second.page.evaluate(() => localStorage.getItem('kept'))).toBe('yes');
  await quit(second);

  // A foreign server now holds the port of the first two runs, so the third has to take another
  // one and its page must still reach the program.
  const stranger = createServer((_, response) => response.end('a stranger'));
  await new Promise<void>((done) => stranger.listen(Number(address.port), '127.0.0.1', done));
  const third = await startProgram({ home, display });
  expect(new URL(third.page.url()).port).not.toBe(address.port);
  expect(await third.page.evaluate(() => window.settings.get())).toMatchObject({ ok: true });
  stranger.close();
  await quit(third);
});

test('a browser that ends without a window gives way to the next one', async () => {
  const tools = join(home, 'browsers');
  mkdirSync(tools);
  // PATH holds nothing but this folder: chromium is found there and exits with 1, while the
  // working browser is behind the second name.
  writeFileSync(join(tools, 'chromium'), '#!/bin/sh\nexit 1\n', { mode: 0o755 });
  symlinkSync('/usr/bin/chromium', join(tools, 'microsoft-edge'));
  // The shell in the first terminal is looked for elsewhere.
  for (const name of ['readlink', 'mv', 'mkfifo', 'ps']) symlinkSync(`/usr/bin/${name}`, join(tools, name));
  const program = await startProgram({ home: join(home, 'other'), display, env: { PATH: tools } });
  expect(program.output()).toContain('浏览器没有打开窗口就退出了。');
  await quit(program);
});

test('a finished sign-in comes back through the desktop entry, and no key that is typed on says yes to it', async () => {
  const service = new CloudService();
  const program = await startProgram({ home, display, env: { KV_TERM_CLOUD: await service.listen() } });
  const { page } = program;
  const entry = join(home, '.local/share/applications/kv-term.desktop');
  const launcher = resolve(import.meta.dirname, '../../bin/kv-term');
  // Until the entry exists the poll gets false, which fails toContain and is tried again.
  for (const line of ['MimeType=x-scheme-handler/kv;', `Exec="${launcher}" %u`])
    await expect.poll(() => existsSync(entry) && readFileSync(entry, 'utf8')).toContain(line);
  await run('desktop-file-validate', [entry]);

  const open = (address: string) =>
    run(launcher, [`--data-dir=${program.dataDir}`, address], {
      env: { ...process.env, HOME: home, DISPLAY: display.name },
    });
  const account = () => page.evaluate(() => window.cloud.userInfo());
  const button = (name: string) =>
    page
      .getByRole('dialog', { name: label('setting.account.loginOffer.title') })
      .getByRole('button', { name });
  const terminal = page.locator('.local-terminal-pane');
  await terminal.waitFor();
  // The window's id is taken while it has the focus, as the other program's window has it later.
  const own = await display.run('xdotool', 'getwindowfocus');
  // Somebody types in another program.
  const other = spawn('yad', ['--entry', '--title=other'], {
    env: { ...process.env, DISPLAY: display.name },
  });
  const focused = () => display.run('xdotool', 'getwindowfocus', 'getwindowname').catch(() => '');
  await expect.poll(focused).toBe('other');
  await open('kv://login?code=unasked');
  await page.getByText('unasked@example.com').waitFor();
  // The window may ask for attention, but the one being typed in keeps the focus.
  await expect.poll(() => display.run('xprop', '-id', own, '_NET_WM_STATE')).toContain('ATTENTION');
  expect(await focused()).toBe('other');
  other.kill();
  await expect.poll(focused).toBe('Kelvo终端');
  await button(label('word.cancel')).click();
  await terminal.click();
  // The sum is cut in two by the arriving offer. Only if both halves reach the shell does it print
  // 42, and the Enter, Tab and Space behind them would press a button that had taken the focus.
  await page.keyboard.type('echo $((40');
  await open('kv://login?code=stranger');
  await page.getByText('stranger@example.com').waitFor();
  await page.keyboard.type(' + 2))\n\t \n');
  await terminal.getByText('42', { exact: true }).waitFor();
  // The stranger's offer is still unanswered here. Cancelling it brings up the one for ada, which
  // signs nobody in until its own button is clicked.
  await open('kv://login?code=ada');
  await button(label('word.cancel')).click();
  await page.getByText('ada@example.com').waitFor();
  expect(await account()).toMatchObject({ ok: false });
  await button(label('word.signIn')).click();
  await expect.poll(account).toMatchObject({ data: { mail: 'ada@example.com' } });
  await quit(program);
  service.close();
});
