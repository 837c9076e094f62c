/*
 * Checks which stored transfer histories the parser takes, which error code a failure gets, and
 * what identifies a task. The state tests start from one valid source and one valid task, and each
 * case overrides a few members of them. An accepted state has to come out of the parser with the
 * same JSON text, while a refused one has to fail as a whole with a single error code. The last
 * two tests work without a state.
 */
import { expect, test } from 'vitest';
import { transferErrorCode } from '../../common/transfer_error';
import { PutError } from '../sftp/put_error';
import { parseTransferIdentity } from './requests';
import { parseSftpTransferState } from './state';
import type { TransferTask } from './types';

const SOURCE_ID = '0d7a0c9e-6f0b-4c53-9f0e-3f5d1f2a7b11';
/**
 * Capitals on purpose: an id has to be accepted in them and come back unchanged, not in small
 * letters.
 */
const TASK_ID = '1D7A0C9E-6F0B-4C53-9F0E-3F5D1F2A7B11';
const FAILED = { state: 'failed', endedAt: 5, completedBytes: 1, errorCode: null };

const source = {
  sourceId: SOURCE_ID,
  serverId: null as string | null,
  kind: 'adhoc',
  label: 'One',
  createdAt: 1,
  fingerprint: 'a'.repeat(64),
};
/**
 * An ended task with 3 of 4 bytes moved, still tracked. Cases lean on these values: with state
 * 'completed' alone it breaks the rule that both byte counts are equal, and with 'queued' the rule
 * that a waiting task has no end time.
 */
const task = {
  sourceId: SOURCE_ID,
  taskId: TASK_ID,
  termId: null,
  attempt: 1,
  sequence: 1,
  serverName: 'One',
  direction: 'upload',
  sourcePath: '/local/a',
  targetPath: '/remote/a',
  filename: 'a',
  isDirectory: false as boolean | null,
  state: 'unknown',
  phase: 'transferring',
  completedBytes: 3,
  totalBytes: 4 as number | null,
  bytesPerSecond: 0,
  createdAt: 1,
  startedAt: 1 as number | null,
  updatedAt: 1,
  endedAt: 1 as number | null,
  errorCode: 'SFTP_TRANSFER_UNKNOWN' as string | null,
  tracking: true,
  previousAttempts: [] as object[],
};
/**
 * Replaces the whole list of tasks, so the default source stays and still has to match the task's
 * sourceId.
 */
const withTask = (changes: object) => ({ tasks: [{ ...task, ...changes }] });
const withSource = (changes: object) => ({ sources: [{ ...source, ...changes }] });
const attempts = (...numbers: number[]) => numbers.map((attempt) => ({ attempt, ...FAILED }));

function isAccepted(changes: object): boolean {
  const state = { schemaVersion: 1, revision: 1, sources: [source], tasks: [task], ...changes };
  // Taken before parsing, so a parser that altered its input would be noticed too. The comparison
  // also covers the order of members, so the records above list theirs in the order in which the
  // parser builds them.
  const before = JSON.stringify(state);
  try {
    return JSON.stringify(parseSftpTransferState(state)) === before;
  } catch (error) {
    // A throw with any other code fails the test here instead of counting as a refusal.
    expect(transferErrorCode(error)).toBe('SFTP_TRANSFER_STATE_INVALID');
    return false;
  }
}

const REFUSED = 'SFTP_TRANSFER_PERMISSION';
/**
 * A file's name may hold a line break, unlike a label; only an empty name or one with a NUL is
 * refused.
 */
const LEFT_OUT = { file: 'a folder/two\nlines', errorCode: REFUSED };

// Earlier attempts must be the last ones without a gap, at most eight. For attempt 12 that is
// min(11, 8) = 8 records, and the first must be 12 - 8 = 4.
test.each<[string, object]>([
  ['a full set of fields', {}],
  ['a server that was saved', withSource({ serverId: 'host-1', kind: 'server' })],
  ['a label of 256 characters', withSource({ label: 'x'.repeat(256) })],
  ['a ninth attempt', withTask({ attempt: 9, previousAttempts: attempts(1, 2, 3, 4, 5, 6, 7, 8) })],
  [
    'a twelfth attempt, which knows of eight before it',
    withTask({ attempt: 12, previousAttempts: attempts(4, 5, 6, 7, 8, 9, 10, 11) }),
  ],
  [
    'an earlier end that nobody could confirm',
    withTask({ attempt: 2, previousAttempts: [{ ...attempts(1)[0], state: 'unknown' }] }),
  ],
  [
    'an earlier success, but for what was left out',
    withTask({
      attempt: 2,
      previousAttempts: [{ ...attempts(1)[0], state: 'completed' }],
      leftOut: { count: 2, files: [LEFT_OUT] },
    }),
  ],
  ['an unknown end that was given up', withTask({ tracking: false })],
  ['an empty file', withTask({ state: 'completed', completedBytes: 0, totalBytes: 0, errorCode: null })],
])('accepted as it stands: %s', (_, changes) => {
  expect(isAccepted(changes)).toBe(true);
});

