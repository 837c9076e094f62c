/*
 * Checks what the system is told about the program: its start at login, the addresses it handles
 * and the addresses it opens. On Linux the login item is a real file in a temporary folder, which
 * the desktop's own validator reads. For the other systems a recorder takes the place of the tool
 * runner, and the tests compare the exact commands, or run the recorded script against fakes.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { afterEach, expect, test, vi } from 'vitest';
import { addressCommand, takeAddresses } from './address_handler';
import { openWithSystem } from './default_programs';
import { renewLoginItem, setLoginItem } from './login_item';
import type { RunTool } from './tools';

const folder = mkdtempSync(join(tmpdir(), 'kv-registration-'));
afterEach(() => {
  vi.unstubAllEnvs();
  // The folder is made once but removed after each test. Without "force", the removal would fail
  // after a test that writes nothing there.
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Every command gets the same answer, whatever it asks.
 */
function recorder(answer = '') {
  const calls: string[][] = [];
  const run: RunTool = async (command, args) => {
    calls.push([command, ...args]);
    return answer;
  };
  return { calls, run };
}

/**
 * The space, the quotes and the Chinese letters in the path make each form of quoting show itself.
 */
const item = {
  name: 'kv-term',
  executable: '/opt/我的 "程序"/kv-term',
  args: [],
  enabled: true,
  hidden: true,
};

test('Linux desktops find the login item in their own form', async () => {
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  const file = join(folder, 'autostart', 'kv-term.desktop');
  await setLoginItem(item, 'linux');
  // Throws if the validator ends with an error status.
  execFileSync('desktop-file-validate', [file]);
  // The file has two backslashes before each inner quote: one escapes the quote within the
  // argument, and the other escapes that backslash within the value.
  expect(readFileSync(file, 'utf8')).toContain('Exec="/opt/我的 \\\\"程序\\\\"/kv-term" --hidden\n');
  await setLoginItem({ ...item, enabled: false }, 'linux');
  // Switching off an item that is already gone must not fail.
  await setLoginItem({ ...item, enabled: false }, 'linux');
  expect(existsSync(file)).toBe(false);
});

test('a login item follows the program to another folder, and one that was taken away or switched off stays so', async () => {
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  const file = join(folder, 'autostart', 'kv-term.desktop');
  const moved = { ...item, executable: '/srv/kv-term', args: ['--data-dir=/srv/my data'] };
  await renewLoginItem(moved, 'linux');
  // Renewing changes only an entry that exists, and never creates one.
  expect(existsSync(file)).toBe(false);
  await setLoginItem(item, 'linux');
  // This line marks the entry as switched off. The renewal must replace the command and keep the
  // mark.
  appendFileSync(file, 'Hidden=true\n');
  await renewLoginItem(moved, 'linux');
  execFileSync('desktop-file-validate', [file]);
  const entry = readFileSync(file, 'utf8');
  expect(entry).toContain('\nExec="/srv/kv-term" "--data-dir=/srv/my data" --hidden\n');
  expect(entry).toContain('\nHidden=true\n');
});

test('macOS replaces the login item', async () => {
  const { calls, run } = recorder();
  await setLoginItem(item, 'darwin', run);
  // The script is the fifth word of the recorded command, and its data the sixth.
  const [tool, , , , script, text] = calls[0] ?? [];
  expect(tool).toBe('/usr/bin/osascript');
  const log: unknown[] = [];
  const present = { delete: () => log.push('deleted') };
  // Stands in for the list of login items: the search finds one item of any name, and both
  // deletions and additions go to the log in their order.
  const loginItems = {
    whose: ({ name }: { name: string }) => [{ ...present, name }],
    push: (one: unknown) => log.push(one),
  };
  const events = { loginItems, LoginItem: (one: unknown) => one };
  // Runs the recorded script itself, with its data in an array, as osascript would pass it.
  runInNewContext(`${script}; run([text])`, { Application: () => events, text });
  expect(log).toEqual(['deleted', { name: 'kv-term', path: item.executable, hidden: true }]);
});

test("Windows keeps login item and address handler in the person's own registry", async () => {
  vi.stubEnv('SystemRoot', 'C:\\Windows');
  // Another program holds the scheme, so the handler has to write its keys.
  const { calls, run } = recorder('    (Default)    REG_SZ    "C:\\other.exe" "%1"');
  const windowsItem = { ...item, executable: 'C:\\kv\\kv-term.exe' };
  await setLoginItem(windowsItem, 'win32', run);
  // The first two words are the running program and its script, and end up in the registered
  // command. The address in third place is replaced by "%1".
  const running = ['C:\\kv\\node.exe', 'C:\\kv\\main.cjs', 'kv://login'];
  const handler = { scheme: 'kv', command: addressCommand('C:\\kv\\kv-term.cmd', 'win32', running) };
  await takeAddresses(handler, 'win32', run);
  // Here the registry already has the wanted command, so a query is all that may happen.
  const known = recorder('    (Default)    REG_SZ    "C:\\kv\\node.exe" "C:\\kv\\main.cjs" "%1"');
  await takeAddresses(handler, 'win32', known.run);
  const reg = 'C:\\Windows\\System32\\reg.exe';
  const runKey = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';
  const command = 'HKCU\\Software\\Classes\\kv\\shell\\open\\command';
  expect(calls).toEqual([
    [reg, 'add', runKey, '/v', 'kv-term', '/d', '"C:\\kv\\kv-term.exe" --hidden', '/f'],
    [reg, 'query', command, '/ve'],
    [reg, 'add', 'HKCU\\Software\\Classes\\kv', '/ve', '/d', 'URL:kv', '/f'],
    [reg, 'add', 'HKCU\\Software\\Classes\\kv', '/v', 'URL Protocol', '/d', '', '/f'],
    [reg, 'add', command, '/ve', '/d', '"C:\\kv\\node.exe" "C:\\kv\\main.cjs" "%1"', '/f'],
  ]);
  expect(known.calls).toEqual([[reg, 'query', command, '/ve']]);
});

test('addresses reach the opener as one argument, and options never do', async () => {
  const { calls, run } = recorder();
  for (const platform of ['linux', 'darwin', 'win32'] as const) {
    await openWithSystem('https://example.invalid/?a=1&calc', platform, run);
    await expect(openWithSystem('--help', platform, run)).rejects.toThrow();
  }
  // The lone surrogate stands for the byte E9, which isn't valid text. It has to reach the opener
  // as %e9, so the name goes out as a file address with its bytes encoded.
  await openWithSystem('/old/caf\udce9', 'linux', run);
  expect(calls).toEqual([
    ['xdg-open', 'https://example.invalid/?a=1&calc'],
    ['open', 'https://example.invalid/?a=1&calc'],
    ['rundll32.exe', 'url.dll,FileProtocolHandler', 'https://example.invalid/?a=1&calc'],
    ['xdg-open', 'file:///old/%63%61%66%e9'],
  ]);
});
