/*
 * Feeds `readListing` from objects with only the three directory calls, which is enough as long as
 * no entry is a link.
 */
import { expect, test } from 'vitest';
import type { RemoteFiles } from '../remote_files';
import { readListing } from './directory_listing';

test('a directory without end is given up and closed', async () => {
  const open = new Set<string>();
  const attrs = { isSymbolicLink: () => false, isDirectory: () => false };
  // Each page counts as 10 × (600 + 100,000) = 1,006,000 bytes, so the 730th passes the limit of
  // 734,003,200. It is the same array every time, which keeps the test itself small.
  const page = Array(10).fill({ filename: 'x'.repeat(100_000), longname: '', attrs });
  const files = {
    openDirectory: async (path: string) => {
      open.add(path);
      return path;
    },
    readDirectory: async () => page,
    close: async (path: string) => open.delete(path),
  };
  await expect(readListing(files as unknown as RemoteFiles, '/endless', [])).rejects.toThrow('/endless');
  expect(open.size).toBe(0);
});

test('of names that hold up the window, none gets there', async () => {
  const attrs = { isSymbolicLink: () => false, isDirectory: () => false };
  // The second name, one letter under 100,000 accents, is dropped; the third, 765 bytes in UTF-8,
  // must stay.
  const names = ['a', `b${'\u0301'.repeat(100_000)}`, '长'.repeat(255)];
  const pages = [names.map((filename) => ({ filename, longname: '', attrs })), undefined];
  const files = {
    openDirectory: async () => '',
    readDirectory: async () => pages.shift(),
    close: async () => {},
  };
  const listed = await readListing(files as unknown as RemoteFiles, '/', []);
  expect(listed.map(({ filename }) => filename)).toEqual(['a', names[2]]);
});
