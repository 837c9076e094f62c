/*
 * Drives LocalTransferTasks through its public methods with an `execute` that copies nothing, so
 * each test decides when a run reports, asks, gets stuck or ends. Runs are collected in `works` in
 * the order in which they start, also across a restart, while the tasks are read back newest
 * first. Time is faked: deadlines and delayed writes happen when a test moves the clock, and after
 * a run has ended, `settled()` must be awaited before its result can be read.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { common } from '../../common/common';
import { TransferTask } from '../../entity/transfer';
import type { LocalTransferProgress, LocalTransferRequest } from '../../types/local_transfer';
import { transferDatabase } from '../database/transfers';
import type { LocalTransferExecution, LocalTransferOutcome } from './execution';
import { EMPTY_PROGRESS } from './state';
import { LocalTransferTasks } from './tasks';

/**
 * Must be a valid UUID, since the stored records are checked for that. It also serves below as a
 * well-formed conflict id that fits no question.
 */
const DEVICE = '00000000-0000-4000-8000-000000000001';
const HERE = { kind: 'local', resourceId: `local:${DEVICE}`, label: 'Local' } as const;

/** A run that does nothing until the test ends it. */
interface Work extends LocalTransferExecution {
  end(outcome: Partial<LocalTransferOutcome>): void;
}

let handles: Handles;
let works: Work[] = [];
let tasks: LocalTransferTasks;
beforeEach(() => {
  // The clock is faked before the tasks are made, so that their timers are faked too.
  vi.useFakeTimers();
  handles = openHandles();
  works = [];
  tasks = newTasks();
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  handles.close();
});

function newTasks(): LocalTransferTasks {
  return new LocalTransferTasks({
    deviceId: DEVICE,
    execute: (execution) =>
      new Promise((resolve) => {
        // `end({})` reports a whole copy of one file. What a test passes replaces these values, as
        // the outcome is spread last.
        const end = (outcome: Partial<LocalTransferOutcome>) =>
          resolve({ state: 'completed', errorCode: null, progress: done(1), moved: new Map(), ...outcome });
        works.push({ ...execution, end });
      }),
    reveal: async () => undefined,
    publish: (event) => common.mainWindow?.contents.send('local_transfer', event),
  });
}

/** Opens the tasks again, as the next start of the program does. */
function restart(): LocalTransferTasks {
  // The old tasks aren't shut down here. Unless the test has done so, what was running stays
  // stored as it was, as after a crash.
  common.transferDataSource?.$client.close();
  common.transferDataSource = null;
  tasks = newTasks();
  return tasks;
}

/**
 * Without a policy of its own, a request gets the one from the preferences, which is "ask" by
 * default.
 */
const request = (change: Partial<LocalTransferRequest> = {}): LocalTransferRequest => ({
  operation: 'copy',
  source: HERE,
  target: HERE,
  sourcePaths: ['/from/file'],
  targetPath: '/to',
  conflictPolicy: null,
  ...change,
});
const done = (files: number): LocalTransferProgress => ({
  ...EMPTY_PROGRESS,
  totalFiles: files,
  totalBytes: 100,
  completedFiles: files,
  completedBytes: 100,
});
const page = new AbortController().signal;
/**
 * Calling this has effects: `list` also prunes the history and makes `page` the listener for
 * events.
 */
const states = () => tasks.list(page).tasks.map(({ state }) => state);
const settled = () => vi.advanceTimersByTimeAsync(0);
/**
 * A retry raises the attempt, so the action must be made again from the view that `retry` returns.
 */
const actionOf = ({ taskId, attempt }: { taskId: string; attempt: number }) => ({ taskId, attempt });

test('three run at once, the others wait for their turn, and each change reaches who has listed them', async () => {
  // Nothing is published before the first `list`, so it has to come before the tasks are added.
  tasks.list(page);
  for (let count = 0; count < 5; count++) tasks.enqueue(request());
  expect(states()).toEqual(['queued', 'queued', 'running', 'running', 'running']);
  works[0]?.end({});
  await settled();
  expect(states()).toEqual(['queued', 'running', 'running', 'running', 'completed']);
  // The fifth task starts within this call, without waiting for another to end.
  tasks.updatePreferences({ ...tasks.getPreferences(), concurrency: 8 });
  expect(works).toHaveLength(5);

  const revisions = handles.events('local_transfer').map(({ revision }) => revision);
  // Sorting alone would let equal revisions pass, so the set rules out repeats. The last event
  // must match the list, or a page that has heard everything would still be behind.
  expect(revisions).toEqual(revisions.toSorted((a, b) => a - b));
  expect(new Set(revisions).size).toBe(revisions.length);
  expect(revisions.at(-1)).toBe(tasks.list(page).revision);
});

