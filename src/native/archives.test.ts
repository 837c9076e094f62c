/*
 * Packs and unpacks real files in temporary folders, with the system's `tar` as the other side, so
 * that the archives are checked by a program that shares no code with them. Each test makes its
 * own folder and removes it as its last step, which a failed expectation skips. The packing test
 * also replaces `readSync` on the shared `fs` object for a while.
 */
import { execFileSync } from 'node:child_process';
import fs, {
  appendFileSync,
  chmodSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { archiveOperations } from './archives';

/**
 * 3000 bytes, just as many as the rewritten text has, so in that case only the modification time
 * gives the change away.
 */
const OLD = 'old'.repeat(1000);

/** Somebody writes to a file between the library's look at it and the end of its reading. */
test.each<[string, change: (file: string) => void]>([
  ['gets longer', (file) => appendFileSync(file, 'more')],
  ['is rewritten', (file) => writeFileSync(file, 'new'.repeat(1000))],
  ['gets shorter', (file) => truncateSync(file, 0)],
])('a file that %s while it is packed is named, and the others are whole', async (_, change) => {
  const home = mkdtempSync(join(tmpdir(), 'kv-pack-'));
  const [folder, archive] = [join(home, 'folder'), join(home, 'archive')];
  mkdirSync(folder);
  for (const name of ['file', 'other']) writeFileSync(join(folder, name), OLD);
  const { readSync } = fs;
  // The change comes with the first read, after the library has taken the size. That read belongs
  // to "file", which is first in the list; later reads, also those of a second attempt at packing,
  // go through unchanged.
  const read = vi.spyOn(fs, 'readSync').mockImplementationOnce((...request) => {
    change(join(folder, 'file'));
    return readSync(...(request as Parameters<typeof readSync>));
  });
  // "gone" is never made: it is passed over and not reported as changed.
  const files = ['file', 'gone', 'other'];
  expect(await archiveOperations.packFiles({ folder, files, archive })).toEqual(['file']);
  read.mockRestore();
  execFileSync('tar', ['-xzf', archive, '-C', home]);
  expect(readFileSync(join(home, 'other'), 'utf8')).toBe(OLD);
  rmSync(home, { recursive: true });
});

test('unpacking writes what was asked for, over nothing that is there, and nowhere else', async () => {
  const home = mkdtempSync(join(tmpdir(), 'kv-unpack-'));
  const [folder, into, archive] = [join(home, 'folder'), join(home, 'into'), join(home, 'archive')];
  for (const path of [folder, into]) mkdirSync(path);
  for (const name of ['README', 'file', 'other']) writeFileSync(join(folder, name), OLD);
  linkSync(join(folder, 'file'), join(folder, 'second name'));
  symlinkSync(home, join(folder, 'link'));
  // `-P` keeps the absolute name and the one with `..` as they are. Names like "./file" become
  // "file" before they are compared with the list.
  execFileSync('tar', ['-czPf', archive, '-C', folder, '.', join(folder, 'other'), '../folder/other']);
  // A disk that takes both names for the same one answers like this for "readme".
  writeFileSync(join(into, 'README'), 'of "readme"');
  const files = ['README', 'file', 'link', 'second name'];
  await archiveOperations.unpackFiles({ archive, into, files });
  expect(readdirSync(into)).toEqual(['README', 'file', 'second name']);
  expect(readFileSync(join(into, 'README'), 'utf8')).toBe('of "readme"');
  // One of the two names is only a hard link in the archive, and is linked once the contents are
  // written.
  expect(readFileSync(join(into, 'second name'), 'utf8')).toBe(OLD);
  expect(readdirSync(home)).toEqual(['folder', 'into']);
  rmSync(home, { recursive: true });
});

test('a program that runs as its owner does so on neither side of an archive', async () => {
  const home = mkdtempSync(join(tmpdir(), 'kv-unpack-'));
  const program = join(home, 'folder/program');
  const listed = (archive: string) => execFileSync('tar', ['-tvzf', archive]).toString();
  const [sent, fetched] = [join(home, 'sent'), join(home, 'fetched')];
  mkdirSync(join(home, 'folder'));
  writeFileSync(program, '');
  chmodSync(program, 0o6755);
  await archiveOperations.packFiles({ folder: join(home, 'folder'), files: ['program'], archive: sent });
  expect(listed(sent)).toMatch(/^-rwxr-xr-x.* program$/m);
  execFileSync('tar', ['-czf', fetched, '-C', join(home, 'folder'), 'program']);
  expect(listed(fetched)).toMatch(/^-rwsr-sr-x/m);
  // Were it still there, unpacking would leave it alone, and the old mode 6755 would be read
  // below.
  rmSync(program);
  await archiveOperations.unpackFiles({ archive: fetched, into: join(home, 'folder'), files: ['program'] });
  expect(statSync(program).mode & 0o7777).toBe(0o755);
  rmSync(home, { recursive: true });
});
