/** How the conversation of a new run begins. */

import { languageInForce } from '../../../common/say';
import type { Locale } from '../../../rules/settings';
import type { AgentMessage } from '../../../types/agent_message';
import type { BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import { taskMessage } from '../loop/run_task';
import { formatAgentBoundTargetContext } from '../policy/resource_refs';
import { formatAgentSystemPrompt } from './system_prompt';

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
