/*
 * Tests one maintenance pass and the scheduler that repeats it, on a database that is opened
 * afresh for each test. The helpers write rows with chosen ages, a pass runs with the stored
 * policy or one given as an option, and then both the report and the ids that are left are
 * compared. The ages lie a day to either side of the 30 day limits, so a changed limit or
 * comparison shows up at once. Two tests spy on methods to step in between the stages of the work.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { common, requireHandle } from '../../../common/common';
import { localTime } from '../../../common/local_time';
import { AgentArtifact } from '../../../entity/agent_artifact';
import { AgentConversation, AgentRun, AgentRunEvent } from '../../../entity/agent_conversation';
import { AgentFileChange } from '../../../entity/agent_file_change';
import { AgentMemory } from '../../../entity/agent_memory';
import type { AgentRunStatus } from '../../../rules/agent_run_states';
import { insertRow } from '../../database/rows';
import { agentDatabase, withAgentTransaction } from '../records/database';
import { DatabaseAgentMemoryStore } from '../records/memory/store';
import { parseAgentHistoryPolicy } from './history_policy';
import { AgentMaintenance, emptyReport } from './maintenance';
import { AgentMaintenanceScheduler } from './maintenance_scheduler';

const DAY_MS = 24 * 60 * 60 * 1000;
/**
 * Only two conversations are kept, so three or four are enough to make a pass evict some.
 */
const POLICY = { retentionMode: 'count', maxConversations: 2, eventRetentionDays: 30, artifactTtlDays: 7 };

const maintenance = new AgentMaintenance();

let handles: Handles;
beforeEach(() => {
  handles = openHandles();
  requireHandle('store').set('app.agent.history', POLICY);
});
afterEach(() => handles.close());

const daysAgo = (days: number) => new Date(Date.now() - days * DAY_MS);

/** Adds a run of this age, with this many events and an artifact that has expired. */
function addRun(
  id: string,
  status: AgentRunStatus,
  ageInDays: number,
  events: number,
  conversationId = '',
): void {
  // Must have the same format as the limit that the pass computes with `localTime`. The expiry of
  // the artifact is an ISO string instead, as is the time it is compared with.
  const createdTime = localTime(daysAgo(ageInDays));
  withAgentTransaction((tx) => {
    insertRow(tx, AgentRun, { id, status, conversationId, result: 'kept' });
    for (let sequence = 1; sequence <= events; sequence++)
      insertRow(tx, AgentRunEvent, { id: `${id}-${sequence}`, runId: id, sequence });
    insertRow(tx, AgentArtifact, { id, runId: id, sizeBytes: 25, expiresAt: daysAgo(0.1).toISOString() });
    tx.update(AgentRunEvent).set({ createdTime }).where(eq(AgentRunEvent.runId, id)).run();
  });
}

/**
 * Adds a conversation with one memory and one run of today, which brings one event and an expired
 * artifact. The run is called `run-` and the id. `lastMessageAt` is compared as text, so `'2020'`
 * or `'a'` will do, and an empty one counts as the oldest.
 */
function addConversation(
  id: string,
  lastMessageAt: string,
  fields: { pinned?: number; archived?: number; status?: AgentRunStatus } = {},
): void {
  const { status = 'completed', ...marks } = fields;
  withAgentTransaction((tx) => {
    insertRow(tx, AgentConversation, { id, lastMessageAt, ...marks });
    insertRow(tx, AgentMemory, { id, sourceRunId: `run-${id}`, fingerprint: id });
  });
  addRun(`run-${id}`, status, 0, 1, id);
}

/**
 * Sorted, so that the expected lists don't depend on the order of the rows.
 */
const idsOf = (
  entity: typeof AgentRunEvent | typeof AgentArtifact | typeof AgentConversation | typeof AgentMemory,
) =>
  agentDatabase()
    .select({ id: entity.id })
    .from(entity)
    .all()
    .map(({ id }) => id)
    .sort();

test('old events and expired artifacts of ended runs go, and nothing of the others', async () => {
  addRun('ended', 'completed', 31, 3);
  addRun('waiting', 'waiting_approval', 60, 2);
  addRun('interrupted', 'interrupted', 60, 1);
  // Its status says that it has ended, but it is named in `activeRunIds` below, and that alone
  // protects it.
  addRun('active', 'failed', 60, 1);
  addRun('recent', 'completed', 29, 1);
  const report = await maintenance.run({ activeRunIds: ['active'] });
  // The three events are those of `ended`. `recent` keeps its event at 29 days but loses its
  // expired artifact, which makes two artifacts of 25 bytes.
  expect(report).toMatchObject({ purgedEvents: 3, purgedArtifacts: 2, purgedArtifactBytes: 50 });
  expect(idsOf(AgentRunEvent)).toEqual(['active-1', 'interrupted-1', 'recent-1', 'waiting-1', 'waiting-2']);
  expect(idsOf(AgentArtifact)).toEqual(['active', 'interrupted', 'waiting']);
  // The runs themselves stay, even when their events are gone.
  expect(agentDatabase().select().from(AgentRun).all()).toHaveLength(5);
});

