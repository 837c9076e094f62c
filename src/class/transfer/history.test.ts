import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { common, requireHandle } from '../../common/common';
import { transferDatabase } from '../database/transfers';
import { QUEUE_BYTES } from '../storage/task_rows';
import { TransferHistory } from './history';
import { newTask } from './new_task';
import type { TransferEvent, TransferSource, TransferTask, TransferTaskDto } from './types';

const DAY_MS = 86_400_000;
const NOW = Date.now();
const FINGERPRINT = 'a'.repeat(64);
const SOURCE: TransferSource = {
  sourceId: randomUUID(),
  serverId: 'host-1',
  kind: 'server',
  label: 'One',
  createdAt: NOW,
  fingerprint: FINGERPRINT,
};

let handles: Handles;
let events: TransferEvent[];
let connected: string[];
beforeEach(() => {
  handles = openHandles();
  events = [];
  connected = [];
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  handles.close();
});

/** Opens the history as the next start does, perhaps on a disk that takes nothing. */
function open(isFull = false): TransferHistory {
  common.transferDataSource?.$client.close();
  common.transferDataSource = null;
  if (isFull) transferDatabase().$client.pragma('query_only = 1');
  events = [];
  return new TransferHistory({
    publish: (event) => events.push(event),
    decorate: (task) => task as TransferTaskDto,
    protectedSources: () => connected,
  });
}

/** Opens a history that an earlier version has left. */
function openWith(sources: TransferSource[], tasks: TransferTask[], revision = 1): TransferHistory {
  requireHandle('deviceStore').set('sftpTransfer', { schemaVersion: 1, revision, sources, tasks });
  return open();
}

const ITEM = { sourcePath: '/local/a', targetPath: '/remote/a', filename: 'a', isDirectory: false };

const waiting = (changes: Partial<TransferTask> = {}): TransferTask => ({
  ...newTask(ITEM, 'upload', SOURCE, 'session', NOW),
  ...changes,
});

const ended = (endedAt: number, changes: Partial<TransferTask> = {}) =>
  waiting({ termId: null, state: 'failed', phase: 'finished', endedAt, updatedAt: endedAt, ...changes });

const completed = (endedAt: number) => ended(endedAt, { state: 'completed', totalBytes: 0 });

const queue = (history: TransferHistory) => history.enqueue([waiting()])[0] as TransferTask;

const refusal = (code: string) => expect.objectContaining({ code });

test('what was under way at the end of the program is unknown, and stays until it is given up', () => {
  const before = openWith([SOURCE], []);
  const [task, waits] = before.enqueue([waiting(), waiting()]) as [TransferTaskDto, TransferTaskDto];
  before.update(task, { state: 'running', startedAt: 1 });
  const history = open();
  const { tasks } = history.list(SOURCE.sourceId);
  expect(tasks).toMatchObject([
    { state: 'unknown', errorCode: 'SFTP_TRANSFER_UNKNOWN', termId: null, tracking: true },
    { state: 'failed', errorCode: 'SFTP_TRANSFER_NOT_BEGUN', termId: null },
  ]);
  expect(tasks[1]?.sequence).toBeGreaterThan(waits.sequence);
  expect(events).toEqual([]);

  expect(() => history.remove(task)).toThrow(refusal('SFTP_TRANSFER_UNSUPPORTED'));
  history.update(task, { tracking: false });
  const { revision } = history.remove(task);
  expect(events.at(-1)).toMatchObject({ type: 'removed', taskId: task.taskId, revision });
  expect(open().list(SOURCE.sourceId)).toMatchObject({ revision, tasks: [{ taskId: waits.taskId }] });
});

test('a task answers only to its own source and its present attempt', () => {
  const history = openWith([SOURCE], []);
  const task = queue(history);
  const ask = (changes: Partial<TransferTask>) => () => history.get({ ...task, ...changes });
  expect(ask({ taskId: randomUUID() })).toThrow(refusal('SFTP_TRANSFER_NOT_FOUND'));
  expect(ask({ sourceId: randomUUID() })).toThrow(refusal('SFTP_TRANSFER_SOURCE_MISMATCH'));
  expect(ask({ attempt: 2 })).toThrow(refusal('SFTP_TRANSFER_STALE_ATTEMPT'));
});

