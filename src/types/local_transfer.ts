/** What travels between the page, the service and the copies between folders of this machine. */
import type { LocalTransferErrorCode } from '../local/transfer_error';

/** Only "copy" and "move" between two folders of this machine can run so far. */
export type LocalTransferOperation = 'copy' | 'move' | 'compress' | 'extract' | 'upload' | 'download';

export interface LocalTransferEndpoint {
  kind: 'local' | 'sftp' | 'ftp';
  /** Of this machine: "local:" and the device's id. */
  resourceId: string;
  label: string;
}

/** What to do where the target has the name already. */
export type LocalTransferConflictPolicy = 'ask' | 'overwrite' | 'skip' | 'keep-both';

/** What was done there. A folder that would be overwritten is merged. */
export type LocalTransferDecision = 'overwrite' | 'skip' | 'keep-both' | 'merge-directory';

export interface LocalTransferRequest {
  operation: LocalTransferOperation;
  source: LocalTransferEndpoint;
  target: LocalTransferEndpoint;
  sourcePaths: string[];
  /** A folder. */
  targetPath: string;
  /** Null asks for the one of the preferences. */
  conflictPolicy: LocalTransferConflictPolicy | null;
}

/** What became of one file or folder. */
export interface LocalTransferItem {
  itemId: string;
  sourcePath: string;
  targetPath: string;
  /** Of a "partial" one something may stand in the target. */
  status: 'completed' | 'skipped' | 'failed' | 'partial';
  bytes: number;
  errorCode: LocalTransferErrorCode | null;
  /** Null where nothing stood in the way. */
  decision: LocalTransferDecision | null;
}

/** How far an attempt has come, in all. */
export interface LocalTransferProgress {
  /** Folders count as files. Null until the work has been counted. */
  totalFiles: number | null;
  totalBytes: number | null;
  completedFiles: number;
  completedBytes: number;
  items: LocalTransferItem[];
  /** Paths that exist, or may exist, half written. */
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

/** Names a task as whoever asks last saw it; a retry makes the older attempt stale. */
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
  /** Nobody could confirm how it ended. */
  | 'unknown';

/** All times are milliseconds since 1970. */
export interface LocalTransferTask extends LocalTransferAction, LocalTransferProgress {
  deviceId: string;
  /** Grows with every change of the attempt. */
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
  /** False once the person has given up an "unknown" task. */
  tracking: boolean;
  /** Waits for the person's answer. */
  pendingConflict: LocalTransferConflict | null;
  /** The oldest comes first. */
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

/** A task as the page sees it, with what can be done about it now. */
export interface LocalTransferTaskView extends LocalTransferTask {
  resumeQueued: boolean;
  capabilities: LocalTransferCapabilities;
}

export interface LocalTransferList {
  deviceId: string;
  revision: number;
  /** The newest comes first. */
  tasks: LocalTransferTaskView[];
  preferences: LocalTransferPreferences;
}

interface LocalTransferNews {
  deviceId: string;
  /** What is not newer than the list that one has is in it already. */
  revision: number;
  timestamp: number;
}

export type LocalTransferEvent =
  | ({ type: 'upsert'; sequence: number; task: LocalTransferTaskView } & LocalTransferNews &
      LocalTransferAction)
  | ({ type: 'removed'; sequence: number } & LocalTransferNews & LocalTransferAction)
  | ({ type: 'preferences'; preferences: LocalTransferPreferences } & LocalTransferNews)
  /** The history can't be stored any more, so nothing goes on. */
  | ({ type: 'storage-error'; errorCode: LocalTransferErrorCode } & LocalTransferNews);

/** What was copied or cut, for a paste within the program. */
export interface LocalTransferClipboardEntry {
  kind: 'internal';
  operation: 'copy' | 'move';
  paths: string[];
  token: string;
}

export interface LocalTransferPaste {
  /** New for each paste; the same one again gives the same task. */
  requestId: string;
  token: string;
  targetPath: string;
  conflictPolicy: LocalTransferConflictPolicy | null;
}
