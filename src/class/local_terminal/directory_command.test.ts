/*
 * Checks the line that sends a shell to a folder, from two sides. Where a POSIX shell is
 * installed, the line is piped into it and the shell reports where it ended up; the forms for the
 * command prompt and PowerShell are only compared as text. The remaining tests cover refusals, the
 * length limit, the lookup of the real folder and cancellation. They share one temporary folder,
 * which also serves as the working folder of the shells, so a stray command would leave its traces
 * there.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { textOfBytes } from '../../common/byte_names';
import type { LocalPlatform, LocalShell } from '../../types/local_profile';
import { buildLocalDirectoryCommand, prepareLocalDirectoryCommand } from './directory_command';

const shellOf = (shell: LocalShell, platform: LocalPlatform, executable: string) => ({
  shell,
  platform,
  executable,
});
const bash = shellOf('posix', 'linux', '/bin/bash');
/**
 * The upper-case name and the forward slashes are deliberate input: this must still count as a
 * command prompt.
 */
const cmd = shellOf('cmd', 'win32', 'C:/Windows/System32/CMD.EXE');
const powershell = shellOf('powershell', 'win32', 'C:\\Program Files\\PowerShell\\7\\pwsh.exe');

let folder = '';
beforeAll(() => {
  // Resolved at once, because the temporary folder may itself lie behind a symbolic link, while
  // `pwd -P` and the prepared command give the real path.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-cd-')));
});
afterAll(() => rmSync(folder, { recursive: true }));

test('a real shell takes any name for a name', () => {
  const evil = join(folder, '-中文 \' " $HOME $(touch a) `touch b`; touch c & %PATH% ! \\x41');
  mkdirSync(evil);
  // Shells that this machine doesn't have are left out.
  const shells = ['sh', 'bash', 'dash', 'zsh'].map((name) => `/bin/${name}`).filter(existsSync);
  for (const executable of shells) {
    const command = buildLocalDirectoryCommand(shellOf('posix', 'linux', executable), evil);
    // The command ends with a return, as if typed. Here the shell reads its lines from a pipe,
    // where only a newline ends them.
    const input = `${command.replace(/\r$/, '\n')}pwd -P\n`;
    expect(execFileSync(executable, { cwd: folder, input, encoding: 'utf8' }), executable).toBe(`${evil}\n`);
  }
  // If the shell had run a part of the name, `touch` would have left one of these files in its
  // working folder.
  for (const name of ['a', 'b', 'c']) expect(existsSync(join(folder, name))).toBe(false);
});

test('a real shell goes to a folder from an older system, whatever else is in its name', async () => {
  // "配置" in GBK.
  const name = Buffer.concat([Buffer.from("% ! ' \\ $(touch a) "), Buffer.from('c5e4d6c3', 'hex')]);
  // The path is built as bytes, because the last four aren't valid UTF-8 and a string would not
  // keep them. The command therefore takes the `printf` form, where byte c5 becomes \305 and "%"
  // becomes \045, so that `printf` doesn't read it as a format.
  const old = Buffer.concat([Buffer.from(`${folder}/`), name]);
  mkdirSync(old);
  const { signal } = new AbortController();
  for (const executable of ['sh', 'bash', 'dash', 'zsh'].map((shell) => `/bin/${shell}`).filter(existsSync)) {
    const shell = shellOf('posix', 'linux', executable);
    const command = await prepareLocalDirectoryCommand(shell, textOfBytes(old), signal);
    const input = `${command.replace(/\r$/, '\n')}pwd -P\n`;
    // Without an encoding the output stays a buffer, so the comparison is byte for byte;
    // `subarray` cuts off the newline of `pwd`.
    expect(execFileSync(executable, { cwd: folder, input }).subarray(0, -1), executable).toEqual(old);
  }
  expect(existsSync(join(folder, 'a'))).toBe(false);
});

