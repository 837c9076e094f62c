/**
 * The form of a transfer's records, and the checks for values from outside. Invalid values are refused, never
 * repaired.
 */

import { requireUuid } from '../../local/checks';
import { requireFields, requireOneOf, requireWholeNumber } from '../../local/requests';
import {
  LOCAL_TRANSFER_ERROR_CODES,
  LocalTransferError,
  type LocalTransferErrorCode,
} from '../../local/transfer_error';
import type {
  LocalTransferAction,
  LocalTransferConflict,
  LocalTransferEndpoint,
  LocalTransferItem,
  LocalTransferPreferences,
  LocalTransferProgress,
  LocalTransferRequest,
} from '../../types/local_transfer';

/** The most paths in a request, and the most results or partial files in a task. */
export const LOCAL_TRANSFER_ITEM_LIMIT = 1000;
/**
 * Applies where `text` gets no other maximum, which includes every path. It counts UTF-16 units,
 * not bytes.
 */
const MAX_TEXT = 32_767;

export const CONFLICT_POLICIES = ['ask', 'overwrite', 'skip', 'keep-both'] as const;
/**
 * What was decided for one item. "ask" is missing because it is a policy that leads to a decision,
 * and "merge-directory" can't be set as a policy.
 */
const DECISIONS = ['overwrite', 'skip', 'keep-both', 'merge-directory'] as const;
/**
 * Being listed makes a request well formed, not runnable: the queue still refuses what `canRun`
 * rejects.
 */
const OPERATIONS = ['copy', 'move', 'compress', 'extract', 'upload', 'download'] as const;

/**
 * Checks each field first, then whether the endpoints fit the operation and this device. Paths are
 * only checked as text here, not for being absolute or for lying in each other.
 */
export function parseLocalTransferRequest(input: unknown, deviceId: string): LocalTransferRequest {
  const fields = requireFields(input, [
    'operation',
    'source',
    'target',
    'sourcePaths',
    'targetPath',
    'conflictPolicy',
  ]);
  const request: LocalTransferRequest = {
    operation: requireOneOf(fields.operation, OPERATIONS),
    source: parseLocalTransferEndpoint(fields.source),
    target: parseLocalTransferEndpoint(fields.target),
    sourcePaths: pathList(fields.sourcePaths),
    targetPath: text(fields.targetPath),
    conflictPolicy: orNull(fields.conflictPolicy, (policy) => requireOneOf(policy, CONFLICT_POLICIES)),
  };
  const { operation, source, target } = request;
  // A local endpoint must carry the id of this very device. Remote endpoints pass without a check
  // of their id.
  const isOurs = ({ kind, resourceId }: LocalTransferEndpoint) =>
    kind !== 'local' || resourceId === localResourceId(deviceId);
  // Both pairs are compared as joined text. An upload expects "true,false", so one with a local
  // target gives "true,true" and is refused. Operations other than upload and download need both
  // ends to be local.
  const isLocal = [source.kind === 'local', target.kind === 'local'];
  const expected =
    operation === 'upload' ? [true, false] : operation === 'download' ? [false, true] : [true, true];
  // `pathList` accepts an empty list, so a request without sources has to be refused here.
  ensure(request.sourcePaths.length > 0 && isOurs(source) && isOurs(target));
  ensure(isLocal.join() === expected.join());
  return request;
}

export const localResourceId = (deviceId: string) => `local:${deviceId}`;

export function parseLocalTransferEndpoint(input: unknown): LocalTransferEndpoint {
  const { kind, resourceId, label } = requireFields(input, ['kind', 'resourceId', 'label']);
  return {
    kind: requireOneOf(kind, ['local', 'sftp', 'ftp']),
    resourceId: text(resourceId, 256),
    label: text(label, 128),
  };
}

/**
 * Totals may be null while they aren't known; the completed counts must always be numbers.
 */
