import type { AgentResourceRef } from '../types/agent_resource';

/** A text that identifies a resource. References have the same key only if they lead to the same resource. */
export function agentResourceRefKey(ref: AgentResourceRef): string {
  return JSON.stringify(
    ref.kind === 'local' ? [ref.kind, ref.deviceId, ref.environmentId] : [ref.kind, ref.connectionId],
  );
}
