import type { AgentRunStatus } from '../../../rules/agent_run_states';
import type { AgentRunDTO } from '../../../types/agent_contract';
import type { AgentResourceRef } from '../../../types/agent_resource';

/** A run's state as the person sees it. */
export type RunPhase = Exclude<AgentRunStatus, 'created' | 'running'> | 'idle' | 'processing';

export function runPhase(run: AgentRunDTO | undefined): RunPhase {
  if (!run) return 'idle';
  return run.status === 'created' || run.status === 'running' ? 'processing' : run.status;
}

/** Whether a run is still to go on by itself. Until it has ended, its conversation takes no other task. */
export function isBlocking({ status }: Pick<AgentRunDTO, 'status'>): boolean {
  return status === 'created' || status === 'running' || status === 'waiting_approval';
}

/** Whether this is on this machine, whose terminals have ids that begin with "local:". */
export function isLocalTarget(ref: AgentResourceRef): boolean {
  return ref.kind === 'local' || (ref.kind === 'terminal' && ref.connectionId.startsWith('local:'));
}
