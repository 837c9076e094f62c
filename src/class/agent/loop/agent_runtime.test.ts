/*
 * Carries whole agent runs through against a scripted model, then checks the outcome, the stored
 * run with its events and calls, and the questions the model was sent. Each test gets a fresh
 * agent, registers tools, pushes answers to agent.script, makes a run with start and carries it
 * out with launch. Script entries are used up in order; one that is a function builds its answer
 * from the question. For the crash tests, interrupt stores a run that was cut off, with the
 * conversation in asked.
 */
import Sqlite from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  type AgentRuns,
  MAIL,
  openAgentRuns,
  snapshotOf,
  tool,
  WEB,
} from '../../../../test/peers/agent_runs';
import type { ModelQuestion } from '../../../../test/peers/model_service';
import type { AgentCheckpoint } from '../../../types/agent_checkpoint';
import type { AgentMessage } from '../../../types/agent_message';
import { agentDatabase } from '../records/database';
import type { AgentTool } from '../tools/tool';
import type { AgentRunOutcome } from './run_request';

let agent: AgentRuns;
beforeEach(async () => {
  agent = await openAgentRuns();
});
afterEach(() => agent.close());

test('a task, a command on its server, and an answer that rests on what came back', async () => {
  const commands: unknown[] = [];
  agent.tools.register(
    tool(
      'run_command',
      async ({ terminalId, targetRef }, args) => {
        commands.push({ terminalId, args, targetRef });
        return { ok: true, data: { stdout: 'up 3 days' } };
      },
      { targetKinds: ['terminal'], requiredCapabilities: ['command.exec'] },
    ),
  );
  // The second answer quotes the question it was given, so finding 'up 3 days' in the outcome
  // proves that the tool's output reached the model.
  agent.script.push(
    {
      toolCalls: [{ name: 'run_command', arguments: { command: 'uptime' } }],
      usage: { input: 10, output: 2 },
    },
    ({ text }) => ({ text: `It says ${text}`, usage: { input: 20, output: 3 } }),
  );
  const runId = agent.start();
  const outcome = await agent.launch(runId);
  expect(outcome).toEqual({ status: 'completed', content: expect.stringContaining('up 3 days') });
  // The model gave only the command; targetRef was added to the arguments before the tool got
  // them.
  expect(commands).toEqual([
    { terminalId: 'web', targetRef: WEB, args: { command: 'uptime', targetRef: WEB } },
  ]);
  // Two questions were asked, and the usage of both is added up: 10 + 2 + 20 + 3 = 35.
  expect(agent.store.requireRun(runId)).toMatchObject({
    status: 'completed',
    iterations: 2,
    totalTokens: 35,
  });
  // The order is exact. A state changes before the event that belongs to it is written, so
  // tool_call_completed already carries observing. The end has no state_changed of its own:
  // run_completed brings the new state along.
  expect(agent.events(runId).map(({ type, state }) => [type, state])).toEqual([
    ['run_created', 'created'],
    ['state_changed', 'preparing'],
    ['state_changed', 'model_call'],
    ['model_call_started', 'model_call'],
    ['context_prepared', 'model_call'],
    ['model_call_completed', 'model_call'],
    ['state_changed', 'tool_validating'],
    ['state_changed', 'tool_running'],
    ['tool_call_started', 'tool_running'],
    ['state_changed', 'observing'],
    ['tool_call_completed', 'observing'],
    ['state_changed', 'model_call'],
    ['model_call_started', 'model_call'],
    ['context_prepared', 'model_call'],
    ['model_call_completed', 'model_call'],
    ['run_completed', 'completed'],
  ]);
});

test('while another program has the records locked, a run waits, and holds up nobody', async () => {
  // A second connection to the same database file plays the other program.
  const backup = new Sqlite(agentDatabase().$client.name);
  const lock = () => {
    // BEGIN IMMEDIATE takes the write lock at once, without anything being written.
    backup.exec('BEGIN IMMEDIATE');
    // If SQLite itself waited for the lock, this timer would never fire.
    setTimeout(() => backup.exec('ROLLBACK'), 800);
  };
  agent.tools.register(
    tool('read', async () => {
      // The lock is taken while the tool works, so its result can only be stored after the
      // rollback 800 ms later. The second script entry does the same during a model call.
      lock();
      return { ok: true };
    }),
  );
  agent.script.push({ toolCalls: [{ name: 'read', arguments: {} }] }, () => {
    lock();
    return { text: 'done' };
  });
  expect(await agent.launch(agent.start())).toEqual({ status: 'completed', content: 'done' });
  backup.close();
});

