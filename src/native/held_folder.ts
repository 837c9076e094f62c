import type { BigIntStats } from 'node:fs';
import type { NodeIdentity } from './operations';

/**
 * A file or folder that is open until its block ends. These methods concern all that belongs to it besides
 * its content.
 */
export interface HeldNode extends Disposable {
  /** Sets the permission bits, as far as the disk has any, which no disk of Windows does. */
  setRights(rights: number): void;
  /**
   * Gives this file the owner, rights and attributes of the one that it replaces. False when this user may
   * not give it the same owner.
   */
  becomeLike(other: HeldFile): boolean;
  /**
   * Gives a node that was moved to another disk what it had before, as far as that disk can hold it and this
   * user may set it.
   */
  keepFactsOf(other: HeldNode, info: BigIntStats): void;
}

export interface HeldFile extends HeldNode {
  readonly descriptor: number;
  readonly info: BigIntStats;
}

/**
 * A folder that is held until its block ends. Its methods take bare names, and work in this very folder,
 * whatever becomes of its path.
 */
export interface HeldFolder extends HeldNode {
  isIdentity(identity: NodeIdentity): boolean;
  /**
   * A path to a name in the folder, for Node's own calls. It leads there only until something waits. "." is
   * the folder itself.
   */
  pathTo(name: string): string | Buffer;
  /** Describes the node itself, even when it is a link. */
  lstat(name: string): BigIntStats;
  /** Whether this user may add and remove names in a folder of this name. */
  mayChange(name: string): boolean;
  /** Opens a file for reading. Refuses a link. */
  open(name: string): HeldFile;
  /** Opens a file for writing into what it holds. */
  openToWrite(name: string): HeldFile;
  /** Creates a file for writing and reading, which nobody else can open so far. */
  create(name: string): HeldFile;
  /** Renames a node, perhaps into another folder of the same volume. Refuses a name that is taken. */
  rename(name: string, newName: string, to?: HeldFolder): void;
  /** Renames a node. Whatever had the new name is gone then. */
  renameOver(name: string, newName: string, to?: HeldFolder): void;
  /** Gives a file a second name. Refuses a name that is taken. */
  link(name: string, newName: string, to?: HeldFolder): void;
  /** Swaps two names. Both have a node at every moment. Not every system can do that, see `isSupported`. */
  swap(name: string, other: string, to?: HeldFolder): void;
  unlink(name: string): void;
  /** Like `keepFactsOf`, for a link in this folder. */
  keepLinkFacts(name: string, info: BigIntStats): void;
  /** Makes the folder's names durable. */
  sync(): void;
  /** Makes everything durable that was written to the folder's disk, where the system can do that at once. */
  syncDisk?(): void;
}

/** What a folder is held for: to act on names in it, or also to list it and to make it durable. */
export type FolderUse = 'names' | 'reading';

/** Holds a folder. No part of its path may be a link. */
export type HoldFolder = (path: string, use?: FolderUse) => HeldFolder;

const UNSUPPORTED = ['EINVAL', 'ENOSYS', 'ENOTSUP'];

/** Makes a call. False when the system, or the file system, has no such call; nothing has happened then. */
export function isSupported(call: () => void): boolean {
  try {
    call();
    return true;
  } catch (error) {
    if (UNSUPPORTED.includes((error as { code?: string }).code ?? '')) return false;
    throw error;
  }
}
