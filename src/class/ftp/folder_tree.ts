import { basename } from 'node:path';
import type { LeftOut } from './left_out';

export interface FolderTree {
  path: string;
  files: { path: string; size: number }[];
  folders: FolderTree[];
  /** Of all files, also those further down. */
  bytes: number;
}

export interface FolderEntry {
  path: string;
  size: number;
  isFile: boolean;
  isDirectory: boolean;
}

/**
 * All that there is to move of a folder. Links are left out: they may lead out of the folder, or round in
 * circles.
 */
export async function readTree(
  path: string,
  signal: AbortSignal,
  leftOut: LeftOut,
  list: (path: string) => Promise<FolderEntry[]>,
): Promise<FolderTree> {
  signal.throwIfAborted();
  const tree: FolderTree = { path, files: [], folders: [], bytes: 0 };
  for (const entry of await list(path)) {
    // Nobody can ask a server for such a name.
    if (/[\r\n]/.test(basename(entry.path))) leftOut.add('FTP_NAMES_WITH_BREAKS', entry.path);
    else if (entry.isFile) {
      tree.files.push({ path: entry.path, size: entry.size });
      tree.bytes += entry.size;
    } else if (entry.isDirectory) {
      const inner = await readTree(entry.path, signal, leftOut, list);
      tree.folders.push(inner);
      tree.bytes += inner.bytes;
    } else leftOut.add('FTP_KINDS_LEFT_OUT', entry.path);
  }
  return tree;
}
