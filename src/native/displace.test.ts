import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { identityOf } from '../../test/peers/native_identity';
import { displace } from './displace';
import { PosixFolder } from './posix/folder';
import * as systemCalls from './posix/system_calls';

vi.mock('./posix/system_calls', { spy: true });

let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-move-'));
  writeFileSync(at('file'), 'text');
});
afterEach(() => rmSync(folder, { recursive: true }));

const at = (name: string) => join(folder, name);

/** Runs in this process, where a file system that can't swap names, and a bad moment, can be had. */
test.each([true, false])('an older file is replaced whole or not at all; names swapped: %s', (canSwap) => {
  const home = process.cwd();
  writeFileSync(at('next'), 'new');
  const texts = () =>
    Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(at(`${name}`), 'utf8')]));
  const displaceFile = (lastMoment = () => {}) => {
    vi.mocked(systemCalls.swapNames).mockImplementationOnce((...names) => {
      lastMoment();
      if (!canSwap) throw Object.assign(new Error(), { code: 'EINVAL' });
      systemCalls.swapNames(...names);
    });
    using held = PosixFolder.reach(folder);
    displace(held, { next: 'next', name: 'file', old: 'old', expected: identityOf(at('file')) });
  };
  try {
    expect(() => displaceFile(() => writeFileSync(at('old'), 'theirs'))).toThrow('EEXIST');
    expect(texts()).toEqual({ file: 'text', next: 'new', old: 'theirs' });
    rmSync(at('old'));

    const replaceIt = () => {
      rmSync(at('file'));
      writeFileSync(at('file'), 'theirs');
    };
    expect(() => displaceFile(replaceIt)).toThrow('LOCAL_FILE_CHANGED');
    expect(texts()).toEqual({ file: 'theirs', next: 'new' });

    displaceFile();
    expect(texts()).toEqual({ file: 'new', old: 'theirs' });
  } finally {
    process.chdir(home);
  }
});
