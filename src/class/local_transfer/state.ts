/** How the copies of this device are stored, and which states may follow each other. */
import { isDeepStrictEqual } from 'node:util';
import { requireUuid } from '../../local/checks';
import { requireFields, requireOneOf, requireWholeNumber } from '../../local/requests';
import { LocalTransferError } from '../../local/transfer_error';
import type {
  LocalTransferAttempt,
  LocalTransferPreferences,
  LocalTransferProgress,
  LocalTransferRequest,
  LocalTransferState,
  LocalTransferTask,
} from '../../types/local_transfer';
import {
  CONFLICT_POLICIES,
  ensure,
  orNull,
  parseLocalTransferConflict,
  parseLocalTransferError,
  parseLocalTransferPreferences,
  parseLocalTransferProgress,
  parseLocalTransferRequest,
  text,
} from './records';

/**
 * Operation, source, target and conflict policy stand in both the task and the request.
 * parseRecord refuses a record in which they differ, so a change to one must be made to the other
 * too.
 */
export interface LocalTransferRecord {
  task: LocalTransferTask;
  request: LocalTransferRequest;
  /** Only used by earlier versions, which could continue an interrupted attempt. */
  resumeVerified: boolean;
}

export interface LocalTransferStoredState {
  schemaVersion: 1;
  revision: number;
  preferences: LocalTransferPreferences;
  /** Sorted in the order in which they were asked for. */
  records: LocalTransferRecord[];
}

export const LOCAL_TRANSFER_ACTIVE_LIMIT = 100;
export const LOCAL_TRANSFER_RECORD_BYTES = 256 * 1024;
export const MAX_PREVIOUS_ATTEMPTS = 8;
/**
 * Room for the 100 active tasks and the 500 ended ones that the default preferences keep.
 */
const MAX_RECORDS = 600;

export const EMPTY_STATE: LocalTransferStoredState = {
  schemaVersion: 1,
  revision: 0,
  preferences: { concurrency: 3, conflictPolicy: 'ask', historyDays: 30, maxHistory: 500 },
  records: [],
};

/**
 * The totals are null until they are known. Null never equals a count, so a task with this
 * progress isn't whole, although its empty list of items holds no failure.
 */
export const EMPTY_PROGRESS: LocalTransferProgress = {
  totalFiles: null,
  totalBytes: null,
  completedFiles: 0,
  completedBytes: 0,
  items: [],
  partialFiles: [],
};

const STATES = ['queued', 'running', 'paused', 'completed', 'failed', 'canceled', 'unknown'] as const;
const ENDED: readonly LocalTransferState[] = ['completed', 'failed', 'canceled'];

/** Whether the task is over or was given up, so that it may be forgotten. */
export function isLocalTransferHistory({ state, tracking }: LocalTransferTask): boolean {
  // An unknown task stays active while it is tracked: it takes up one of the 100 places and can't
  // be cleared. Once stopTracking has set `tracking` to false, it counts as history.
  return ENDED.includes(state) || (state === 'unknown' && !tracking);
}

/**
 * The ended states lead nowhere. A retry puts a queued attempt in place of the whole record, which
 * isn't a step in this table.
 */
const NEXT_STATES: Record<LocalTransferState, readonly LocalTransferState[]> = {
  queued: ['running', 'canceled'],
  running: ['paused', 'canceled', 'completed', 'failed', 'unknown'],
  paused: ['running', 'canceled'],
  unknown: ['running', 'completed', 'failed', 'canceled'],
  completed: [],
  failed: [],
  canceled: [],
};

export function assertLocalTransferTransition(from: LocalTransferState, to: LocalTransferState): void {
  // The same state twice is allowed, so an update that changes nothing but progress passes:
  // running to running is fine, completed to running throws.
  if (from !== to && !NEXT_STATES[from].includes(to))
    throw new LocalTransferError('LOCAL_TRANSFER_INVALID_TRANSITION');
}

