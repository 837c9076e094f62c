import type { TransferErrorCode } from '../../common/transfer_error';
import type { NodeMetadata } from '../../local/tree_stamp';
import type { TransferConnection } from './connection';
import type { StandingFiles } from './standing_files';
import type { RefusedPath, TransferTask } from './types';

/** What the queue of file transfers asks of a running one, and what it hears back. */

/** What a transfer finds out or decides about its own record; everything else in it is the queue's. */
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
  /** As it was queued. */
  task: TransferTask;
  connection: TransferConnection;
  /** Something stood at the target, and the person has agreed to replace it. */
  allowOverwrite: boolean;
  /** Of a folder that is replaced: what was in the way when the person agreed. */
  standing: StandingFiles | null;
  /** The person has agreed to write over the old file where the server has no room for both. */
  mayRiskOld: boolean;
  /** Stores a change at once. After a failure nothing more may be read or written. */
  report(change: TransferReport): void;
  /**
   * Fails when the source or the target is no longer what the person was asked about. Of a folder it gives what has come or
   * changed in it since, by the paths there: that stays as it is. Called before anything is written, and again before
   * anything gets its name.
   */
  checkTarget(signal: AbortSignal): Promise<string[]>;
  /**
   * Called once, when the run is over, also when its end couldn't be stored. With how it really ended when it had to be
   * reported before that.
   */
  settled(lateEnd?: TransferReport): void;
}

/** One attempt at one task. */
export interface TransferExecution {
  /** Its own copy of the record, in step with what it has reported. */
  readonly task: Readonly<TransferTask>;
  /** It has let go of all that it had open, and can be tried again. Known before the last report. */
  readonly isOver: boolean;
  readonly mayPause: boolean;
  /** Only its line has ended it, and its connection has another one by now. */
  readonly isCutOff: boolean;
  /** Begins at the first call; every call waits for the same end. Fails only when the end can't be stored. */
  start(): Promise<void>;
  /** Done once nothing moves any more. */
  pause(): Promise<void>;
  resume(): void;
  /** Also ends one that hasn't started. Done when it has stopped, or nobody could confirm that in time. */
  cancel(code?: TransferErrorCode): Promise<void>;
}

/** One file or folder of a request. */
export interface TransferItem {
  /** Exactly as it was asked for. */
  sourcePath: string;
  targetPath: string;
  filename: string;
}

export interface TransferInspection {
  /** Differs as soon as the target is another one: a file with other content, or a folder in another place. */
  stamp: string;
  /** Of a folder that exists: what in it is in the way. */
  standing: StandingFiles | null;
  /** Of a file; a folder is sent as it is when its turn comes. */
  source: NodeMetadata | null;
  /** The target exists. */
  conflict: boolean;
  /** Something that stands there would give way. */
  replaces: boolean;
  /** When the newest of that was changed, in milliseconds since 1970; infinity where nobody can tell. */
  newest: number;
  /** A file that stands there, as its folder lists it; only over FTP. */
  listed?: string | undefined;
  isDirectory: boolean;
}

export interface PreparedTransferBatch {
  /** The target directory in its normal form. */
  directory: string;
  /** In the order of the request. */
  items: (TransferItem & TransferInspection)[];
  refused: RefusedPath[];
}

/** Called before and after every wait; throws when the work must stop. */
export type AssertCurrent = () => void;
