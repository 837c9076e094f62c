/*
 * Tests the server monitor with a stubbed window and fake timers. The stub catches the monitor's
 * status listener in tell, through which a test plays the main process and sends events. Each
 * monitor runs in an effect scope, and stopping that after the test runs the monitor's clean-up.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type EffectScope, effectScope, ref } from 'vue';
import { type SshStatusEvent, sshStatus } from '../../../types/ssh_event';
import { useServerMonitor } from './use_server_monitor';

vi.mock('../../stores/terminal', () => ({ useTerminalStore: () => ({ findServer: () => ({}) }) }));
vi.mock('../../stores/saved/host_access', () => ({ currentAccess: async () => ({}) }));
/**
 * Vitest moves vi.mock above the imports, so a mock that its factory uses must be hoisted too.
 */
const noteLost = vi.hoisted(() => vi.fn());
vi.mock('../../reconnect_groups', () => ({ leaveReconnectGroup: () => {}, noteLost }));

/**
 * The id must match the termId of the events below, since the monitor ignores events for other
 * connections.
 */
const connection = vi.fn(async () => ({ ok: true, data: 'one' }));
const get = vi.fn(async (): Promise<object> => ({ ok: true, data: { sampledAt: Date.now() } }));
let tell: (event: SshStatusEvent) => void = () => {};
vi.stubGlobal('window', {
  // Looks up setTimeout at the time of the call, and so gets the fake one that beforeEach installs
  // later.
  setTimeout: (...timer: Parameters<typeof setTimeout>) => setTimeout(...timer),
  monitoring: { connection, get, disconnect: async () => {} },
  monitoring_callbacks: {
    on: (listener: typeof tell) => {
      tell = listener;
      return () => {};
    },
  },
});

let scope: EffectScope;
beforeEach(() => {
  vi.useFakeTimers();
  // Resets the call counts but keeps the implementations given above.
  vi.clearAllMocks();
  scope = effectScope();
});
afterEach(() => {
  scope.stop();
  vi.useRealTimers();
});

test('a server is left alone until somebody looks, and while nobody does', async () => {
  const isSeen = ref(false);
  const monitor = scope.run(() => useServerMonitor('server', isSeen));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(connection).not.toHaveBeenCalled();

  isSeen.value = true;
  // Advancing by 0 lets pending promises settle. The monitor must have its connection id before
  // tell is called, or it drops the event.
  await vi.advanceTimersByTimeAsync(0);
  tell({ termId: 'one', type: 'status', status: sshStatus.CONNECTED, message: '' });
  // The monitor asks at once, again after a second, since rates need two samples, and from then on every ten
  // seconds.
  for (const [ms, looks] of [
    [0, 1],
    [1000, 2],
    [10_000, 3],
  ] as const) {
    // The steps add up: the looks come at 0, 1 and 11 seconds after the connection.
    await vi.advanceTimersByTimeAsync(ms);
    expect(get).toHaveBeenCalledTimes(looks);
  }

  isSeen.value = false;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(get).toHaveBeenCalledTimes(3);

  // Figures that are a minute old disappear before the answer comes.
  get.mockReturnValueOnce(new Promise(() => {}));
  isSeen.value = true;
  await vi.advanceTimersByTimeAsync(0);
  expect(monitor?.sample.value).toBeUndefined();
  expect(connection).toHaveBeenCalledOnce();
});

test('a connection that the server has closed is known as lost at once', async () => {
  const monitor = scope.run(() => useServerMonitor('server', ref(true)));
  await vi.advanceTimersByTimeAsync(0);
  const status = { termId: 'one', type: 'status', message: '' } as const;
  tell({ ...status, status: sshStatus.CONNECTED });
  // The looks at 0 and 1 second are over and the next is due at 11, so the failure below goes to
  // the request that the DISCONNECTED event causes.
  await vi.advanceTimersByTimeAsync(5000);
  get.mockResolvedValueOnce({ ok: false, error: 'gone' });
  tell({ ...status, status: sshStatus.DISCONNECTED });
  await vi.advanceTimersByTimeAsync(0);
  expect(monitor?.failure.value.message).toBe('gone');
  expect(noteLost).toHaveBeenCalledOnce();
});

test('a server that falls silent is told as such, and watched on once it answers', async () => {
  const monitor = scope.run(() => useServerMonitor('server', ref(true)));
  await vi.advanceTimersByTimeAsync(0);
  const status = { termId: 'one', type: 'status', message: '' } as const;
  tell({ ...status, status: sshStatus.CONNECTED });
  await vi.advanceTimersByTimeAsync(0);
  let giveUp = (_: object) => {};
  // Holds the second look's request open, so that its failure arrives only after the server has
  // fallen silent.
  get.mockImplementationOnce(() => new Promise((answer) => (giveUp = answer)));
  await vi.advanceTimersByTimeAsync(1000);
  tell({ ...status, status: sshStatus.SILENT });
  expect(monitor?.state.value).toBe('failed');
  // A failure during silence must be ignored: otherwise the monitor would give up its connection
  // and miss the CONNECTED event below.
  giveUp({ ok: false, error: 'late' });
  await vi.advanceTimersByTimeAsync(60_000);
  tell({ ...status, status: sshStatus.CONNECTED });
  await vi.advanceTimersByTimeAsync(0);
  expect(monitor?.state.value).toBe('watching');
  // Still one call, so the monitor recovered on its old connection.
  expect(connection).toHaveBeenCalledOnce();
});
