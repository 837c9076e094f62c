import { Refusal } from '../../../common/errors';
import type { AgentRunState } from '../../../rules/agent_run_states';

/**
 * The states that may follow each state of a run. Nothing leads to "created" or "interrupted": these are set
 * when a new run is stored, and when one is found that a crash has left. Ending a run is possible in any
 * state.
 */
const TRANSITIONS: Readonly<Record<AgentRunState, readonly AgentRunState[]>> = {
  created: ['preparing', 'cancelled'],
  preparing: ['planning', 'model_call', 'failed', 'cancelled'],
  planning: ['model_call', 'failed', 'cancelled'],
  model_call: ['tool_validating', 'reviewing', 'completed', 'failed', 'cancelled'],
  tool_validating: ['waiting_approval', 'tool_running', 'observing', 'failed', 'cancelled'],
  waiting_approval: ['tool_running', 'observing', 'cancelled', 'failed'],
  tool_running: ['observing', 'failed', 'cancelled'],
  observing: ['tool_validating', 'model_call', 'failed', 'cancelled'],
  reviewing: ['model_call', 'completed', 'failed', 'cancelled'],
  completed: [],
  failed: [],
  cancelled: [],
  interrupted: ['preparing', 'cancelled'],
};

/** `from` may come from a damaged row, and then leads nowhere. */
export function assertAgentTransition(from: string, to: AgentRunState): void {
  const allowed = Object.hasOwn(TRANSITIONS, from) ? TRANSITIONS[from as AgentRunState] : [];
  if (!allowed.includes(to)) throw new Refusal(`非法的 Agent 状态转换：${from} -> ${to}`);
}
