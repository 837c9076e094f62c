import { CommandError } from '../../server/command';
import { REMOTE_LINUX_SSH_ADAPTER } from './adapters';
import type { RoutedAdapter } from './router';
import { describeHost, requireLinuxHost } from './saved_host';

const DEFAULT_TIMEOUT_MS = 30_000;
/** Of each of the two outputs. */
const DEFAULT_OUTPUT_CHARS = 65_536;

/** Commands on saved hosts, and what is known of a host without asking it. */
export const remoteLinuxSsh: RoutedAdapter = {
  ...REMOTE_LINUX_SSH_ADAPTER,
  operations: {
    async command({ connectionId, logins }, { command, ...limits }) {
      const host = requireLinuxHost(connectionId, '目标终端不存在', '当前工具只支持 Linux SSH 终端');
      const options = { timeoutMs: DEFAULT_TIMEOUT_MS, maxOutputChars: DEFAULT_OUTPUT_CHARS, ...limits };
      try {
        return await logins.host(connectionId, host).run(command, options);
      } catch (error) {
        // Whatever the login was doing, the command was not begun.
        const isStoppedBefore = logins.signal.aborted && !(error instanceof CommandError);
        throw isStoppedBefore ? new CommandError('COMMAND_STOPPED') : error;
      }
    },

    async context({ connectionId, logins }) {
      logins.assertOpen();
      // One of another system is none that the agent knows.
      return describeHost(requireLinuxHost(connectionId, '目标终端不存在', '目标终端不存在'));
    },
  },
};
