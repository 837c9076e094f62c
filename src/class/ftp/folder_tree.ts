import { basename } from 'node:path';
import type { LeftOut } from './left_out';

export interface FolderTree {
  path: string;
  /** Like the bits of a mode; undefined where a server tells none. */
  rights: number | undefined;
  files: { path: string; size: number; rights: number | undefined }[];
  folders: FolderTree[];
  /** Of all files, also those further down. */
  bytes: number;
}

export interface FolderEntry {
  path: string;
  rights: number | undefined;
  size: number;
  isFile: boolean;
  isDirectory: boolean;
}

/**
 * All that there is to move of a folder. Links are left out: they may lead out of the folder, or round in
 * circles.
 */
export async function readTree(
  { path, rights }: Pick<FolderEntry, 'path' | 'rights'>,
  signal: AbortSignal,
  leftOut: LeftOut,
  list: (path: string) => Promise<FolderEntry[]>,
): Promise<FolderTree> {
  signal.throwIfAborted();
  const tree: FolderTree = { path, rights, files: [], folders: [], bytes: 0 };
  for (const entry of await list(path)) {
    // Nobody can ask a server for such a name.
    if (/[\r\n]/.test(basename(entry.path))) leftOut.add('FTP_NAMES_WITH_BREAKS', entry.path);
    else if (entry.isFile) {
      tree.files.push({ path: entry.path, size: entry.size, rights: entry.rights });
      tree.bytes += entry.size;
    } else if (entry.isDirectory) {
      const inner = await readTree(entry, signal, leftOut, list);
      tree.folders.push(inner);
      tree.bytes += inner.bytes;
    } else leftOut.add('FTP_KINDS_LEFT_OUT', entry.path);
  }
  return tree;
}
