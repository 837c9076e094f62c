import { execFileSync } from 'node:child_process';
import fs, {
  appendFileSync,
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { archiveOperations } from './archives';

const OLD = 'old'.repeat(1000);

/** Somebody writes to a file between the library's look at it and the end of its reading. */
test.each<[string, change: (file: string) => void, rewritten: string | null]>([
  ['gets longer', (file) => appendFileSync(file, 'more'), null],
  ['is rewritten', (file) => writeFileSync(file, 'new'.repeat(1000)), 'folder/file'],
  ['gets shorter', (file) => truncateSync(file, 0), 'folder/file'],
])('a file that %s while its folder is packed', async (_, change, rewritten) => {
  const home = mkdtempSync(join(tmpdir(), 'kv-pack-'));
  const [folder, archive] = [join(home, 'folder'), join(home, 'archive')];
  mkdirSync(folder);
  writeFileSync(join(folder, 'file'), OLD);
  const { readSync } = fs;
  const read = vi.spyOn(fs, 'readSync').mockImplementationOnce((...request) => {
    change(join(folder, 'file'));
    return readSync(...(request as Parameters<typeof readSync>));
  });
  expect(await archiveOperations.packFolder({ folder, archive })).toMatchObject({ changed: rewritten });
  read.mockRestore();
  if (rewritten === null) {
    execFileSync('tar', ['-xzf', archive, '-C', home]);
    expect(readFileSync(join(folder, 'file'), 'utf8')).toBe(OLD);
  }
  rmSync(home, { recursive: true });
});

test('unpacking writes over no file, not even where the disk takes another name for its own', async () => {
  const home = mkdtempSync(join(tmpdir(), 'kv-unpack-'));
  const [folder, archive] = [join(home, 'folder'), join(home, 'archive')];
  mkdirSync(folder);
  writeFileSync(join(folder, 'README'), OLD);
  await archiveOperations.packFolder({ folder, archive });
  writeFileSync(join(folder, 'README'), 'of "readme"');
  const unpacking = archiveOperations.unpackArchive({ archive, into: home, files: 1 });
  await expect(unpacking).rejects.toThrow('SFTP_TRANSFER_ARCHIVE_UNSAFE');
  expect(readFileSync(join(folder, 'README'), 'utf8')).toBe('of "readme"');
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
  await archiveOperations.packFolder({ folder: join(home, 'folder'), archive: sent });
  expect(listed(sent)).toMatch(/^-rwxr-xr-x.* folder\/program$/m);
  execFileSync('tar', ['-czf', fetched, '-C', home, 'folder']);
  expect(listed(fetched)).toMatch(/^-rwsr-sr-x/m);
  rmSync(join(home, 'folder'), { recursive: true });
  await archiveOperations.unpackArchive({ archive: fetched, into: home, files: 1 });
  expect(statSync(program).mode & 0o7777).toBe(0o755);
  rmSync(home, { recursive: true });
});
