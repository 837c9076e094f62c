import { posix } from 'node:path';
import { isLocalFilePathWithin } from '../local/path';
import type { RemoteFiles } from '../sftp/remote_files';
import type { RemoteFileEntry, RemoteStats } from '../sftp/remote_stats';
import { openTransferDirectory, transferTimeout } from './bounded_wait';
import { SftpTransferError } from './errors';
import type { AssertCurrent } from './execution';
import { transferText } from './requests';
import {
  MAX_NAME_LENGTH,
  MOST_LEVELS,
  type NodeMetadata,
  refuseUnsafe,
  requireInnerText,
  TreeStamp,
  type TreeUse,
} from './tree_stamp';

export interface ScanBudget {
  /** Of each single request; a whole scan takes as long as it takes. */
  ioTimeoutMs: number;
  /** Also how deep a tree may be. */
  maxOpenDirectories: number;
}

export const createSftpTransferScanBudget = (): ScanBudget => ({
  ioTimeoutMs: 10_000,
  maxOpenDirectories: MOST_LEVELS,
});

/** A far server's answers take their time, so some directories are read side by side. */
const DIRECTORIES_AT_ONCE = 8;
/** Servers give a hundred entries at a time; most directories have no more. */
const PAGES_AT_ONCE = 8;
const MOST_EMPTY_PAGES = 8;
/** The same rules on every server. */
const PLATFORM = 'linux';

interface Directory {
  path: string;
  inTree: string;
  level: number;
}

/** Asks for one thing, in time, and only while the answer is wanted. */
type Ask = <T>(request: () => Promise<T>) => Promise<T>;

export function askInTime({ ioTimeoutMs }: ScanBudget, assertCurrent: AssertCurrent): Ask {
  return async (request) => {
    assertCurrent();
    try {
      return await transferTimeout(request(), ioTimeoutMs);
    } finally {
      // A session that has gone is the reason of whatever else went wrong.
      assertCurrent();
    }
  };
}

/** The protocol tells neither an inode nor when a change was made, and times in whole seconds. */
export const remoteMetadata = (found: RemoteStats): NodeMetadata => [
  found.isDirectory(),
  found.mode,
  found.size,
  found.mtime,
  null,
  null,
  null,
];

export async function stampRemoteTree(
  files: RemoteFiles,
  root: string,
  use: TreeUse,
  assertCurrent: AssertCurrent,
  budget: ScanBudget,
): Promise<string> {
  const ask = askInTime(budget, assertCurrent);
  const realRoot = await ask(() => files.realPath(root));
  const stamp = new TreeStamp();
  const found: Directory[] = [{ path: root, inTree: '', level: 0 }];

  async function visit({ path, inTree, level }: Directory): Promise<void> {
    if (level >= budget.maxOpenDirectories) throw new SftpTransferError('SFTP_TRANSFER_LIMIT');
    for await (const page of readRemoteDirectory(files, path, ask, budget)) {
      const add = async ({ filename, attrs }: RemoteFileEntry) => {
        const entry = {
          path: transferText(posix.join(path, filename)),
          inTree: posix.join(inTree, filename),
        };
        const link = attrs.isSymbolicLink() ? await readInnerLink(entry.path) : null;
        if (link === null && !attrs.isFile() && !attrs.isDirectory()) refuseUnsafe();
        stamp.add(entry.inTree, remoteMetadata(attrs), link);
        if (attrs.isDirectory()) found.push({ ...entry, level: level + 1 });
      };
      await Promise.all(page.map(add));
    }
  }

  async function readInnerLink(path: string): Promise<string> {
    if (use === 'target') refuseUnsafe();
    const [text, real] = await Promise.all([
      ask(() => files.readLink(path)),
      ask(() => files.realPath(path)),
      // Many servers give a real path also where nothing is.
      ask(() => files.stat(path)),
    ]);
    requireInnerText(root, path, text, PLATFORM);
    if (!isLocalFilePathWithin(realRoot, real, PLATFORM)) refuseUnsafe();
    return text;
  }

  await inParallel(found, visit);
  return stamp.toString();
}

/** The newest come first, so that those that wait stay few. After a failure nothing begins any more. */
export async function inParallel<T>(waiting: T[], visit: (one: T) => Promise<void>): Promise<void> {
  const visiting = new Set<Promise<void>>();
  const failures: unknown[] = [];
  while (visiting.size > 0 || (waiting.length > 0 && failures.length === 0)) {
    const next = failures.length === 0 && visiting.size < DIRECTORIES_AT_ONCE ? waiting.pop() : undefined;
    if (next !== undefined) {
      const visited: Promise<void> = visit(next)
        .catch((error) => void failures.push(error))
        .finally(() => visiting.delete(visited));
      visiting.add(visited);
    } else await Promise.race(visiting);
  }
  if (failures.length > 0) throw failures[0];
}

/** Page by page, with the directory closed however that ends. */
export async function* readRemoteDirectory(
  files: RemoteFiles,
  path: string,
  ask: Ask,
  { ioTimeoutMs }: ScanBudget,
): AsyncGenerator<RemoteFileEntry[]> {
  const directory = await openTransferDirectory(files, path, ioTimeoutMs);
  try {
    let emptyPages = 0;
    for (let requests = 1; ; requests = PAGES_AT_ONCE) {
      const asked = Array.from({ length: requests }, () => ask(() => files.readDirectory(directory)));
      for (const page of await Promise.all(asked)) {
        if (!page) return;
        emptyPages = page.length === 0 ? emptyPages + 1 : 0;
        if (emptyPages > MOST_EMPTY_PAGES) throw new SftpTransferError('SFTP_TRANSFER_FAILED');
        yield page.filter(({ filename }) => filename !== '.' && filename !== '..').map(checkName);
      }
    }
  } finally {
    await transferTimeout(files.close(directory)).catch(() => {
      throw new SftpTransferError('SFTP_TRANSFER_UNKNOWN');
    });
  }
}

function checkName(entry: RemoteFileEntry): RemoteFileEntry {
  if (transferText(entry.filename, MAX_NAME_LENGTH).includes('/')) refuseUnsafe();
  return entry;
}
