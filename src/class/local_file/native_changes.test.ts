/*
 * Runs real renames on Linux in a temporary folder and checks that either the file that was looked
 * at gets the new name or nothing changes. Each test takes the file's identity first, then
 * disturbs the folder, and only then renames with that earlier identity as the expected one. Taken
 * later, it would describe the disturbed state and the tests would prove nothing.
 */
import {
  chmodSync,
  closeSync,
  constants,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { identityOf } from '../../../test/peers/native_identity';
import { renameLocalFileNoReplace, supportsLocalFileRename } from './native_changes';

let folder = '';
beforeEach(() => {
  // The folder lies one level below the temporary one, so that tests can move it and put others
  // beside it, and removing the parent clears them all.
  folder = join(mkdtempSync(join(tmpdir(), 'kv-change-')), 'folder');
  mkdirSync(folder);
  writeFileSync(join(folder, 'old'), 'text');
});
afterEach(() => rmSync(join(folder, '..'), { recursive: true, force: true }));

const { signal } = new AbortController();
const at = (name: string) => join(folder, name);
const rename = (expected = identityOf(at('old')), base = folder) =>
  renameLocalFileNoReplace(join(base, 'old'), join(base, 'new'), 'linux', signal, expected);

test.each<[why: string, code: string, meanwhile: () => void]>([
  ['another file has taken the name', 'LOCAL_FILE_EXISTS', () => writeFileSync(at('new'), 'other')],
  ['a dangling link has taken the name', 'LOCAL_FILE_EXISTS', () => symlinkSync('nowhere', at('new'))],
  ['the file has gone', 'LOCAL_FILE_NOT_FOUND', () => renameSync(at('old'), at('moved'))],
  ['its rights have changed', 'LOCAL_FILE_CHANGED', () => chmodSync(at('old'), 0o600)],
  [
    'another file stands in its place',
    'LOCAL_FILE_CHANGED',
    () => {
      renameSync(at('old'), at('moved'));
      // The text is the same as before, so the content can't tell the two files apart.
      writeFileSync(at('old'), 'text');
    },
  ],
  [
    'a link to another folder stands in the place of its own',
    'LOCAL_FILE_CHANGED',
    () => {
      renameSync(folder, `${folder}-moved`);
      mkdirSync(`${folder}-other`);
      writeFileSync(join(`${folder}-other`, 'old'), 'other');
      symlinkSync(`${folder}-other`, folder);
    },
  ],
])('nothing gets a new name when %s', async (_, code, meanwhile) => {
  const expected = identityOf(at('old'));
  meanwhile();
  // Lists the parent with all below it, so a new name in a moved or linked folder would show too.
  const before = readdirSync(join(folder, '..'), { recursive: true });
  await expect(rename(expected)).rejects.toMatchObject({ code });
  expect(readdirSync(join(folder, '..'), { recursive: true })).toEqual(before);
});

test('a folder that is held open stays the one that is meant, whatever stands at its path', async () => {
  expect(await supportsLocalFileRename('linux')).toBe(true);
  // Leaves the owner the rights to write and search but not to list, so for anyone but root the
  // rename has to work without listing the folder.
  chmodSync(folder, 0o300);
  const parentDescriptor = openSync(folder, 0x200000 | constants.O_DIRECTORY);
  const expected = { ...identityOf(at('old')), parentDescriptor };
  renameSync(folder, `${folder}-moved`);
  mkdirSync(folder);
  writeFileSync(at('old'), 'other');
  // Both paths lead to the new folder by now. The descriptor takes the rename to the moved one, so
  // it must stay open until this is done.
  await rename(expected);
  closeSync(parentDescriptor);
  expect(readdirSync(folder)).toEqual(['old']);
  expect(readFileSync(join(`${folder}-moved`, 'new'), 'utf8')).toBe('text');
  // Only root could remove the folder with its present rights.
  chmodSync(`${folder}-moved`, 0o700);
});