const read = { name: 'read', arguments: {} };
const offerRead = (execute: AgentTool['execute'] = async () => ({ ok: true })) =>
  agent.tools.register(tool('read', execute));

test('a run that is stopped before it begins never asks the model', async () => {
  const runId = agent.start();
  // The signal is aborted before launch sees it, so the run must end without a single question.
  const outcome = await agent.launch(runId, { signal: AbortSignal.abort() });
  expect(outcome).toEqual({ status: 'cancelled', content: '用户已停止 Agent 运行' });
  expect(agent.questions).toEqual([]);
  expect(agent.store.requireRun(runId).status).toBe('cancelled');
});

test('after its last permitted answer a run still carries out the calls, and fails', async () => {
  offerRead();
  agent.script.push({ toolCalls: [read] });
  const runId = agent.start();
  // The only permitted answer asks for a call. That call is still completed, and the run fails
  // when it would need a second answer.
  const limits = { maxIterations: 1 };
  await expect(agent.launch(runId, {}, { limits })).rejects.toThrow(
    'Agent 已请求模型 1 次，达到上限。请告诉它还要做什么',
  );
  expect(agent.store.listToolCalls(runId)).toMatchObject([{ status: 'completed' }]);
  expect(agent.store.requireRun(runId)).toMatchObject({
    status: 'failed',
    error: 'Agent 已请求模型 1 次，达到上限。请告诉它还要做什么',
  });
});

const tooLong = {
  status: 400,
  body: { error: { code: 'context_length_exceeded', message: 'This model reads 8000 tokens' } },
};

test('a bad answer in the middle costs a round, not the task', async () => {
  // Each result is 5 × 3000 = 15,000 characters long, so six of them leave plenty to shorten when
  // the model says the context is too long.
  const long = 'line\n'.repeat(3000);
  offerRead(async () => ({ ok: true, data: long }));
  const calls = Array.from({ length: 6 }, () => ({ toolCalls: [read] }));
  const cut = { text: 'half a fi', ending: 'limit' as const };
  // Questions 0 to 5 get the calls, 6 the cut answer, 7 the blank one, 8 the error about length
  // and 9 the final text. So question 7 reacts to the cut answer, 8 to the blank one, and 9 is the
  // shortened retry.
  agent.script.push(...calls, cut, { text: ' ' }, tooLong, { text: 'done' });
  const runId = agent.start();
  expect(await agent.launch(runId)).toEqual({ status: 'completed', content: 'done' });
  const sizes = agent.questions.map(({ body }) => JSON.stringify(body).length);
  expect(agent.questions[7]?.text).toContain('分成几部分');
  expect(agent.questions[8]?.text).toContain('空的');
  expect(sizes[9]).toBeLessThan(0.6 * (sizes[8] ?? 0));
});

test.each([
  ['empty', { text: '' }, '模型没有写出回答'],
  ['cut', { text: 'x', ending: 'limit' as const }, 'Token'],
])('after four answers in a row that are %s the run fails', async (_, answer, reason) => {
  // Exactly four answers are scripted, and the count of questions below shows that no fifth was
  // asked for.
  agent.script.push(...Array(4).fill(answer));
  await expect(agent.launch(agent.start())).rejects.toThrow(reason);
  expect(agent.questions).toHaveLength(4);
});

test('the model hears that few rounds are left, and in the last one says what is done and what isn’t', async () => {
  offerRead();
  // Eight calls use up rounds 1 to 8, and the ninth answer repeats its question, which puts the
  // instruction for the last round into the outcome.
  agent.script.push(...Array(8).fill({ toolCalls: [read] }), ({ text }: ModelQuestion) => ({ text }));
  const outcome = await agent.launch(agent.start(), {}, { limits: { maxIterations: 9 } });
  // With 9 rounds in all, the question at index 0 has 9 left and the one at index 1 has 8, so the
  // notice first appears there.
  expect(agent.questions.map(({ text }) => text.includes('只剩 8 轮')).indexOf(true)).toBe(1);
  expect(outcome).toMatchObject({ status: 'completed', content: expect.stringContaining('还剩下什么') });
});

