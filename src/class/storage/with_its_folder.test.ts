/*
 * Checks that the climb towards the top of a path ends where no folder exists at all.
 */
import { posix, win32 } from 'node:path';
import { expect, test } from 'vitest';
import { findWithItsFolder } from './with_its_folder';

test.each([
  ['on a memory stick that was pulled out', 'E:\\photos\\2027\\.kv-part', win32],
  ['on a server that calls its own root missing', '/.kv-part', posix],
])('the search for what lay %s ends', async (_, path, paths) => {
  const asked: string[] = [];
  const exists = async (each: string) => {
    // push gives the new length, so the eleventh question throws, and an endless climb fails
    // instead of hanging.
    if (asked.push(each) > 10) throw new Error(`still asks for ${each}`);
    return false;
  };
  const found = findWithItsFolder(path, { exists, foldersIn: async () => [], atOnce: 1, paths });
  expect(await found).toBe(undefined);
});
