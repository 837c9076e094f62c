import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type AgentRuns, openAgentRuns, tool } from '../../../../../test/peers/agent_runs';
import { localSnapshot } from '../../../../../test/peers/native_call';
import type { LocalAgentContextCode } from '../../../../rules/local_agent_codes';
import { type FrozenCall, freezeCall } from '../../policy/frozen_call';
import { LocalAgentContextError } from '../../policy/local_errors';
import { hashLocalCall } from '../../policy/local_hash';
import type {
  AgentLocalExecutionPort,
  LocalAgentCallRequest,
  LocalAgentOperation,
} from '../../tools/local_execution';
import type { AgentTool } from '../../tools/tool';

const snapshot = localSnapshot();
const HERE = snapshot.target;

/** Takes the place of the sessions on this machine. */
class LocalMachine implements AgentLocalExecutionPort {
  /** The reason why nothing may be done here any more, if a test sets one. */
  closed: LocalAgentContextCode | undefined;
  /** What has changed since the call was prepared, if a test sets something. */
  changed: LocalAgentContextCode | undefined;
  readonly operations: LocalAgentOperation[] = [];
  /** The call that was prepared last. */
  call: FrozenCall | undefined;

  assertCurrent(): void {
    // A test sets `closed` after the approval, so the same session that prepared the call then
    // turns it down.
    if (this.closed) throw new LocalAgentContextError(this.closed);
  }

  /**
   * Adds a working directory that the model didn't name, so that the resolved arguments differ
   * from those asked for. The frozen call is kept because the approval has to be given for exactly
   * this one.
   */
  async prepareCall({ runId, tool: asked, arguments: args }: LocalAgentCallRequest) {
    const { definition, version: toolVersion, localExecutionClass: executionClass = 'forbidden' } = asked;
    const toolName = definition.name;
    const hash = (frozen: Record<string, unknown>) =>
      hashLocalCall(runId, snapshot, { toolName, toolVersion, executionClass }, frozen);
    this.call = freezeCall({ cwd: '/home/me', ...args }, hash, () => {
      // Throws once a test has set `changed`, which makes a call outdated after it was prepared.
      if (this.changed) throw new LocalAgentContextError(this.changed);
    });
    // The signal is that of the session, so aborting the session also ends what was prepared in
    // it.
    return { ...this.call, toolName, signal: agent.session.signal, execute: async () => ({ ok: true }) };
  }

  registerOperation(operation: LocalAgentOperation): void {
    // A call that was turned down before it began leaves this list empty, and the tests rely on
    // that.
    this.operations.push(operation);
  }

  unfinishedCommands = () => [];
}

let agent: AgentRuns;
let machine: LocalMachine;
beforeEach(async () => {
  agent = await openAgentRuns();
  machine = new LocalMachine();
});
afterEach(() => agent.close());

/**
 * Serves as argument, result and error text alike, so that one search through the records finds a
 * leak from any of them.
 */
const BODY = 'what stands in the file';
const fields = { targetKinds: ['local'], localExecutionClass: 'read' } as const;

function offer(execute: AgentTool['execute'], changes: Partial<AgentTool> = {}): void {
  agent.tools.register(tool('work', execute, { ...fields, ...changes }));
  agent.script.push({ toolCalls: [{ name: 'work', arguments: { content: BODY } }] }, { text: 'done' });
}

/**
 * A single target is bound, so the scripted call can leave out `targetRef` and still gets this
 * machine.
 */
const start = () => agent.start({ boundTargets: [HERE], localExecutions: [snapshot] });
const launch = (runId: string) => agent.launch(runId, { localExecution: machine });
/**
 * An operation whose tool raised rejects its promise. Turning that into its message lets one
 * comparison cover both ways of ending.
 */
const outcomes = () =>
  Promise.all(machine.operations.map(({ settled }) => settled.catch((error: Error) => error.message)));
/** All that is stored of a run. */
const recordsOf = (runId: string) =>
  JSON.stringify([agent.events(runId), agent.store.listToolCalls(runId), agent.store.listApprovals(runId)]);

test('what is read here goes to the model, and nowhere else', async () => {
  offer(async (_context, { cwd }) => ({ ok: true, data: { cwd, content: BODY, sizeBytes: 23 } }));
  const runId = start();
  expect(await launch(runId)).toEqual({ status: 'completed', content: 'done' });
  expect(agent.questions[1]?.text).toContain(BODY);
  expect(recordsOf(runId)).not.toContain(BODY);
  // The directory must be there: it shows that the records hold a summary of the result, and that
  // the text isn't missing just because nothing was stored.
  expect(recordsOf(runId)).toContain('/home/me');
  expect(await outcomes()).toEqual(['completed']);
});

