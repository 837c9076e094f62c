import { accessSync, constants, lstatSync, type Stats } from 'node:fs';
import { join, posix } from 'node:path';
import { isBesideName } from '../common/beside_name';
import { systemPath } from '../common/byte_names';
import { TransferError } from '../common/transfer_error';
import { checkedName, checkedPath, MOST_LEVELS } from '../local/tree_stamp';
import { entriesIn } from './names';
import type { Progress } from './operations';

/** Nodes in one portion. To find so many takes some ten milliseconds. */
const NEWS_EVERY = 1000;

/** Something in a folder that is to be moved. */
export interface FoundNode {
  /** Path from the folder on, with slashes; the folder itself is the empty text. */
  inTree: string;
  kind: 'file' | 'directory' | 'link' | 'other';
  mode: number;
  size: number;
  /** Milliseconds since 1970. */
  modified: number;
  /** True when this user may not read it. */
  isClosed: boolean;
}

/**
 * Finds all that a folder holds, each folder before what is in it. Tells it in portions, and gives the last
 * one as the answer.
 */
export async function listTree(root: string, { tell }: Progress<FoundNode[]>): Promise<FoundNode[]> {
  let found: FoundNode[] = [];

  async function visit(path: string, inTree: string, level: number): Promise<void> {
    const stats = lstatSync(systemPath(path), { throwIfNoEntry: inTree === '' });
    // Somebody has deleted it meanwhile.
    if (!stats) return;
    const kind = kindOf(stats);
    const names = kind === 'directory' ? namesIn(path) : [];
    const isClosed = names === null || (kind === 'file' && !mayRead(path));
    const { mode, size, mtimeMs: modified } = stats;
    found.push({ inTree, kind, mode, size, modified, isClosed });
    if (found.length >= NEWS_EVERY) {
      await tell(found);
      found = [];
    }
    if (names?.length && level >= MOST_LEVELS) throw new TransferError('SFTP_TRANSFER_LIMIT');
    for (const name of names ?? []) {
      if (!isBesideName(name))
        await visit(checkedPath(join(path, checkedName(name))), posix.join(inTree, name), level + 1);
    }
  }

  await visit(root, '', 0);
  return found;
}

function kindOf(found: Stats): FoundNode['kind'] {
  if (found.isFile()) return 'file';
  if (found.isDirectory()) return 'directory';
  return found.isSymbolicLink() ? 'link' : 'other';
}

/** Null when the folder may not be read. */
function namesIn(folder: string): string[] | null {
  try {
    return entriesIn(folder).map(({ name }) => name);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'EACCES' || code === 'EPERM') return null;
    if (code === 'ENOENT') return [];
    throw error;
  }
}

function mayRead(path: string): boolean {
  try {
    accessSync(systemPath(path), constants.R_OK);
    return true;
  } catch {
    return false;
  }
}
