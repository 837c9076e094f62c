/*
 * Tests the manual sync from start to end, with the cloud's two calls replaced by mocks that send
 * events and then answer. Each case sets the events and the answer for the pull, runs the sync,
 * and checks the final phase, the message and whether the push was reached. Every test gets a new
 * Pinia and cleared call records, and the mocks find the same store as the test because they look
 * it up afterwards.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import type { SyncEvent } from '../../types/cloud_account';
import { useCloudAccountStore } from './cloud_account';
import { useMonitorStore } from './monitor';

/**
 * Hoisted, because the mock factory that uses it runs before the ordinary declarations of this
 * module.
 */
const showErrorToast = vi.hoisted(() => vi.fn());
vi.mock('../widgets/toasts', () => ({ showErrorToast }));
vi.mock('../locales', () => ({
  // Gives the last part of the path and then the values, so a text with 3 and 5 filled in reads
  // "pullIncomplete 3 5".
  t: (path: string, values: object = {}) => [path.split('.').at(-1), ...Object.values(values)].join(' '),
}));

const pull = vi.fn();
const push = vi.fn();

beforeEach(() => {
  setActivePinia(createPinia());
  vi.clearAllMocks();
  vi.stubGlobal('window', { cloud: { pull, push } });
});

type Sent = [status: number, done?: number, total?: number, message?: string];

/** Plays the cloud's part in a step: its events come first, then its answer. */
function plays(type: 'pull' | 'push', events: Sent[], answer: unknown) {
  const { updateSync } = useMonitorStore();
  // The timer is set before the answer returns, and so before the store sets its own. With equal
  // delays they fire in that order, which lets the events arrive before the answer is judged.
  return async () => {
    // These events are sent, but still in the queue when the answer is there.
    setTimeout(() => {
      for (const [status, done = 0, total = 0, message = ''] of events) {
        updateSync({ type, status, done, total, message } satisfies SyncEvent);
      }
    });
    return answer;
  };
}

// The columns are title, pull events, pull answer, push events, final phase and pull message.
// Where the pull fails, the push events are empty, as that step must not run.
test.each<[string, Sent[], unknown, Sent[], string, string]>([
  ['nothing to do', [[5]], true, [[5]], 'latest', ''],
  [
    'both done',
    [
      [1, 1, 2],
      [2, 2, 2],
    ],
    true,
    [[2, 1, 1]],
    'success',
    '',
  ],
  [
    'a failed item counts more than the good end after it',
    [
      [3, 1, 2, 'broken'],
      [2, 2, 2],
    ],
    true,
    [],
    'error',
    'broken',
  ],
  ['an end that never came', [[1, 3, 5]], true, [], 'error', 'pullIncomplete 3 5'],
  ['refused without words', [], false, [], 'error', 'failed'],
  ['refused with words', [], { ok: false, error: 'no' }, [], 'error', 'no'],
])('manual sync: %s', async (_, pullEvents, answer, pushEvents, phase, message) => {
  const monitor = useMonitorStore();
  pull.mockImplementation(plays('pull', pullEvents, answer));
  // The push answers with undefined, which counts as success just as true does.
  push.mockImplementation(plays('push', pushEvents, undefined));
  await monitor.startManualSync();
  expect(monitor.scheduleData).toMatchObject({ phase, pull: { message } });
  expect(monitor.overallProgress === 100).toBe(phase !== 'error');
  expect(push).toHaveBeenCalledTimes(phase === 'error' ? 0 : 1);
});

test.each([
  ['says so', true, 'error', [['notLogged']]],
  ['says nothing to whoever has just signed out', false, 'idle', []],
])('a sync that finds nobody signed in ends there and %s', async (_, loginState, phase, told) => {
  const monitor = useMonitorStore();
  // The events are the same in both cases; only whether the account still counts as signed in
  // decides between an error and silence.
  useCloudAccountStore().loginState = loginState;
  pull.mockImplementation(plays('pull', [[4]], true));
  await monitor.startManualSync();
  expect(monitor).toMatchObject({ scheduleShow: false, isSyncing: false, scheduleData: { phase } });
  expect(showErrorToast.mock.calls).toEqual(told);
  expect(push).not.toHaveBeenCalled();
});
