/*
 * Moves real files in a fresh temporary folder and checks both the resulting names and the error
 * codes. A request records the identity of the source and of the target's parent when it is built,
 * so a test can change the disk between building and moving. The first two tests go through the
 * public rename; the last calls `displace` directly and steps in at the moment the names are
 * swapped.
 */
import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { identityOf } from '../../../test/peers/native_identity';
import { displace } from '../../native/displace';
import { PosixFolder } from '../../native/posix/folder';
import * as systemCalls from '../../native/posix/system_calls';
import { renameLocalTransferNoReplace } from './native_rename';

// With `spy: true` the real functions keep working, and a test can replace a single call.
vi.mock('../../native/posix/system_calls', { spy: true });

let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-move-'));
  mkdirSync(at('here'));
  mkdirSync(at('there'));
  writeFileSync(at('here/file'), 'text');
});
afterEach(() => rmSync(folder, { recursive: true }));

const at = (name: string) => join(folder, name);
const { signal } = new AbortController();
/**
 * Reads the disk at the time of the call, so anything changed afterwards must be noticed by the
 * move itself.
 */
function moving(source: string, target: string) {
  // Inode numbers can exceed what a JavaScript number holds exactly, hence bigint here and strings
  // in the request.
  const parent = lstatSync(dirname(target), { bigint: true });
  const targetParentDevice = String(parent.dev);
  return {
    source,
    target,
    expected: identityOf(source),
    targetParentDevice,
    targetParentInode: String(parent.ino),
  };
}
const listed = () => readdirSync(folder, { recursive: true }).sort();

test('a folder moves with all that is in it, but never onto a name that is taken, nor through a link', async () => {
  const move = (request: ReturnType<typeof moving>) => renameLocalTransferNoReplace(request, 'linux', signal);
  await move(moving(at('here'), at('there/here')));
  expect(listed()).toEqual(['there', 'there/here', 'there/here/file']);

  writeFileSync(at('file'), 'other');
  const onto = moving(at('there/here/file'), at('file'));
  await expect(move(onto)).rejects.toMatchObject({
    name: 'LocalTransferError',
    code: 'LOCAL_TRANSFER_CONFLICT',
  });

  // The request is built while "there" is a real folder. Afterwards the same path still leads to
  // the same file, but through a link.
  const away = moving(at('there/here/file'), at('there/file'));
  renameSync(at('there'), at('moved'));
  symlinkSync(at('moved'), at('there'));
  await expect(move(away)).rejects.toMatchObject({ code: 'LOCAL_TRANSFER_SOURCE_CHANGED' });

  symlinkSync('nowhere', at('link'));
  await expect(move(moving(at('link'), at('moved/link')))).rejects.toMatchObject({
    code: 'LOCAL_TRANSFER_SOURCE_CHANGED',
  });
});

test('another volume is told from every other failure', async () => {
  // Needs /dev/shm to be another volume than the temporary folder, as it usually is on Linux.
  const other = mkdtempSync('/dev/shm/kv-move-');
  try {
    await expect(
      renameLocalTransferNoReplace(moving(at('here/file'), join(other, 'file')), 'linux', signal),
    ).rejects.toMatchObject({ name: 'Error', code: 'EXDEV' });
  } finally {
    rmSync(other, { recursive: true });
  }
});

/** Runs in this process, where a file system that can't swap names, and a bad moment, can be had. */
test.each([true, false])('an older file is replaced whole or not at all; names swapped: %s', (canSwap) => {
  const home = process.cwd();
  writeFileSync(at('here/next'), 'new');
  const texts = () =>
    Object.fromEntries(
      readdirSync(at('here')).map((name) => [name, readFileSync(at(`here/${name}`), 'utf8')]),
    );
  const displaceFile = (lastMoment = () => {}) => {
    // Replaces one call only, so the inner call to `swapNames` reaches the real function. By then
    // `expected` has been read, so `lastMoment` changes the disk behind the back of `displace`.
    vi.mocked(systemCalls.swapNames).mockImplementationOnce((...names) => {
      lastMoment();
      if (!canSwap) throw Object.assign(new Error(), { code: 'EINVAL' });
      systemCalls.swapNames(...names);
    });
    using folder = PosixFolder.reach(at('here'));
    displace(folder, { next: 'next', name: 'file', old: 'old', expected: identityOf(at('here/file')) });
  };
  try {
    expect(() => displaceFile(() => writeFileSync(at('here/old'), 'theirs'))).toThrow('EEXIST');
    expect(texts()).toEqual({ file: 'text', next: 'new', old: 'theirs' });
    rmSync(at('here/old'));

    // Another file under the same name: the name still matches, but the identity doesn't.
    const replaceIt = () => {
      rmSync(at('here/file'));
      writeFileSync(at('here/file'), 'theirs');
    };
    expect(() => displaceFile(replaceIt)).toThrow('LOCAL_FILE_CHANGED');
    expect(texts()).toEqual({ file: 'theirs', next: 'new' });

    // Without interference the older file is kept as "old" and "next" is used up.
    displaceFile();
    expect(texts()).toEqual({ file: 'new', old: 'theirs' });
  } finally {
    process.chdir(home);
  }
});
