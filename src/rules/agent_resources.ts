import type { AgentResourceRef } from '../types/agent_resource';

/** Equal for references to the same resource, and for those only. */
export function agentResourceRefKey(ref: AgentResourceRef): string {
  return JSON.stringify(
    ref.kind === 'local' ? [ref.kind, ref.deviceId, ref.environmentId] : [ref.kind, ref.connectionId],
  );
}
