/*
 * Tests work that is tied to one directory, on real files on Linux. A directory is pinned together
 * with the state that its root is expected to have, and then entries are reached by bare names
 * through the access object, whatever happens to the path meanwhile. Most tests go through
 * `withLocalSearchDirectory`, which hands that object to a callback; the tests of cancelling and
 * of limits pin and close a `LocalFileSearchPlatform` themselves.
 */
import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { LocalSearchDirectoryAccess } from '../../types/local_pinned_directory';
import { LocalFileSearchPlatform, withLocalSearchDirectory } from './pinned_directory';

let root = '';
beforeEach(() => {
  // The real path is needed since a directory that is reached through a link is refused, and the
  // system's temporary folder may itself be one.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'kv-pin-')));
  mkdirSync(at('inside'));
  writeFileSync(at('inside/file'), 'text');
  symlinkSync('/etc/hostname', at('inside/link'));
});
afterEach(() => rmSync(root, { recursive: true }));

const at = (name: string) => join(root, name);
const infoOf = (path: string) => lstatSync(path, { bigint: true });
const { signal } = new AbortController();

async function textOf(access: LocalSearchDirectoryAccess, name: string): Promise<string> {
  const file = await access.open(name);
  const bytes = Buffer.alloc(100);
  // Uses an offset in the buffer that differs from the position in the file: the 4 bytes of `text`
  // land at 10 to 13, and just those are decoded.
  const { bytesRead } = await file.read(bytes, 10, 50, 0);
  await file.close();
  return bytes.toString('utf8', 10, 10 + bytesRead);
}

async function namesOf(access: LocalSearchDirectoryAccess): Promise<string[]> {
  const names: string[] = [];
  const stream = await access.opendir();
  for (let entry = await stream.read(); entry; entry = await stream.read()) names.push(entry.name);
  await stream.close();
  // A directory gives its entries in no fixed order.
  return names.sort();
}

test('work in a directory stays in it when it is moved and a link to another one takes its place', async () => {
  mkdirSync(at('other'));
  writeFileSync(at('other/file'), 'other');
  const work = async (access: LocalSearchDirectoryAccess) => {
    // The swap happens inside the callback, when the directory is pinned already, so the old path
    // now leads to `other`.
    renameSync(at('inside'), at('moved'));
    symlinkSync(at('other'), at('inside'));
    expect(await namesOf(access)).toEqual(['file', 'link']);
    // Listing again shows that each `opendir` starts from the beginning.
    expect(await namesOf(access)).toEqual(['file', 'link']);
    expect((await access.lstat('link')).isSymbolicLink()).toBe(true);
    // The size alone would give away the wrong file, since `other` has 5 bytes and `text` has 4.
    expect(await access.lstat('file')).toMatchObject({ ino: infoOf(at('moved/file')).ino, size: 4n });
    await expect(access.open('link')).rejects.toMatchObject({ code: 'LOCAL_FILE_CHANGED' });
    await expect(access.lstat('../other')).rejects.toMatchObject({ code: 'LOCAL_FILE_UNSUPPORTED' });
    return textOf(access, 'file');
  };
  expect(await withLocalSearchDirectory('linux', root, infoOf(root), at('inside'), signal, work)).toBe(
    'text',
  );
});

test.each<[why: string, code: string, directory: () => string, rootOf?: () => string]>([
  ['lies outside of the root', 'LOCAL_PATH_INVALID', () => tmpdir()],
  ['is a file', 'LOCAL_FILE_UNSUPPORTED', () => at('inside/file')],
  ['is reached through a link', 'LOCAL_FILE_CHANGED', () => at('way/inside')],
  ['has another root than was allowed', 'LOCAL_FILE_CHANGED', () => at('inside'), () => tmpdir()],
])('nothing is done in a directory that %s', async (_, code, directory, rootOf = () => root) => {
  // `way/inside` leads to the right directory, but by a link, which is enough to refuse it.
  symlinkSync(root, at('way'));
  // If the work did run, this would throw an error without the expected code, and the test would
  // fail.
  const work = async () => expect.unreachable();
  await expect(
    withLocalSearchDirectory('linux', root, infoOf(rootOf()), directory(), signal, work),
  ).rejects.toMatchObject({ code });
});

test('a cancel answers the call that waits, ends its process, and nothing more is asked', async () => {
  const cancel = new AbortController();
  const pinned = new LocalFileSearchPlatform('linux', cancel.signal);
  await pinned.pin(root, infoOf(root), at('inside'), infoOf(at('inside')));
  // The main thread's id equals the process id, so this lists the children that it started. The
  // last one is taken as the process behind `pinned`, which is why pinning comes first.
  const children = readFileSync(`/proc/self/task/${process.pid}/children`, 'utf8')
    .trim()
    .split(' ')
    .map(Number);
  const pid = children.at(-1) ?? 0;
  // A stopped process can't answer, so both calls are still waiting when the cancel comes 20 ms
  // later.
  process.kill(pid, 'SIGSTOP');
  const waiting = pinned.access().lstat('file');
  const next = pinned.access().lstat('file');
  setTimeout(() => cancel.abort(), 20);
  await expect(waiting).rejects.toMatchObject({ code: 'LOCAL_OPERATION_CANCELED' });
  await expect(next).rejects.toMatchObject({ code: 'LOCAL_OPERATION_CANCELED' });
  await pinned.close();
  // Signal 0 only asks whether the process exists; `ESRCH` means that it has gone.
  expect(() => process.kill(pid, 0)).toThrow('ESRCH');
});

test('how much can be read and be open is limited', async () => {
  // Makes the 4-byte file longer, up to 3,145,728 bytes, which is more than may be opened when no
  // limit is given.
  truncateSync(at('inside/file'), 3 * 1024 * 1024);
  const pin = async (maxFileBytes?: number) => {
    const pinned = new LocalFileSearchPlatform('linux', signal, { maxFileBytes });
    await pinned.pin(root, infoOf(root), at('inside'), infoOf(at('inside')));
    return pinned;
  };
  const search = await pin();
  await expect(search.access().open('file')).rejects.toMatchObject({ code: 'LOCAL_FILE_CHANGED' });
  await search.close();

  const pinned = await pin(1024 ** 4);
  const files = await Promise.all(Array.from({ length: 16 }, () => pinned.access().open('file')));
  // With 16 files open at once, the seventeenth is refused.
  await expect(pinned.access().open('file')).rejects.toMatchObject({ code: 'LOCAL_RESOURCE_LIMIT' });
  const bytes = Buffer.alloc(100_000);
  expect(await files[0]?.read(bytes, 0, 11, 2_500_000)).toEqual({ bytesRead: 11 });
  // One byte more than 64 KiB. The buffer has room for it, so it is the length of the read that is
  // refused.
  await expect(files[0]?.read(bytes, 0, 65_537, 0)).rejects.toMatchObject({ code: 'LOCAL_RESOURCE_LIMIT' });
  await pinned.close();
  // A limit that is too small is refused by the constructor, before anything is pinned.
  expect(() => new LocalFileSearchPlatform('linux', signal, { maxFileBytes: 1 })).toThrow(
    'LOCAL_REQUEST_INVALID',
  );
});
