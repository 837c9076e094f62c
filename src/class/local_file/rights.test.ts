/** What the helper may do for an ordinary user. Its processes inherit the user that this file becomes. */
import { createHash } from 'node:crypto';
import {
  chmodSync,
  closeSync,
  lstatSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { identityOf } from '../../../test/peers/native_identity';
import { renameLocalFileNoReplace } from './native_changes';
import { withLocalSearchDirectory } from './pinned_directory';
import { replaceLocalTextFile } from './text_replacement';

const isRoot = process.getuid?.() === 0;
beforeAll(() => {
  if (isRoot) process.seteuid?.('nobody');
});
afterAll(() => {
  if (isRoot) process.seteuid?.(0);
});

let folder = '';
beforeEach(({ skip }) => {
  skip(!canRead(process.env.VITE_NATIVE_PROGRAM ?? ''), 'this checkout is for root alone');
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-rights-')));
  writeFileSync(at('old'), 'old');
});
afterEach(() => {
  chmodSync(folder, 0o700);
  rmSync(folder, { recursive: true });
});

const at = (name: string) => join(folder, name);
const { signal } = new AbortController();
const denied = { code: 'LOCAL_FILE_PERMISSION_DENIED' };

function canRead(path: string): boolean {
  try {
    closeSync(openSync(path, 'r'));
    return true;
  } catch {
    return false;
  }
}

test('names change in a folder that may be written but not read, and in no other', async () => {
  const rename = () => renameLocalFileNoReplace(at('old'), at('new'), 'linux', signal, identityOf(at('old')));
  chmodSync(folder, 0o500);
  await expect(rename()).rejects.toMatchObject(denied);
  chmodSync(folder, 0o300);
  await rename();
  chmodSync(folder, 0o700);
  expect(readdirSync(folder)).toEqual(['new']);
});

test('a text is replaced where its folder may be written, and stays where it may not', async () => {
  writeFileSync(at('next'), 'new');
  const replace = () => {
    const { inode, modifiedNs, changedNs, mode, size, parentDevice, parentInode } = identityOf(at('old'));
    const digestOf = (text: string) => createHash('sha256').update(text).digest('hex');
    const old = { inode, modifiedNs, changedNs, mode, size: Number(size), digest: digestOf('old') };
    const names = { target: at('old'), temporary: at('next'), create: false, nextDigest: digestOf('new') };
    return replaceLocalTextFile({ ...names, ...old, parentDevice, parentInode }, 'linux', signal);
  };
  chmodSync(folder, 0o500);
  await expect(replace()).rejects.toMatchObject(denied);
  expect(readFileSync(at('old'), 'utf8')).toBe('old');
  chmodSync(folder, 0o700);
  await replace();
  expect(readFileSync(at('old'), 'utf8')).toBe('new');
});

test('a pinned directory gives only what may be read', async () => {
  chmodSync(at('old'), 0);
  chmodSync(folder, 0o300);
  const info = lstatSync(folder, { bigint: true });
  await withLocalSearchDirectory('linux', folder, info, folder, signal, async (access) => {
    expect((await access.lstat('old')).isFile()).toBe(true);
    await expect(access.open('old')).rejects.toMatchObject(denied);
    await expect((await access.opendir()).read()).rejects.toMatchObject(denied);
  });
});