// Limits are passed by just one where possible: sequence 2 exceeds revision 1, and a count of 1 is
// below the two files named.
test.each<[string, object]>([
  ['another version', { schemaVersion: 2 }],
  ['one member more', { later: true }],
  ['one member more in a task', withTask({ later: true })],
  ['two sources with one id', { sources: [source, source] }],
  ['two tasks with one id', { tasks: [task, task] }],
  ['a task without its source', { sources: [] }],
  ['a task from a later revision', withTask({ sequence: 2 })],
  ['a saved server without its id', withSource({ kind: 'server' })],
  ['a fingerprint in capitals', withSource({ fingerprint: 'A'.repeat(64) })],
  ['a label of 257 characters', withSource({ label: 'x'.repeat(257) })],
  ['a label with a tab', withSource({ label: 'a\tb' })],
  ['nine earlier attempts', withTask({ attempt: 10, previousAttempts: attempts(1, 2, 3, 4, 5, 6, 7, 8, 9) })],
  ['a second attempt without a first', withTask({ attempt: 2 })],
  ['attempts out of order', withTask({ attempt: 3, previousAttempts: attempts(2, 1) })],
  [
    'something left out that has no name',
    withTask({ leftOut: { count: 1, files: [{ file: '', errorCode: REFUSED }] } }),
  ],
  ['less left out than is named', withTask({ leftOut: { count: 1, files: [LEFT_OUT, LEFT_OUT] } })],
  ['a success of unknown size', withTask({ state: 'completed', totalBytes: null, errorCode: null })],
  ['a success that is cut off', withTask({ state: 'completed', errorCode: null })],
  ['a success with an error', withTask({ state: 'completed', totalBytes: 3 })],
  ['more bytes than there are', withTask({ totalBytes: 2 })],
  ['a failure that was given up', withTask({ state: 'failed', tracking: false })],
  ['a waiting task that has ended', withTask({ state: 'queued' })],
  ['an end without its time', withTask({ endedAt: null })],
  ['a running task that never started', withTask({ state: 'running', endedAt: null, startedAt: null })],
  ['an upload to nowhere', withTask({ targetPath: 'a' })],
  ['a download to nowhere', withTask({ direction: 'download', targetPath: 'a' })],
  ["somebody else's error", withTask({ errorCode: 'LOCAL_INTERNAL_ERROR' })],
])('refused as a whole: %s', (_, changes) => {
  expect(isAccepted(changes)).toBe(false);
});

test('a thousand sources are the most', () => {
  // Four digits replace the end of the id, which keeps its length and makes 0 to 1000 distinct. So
  // 1001 sources break only the limit, not the rule against equal ids.
  const id = (index: number) => `${SOURCE_ID.slice(0, -4)}${String(index).padStart(4, '0')}`;
  const many = (count: number) => ({
    sources: Array.from({ length: count }, (_, index) => ({ ...source, sourceId: id(index) })),
    tasks: [],
  });
  expect(isAccepted(many(1000))).toBe(true);
  expect(isAccepted(many(1001))).toBe(false);
});

// Codes may be texts or numbers: 2 has to give the same result as ENOENT. An unlisted code such as
// EMFILE, or a thrown value that is no error object, falls back to the general failure.
test.each([
  [Object.assign(new Error(), { code: 'ENOENT' }), 'SFTP_TRANSFER_PATH_MISSING'],
  [Object.assign(new Error(), { code: 2 }), 'SFTP_TRANSFER_PATH_MISSING'],
  [Object.assign(new Error(), { code: 'EPERM' }), 'SFTP_TRANSFER_PERMISSION'],
  [Object.assign(new Error(), { code: 'ENOSPC' }), 'SFTP_TRANSFER_NO_SPACE'],
  [Object.assign(new Error(), { code: 'EEXIST' }), 'SFTP_TRANSFER_TARGET_CHANGED'],
  [new PutError('FILE_NOT_STORED'), 'SFTP_TRANSFER_NOT_STORED'],
  [Object.assign(new Error(), { code: 'EMFILE' }), 'SFTP_TRANSFER_FAILED'],
  ['a bare text', 'SFTP_TRANSFER_FAILED'],
])('%s has a code of ours', (error, code) => {
  expect(transferErrorCode(error)).toBe(code);
});

test('a task names itself, whatever else comes with it', () => {
  const identity = { sourceId: SOURCE_ID, taskId: TASK_ID, attempt: 1 };
  expect(parseTransferIdentity({ ...task, capabilities: {} } as unknown as TransferTask)).toEqual(identity);
  // An attempt counts from 1 in whole numbers, and a text isn't converted, even if it reads as a
  // valid number.
  for (const attempt of [0, 1.5, '1'])
    expect(() => parseTransferIdentity({ ...identity, attempt })).toThrow();
});
