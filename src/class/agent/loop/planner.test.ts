/*
 * Tests the parser alone, with texts that it must take or refuse, and then whole runs against
 * scripted model answers. In a run with a planner, the first scripted answer is the plan and the
 * next one belongs to the work, so the order of the script matters. Every test has its own agent,
 * opened before it and closed after it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type AgentRuns, openAgentRuns, tool } from '../../../../test/peers/agent_runs';
import type { AgentMessage } from '../../../types/agent_message';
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

// A string reaches the parser as it stands, anything else as JSON. "} {" has both braces, but in
// the wrong order. The thirteen equal steps are refused for their number, as that is checked
// before any id. The step that depends on "look" is itself "look", and a step isn't among its own
// earlier ones.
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

const launch = (runId: string, changes = {}) =>
  agent.launch(runId, changes, { planner: new LLMAgentPlanner(agent.dependencies.llm) });

test('a run begins with a plan, which stands beside its task', async () => {
  agent.tools.register(tool('read', async () => ({ ok: true })));
  const usage = { input: 2, output: 1 };
  agent.script.push({ text: JSON.stringify(plan), usage }, { text: 'done', usage });
  const runId = agent.start({ task: 'find the fault' });
  // The long answer in the middle is there to be shortened in what the planner gets, while the
  // last message of the user is the one that the plan is added to.
  const messages: AgentMessage[] = [
    { role: 'user', content: '用户任务：what about web-01?' },
    { role: 'assistant', content: `It is ill. ${'x'.repeat(5000)}` },
    { role: 'user', content: '用户任务：find the fault' },
  ];
  await launch(runId, { messages });
  const [first, second] = agent.questions;
  const { task, conversation, tools } = JSON.parse(first?.text ?? '');
  // The task is told to the planner without the label that its message begins with.
  expect(task).toMatch(/^find the fault/);
  expect(tools).toMatchObject([{ name: 'read' }]);
  expect(conversation).toMatchObject([
    { role: 'user', content: messages[0]?.content },
    { role: 'assistant', content: expect.stringMatching(/^It is ill.*省略/s) },
  ]);
  expect(first?.body.max_tokens).toBe(8192);
  // The plan follows the task in the same message after a blank line. The "s" flag lets the dot
  // run across the line breaks of the plan's introduction.
  expect(second?.text).toMatch(/^用户任务：find the fault\n\n.*Find the fault/s);
  const run = agent.store.requireRun(runId);
  // Both answers count towards the tokens, (2 + 1) * 2 = 6, but only the request of the work
  // counts as an iteration.
  expect(run).toMatchObject({ status: 'completed', iterations: 1, totalTokens: 6 });
  const planned = agent.events(runId).filter(({ state }) => state === 'planning');
  expect(planned.map(({ type }) => type)).toEqual(['state_changed', 'plan_started', 'plan_generated']);
});

// The first two have no braces, the third is cut off before its object closes, and the last fails
// as a request. All four must end in the same way.
test.each([
  ['none', { text: '' }],
  ['one in prose', { text: 'First I look at the log.' }],
  ['half of one', { text: '{"objective":', ending: 'limit' as const }],
  ['a refusal', { status: 403, body: { error: { message: 'no' } } }],
])('where the plan is %s, the work begins without', async (_, answer) => {
  agent.script.push(answer, { text: 'done' });
  const runId = agent.start();
  expect(await launch(runId)).toEqual({ status: 'completed', content: 'done' });
  // One question for the plan and one for the work: a useless plan isn't asked for again.
  expect(agent.questions).toHaveLength(2);
  expect(agent.events(runId).map(({ type }) => type)).toContain('plan_failed');
});
