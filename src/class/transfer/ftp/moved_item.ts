/** What a transfer over FTP moves: one file or folder that somebody has asked for. */
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { TransferOptions } from '../../ftp/data_transfer';
import type { KeepPart } from '../../ftp/store_file';
import type { ArrivedFiles } from '../arrived_files';
import type { TreeMemory } from '../tree_memory';
import type { SkippedFiles } from './skipped_files';

/** What an earlier attempt has left for this one, and this one leaves for the next. */
export interface Attempt {
  /** Undefined in the first one. All times are in milliseconds since 1970. */
  earlier: EarlierAttempts | undefined;
  /** What has been changed at the target after this time, and not by this attempt, is somebody's own. */
  begunAt: number;
  /** The files of a folder that have come to its target, in this attempt, too. */
  arrived: ArrivedFiles;
  /** Counts what is remembered of the folder that is moved. */
  memory: TreeMemory;
  /** Tells by its path at the source whether a file is moved in this attempt. */
  isChosen(path: string): boolean;
  keepPart: KeepPart;
}

export interface EarlierAttempts {
  /** When the transfer was asked for. */
  since: number;
  /** When the last attempt ended. */
  until: number;
  /**
   * When the person was asked last about what is replaced. An attempt that goes on by itself leaves alone what somebody has
   * changed after that.
   */
  asked: number;
  /** What had been changed by then, the person has agreed to replace. */
  seen: number;
}

/** What the person has agreed to replace. */
export interface Agreement {
  /** A file or folder that has the name at the target may be replaced. */
  mayReplace: boolean;
  /** The version of it that the person was asked about. Undefined where any may be replaced. */
  agreedOn?: string | undefined;
}

export interface MoveOptions extends TransferOptions {
  attempt: Attempt;
}

/** A file or folder that has been looked into. */
export interface PreparedItem {
  isDirectory: boolean;
  totalBytes: number;
  /** The file on the server that it replaces, as its folder lists it. */
  replaced?: string | undefined;
  move(options: MoveOptions): Promise<void>;
}

export interface MovedItem {
  name: string;
  /** Gives why the item can't be transferred, where it is of such a kind. */
  prepare(signal: AbortSignal, skipped: SkippedFiles, attempt: Attempt): Promise<PreparedItem | string>;
}

/** Refuses several items of one name: each would take the place of the one before. */
export function requireOwnNames(names: string[]): void {
  if (new Set(names).size < names.length) throw new Refusal(say('PASTE_SAME_NAMES'));
}
