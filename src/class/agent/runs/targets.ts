import type { AgentResourceRef } from '../../../types/agent_resource';
import { LocalAgentContextError } from '../policy/local_errors';
import { isRetiredConnection, parseStoredAgentResourceRefs } from '../policy/resource_refs';
import type { AgentRunRow } from '../records/event_store';

/** Also a folder of it that an earlier version had as a host. */
export const isOfThisMachine = (ref: AgentResourceRef): boolean =>
  ref.kind === 'local' || isRetiredConnection(ref.connectionId);

/** No run works on this machine yet. */
export function assertTargetsUsable(refs: readonly AgentResourceRef[]): void {
  if (refs.some(isOfThisMachine)) throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
}

export function assertRunUsable({ boundTargets, terminalId }: AgentRunRow): void {
  assertTargetsUsable(parseStoredAgentResourceRefs(boundTargets, terminalId));
}
