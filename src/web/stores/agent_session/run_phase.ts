import type { AgentRunStatus } from '../../../rules/agent_run_states';
import type { AgentRunDTO } from '../../../types/agent_contract';
import type { AgentResourceRef } from '../../../types/agent_resource';

/** How a run stands for the person. */
export type RunPhase = Exclude<AgentRunStatus, 'created' | 'running'> | 'idle' | 'processing';

export function runPhase(run: AgentRunDTO | undefined): RunPhase {
  if (!run) return 'idle';
  return run.status === 'created' || run.status === 'running' ? 'processing' : run.status;
}

/** It is still to go on by itself: until it has ended, its conversation takes no other task. */
export function isBlocking({ status }: Pick<AgentRunDTO, 'status'>): boolean {
  return status === 'created' || status === 'running' || status === 'waiting_approval';
}

/** On this machine, whose terminals have ids of their own. */
export function isLocalTarget(ref: AgentResourceRef): boolean {
  return ref.kind === 'local' || (ref.kind === 'terminal' && ref.connectionId.startsWith('local:'));
}
