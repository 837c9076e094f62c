/*
 * Runs whole agent runs against a scripted model to check what becomes of a tool call that fails,
 * times out, is stopped or returns too much. Each test registers a tool that the script calls,
 * launches the run, and then compares what the model was told with the stored rows and events. The
 * script must be complete before the launch, as its entries are used up in order.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type AgentRuns, openAgentRuns, tool } from '../../../../../test/peers/agent_runs';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { CommandError } from '../../../server/command';
import { DatabaseAgentArtifactStore } from '../../records/artifacts';
import type { AgentTool } from '../../tools/tool';

let agent: AgentRuns;
beforeEach(async () => {
  agent = await openAgentRuns();
  // The first turn calls the tool and the second ends the run, so `questions[1]` is the question
  // that carries the tool's result.
  agent.script.push({ toolCalls: [{ name: 'work', arguments: {} }] }, { text: 'I see' });
});
afterEach(() => agent.close());

/** The work of a tool that goes on until its call has ended. */
const untilEnded = ({ signal }: { signal: AbortSignal }) =>
  new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve()));

test.each<[string, AgentTool['execute'], Partial<AgentTool>, AgentToolResult]>([
  [
    'raises',
    async () => {
      throw new Error('connection refused');
    },
    {},
    { ok: false, error: 'connection refused' },
  ],
  [
    'takes too long',
    async (context) => {
      // The success comes after the time limit. As this tool changes nothing, its late result is
      // dropped and the model gets the timeout alone.
      await untilEnded(context);
      return { ok: true, data: 'too late' };
    },
    { timeoutMs: 5 },
    { ok: false, error: '工具执行超时' },
  ],
  [
    'takes too long to change something, and knows what came of it',
    async (context) => {
      await untilEnded(context);
      // For a tool that writes, the data of a late failure is kept, since it may name the change;
      // the error "lost" gives way to the timeout.
      return { ok: false, error: 'lost', data: { status: 'unknown', changeId: '7' } };
    },
    { timeoutMs: 5, risk: 'write' },
    { ok: false, error: '工具执行超时', data: { status: 'unknown', changeId: '7' } },
  ],
  [
    'takes too long to change something, and nobody can say whether it did',
    async (context) => {
      await untilEnded(context);
      // A command with an unknown end counts as possibly done even though `changing` was not
      // called, hence the status "unknown".
      throw new CommandError('COMMAND_UNKNOWN');
    },
    { timeoutMs: 5, risk: 'write' },
    { ok: false, error: '工具执行超时', data: { status: 'unknown' } },
  ],
])('the model is told when a tool %s', async (_, execute, fields, expected) => {
  agent.tools.register(tool('work', execute, fields));
  // Full access lets the writing tools run at once instead of waiting for an approval.
  const runId = agent.start({ permissionMode: 'full_access' });
  await agent.launch(runId);
  expect(JSON.parse(agent.questions[1]?.text ?? '')).toEqual(expected);
  // In this table the rows that expect data are those whose outcome is unknown, so the presence of
  // data also tells the stored status.
  const status = 'data' in expected ? 'unknown' : 'failed';
  expect(agent.store.listToolCalls(runId)).toMatchObject([{ status, error: expected.error }]);
});

test('what a person needs for an answer is not taken from the time of a call', async () => {
  const work: AgentTool['execute'] = async ({ waiting }) => {
    waiting?.(true);
    waiting?.(true);
    // Two questions were open and one is answered: the count goes 1, 2, 1, so the clock still
    // stands. With a mere flag it would run again here, and the 200 ms below would exceed the
    // limit of 100 ms.
    waiting?.(false);
    await new Promise((resolve) => setTimeout(resolve, 200));
    waiting?.(false);
    return { ok: true };
  };
  agent.tools.register(tool('work', work, { timeoutMs: 100 }));
  await agent.launch(agent.start());
  expect(JSON.parse(agent.questions[1]?.text ?? '')).toEqual({ ok: true });
});

test('the end of a command that was waited for is stored with the call that has begun it', async () => {
  const work: AgentTool['execute'] = async (_, { waitFor }) =>
    waitFor === undefined
      ? { ok: true, data: { status: 'running', running: 7, execution: { stdout: 'a', exitCode: null } } }
      : {
          ok: false,
          error: 'it failed',
          data: { execution: { stdout: 'b', exitCode: 2, durationMs: 4000 } },
        };
  // The arguments of a call are checked against the tool's definition, so `waitFor` is declared
  // there.
  const parameters = { type: 'object', properties: { waitFor: { type: 'integer' } } };
  agent.tools.register(tool('work', work, { definition: { name: 'work', description: '', parameters } }));
  // Goes between the first call and the closing text: the model starts the command, then waits for
  // number 7, then ends.
  agent.script.splice(1, 0, { toolCalls: [{ name: 'work', arguments: { waitFor: 7 } }] });
  const runId = agent.start();
  await agent.launch(runId);
  const [begun] = agent.store.listToolCalls(runId);
  // The first row takes over status, error and duration from the second call. In its output the
  // exit code turns from null to 2, while stdout stays "a", as the later output belongs to the
  // waiting call.
  expect(begun).toMatchObject({ status: 'failed', error: 'it failed', durationMs: 4000 });
  expect(JSON.parse(begun?.output ?? '')).toEqual({
    ok: false,
    data: { execution: { stdout: 'a', exitCode: 2 } },
  });
});