test('a deleted memory can be had back for a while', async () => {
  withAgentTransaction((tx) => {
    for (const [id, status, age] of [
      ['old', 'deleted', 31],
      ['expired', 'expired', 31],
      ['recent', 'deleted', 29],
      ['used', 'active', 31],
    ] as const) {
      insertRow(tx, AgentMemory, { id, status, fingerprint: id });
      tx.update(AgentMemory)
        .set({ updatedTime: localTime(daysAgo(age)) })
        .where(eq(AgentMemory.id, id))
        .run();
    }
  });
  // This one expires during the pass but isn't purged by it, because its row is not yet 30 days
  // old.
  withAgentTransaction((tx) =>
    insertRow(tx, AgentMemory, { id: 'due', fingerprint: 'due', expiresAt: daysAgo(1).toISOString() }),
  );
  expect(await maintenance.run()).toMatchObject({ expiredMemories: 1, purgedMemories: 2 });
  expect(idsOf(AgentMemory)).toEqual(['due', 'recent', 'used']);
});

test('of too many conversations the oldest go, but none that is pinned, archived or busy', async () => {
  addConversation('pinned', '2020', { pinned: 1 });
  addConversation('archived', '2021', { archived: 1 });
  addConversation('oldest', '');
  addConversation('busy', '2022', { status: 'waiting_approval' });
  addConversation('newest', '2023');
  // Three conversations are unmarked and two may stay, so one has to go. The pinned and archived
  // ones are older than `busy` and `newest` but don't count.
  expect(await maintenance.run()).toMatchObject({ evictedConversations: 1, evictedRuns: 1 });
  const kept = ['archived', 'busy', 'newest', 'pinned'];
  expect(idsOf(AgentConversation)).toEqual(kept);
  expect(idsOf(AgentRunEvent)).toEqual(kept.map((id) => `run-${id}-1`));
  expect(idsOf(AgentMemory)).toEqual(kept);

  // Now `busy` and `newest` are one too many. The single candidate is `busy`, which is skipped,
  // and `newest` is not taken instead.
  requireHandle('store').set('app.agent.history.maxConversations', 1);
  expect(await maintenance.run()).toMatchObject({ evictedConversations: 0 });
  expect(idsOf(AgentConversation)).toHaveLength(4);
});

test('a conversation with the way back from a recent change stays, and none goes in its place', async () => {
  for (const id of ['a', 'b', 'c', 'd']) addConversation(id, id);
  const change = {
    terminalId: 'web',
    path: '/a',
    backupPath: '/b',
    expectedSha256: '',
    status: 'applied',
  } as const;
  withAgentTransaction((tx) => {
    // Four conversations against two make `a` and `b` the candidates. The change in `a` is from
    // today and holds it back; the one in `b` is made 31 days old, past the 30 days, so `b` goes.
    for (const id of ['a', 'b']) insertRow(tx, AgentFileChange, { ...change, id, runId: `run-${id}` });
    const createdTime = localTime(daysAgo(31));
    tx.update(AgentFileChange).set({ createdTime }).where(eq(AgentFileChange.id, 'b')).run();
  });
  expect(await maintenance.run()).toMatchObject({ evictedConversations: 1 });
  expect(idsOf(AgentConversation)).toEqual(['a', 'c', 'd']);
});

test('a conversation that is used while older ones go stays', async () => {
  for (const id of ['a', 'b', 'c', 'd']) addConversation(id, id);
  // `detachDeletedRuns` is called after a conversation has been deleted and before the next is
  // looked at. Here that is the moment between `a` and `b`, in which `b` gets a new run and a new
  // message.
  const detach = vi.spyOn(DatabaseAgentMemoryStore.prototype, 'detachDeletedRuns');
  detach.mockImplementationOnce(async () => {
    addRun('new', 'completed', 0, 1, 'b');
    agentDatabase()
      .update(AgentConversation)
      .set({ lastMessageAt: 'e' })
      .where(eq(AgentConversation.id, 'b'))
      .run();
    return { deletedEpisodic: 0, detachedMemories: 0 };
  });
  // Three are left, still more than two, yet `b` stays because its `lastMessageAt` is no longer
  // the one that was read when the candidates were chosen.
  expect(await maintenance.run()).toMatchObject({ evictedConversations: 1 });
  expect(idsOf(AgentConversation)).toEqual(['b', 'c', 'd']);
  detach.mockRestore();
});

