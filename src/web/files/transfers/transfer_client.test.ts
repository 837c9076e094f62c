/*
 * Drives the local and the server transfer lists against a stubbed `window` whose calls stay open
 * until the test answers them, so each test decides in which order lists, events and answers
 * arrive. Calls queue up in `asked`, events go out through `tell`, and results are read from the
 * client's `state`. The tests share one `LocalTransferClient`, so what one leaves behind is still
 * there in the next; a list under a new device id makes it start afresh.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { until } from '../../../../test/peers/until';
import { LocalTransferClient } from './local_transfers';
import { historyClientFor, type RemoteTransferAction } from './remote_transfers';

/** Calls that the page made, which the test answers when it likes, and the listeners for events. */
const asked: { method: string; request: unknown; answer(data: unknown): Promise<void> }[] = [];
/**
 * Both callback stubs register here, so the size tells whether a client is still listening.
 */
const listeners = new Set<(event: never) => void>();
const tell = (event: object) => {
  for (const listener of listeners) listener(event as never);
};
/**
 * Any method name gives a function that records its call, so a call that a test didn't expect
 * turns up in `asked` too.
 */
const service = new Proxy({} as Record<string, unknown>, {
  get: (_, method: string) => (request: unknown) =>
    new Promise((resolve) => {
      const answer = async (data: unknown) => {
        // A string stands for a failure with that code, anything else for the data of a success.
        resolve(typeof data === 'string' ? { ok: false, error: data, code: data } : { ok: true, data });
        // The timer fires after the waiting promise callbacks have run, so the client has dealt
        // with the answer before the test goes on.
        await new Promise((settled) => setTimeout(settled));
      };
      asked.push({ method, request, answer });
    }),
});
const on = (listener: () => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};
vi.stubGlobal('window', {
  sftp: service,
  localTransfer: service,
  sftp_transfer_callbacks: { on },
  local_transfer_callbacks: { on },
});

/**
 * Takes the oldest open call and checks its method, which also pins the order of the calls. Gives
 * the request, so that a test can look at it.
 */
async function answer(method: string, data: unknown): Promise<unknown> {
  await until(() => expect(asked).not.toEqual([]));
  const call = asked.shift();
  expect(call?.method).toBe(method);
  await call?.answer(data);
  return call?.request;
}

const MAY = { pause: true, cancel: true, clear: true, remove: true, retry: true, openLocal: true };
/**
 * Failed by default, so that retrying and clearing are on offer. `more` comes last and can replace
 * the state or the capabilities.
 */
const task = (taskId: string, sequence: number, attempt = 1, more: object = {}) =>
  ({ taskId, sequence, attempt, state: 'failed', tracking: true, capabilities: MAY, ...more }) as never;
const upsert = (revision: number, record: { taskId: string }, deviceId = 'here') =>
  tell({ type: 'upsert', deviceId, sourceId: deviceId, revision, ...record, task: record });
const removed = (revision: number, taskId: string, sequence: number) =>
  tell({ type: 'removed', deviceId: 'here', sourceId: 'here', revision, taskId, sequence, attempt: 1 });
const list = (revision: number, tasks: unknown[], deviceId = 'here') => ({
  revision,
  tasks,
  deviceId,
  sourceId: deviceId,
});

beforeEach(() => {
  asked.length = 0;
});

test('whatever comes late or twice, the newest version of each task stands', async () => {
  const { state } = LocalTransferClient;
  const shown = () => state.tasks.map(({ taskId, attempt, sequence }) => `${taskId}${attempt}.${sequence}`);
  const show = (tasks: string[]) => until(() => expect(shown()).toEqual(tasks));
  const release = LocalTransferClient.retain();
  const releaseOther = LocalTransferClient.retain();
  upsert(11, task('a', 3));
  upsert(12, task('a', 4));
  upsert(9, task('b', 1));
  await answer('list', list(10, [task('b', 2), task('a', 2)]));
  // `b` comes from the list, as 1.2 beats the event's 1.1; `a` keeps the event's 1.4 over the
  // list's 1.2.
  await show(['b1.2', 'a1.4']);
  // The second holder shares the first one's list and causes no call of its own.
  expect(asked).toEqual([]);

  upsert(13, task('b', 1));
  // The attempt is compared before the sequence, so 2.1 beats 1.2.
  upsert(14, task('b', 1, 2));
  removed(15, 'a', 5);
  // Even a higher sequence doesn't bring back a removed task.
  upsert(16, task('a', 9));
  upsert(17, task('c', 1), 'elsewhere');
  await show(['b2.1']);

  void LocalTransferClient.refresh();
  upsert(20, task('new', 1));
  // The list lacks `new`, but at revision 18 it can't know of something told at 20, so the task
  // stays.
  await answer('list', list(18, [task('b', 1, 2)]));
  expect(shown()).toEqual(['b2.1', 'new1.1']);
  void LocalTransferClient.refresh();
  // 17 is below the last list's 18, so the whole list is ignored, although it is empty.
  await answer('list', list(17, []));
  expect(shown()).toEqual(['b2.1', 'new1.1']);

  // A cleared transfer goes at once, and a list from before doesn't bring it back.
  const [b] = state.tasks;
  void LocalTransferClient.refresh();
  const cleared = LocalTransferClient.act(b as never, 'clear');
  // Sets the open list call aside, so that `clear` is next in the queue and gets its answer first.
  const [late] = asked.splice(0, 1);
  await answer('clear', null);
  expect([await cleared, shown()]).toEqual([true, ['new1.1']]);
  await late?.answer(list(21, [task('b', 1, 2), task('new', 1)]));
  expect(shown()).toEqual(['new1.1']);

  release();
  // Letting go twice counts once; otherwise the other holder would lose its events.
  release();
  expect(listeners.size).toBe(1);
  void LocalTransferClient.refresh();
  releaseOther();
  expect([listeners.size, state.loading]).toEqual([0, false]);
  // Nobody held the list when this answer came, so it changes nothing.
  await answer('list', list(30, []));
  expect(shown()).toEqual(['new1.1']);
  const releaseAgain = LocalTransferClient.retain();
  // Revision 1 is far below the earlier ones, but a new owner resets what they are compared with.
  await answer('list', list(1, [task('x', 1)], 'another device'));
  expect(shown()).toEqual(['x1.1']);
  releaseAgain();
});

