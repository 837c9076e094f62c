/*
 * Asks a model for a plan in a single request of its own. The rules go in the system message, and
 * the facts of the run in one JSON object as the user message. Tools are only described there and
 * none is offered for calling. A failed request or an answer that doesn't parse is thrown to the
 * caller.
 */
import type { AgentMessage } from '../../../types/agent_message';
import type { AgentPlan } from '../../../types/agent_plan';
import { outputTokens } from './json_answer';
import { MAX_PLAN_STEPS, parseAgentPlan } from './plan';
import type { AgentModelClient, AgentPlanner, AgentPlanRequest } from './runtime_dependencies';

const OUTPUT_BUDGET = { least: 4096, usual: 8192, most: 16_384 };

/**
 * The fields and rules told here must agree with what parseAgentPlan accepts. The number of steps
 * comes from the shared constant, the rest has to be kept in step by hand.
 */
const PROMPT = [
  '你是服务器运维 Agent 的独立规划器：只做规划，不执行任何工具，也绝不声称某项操作已经完成。',
  '先收集事实并做低风险诊断；写入和服务变更只能安排在取得证据之后。',
  '工具描述只说明能力，不代表用户已经授权；计划不授予任何权限。',
  '只返回一个 JSON 对象，不要 Markdown，不要解释。',
  'JSON 包含 objective（文本）和 steps（列表），每个步骤包含 id（如 "step-1"）、title（简短，使用用户写任务时的语言）、description（可验证的步骤）、dependsOn（id 列表）和 agent（"operator"）。',
  `步骤数为 1 到 ${MAX_PLAN_STEPS}；dependsOn 只能引用更早的步骤；agent 只能取自 availableAgents。`,
].join('\n');

/** Asks the model for a plan. Fails when it gives none. */
export class LLMAgentPlanner implements AgentPlanner {
  constructor(private readonly client: AgentModelClient) {}

  async plan(
    request: AgentPlanRequest,
    signal?: AbortSignal,
  ): Promise<{ plan: AgentPlan; usageTokens: number }> {
    const { task, conversation, model, reasoningEffort, availableAgents } = request;
    // Only these four fields are told, whatever else a tool has. The default keeps an absent
    // description in the JSON, which would otherwise leave the field out.
    const tools = request.tools.map(({ name, description = '', risk, parallelSafe }) => {
      return { name, description, risk, parallelSafe };
    });
    const messages: AgentMessage[] = [
      { role: 'system', content: PROMPT },
      { role: 'user', content: JSON.stringify({ task, conversation, availableAgents, tools }) },
    ];
    const maxOutputTokens = outputTokens(request.maxOutputTokens, OUTPUT_BUDGET);
    const settings = { model, temperature: 0, maxOutputTokens, reasoningEffort };
    const { content, usage } = await this.client.complete({ ...settings, messages }, signal);
    return { plan: parseAgentPlan(content, availableAgents), usageTokens: usage.totalTokens };
  }
}