test('a task that says it is whole but has left something has failed; a new attempt keeps what is known', async () => {
  const first = tasks.enqueue(request());
  works[0]?.end({ progress: { ...done(1), partialFiles: ['/to/.part'] } });
  await settled();
  expect(tasks.get(actionOf(first))).toMatchObject({ state: 'failed', capabilities: { retry: true } });
  const second = tasks.retry(actionOf(first));
  expect(second).toMatchObject({ attempt: 2, state: 'running', completedBytes: 0, retryCount: 1 });
  expect(second.previousAttempts).toMatchObject([{ attempt: 1, partialFiles: ['/to/.part'] }]);
  // The old attempt is refused, so a late click on it can't act on the new one.
  expect(() => tasks.get(actionOf(first))).toThrow('LOCAL_TRANSFER_STALE_ATTEMPT');
});

test('a task that has done all but some is tried again with these alone, also when they fail once more', async () => {
  const item = {
    itemId: '2',
    sourcePath: '/from/file',
    targetPath: '/to/from/file',
    bytes: 0,
    decision: null,
  };
  const held = { ...item, status: 'failed', errorCode: 'LOCAL_FILE_PERMISSION_DENIED' } as const;
  const progress = { ...done(1), totalFiles: 2, items: [held] };
  let task = tasks.enqueue(request());
  // The first run does one of two files. The later ones are given the file that is left, so they
  // end with 0 of 1.
  for (const completedFiles of [1, 0, 0]) {
    const ended = { ...progress, completedFiles, totalFiles: completedFiles + 1 };
    works.at(-1)?.end({ state: 'failed', errorCode: held.errorCode, progress: ended });
    await settled();
    task = tasks.retry(actionOf(task));
    expect(works.at(-1)?.request.left).toMatchObject([
      { sourcePath: '/from/file', targetPath: '/to/from/file' },
    ]);
  }
});

test('a cancel answers when the copy has stopped; one that doesn’t stop keeps its place', async () => {
  tasks.updatePreferences({ ...tasks.getPreferences(), concurrency: 1 });
  const [obeys, hangs, waits] = [request(), request(), request()].map((each) => tasks.enqueue(each));
  // Tells the type checker that all three exist.
  if (!obeys || !hangs || !waits) throw new Error('three');
  works[0]?.signal.addEventListener('abort', () => works[0]?.end({ state: 'canceled' }));
  expect(await tasks.cancel(actionOf(obeys))).toMatchObject({ state: 'canceled' });

  const canceled = tasks.cancel(actionOf(hangs));
  // The expectation is attached before the clock moves. Otherwise the promise would reject with
  // nobody listening.
  const refused = expect(canceled).rejects.toThrow('LOCAL_OPERATION_TIMEOUT');
  // While a cancel is waiting, other actions on the task are refused as busy, before their
  // capability is looked at.
  expect(() => tasks.clear(actionOf(hangs))).toThrow('LOCAL_TRANSFER_BUSY');
  await vi.advanceTimersByTimeAsync(5000);
  await refused;
  // After the 5 seconds the task is unknown, but its run hasn't ended. With a concurrency of 1,
  // the third task still has to wait.
  expect(states()).toEqual(['queued', 'unknown', 'canceled']);
  expect(() => works[1]?.report(done(1))).toThrow('LOCAL_OPERATION_CANCELED');
  // The late end frees the place. It doesn't turn the unknown task into a completed one.
  works[1]?.end({});
  await settled();
  expect(states()).toEqual(['running', 'unknown', 'canceled']);
  // The run is gone, so the task may be probed, but the third task now holds the only place.
  expect(() => tasks.probe(actionOf(hangs))).toThrow('LOCAL_TRANSFER_BUSY');
});