test('a stop ends the call that is under way, and nothing begins after it', async () => {
  const stop = new AbortController();
  const begun: string[] = [];
  const work = (name: string) =>
    tool(name, async (context) => {
      begun.push(name);
      stop.abort();
      // The stop reaches the signal of the call synchronously, with no turn of the event loop in
      // between.
      expect(context.signal.aborted).toBe(true);
      return { ok: true };
    });
  agent.tools.register(work('work')).register(work('later'));
  // Put in front of the usual script, so one turn asks for both calls. That the model gets one
  // question in all shows that the run ended after this turn.
  agent.script.unshift({ toolCalls: ['work', 'later'].map((name) => ({ name, arguments: {} })) });
  const runId = agent.start();
  const outcome = await agent.launch(runId, { signal: stop.signal });
  expect(outcome).toEqual({ status: 'cancelled', content: '用户已停止 Agent 运行' });
  expect(begun).toEqual(['work']);
  expect(agent.questions).toHaveLength(1);
  expect(agent.store.requireRun(runId)).toMatchObject({ status: 'cancelled', error: '' });
  // The tool returned ok, but it changes nothing, so the stop decides its status. One row in the
  // list means that `later` was not even recorded.
  expect(agent.store.listToolCalls(runId)).toMatchObject([{ status: 'cancelled', error: '工具执行已取消' }]);
});

test.each<[string, AgentTool['execute'], AgentToolResult]>([
  [
    'a command that was killed is told as stopped',
    async () => {
      // This code says that the command was killed, so nothing is in doubt and the status is
      // "cancelled", although the tool writes.
      throw new CommandError('COMMAND_STOPPED');
    },
    { ok: false, error: '工具执行已取消', data: { status: 'cancelled' } },
  ],
  [
    'what nobody has heard the end of may be done',
    async ({ changing }) => {
      // Marks the call as possibly half done. Together with the stop, that turns an ordinary error
      // into "unknown"; the next row throws the same error without it and gets "cancelled".
      changing?.();
      throw new Error('gone');
    },
    { ok: false, error: '工具执行已取消', data: { status: 'unknown' } },
  ],
  [
    'what had only looked so far has changed nothing',
    async () => {
      throw new Error('gone');
    },
    { ok: false, error: '工具执行已取消', data: { status: 'cancelled' } },
  ],
  ['what was done all the same is told as done', async () => ({ ok: true }), { ok: true }],
])('after a stop %s', async (_, end, expected) => {
  const stop = new AbortController();
  agent.tools.register(
    tool(
      'work',
      async (context, args) => {
        // Stops the run before the row's own ending plays out, so each ending meets a call that is
        // already cancelled.
        stop.abort();
        return end(context, args);
      },
      { risk: 'write' },
    ),
  );
  const runId = agent.start({ permissionMode: 'full_access' });
  await agent.launch(runId, { signal: stop.signal });
  // The result is read from the event, because a stopped run puts no further question to the
  // model.
  const completed = agent.events(runId).find(({ type }) => type === 'tool_call_completed');
  expect(completed?.payload.result).toEqual(expected);
});

test('whatever was opened for a call is closed once it is over, before its result is told', async () => {
  const steps: string[] = [];
  agent.tools.register(
    tool('work', async ({ signal }) => {
      signal.addEventListener('abort', () => steps.push('signal'));
      return { ok: true };
    }),
  );
  // Logging out may still need the signal of the call, so it has to come before the abort. The
  // other order would give "signal" first and then "too late".
  agent.dependencies.executionRouter.endCall = async ({ signal }) => {
    steps.push(`logged out, ${signal.aborted ? 'too late' : 'in time'}`);
  };
  await agent.launch(agent.start());
  expect(steps).toEqual(['logged out, in time', 'signal']);
});

test('of a long result the model sees the ends, and can read all of it', async () => {
  // With 30,008 characters the text is longer than the 24,000 that the model may be told at once.
  const data = `begin${'x'.repeat(30_000)}end`;
  agent.tools.register(tool('work', async () => ({ ok: true, data })));
  const runId = agent.start();
  await agent.launch(runId);
  const text = agent.questions[1]?.text ?? '';
  expect(text.length).toBeLessThanOrEqual(24_000);
  const { ok, data: told, artifact } = JSON.parse(text);
  // The flag `s` lets the dot match line breaks, as the cut in the middle contains at least one.
  expect({ ok, told }).toMatchObject({ ok: true, told: expect.stringMatching(/^beginx.*\n.*xend$/s) });
  // What is stored is the JSON of the whole result, hence the closing quote and brace. Reading
  // from 20,000 on skips the beginning and must reach the very end.
  const { content } = await new DatabaseAgentArtifactStore().read(runId, artifact.id, 20_000);
  expect(content).toMatch(/^x+end"}$/);
  const completed = agent.events(runId).find(({ type }) => type === 'tool_call_completed');
  expect(completed?.payload.artifact.id).toBe(artifact.id);
});
