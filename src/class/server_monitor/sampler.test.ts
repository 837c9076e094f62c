/*
 * Checks that a failed look at the disks neither spoils the other figures nor closes the
 * connection, and that it is repeated a minute later unless the command is taken to hang.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { CommandError, type CommandErrorCode } from '../server/command';
import { SshMonitorSession } from './sampler';
import { MARKER } from './sections';

afterEach(() => vi.useRealTimers());

test.each<[string, CommandErrorCode, number, isLost?: boolean]>([
  ['a server that was too busy is asked for its disks again', 'COMMAND_TIMEOUT', 2],
  ['a server whose disk holds even a killed command is not', 'COMMAND_UNKNOWN', 1],
  ['a server whose line was silent is', 'COMMAND_UNKNOWN', 2, true],
])('%s, and goes on telling all else', async (_, code, times, isLost = false) => {
  vi.useFakeTimers({ toFake: ['performance'] });
  let asked = 0;
  const call = async (_method: string, [command]: [string]) => {
    if (!command.includes('/proc/mounts'))
      return { stdout: `${MARKER}uptime\n7300 5`, stderr: '', exitCode: 0 };
    asked += 1;
    throw new CommandError(code);
  };
  const onStuck = vi.fn();
  const session = new SshMonitorSession({ call, isLost } as never, onStuck);
  for (const _minute of [1, 2]) {
    expect(await session.get()).toMatchObject({ os: { uptimeDays: 0, uptimeHours: 2 } });
    // Only the `performance` clock is faked. The step outlasts the 60 seconds for which a disk
    // reading is shared, even one that found nothing.
    vi.advanceTimersByTime(61_000);
  }
  // `COMMAND_UNKNOWN` on a live line sets `disksHang`, so the second round sends no disk command.
  expect(asked).toBe(times);
  expect(onStuck).not.toHaveBeenCalled();
});