test('each kind of shell gets its own form', () => {
  const zsh = shellOf('posix', 'darwin', '/bin/zsh');
  // A quote in the name closes the quoted text, follows as an escaped quote and opens the text
  // again. The last quote of all is the closing one.
  expect(buildLocalDirectoryCommand(zsh, "/tmp/中文 '")).toBe("builtin cd '/tmp/中文 '\\'''\r");
  expect(buildLocalDirectoryCommand(cmd, "C:\\a & (b) ^ '中'")).toBe('cd /d "C:\\a & (b) ^ \'中\'"\r');

  const directory = 'C:\\“a” `$(b)` %c% !';
  const command = buildLocalDirectoryCommand(powershell, directory);
  // Only printable ASCII may appear, so the typographic quotes of the name can't reach PowerShell
  // unencoded.
  expect(command).toMatch(/^Microsoft\.PowerShell\.Management\\Set-Location -LiteralPath [ -~]+\r$/);
  const encoded = /FromBase64String\('([^']+)'\)\)\)\r$/.exec(command)?.[1] ?? '';
  expect(Buffer.from(encoded, 'base64').toString('utf16le')).toBe(directory);
});

// The order of the checks shows in the two WSL rows: a control character is refused before the
// kind of shell is looked at. The "custom" row is refused although its program is bash. The last
// row has only 21,901 characters, but each "中" takes 3 bytes, which makes 65,700 and exceeds
// 65,536.
test.each([
  [bash, '/tmp/a\nb', 'LOCAL_PATH_INVALID'],
  [shellOf('wsl', 'win32', 'C:\\Windows\\System32\\wsl.exe'), 'C:\\a\x1b', 'LOCAL_PATH_INVALID'],
  [shellOf('wsl', 'win32', 'C:\\Windows\\System32\\wsl.exe'), 'C:\\a', 'LOCAL_DIRECTORY_CHANGE_UNSUPPORTED'],
  [shellOf('custom', 'linux', '/bin/bash'), '/tmp', 'LOCAL_DIRECTORY_CHANGE_UNSUPPORTED'],
  [shellOf('posix', 'linux', '/usr/bin/fish'), '/tmp', 'LOCAL_DIRECTORY_CHANGE_UNSUPPORTED'],
  [cmd, 'C:\\%TEMP%', 'LOCAL_DIRECTORY_CHANGE_UNSUPPORTED'],
  [cmd, 'C:\\a!b', 'LOCAL_DIRECTORY_CHANGE_UNSUPPORTED'],
  [cmd, '\\\\server\\share', 'LOCAL_DIRECTORY_CHANGE_UNSUPPORTED'],
  // "cd /d ", two quotes and the return take nine of the 8191.
  [cmd, `C:\\${'a'.repeat(8180)}`, 'LOCAL_PATH_INVALID'],
  [bash, `/${'中'.repeat(21_900)}`, 'LOCAL_PATH_INVALID'],
])('%o refuses %.20j', (shell, directory, code) => {
  expect(() => buildLocalDirectoryCommand(shell, directory)).toThrow(code);
});

test('a command prompt takes a line of exactly its limit', () => {
  // The name has 3 + 8179 characters; with the 8 of `cd /d ""` that makes 8190, just under the
  // limit, and the return is the 8191st.
  expect(buildLocalDirectoryCommand(cmd, `C:\\${'a'.repeat(8179)}`)).toHaveLength(8191);
});

test('the shell is sent to the real folder, and to nothing else', async () => {
  const caller = new AbortController().signal;
  mkdirSync(join(folder, 'real'));
  symlinkSync('real', join(folder, 'link'));
  writeFileSync(join(folder, 'file'), '');
  const prepare = (name: string) => prepareLocalDirectoryCommand(bash, join(folder, name), caller);
  expect(await prepare('link')).toBe(`command cd '${join(folder, 'real')}'\r`);
  await expect(prepare('file')).rejects.toMatchObject({ code: 'LOCAL_PATH_INVALID' });
  // "file" can be resolved and fails the folder check, while "file/below" already fails on being
  // resolved. Both must give the same code.
  await expect(prepare('file/below')).rejects.toMatchObject({ code: 'LOCAL_PATH_INVALID' });
  const missing = prepare('missing');
  await expect(missing).rejects.toMatchObject({ code: 'LOCAL_FILE_NOT_FOUND' });
  // A relative name is refused as a path, not reported as missing like the one before.
  await expect(prepareLocalDirectoryCommand(bash, basename(folder), caller)).rejects.toMatchObject({
    code: 'LOCAL_PATH_INVALID',
  });
});

test('a caller that has gone gets its own error, and no command', async () => {
  const page = new AbortController();
  const command = prepareLocalDirectoryCommand(bash, folder, page.signal);
  // Aborted while the lookup is still under way. The caller's own reason must come out, not a
  // `LocalError` made from it.
  page.abort(new Error('gone'));
  await expect(command).rejects.toThrow('gone');
});
