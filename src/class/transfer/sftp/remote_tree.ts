import { posix } from 'node:path';
import { isBesideName } from '../../../common/beside_name';
import { TransferError } from '../../../common/transfer_error';
import {
  checkedName,
  checkedPath,
  contentOf,
  MOST_LEVELS,
  type NodeMetadata,
  refuseUnsafe,
} from '../../../local/tree_stamp';
import { isRefused, type RemoteFiles } from '../../server/remote_files';
import type { RemoteFileEntry, RemoteStats } from '../../server/remote_stats';
import { STATUS_CODE } from '../../server/sftp_numbers';
import type { AssertCurrent } from '../execution';
import { TreeMemory } from '../tree_memory';

/** So many directories are read side by side, since a far server's answers take their time. */
const DIRECTORIES_AT_ONCE = 8;
/**
 * So many requests for entries are under way together after the first one. Servers give a hundred entries at
 * a time, and most directories have no more.
 */
const PAGES_AT_ONCE = 8;
const MOST_EMPTY_PAGES = 8;

/** Sends one request, unless the work was stopped before or is stopped meanwhile. */
async function ask<T>(assertCurrent: AssertCurrent, request: () => Promise<T>): Promise<T> {
  assertCurrent();
  try {
    return await request();
  } finally {
    // If the session has gone, that is the reason of whatever else went wrong.
    assertCurrent();
  }
}

/** The times are in whole seconds, since the protocol tells no more. */
export const remoteMetadata = (found: RemoteStats): NodeMetadata => contentOf(found, found.mtime);

export interface TreeEntry {
  path: string;
  /** The path below the tree's root. */
  inTree: string;
  attrs: RemoteStats;
}

interface WalkOptions {
  mostLevels?: number;
  /** Called for a folder that may not be read; without it, the walk fails there. */
  refused?: (inTree: string) => void;
  /** Counts what `see` keeps, also after the walk. */
  memory?: TreeMemory;
}

/**
 * Shows all that is below a folder to `see`, a folder before what is in it. Where `see` gives false, that folder isn't
 * entered.
 */
export async function walkRemoteTree(
  files: RemoteFiles,
  root: string,
  assertCurrent: AssertCurrent,
  see: (entry: TreeEntry) => Promise<unknown> | unknown,
  { mostLevels = MOST_LEVELS, refused, memory }: WalkOptions = {},
): Promise<void> {
  using meanwhile = new TreeMemory();
  interface Folder {
    path: string;
    inTree: string;
    level: number;
  }
  const look = async ({ path, inTree, level }: Folder, found: Folder[]) => {
    if (level >= mostLevels) throw new TransferError('SFTP_TRANSFER_LIMIT');
    for await (const page of readRemoteDirectory(files, path, assertCurrent)) {
      const visit = async ({ filename, attrs }: RemoteFileEntry) => {
        if (isBesideName(filename)) return;
        const inner = {
          path: checkedPath(posix.join(path, filename)),
          inTree: posix.join(inTree, filename),
        };
        (memory ?? meanwhile).add(inner.path);
        const matters = (await see({ ...inner, attrs })) !== false;
        if (matters && attrs.isDirectory()) found.push({ ...inner, level: level + 1 });
      };
      await Promise.all(page.map(visit));
    }
  };
  await inParallel<Folder>([{ path: root, inTree: '', level: 0 }], async (folder, found) => {
    try {
      await look(folder, found);
    } catch (error) {
      const isClosed = folder.inTree !== '' && isRefused(error, STATUS_CODE.PERMISSION_DENIED);
      if (!refused || !isClosed) throw error;
      refused(folder.inTree);
    }
  });
}

/**
 * Visits several at once. The newest of those that wait goes first, so that few wait. After a failure nothing
 * new begins.
 */
async function inParallel<T>(waiting: T[], visit: (one: T, waiting: T[]) => Promise<void>): Promise<void> {
  const visiting = new Set<Promise<void>>();
  const failures: unknown[] = [];
  while (visiting.size > 0 || (waiting.length > 0 && failures.length === 0)) {
    const next = failures.length === 0 && visiting.size < DIRECTORIES_AT_ONCE ? waiting.pop() : undefined;
    if (next !== undefined) {
      const visited: Promise<void> = visit(next, waiting)
        .catch((error) => void failures.push(error))
        .finally(() => visiting.delete(visited));
      visiting.add(visited);
    } else await Promise.race(visiting);
  }
  if (failures.length > 0) throw failures[0];
}

/** Gives a directory's entries page by page, and closes the directory however that ends. */
export async function* readRemoteDirectory(
  files: RemoteFiles,
  path: string,
  assertCurrent: AssertCurrent,
): AsyncGenerator<RemoteFileEntry[]> {
  const directory = await files.openDirectory(path);
  try {
    let emptyPages = 0;
    for (let requests = 1; ; requests = PAGES_AT_ONCE) {
      const asked = Array.from({ length: requests }, () =>
        ask(assertCurrent, () => files.readDirectory(directory)),
      );
      for (const page of await Promise.all(asked)) {
        if (!page) return;
        emptyPages = page.length === 0 ? emptyPages + 1 : 0;
        if (emptyPages > MOST_EMPTY_PAGES) throw new TransferError('SFTP_TRANSFER_FAILED');
        yield page.filter(({ filename }) => filename !== '.' && filename !== '..').map(checkName);
      }
    }
  } finally {
    await files.close(directory).catch(() => {
      throw new TransferError('SFTP_TRANSFER_UNKNOWN');
    });
  }
}

function checkName(entry: RemoteFileEntry): RemoteFileEntry {
  if (checkedName(entry.filename).includes('/')) refuseUnsafe();
  return entry;
}