// In each row, `row` is what the store keeps of the call and `outcome` is what its session is
// told. They can differ: a timeout is stored as "timed_out" but reaches the session as "failed".
test.each<[string, AgentTool['execute'], Partial<AgentTool>, row: object, outcome: string]>([
  [
    'fails in its own words',
    async () => ({ ok: false, error: BODY, data: { code: BODY } }),
    {},
    { status: 'failed', error: 'LOCAL_AGENT_INTERNAL_ERROR' },
    'failed',
  ],
  [
    'takes too long',
    async ({ signal }) => {
      // Ends with the signal, which the limit of 1 ms aborts.
      await new Promise((resolve) => signal.addEventListener('abort', resolve));
      return { ok: false };
    },
    { timeoutMs: 1 },
    { status: 'timed_out', error: 'LOCAL_AGENT_TIMED_OUT' },
    'failed',
  ],
  [
    'cannot say what became of it',
    async () => ({ ok: false, error: 'LOCAL_AGENT_RESULT_UNKNOWN', data: { status: 'unknown' } }),
    {},
    { status: 'unknown', error: 'LOCAL_AGENT_RESULT_UNKNOWN' },
    'unknown',
  ],
  [
    'raises once it has begun',
    async () => {
      // The tool had begun, so an error doesn't prove that nothing happened: the call is stored as
      // "unknown", and its message is replaced by a code.
      throw new Error(BODY);
    },
    {},
    { status: 'unknown', error: 'LOCAL_AGENT_RESULT_UNKNOWN' },
    'LOCAL_AGENT_RESULT_UNKNOWN',
  ],
])('a tool that %s tells its session how it ended', async (_, execute, changes, row, outcome) => {
  offer(execute, changes);
  const runId = start();
  await launch(runId);
  expect(agent.store.listToolCalls(runId)).toMatchObject([row]);
  expect(await outcomes()).toEqual([outcome]);
  expect(recordsOf(runId)).not.toContain(BODY);
});

/**
 * A bounded mutation that can be approved just once, so the run has to stop and ask.
 */
const change = { localExecutionClass: 'bounded_mutation', risk: 'write', approvalScopes: ['once'] } as const;

/** Has a change wait for the person, who approves it. */
async function approveChange() {
  // Collects the arguments of each execution, which shows both whether the change was made and
  // with what.
  const done: unknown[] = [];
  offer(async (_context, args) => {
    done.push(args);
    return { ok: true };
  }, change);
  const runId = start();
  expect(await launch(runId)).toMatchObject({ status: 'waiting_approval' });
  // The text to be written is kept out of the stored checkpoint. It is held apart in
  // `agent.checkpoints`, and a run that has lost it can't go on.
  expect(await agent.store.readCheckpoint(runId)).not.toContain(BODY);
  const callId = agent.store.listApprovals(runId)[0]?.toolCallId ?? '';
  // The decision names the frozen call, so it covers the resolved arguments and not merely the
  // name of the tool.
  agent.store.decideToolCall(runId, callId, { approved: true, call: machine.call });
  return { runId, done };
}

test('a change that was approved is made as it was shown', async () => {
  const { runId, done } = await approveChange();
  await launch(runId);
  // One entry after two launches: the change was made once, with the directory and the target that
  // were added during preparation.
  expect(done).toEqual([{ cwd: '/home/me', content: BODY, targetRef: HERE }]);
  expect(await outcomes()).toEqual(['completed']);
});

// Each row spoils one condition between the approval and the second launch. The last column is a
// part of the error code, as `toThrow` looks for a substring.
test.each<[string, (runId: string) => void, string]>([
  [
    'its environment is another one',
    () => (machine.changed = 'LOCAL_AGENT_ENVIRONMENT_CHANGED'),
    'ENVIRONMENT_CHANGED',
  ],
  ['its session has ended', () => agent.session.abort(), 'CONTEXT_EXPIRED'],
  ['the person has taken it back', () => (machine.closed = 'LOCAL_AGENT_AUTHORIZATION_REVOKED'), 'REVOKED'],
  ['its text is lost', (runId) => agent.checkpoints.delete(runId), 'CONTEXT_EXPIRED'],
])('a change that was approved is not made when %s', async (_, happen, reason) => {
  const { runId, done } = await approveChange();
  happen(runId);
  // The whole launch fails here. The model isn't told of it, so the number of questions stays at
  // one.
  await expect(launch(runId)).rejects.toThrow(reason);
  expect(done).toEqual([]);
  expect(machine.operations).toEqual([]);
  expect(agent.questions).toHaveLength(1);
});

test('an allowance that ends while the call is claimed stops it', async () => {
  offer(async () => ({ ok: true }), change);
  // The first answer admits the call, and later ones are "ask", so a second look at the policy no
  // longer finds the permission.
  const evaluate = vi.fn().mockReturnValueOnce('allow').mockReturnValue('ask');
  const runId = start();
  await agent.launch(runId, { localExecution: machine }, { policy: { evaluate, areasToOpen: () => [] } });
  expect(agent.store.listToolCalls(runId)).toMatchObject([
    { status: 'failed', error: 'LOCAL_AGENT_PERMISSION_DENIED' },
  ]);
  // No operation was registered, so the call was stopped before its work began. Unlike the cases
  // above, the launch itself doesn't reject, and the refusal stands in the row of the call.
  expect(machine.operations).toEqual([]);
});
