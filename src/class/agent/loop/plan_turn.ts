import { messageOf } from '../../../common/errors';
import type { ActiveRun } from './active_run';
import { formatAgentPlanContext } from './plan';
import { taskOf } from './run_task';
import type { AgentPlanner } from './runtime_dependencies';

/** Who can carry out a step. */
const ROLES = ['operator'];

/** Has a plan made and puts it beside the task. Only a run that has not begun yet gets one. */
export async function planRun(run: ActiveRun, planner: AgentPlanner): Promise<void> {
  run.throwIfStopped();
  run.transition('planning');
  run.append('plan_started');
  const { plan, usageTokens } = await askPlanner(run, planner);
  run.checkpoint.plan = plan;
  addToTask(run, formatAgentPlanContext(plan));
  run.dependencies.store.addUsage(run.id, usageTokens);
  await run.saveCheckpoint();
  run.append('plan_generated', { plan });
  run.transition('model_call');
}

async function askPlanner(run: ActiveRun, planner: AgentPlanner) {
  const { model, maxOutputTokens, reasoningEffort } = run.request;
  const tools = run.dependencies.tools.descriptions(...run.toolScope());
  const request = {
    task: taskOf(run),
    model,
    maxOutputTokens,
    reasoningEffort,
    availableAgents: ROLES,
    tools,
  };
  try {
    return await planner.plan(request, run.signal);
  } catch (error) {
    run.append('plan_failed', { error: messageOf(error) });
    throw error;
  }
}

/** The last thing that the person has said. */
function addToTask({ checkpoint: { messages } }: ActiveRun, context: string): void {
  const at = messages.findLastIndex(({ role }) => role === 'user');
  const task = messages[at];
  if (task) messages[at] = { ...task, content: `${task.content}\n\n${context}` };
  else messages.push({ role: 'user', content: context });
}