test('a batch keeps its order, and each change of a task is newer than all before it', async () => {
  const history = openWith([SOURCE], [], 7);
  const batch = history.enqueue([waiting({ filename: 'a' }), waiting({ filename: 'b' })]);
  expect(batch.map(({ sequence }) => sequence)).toEqual([8, 9]);
  expect(events.map(({ type, revision }) => [type, revision])).toEqual([
    ['upsert', 9],
    ['upsert', 9],
  ]);
  expect(history.list(SOURCE.sourceId).tasks.map(({ filename }) => filename)).toEqual(['a', 'b']);
  await history.refresh(SOURCE.sourceId);
  expect(history.list(SOURCE.sourceId)).toMatchObject({
    revision: 11,
    tasks: [{ sequence: 10 }, { sequence: 11 }],
  });
});

test('the newest 500 completed transfers and all that failed are kept, for 30 days; one that nobody could confirm always', () => {
  const now = Date.now();
  const failed = Array.from({ length: 502 }, (_, index) => ended(now - DAY_MS - index));
  const done = Array.from({ length: 502 }, (_, index) => completed(now - index));
  const lost = ended(now - 40 * DAY_MS, { state: 'unknown' });
  const stale = ended(now - 31 * DAY_MS);
  const { tasks } = openWith([SOURCE], [lost, stale, ...failed, ...done]).list(SOURCE.sourceId);
  const ids = new Set(tasks.map(({ taskId }) => taskId));
  expect(ids).toEqual(new Set([lost, ...failed, ...done.slice(0, 500)].map(({ taskId }) => taskId)));
});

test('what a change pushes out is told first, and the task that pushes may be the one that goes', () => {
  const now = Date.now();
  const done = Array.from({ length: 500 }, (_, index) => completed(now - 1000 - index));
  const history = openWith([SOURCE], done);
  const first = queue(history);
  const second = queue(history);
  events = [];
  history.update(first, { state: 'canceled', endedAt: now });
  expect(events).toMatchObject([
    { type: 'removed', taskId: done.at(-1)?.taskId },
    { type: 'upsert', task: { taskId: first.taskId } },
  ]);
  expect(events[0]?.revision).toBe(events[1]?.revision);
  events = [];
  expect(history.update(second, { state: 'canceled', endedAt: 1 }).state).toBe('canceled');
  expect(events).toMatchObject([{ type: 'removed', taskId: second.taskId }]);
});

test('of a thousand old servers only those stay that a task or a session needs', () => {
  const sources = Array.from({ length: 1000 }, (_, index) => ({
    ...SOURCE,
    sourceId: randomUUID(),
    serverId: `${index}`,
    createdAt: Date.now() - 31 * DAY_MS,
  }));
  const [used, linked] = sources as [TransferSource, TransferSource];
  connected = [linked.sourceId];
  const lost = ended(Date.now() - 40 * DAY_MS, { sourceId: used.sourceId, state: 'unknown' });
  const history = openWith(sources, [lost]);
  expect(history.listSources(() => []).sources.map(({ sourceId }) => sourceId)).toEqual(
    connected.concat(used.sourceId).reverse(),
  );

  const input = { serverId: 'new', kind: 'server', label: 'New', fingerprint: FINGERPRINT } as const;
  const created = history.createSource(input);
  expect(history.createSource(input)).toEqual(created);
  expect(history.createSource({ ...input, fingerprint: 'b'.repeat(64) })).not.toEqual(created);
  const adhoc = { ...input, serverId: null, kind: 'adhoc' } as const;
  expect(history.createSource(adhoc)).not.toEqual(history.createSource(adhoc));
});

