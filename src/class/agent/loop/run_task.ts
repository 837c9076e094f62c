import { formatAgentBoundTargetContext } from '../policy/resource_refs';
import type { ActiveRun } from './active_run';

/** What planner and reviewer are told that the run is for. */
export function taskOf({ request, checkpoint }: ActiveRun): string {
  const asked = checkpoint.messages.findLast(({ role }) => role === 'user')?.content;
  const task = request.run.task.trim() || asked || '完成用户请求';
  return `${task}\n\n${formatAgentBoundTargetContext(checkpoint.boundResources)}`;
}