test('copies to a share that has gone are given up, and make way for those to other places', async () => {
  const [hangs] = Array.from({ length: 5 }, () => tasks.enqueue(request()));
  // Unlike after a cancel that timed out, these runs give up their places at once, and the two
  // waiting tasks start. The slice keeps those new runs out of the loop.
  for (const work of works.slice(0, 3)) work.onStuck();
  expect(states()).toEqual(['running', 'running', 'unknown', 'unknown', 'unknown']);
  // The first network share is back.
  works[0]?.end({});
  await settled();
  // With the run ended, probing is possible, though the outcome it brought isn't taken over.
  expect(hangs && tasks.get(actionOf(hangs))).toMatchObject({
    state: 'unknown',
    capabilities: { probe: true },
  });
});

test('a question waits for the answer that fits it, and gives its place to others meanwhile', async () => {
  tasks.updatePreferences({ ...tasks.getPreferences(), concurrency: 1 });
  const task = tasks.enqueue(request());
  tasks.enqueue(request());
  expect(states()).toEqual(['queued', 'running']);
  const asked = works[0]?.ask({ sourcePath: '/from/file', targetPath: '/to/file', kind: 'type-mismatch' });
  // Both are running at a concurrency of 1, since a task that waits for an answer doesn't count.
  expect(states()).toEqual(['running', 'running']);
  const { pendingConflict } = tasks.get(actionOf(task));
  const answer = { ...actionOf(task), conflictId: pendingConflict?.conflictId, decision: 'skip' };
  // The first answer has the wrong id; the second would overwrite something of another type. Both
  // are refused before they reach the run, so the question stays open for the right answer.
  for (const wrong of [{ conflictId: DEVICE }, { decision: 'overwrite' }])
    expect(() => tasks.resolveConflict({ ...answer, ...wrong })).toThrow('LOCAL_TRANSFER_CONFLICT');
  expect(tasks.resolveConflict(answer).pendingConflict).toBeNull();
  expect(await asked).toBe('skip');

  const again = works[0]?.ask({ sourcePath: '/from/file', targetPath: '/to/file', kind: 'file' });
  // Canceling rejects the question that is still open, so the copy isn't left waiting for it.
  const off = expect(again).rejects.toThrow('LOCAL_OPERATION_CANCELED');
  works[0]?.signal.addEventListener('abort', () => works[0]?.end({ state: 'canceled' }));
  await tasks.cancel(actionOf(task));
  await off;
});

test('progress is stored ten times a second, and a half-written file at once', async () => {
  const task = tasks.enqueue(request());
  const sequence = () => tasks.get(actionOf(task)).sequence;
  const report = (completedBytes: number, partialFiles: string[] = []) =>
    works[0]?.report({ ...EMPTY_PROGRESS, totalBytes: 100, completedBytes, partialFiles });
  report(1);
  const first = sequence();
  for (const bytes of [2, 3, 4]) report(bytes);
  expect(sequence()).toBe(first);
  await vi.advanceTimersByTimeAsync(100);
  // Three reports became one write, which holds the newest value, 4.
  expect([sequence(), tasks.get(actionOf(task)).completedBytes]).toEqual([first + 1, 4]);
  // This doesn't wait for the 100 milliseconds: after a crash, the record has to name the file
  // that was left behind.
  report(5, ['/to/.part']);
  expect(tasks.get(actionOf(task))).toMatchObject({ sequence: first + 2, partialFiles: ['/to/.part'] });
});

