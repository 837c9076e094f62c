import type { AgentGrantScope } from '../../../rules/agent_permissions';
import type { AgentApprovalDTO } from '../../../types/agent_contract';

/** Tasks of the active conversation: started, stopped, taken up again, and what they ask for decided. */
export function useAgentTasks() {
  /** True once the task has started, with its conversation still on screen. */
  async function startTask(_task: string): Promise<boolean> {
    return false;
  }

  async function stopActiveRun(): Promise<void> {}

  async function resumeActiveRun(): Promise<void> {}

  async function retryRun(_runId: string): Promise<void> {}

  async function decideApproval(
    _approval: AgentApprovalDTO,
    _approved: boolean,
    _scope: AgentGrantScope = 'once',
  ): Promise<void> {}

  /** Detaches a start that is still being prepared: it neither sends nor shows anything any more. */
  function cancelPendingPreparation(): void {}

  return { startTask, stopActiveRun, resumeActiveRun, retryRun, decideApproval, cancelPendingPreparation };
}
