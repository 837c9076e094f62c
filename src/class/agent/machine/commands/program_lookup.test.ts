import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { resolveNativeExecutable } from './program_lookup';

const folder = mkdtempSync(join(tmpdir(), 'programs-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('the first program that can be started is found by its real path', async () => {
  for (const name of ['plain', 'linked', 'real']) mkdirSync(join(folder, name));
  mkdirSync(join(folder, 'plain/second'));
  writeFileSync(join(folder, 'plain/first'), '');
  writeFileSync(join(folder, 'real/program'), '');
  chmodSync(join(folder, 'real/program'), 0o755);
  symlinkSync('../real/program', join(folder, 'linked/first'));
  const PATH = ['', '.', 'plain', join(folder, 'none'), join(folder, 'plain'), join(folder, 'linked')].join(
    ':',
  );
  const find = (...names: string[]) => resolveNativeExecutable(names, { PATH }, () => {});
  expect(await find('second', 'first')).toBe(join(folder, 'real/program'));
  expect(await find('second')).toBeNull();
  await expect(find('first', '../node')).rejects.toThrow('LOCAL_AGENT_INVALID_INPUT');
});

test('on Windows what only opens a shop is no program', async () => {
  const apps = 'C:\\Users\\me\\AppData\\Local\\Microsoft\\WindowsApps';
  const files = {
    realpath: async (path: string) => path.replace('C:\\links', apps),
    stat: async () => ({ isFile: () => true, isDirectory: () => false }),
    access: async (path: string) => {
      if (!path.endsWith('.com')) throw new Error('ENOENT');
    },
  };
  const find = (PATH: string) =>
    resolveNativeExecutable(['python'], { PATH }, () => {}, { platform: 'windows', files });
  expect(await find(`${apps};C:\\links`)).toBeNull();
  expect(await find(`${apps};C:\\links;D:\\Python`)).toBe('D:\\Python\\python.com');
});

test('a lookup on a dead drive ends with its caller', async () => {
  const caller = new AbortController();
  const realpath = vi.fn(() => new Promise<never>(() => {}));
  const files = { realpath, stat: realpath, access: realpath };
  const lookup = resolveNativeExecutable(['git'], { PATH: '/net' }, () => {}, {
    signal: caller.signal,
    files,
  });
  caller.abort();
  await expect(lookup).rejects.toThrow('LOCAL_AGENT_CANCELLED');
  expect(realpath).toHaveBeenCalledOnce();
});