test('while nothing can be stored, what was running is shown as unknown', async () => {
  const release = LocalTransferClient.retain();
  const running = task('a', 1, 1, { state: 'running' });
  await answer('list', list(1, [running, task('b', 1)], 'a full device'));
  const { state } = LocalTransferClient;
  const shown = () => [state.error, ...state.tasks.map((shown) => shown.state)];
  tell({ type: 'storage-error', revision: 1, errorCode: 'LOCAL_STATE_WRITE_FAILED' });
  expect(shown()).toEqual(['LOCAL_STATE_WRITE_FAILED', 'unknown', 'failed']);
  upsert(2, task('b', 2), 'a full device');
  // `a` comes with the same version 1.1 that is already known. A list may replace an equal
  // version, which is how the assumed `unknown` gives way to the real state.
  await answer('list', list(2, [task('a', 1), task('b', 2)], 'a full device'));
  expect(shown()).toEqual([null, 'failed', 'failed']);
  release();
});

test('a refused action is told with its task, until the next one', async () => {
  const release = LocalTransferClient.retain();
  await answer('list', list(1, [task('a', 1)], 'a third device'));
  const { state } = LocalTransferClient;
  const [a] = state.tasks as never[];
  const act = () => LocalTransferClient.act(a as never, 'retry');
  const first = act();
  // Refused without a call, since the first action of the task is still running.
  expect(await act()).toBe(false);
  await answer('retry', 'LOCAL_TRANSFER_BUSY');
  expect([await first, state.taskErrors.get('a')]).toEqual([false, 'LOCAL_TRANSFER_BUSY']);
  const second = act();
  expect(state.taskErrors.size).toBe(0);
  await answer('retry', { ...(task('a', 1, 2) as object), deviceId: 'a third device' });
  expect([await second, state.tasks[0]?.attempt]).toEqual([true, 2]);
  release();
});

test("a server's first transfer brings its history, and its list lives as long as somebody needs it", async () => {
  const scope = { connectionKey: 'terminal:1' };
  const client = historyClientFor(scope);
  const release = client.retain();
  // Without a source there is no list to ask for, and the empty history counts as loaded.
  await answer('resolveTransferSource', null);
  expect(client.state).toMatchObject({ loaded: true, loading: false, tasks: [] });
  upsert(1, task('a', 1));
  await answer('resolveTransferSource', { sourceId: 'here' });
  await answer('listTransferTasks', list(1, [task('a', 1, 1, { sourceId: 'here' })]));
  expect(client.state.tasks).toHaveLength(1);

  const outcome = client.act(client.state.tasks[0] as never, 'clear');
  // The removal has already been requested, because without a question `act` gets that far before
  // it first waits. The running action keeps the client registered.
  release();
  expect(historyClientFor(scope)).toBe(client);
  await answer('removeTransfer', { taskId: 'a', revision: 2 });
  // The record is gone, but nobody holds the list any more, so the outcome isn't reported as a
  // success.
  expect(await outcome).toEqual({ ok: false, location: null });
  expect(historyClientFor(scope)).not.toBe(client);
});

// The last column is what `retryTransfer` is to be told; undefined means that it must not be
// called.
test.each([
  ['nothing stands there', false, true, false],
  ['agreed to replace it', true, true, true],
  ['kept what is there', true, false, undefined],
])('trying a transfer again, %s', async (_, conflict, agreed, allowOverwrite) => {
  const client = historyClientFor({ sourceId: 'here' });
  const release = client.retain();
  await answer('listTransferTasks', list(1, [task('a', 1)]));
  const confirmRetry = async () => !conflict || agreed;
  const retry: RemoteTransferAction = 'retry';
  const outcome = client.act(client.state.tasks[0] as never, retry, { confirmRetry });
  await answer('prepareTransferRetry', { token: 'token', conflict });
  if (allowOverwrite !== undefined) {
    const request = await answer('retryTransfer', task('a', 2, 2));
    expect(request).toMatchObject({ token: 'token', allowOverwrite });
  }
  expect((await outcome).ok).toBe(agreed);
  // Checking that `asked` is empty shows that a declined retry sent nothing.
  expect([client.state.tasks[0]?.attempt, asked]).toEqual([agreed ? 2 : 1, []]);
  release();
});

test('the record of a transfer whose outcome nobody knows is deleted like any other', async () => {
  const client = historyClientFor({ sourceId: 'here' });
  const release = client.retain();
  // `remove` is false, so clearing is on offer only because tracking can be stopped; that has to
  // happen first.
  const capabilities = { stopTracking: true, remove: false };
  await answer('listTransferTasks', list(1, [task('a', 1, 1, { state: 'unknown', capabilities })]));
  const outcome = client.act(client.state.tasks[0] as never, 'clear');
  expect(await answer('controlTransfer', task('a', 2))).toMatchObject({ action: 'stop-tracking' });
  await answer('removeTransfer', { taskId: 'a', revision: 3 });
  expect([(await outcome).ok, client.state.tasks]).toEqual([true, []]);
  release();
});
