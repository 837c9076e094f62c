/**
 * Tests what the helper may do for an ordinary user. This file's process switches to such a user, and the
 * helper's processes inherit that.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { canMount } from '../../../test/peers/bad_disks';
import { identityOf } from '../../../test/peers/native_identity';
import { asRoot, becomeOrdinaryUser } from '../../../test/peers/ordinary_user';
import { removeLocalTarget, renameLocalFileNoReplace } from './native_changes';
import { withLocalSearchDirectory } from './pinned_directory';
import { replaceLocalTextFile } from './text_replacement';

// Runs before the hooks and tests, so the folders made there belong to the ordinary user. Root
// would pass over the permission bits, and the refusals below wouldn't come.
becomeOrdinaryUser();

let folder = '';
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-rights-')));
  writeFileSync(at('old'), 'old');
});
afterEach(() => {
  // A test may end with the folder at 0o300, where its names can't be listed for removal.
  chmodSync(folder, 0o700);
  rmSync(folder, { recursive: true });
});

const at = (name: string) => join(folder, name);
const { signal } = new AbortController();
const denied = { code: 'LOCAL_FILE_PERMISSION_DENIED' };

test('names change in a folder that may be written but not read, and in no other', async () => {
  const rename = () => renameLocalFileNoReplace(at('old'), at('new'), 'linux', signal, identityOf(at('old')));
  // 0o500 lets the owner list and enter the folder but not change names; 0o300 below lets it
  // change names and enter, but not list them.
  chmodSync(folder, 0o500);
  await expect(rename()).rejects.toMatchObject(denied);
  chmodSync(folder, 0o300);
  await rename();
  chmodSync(folder, 0o700);
  expect(readdirSync(folder)).toEqual(['new']);
});

test('a text is replaced where its folder may be written, and stays where it may not', async () => {
  writeFileSync(at('next'), 'new');
  // Describes the old file anew at each call. The digests are taken from fixed strings, which must
  // equal what 'old' and 'next' hold.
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
  // Looking at a known name needs only the right to enter the folder, so lstat works. Opening
  // needs a right that the file lacks, and listing one that the folder lacks; that last refusal
  // comes from read(), not from opendir().
  chmodSync(folder, 0o300);
  const info = lstatSync(folder, { bigint: true });
  await withLocalSearchDirectory('linux', folder, info, folder, signal, async (access) => {
    expect((await access.lstat('old')).isFile()).toBe(true);
    await expect(access.open('old')).rejects.toMatchObject(denied);
    await expect((await access.opendir()).read()).rejects.toMatchObject(denied);
  });
});

const runAsRoot = (command: string, ...args: string[]) => asRoot(() => void execFileSync(command, args));

test
  .runIf(canMount())
  .each<[what: string, code: string, put: (path: string) => void, end: (path: string) => void]>([
    [
      'somebody else’s folder',
      'LOCAL_FILE_PERMISSION_DENIED',
      (path) => runAsRoot('chown', '-R', 'root', path),
      (path) => runAsRoot('chown', '-R', 'nobody', path),
    ],
    [
      'a folder where only owners remove names',
      'LOCAL_FILE_PERMISSION_DENIED',
      (path) => {
        // In a folder with the sticky bit, only root and the owner of the entry or of the folder
        // may remove a name. The mode is set first, as the ordinary user can't change it once root
        // owns the folder.
        chmodSync(path, 0o1777);
        runAsRoot('chown', '-R', 'root', path);
      },
      (path) => runAsRoot('chown', '-R', 'nobody', path),
    ],
    [
      'a mounted folder of the same disk',
      'LOCAL_FILE_UNSUPPORTED',
      (path) => runAsRoot('mount', '--bind', at('tree/a'), path),
      (path) => runAsRoot('umount', path),
    ],
  ])('a folder with %s in it keeps everything', async (_, code, put, end) => {
  // The obstacle goes into 'm', with a folder on either side, so that a removal begun too early
  // would show as a loss.
  for (const name of ['a', 'm', 'z']) {
    mkdirSync(at(`tree/${name}`), { recursive: true });
    writeFileSync(at(`tree/${name}/file`), '', { mode: 0o400 });
  }
  const remove = () => removeLocalTarget(at('tree'), identityOf(at('tree')), signal);
  put(at('tree/m'));
  try {
    await expect(remove()).rejects.toMatchObject({ code });
    // Three folders with a file in each make 6. With 'tree/a' mounted on 'tree/m', its file is
    // seen in both places, so the number stays the same.
    expect(readdirSync(at('tree'), { recursive: true })).toHaveLength(6);
  } finally {
    end(at('tree/m'));
  }
  // Missing write rights on the user's own folders don't stop the removal, nor does the files'
  // mode of 0o400.
  for (const path of ['tree/a', 'tree']) chmodSync(at(path), 0o500);
  await remove();
  expect(readdirSync(folder)).toEqual(['old']);
});
