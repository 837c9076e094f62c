import { common } from '../../../common/common';
import { messageOf, Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { AgentMessage } from '../../../types/agent_message';
import type { AgentModelResponse } from '../../../types/agent_model';
import type { AgentPlan } from '../../../types/agent_plan';
import { AiAdapterError } from '../../ai/protocols/adapter_error';
import { outputTokens } from './json_answer';
import { MAX_PLAN_STEPS, parseAgentPlan } from './plan';
import type { AgentModelClient, AgentPlanner, AgentPlanRequest } from './runtime_dependencies';

const OUTPUT_BUDGET = { least: 4096, usual: 8192, most: 16_384 };
const PLANNER_MAX_ATTEMPTS = 2;

const PROMPT = [
  '你是服务器运维 Agent 的独立规划器：只做规划，不执行任何工具，也绝不声称某项操作已经完成。',
  '先收集事实并做低风险诊断；写入和服务变更只能安排在取得证据之后。',
  '工具描述只说明能力，不代表用户已经授权；计划不授予任何权限。',
  '只返回一个 JSON 对象，不要 Markdown，不要解释。',
  'JSON 包含 objective（文本）和 steps（列表），每个步骤包含 id（如 "step-1"）、title（简短）、description（可验证的步骤）、dependsOn（id 列表）和 agent（"operator"）。',
  `步骤数为 1 到 ${MAX_PLAN_STEPS}；dependsOn 只能引用更早的步骤；agent 只能取自 availableAgents。`,
].join('\n');
const AGAIN = '上一次返回的计划格式无效。请重新给出计划：只返回一个满足系统消息全部约束的 JSON 对象。';

/** Asks the model for a plan, and once more when it gives none. */
export class LLMAgentPlanner implements AgentPlanner {
  constructor(private readonly client: AgentModelClient) {}

  async plan(
    request: AgentPlanRequest,
    signal?: AbortSignal,
  ): Promise<{ plan: AgentPlan; usageTokens: number }> {
    const { task, model, reasoningEffort, availableAgents } = request;
    const tools = request.tools.map(({ name, description = '', risk, parallelSafe }) => {
      return { name, description, risk, parallelSafe };
    });
    const messages: AgentMessage[] = [
      { role: 'system', content: PROMPT },
      { role: 'user', content: JSON.stringify({ task, availableAgents, tools }) },
    ];
    const maxOutputTokens = outputTokens(request.maxOutputTokens, OUTPUT_BUDGET);
    const settings = { model, temperature: 0, maxOutputTokens, reasoningEffort };
    let usageTokens = 0;
    let failure: unknown;
    for (let attempt = 1; attempt <= PLANNER_MAX_ATTEMPTS; attempt += 1) {
      let answer: AgentModelResponse | undefined;
      try {
        answer = await this.client.complete({ ...settings, messages }, signal);
        usageTokens += answer.usage.totalTokens;
        return { plan: parseAgentPlan(answer.content, availableAgents), usageTokens };
      } catch (error) {
        if (!answer && !isCutShort(error)) throw error;
        tellDeveloper(attempt, answer, error);
        failure = error;
      }
      messages.push({ role: 'user', content: AGAIN });
    }
    throw failure instanceof Refusal ? new Refusal(say('AGENT_NO_PLAN'), { cause: failure }) : failure;
  }
}

/** An answer that stops in the middle is as good as one that is no plan. */
const isCutShort = (error: unknown) =>
  error instanceof AiAdapterError && error.code === 'incomplete_response';

function tellDeveloper(attempt: number, answer: AgentModelResponse | undefined, error: unknown): void {
  if (common.shell?.facts.packaged !== false) return;
  console.warn('[AI_AGENT] planner response invalid', {
    attempt,
    contentLength: answer?.content.length,
    reasoningLength: answer?.reasoning.length,
    toolCallCount: answer?.toolCalls.length,
    error: messageOf(error),
  });
}
