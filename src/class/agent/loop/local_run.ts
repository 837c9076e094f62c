/** What a run on this machine has beyond others. */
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
import { parseCallArguments } from './calls/call_arguments';

/**
 * Where the run works on this machine, with one entry for each environment that it is bound to. Anything else
 * is a damaged row.
 */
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

/**
 * Whether a call counts as one on this machine. This decides only what is left out of the records, never what
 * is allowed. In doubt it does.
 */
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
    // The arguments can't be read, so that nothing of the call is carried out anyway.
    return boundTargets.some(isLocalTarget);
  }
}
