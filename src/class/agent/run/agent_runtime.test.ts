/*
 * Plays one task through against a scripted model and a registered tool, then checks the outcome,
 * the stored run and its events. The tool notes what it was called with, and its output comes back
 * in the model's second reply. Tool and script have to be in place before `launch`.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type AgentRuns, openAgentRuns, tool, WEB } from '../../../../test/peers/agent_runs';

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
  // The second reply is a function of the text it is given, so the answer holds `up 3 days` only
  // if the tool's output has reached the model.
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
  // The scripted call names no target, yet `targetRef` is among the arguments.
  expect(commands).toEqual([
    { terminalId: 'web', targetRef: WEB, args: { command: 'uptime', targetRef: WEB } },
  ]);
  // Two model calls, with 10 + 2 and 20 + 3 tokens, make 35.
  expect(agent.store.requireRun(runId)).toMatchObject({
    status: 'completed',
    iterations: 2,
    totalTokens: 35,
  });
  // `executeBatch` changes the state first, so `tool_call_completed` already stands under
  // `observing`.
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
