import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { identityOf } from '../../test/peers/native_identity';
import { displace } from './displace';
import type { HeldFolder } from './held_folder';
import { requireContent } from './identity';
import { PosixFolder } from './posix/folder';
import * as systemCalls from './posix/system_calls';

vi.mock('./posix/system_calls', { spy: true });

const home = process.cwd();
let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-move-'));
  writeFileSync(at('file'), 'text');
  writeFileSync(at('next'), 'new');
});
afterEach(() => {
  process.chdir(home);
  rmSync(folder, { recursive: true });
});

const at = (name: string) => join(folder, name);
const texts = () =>
  Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(at(name), 'utf8')]));
const refuse = (code: string) => () => {
  throw Object.assign(new Error(code), { code });
};

/**
 * Runs in this process, where the test can take abilities away from the file system, and act at a bad moment.
 */
test.each([
  { disk: 'swaps names', canSwap: true, canLink: true, left: { next: 'text' } },
  { disk: 'gives second names', canSwap: false, canLink: true, left: { aside: 'text' } },
  { disk: 'can do neither', canSwap: false, canLink: false, left: {} },
])('an older file is replaced whole or not at all, on a disk that $disk', ({ canSwap, canLink, left }) => {
  const displaceFile = (lastMoment = () => {}) => {
    using held = PosixFolder.reach(folder);
    const expected = identityOf(at('file'));
    const requireOld = (place: HeldFolder, name: string) => requireContent(place.lstat(name), expected);
    if (!canLink) vi.spyOn(held, 'link').mockImplementation(refuse('EPERM'));
    vi.mocked(systemCalls.swapNames).mockImplementationOnce((...names) => {
      lastMoment();
      if (!canSwap) refuse('EINVAL')();
      systemCalls.swapNames(...names);
    });
    return displace({ work: held, next: 'next', aside: 'aside', folder: held, name: 'file', requireOld });
  };
  const theirs = () => {
    rmSync(at('file'));
    writeFileSync(at('file'), 'theirs');
  };
  expect(() => displaceFile(theirs)).toThrow('LOCAL_FILE_CHANGED');
  expect(texts()).toEqual({ file: 'theirs', next: 'new' });
  writeFileSync(at('file'), 'text');
  expect(displaceFile()).toBe(Object.keys(left)[0] ?? null);
  expect(texts()).toEqual({ file: 'new', ...left });
});

test('where a rename takes no conditions, a name that is taken is found by a look', () => {
  vi.mocked(systemCalls.renameNoReplace).mockImplementation(refuse('EINVAL'));
  using held = PosixFolder.reach(folder);
  expect(() => held.rename('next', 'file')).toThrow('EEXIST');
  held.rename('next', 'free');
  expect(texts()).toEqual({ file: 'text', free: 'new' });
});
