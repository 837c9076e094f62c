import type { AgentLocalResourceRef } from '../../../../types/agent_resource';
import { LocalAgentContextError, localAgentContextErrorCode } from '../../policy/local_errors';
import type { WslCallTarget } from '../calls/call_context';
import { UnfinishedNativeRun } from '../commands/native_run';
import type { LocalAgentEnvironmentRegistry, LocalExecutionIdentity } from './environments';

/**
 * The distribution that a call runs in. Undefined for a shell of this machine, and for a distribution in
 * which nothing can be done.
 */
export function wslCallTarget(
  registry: Pick<LocalAgentEnvironmentRegistry, 'verifyWslExecutionIdentity'>,
  target: AgentLocalResourceRef,
  { distribution, guestIdentity }: LocalExecutionIdentity,
): WslCallTarget | undefined {
  if (!distribution || !guestIdentity) return undefined;
  const verify = async (signal: AbortSignal) => {
    try {
      await registry.verifyWslExecutionIdentity(target, guestIdentity, signal);
    } catch (error) {
      if (error instanceof UnfinishedNativeRun) throw error;
      const code = signal.aborted ? 'LOCAL_AGENT_CANCELLED' : localAgentContextErrorCode(error);
      throw new LocalAgentContextError(code);
    }
  };
  return { distribution, guestIdentity, verify };
}
