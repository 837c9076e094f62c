/*
 * Tests how strictly a review is parsed, and what a review does to a run whose model answers are
 * scripted. The reviewer takes its answer from the same script as the work, so its place there
 * decides who gets which text. The tool and the agent are set up anew for every test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type AgentRuns, openAgentRuns, tool } from '../../../../test/peers/agent_runs';
import type { ScriptedAnswer } from '../../../../test/peers/model_service';
import { LLMAgentReviewer, parseAgentReview } from './reviewer';

const review = { approved: false, findings: ['It never looked at the log'] };

test.each<[unknown, string]>([
  ['fine', 'Reviewer 未返回合法的 JSON 结果'],
  ['{fine}', 'Reviewer 返回的 JSON 无法解析'],
  [{ ...review, approved: 'yes' }, 'Reviewer 缺少 approved 字段'],
  [{ ...review, findings: {} }, 'Reviewer findings 不合法'],
  [{ ...review, findings: ['a', ''] }, 'Reviewer finding 2不能为空'],
])('%j is no review', (answer, complaint) => {
  const text = typeof answer === 'string' ? answer : JSON.stringify(answer);
  expect(() => parseAgentReview(text)).toThrow(new Error(complaint));
});

let agent: AgentRuns;
beforeEach(async () => {
  agent = await openAgentRuns('deepseek');
  // Long enough to be shortened as evidence: with a single call, a result has room for min(4000,
  // 32000 / 1) = 4000 characters.
  agent.tools.register(tool('df', async () => ({ ok: true, data: `100% ${'x'.repeat(9000)}` })));
});
afterEach(() => agent.close());

const look: ScriptedAnswer = { toolCalls: [{ name: 'df', arguments: { disk: 'sda' } }] };
const draft = { text: 'All is well.' };
const launch = (runId: string) =>
  agent.launch(runId, { enableReview: true }, { reviewer: new LLMAgentReviewer(agent.dependencies.llm) });
/**
 * Keeps the completed and failed reviews with their payloads, and leaves out the events that only
 * tell of a start.
 */
const eventsOf = (runId: string) =>
  agent.events(runId).flatMap(({ type, payload }) => (/^review_[cf]/.test(type) ? { type, payload } : []));

test('what the reviewer finds missing goes back to work, once', async () => {
  // The script runs as tool call, draft, review, tool call, final answer. That makes five
  // questions, of which the third goes to the reviewer and the fourth carries the findings back to
  // the work.
  const answers = [{ text: JSON.stringify(review) }, look, { text: 'The disk is full.' }];
  agent.script.push(look, draft, ...answers);
  const runId = agent.start();
  expect(await launch(runId)).toEqual({ status: 'completed', content: 'The disk is full.' });
  expect(agent.questions).toHaveLength(5);
  const asked = JSON.parse(agent.questions[2]?.text ?? '');
  expect(asked).toMatchObject({
    draft: 'All is well.',
    evidence: [{ tool: 'df', arguments: { disk: 'sda' }, output: expect.stringMatching(/"ok":true.*省略/s) }],
  });
  expect(agent.questions[3]?.text).toContain('It never looked at the log');
  // The second answer rests on tool results too, yet there is one review only, since the run is
  // marked as reviewed after the first.
  expect(eventsOf(runId)).toEqual([{ type: 'review_completed', payload: review }]);
});

// An approval needs no list of findings. A review that can't be parsed leaves the draft as the
// answer. Without a tool result the reviewer isn't asked at all, so that the number of questions
// equals the length of the script in each case.
test.each<[string, ScriptedAnswer[], reviews: string[]]>([
  ['the reviewer approves of', [look, draft, { text: '{"approved":true}' }], ['review_completed']],
  ['no reviewer could look at', [look, draft, { text: 'fine' }], ['review_failed']],
  ['rests on no tool', [draft], []],
])('the person is shown the model’s own answer when it is one that %s', async (_, answers, reviews) => {
  agent.script.push(...answers);
  const runId = agent.start();
  expect(await launch(runId)).toEqual({ status: 'completed', content: 'All is well.' });
  expect(agent.questions).toHaveLength(answers.length);
  expect(eventsOf(runId).map(({ type }) => type)).toEqual(reviews);
});
