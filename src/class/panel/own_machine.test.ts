/*
 * Checks isOwnMachine against a mocked network card, so the outcome doesn't depend on the network
 * of the computer that runs the test.
 */
import { expect, test, vi } from 'vitest';
import { isOwnMachine } from './own_machine';

vi.mock('node:os', () => ({
  networkInterfaces: () => ({
    eth0: [
      { address: '192.0.2.2', family: 'IPv4' },
      { address: 'fd00::2', family: 'IPv6' },
    ],
  }),
}));

test('this machine is known by every form of its addresses', () => {
  const hosts = [
    ...['127.0.0.1', '127.8.9.1', '0.0.0.0', '::1', '::', '::ffff:7f00:1', 'localhost', 'any.localhost.'],
    ...['192.0.2.2', '::ffff:192.0.2.2', '::ffff:c000:202', 'fd00::2'],
  ];
  expect(hosts.filter((host) => !isOwnMachine(host))).toEqual([]);
  const others = ['192.0.2.3', '::ffff:c000:203', 'fd00::3', 'localhost.example.com', 'example.com'];
  expect(others.filter(isOwnMachine)).toEqual([]);
});
