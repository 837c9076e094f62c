/*
 * Checks with real files in a temporary folder that `keepLinkFacts` restores a link's own times
 * where the disk can do that, and otherwise touches neither the link nor its target.
 */
import { lstatSync, mkdtempSync, readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PosixFolder } from './folder';
import * as systemCalls from './system_calls';

// With `spy`, the real calls still run until a test replaces one.
vi.mock('./system_calls', { spy: true });

const home = process.cwd();
let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-folder-'));
});
afterEach(() => {
  // Holding a folder makes it the working folder, so the process leaves it before it is deleted.
  process.chdir(home);
  rmSync(folder, { recursive: true });
});

test.each([
  { disk: 'that has them', hasLinkTimes: true },
  { disk: 'that gives them to what a link leads to, as sshfs does', hasLinkTimes: false },
])('a link gets its own times back on a disk $disk, and its target keeps its own', ({ hasLinkTimes }) => {
  const at = (name: string) => join(folder, name);
  writeFileSync(at('file'), '');
  symlinkSync(at('file'), at('link'));
  const { mtimeMs } = lstatSync(at('file'));
  // `utimesSync` follows links, so it fails on the probe that leads to itself, and `keepLinkFacts`
  // stops there.
  if (!hasLinkTimes)
    vi.mocked(systemCalls.setTimesOf).mockImplementation((_, name) => utimesSync(at(name), 1, 1));
  using held = PosixFolder.reach(folder);
  const old = { ...lstatSync(at('link'), { bigint: true }), atimeNs: 0n, mtimeNs: 1_000_000_000n };
  held.keepLinkFacts('link', old as ReturnType<typeof held.lstat>);
  expect(lstatSync(at('file')).mtimeMs).toBe(mtimeMs);
  // The 1_000_000_000 ns given above are 1000 ms.
  expect(lstatSync(at('link')).mtimeMs === 1000).toBe(hasLinkTimes);
  expect(readdirSync(folder).sort()).toEqual(['file', 'link']);
});