test('a full history refuses new work, and always has room for the end of the old', () => {
  const history = openWith([SOURCE], []);
  const long = () => waiting({ sourcePath: `/${'x'.repeat(8000)}`, targetPath: `/${'y'.repeat(8000)}` });
  expect(() => history.enqueue(Array.from({ length: 600 }, long))).toThrow(refusal('SFTP_TRANSFER_LIMIT'));
  expect(history.list(SOURCE.sourceId).tasks).toEqual([]);

  const running = history.enqueue(Array.from({ length: 400 }, long));
  expect(() => {
    for (;;) running.push(...history.enqueue([long()]));
  }).toThrow(refusal('SFTP_TRANSFER_LIMIT'));
  expect(() => {
    for (;;) running.push(...history.enqueue([waiting({ filename: 'x'.repeat(256) })]));
  }).toThrow(refusal('SFTP_TRANSFER_LIMIT'));
  const most = Number.MAX_SAFE_INTEGER;
  const numbers = { completedBytes: most, totalBytes: most, startedAt: Date.now(), endedAt: Date.now() };
  for (const task of running) {
    const errorCode = 'SFTP_TRANSFER_SOURCE_MISMATCH';
    history.update(task, { ...numbers, state: 'unknown', phase: 'transferring', errorCode });
  }
  expect(history.list(SOURCE.sourceId).tasks).toHaveLength(running.length);
  expect(JSON.stringify(open().list(SOURCE.sourceId).tasks).length).toBeLessThan(QUEUE_BYTES);
});

test('after a write that failed all stops, and the next one works as soon as there is room again', () => {
  vi.useFakeTimers();
  const history = openWith([SOURCE], []);
  const task = queue(history);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  transferDatabase().$client.pragma('query_only = 1');
  expect(() => history.enqueue([waiting()])).toThrow(refusal('SFTP_TRANSFER_WRITE_FAILED'));
  const errorCode = 'SFTP_TRANSFER_WRITE_FAILED';
  expect(events.at(-1)).toEqual({ type: 'storage-error', sourceId: '', revision: 2, errorCode });
  expect(() => history.list(SOURCE.sourceId)).toThrow(refusal('SFTP_TRANSFER_WRITE_FAILED'));
  expect(events.filter(({ type }) => type === 'storage-error')).toHaveLength(1);
  vi.advanceTimersByTime(5000);
  transferDatabase().$client.pragma('query_only = 0');
  // The page hears of it without a request.
  vi.advanceTimersByTime(5000);
  const left = { taskId: task.taskId, state: 'failed', errorCode: 'SFTP_TRANSFER_NOT_BEGUN' };
  expect(events.at(-1)).toMatchObject({ type: 'upsert', task: left });
  expect(history.enqueue([waiting()])).toHaveLength(1);
  expect(open().list(SOURCE.sourceId).tasks[0]).toMatchObject(left);
});

test.each(['while nothing was under way', 'at the start'])(
  'after a disk was full %s, the page hears by itself that there is room again',
  (when) => {
    vi.useFakeTimers();
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const isStart = when === 'at the start';
    const task = isStart ? waiting() : ended(NOW);
    const before = openWith([SOURCE], isStart ? [] : [task]);
    if (isStart) before.enqueue([task]);
    const history = isStart ? open(true) : before;
    transferDatabase().$client.pragma('query_only = 1');
    expect(() => history.remove(task)).toThrow(refusal('SFTP_TRANSFER_WRITE_FAILED'));
    vi.advanceTimersByTime(5000);
    expect(events).toMatchObject([{ type: 'storage-error' }]);
    transferDatabase().$client.pragma('query_only = 0');
    vi.advanceTimersByTime(5000);
    expect(events.at(-1)).toMatchObject({ type: 'upsert', task: { taskId: task.taskId } });
  },
);

test('a change that makes no sense is never stored', () => {
  const history = openWith([SOURCE], []);
  const task = queue(history);
  expect(() => history.update(task, { completedBytes: 2, totalBytes: 1 })).toThrow(
    refusal('SFTP_TRANSFER_STATE_INVALID'),
  );
  expect(open().list(SOURCE.sourceId).tasks).toMatchObject([{ completedBytes: 0 }]);
});

test('a file that is no database is an invalid state, at every try', () => {
  openWith([SOURCE], []);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  transferDatabase().$client.exec("UPDATE transfer_queues SET settings = '{'");
  for (let attempt = 0; attempt < 2; attempt++) expect(open).toThrow(refusal('SFTP_TRANSFER_STATE_INVALID'));
});
