/*
 * Checks how a transfer knows again what it has put in place itself. Each case notes one file,
 * `Read` with number 1, then asks about a name and a number found in the same folder. The same
 * number is enough; with another one, it depends on whether the folder takes both spellings for
 * one name.
 */
import { type BigIntStats, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { BesideNotes } from '../beside_notes';
import { PosixFolder } from '../posix/folder';
import { OwnFiles } from './own_files';
import { Workplace } from './transfer_folder';

const home = process.cwd();
let path = '';
beforeEach(() => {
  path = mkdtempSync(join(tmpdir(), 'kv-own-'));
});
afterEach(() => {
  process.chdir(home);
  rmSync(path, { recursive: true });
});

const node = (ino: bigint) => ({ dev: 1n, ino }) as BigIntStats;

test.each([
  ['a disk', 'Read', 2n, true],
  ['a disk', 'read', 2n, false],
  ['a disk', 'second name', 1n, true],
  ['a memory stick', 'Read', 2n, true],
  ['a memory stick', 'read', 2n, true],
  ['a memory stick', 'ready', 2n, false],
])('on %s, what is found as "%s" with number %s is the file that was put there: %s', async (...facts) => {
  const [disk, name, ino, isOwn] = facts;
  using to = new Workplace(PosixFolder.reach, path, 'reading', new BesideNotes(async () => {}));
  if (disk === 'a memory stick') {
    const { lstat } = to.folder;
    // Makes the folder ignore case, as `Read` and `read` are now looked up as one name. `call`
    // gives the method its folder back, which it lost when taken out.
    to.folder.lstat = (name) => lstat.call(to.folder, name.toLowerCase());
  }
  const own = new OwnFiles();
  own.add(join(path, 'Read'), node(1n));
  expect(await own.has(to, name, node(ino))).toBe(isOwn);
});
