import type { TransferErrorCode } from '../../common/transfer_error';
import type { NodeMetadata } from '../../local/tree_stamp';
import type { TransferConnection } from './connection';
import type { StandingFiles } from './standing_files';
import type { RefusedPath, TransferTask } from './types';

/** What the queue of file transfers asks of a running transfer, and what the transfer tells the queue. */

/**
 * What a transfer finds out or decides about its own record; everything else in the record is the queue's.
 */
export type TransferReport = Partial<
  Pick<
    TransferTask,
    | 'termId'
    | 'isDirectory'
    | 'state'
    | 'phase'
    | 'completedBytes'
    | 'totalBytes'
    | 'bytesPerSecond'
    | 'startedAt'
    | 'endedAt'
    | 'errorCode'
    | 'failedFile'
    | 'leftOut'
    | 'agreement'
  >
>;

export interface TransferOrder {
  /** The record as it was queued. */
  task: TransferTask;
  connection: TransferConnection;
  /** Something stood at the target, and the person has agreed to replace it. */
  allowOverwrite: boolean;
  /** For a folder that is replaced: the files that were in the way when the person agreed. */
  standing: StandingFiles | null;
  /** The person has agreed to write over the old file where the server has no room for both. */
  mayRiskOld: boolean;
  /**
   * When the person was asked last, in milliseconds since 1970. An attempt that goes on by itself keeps that
   * time.
   */
  agreedAt: number;
  /** Stores a change of the record at once. Where that fails, the transfer may read and write nothing more. */
  report(change: TransferReport): void;
  /** Gives a waiting transfer's turn to others. Later the transfer goes on beside them. */
  rest(): void;
  /**
   * Fails when the source or the target is no longer what the person was asked about. For a folder it gives
   * what has come or changed at the target since, by the paths there: that stays as it is. Called before
   * anything is written, and again before anything gets its name.
   */
  checkTarget(signal: AbortSignal): Promise<string[]>;
  /**
   * Called once, when the run is over, also when its end couldn't be stored. Where an end had to be reported
   * before that, `lateEnd` tells how the run really ended.
   */
  settled(lateEnd?: TransferReport): void;
}

/** One attempt at one task. */
export interface TransferExecution {
  /** The attempt's own copy of the record, in step with what it has reported. */
  readonly task: Readonly<TransferTask>;
  /** The attempt has closed all its files, so that the next one may begin. True before the last report. */
  readonly isOver: boolean;
  readonly mayPause: boolean;
  /** The attempt was ended by nothing but its line, and its connection has another line by now. */
  readonly isCutOff: boolean;
  /** The server answers nothing, and the transfer goes on once it does. */
  readonly isWaiting: boolean;
  /** The first call begins the attempt, and every call waits for its end. Fails only when that end can't be stored. */
  start(): Promise<void>;
  /** Completes once no more bytes move. */
  pause(): Promise<void>;
  resume(): void;
  /**
   * Cancels an attempt, also one that hasn't started. Completes when the attempt has stopped, or when nobody
   * could confirm that in time.
   */
  cancel(code?: TransferErrorCode): Promise<void>;
}

/** One file or folder of a request. */
export interface TransferItem {
  /** The path exactly as the page has given it. */
  sourcePath: string;
  targetPath: string;
  filename: string;
}

export interface TransferInspection {
  /** Differs as soon as the target is another one: a file with other content, or a folder in another place. */
  stamp: string;
  /** Where a folder would be merged into one that exists: the files there that are in the way. */
  standing: StandingFiles | null;
  /** The source as it was when somebody looked; null for a folder, which is sent as it is when its turn comes. */
  source: NodeMetadata | null;
  /** The target exists. */
  conflict: boolean;
  /**
   * Something at the target would be replaced, which isn't so where a folder merely merges into another one.
   */
  replaces: boolean;
  /**
   * When the newest file that would be replaced was changed, in milliseconds since 1970; infinity where
   * nobody can tell.
   */
  newest: number;
  /** The target's line in the list of its folder; only for files over FTP. */
  listed?: string | undefined;
  isDirectory: boolean;
}

export interface PreparedTransferBatch {
  /** The target directory, with all links on the way followed. */
  directory: string;
  /** The items in the order of the request. */
  items: (TransferItem & TransferInspection)[];
  refused: RefusedPath[];
}

/** Called before and after every wait; throws when the work must stop. */
export type AssertCurrent = () => void;
