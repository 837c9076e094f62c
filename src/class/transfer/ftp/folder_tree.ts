import { basename } from 'node:path';
import { TransferError } from '../../../common/transfer_error';
import { MOST_LEVELS } from '../../../local/tree_stamp';
import type { TreeMemory } from '../tree_memory';
import type { Reason, SkippedFiles } from './skipped_files';

export type FoundFile = Pick<FolderEntry, 'path' | 'size' | 'rights' | 'changed'>;

export interface FolderTree {
  path: string;
  /** The folder's rights as the bits of a mode; undefined where a server tells none. */
  rights: number | undefined;
  files: FoundFile[];
  folders: FolderTree[];
  /** The size of all files, also of those in folders further down. */
  bytes: number;
}

export interface FolderEntry {
  path: string;
  rights: number | undefined;
  size: number;
  /**
   * When the entry was changed last, in milliseconds since 1970 by the clock of the machine that it is on.
   * Infinity where nobody can tell.
   */
  changed: number;
  isFile: boolean;
  isDirectory: boolean;
}

/** How the folder is read, on the side that it comes from. */
export interface FolderSource {
  /** Counts the memory that the folder's entries take. */
  memory: TreeMemory;
  list(path: string): Promise<FolderEntry[]>;
  /** The reason why an inner folder can't be listed; undefined where the rest can't be moved either. */
  reasonIn(error: unknown): Reason | undefined;
}

/**
 * Reads all that there is to move of a folder. Links are left out: they may lead out of the folder, or round
 * in circles.
 */
export async function readTree(
  { path, rights }: Pick<FolderEntry, 'path' | 'rights'>,
  signal: AbortSignal,
  skipped: SkippedFiles,
  source: FolderSource,
  level = 0,
): Promise<FolderTree> {
  signal.throwIfAborted();
  if (level >= MOST_LEVELS) throw new TransferError('SFTP_TRANSFER_LIMIT');
  const tree: FolderTree = { path, rights, files: [], folders: [], bytes: 0 };
  for (const entry of await source.list(path)) {
    source.memory.add(entry.path);
    // A command is one line, so no server can be asked for a name with a line break.
    if (/[\r\n]/.test(basename(entry.path))) skipped.add('FTP_NAMES_WITH_BREAKS', entry.path);
    else if (entry.isFile) {
      const { path, size, rights, changed } = entry;
      tree.files.push({ path, size, rights, changed });
      tree.bytes += entry.size;
    } else if (entry.isDirectory) {
      const inner = await readTree(entry, signal, skipped, source, level + 1).catch((error) => {
        const reason = source.reasonIn(error);
        if (!reason) throw error;
        skipped.add(reason, entry.path);
      });
      if (!inner) continue;
      tree.folders.push(inner);
      tree.bytes += inner.bytes;
    } else skipped.add('FTP_KINDS_LEFT_OUT', entry.path);
  }
  return tree;
}
