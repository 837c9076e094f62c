/** One file or folder that somebody has asked to move over FTP. */
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { TransferOptions } from '../../ftp/data_transfer';
import type { KeepPart } from '../../ftp/store_file';
import type { ArrivedFiles } from '../arrived_files';
import type { TreeMemory } from '../tree_memory';
import type { SkippedFiles } from './skipped_files';

/** What an earlier attempt has left for this one, and what this one leaves for the next. */
export interface Attempt {
  /** Undefined in the first attempt. All times are in milliseconds since 1970. */
  earlier: EarlierAttempts | undefined;
  /** A file at the target that was changed after this time, and not by this attempt, is somebody's own. */
  begunAt: number;
  /** The files of a folder that have come to its target, those of this attempt included. */
  arrived: ArrivedFiles;
  /** Counts the memory that the folder's entries take. */
  memory: TreeMemory;
  /** Tells whether a file is moved in this attempt, by its path at the source. */
  isChosen(path: string): boolean;
  keepPart: KeepPart;
}

export interface EarlierAttempts {
  /** When the transfer was asked for. */
  since: number;
  /** When the last attempt ended. */
  until: number;
  /**
   * When the person was last asked about what is replaced. An attempt that goes on by itself leaves alone
   * what somebody has changed after that.
   */
  asked: number;
  /** The person has agreed to replace what had been changed by this time. */
  seen: number;
}

/** What the person has agreed to replace. */
export interface Agreement {
  /** A file or folder that has the name at the target may be replaced. */
  mayReplace: boolean;
  /** The version of the file that the person was asked about. Undefined where any version may be replaced. */
  agreedOn?: string | undefined;
}

export interface MoveOptions extends TransferOptions {
  attempt: Attempt;
}

/** A file or folder that has been looked into. */
export interface PreparedItem {
  isDirectory: boolean;
  totalBytes: number;
  /** The file on the server that the item replaces, as its folder lists it. */
  replaced?: string | undefined;
  move(options: MoveOptions): Promise<void>;
}

export interface MovedItem {
  name: string;
  /** Looks into the item. Gives a text with the reason where such an item can't be transferred. */
  prepare(signal: AbortSignal, skipped: SkippedFiles, attempt: Attempt): Promise<PreparedItem | string>;
}

/** Refuses several items of one name: each would take the place of the one before. */
export function requireOwnNames(names: string[]): void {
  if (new Set(names).size < names.length) throw new Refusal(say('PASTE_SAME_NAMES'));
}
