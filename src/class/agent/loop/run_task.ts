/** The task of a run, as its planner and its reviewer are told it. */
import type { AgentMessage } from '../../../types/agent_message';
import { formatAgentBoundTargetContext } from '../policy/resource_refs';
import type { ActiveRun } from './active_run';
import { cutText } from './earlier_steps';

const TASK = '用户任务：';

export const taskMessage = (task: string): AgentMessage => ({ role: 'user', content: TASK + task });

/** So much of the earlier conversation is enough to understand "do the same on the other one". */
const MAX_EARLIER_MESSAGES = 6;
const MAX_EARLIER_CHARS = 1500;

export function taskOf({ request, checkpoint }: ActiveRun) {
  const { messages, boundResources } = checkpoint;
  const asked = messages.findLast(({ role }) => role === 'user')?.content;
  const task = request.run.task.trim() || asked || '完成用户请求';
  const start = messages.findLastIndex(({ role, content }) => role === 'user' && content.startsWith(TASK));
  const conversation = messages
    .slice(0, Math.max(0, start))
    .filter(({ role }) => role === 'user' || role === 'assistant')
    .slice(-MAX_EARLIER_MESSAGES)
    .map(({ role, content }) => ({ role, content: cutText(content, MAX_EARLIER_CHARS) }));
  return {
    task: `${task}\n\n${formatAgentBoundTargetContext(boundResources)}`,
    ...(conversation.length > 0 && { conversation }),
  };
}
