/*
 * Starts from one call that is accepted on Linux; every further row spoils a single argument or
 * the helper, so its false result can be traced to that one change.
 */
import { expect, test } from 'vitest';
import { probeNativeCommandSupport } from './command_support';

test.runIf(process.platform === 'linux').each<[boolean, Parameters<typeof probeNativeCommandSupport>]>([
  [true, ['linux', '/bin/sh', 'sh']],
  [false, ['macos', '/bin/sh', 'sh']],
  [false, ['linux', '/bin/sh', 'cmd']],
  [false, ['linux', 'bin/sh', 'sh']],
  [false, ['linux', '/etc/passwd', 'sh']],
  [false, ['linux', '/bin/sh', 'sh', undefined, { isAvailable: async () => false }]],
])('commands are offered: %s, for %j', async (expected, args) => {
  expect(await probeNativeCommandSupport(...args)).toBe(expected);
});
