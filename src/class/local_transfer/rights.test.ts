/**
 * Tests what an ordinary user may copy. This file's process switches to such a user, and the helper's
 * processes inherit that.
 */
import {
  chmodSync,
  chownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { asRoot, becomeOrdinaryUser, isRoot } from '../../../test/peers/ordinary_user';
import { executeLocalTransfer } from './execution';

// Must come before the handles are opened, so that processes started from here on have the
// ordinary user's rights.
becomeOrdinaryUser();
let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-rights-'));
  for (const name of ['from', 'to']) mkdirSync(at(name));
  writeFileSync(at('from/file'), 'text');
  writeFileSync(at('to/file'), 'old');
});
// Rights are given back first, since a folder that may not be written can't be emptied. Both
// folders must exist at this point, or `chmodSync` throws.
afterEach(() => {
  for (const name of ['from', 'to']) chmodSync(at(name), 0o700);
  rmSync(folder, { recursive: true });
});

const at = (name: string) => join(folder, name);

/**
 * The policy is "overwrite", so an existing target alone is no reason to stop and a refusal comes
 * from the rights.
 */
const transfer = (operation: 'copy' | 'move', targetPath = at('to'), source = at('from/file')) =>
  executeLocalTransfer({
    request: { operation, sourcePaths: [source], targetPath, conflictPolicy: 'overwrite' },
    signal: new AbortController().signal,
    report: () => undefined,
    ask: async () => 'skip',
    onStuck: () => undefined,
  });

// POSIX lets a rename replace a read-only file in a writable folder, so refusing the 0o444 one is
// a rule of the transfer itself.
test.each([
  ['a file that may not be read', 'from/file', 0o000, 'copy'],
  ['a folder that may not be written', 'to', 0o555, 'copy'],
  ['an older file that is protected', 'to/file', 0o444, 'copy'],
  ['a folder that may not lose the file', 'from', 0o555, 'move'],
] as const)('an ordinary user is refused %s, and loses nothing', async (_, name, mode, operation) => {
  chmodSync(at(name), mode);
  expect(await transfer(operation)).toMatchObject({ errorCode: 'LOCAL_FILE_PERMISSION_DENIED' });
  // In the first case the file has mode 0o000 and couldn't be read back otherwise.
  chmodSync(at('from/file'), 0o600);
  expect(readFileSync(at('from/file'), 'utf8')).toBe('text');
  expect(readFileSync(at('to/file'), 'utf8')).toBe('old');
});

test('a folder below others that may be passed, but not read, takes files', async () => {
  mkdirSync(at('to/inner'));
  // Mode 0o111 lets a path pass through "to" but forbids listing it; "inner" keeps its normal
  // rights.
  chmodSync(at('to'), 0o111);
  expect((await transfer('move', at('to/inner'))).state).toBe('completed');
});

test('a folder with read-only ones in it moves to another disk whole, or stays whole where it may not be emptied', async () => {
  // On another volume a rename isn't possible, so the folder has to be copied and the source
  // removed.
  const away = mkdtempSync('/dev/shm/kv-rights-');
  mkdirSync(at('from/inner'));
  writeFileSync(at('from/inner/file'), 'text');
  chmodSync(at('from/inner'), 0o555);
  const names = (path: string) => readdirSync(path, { recursive: true }).sort();
  if (isRoot) {
    // Once root owns "inner", the ordinary user can't change its mode, and so can't empty it. The
    // move must then leave nothing at the target and everything at the source.
    asRoot(() => chownSync(at('from/inner'), 0, 0));
    expect(await transfer('move', away, at('from'))).toMatchObject({
      errorCode: 'LOCAL_FILE_PERMISSION_DENIED',
      progress: { items: [{ sourcePath: at('from/inner') }, { sourcePath: at('from') }] },
    });
    expect([names(away), names(at('from'))]).toEqual([[], ['file', 'inner', 'inner/file']]);
  }
  const owner = statSync(at('from')).uid;
  // The owner may change the mode of a read-only folder, so the same move can now succeed.
  if (isRoot) asRoot(() => chownSync(at('from/inner'), owner, 0));
  expect(await transfer('move', away, at('from'))).toMatchObject({ state: 'completed' });
  expect(names(join(away, 'from'))).toEqual(['file', 'inner', 'inner/file']);
  // The copy ends up read-only like the source, although a file had to be written into it.
  expect(statSync(join(away, 'from/inner')).mode & 0o777).toBe(0o555);
  expect(readdirSync(folder)).toEqual(['to']);
  // The move took "from" away, but the cleanup after each test changes its mode.
  mkdirSync(at('from'));
  // The moved "inner" is still read-only and must be writable before its file can be removed.
  chmodSync(join(away, 'from/inner'), 0o755);
  rmSync(away, { recursive: true });
});
