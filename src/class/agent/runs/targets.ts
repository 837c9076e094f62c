import type { AgentResourceRef } from '../../../types/agent_resource';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { localAgentOwner } from '../machine/sessions/owner';
import { thisMachine } from '../machine/this_machine';
import { LocalAgentContextError } from '../policy/local_errors';
import { isLocalTarget } from '../policy/local_target';
import { isOfThisMachine, parseStoredAgentResourceRefs } from '../policy/resource_refs';
import type { AgentRunRow } from '../records/event_store';

export function assertNoneRetired(refs: readonly AgentResourceRef[]): void {
  if (refs.some((ref) => !isLocalTarget(ref) && isOfThisMachine(ref)))
    throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
}

/** Throws unless the document may have the run go on with all that it acts on. */
export function assertRunUsable(
  context: LocalIpcContext,
  { id, boundTargets, terminalId }: AgentRunRow,
): void {
  const refs = parseStoredAgentResourceRefs(boundTargets, terminalId);
  assertNoneRetired(refs);
  if (refs.some(isLocalTarget)) machineOfRuns().contexts.assertCanResume(localAgentOwner(context), id);
}

/** What runs need to work on this machine. Throws if no run of this process can be at work there. */
export function machineOfRuns() {
  const machine = thisMachine();
  if (!machine) throw new LocalAgentContextError('LOCAL_AGENT_RESUME_UNAVAILABLE');
  return machine;
}