test('"forever" keeps everything, expired artifacts included', async () => {
  for (const id of ['a', 'b', 'c']) addConversation(id, id);
  addRun('old', 'completed', 400, 2);
  const historyPolicy = { ...POLICY, retentionMode: 'forever', maxConversations: 1 };
  expect(await maintenance.run({ historyPolicy })).toMatchObject({ purgedEvents: 0, purgedArtifacts: 0 });
  expect(idsOf(AgentConversation)).toHaveLength(3);
  // The stored policy applies again: two events of `old`, the artifacts of all four runs, and one
  // conversation of three. Artifacts go before conversations, so the evicted one's is counted too.
  expect(await maintenance.run()).toMatchObject({
    purgedEvents: 2,
    purgedArtifacts: 4,
    evictedConversations: 1,
  });
});

test('without a whole and valid policy nothing is touched', async () => {
  for (const id of ['a', 'b', 'c']) addConversation(id, id);
  const { artifactTtlDays, ...incomplete } = POLICY;
  const invalid = [
    incomplete,
    { ...POLICY, maxConversations: 0 },
    { ...POLICY, eventRetentionDays: '30' },
    null,
  ];
  // The stored policy is still valid here. Even null doesn't fall back to it, since only an
  // undefined option does.
  for (const historyPolicy of invalid)
    await expect(maintenance.run({ historyPolicy })).rejects.toThrow('Agent历史保留策略不可用，已跳过清理');
  requireHandle('store').set('app.agent.history', incomplete);
  await expect(maintenance.run()).rejects.toThrow('Agent历史保留策略不可用，已跳过清理');
  common.store = null;
  await expect(maintenance.run()).rejects.toThrow('Agent历史保留策略不可用，已跳过清理');
  expect(idsOf(AgentConversation)).toHaveLength(3);
  // An additional field doesn't spoil a policy; it is left out of the result.
  expect(parseAgentHistoryPolicy({ ...POLICY, other: 1 })).toEqual(POLICY);
});

test('a request goes on while there is more, up to 20 passes, and takes the rest a minute later', async () => {
  addRun('old', 'completed', 60, 25);
  const scheduler = new AgentMaintenanceScheduler(maintenance);
  // `Date` stays real, so the ages of the rows still hold while the minute is skipped.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    // With a limit of 1, each pass deletes one event: 20 of the 25 go, and 5 are left for later.
    // The single artifact goes as well.
    expect(await scheduler.request({ batchLimit: 1 })).toMatchObject({
      purgedEvents: 20,
      purgedArtifacts: 1,
    });
    vi.advanceTimersByTime(60_000);
    expect(await scheduler.request()).toMatchObject({ purgedEvents: 5 });
  } finally {
    vi.useRealTimers();
  }
  expect(idsOf(AgentRunEvent)).toEqual([]);
});

test('requests that come meanwhile join, and what they protect adds up', async () => {
  const run = vi.spyOn(maintenance, 'run');
  const scheduler = new AgentMaintenanceScheduler(maintenance);
  const first = scheduler.request({ activeRunIds: ['a'] });
  // Whoever joins gets the very same promise, which settles after the pass that their options went
  // into.
  expect(scheduler.request({ activeRunIds: ['b'], batchLimit: 7 })).toBe(first);
  expect(scheduler.request({ activeRunIds: ['c'] })).toBe(first);
  expect(await first).toEqual(emptyReport());
  // The first pass had already begun with `a` alone. What came meanwhile is merged into one second
  // pass, with both ids and the limit of 7.
  expect(run.mock.calls).toEqual([[{ activeRunIds: ['a'] }], [{ activeRunIds: ['b', 'c'], batchLimit: 7 }]]);

  run.mockRejectedValueOnce(new Error('disk'));
  const failing = scheduler.request();
  // The pass that would have protected `d` never comes, because the one before it fails. The id
  // must outlive the failure, and so the next request protects `d` along with its own `e`.
  expect(scheduler.request({ activeRunIds: ['d'] })).toBe(failing);
  await expect(failing).rejects.toThrow('disk');
  await scheduler.request({ activeRunIds: ['e'] });
  expect(run).toHaveBeenLastCalledWith({ activeRunIds: ['d', 'e'] });
  run.mockRestore();
});
