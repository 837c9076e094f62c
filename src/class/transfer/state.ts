/** The form in which the history of file transfers is stored, and the rules that every record has to obey. */
import { createHash } from 'node:crypto';
import { posix } from 'node:path';
import { isSha256 } from '../../common/digest';
import { TRANSFER_ERROR_CODES, TransferError } from '../../common/transfer_error';
import { hasExactKeys, isPlainRecord } from '../../rules/records';
import type { TransferInspection } from './execution';
import { transferCount, transferText, transferUuid } from './requests';
import { localPaths } from './targets';
import {
  type LeftOutFile,
  type LeftOutRecord,
  type PreviousAttempt,
  TRANSFER_DIRECTIONS,
  TRANSFER_PHASES,
  TRANSFER_STATES,
  type TransferSource,
  type TransferTask,
  type TransferTaskState,
} from './types';

export interface SftpTransferState {
  schemaVersion: 1;
  /** The number of the last change. */
  revision: number;
  sources: TransferSource[];
  tasks: TransferTask[];
}

export const MAX_SOURCES = 1000;
/** A record keeps so many of the last attempts. */
export const MAX_PREVIOUS_ATTEMPTS = 8;
export const MAX_LABEL_LENGTH = 256;
/** Only the end of a longer path is kept, which says more. */
export const MAX_FAILED_FILE_LENGTH = 128;
const MAX_AGREEMENT_LENGTH = 22;

const ACTIVE: readonly TransferTaskState[] = ['queued', 'running', 'paused'];

/** Tells whether a task waits, runs or rests. All others have ended. */
export const isActive = ({ state }: TransferTask): boolean => ACTIVE.includes(state);

/**
 * The agreement of a transfer that writes straight into its target: files that its own attempts have left there need no
 * question.
 */
export const AGREED_BEFOREHAND = 'beforehand';

/**
 * The same agreement for one file, with the file's line in the list of its folder. The time alone wouldn't
 * do: a server's clock may be wrong, and a copy may keep its time.
 */
export const agreedOnListed = (listed: string): string =>
  `${AGREED_BEFOREHAND} ${digestOf(listed)}`.slice(0, MAX_AGREEMENT_LENGTH);

const digestOf = (text: string) => createHash('sha256').update(text).digest('base64url');

/**
 * The person's agreement to replace a target. It differs as soon as the target does, or anything in the way
 * there; undefined where nothing is replaced.
 */
export function agreementOn({
  conflict,
  stamp,
  standing,
  newest,
}: TransferInspection): Pick<TransferTask, 'agreement' | 'agreedUpTo'> {
  if (!conflict) return {};
  return {
    agreement: digestOf(`${stamp}${standing ?? ''}`).slice(0, MAX_AGREEMENT_LENGTH),
    // A file may have a time that is still to come, and nobody can have agreed on a change of that time.
    agreedUpTo: Math.ceil(Math.min(newest, Date.now())),
  };
}

/** Tells whether a task has ended without moving all that it was to move. */
export const mayBeRetried = (task: TransferTask): boolean =>
  !isActive(task) && (task.state !== 'completed' || task.leftOut !== undefined);

/** Tells whether nobody waits for a task any more, so that it may be forgotten. */
export function isTransferHistory(task: TransferTask): boolean {
  return !isActive(task) && (task.state !== 'unknown' || !task.tracking);
}

/** Checks the stored history. Anything missing, unknown or contradictory makes the whole invalid. */
export function parseSftpTransferState(input: unknown, parse = parseTask): SftpTransferState {
  return orInvalid(() => {
    ensure(hasExactKeys(input, ['schemaVersion', 'revision', 'sources', 'tasks']));
    const { schemaVersion, revision, sources, tasks } = input;
    ensure(schemaVersion === 1 && Array.isArray(sources) && Array.isArray(tasks));
    ensure(sources.length <= MAX_SOURCES);
    const state: SftpTransferState = {
      schemaVersion,
      revision: transferCount(revision),
      sources: sources.map(parseSource),
      tasks: tasks.map((task) => parse(task)),
    };
    const sourceIds = new Set(state.sources.map(({ sourceId }) => sourceId));
    ensure(sourceIds.size === sources.length);
    ensure(new Set(state.tasks.map(({ taskId }) => taskId)).size === tasks.length);
    ensure(state.tasks.every((task) => sourceIds.has(task.sourceId) && task.sequence <= state.revision));
    return state;
  });
}

/** Checks one record alone, before it is stored. */
export const checkedTask = (input: unknown): TransferTask => orInvalid(() => parseTask(input));
export const checkedSource = (input: unknown): TransferSource => orInvalid(() => parseSource(input));

const SOURCE_KEYS = ['sourceId', 'serverId', 'kind', 'label', 'createdAt', 'fingerprint'] as const;

function parseSource(input: unknown): TransferSource {
  ensure(hasExactKeys(input, SOURCE_KEYS));
  const { fingerprint } = input;
  const serverId = orNull(input.serverId, (id) => transferText(id, 256));
  const kind = serverId === null ? 'adhoc' : 'server';
  ensure(input.kind === kind);
  ensure(isSha256(fingerprint));
  return {
    sourceId: transferUuid(input.sourceId),
    serverId,
    kind,
    label: transferText(input.label, MAX_LABEL_LENGTH),
    createdAt: transferCount(input.createdAt),
    fingerprint,
  };
}

