/** How the conversation of a new run begins. */

import { languageInForce, say } from '../../../common/say';
import type { Locale } from '../../../rules/settings';
import type { AgentMessage } from '../../../types/agent_message';
import type { BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import { taskMessage } from '../loop/run_task';
import { formatAgentBoundTargetContext } from '../policy/resource_refs';
import type { AgentEventStore, AgentRunRow } from '../records/event_store';
import { AgentRefusal } from '../refusal';
import { formatAgentSystemPrompt } from './system_prompt';

/** Earlier runs that the model is reminded of; enough for "do the same on the other server". */
const MAX_EARLIER_RUNS = 8;
const MAX_EARLIER_CHARS = 32_000;

export function openingMessages(parts: {
  additionalPrompt: string;
  boundResources: readonly BoundAgentResourceSnapshot[];
  memories: string;
  history: readonly AgentMessage[];
  task: string;
}): AgentMessage[] {
  const { additionalPrompt, boundResources, memories, history, task } = parts;
  return [
    { role: 'system', content: formatAgentSystemPrompt(additionalPrompt) },
    { role: 'system', content: `${formatAgentBoundTargetContext(boundResources)}\n${tellCircumstances()}` },
    // Whatever somebody once wrote into a log must not speak with the program's voice.
    ...(memories ? [{ role: 'user' as const, content: memories }] : []),
    ...history,
    taskMessage(task),
  ];
}

const LANGUAGES: Readonly<Record<Locale, string>> = {
  'zh-CN': '简体中文',
  'en-US': 'English',
  'zh-HK': '繁體中文',
};

/** Without the time of day: services read only once what stays the same. */
function tellCircumstances(): string {
  const now = new Date();
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  // The form of this language is the international one.
  const date = now.toLocaleDateString('sv-SE');
  return `界面语言：${LANGUAGES[languageInForce()]}。用户的日期和时区：${date}，${timeZone}。`;
}

/** The tasks that led to this run, with their answers, oldest first. The latest is always among them. */
export function conversationHistory(store: AgentEventStore, run: AgentRunRow): AgentMessage[] {
  const taken: AgentRunRow[] = [];
  let size = 0;
  let { parentRunId } = run;
  while (parentRunId && taken.length < MAX_EARLIER_RUNS) {
    const parent = store.getRun(parentRunId);
    if (!parent) throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_RUN_GONE'));
    if (parent.conversationId !== run.conversationId)
      throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 运行会话关系不合法');
    parentRunId = parent.parentRunId;
    if (parent.status !== 'completed' || !parent.result) continue;
    size += parent.task.length + parent.result.length;
    if (taken.length > 0 && size > MAX_EARLIER_CHARS) break;
    taken.unshift(parent);
  }
  return taken.flatMap(({ task, result }) => [taskMessage(task), { role: 'assistant', content: result }]);
}
