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
  list: (path: string) => Promise<FolderEntry[]>,
): Promise<FolderTree> {
  signal.throwIfAborted();
  const tree: FolderTree = { path, files: [], folders: [], bytes: 0 };
  for (const entry of await list(path)) {
    if (entry.isFile) {
      tree.files.push({ path: entry.path, size: entry.size });
      tree.bytes += entry.size;
    } else if (entry.isDirectory) {
      const inner = await readTree(entry.path, signal, list);
      tree.folders.push(inner);
      tree.bytes += inner.bytes;
    }
  }
  return tree;
}