/**
 * Checks the whole stored state. Throws if anything in it is missing, unknown or contradictory; it then stays
 * stored as it is.
 */
export function parseLocalTransferStoredState(
  input: unknown,
  parse: (record: unknown) => LocalTransferRecord,
): LocalTransferStoredState {
  // Whatever a check below throws, `parse` included, the caller gets this one error code.
  try {
    const fields = requireFields(input, ['schemaVersion', 'revision', 'preferences', 'records']);
    ensure(Array.isArray(fields.records) && fields.records.length <= MAX_RECORDS);
    const records = fields.records.map((stored) => parse(stored));
    // Two records with one id make the set smaller: the ids a, b, a give a size of 2 for 3
    // records.
    ensure(new Set(records.map(({ task }) => task.taskId)).size === records.length);
    ensure(records.filter(isActive).length <= LOCAL_TRANSFER_ACTIVE_LIMIT);
    return {
      schemaVersion: requireOneOf(fields.schemaVersion, [1]),
      revision: requireWholeNumber(fields.revision),
      preferences: parseLocalTransferPreferences(fields.preferences),
      records,
    };
  } catch {
    throw new LocalTransferError('LOCAL_STATE_INVALID');
  }
}

export const isActive = ({ task }: LocalTransferRecord): boolean => !isLocalTransferHistory(task);

/** The size of a value as JSON text. */
export const bytesOf = (value: unknown): number => Buffer.byteLength(JSON.stringify(value));

/**
 * `satisfies` refuses a name that LocalTransferTask doesn't have, but doesn't notice one that was
 * left out. A new field of the task must be added here and in parseRecord.
 */
const TASK_FIELDS = [
  'deviceId',
  'taskId',
  'attempt',
  'sequence',
  'operation',
  'source',
  'target',
  'sourceSummary',
  'targetSummary',
  'totalFiles',
  'totalBytes',
  'completedFiles',
  'completedBytes',
  'bytesPerSecond',
  'remainingSeconds',
  'state',
  'createdAt',
  'startedAt',
  'endedAt',
  'lastConfirmedAt',
  'retryCount',
  'conflictPolicy',
  'items',
  'partialFiles',
  'errorCode',
  'tracking',
  'pendingConflict',
  'previousAttempts',
] as const satisfies (keyof LocalTransferTask)[];

/**
 * Checks a record. This is also called before each write, since one invalid record would make the next start
 * refuse all of them.
 */
export function parseRecord(input: unknown, deviceId: string): LocalTransferRecord {
  ensure(bytesOf(input) <= LOCAL_TRANSFER_RECORD_BYTES);
  const stored = requireFields(input, ['task', 'request', 'resumeVerified']);
  const fields = requireFields(stored.task, TASK_FIELDS);
  const request = parseLocalTransferRequest(stored.request, deviceId);
  const { operation, source, target } = request;
  const { previousAttempts, tracking } = fields;
  ensure(Array.isArray(previousAttempts) && typeof tracking === 'boolean');
  ensure(typeof stored.resumeVerified === 'boolean');
  // Attempt and sequence start at 1. newAttempt sets a sequence of 0, which must have been raised
  // by the time the record is checked here.
  const task: LocalTransferTask = {
    deviceId: requireUuid(fields.deviceId),
    taskId: requireUuid(fields.taskId),
    attempt: requireWholeNumber(fields.attempt, 1),
    sequence: requireWholeNumber(fields.sequence, 1),
    operation,
    source,
    target,
    sourceSummary: text(fields.sourceSummary),
    targetSummary: text(fields.targetSummary),
    ...progressOf(fields),
    bytesPerSecond: requireWholeNumber(fields.bytesPerSecond),
    remainingSeconds: orNull(fields.remainingSeconds, requireWholeNumber),
    state: requireOneOf(fields.state, STATES),
    createdAt: requireWholeNumber(fields.createdAt),
    startedAt: orNull(fields.startedAt, requireWholeNumber),
    endedAt: orNull(fields.endedAt, requireWholeNumber),
    lastConfirmedAt: orNull(fields.lastConfirmedAt, requireWholeNumber),
    retryCount: requireWholeNumber(fields.retryCount),
    conflictPolicy: requireOneOf(fields.conflictPolicy, CONFLICT_POLICIES),
    errorCode: parseLocalTransferError(fields.errorCode),
    tracking,
    pendingConflict: orNull(fields.pendingConflict, parseLocalTransferConflict),
    previousAttempts: previousAttempts.map(parseAttempt),
  };
  ensure(task.deviceId === deviceId && task.conflictPolicy === request.conflictPolicy);
  // The task above was built with the values of the request. Without this check and the next, a
  // stored task that says something else would be changed silently.
  ensure(fields.operation === operation);
  ensure(isDeepStrictEqual([fields.source, fields.target], [source, target]));
  const parsed = { task, request, resumeVerified: stored.resumeVerified };
  requireSense(parsed);
  return parsed;
}

