/** What travels between the page, the service and the file transfers over SSH. */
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
  /** Nobody could confirm how it ended. */
  'unknown',
] as const;

export type TransferTaskState = (typeof TRANSFER_STATES)[number];

/** In the order in which a transfer goes through them; only while "transferring" can it pause. */
export const TRANSFER_PHASES = [
  'queued',
  'preparing',
  'compressing',
  'transferring',
  'extracting',
  'finished',
] as const;

export type TransferPhase = (typeof TRANSFER_PHASES)[number];

/** Names a task as whoever asks last saw it; a retry makes the older name stale. */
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
  /** Never leaves the main process. */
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
  /** The first ones of them, where there are very many. */
  files: LeftOutFile[];
}

export interface PreviousAttempt {
  attempt: number;
  /** "completed" but for what it left out. */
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
  /** Null where it was never recorded. */
  isDirectory: boolean | null;
  state: TransferTaskState;
  phase: TransferPhase;
  completedBytes: number;
  /** Null while it isn't known. */
  totalBytes: number | null;
  bytesPerSecond: number;
  createdAt: number;
  startedAt: number | null;
  updatedAt: number;
  endedAt: number | null;
  errorCode: TransferErrorCode | null;
  /** The file in a folder that was the reason, where one was; its path begins with the folder's name. */
  failedFile?: string | undefined;
  /** Of a folder: what stayed behind while the rest was moved. An attempt that begins with it takes only that. */
  leftOut?: LeftOutRecord | undefined;
  /**
   * Something stood at the target, and the person has agreed to replace it as it was then, see `agreementOn`; or
   * `AGREED_BEFOREHAND`, to replace whatever there was, and for one file also `agreedOnListed`.
   */
  agreement?: string;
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
  /** Its open sessions. */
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

/** The revision is the history's after the change; whatever is not newer than what one has is out of date. */
export type TransferEvent =
  | { type: 'upsert'; sourceId: string; revision: number; task: TransferTaskDto }
  | ({ type: 'removed' } & RemovedTransfer)
  /** The history can't be stored any more, so no transfer goes on. */
  | { type: 'storage-error'; sourceId: ''; revision: number; errorCode: TransferErrorCode };

/** Names a source by at least one of the three. */
export interface TransferSourceQuery {
  termId?: string;
  connectionKey?: string;
  serverId?: string;
}

export type TransferAction = 'pause' | 'resume' | 'cancel' | 'stop-tracking';

/** Without a session, any that is open to the task's own server serves. A whole task may stand here. */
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
  conflicts: { taskId: string; path: string; conflict: boolean }[];
  /** Those that can't be tried again now, and why. */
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
}

/** A path that can't be sent, and why. */
export interface RefusedPath {
  path: string;
  errorCode: TransferErrorCode;
}

export interface TransferConflictCheck {
  token: string;
  /** Some file would replace something. */
  inConflict: boolean;
  /** One for each path that can go, in the order of the request. */
  conflicts: TransferConflict[];
  refused: RefusedPath[];
}

export interface UploadConflictCheck extends TransferConflictCheck {
  remoteDir: string;
}

export interface DownloadConflictCheck extends TransferConflictCheck {
  localDir: string;
}
