import { expect, test, vi } from 'vitest';
import type { RemoteFiles } from '../server/remote_files';
import { RemoteStats } from '../server/remote_stats';
import { type FolderEntry, readTree } from './ftp/folder_tree';
import { SkippedFiles } from './ftp/skipped_files';
import { walkRemoteTree } from './sftp/remote_tree';
import { TreeMemory } from './tree_memory';

vi.mock('node:v8', async (original) => ({
  ...(await original<typeof import('node:v8')>()),
  getHeapStatistics: () => ({ heap_size_limit: 2_000_000 }),
}));

const TEN = Array.from({ length: 10 }, (_, at) => `${at}`);

/**
 * Folders with very much in them: over SSH a folder with so many pages of ten files, over FTP folders within
 * each other, so many deep.
 */
const ways = {
  async SSH(pages: number) {
    const attrs = new RemoteStats({ mode: 0o100644, uid: 0, gid: 0, size: 1, atime: 0, mtime: 0 });
    let left = pages;
    const files = {
      openDirectory: async () => Buffer.alloc(1),
      readDirectory: async () => {
        left -= 1;
        return left < 0 ? null : TEN.map((filename) => ({ filename, longname: '', attrs }));
      },
      close: async () => {},
    };
    const see = () => {};
    await walkRemoteTree(files as unknown as RemoteFiles, '/', () => {}, see);
  },
  async FTP(levels: number) {
    using memory = new TreeMemory();
    const facts = { rights: 0o755, size: 0, changed: 0, isFile: false, isDirectory: true };
    const list = async (path: string): Promise<FolderEntry[]> =>
      path.split('/').length > levels ? [] : TEN.map((name) => ({ path: `${path}/${name}`, ...facts }));
    const source = { memory, list, reasonIn: () => undefined };
    await readTree({ path: '', rights: 0o755 }, new AbortController().signal, new SkippedFiles(), source);
  },
};

test.each([
  ['SSH', 100],
  ['FTP', 3],
] as const)('a tree without end is given up, and leaves room for honest ones: %s', async (way, honest) => {
  await expect(ways[way](Number.POSITIVE_INFINITY)).rejects.toThrow('SFTP_TRANSFER_LIMIT');
  await ways[way](honest);
  await ways[way](honest);
});
