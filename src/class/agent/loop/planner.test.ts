import { afterEach, beforeEach, expect, test } from 'vitest';
import { type AgentRuns, openAgentRuns, tool } from '../../../../test/peers/agent_runs';
import { parseAgentPlan } from './plan';
import { LLMAgentPlanner } from './planner';

const step = { id: 'look', title: 'Look', description: 'Read the log' };
const plan = { objective: 'Find the fault', steps: [step, { ...step, id: 'tell', dependsOn: ['look'] }] };

test('a plan is read out of whatever stands around it', () => {
  const read = parseAgentPlan(`Sure:\n\`\`\`json\n${JSON.stringify(plan)}\n\`\`\``, ['operator']);
  expect(read).toEqual({
    version: 1,
    objective: 'Find the fault',
    steps: [
      { ...step, dependsOn: [], agent: 'operator' },
      { ...step, id: 'tell', dependsOn: ['look'], agent: 'operator' },
    ],
    createdAt: expect.stringMatching(/Z$/),
  });
});

const withStep = (fields: object) => ({ ...plan, steps: [{ ...step, ...fields }] });

test.each<[unknown, string]>([
  ['no braces', 'Planner 未返回合法的 JSON 计划'],
  ['} {', 'Planner 未返回合法的 JSON 计划'],
  ['{objective}', 'Planner 返回的计划 JSON 无法解析'],
  [{ ...plan, objective: ' ' }, '计划目标不能为空'],
  [{ ...plan, objective: 'x'.repeat(1001) }, '计划目标过长'],
  [{ ...plan, steps: [] }, 'Planner 计划步骤数必须为 1 到 12'],
  [{ ...plan, steps: Array(13).fill(step) }, 'Planner 计划步骤数必须为 1 到 12'],
  [withStep({ id: '' }), '计划步骤 1 ID不能为空'],
  [withStep({ id: 'a b' }), 'Planner 计划步骤 ID 不合法或重复：a b'],
  [{ ...plan, steps: [step, step] }, 'Planner 计划步骤 ID 不合法或重复：look'],
  [withStep({ dependsOn: ['look'] }), 'Planner 计划步骤 look 包含未知或非前序依赖'],
  [withStep({ agent: 'root' }), 'Planner 计划步骤 look 指定了不可用的 Agent：root'],
  [withStep({ title: 5 }), '计划步骤 look 标题不能为空'],
])('%j is no plan', (answer, complaint) => {
  const text = typeof answer === 'string' ? answer : JSON.stringify(answer);
  expect(() => parseAgentPlan(text, ['operator'])).toThrow(new Error(complaint));
});

let agent: AgentRuns;
beforeEach(async () => {
  agent = await openAgentRuns('deepseek');
});
afterEach(() => agent.close());

const launch = (runId: string) =>
  agent.launch(runId, {}, { planner: new LLMAgentPlanner(agent.dependencies.llm) });

test('a run begins with a plan, which stands beside its task', async () => {
  agent.tools.register(tool('read', async () => ({ ok: true })));
  const usage = { input: 2, output: 1 };
  agent.script.push({ text: '', usage }, { text: JSON.stringify(plan), usage }, { text: 'done', usage });
  const runId = agent.start({ task: 'find the fault' });
  await launch(runId);
  const [first, second, third] = agent.questions;
  expect(first?.text).toContain('find the fault');
  expect(first?.text).toContain('"name":"read"');
  expect([first, second].map((question) => question?.body.max_tokens)).toEqual([8192, 8192]);
  expect(third?.text).toMatch(/^用户任务：find the fault\n\n.*Find the fault/s);
  const run = agent.store.requireRun(runId);
  expect(run).toMatchObject({ status: 'completed', iterations: 1, totalTokens: 9 });
  const planned = agent.events(runId).filter(({ state }) => state === 'planning');
  expect(planned.map(({ type }) => type)).toEqual(['state_changed', 'plan_started', 'plan_generated']);
});

test('a plan that is cut off is asked for once more, and then the run fails with the reason', async () => {
  agent.script.push({ text: '{"objective":', ending: 'limit' }, { text: '{}', ending: 'limit' });
  const runId = agent.start();
  await expect(launch(runId)).rejects.toThrow('响应达到最大输出 Token 限制');
  expect(agent.questions).toHaveLength(2);
  expect(agent.store.requireRun(runId)).toMatchObject({
    status: 'failed',
    error: expect.stringMatching('Token'),
  });
  expect(agent.events(runId).map(({ type }) => type)).toContain('plan_failed');
});
