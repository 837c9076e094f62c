import { afterEach, beforeEach, expect, test } from 'vitest';
import { type AgentRuns, openAgentRuns, tool } from '../../../../test/peers/agent_runs';
import type { ScriptedAnswer } from '../../../../test/peers/model_service';
import { LLMAgentReviewer, parseAgentReview } from './reviewer';

const review = {
  approved: false,
  finalAnswer: ' The disk is full. ',
  findings: ['It never looked at the log'],
};

test.each<[unknown, string]>([
  ['fine', 'Reviewer 未返回合法的 JSON 结果'],
  ['{fine}', 'Reviewer 返回的 JSON 无法解析'],
  [{ ...review, approved: 'yes' }, 'Reviewer 缺少 approved 字段'],
  [{ ...review, finalAnswer: undefined }, 'Reviewer 最终答复不能为空'],
  [{ ...review, findings: {} }, 'Reviewer findings 不合法'],
  [{ ...review, findings: ['a', ''] }, 'Reviewer finding 2不能为空'],
])('%j is no review', (answer, complaint) => {
  const text = typeof answer === 'string' ? answer : JSON.stringify(answer);
  expect(() => parseAgentReview(text)).toThrow(new Error(complaint));
});

let agent: AgentRuns;
beforeEach(async () => {
  agent = await openAgentRuns('deepseek');
  agent.tools.register(tool('df', async () => ({ ok: true, data: `100% ${'x'.repeat(9000)}` })));
  agent.script.push({ toolCalls: [{ name: 'df', arguments: {} }] }, { text: 'All is well.' });
});
afterEach(() => agent.close());

test.each<[string, ScriptedAnswer, answer: string, type: string, payload: object]>([
  [
    'what the reviewer makes of it',
    { text: JSON.stringify(review), usage: { input: 3, output: 4 } },
    'The disk is full.',
    'review_completed',
    { approved: false, findings: review.findings },
  ],
  [
    'the draft when the reviewer fails',
    { text: 'fine' },
    'All is well.',
    'review_failed',
    { error: 'Reviewer 未返回合法的 JSON 结果', fallback: 'operator_draft' },
  ],
])('the person is shown %s', async (_, said, answer, type, payload) => {
  agent.script.push(said);
  const runId = agent.start();
  const reviewer = new LLMAgentReviewer(agent.dependencies.llm);
  const outcome = await agent.launch(runId, { enableReview: true }, { reviewer });
  expect(outcome).toEqual({ status: 'completed', content: answer });
  const asked = agent.questions[2];
  expect(asked?.body.max_tokens).toBe(1600);
  const { draft, evidence } = JSON.parse(asked?.text ?? '');
  expect(draft).toBe('All is well.');
  expect(evidence).toEqual([{ toolCallId: 'call_1', content: expect.stringMatching(/100% x+$/) }]);
  expect(evidence[0].content).toHaveLength(4000);
  const [change, started, end] = agent.events(runId).filter(({ state }) => state === 'reviewing');
  expect([change?.type, started?.type, end]).toEqual([
    'state_changed',
    'review_started',
    { type, state: 'reviewing', payload },
  ]);
  expect(agent.store.requireRun(runId).result).toBe(answer);
});
