import { hostPlatform } from '../../../../local/host';
import type { AgentCapability } from '../../../../rules/agent_capabilities';
import { LocalAgentContextError } from '../../policy/local_errors';
import { LOCAL_NATIVE_ADAPTER } from '../../resources/adapters';
import { probeNativeCommandSupport } from '../commands/command_support';
import { probeNativeSystemCapabilities } from '../queries/capabilities';
import type { LocalAgentEnvironmentObservation } from './environment_records';

/** Capabilities that need programs of the system, which may be missing. */
const ASKED_OF_SYSTEM: readonly AgentCapability[] = [
  'system.snapshot',
  'command.lookup',
  'process.list',
  'network.ports',
];

/** What the agent can do in a shell of this machine, tried now; null when nothing. */
export async function findShellCapabilities(
  { executable, shellFamily }: LocalAgentEnvironmentObservation,
  signal: AbortSignal,
): Promise<AgentCapability[] | null> {
  const platform = hostPlatform();
  const canRun = platform && (await probeNativeCommandSupport(platform, executable, shellFamily, signal));
  if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
  if (!canRun) return null;
  const answered = await probeNativeSystemCapabilities(platform, () => signal.throwIfAborted(), signal);
  return LOCAL_NATIVE_ADAPTER.capabilities.filter(
    (capability) => !ASKED_OF_SYSTEM.includes(capability) || answered.includes(capability),
  );
}
