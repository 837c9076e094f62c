/** The records that go between the page, the service and the file transfers. */
import type { TransferErrorCode } from '../../common/transfer_error';

export const TRANSFER_DIRECTIONS = ['upload', 'download'] as const;

export type TransferDirection = (typeof TRANSFER_DIRECTIONS)[number];

export const TRANSFER_STATES = [
  'queued',
  'running',
  'paused',
  'completed',
  'failed',
  'canceled',
  /** Nobody could confirm how the transfer ended. */
  'unknown',
] as const;

export type TransferTaskState = (typeof TRANSFER_STATES)[number];

/** The phases in the order in which a transfer goes through them. It can pause only while "transferring". */
export const TRANSFER_PHASES = [
  'queued',
  'preparing',
  'compressing',
  'transferring',
  'extracting',
  'finished',
] as const;

export type TransferPhase = (typeof TRANSFER_PHASES)[number];

/** Names a task and its attempt. After a retry, a request with the older attempt is refused. */
export interface TransferIdentity {
  sourceId: string;
  taskId: string;
  attempt: number;
}

/** One server, port and user that transfers ran against. All times are milliseconds since 1970. */
export interface TransferSource {
  sourceId: string;
  /** Id of the saved host; null for "adhoc". */
  serverId: string | null;
  kind: 'server' | 'adhoc';
  label: string;
  createdAt: number;
  /** A digest of the server's place, which never leaves the main process. */
  fingerprint: string;
}

/** Something in a folder that couldn't come along. */
export interface LeftOutFile {
  /** The path below the folder. */
  file: string;
  errorCode: TransferErrorCode;
}

export interface LeftOutRecord {
  count: number;
  /** The first of the files, where there are very many. */
  files: LeftOutFile[];
}

export interface PreviousAttempt {
  attempt: number;
  /** "completed" stands for an attempt that has moved all but what it left out. */
  state: 'completed' | 'failed' | 'canceled' | 'unknown';
  endedAt: number;
  completedBytes: number;
  errorCode: TransferErrorCode | null;
}

/** One file or folder of an upload or a download. */
export interface TransferTask extends TransferIdentity {
  /** The id of the session that runs the attempt; null while none does. */
  termId: string | null;
  /** The revision of the history in which the task last changed. */
  sequence: number;
  serverName: string;
  direction: TransferDirection;
  sourcePath: string;
  targetPath: string;
  filename: string;
  /** Null where that was never recorded. */
  isDirectory: boolean | null;
  state: TransferTaskState;
  phase: TransferPhase;
  completedBytes: number;
  /** Null while the size isn't known. */
  totalBytes: number | null;
  bytesPerSecond: number;
  createdAt: number;
  startedAt: number | null;
  updatedAt: number;
  endedAt: number | null;
  errorCode: TransferErrorCode | null;
  /** The file in a folder that was the reason, where one was; its path begins with the folder's name. */
  failedFile?: string | undefined;
  /**
   * For a folder: the files that stayed behind while the rest was moved. The next attempt takes only these.
   */
  leftOut?: LeftOutRecord | undefined;
  /**
   * What the person has agreed to replace, where something was at the target: the target as it was then, see
   * `agreementOn`; or `AGREED_BEFOREHAND`, for whatever there was, and for one file also `agreedOnListed`.
   */
  agreement?: string;
  /**
   * When the newest file that the person has agreed to replace had been changed, in milliseconds since 1970 by the clock
   * of the target's machine. Not known over FTP.
   */
  agreedUpTo?: number;
  /** False once the person has given up an "unknown" task. */
  tracking: boolean;
  /** The last attempts; the oldest comes first. */
  previousAttempts: PreviousAttempt[];
}

export interface TransferCapabilities {
  pause: boolean;
  resume: boolean;
  cancel: boolean;
  retry: boolean;
  remove: boolean;
  stopTracking: boolean;
  openLocal: boolean;
  openRemote: boolean;
}

/** A task as the page sees it, with what can be done about it now. */
export interface TransferTaskDto extends TransferTask {
  /** The server answers nothing, and the transfer goes on once it does. */
  isWaiting: boolean;
  capabilities: TransferCapabilities;
}

export interface TransferSourceView extends Omit<TransferSource, 'fingerprint'> {
  /** The ids of the open sessions with this server. */
  connectedTermIds: string[];
}

export interface TransferSourceList {
  revision: number;
  sources: TransferSourceView[];
}

export interface TransferTaskList<Tasks = TransferTaskDto[]> {
  sourceId: string;
  revision: number;
  /** The newest task comes first. */
  tasks: Tasks;
}

export interface RemovedTransfer {
  sourceId: string;
  taskId: string;
  revision: number;
}

/**
 * Tells the page of a change. The revision is the history's after it; an event with an older revision than
 * the page has is out of date.
 */
export type TransferEvent =
  | { type: 'upsert'; sourceId: string; revision: number; task: TransferTaskDto }
  | ({ type: 'removed' } & RemovedTransfer)
  /** The history can't be stored any more, so no transfer goes on. */
  | { type: 'storage-error'; sourceId: ''; revision: number; errorCode: TransferErrorCode };

/** Names a source by at least one of the three members. */
export interface TransferSourceQuery {
  termId?: string;
  connectionKey?: string;
  serverId?: string;
}

export type TransferAction = 'pause' | 'resume' | 'cancel' | 'stop-tracking';

/**
 * Names a task and perhaps a session. Without a session, any that is open to the task's own server is used. A
 * whole task may be given here.
 */
export interface TransferSessionChoice extends TransferIdentity {
  termId?: string | null;
}

export interface TransferRemoteLocation {
  termId: string;
  connectionKey: string;
  /** The directory to open. */
  path: string;
}

export interface TransferRetryPreparation {
  token: string;
  /** Something exists at the target. */
  conflict: boolean;
  /** The server has no room for both: a break on the way would leave a part of the new file, and nothing of the old. */
  risksOld: boolean;
  sourcePath: string;
  targetPath: string;
  isDirectory: boolean;
}

/** What a retry of several would replace. */
export interface TransferRetryCheck {
  token: string;
  conflicts: { taskId: string; path: string; conflict: boolean; isDirectory: boolean }[];
  /** The transfers that can't be tried again now, and why. */
  refused: { taskId: string; errorCode: TransferErrorCode }[];
}

/** A person's answer to a conflict check. */
export interface TransferConfirmation {
  token: string;
  allowOverwrite: boolean;
}

export interface TransferConflict {
  remotePath: string;
  localPath: string;
  conflict: boolean;
  /** What arrives is a folder. Where one of its name exists, it is merged into that. */
  isDirectory: boolean;
}

/** A path that can't be sent, and why. */
export interface RefusedPath {
  path: string;
  errorCode: TransferErrorCode;
}

export interface TransferConflictCheck {
  token: string;
  /** Some file would replace another one. */
  inConflict: boolean;
  /** One entry for each path that can go, in the order of the request. */
  conflicts: TransferConflict[];
  refused: RefusedPath[];
}

export interface UploadConflictCheck extends TransferConflictCheck {
  remoteDir: string;
}

export interface DownloadConflictCheck extends TransferConflictCheck {
  localDir: string;
}