/** Checks that the values in a record don't contradict each other. */
function requireSense({ task, resumeVerified }: LocalTransferRecord): void {
  const { state, attempt, startedAt } = task;
  ensure(task.tracking || state === 'unknown');
  // A question can be open only while the copy runs, as the copy itself waits for the answer.
  ensure(!task.pendingConflict || state === 'running');
  ensure(!resumeVerified || state === 'paused' || state === 'unknown');
  ensure(!ENDED.includes(state) || task.endedAt !== null);
  // A running or paused task has started, a queued one has not. An unknown one may have either.
  ensure((state !== 'running' && state !== 'paused') || startedAt !== null);
  ensure(state !== 'queued' || startedAt === null);
  ensure(state !== 'completed' || isWhole(task));
  // Each retry adds one to both: at attempt 3 the retry count is 2 and two earlier attempts are
  // kept.
  ensure(task.retryCount === attempt - 1 && task.previousAttempts.length === attempt - 1);
  ensure(attempt - 1 <= MAX_PREVIOUS_ATTEMPTS);
}

/** Whether everything has arrived or was left out on purpose. */
export function isWhole({ totalFiles, completedFiles, items, partialFiles }: LocalTransferProgress): boolean {
  // `every` is true for an empty list, so this alone proves nothing; the counts and the partial
  // files have to agree too.
  const isGood = items.every(({ status }) => status === 'completed' || status === 'skipped');
  return isGood && totalFiles === completedFiles && partialFiles.length === 0;
}

/**
 * `map` passes the place in the list as `index`, and the attempt must be one more: the first entry
 * is attempt 1, the second is 2. So none can be missing or out of order.
 */
function parseAttempt(input: unknown, index: number): LocalTransferAttempt {
  const fields = requireFields(input, [
    'attempt',
    'state',
    'endedAt',
    'errorCode',
    'items',
    'partialFiles',
    'completedFiles',
    'completedBytes',
  ]);
  // A kept attempt has no totals, but the shared parser takes them. They go in as null and are
  // dropped from the result.
  const {
    totalFiles: _,
    totalBytes: __,
    ...progress
  } = progressOf({ ...fields, totalFiles: null, totalBytes: null });
  // An attempt that was unknown is stored by `retry` as failed, so these two states are enough.
  return {
    attempt: requireOneOf(fields.attempt, [index + 1]),
    state: requireOneOf(fields.state, ['failed', 'canceled']),
    endedAt: requireWholeNumber(fields.endedAt),
    errorCode: parseLocalTransferError(fields.errorCode),
    ...progress,
  };
}

function progressOf(fields: Record<keyof LocalTransferProgress, unknown>): LocalTransferProgress {
  const { totalFiles, totalBytes, completedFiles, completedBytes, items, partialFiles } = fields;
  return parseLocalTransferProgress({
    totalFiles,
    totalBytes,
    completedFiles,
    completedBytes,
    items,
    partialFiles,
  });
}
