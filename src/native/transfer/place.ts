import { type BigIntStats, lstatSync } from 'node:fs';
import { LocalTransferError } from '../../class/local_transfer/transfer_error';
import { systemPath } from '../../common/byte_names';
import type { FolderUse, HeldFolder, HoldFolder } from '../held_folder';
import { changed, type NodeVersion, requireContent } from '../identity';

/** A folder that a transfer reads from or writes to, held until its block ends. */
export class Place implements Disposable {
  readonly info: BigIntStats;

  constructor(
    readonly path: string,
    readonly folder: HeldFolder,
  ) {
    this.info = folder.lstat('.');
  }

  static at(hold: HoldFolder, path: string, use?: FolderUse): Place {
    return new Place(path, hold(path, use));
  }

  [Symbol.dispose](): void {
    this.folder[Symbol.dispose]();
  }
}

/** Windows gives a volume one number by a path and another one by what is open, so neither counts. */
const hasDevices = process.platform !== 'win32';

export function versionOf({ dev, ino, mode, size, mtimeNs, ctimeNs }: BigIntStats): NodeVersion {
  return {
    device: hasDevices ? String(dev) : '0',
    inode: String(ino),
    mode: String(mode),
    size: String(size),
    modifiedNs: String(mtimeNs),
    changedNs: String(ctimeNs),
  };
}

/** Null when the name is free. Of the node itself, when it is a link. */
export function lookUp({ folder }: Place, name: string): BigIntStats | null {
  try {
    return folder.lstat(name);
  } catch (error) {
    if ((error as { code?: string }).code === 'ENOENT') return null;
    throw error;
  }
}

/** A folder that was moved away is held all the same, but the person means the one at the path. */
export function requireInPlace({ path, info }: Place): void {
  const present = lstatSync(systemPath(path), { bigint: true });
  if (present.ino !== info.ino || present.dev !== info.dev) throw changed();
}

/** What stands under the new name is something else, or can't be looked at: nobody can tell what has happened. */
export function requireMoved(look: () => BigIntStats, expected: NodeVersion): void {
  try {
    requireContent(look(), expected);
  } catch {
    throw new LocalTransferError('LOCAL_TRANSFER_STATE_UNKNOWN');
  }
}
