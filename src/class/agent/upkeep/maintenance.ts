/** Keeps the agent's records as small as the person wants them, a batch at a time. */
import { and, asc, count, eq, inArray } from 'drizzle-orm';
import { Refusal } from '../../../common/errors';
import { localTime } from '../../../common/local_time';
import { inSlices } from '../../../common/slices';
import { AgentArtifact } from '../../../entity/agent_artifact';
import { AgentConversation, AgentRun, AgentRunEvent } from '../../../entity/agent_conversation';
import { AGENT_TERMINAL_STATUSES } from '../../../rules/agent_run_states';
import { type Entity, findRow } from '../../database/rows';
import { boundedCount } from '../records/bounded_count';
import { AgentPersistence, agentDatabase, untilQuiet, withAgentTransaction } from '../records/database';
import { AgentFileChangeStore } from '../records/file_changes';
import { workWithTexts } from '../records/long_texts';
import { DatabaseAgentMemoryStore } from '../records/memory/store';
import { parseAgentHistoryPolicy, readAgentHistoryPolicy } from './history_policy';
import { deleteConversationRow, deleteRunsCascade } from './run_deletion';

export interface AgentMaintenanceOptions {
  /** A policy to use in place of the one that the person has set. */
  historyPolicy?: unknown;
  /** Most records of each kind that one pass deletes. */
  batchLimit?: number;
  /** How long a memory that was deleted or has expired can still be restored. */
  memoryGraceDays?: number;
  /** Runs that are being carried out. Nothing of them is deleted. */
  activeRunIds?: Iterable<string>;
}

export interface AgentMaintenanceReport {
  expiredMemories: number;
  purgedMemories: number;
  purgedArtifacts: number;
  purgedArtifactBytes: number;
  purgedEvents: number;
  evictedConversations: number;
  evictedRuns: number;
}

export const emptyReport = (): AgentMaintenanceReport => ({
  expiredMemories: 0,
  purgedMemories: 0,
  purgedArtifacts: 0,
  purgedArtifactBytes: 0,
  purgedEvents: 0,
  evictedConversations: 0,
  evictedRuns: 0,
});

export const batchLimitOf = ({ batchLimit }: AgentMaintenanceOptions): number =>
  boundedCount(batchLimit, 100, 500);

export class AgentMaintenance {
  private readonly memories = new DatabaseAgentMemoryStore();

  /** Makes one pass. What it has deleted before a failure is gone. */
  async run(options: AgentMaintenanceOptions = {}): Promise<AgentMaintenanceReport> {
    AgentPersistence.assertReady();
    const policy =
      options.historyPolicy === undefined
        ? readAgentHistoryPolicy()
        : parseAgentHistoryPolicy(options.historyPolicy);
    if (!policy) throw new Refusal('Agent历史保留策略不可用，已跳过清理');
    const limit = batchLimitOf(options);
    const active = new Set(options.activeRunIds);
    const report = emptyReport();
    report.expiredMemories = await this.memories.expireDue();
    const graceDays = boundedCount(options.memoryGraceDays, 30, 365);
    report.purgedMemories = await this.memories.purge(daysAgo(graceDays), limit);
    if (policy.retentionMode === 'forever') return report;

    const isIdle = ({ runId }: { runId: string }) => !active.has(runId);
    const now = new Date().toISOString();
    const artifacts = (await workWithTexts('findOldArtifacts', now, limit)).filter(isIdle);
    // One at a time, because an artifact can be megabytes long.
    report.purgedArtifacts = await deleteRows(AgentArtifact, idsOf(artifacts), 1);
    report.purgedArtifactBytes = artifacts.reduce((bytes, { sizeBytes }) => bytes + sizeBytes, 0);
    const events = await workWithTexts('findOldEvents', daysAgo(policy.eventRetentionDays), limit);
    report.purgedEvents = await deleteRows(AgentRunEvent, idsOf(events.filter(isIdle)), 20);
    await this.evictConversations(policy.maxConversations, limit, active, report);
    return report;
  }

  /**
   * Deletes the oldest conversations. One in which something is going on stays, and no other is deleted in
   * its place.
   */
  private async evictConversations(
    kept: number,
    limit: number,
    active: ReadonlySet<string>,
    report: AgentMaintenanceReport,
  ): Promise<void> {
    const excess = Math.min(countUnmarked() - kept, limit);
    for (const { id, lastMessageAt } of excess > 0 ? findOldestConversations(excess) : []) {
      // The person may have deleted, marked or used some conversations since. From here to the deletion
      // nothing can come between.
      if (countUnmarked() <= kept) return;
      const runIds = findIdleRuns(id, active);
      const conversation = findRow(agentDatabase(), AgentConversation, id);
      if (!runIds || !conversation || conversation.pinned || conversation.archived) continue;
      if (conversation.lastMessageAt !== lastMessageAt) continue;
      if (hasChangesSince(runIds, daysAgo(DAYS_TO_TAKE_BACK))) continue;
      report.evictedRuns += (await deleteRunsCascade(runIds, () => deleteConversationRow(id))).runs;
      report.evictedConversations++;
      await this.memories.detachDeletedRuns(runIds);
    }
  }
}

/**
 * For so long a conversation with changed files stays. Somebody who finds out what a change has broken wants
 * the old file back, which can only be had from the conversation.
 */
const DAYS_TO_TAKE_BACK = 30;

const hasChangesSince = (runIds: string[], time: string): boolean =>
  new AgentFileChangeStore().listRestorable(runIds).some(({ createdTime }) => createdTime >= time);

const idsOf = (rows: { id: string }[]): string[] => rows.map(({ id }) => id);

function daysAgo(days: number): string {
  const date = new Date();
  date.setDate(date.getDate() - days);
  return localTime(date);
}

/** Pinned and archived conversations don't count and are never deleted: the person wants to keep them. */
const isUnmarked = and(eq(AgentConversation.pinned, 0), eq(AgentConversation.archived, 0));

function countUnmarked(): number {
  const counted = agentDatabase().select({ rows: count() }).from(AgentConversation);
  return counted.where(isUnmarked).get()?.rows ?? 0;
}

/** The conversations in which nothing has happened for the longest time. */
function findOldestConversations(most: number): { id: string; lastMessageAt: string }[] {
  const { id, lastMessageAt, createdTime } = AgentConversation;
  return agentDatabase()
    .select({ id, lastMessageAt })
    .from(AgentConversation)
    .where(isUnmarked)
    .orderBy(asc(lastMessageAt), asc(createdTime))
    .limit(most)
    .all();
}

/** All runs of a conversation, or nothing when one of them is still to go on. */
function findIdleRuns(conversationId: string, active: ReadonlySet<string>): string[] | undefined {
  const { id, status } = AgentRun;
  const runs = agentDatabase()
    .select({ id, status })
    .from(AgentRun)
    .where(eq(AgentRun.conversationId, conversationId))
    .all();
  const ended: readonly string[] = AGENT_TERMINAL_STATUSES;
  const isIdle = runs.every((run) => ended.includes(run.status) && !active.has(run.id));
  return isIdle ? idsOf(runs) : undefined;
}

/** Gives the number of deleted rows. */
async function deleteRows(entity: Entity, ids: string[], atOnce: number): Promise<number> {
  const left = [...ids];
  let deleted = 0;
  await inSlices(() => {
    const some = left.splice(0, atOnce);
    if (some.length === 0) return false;
    deleted += withAgentTransaction((tx) => tx.delete(entity).where(inArray(entity.id, some)).run()).changes;
    return true;
  }, untilQuiet);
  return deleted;
}