const TASK_KEYS = [
  'sourceId',
  'taskId',
  'termId',
  'attempt',
  'sequence',
  'serverName',
  'direction',
  'sourcePath',
  'targetPath',
  'filename',
  'isDirectory',
  'state',
  'phase',
  'completedBytes',
  'totalBytes',
  'bytesPerSecond',
  'createdAt',
  'startedAt',
  'updatedAt',
  'endedAt',
  'errorCode',
  'tracking',
  'previousAttempts',
] as const satisfies (keyof TransferTask)[];

function parseTask(task: unknown): TransferTask {
  ensure(isPlainRecord(task));
  const { failedFile, leftOut, agreement, agreedUpTo, ...input } = task;
  ensure(hasExactKeys(input, TASK_KEYS));
  const { isDirectory, tracking, previousAttempts } = input;
  ensure(isDirectory === null || typeof isDirectory === 'boolean');
  ensure(typeof tracking === 'boolean' && Array.isArray(previousAttempts));
  const checked: TransferTask = {
    sourceId: transferUuid(input.sourceId),
    taskId: transferUuid(input.taskId),
    termId: orNull(input.termId, (id) => transferText(id, 256)),
    attempt: transferCount(input.attempt, 1),
    sequence: transferCount(input.sequence, 1),
    serverName: transferText(input.serverName, MAX_LABEL_LENGTH),
    direction: oneOf(TRANSFER_DIRECTIONS, input.direction),
    sourcePath: transferText(input.sourcePath),
    targetPath: transferText(input.targetPath),
    filename: transferText(input.filename, 256),
    isDirectory,
    state: oneOf(TRANSFER_STATES, input.state),
    phase: oneOf(TRANSFER_PHASES, input.phase),
    completedBytes: transferCount(input.completedBytes),
    totalBytes: orNull(input.totalBytes, transferCount),
    bytesPerSecond: transferCount(input.bytesPerSecond),
    createdAt: transferCount(input.createdAt),
    startedAt: orNull(input.startedAt, transferCount),
    updatedAt: transferCount(input.updatedAt),
    endedAt: orNull(input.endedAt, transferCount),
    errorCode: orNull(input.errorCode, (code) => oneOf(TRANSFER_ERROR_CODES, code)),
    tracking,
    previousAttempts: previousAttempts.map(parsePreviousAttempt),
    ...(failedFile !== undefined && { failedFile: transferText(failedFile, MAX_FAILED_FILE_LENGTH) }),
    ...(leftOut !== undefined && { leftOut: parseLeftOut(leftOut) }),
    ...(agreement !== undefined && { agreement: transferText(agreement, MAX_AGREEMENT_LENGTH) }),
    ...(agreedUpTo !== undefined && { agreedUpTo: transferCount(agreedUpTo) }),
  };
  requireSense(checked);
  return checked;
}

function parseLeftOut(input: unknown): LeftOutRecord {
  ensure(hasExactKeys(input, ['count', 'files']));
  const { files } = input;
  ensure(Array.isArray(files));
  const parseFile = (one: unknown): LeftOutFile => {
    ensure(hasExactKeys(one, ['file', 'errorCode']));
    const { file } = one;
    ensure(typeof file === 'string' && file !== '' && !file.includes('\0'));
    return { file, errorCode: oneOf(TRANSFER_ERROR_CODES, one.errorCode) };
  };
  return { count: transferCount(input.count, Math.max(1, files.length)), files: files.map(parseFile) };
}

function parsePreviousAttempt(input: unknown): PreviousAttempt {
  ensure(hasExactKeys(input, ['attempt', 'state', 'endedAt', 'completedBytes', 'errorCode']));
  return {
    attempt: transferCount(input.attempt, 1),
    state: oneOf(['completed', 'failed', 'canceled', 'unknown'], input.state),
    endedAt: transferCount(input.endedAt),
    completedBytes: transferCount(input.completedBytes),
    errorCode: orNull(input.errorCode, (code) => oneOf(TRANSFER_ERROR_CODES, code)),
  };
}

/** Checks that the members of a record don't contradict each other. */
function requireSense(task: TransferTask): void {
  const { attempt, state, completedBytes, totalBytes, previousAttempts } = task;
  ensure(previousAttempts.length === Math.min(attempt - 1, MAX_PREVIOUS_ATTEMPTS));
  ensure(previousAttempts.every((one, at) => one.attempt === attempt - previousAttempts.length + at));
  const isUpload = task.direction === 'upload';
  const [local, remote] = isUpload ? [task.sourcePath, task.targetPath] : [task.targetPath, task.sourcePath];
  ensure(localPaths(process.platform).isAbsolute(local) && posix.isAbsolute(remote));
  ensure(totalBytes === null || completedBytes <= totalBytes);
  ensure(task.tracking || state === 'unknown');
  ensure((task.endedAt === null) === isActive(task));
  ensure(state !== 'completed' || (totalBytes === completedBytes && task.errorCode === null));
  ensure((state !== 'running' && state !== 'paused') || task.startedAt !== null);
}

function orNull<T>(input: unknown, parse: (input: unknown) => T): T | null {
  return input === null ? null : parse(input);
}

function oneOf<T>(values: readonly T[], input: unknown): T {
  const value = values.find((candidate) => candidate === input);
  ensure(value !== undefined);
  return value;
}

function ensure(condition: boolean): asserts condition {
  if (!condition) throw new TransferError('SFTP_TRANSFER_STATE_INVALID');
}

function orInvalid<T>(parse: () => T): T {
  try {
    return parse();
  } catch (error) {
    throw new TransferError('SFTP_TRANSFER_STATE_INVALID', { cause: error });
  }
}