test('what was under way at a quit, or at a crash, is unknown from the next start, and can be tried again', async () => {
  const running = tasks.enqueue(request());
  works[0]?.report({ ...EMPTY_PROGRESS, partialFiles: ['/to/.part'] });
  restart().enqueue(request());
  works[1]?.report({ ...EMPTY_PROGRESS, completedBytes: 7 });
  // This report comes too soon after the last to be written at once. That 8 is listed after the
  // restart shows that the shutdown stored it.
  works[1]?.report({ ...EMPTY_PROGRESS, completedBytes: 8 });
  const stopped = tasks.shutdown();
  works[1]?.end({});
  await stopped;
  expect(() => tasks.list(page)).toThrow('LOCAL_OPERATION_CANCELED');
  const listed = restart().list(page).tasks;
  expect(listed).toMatchObject([
    { state: 'unknown', completedBytes: 8 },
    { state: 'unknown', partialFiles: ['/to/.part'], capabilities: { probe: true, retry: true } },
  ]);
  // Still two runs: a restart doesn't start unknown tasks again by itself.
  expect(works).toHaveLength(2);
  const again = tasks.retry(actionOf(running));
  expect(again).toMatchObject({ attempt: 2, state: 'running', previousAttempts: [{ state: 'failed' }] });
  works[2]?.end({});
  await settled();
  expect(states()).toEqual(['unknown', 'completed']);
  for (const task of restart().list(page).tasks.slice(0, 1)) {
    // A tracked task that is unknown can't be cleared, so this has to come first.
    tasks.stopTracking(actionOf(task));
    tasks.clear(actionOf(task));
  }
  expect(states()).toEqual(['completed']);
});

test('ended tasks go when they are old, too many, or in the way of a new one', async () => {
  // Each item takes about 1.1 KB as JSON, so 200 make a record of some 220 KB, just below the
  // limit of 256 KB.
  const items = Array.from({ length: 200 }, (_, index) => ({
    itemId: String(index),
    sourcePath: `/from/${'x'.repeat(500)}`,
    targetPath: `/to/${'x'.repeat(500)}`,
    status: 'skipped' as const,
    bytes: 0,
    errorCode: null,
    decision: null,
  }));
  for (let count = 0; count < 45; count++) {
    tasks.enqueue(request());
    works[count]?.end({ progress: { ...done(200), items } });
    await settled();
  }
  // Neither the limit of 500 tasks nor that of 30 days is reached here, so it is the size of the
  // records that makes some go.
  const kept = states().length;
  expect(kept).toBeGreaterThan(30);
  expect(kept).toBeLessThan(45);
  tasks.updatePreferences({ ...tasks.getPreferences(), maxHistory: 10 });
  expect(states()).toHaveLength(10);
  // One day more than the 30 that are kept by default. Listing the tasks prunes them.
  vi.advanceTimersByTime(31 * 86_400_000);
  expect(states()).toEqual([]);
});

test('a damaged history is refused and left as it is; one that can’t be written stops everything until it can', async () => {
  tasks.enqueue(request());
  const stored = () => transferDatabase().select().from(TransferTask).all();
  const record = JSON.parse(stored()[0]?.record ?? '');
  // At attempt 1 the retry count must be 0, so 3 contradicts the rest of the record although it is
  // a valid number.
  const damaged = JSON.stringify({ ...record, task: { ...record.task, retryCount: 3 } });
  transferDatabase().update(TransferTask).set({ record: damaged }).run();
  expect(() => restart().list(page)).toThrow('LOCAL_STATE_INVALID');
  expect(stored()[0]?.record).toBe(damaged);

  transferDatabase()
    .update(TransferTask)
    .set({ record: JSON.stringify(record) })
    .run();
  expect(restart().list(page).tasks[0]?.state).toBe('unknown');
  tasks.enqueue(request());
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // SQLite now refuses writes but still reads.
  transferDatabase().$client.pragma('query_only = 1');
  expect(() => works[1]?.report(done(1))).toThrow('LOCAL_STATE_WRITE_FAILED');
  // A copy whose progress can't be recorded is told to stop.
  expect(works[1]?.signal.aborted).toBe(true);
  const news = { type: 'storage-error', errorCode: 'LOCAL_STATE_WRITE_FAILED' };
  expect(handles.events('local_transfer').at(-1)).toMatchObject(news);
  expect(() => tasks.list(page)).toThrow('LOCAL_STATE_WRITE_FAILED');
  works[1]?.end({});
  await settled();
  expect(() => tasks.list(page)).toThrow('LOCAL_STATE_WRITE_FAILED');
  transferDatabase().$client.pragma('query_only = 0');
  // The page hears of it without asking.
  vi.advanceTimersByTime(5000);
  expect(handles.events('local_transfer').at(-1)).toMatchObject({
    type: 'upsert',
    task: { state: 'unknown' },
  });
  // The second run ended as completed while nothing could be written, so its task is unknown too.
  expect(states()).toEqual(['unknown', 'unknown']);
  tasks.enqueue(request());
  expect(works).toHaveLength(3);
});
