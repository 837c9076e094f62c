import { messageOf } from '../../../common/errors';
import { isCancellation } from '../cancellation';
import type { ActiveRun } from './active_run';
import { formatAgentPlanContext } from './plan';
import { taskOf } from './run_task';
import type { AgentPlanner } from './runtime_dependencies';

/** The roles that can carry out a step. */
const ROLES = ['operator'];

/** Has a plan made and puts it beside the task. Only a run that has not begun yet gets one, and it can do without. */
export async function planRun(run: ActiveRun, planner: AgentPlanner): Promise<void> {
  run.throwIfStopped();
  run.transition('planning');
  run.append('plan_started');
  try {
    const { plan, usageTokens } = await run.after(askPlanner(run, planner));
    run.checkpoint.plan = plan;
    addToTask(run, formatAgentPlanContext(plan));
    run.dependencies.store.addUsage(run.id, usageTokens);
    await run.saveCheckpoint();
    run.append('plan_generated', { plan });
  } catch (error) {
    if (run.signal.aborted || isCancellation(error)) throw error;
    run.append('plan_failed', { error: messageOf(error) });
  }
  run.transition('model_call');
}

function askPlanner(run: ActiveRun, planner: AgentPlanner) {
  const { model, maxOutputTokens, reasoningEffort } = run.request;
  const tools = run.dependencies.tools.descriptions(...run.toolScope());
  const settings = { model, maxOutputTokens, reasoningEffort };
  return planner.plan({ ...taskOf(run), ...settings, availableAgents: ROLES, tools }, run.signal);
}

/** Adds a text to the task, which is the last message of the person. */
function addToTask({ checkpoint: { messages } }: ActiveRun, context: string): void {
  const at = messages.findLastIndex(({ role }) => role === 'user');
  const task = messages[at];
  if (task) messages[at] = { ...task, content: `${task.content}\n\n${context}` };
  else messages.push({ role: 'user', content: context });
}
