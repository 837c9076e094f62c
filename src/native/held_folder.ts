import type { BigIntStats } from 'node:fs';
import type { NodeIdentity } from './operations';

/** What is open until its block ends, with all that belongs to it besides its content. */
export interface HeldNode extends Disposable {
  /** As far as the disk knows any, which no disk of Windows does. */
  setRights(rights: number): void;
  /** For a file that replaces the other one. False where this user may not give it the same owner. */
  becomeLike(other: HeldFile): boolean;
  /** For what is moved to another disk: as much as that disk can hold, and this user may give. */
  keepFactsOf(other: HeldNode, info: BigIntStats): void;
}

export interface HeldFile extends HeldNode {
  readonly descriptor: number;
  readonly info: BigIntStats;
}

/**
 * A folder that is held until its block ends. Its names are bare ones, and what is done to them happens in
 * this folder, whatever becomes of its path.
 */
export interface HeldFolder extends HeldNode {
  isIdentity(identity: NodeIdentity): boolean;
  /** A way to a name in it for Node's own calls, as long as nothing waits; "." is the folder itself. */
  pathTo(name: string): string | Buffer;
  /** Of the node itself, when it is a link. */
  lstat(name: string): BigIntStats;
  /** Whether this user may give names in a folder in it, and take them. */
  mayChange(name: string): boolean;
  /** For reading, and no link. */
  open(name: string): HeldFile;
  /** For writing into what is there. */
  openToWrite(name: string): HeldFile;
  /** A new file to write and read, for nobody else so far. */
  create(name: string): HeldFile;
  /** Refuses a name that is taken, there or in another folder of the same volume. */
  rename(name: string, newName: string, to?: HeldFolder): void;
  /** Takes the name from whatever has it, which is gone then. */
  renameOver(name: string, newName: string, to?: HeldFolder): void;
  /** A second name for a file. Refuses one that is taken. */
  link(name: string, newName: string, to?: HeldFolder): void;
  /** Both names hold a node at every moment. Not every system can do that, see `isSupported`. */
  swap(name: string, other: string, to?: HeldFolder): void;
  unlink(name: string): void;
  /** As `keepFactsOf`, for a link in it. */
  keepLinkFacts(name: string, info: BigIntStats): void;
  /** Makes its names durable. */
  sync(): void;
  /** Makes all durable that was written to its disk, where the system can do that at once. */
  syncDisk?(): void;
}

/** What a folder is held for: to act on names in it, or also to list it and to make it durable. */
export type FolderUse = 'names' | 'reading';

/** Reaches a folder through no link. */
export type HoldFolder = (path: string, use?: FolderUse) => HeldFolder;

const UNSUPPORTED = ['EINVAL', 'ENOSYS', 'ENOTSUP'];

/** False where the system, or the file system, has no such call; nothing has then happened. */
export function isSupported(call: () => void): boolean {
  try {
    call();
    return true;
  } catch (error) {
    if (UNSUPPORTED.includes((error as { code?: string }).code ?? '')) return false;
    throw error;
  }
}
