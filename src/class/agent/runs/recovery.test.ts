/*
 * Exercises interruptLeftRuns against a real store and database, which beforeEach opens and
 * afterEach closes again. Runs are brought into the state in which a process could have left them,
 * recovery is called, and the stored status, tool calls, file changes and local sessions are read
 * back. Recovery learns which runs are in hand from the ids passed to recover, so no register or
 * loop is needed.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { localSnapshot } from '../../../../test/peers/native_call';
import type { AgentResourceRef } from '../../../types/agent_resource';
import type { LocalExecutionSnapshot } from '../../../types/local_agent_session';
import { AgentEventStore } from '../records/event_store';
import { AgentFileChangeStore } from '../records/file_changes';
import { interruptLeftRuns } from './recovery';

let handles: Handles;
const store = new AgentEventStore();
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => handles.close());

const newRun = (localExecutions?: LocalExecutionSnapshot[]) =>
  store.createRun({ conversationId: 'talk', task: 'look', localExecutions }).id;
const recover = (...ours: string[]) => interruptLeftRuns(store, (runId) => ours.includes(runId));
const statusOf = (runId: string) => store.getRun(runId)?.status;

/**
 * Both halves matter: recovery leaves a run alone only if its status is waiting_approval and one
 * of its approvals is still pending.
 */
function ask(runId: string): void {
  const tool = { toolName: 'exec', toolVersion: '1', risk: 'controlled', approval: 'pending' } as const;
  store.createToolCall({ runId, callId: 'call', ...tool, arguments: {} });
  store.transition(runId, 'waiting_approval');
}

/**
 * Claiming makes the call count as running. It needs no approval, so it can be claimed without a
 * decision.
 */
async function begin(runId: string, targetRef?: AgentResourceRef): Promise<void> {
  const tool = { toolName: 'exec', toolVersion: '1', risk: 'controlled', approval: 'not_required' } as const;
  const call = { runId, callId: 'begun', ...tool, arguments: {}, targetRef, argumentHash: 'a'.repeat(64) };
  await store.claimToolCall(store.createToolCall(call));
}

test('a run that was under way is interrupted, and one that waits for the person still does', async () => {
  const [running, ours, waiting, decided, unbegun] = [newRun(), newRun(), newRun(), newRun(), newRun()];
  for (const runId of [running, ours]) {
    store.transition(runId, 'model_call');
    await begin(runId);
  }
  for (const runId of [waiting, decided]) ask(runId);
  // The person had decided, but the run's loop had not come to the call yet. Nobody is asked any more, so
  // nobody would ever go on with it.
  store.decideToolCall(decided, 'call', { approved: true });

  // The order is that of creation. A second pass finds nothing: the interrupted runs are neither
  // running nor created, and the failed one has ended.
  expect(recover(ours)).toEqual([running, decided, unbegun]);
  expect(recover(ours)).toEqual([]);
  expect([running, ours, waiting, decided, unbegun].map(statusOf)).toEqual([
    'interrupted',
    'running',
    'waiting_approval',
    'interrupted',
    // The run had not begun, so nothing is there to go on with, but its conversation is free for another try.
    'failed',
  ]);
  // Settling turns a running call into an unknown one. The run in hand is skipped before that, so
  // its call stays as it was.
  expect([running, ours].map((runId) => store.getToolCall(runId, 'begun')?.status)).toEqual([
    'unknown',
    'running',
  ]);
  expect(store.listEvents(running).at(-1)).toMatchObject({
    type: 'run_interrupted',
    state: 'interrupted',
    payload: '{"reason":"应用退出时运行尚未完成"}',
  });
});

test('a write on a server that was under way can be taken back', async () => {
  const changes = new AgentFileChangeStore();
  const texts = {
    path: '/a',
    backupPath: '/b',
    expectedSha256: '1',
    appliedSha256: '2',
    validator: 'none',
  } as const;
  const [left, ours] = [newRun(), newRun()];
  // Each change takes the id of its run as its own, so one id serves for both lookups below.
  for (const runId of [left, ours]) {
    store.transition(runId, 'tool_running');
    await changes.create({ runId, terminalId: 'server' }, { id: runId, ...texts });
  }
  recover(ours);
  expect(changes.getForRollback(left, 'server').status).toBe('unknown');
  expect(() => changes.getForRollback(ours, 'server')).toThrow('从未写入');
});

test('work on this machine has ended with the program, and only of a call under way nobody knows how', async () => {
  const snapshot = localSnapshot();
  const [completed, waiting, running] = [newRun([snapshot]), newRun([snapshot]), newRun([snapshot])];
  store.finish(completed, 'completed', 'done');
  ask(waiting);
  store.transition(running, 'tool_running');
  await begin(running, snapshot.target);
  // The completed run is visited too, since its one session has no closed state yet, but it isn't
  // listed because its status doesn't change.
  expect(recover()).toEqual([waiting, running]);
  expect(store.getRun(completed)).toMatchObject({ status: 'completed', result: 'done' });
  expect(store.listApprovals(waiting)).toMatchObject([{ status: 'denied' }]);
  const outcomes = [completed, waiting, running].map((runId) => {
    const [{ state, outcome }] = JSON.parse(store.getRun(runId)?.localSessionStates ?? '');
    return `${state} ${outcome}`;
  });
  // Only the third run had a claimed call, which settling makes unknown, and that decides the
  // outcome of its session.
  expect(outcomes).toEqual(['closed cancelled', 'closed cancelled', 'closed unknown']);
  // With one session and one closed state, the ended run is no longer picked, so another pass must
  // add no event.
  const events = store.listEvents(completed).length;
  recover();
  expect(store.listEvents(completed)).toHaveLength(events);
});
