import { readFileSync, statSync } from 'node:fs';
import { count, eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { until } from '../../../../test/peers/until';
import { AgentArtifact } from '../../../entity/agent_artifact';
import { AgentConversation, AgentRun } from '../../../entity/agent_conversation';
import { AgentMemory } from '../../../entity/agent_memory';
import { insertRow } from '../../database/rows';
import { agentDatabase, withAgentTransaction } from '../records/database';
import { AgentEventStore } from '../records/event_store';
import { RUN_DEPENDENTS } from '../records/run_dependents';
import {
  deleteConversationRow,
  deleteLeftRows,
  deleteRunsCascade,
  listAllConversationRunIds,
  listUnfinishedRuns,
} from './run_deletion';

let handles: Handles;
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => handles.close());

const store = new AgentEventStore();

/** An ended run with one row of everything that can hang on it, and three events. */
function newRun(links: { parentRunId?: string; retryOfRunId?: string } = {}): string {
  const { id: runId } = store.createRun({ conversationId: 'talk', task: '', ...links });
  const text = { toolCallId: 'call', callId: 'call', toolName: 'tool', terminalId: 'host' };
  const change = { path: '/a', backupPath: '/b', expectedSha256: '' };
  withAgentTransaction((tx) => {
    for (const { name, entity } of RUN_DEPENDENTS.slice(1))
      insertRow(tx, entity, { ...text, ...change, runId, id: `${name} ${runId}` } as never);
  });
  store.append(runId, 'context_prepared', 'created', {});
  store.finish(runId, 'completed', 'done');
  return runId;
}

const rowsLeft = () =>
  RUN_DEPENDENTS.map(({ entity }) => agentDatabase().select({ rows: count() }).from(entity).get()?.rows);

test('a conversation goes with all that hangs on its runs, and others stay', async () => {
  withAgentTransaction((tx) => insertRow(tx, AgentConversation, { id: 'talk' }));
  const runs = Array.from({ length: 3 }, () => newRun());
  const { id: other } = store.createRun({ conversationId: 'other', task: '' });
  expect(listAllConversationRunIds('talk')).toEqual(runs);
  const deleted = await deleteRunsCascade(['', ...runs, ...runs], () => deleteConversationRow('talk'));
  const three = { toolCalls: 3, approvals: 3, permissionGrants: 3, artifacts: 3, fileChanges: 3 };
  expect(deleted).toEqual({ runs: 3, events: 9, ...three });
  expect(rowsLeft()).toEqual([1, 0, 0, 0, 0, 0]);
  expect(store.listRuns().map(({ id }) => id)).toEqual([other]);
  expect(store.getConversation('talk')).toBeUndefined();
});

test('a run that has not ended keeps everything', async () => {
  const ended = newRun();
  const { id } = store.createRun({ conversationId: 'talk', task: '' });
  expect(listUnfinishedRuns('talk')).toEqual([id]);
  await expect(deleteRunsCascade([ended, id])).rejects.toThrow('任务仍在进行，请先停止再删除');
  expect(store.listRuns()).toHaveLength(2);
});

test('what continues a deleted run goes on from the nearest one that stays', async () => {
  const first = newRun();
  const second = newRun({ parentRunId: first });
  const third = newRun({ parentRunId: second, retryOfRunId: second });
  const last = newRun({ parentRunId: third, retryOfRunId: third });
  const orphan = newRun({ parentRunId: 'b' });
  withAgentTransaction((tx) => {
    insertRow(tx, AgentRun, { id: 'a', parentRunId: 'b', status: 'completed' });
    insertRow(tx, AgentRun, { id: 'b', parentRunId: 'a', status: 'completed' });
  });
  await deleteRunsCascade([third, second, 'a', 'b']);
  expect(store.getRun(last)).toMatchObject({ parentRunId: first, retryOfRunId: '' });
  expect(store.getRun(orphan)?.parentRunId).toBe('');
});

test('what a crash has left of deleted runs goes later', async () => {
  const lost = newRun();
  withAgentTransaction((tx) => insertRow(tx, AgentMemory, { id: 'episode', sourceRunId: lost }));
  agentDatabase().delete(AgentRun).run();
  const kept = newRun();
  expect(await deleteLeftRows()).toMatchObject({ runs: 0, events: 3, artifacts: 1 });
  expect(rowsLeft()).toEqual([3, 1, 1, 1, 1, 1]);
  expect(agentDatabase().select().from(AgentMemory).all()).toEqual([]);
  expect(store.listEvents(kept)).toHaveLength(3);
});

test('what was deleted stands in no byte of the disk any more', async () => {
  const { id } = store.createRun({ conversationId: 'talk', task: 'a'.repeat(10_000) });
  store.finish(id, 'completed', 'done');
  const { $client } = agentDatabase();
  const stored = $client.prepare('SELECT task FROM agent_runs').pluck().get() as string;
  const isThere = () =>
    ['', '-wal'].some((end) => readFileSync(`${$client.name}${end}`).includes(stored.slice(100, 200)));
  expect(isThere()).toBe(true);
  $client.pragma('wal_checkpoint(PASSIVE)');
  await deleteRunsCascade([id]);
  expect(isThere()).toBe(false);
});

test('the room of a deleted run goes back to the disk, whatever came after it', async () => {
  const [old, later] = [newRun(), newRun()];
  const content = 'x'.repeat(1_000_000);
  const add = (runId: string, id: string) =>
    withAgentTransaction((tx) => insertRow(tx, AgentArtifact, { id, runId, content }));
  for (let part = 0; part < 5; part++) add(old, `old ${part}`);
  add(later, 'kept');
  await deleteRunsCascade([old]);
  const { name } = agentDatabase().$client;
  await until(() => {
    expect(statSync(name).size).toBeLessThan(3_000_000);
    expect(statSync(`${name}-wal`).size).toBe(0);
  });
  const kept = agentDatabase().select().from(AgentArtifact).where(eq(AgentArtifact.id, 'kept')).get();
  expect(kept?.content).toBe(content);
});
