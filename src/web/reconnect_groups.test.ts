/*
 * Takes two servers' groups through refusals, a departure and a reconnect, using plain objects
 * whose `reconnect` is a mock that counts its calls. The groups live in the imported module, so
 * each step builds on the one before it.
 */
import { expect, test, vi } from 'vitest';
import {
  leaveReconnectGroup,
  onReconnectGroup,
  reconnectAll,
  reportRefusedLogin,
  takeReconnectOrigin,
  waitForReconnect,
} from './reconnect_groups';

test('one correction brings back whatever a server had refused, and nothing else', async () => {
  const begun: string[] = [];
  const stop = onReconnectGroup((serverKey) => begun.push(serverKey));
  const connect = (serverKey: string, tabId: string, paneId?: string) => {
    return { serverKey, tabId, paneId, reconnect: vi.fn(async () => {}) };
  };
  const [early, first, second] = [connect('web', ''), connect('web', 'a'), connect('web', 'b')];
  const [closed, another, beside] = [
    connect('web', 'b'),
    connect('db', 'd', 'left'),
    connect('db', 'd', 'right'),
  ];

  waitForReconnect(early);
  // `first` begins the group of `web` and takes in the waiting `early`; `another` begins that of
  // `db`. The rest join, so five refusals call the listener twice.
  for (const refused of [first, second, closed, another, beside])
    reportRefusedLogin(refused, { reason: '', isKeyLocked: true });
  leaveReconnectGroup(closed);
  expect(begun).toEqual(['web', 'db']);

  // One failed reconnect must not make `reconnectAll` reject, which would end the test here.
  first.reconnect.mockRejectedValue(new Error('refused again'));
  await reconnectAll('web');
  const calls = [early, first, second, closed, another].map(({ reconnect }) => reconnect.mock.calls.length);
  expect(calls).toEqual([1, 1, 1, 0, 0]);
  expect(takeReconnectOrigin('web')).toBeUndefined();
  expect(takeReconnectOrigin('db')).toEqual({ tabId: 'd', paneIds: ['left', 'right'] });
  stop();
});
