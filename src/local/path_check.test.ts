import { chmodSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { checkLocalProfilePath, type LocalPathFileSystem } from './path_check';

let folder = '';
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-path-'));
  writeFileSync(join(folder, 'run'), '#!/bin/sh\n', { mode: 0o755 });
  writeFileSync(join(folder, 'text'), '');
  symlinkSync('run', join(folder, 'link'));
});
afterAll(() => rmSync(folder, { recursive: true }));

const caller = new AbortController().signal;
const check = (name: string, kind: 'executable' | 'directory') =>
  checkLocalProfilePath(join(folder, name), kind, 'linux', caller);

test('only what exists and may be used passes, by its real path', async () => {
  expect(await check('link', 'executable')).toBe(join(folder, 'run'));
  expect(await check('.', 'directory')).toBe(folder);
  await expect(check('.', 'executable')).rejects.toMatchObject({ code: 'LOCAL_PATH_INVALID' });
  await expect(check('run', 'directory')).rejects.toMatchObject({ code: 'LOCAL_PATH_INVALID' });
  await expect(check('run -c command', 'executable')).rejects.toMatchObject({ code: 'LOCAL_FILE_NOT_FOUND' });
  chmodSync(join(folder, 'text'), 0o600);
  await expect(check('text', 'executable')).rejects.toMatchObject({ code: 'LOCAL_FILE_PERMISSION_DENIED' });
});

const drive: LocalPathFileSystem = {
  realpath: async (path) => path,
  stat: async () => ({ isFile: () => true, isDirectory: () => false }),
  access: async () => undefined,
};

test('Windows starts programs only, never scripts', async () => {
  const run = (path: string) => checkLocalProfilePath(path, 'executable', 'win32', caller, drive);
  expect(await run('C:\\a.EXE')).toBe('C:\\a.EXE');
  await expect(run('C:\\a.cmd')).rejects.toMatchObject({ code: 'LOCAL_PATH_INVALID' });
});

test('a dead drive ends at the limit or is told as one, and a caller that has gone learns nothing', async () => {
  const refused = (code: string) => () => Promise.reject(Object.assign(new Error(code), { code }));
  // An unplugged network folder of Linux, and a server that Windows doesn't find.
  for (const realpath of [
    () => new Promise<string>(() => undefined),
    refused('ENOTCONN'),
    refused('UNKNOWN'),
  ]) {
    const looking = checkLocalProfilePath('/a', 'executable', 'linux', caller, { ...drive, realpath }, 1);
    await expect(looking).rejects.toMatchObject({ code: 'LOCAL_OPERATION_TIMEOUT' });
  }

  const page = new AbortController();
  const hanging = { ...drive, stat: () => new Promise<never>(() => undefined) };
  const looking = checkLocalProfilePath('/a', 'executable', 'linux', page.signal, hanging);
  page.abort(new Error('gone'));
  await expect(looking).rejects.toThrow('gone');
});
