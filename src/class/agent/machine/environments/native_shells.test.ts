/*
 * Checks how native shells are found, fingerprinted and verified again later, mostly against small
 * files in a temporary folder instead of real shells. The folder is made anew before each test,
 * and the helpers build their paths from it. Discovery yields a record, and the tests then alter
 * the disk and hand the old record to the asynchronous and the immediate check, which must fail
 * with the same code. For Windows, a substitute file system maps drive C onto the folder.
 */
import { createHash } from 'node:crypto';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { requireLocalPlatform } from '../../../../local/checks';
import {
  assertNativeShell,
  discoverNativeShells,
  localAgentShellFingerprint,
  type ShellFileSystem,
  type ShellMachine,
  verifyLocalAgentNativeEnvironment,
} from './native_shells';

let folder = '';
beforeEach(() => {
  // The real path is needed because the system's temporary folder may itself be a link. Expected
  // paths are compared with this one, and `realpathNow` cuts off exactly its length.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-shells-')));
  mkdirSync(join(folder, 'bin'));
  put('bin/sh', 'exit 1');
});
afterEach(() => {
  // Without this, the Windows folders stubbed in one test would still be set in the next.
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

function put(name: string, content = ''): void {
  // The mode counts only when the file is created. Writing to an existing file changes its content
  // and keeps its mode.
  mkdirSync(dirname(join(folder, name)), { recursive: true });
  writeFileSync(join(folder, name), content, { mode: 0o755 });
}

const caller = new AbortController().signal;
const candidate = (family: 'bash' | 'sh') => ({
  label: family,
  family,
  executable: join(folder, 'bin', family),
  trustedRoot: join(folder, 'bin'),
});
const pathTimeoutMs = 20_000;
const machine: ShellMachine = {
  platform: 'linux',
  pathTimeoutMs,
  // A function, since `folder` is still empty when this object is built. Only `sh` is created
  // before each test, so `bash` stands for a shell that isn't installed.
  candidates: () => [candidate('bash'), candidate('sh')],
};
const discover = (changes: Partial<ShellMachine> = {}) =>
  discoverNativeShells({ ...machine, ...changes }, caller);

async function discoverOne(changes: Partial<ShellMachine> = {}) {
  const [shell, ...others] = await discover(changes);
  if (!shell || others.length > 0) throw new Error('not one shell');
  return shell;
}

test.skipIf(process.platform === 'win32')('finds the shells of this very machine', async () => {
  // With no candidates or file system given, discovery uses its own.
  const here: ShellMachine = { platform: requireLocalPlatform(process.platform), pathTimeoutMs };
  const found = await discoverNativeShells(here, caller);
  const shell = found.find(({ executable }) => executable === '/bin/sh');
  if (!shell) throw new Error('no sh');
  expect(() => assertNativeShell(shell, here)).not.toThrow();
  await verifyLocalAgentNativeEnvironment(shell, here, caller);
});

test('a missing shell is passed over, and a changed one keeps its identity', async () => {
  const shell = await discoverOne();
  expect(shell).toEqual({
    environmentKind: 'native',
    distribution: null,
    shellFamily: 'sh',
    shellLabel: 'sh',
    executable: join(folder, 'bin/sh'),
    identity: join(folder, 'bin/sh'),
    fingerprint: expect.stringMatching(/^[0-9a-f]{64}$/),
  });
  const verify = () => verifyLocalAgentNativeEnvironment(shell, machine, caller);
  await verify();

  // The content grows from 6 to 11 bytes, so the fingerprint differs even where the clock of the
  // disk is too coarse to show a new time.
  put('bin/sh', 'another one');
  const { fingerprint, ...same } = await discoverOne();
  expect(shell).toMatchObject(same);
  expect(fingerprint).not.toBe(shell.fingerprint);
  await expect(verify()).rejects.toThrow('LOCAL_AGENT_ENVIRONMENT_CHANGED');
  expect(() => assertNativeShell(shell, machine)).toThrow('LOCAL_AGENT_ENVIRONMENT_CHANGED');

  rmSync(join(folder, 'bin/sh'));
  expect(await discover()).toEqual([]);
  await expect(verify()).rejects.toThrow('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
  expect(() => assertNativeShell(shell, machine)).toThrow('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
});

test('a shell that is there and cannot be trusted fails the search', async () => {
  const shell = await discoverOne();
  put('elsewhere');
  // The link leads from `bin` to `elsewhere` beside it, which is outside the trusted root. The
  // whole search fails, although `sh` is still fine.
  symlinkSync('../elsewhere', join(folder, 'bin/bash'));
  await expect(discover()).rejects.toThrow('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
  // With the link gone, only the missing execute permission of `sh` can cause the next failure.
  rmSync(join(folder, 'bin/bash'));
  chmodSync(join(folder, 'bin/sh'), 0o644);
  await expect(discover()).rejects.toThrow('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');

  // A record may name any file; only those that are looked for are looked at.
  const elsewhere = { ...shell, executable: join(folder, 'elsewhere') };
  await expect(verifyLocalAgentNativeEnvironment(elsewhere, machine, caller)).rejects.toThrow('UNAVAILABLE');
  // `sh` still can't be executed here, which alone would give the other code. So the number of
  // candidates has to be refused first.
  const many = () => Array.from({ length: 33 }, () => candidate('sh'));
  await expect(discover({ candidates: many })).rejects.toThrow('LOCAL_AGENT_LIMIT_EXCEEDED');
});

/** The folder passes for drive C, whose names are stored in small letters. */
const host = (path: string) => join(folder, path.slice(3).replaceAll('\\', '/').toLowerCase());
/**
 * Turns a real path back into one on drive C: `<folder>/windows/system32/cmd.exe` becomes
 * `C:\windows\system32\cmd.exe`.
 */
const realpathNow = (path: string) =>
  `C:${realpathSync(host(path)).slice(folder.length).replaceAll('/', '\\')}`;
const drive: ShellFileSystem = {
  realpath: async (path) => realpathNow(path),
  stat: (path) => stat(host(path)),
  access: (path, mode) => access(host(path), mode),
  // Big integers, as in `statusNow`, so that large file numbers and times in nanoseconds lose no
  // digits.
  status: (path) => stat(host(path), { bigint: true }),
  realpathNow,
  statusNow: (path) => statSync(host(path), { bigint: true }),
};

test('a dead disk ends the search at its limit, yet not ahead of the call that hangs', async () => {
  let ended = false;
  const status = () =>
    new Promise<never>((_, reject) => {
      // The call settles after 100 ms, twice the limit of 50 ms set below.
      setTimeout(() => {
        ended = true;
        reject(new Error('late'));
      }, 100);
    });
  const files: ShellFileSystem = {
    ...drive,
    // This and the next two calls answer at once, so only `status` can use up the time.
    realpath: async (path) => path,
    stat: async () => ({ isFile: () => true, isDirectory: () => true }),
    access: async () => undefined,
    status,
  };
  const search = discover({ fileSystem: files, pathTimeoutMs: 50, candidates: () => [candidate('sh')] });
  await expect(search).rejects.toThrow('LOCAL_AGENT_TIMED_OUT');
  // The search was rejected only after the hanging call had settled, and with the timeout instead
  // of the late error.
  expect(ended).toBe(true);
});

test('on Windows, shells are found in the folders of the system, in any letter case', async () => {
  vi.stubEnv('SystemRoot', 'C:\\WINDOWS');
  // Removes the variable, which a real Windows machine may have set, so that the folder has to
  // come from `ProgramFiles`.
  vi.stubEnv('ProgramW6432', undefined);
  vi.stubEnv('ProgramFiles', 'C:\\Program Files');
  const windows: ShellMachine = { platform: 'win32', pathTimeoutMs, fileSystem: drive };
  put('program files/powershell/7/pwsh.exe');
  put('windows/system32/cmd.exe');
  const found = await discoverNativeShells(windows, caller);
  expect(found.map(({ shellLabel, shellFamily, identity }) => [shellLabel, shellFamily, identity])).toEqual([
    ['PowerShell', 'powershell', 'c:\\program files\\powershell\\7\\pwsh.exe'],
    ['CMD', 'cmd', 'c:\\windows\\system32\\cmd.exe'],
  ]);
  for (const shell of found) {
    expect(() => assertNativeShell(shell, windows)).not.toThrow();
    await verifyLocalAgentNativeEnvironment(shell, windows, caller);
  }

  // The old path still leads to the file, but its real path is now `C:\moved\system32\cmd.exe`,
  // outside the system folder.
  renameSync(join(folder, 'windows'), join(folder, 'moved'));
  symlinkSync('moved', join(folder, 'windows'));
  await expect(discoverNativeShells(windows, caller)).rejects.toThrow('UNAVAILABLE');
  // A relative path can't serve as the system folder.
  vi.stubEnv('SystemRoot', 'system');
  await expect(discoverNativeShells(windows, caller)).rejects.toThrow('UNAVAILABLE');
});

test('the fingerprint keeps every digit of a large file number', () => {
  // The file number is 2^53 + 1. As an ordinary number it would be rounded to 9007199254740992.
  const status = { dev: 1n, ino: 9007199254740993n, size: 3n, mtimeNs: 4n, ctimeNs: 5n, mode: 33261n };
  // Pins the exact text that is hashed. Numbers are written as strings, since JSON can't hold big
  // integers, and another order or ending would change every fingerprint.
  const text = '["C:\\\\a.exe","1","9007199254740993","3","4","5","33261","cmd","local-agent-shell-v1"]';
  const expected = createHash('sha256').update(text).digest('hex');
  expect(localAgentShellFingerprint('C:\\a.exe', status, 'cmd')).toBe(expected);
});
