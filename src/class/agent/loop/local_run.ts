/** What a run that works on this machine has beyond others. */
import type { AgentModelToolCall } from '../../../types/agent_message';
import type { AgentResourceRef } from '../../../types/agent_resource';
import type { LocalExecutionSnapshot } from '../../../types/local_agent_session';
import { parseJson } from '../../parse_json';
import { LocalAgentContextError } from '../policy/local_errors';
import { parseLocalExecutionSnapshots } from '../policy/local_sessions';
import { isLocalTarget } from '../policy/local_target';
import { agentResourceRefKey, parseAgentResourceRef } from '../policy/resource_refs';
import type { AgentRunRow } from '../records/event_store';
import type { AgentTool } from '../tools/tool';
import { parseCallArguments } from './calls/prepare';

/** One for each environment that the run is bound to; anything else is a damaged row. */
export function localSnapshotsOf(
  { localExecutions, permissionMode }: AgentRunRow,
  boundTargets: readonly AgentResourceRef[],
): LocalExecutionSnapshot[] {
  const targets = boundTargets.filter(isLocalTarget).map(agentResourceRefKey);
  const stored = localExecutions ? parseJson(localExecutions) : [];
  if (stored === undefined) throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
  const snapshots = parseLocalExecutionSnapshots(stored);
  const isOfRun = (snapshot: LocalExecutionSnapshot) =>
    targets.includes(agentResourceRefKey(snapshot.target)) && snapshot.permissionMode === permissionMode;
  if (snapshots.length !== targets.length || !snapshots.every(isOfRun))
    throw new LocalAgentContextError('LOCAL_AGENT_CONTEXT_MISMATCH');
  return snapshots;
}

/** Decides only what is left out of the records, never what is allowed. In doubt a call is on this machine. */
export function isLocalCall(
  call: AgentModelToolCall,
  tool: AgentTool | undefined,
  boundTargets: readonly AgentResourceRef[],
): boolean {
  if (tool?.localExecutionClass) return true;
  try {
    const { targetRef } = parseCallArguments(call);
    if (targetRef !== undefined) return isLocalTarget(parseAgentResourceRef(targetRef));
    return boundTargets.length === 1 && boundTargets.every(isLocalTarget);
  } catch {
    // Whatever was meant, nothing of it is carried out.
    return boundTargets.some(isLocalTarget);
  }
}