test('a run that somebody else has ended keeps that end', async () => {
  offerRead();
  const runId = agent.start();
  // The run is ended in the store while the model is still answering. The text 'done' then arrives
  // too late to change anything.
  agent.script.push(() => {
    agent.store.finish(runId, 'cancelled', 'page closed');
    return { text: 'done' };
  });
  expect(await agent.launch(runId)).toMatchObject({ status: 'cancelled' });
  const ends = agent.events(runId).filter(({ type }) => /^run_(completed|failed|cancelled)$/.test(type));
  // Matching an array also compares its length, so a second end event would fail here.
  expect(ends).toMatchObject([{ payload: { content: 'page closed' } }]);
});

/**
 * The id equals the name, so calls can be told apart at a glance.
 */
const call = (name: string) => ({ id: name, name, arguments: '{}' });
/**
 * Call b has no answer yet, as if the crash came between the two calls. A run that goes on must
 * supply one.
 */
const asked: AgentMessage[] = [
  { role: 'user', content: 'look' },
  { role: 'assistant', content: '', toolCalls: [call('a'), call('b')] },
  { role: 'tool', toolCallId: 'a', content: '{"ok":true}' },
];

/** Stores a run as a crash would leave it. */
async function interrupt(changes: Partial<AgentCheckpoint> = {}): Promise<string> {
  const runId = agent.start({ boundTargets: [WEB] });
  const lists = { boundTargets: [WEB], boundResources: [snapshotOf(WEB)], platformCapabilities: [] };
  // The changes are spread last, so a test can replace or blank out a single field of an otherwise
  // valid checkpoint.
  const checkpoint: AgentCheckpoint = { version: 1, messages: asked, iterations: 1, ...lists, ...changes };
  await agent.store.saveCheckpoint(runId, checkpoint);
  // Two unfinished calls are stored: b needed no approval, c still waits for one. Only b appears
  // in the messages.
  for (const [callId, approval] of [
    ['b', 'not_required'],
    ['c', 'pending'],
  ] as const) {
    const of = { runId, callId, toolName: 'read', toolVersion: '1.0.0', risk: 'read' } as const;
    agent.store.createToolCall({ ...of, arguments: {}, approval });
  }
  // Comes last, because the checkpoint and the calls must be in place when the run is marked as
  // interrupted.
  agent.store.interrupt(runId, 'killed');
  return runId;
}

test('a run that goes on after a crash carries nothing out that was asked for before', async () => {
  const done = vi.fn();
  offerRead(done);
  agent.script.push({ text: 'done' });
  const runId = await interrupt({ pendingToolCall: call('b') });
  expect(await agent.launch(runId)).toEqual({ status: 'completed', content: 'done' });
  expect(done).not.toHaveBeenCalled();
  // Call b is answered with a note that it was not carried out, so the model isn't left with an
  // open call.
  expect(agent.questions[0]).toMatchObject({ from: 'tool', text: expect.stringContaining('未执行') });
  const status = 'cancelled';
  // Both calls are cancelled, and the approval that c was waiting for is denied, so a late yes
  // finds nothing to start.
  expect(agent.store.listToolCalls(runId)).toMatchObject([{ status }, { status, approval: 'denied' }]);
  expect(agent.store.listApprovals(runId)).toMatchObject([{ status: 'denied' }]);
});

test('a run that was interrupted while its answer was looked at asks for it again', async () => {
  agent.script.push({ text: 'done' });
  // This unconfirmed answer is the last message of the checkpoint. It must be dropped, so that the
  // next question again ends with the user's 'look'.
  const draft: AgentMessage = { role: 'assistant', content: 'draft' };
  const runId = await interrupt({ messages: [{ role: 'user', content: 'look' }, draft] });
  expect(await agent.launch(runId)).toEqual({ status: 'completed', content: 'done' });
  expect(agent.questions[0]).toMatchObject({ from: 'user', text: 'look' });
});

