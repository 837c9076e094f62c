/** A call that may be carried out: its record, and what its tool is given. */
import { say } from '../../../../common/say';
import { contextError } from '../../policy/local_errors';
import type { AgentToolCallRow } from '../../records/tool_call_store';
import { AgentRefusal } from '../../refusal';
import type { AgentToolContext } from '../../tools/tool';
import type { ActiveRun } from '../active_run';
import type { CallLifetime } from './call_lifetime';
import type { PreparedCall } from './prepared_call';

export interface AdmittedCall {
  prepared: PreparedCall;
  row: AgentToolCallRow;
}

/** Throws unless it is exactly the call that was written down, and so the one that the person has approved. */
export function assertSameCall({ prepared, row }: AdmittedCall): void {
  const { call, tool, targetRef, localCall } = prepared;
  const isSameTool =
    row.callId === call.id &&
    row.toolName === call.name &&
    row.toolVersion === tool.version &&
    row.risk === tool.risk;
  const isSame =
    isSameTool &&
    row.targetRef === (targetRef ? JSON.stringify(targetRef) : '') &&
    row.argumentHash === prepared.digest();
  if (isSame) return;
  if (localCall) throw contextError('LOCAL_AGENT_CONTEXT_MISMATCH');
  throw new AgentRefusal(
    'AGENT_INVALID_STATE',
    say(isSameTool ? 'AGENT_CALL_CHANGED' : 'AGENT_TOOL_CHANGED'),
  );
}

/** Everything that a tool gets for a call. Throws if what the run may act on has changed. */
export function toolContextOf(
  run: ActiveRun,
  { call, tool, targetRef, localCall, arguments: args }: PreparedCall,
  { signal, waiting, changing }: CallLifetime,
): AgentToolContext {
  const { boundTargets, platformCapabilities } = run.checkpoint;
  const { executionRouter, knowledgeRouter } = run.dependencies;
  return {
    runId: run.id,
    toolCallId: call.id,
    ...(targetRef?.kind === 'terminal' && { terminalId: targetRef.connectionId }),
    ...(targetRef && { targetRef }),
    boundTargets,
    boundResources: run.boundResources(),
    requiredCapabilities: tool.requiredCapabilities ?? [],
    platformCapabilities,
    executionRouter,
    knowledgeRouter,
    asRoot: args.asRoot === true,
    signal,
    waiting,
    changing,
    ...(localCall && { localCall }),
  };
}
