import { say } from '../../../common/say';
import { CommandError } from '../../server/command';
import { waitForLeft } from '../records/left_commands';
import { REMOTE_LINUX_SSH_ADAPTER } from './adapters';
import type { CallLogins } from './call_logins';
import type { OperationTarget, RoutedAdapter } from './router';
import { describeHost, requireLinuxHost } from './saved_host';

/** The limit of characters holds for each of the two outputs. */
const DEFAULTS = { timeoutMs: 30_000, maxOutputChars: 65_536, keepsEnds: true };

/** Runs commands on saved hosts, and tells what is known of a host without asking it. */
export const remoteLinuxSsh: RoutedAdapter = {
  ...REMOTE_LINUX_SSH_ADAPTER,
  operations: {
    command: (target, { command, mayTakeLong, ...limits }) =>
      onHost(target, (host) => {
        const options = { ...DEFAULTS, ...limits };
        return mayTakeLong ? host.begin(command, options) : host.run(command, options);
      }),

    async waitFor(target, running, limitMs) {
      const { connectionId, logins } = target;
      const start = performance.now();
      const isAtWork = await waitForLeft(connectionId, running, limitMs, logins.signal);
      if (isAtWork === undefined) return onHost(target, (host) => host.waitFor(running, limitMs));
      const stderr = isAtWork ? '' : say('AGENT_LEFT_OVER');
      const durationMs = Math.round(performance.now() - start);
      const unheard = { stdout: '', stderr, exitCode: null, signal: '', truncated: false, durationMs };
      return { ...unheard, ...(isAtWork && { running }) };
    },

    async context({ connectionId, logins }) {
      logins.assertOpen();
      // A host with another system than Linux counts as missing, as the agent doesn't know it.
      return describeHost(requireLinuxHost(connectionId, say('AGENT_HOST_GONE'), say('AGENT_HOST_GONE')));
    },
  },
};

async function onHost<T>(
  { connectionId, logins }: OperationTarget,
  work: (host: ReturnType<CallLogins['host']>) => Promise<T>,
): Promise<T> {
  const host = requireLinuxHost(connectionId, say('AGENT_HOST_GONE'), say('AGENT_LINUX_ONLY'));
  try {
    return await work(logins.host(connectionId, host));
  } catch (error) {
    // The call was stopped during the login, so the command was not begun.
    const isStoppedBefore = logins.signal.aborted && !(error instanceof CommandError);
    throw isStoppedBefore ? new CommandError('COMMAND_STOPPED') : error;
  }
}