test('after a yes another model goes on with what was done, and without the reasoning of the one before', async () => {
  // The agent from beforeEach is closed and replaced by one that speaks another protocol.
  // afterEach closes the new one, since it reads the same variable.
  await agent.close();
  agent = await openAgentRuns('anthropic');
  agent.tools.register(tool('change', async () => ({ ok: true, data: 'changed it' }), { risk: 'write' }));
  agent.script.push(
    { reasoning: 'secret thoughts', toolCalls: [{ name: 'change', arguments: { place: 'here' } }] },
    { toolCalls: [{ name: 'change', arguments: { place: 'there' } }] },
    { text: 'done' },
  );
  const runId = agent.start();
  // Approves the call that the run waits for. The throw fails the test at once if nothing is
  // pending, and narrows the outcome's type.
  const yes = (outcome: AgentRunOutcome) => {
    if (outcome.status !== 'waiting_approval') throw new Error('Nothing is asked.');
    agent.store.decideToolCall(runId, outcome.pendingToolCall.id, { approved: true });
  };
  yes(await agent.launch(runId));
  // Here the first call is carried out and the model is asked as a different one. It requests a
  // second change, so the run waits again.
  yes(await agent.launch(runId, { isOtherModel: true }));
  expect(await agent.launch(runId)).toEqual({ status: 'completed', content: 'done' });
  const [, second, third] = agent.questions.map(({ body }) => JSON.stringify(body.messages));
  for (const sent of [second, third]) {
    expect(sent).toContain('changed it');
    expect(sent).not.toContain('secret thoughts');
  }
  // Splitting gives one part more than there are matches: no tool_use in the second question, one
  // in the third. The first call reaches the other model in another form, while that model's own
  // call keeps its native one.
  expect([second, third].map((sent) => sent?.split('"tool_use"').length)).toEqual([1, 2]);
});

test('after a restart a yes carries out its own call and none of those behind it, which may lack a secret', async () => {
  const done = vi.fn(async () => ({ ok: true }));
  agent.tools.register(tool('change', done, { risk: 'write' }));
  const commands = ['uptime', 'echo password=abc123 >settings'];
  agent.script.push(
    { toolCalls: commands.map((command) => ({ name: 'change', arguments: { command } })) },
    { text: 'done' },
  );
  const runId = agent.start();
  const outcome = await agent.launch(runId);
  // Removes the checkpoint held in memory, as a restart would, so the run has to go on from the
  // stored one.
  agent.checkpoints.delete(runId);
  const callId = outcome.status === 'waiting_approval' ? outcome.pendingToolCall.id : '';
  agent.store.decideToolCall(runId, callId, { approved: true });
  expect(await agent.launch(runId)).toEqual({ status: 'completed', content: 'done' });
  // One entry means one execution: only 'uptime' ran. The empty object matches whatever context
  // the tool was given.
  expect(done.mock.calls).toMatchObject([[{}, { command: 'uptime' }]]);
  expect(agent.questions.at(-1)).toMatchObject({ from: 'tool', text: expect.stringContaining('未执行') });
});

// Each row breaks one thing in the checkpoint. The cast gets version 2 past a type that allows
// only 1, and MAIL contradicts the WEB target that the run itself was stored with.
test.each<[string, Partial<AgentCheckpoint>, string]>([
  [
    'a call was under way',
    { inFlightToolCall: call('exec') },
    '程序退出时 exec 仍在执行，结果未知，因此不会自动重做',
  ],
  ['calls were under way', { inFlightToolCalls: [call('one'), call('two')] }, '程序退出时 one, two 仍在执行'],
  ['its checkpoint is of another version', { version: 2 as 1 }, '任务的存档已损坏或版本不符，无法继续'],
  [
    'nobody knows what its host can do',
    { boundResources: undefined },
    '任务的存档已损坏或版本不符，无法继续',
  ],
  ['it would act on another host', { boundTargets: [MAIL] }, '任务的存档已损坏或版本不符，无法继续'],
])('a run does not go on when %s', async (_, changes, reason) => {
  const runId = await interrupt(changes);
  await expect(agent.launch(runId)).rejects.toThrow(reason);
  // The refusal comes before the model is asked, so a broken checkpoint costs no request.
  expect(agent.questions).toEqual([]);
  expect(agent.store.requireRun(runId)).toMatchObject({
    status: 'failed',
    error: expect.stringContaining(reason),
  });
});