export function parseLocalTransferProgress(input: unknown): LocalTransferProgress {
  const fields = requireFields(input, [
    'totalFiles',
    'totalBytes',
    'completedFiles',
    'completedBytes',
    'items',
    'partialFiles',
  ]);
  const { items } = fields;
  // Checked apart from `ensure` so that too many items are reported as a limit and not as an
  // invalid request.
  if (!Array.isArray(items) || items.length > LOCAL_TRANSFER_ITEM_LIMIT)
    throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
  const progress: LocalTransferProgress = {
    totalFiles: orNull(fields.totalFiles, requireWholeNumber),
    totalBytes: orNull(fields.totalBytes, requireWholeNumber),
    completedFiles: requireWholeNumber(fields.completedFiles),
    completedBytes: requireWholeNumber(fields.completedBytes),
    items: items.map(parseItem),
    partialFiles: pathList(fields.partialFiles),
  };
  // An unknown total counts as infinite: 3 completed files pass with a total of null, but not with
  // a total of 2.
  ensure(progress.completedFiles <= (progress.totalFiles ?? Number.POSITIVE_INFINITY));
  ensure(progress.completedBytes <= (progress.totalBytes ?? Number.POSITIVE_INFINITY));
  // Item ids must be unique: three items of which two share an id leave a set of 2, and the
  // progress is refused.
  ensure(new Set(progress.items.map(({ itemId }) => itemId)).size === items.length);
  return progress;
}

function parseItem(input: unknown): LocalTransferItem {
  const fields = requireFields(input, [
    'itemId',
    'sourcePath',
    'targetPath',
    'status',
    'bytes',
    'errorCode',
    'decision',
  ]);
  return {
    itemId: text(fields.itemId, 512),
    sourcePath: text(fields.sourcePath),
    targetPath: text(fields.targetPath),
    status: requireOneOf(fields.status, ['completed', 'skipped', 'failed', 'partial']),
    bytes: requireWholeNumber(fields.bytes),
    errorCode: parseLocalTransferError(fields.errorCode),
    decision: orNull(fields.decision, (decision) => requireOneOf(decision, DECISIONS)),
  };
}

export function parseLocalTransferConflict(input: unknown): LocalTransferConflict {
  const fields = requireFields(input, ['conflictId', 'sourcePath', 'targetPath', 'kind']);
  return {
    conflictId: requireUuid(fields.conflictId),
    sourcePath: text(fields.sourcePath),
    targetPath: text(fields.targetPath),
    kind: requireOneOf(fields.kind, ['file', 'directory', 'type-mismatch']),
  };
}

/**
 * The concurrency starts at 1 because the queue starts a task only while fewer runs than this are
 * moving; with 0 nothing would ever start.
 */
export function parseLocalTransferPreferences(input: unknown): LocalTransferPreferences {
  const fields = requireFields(input, ['concurrency', 'conflictPolicy', 'historyDays', 'maxHistory']);
  return {
    concurrency: requireWholeNumber(fields.concurrency, 1, 8),
    conflictPolicy: requireOneOf(fields.conflictPolicy, CONFLICT_POLICIES),
    historyDays: requireOneOf(fields.historyDays, [7, 30, 90]),
    maxHistory: requireWholeNumber(fields.maxHistory, 1, 500),
  };
}

export function parseLocalTransferAction(input: unknown): LocalTransferAction {
  return actionOf(requireFields(input, ['taskId', 'attempt']));
}

/** Reads the task id and the attempt out of a larger request. */
export function actionOf({ taskId, attempt }: Record<'taskId' | 'attempt', unknown>): LocalTransferAction {
  return { taskId: requireUuid(taskId), attempt: requireWholeNumber(attempt, 1) };
}

export function parseLocalTransferError(value: unknown): LocalTransferErrorCode | null {
  return orNull(value, (code) => requireOneOf(code, LOCAL_TRANSFER_ERROR_CODES));
}

/**
 * Returns the text unchanged, neither trimmed nor shortened. A NUL character is refused because
 * system calls take it as the end of a path.
 */
export function text(input: unknown, maximum = MAX_TEXT): string {
  ensure(typeof input === 'string' && input !== '' && input.length <= maximum && !input.includes('\0'));
  return input;
}

/**
 * Only null skips the parser. A value of undefined is handed to it like any other.
 */
export function orNull<T>(input: unknown, parse: (input: unknown) => T): T | null {
  return input === null ? null : parse(input);
}

/**
 * Being an assertion, it also narrows the type for the lines after it, which is why `text` can
 * return its input as a string.
 */
export function ensure(condition: boolean): asserts condition {
  if (!condition) throw new LocalTransferError('LOCAL_REQUEST_INVALID');
}

/**
 * An empty list is valid, since a task may have no partial files. Duplicates are found by exact
 * text, so "/a" and "/a/" count as two paths.
 */
function pathList(input: unknown): string[] {
  ensure(Array.isArray(input) && input.length <= LOCAL_TRANSFER_ITEM_LIMIT);
  ensure(new Set(input).size === input.length);
  return input.map((path) => text(path));
}
