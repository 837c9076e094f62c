import { type BigIntStats, rmdirSync } from 'node:fs';
import { posix } from 'node:path';
import { LocalFileError } from '../../class/local/path';
import { isWriteProtected } from '../../common/file_rights';
import { changed, requireFolder, requireNode } from '../identity';
import type { RemoveRequest } from '../operations';
import { PosixFolder } from './folder';

/** So much goes within the time that a person waits. */
const MAX_NODES = 100_000;
const MAX_DEPTH = 128;

export function remove({ path, expected }: RemoveRequest): void {
  using folder = PosixFolder.at(posix.dirname(path));
  const name = posix.basename(path);
  requireFolder(folder, expected);
  const node = folder.lstat(name);
  requireNode(node, expected);
  new Removal(node.dev).remove(folder, name, node, 0);
}

/** Goes from the bottom up, and stops at the first node that is protected or belongs to another disk. */
class Removal {
  #nodes = 0;

  constructor(private readonly volume: bigint) {}

  remove(folder: PosixFolder, name: string, node: BigIntStats, depth: number): void {
    this.#nodes++;
    if (this.#nodes > MAX_NODES || depth > MAX_DEPTH) throw new LocalFileError('LOCAL_RESOURCE_LIMIT');
    if (!node.isSymbolicLink()) {
      if (node.dev !== this.volume) throw new LocalFileError('LOCAL_FILE_UNSUPPORTED');
      if (isWriteProtected(node)) throw new LocalFileError('LOCAL_FILE_READ_ONLY');
    }
    if (!node.isDirectory()) {
      folder.unlink(name);
      return;
    }
    this.#empty(folder, name, node, depth);
    rmdirSync(folder.pathTo(name));
  }

  #empty(folder: PosixFolder, name: string, node: BigIntStats, depth: number): void {
    using inner = new PosixFolder(folder.open(name).descriptor);
    if (inner.info.ino !== node.ino) throw changed();
    const names = inner.names();
    try {
      for (let entry = names.readSync(); entry; entry = names.readSync())
        this.remove(inner, entry.name, inner.lstat(entry.name), depth + 1);
    } finally {
      names.closeSync();
    }
    // Somebody may have put another one in its place.
    if (folder.lstat(name).ino !== node.ino) throw changed();
  }
}
