import { type BigIntStats, constants, readFileSync, rmdirSync } from 'node:fs';
import { join, posix } from 'node:path';
import { OWNER_FILLS_FOLDER, STICKY } from '../../common/file_rights';
import { LocalError } from '../../local/local_error';
import { MOUNT_TABLE, mountPointsIn } from '../../local/mount_points';
import { changed, requireFolder, requireNode } from '../identity';
import { entriesIn } from '../names';
import type { Progress, RemoveRequest } from '../operations';
import { PosixFolder } from './folder';
import { isAllowed } from './system_calls';

/** Most nodes that are deleted at once. More would take longer than a person waits. */
const MAX_NODES = 100_000;
const MAX_DEPTH = 128;

const USER = BigInt(process.geteuid?.() ?? -1);

/**
 * Looks through the whole tree first, and deletes nothing when something in it can't go. Once the first node
 * has gone, it goes on to the end, even when nobody waits any more.
 */
export async function remove({ path, expected }: RemoveRequest, progress: Progress<null>): Promise<void> {
  using folder = PosixFolder.at(posix.dirname(path));
  const name = posix.basename(path);
  requireFolder(folder, expected);
  const node = folder.lstat(name);
  requireNode(node, expected);
  requireNoMount(join(expected.parentPath, name));
  const removal = new Removal(node.dev, progress);
  await removal.look(folder, name, node, 0);
  await removal.remove(folder, name, node);
}

/**
 * Fails when something is mounted here or below. That can also be a folder of the same disk, which would be
 * emptied in its own place.
 */
function requireNoMount(path: string): void {
  if (process.platform !== 'linux') return;
  for (const mount of mountPointsIn(readFileSync(MOUNT_TABLE, 'utf8')))
    if (mount === path || mount.startsWith(`${path}/`)) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
}

class Removal {
  #nodes = 0;

  constructor(
    private readonly volume: bigint,
    private readonly progress: Progress<null>,
  ) {}

  async look(folder: PosixFolder, name: string, node: BigIntStats, depth: number): Promise<void> {
    this.#nodes++;
    if (this.#nodes > MAX_NODES || depth > MAX_DEPTH) throw new LocalError('LOCAL_RESOURCE_LIMIT');
    await this.#breathe();
    if (this.progress.canceled.aborted) throw new LocalError('LOCAL_OPERATION_CANCELED');
    if (node.isSymbolicLink()) return;
    if (node.dev !== this.volume) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
    // For a node that nobody may change, this fails with an error of its own.
    const canChange = isAllowed(folder.descriptor, name, constants.W_OK);
    if (!node.isDirectory()) return;
    using inner = openFolder(folder, name, node);
    const names = namesIn(inner);
    const isOwn = node.uid === USER;
    if (names.length > 0 && !canChange && !isOwn) throw denied();
    const isSticky = (node.mode & STICKY) !== 0n && !isOwn && USER !== 0n;
    for (const entry of names) {
      const child = inner.lstat(entry);
      if (isSticky && child.uid !== USER) throw denied();
      await this.look(inner, entry, child, depth + 1);
    }
  }

  /** Deletes a node, after all that is below it. */
  async remove(folder: PosixFolder, name: string, node: BigIntStats): Promise<void> {
    await this.#breathe();
    if (!node.isDirectory()) {
      folder.unlink(name);
      return;
    }
    await this.#empty(folder, name, node);
    // Somebody may have put another folder in its place.
    if (folder.lstat(name).ino !== node.ino) throw changed();
    rmdirSync(folder.pathTo(name));
  }

  async #empty(folder: PosixFolder, name: string, node: BigIntStats): Promise<void> {
    using inner = openFolder(folder, name, node);
    const names = namesIn(inner);
    if (names.length > 0 && !isAllowed(folder.descriptor, name, constants.W_OK))
      inner.setRights(Number(node.mode & 0o7777n) | OWNER_FILLS_FOLDER);
    for (const entry of names) {
      const child = inner.lstat(entry);
      if (child.dev !== this.volume) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
      await this.remove(inner, entry, child);
    }
  }

  async #breathe(): Promise<void> {
    if (this.progress.isDue) await this.progress.tell(null);
  }
}

function openFolder(folder: PosixFolder, name: string, { ino }: BigIntStats): PosixFolder {
  const inner = new PosixFolder(folder.open(name).descriptor);
  if (inner.info.ino === ino) return inner;
  inner[Symbol.dispose]();
  throw changed();
}

function namesIn(folder: PosixFolder): string[] {
  folder.enter();
  return entriesIn('.').map(({ name }) => name);
}

const denied = () => new LocalError('LOCAL_FILE_PERMISSION_DENIED');
