/** How the conversation of a new run begins. */

import { languageInForce } from '../../../common/say';
import type { AgentPermissionMode } from '../../../rules/permission_modes';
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
  permissionMode: AgentPermissionMode;
}): AgentMessage[] {
  const { additionalPrompt, boundResources, memories, history, task, permissionMode } = parts;
  const circumstances = [
    formatAgentBoundTargetContext(boundResources),
    tellCircumstances(),
    ...(permissionMode === 'read_only' ? [READ_ONLY] : []),
  ];
  return [
    { role: 'system', content: formatAgentSystemPrompt(additionalPrompt) },
    { role: 'system', content: circumstances.join('\n') },
    // Memories aren't told as the program's own words, since they can quote what somebody once wrote into a
    // log.
    ...(memories ? [{ role: 'user' as const, content: memories }] : []),
    ...history,
    taskMessage(task),
  ];
}

/**
 * In this mode most tools are missing. Without this text they would seem not to exist, and the person would
 * never hear what to change.
 */
const READ_ONLY =
  '用户为本次任务选择了“只读”权限：只能查看状态，不能读取文件和日志，也不能更改。任务需要这些时，请告诉用户换用其他权限。';

const LANGUAGES: Readonly<Record<Locale, string>> = {
  'zh-CN': '简体中文',
  'en-US': 'English',
  'zh-HK': '繁體中文',
};

/** The time of day is left out: services read a beginning that stays the same only once. */
function tellCircumstances(): string {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  return `界面语言：${LANGUAGES[languageInForce()]}。用户的日期和时区：${today()}，${timeZone}。`;
}

/** The date in the form that the records have. Swedish writes it in the international form. */
export const today = (): string => new Date().toLocaleDateString('sv-SE');
