/** Messages about copying and moving between folders of this machine. */
import type { LocalTransferErrorCode } from '../local/transfer_error';

/** So far only "copy" and "move" between two folders of this machine can run. */
export type LocalTransferOperation = 'copy' | 'move' | 'compress' | 'extract' | 'upload' | 'download';

export interface LocalTransferEndpoint {
  kind: 'local' | 'sftp' | 'ftp';
  /** For this machine: "local:" and the device's id. */
  resourceId: string;
  label: string;
}

/** What to do when the target folder already has something of the same name. */
export type LocalTransferConflictPolicy = 'ask' | 'overwrite' | 'skip' | 'keep-both';

/** What was done about such a name. Overwriting a folder merges the two. */
export type LocalTransferDecision = 'overwrite' | 'skip' | 'keep-both' | 'merge-directory';

export interface LocalTransferRequest {
  operation: LocalTransferOperation;
  source: LocalTransferEndpoint;
  target: LocalTransferEndpoint;
  sourcePaths: string[];
  /** The folder that the files go to. */
  targetPath: string;
  /** Null stands for the policy in the preferences. */
  conflictPolicy: LocalTransferConflictPolicy | null;
}

/** The result for one file or folder. */
export interface LocalTransferItem {
  itemId: string;
  sourcePath: string;
  targetPath: string;
  /** "partial" means that a part of the item may be in the target folder. */
  status: 'completed' | 'skipped' | 'failed' | 'partial';
  bytes: number;
  errorCode: LocalTransferErrorCode | null;
  /** Null when nothing in the target folder had the same name. */
  decision: LocalTransferDecision | null;
}

/** How far an attempt has come. */
export interface LocalTransferProgress {
  /** Files and folders together. Both totals are null until they have been counted. */
  totalFiles: number | null;
  totalBytes: number | null;
  completedFiles: number;
  completedBytes: number;
  items: LocalTransferItem[];
  /** Paths at which an incomplete file may have been left. */
  partialFiles: string[];
}

export interface LocalTransferConflict {
  conflictId: string;
  sourcePath: string;
  targetPath: string;
  kind: 'file' | 'directory' | 'type-mismatch';
}

export interface LocalTransferPreferences {
  /** How many transfers run at once. */
  concurrency: number;
  conflictPolicy: LocalTransferConflictPolicy;
  historyDays: 7 | 30 | 90;
  maxHistory: number;
}

/**
 * Names a task as the caller last saw it. If it was retried since, the attempt no longer matches, and the
 * action is refused.
 */
export interface LocalTransferAction {
  taskId: string;
  attempt: number;
}

export interface LocalTransferAttempt extends Omit<LocalTransferProgress, 'totalFiles' | 'totalBytes'> {
  attempt: number;
  state: 'failed' | 'canceled';
  endedAt: number;
  errorCode: LocalTransferErrorCode | null;
}

export type LocalTransferState =
  | 'queued'
  | 'running'
  | 'paused'
  | 'completed'
  | 'failed'
  | 'canceled'
  /** Nobody could confirm how the transfer ended. */
  | 'unknown';

/** A transfer as it is stored. All times are milliseconds since 1970. */
export interface LocalTransferTask extends LocalTransferAction, LocalTransferProgress {
  deviceId: string;
  /** A number that grows with every change of the attempt. */
  sequence: number;
  operation: LocalTransferOperation;
  source: LocalTransferEndpoint;
  target: LocalTransferEndpoint;
  sourceSummary: string;
  targetSummary: string;
  bytesPerSecond: number;
  remainingSeconds: number | null;
  state: LocalTransferState;
  createdAt: number;
  startedAt: number | null;
  endedAt: number | null;
  lastConfirmedAt: number | null;
  retryCount: number;
  conflictPolicy: LocalTransferConflictPolicy;
  errorCode: LocalTransferErrorCode | null;
  /** False once the person has given up a task in the state "unknown". */
  tracking: boolean;
  /** The question that waits for the person's answer. */
  pendingConflict: LocalTransferConflict | null;
  /** The oldest attempt comes first. */
  previousAttempts: LocalTransferAttempt[];
}

export interface LocalTransferCapabilities {
  pause: boolean;
  resume: boolean;
  cancel: boolean;
  retry: boolean;
  probe: boolean;
  stopTracking: boolean;
  clear: boolean;
  revealSource: boolean;
  revealTarget: boolean;
}

/** A task as the page sees it, with the actions that are possible now. */
export interface LocalTransferTaskView extends LocalTransferTask {
  resumeQueued: boolean;
  capabilities: LocalTransferCapabilities;
}

export interface LocalTransferList {
  deviceId: string;
  revision: number;
  /** The newest task comes first. */
  tasks: LocalTransferTaskView[];
  preferences: LocalTransferPreferences;
}

interface LocalTransferNews {
  deviceId: string;
  /**
   * Grows with every event. If it isn't higher than the revision of a list, that list contains the change
   * already.
   */
  revision: number;
  timestamp: number;
}

export type LocalTransferEvent =
  | ({ type: 'upsert'; sequence: number; task: LocalTransferTaskView } & LocalTransferNews &
      LocalTransferAction)
  | ({ type: 'removed'; sequence: number } & LocalTransferNews & LocalTransferAction)
  | ({ type: 'preferences'; preferences: LocalTransferPreferences } & LocalTransferNews)
  /** The history can't be stored any more, so no transfer goes on. */
  | ({ type: 'storage-error'; errorCode: LocalTransferErrorCode } & LocalTransferNews);

/** The files that were copied or cut, to be pasted within this program. */
export interface LocalTransferClipboardEntry {
  kind: 'internal';
  operation: 'copy' | 'move';
  paths: string[];
  token: string;
}

export interface LocalTransferPaste {
  /** A new id for each paste. A repeated request with the same id gives the same task. */
  requestId: string;
  token: string;
  targetPath: string;
  conflictPolicy: LocalTransferConflictPolicy | null;
}
