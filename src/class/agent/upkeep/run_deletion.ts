import { type AnyColumn, and, asc, eq, inArray, type SQL, sql } from 'drizzle-orm';
import { say } from '../../../common/say';
import { inSlices } from '../../../common/slices';
import { AgentConversation, AgentRun } from '../../../entity/agent_conversation';
import { AgentDraft } from '../../../entity/agent_draft';
import type { Transaction } from '../../database/open';
import { removeBackups } from '../machine/files/backups';
import { agentDatabase, eraseDeleted, untilQuiet, withAgentTransaction } from '../records/database';
import { workWithTexts } from '../records/long_texts';
import { DatabaseAgentMemoryStore } from '../records/memory/store';
import { type DeletedRunRows, RUN_DEPENDENTS } from '../records/run_dependents';
import { hasUnstoredEnd } from '../records/unstored_ends';
import { AgentRefusal } from '../refusal';
import { leaveServerCopies } from './server_copies';

const noRows = (): DeletedRunRows => ({
  runs: 0,
  events: 0,
  toolCalls: 0,
  approvals: 0,
  permissionGrants: 0,
  artifacts: 0,
  fileChanges: 0,
});

/** All ids go as one parameter, so there may be any number of them. */
const isOneOf = (column: AnyColumn, ids: string[]): SQL =>
  sql`${column} IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;

/** Unfinished runs, which the person has to stop before anything can delete them. */
const isUnfinished = inArray(AgentRun.status, ['created', 'running', 'waiting_approval']);

/** The ids of all runs of a conversation, in the order in which these were created. */
export function listAllConversationRunIds(conversationId: string): string[] {
  return runIdsOf(eq(AgentRun.conversationId, conversationId));
}

export function listUnfinishedRuns(conversationId: string): string[] {
  const ids = runIdsOf(and(eq(AgentRun.conversationId, conversationId), isUnfinished));
  return ids.filter((id) => !hasUnstoredEnd(id));
}

function runIdsOf(condition: SQL | undefined): string[] {
  return agentDatabase()
    .select({ id: AgentRun.id })
    .from(AgentRun)
    .where(condition)
    .orderBy(asc(sql`${AgentRun}.rowid`))
    .all()
    .map(({ id }) => id);
}

/**
 * Deletes ended runs. A run that continues one of them then goes on from its nearest ancestor that stays. The
 * runs go at once, together with what `alsoDelete` deletes. The records that belong to them go after that,
 * little by little.
 */
export async function deleteRunsCascade(runIds: string[], alsoDelete?: () => void): Promise<DeletedRunRows> {
  const ids = [...new Set(runIds)].filter(Boolean);
  const deleted = noRows();
  withAgentTransaction((tx) => {
    if (runIdsOf(and(isOneOf(AgentRun.id, ids), isUnfinished)).length > 0)
      throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_STOP_BEFORE_DELETING'));
    relinkParentRuns(tx, ids);
    deleted.runs = tx.delete(AgentRun).where(isOneOf(AgentRun.id, ids)).run().changes;
    alsoDelete?.();
  });
  await deleteDependents(ids, deleted);
  return deleted;
}

export function deleteConversationRow(conversationId: string): void {
  withAgentTransaction((tx) => {
    tx.delete(AgentConversation).where(eq(AgentConversation.id, conversationId)).run();
    tx.delete(AgentDraft).where(eq(AgentDraft.id, conversationId)).run();
  });
}

/**
 * Deletes records of runs that are gone, which are left when the program ended in the middle of a deletion.
 */
export async function deleteLeftRows(): Promise<DeletedRunRows> {
  const deleted = noRows();
  const runIds = await workWithTexts('findDeletedRuns');
  await deleteDependents(runIds, deleted);
  await new DatabaseAgentMemoryStore().detachDeletedRuns(runIds);
  return deleted;
}

async function deleteDependents(runIds: string[], deleted: DeletedRunRows): Promise<void> {
  leaveServerCopies(runIds);
  await removeBackups(runIds);
  const left = runIds.flatMap((runId) => RUN_DEPENDENTS.map((dependents) => ({ runId, ...dependents })));
  await inSlices(() => {
    const next = left.at(-1);
    if (!next) return false;
    const { runId, name, entity, atOnce } = next;
    const rows = sql`SELECT rowid FROM ${entity} WHERE ${entity.runId} = ${runId} LIMIT ${atOnce}`;
    const { changes } = withAgentTransaction((tx) => tx.delete(entity).where(sql`rowid IN (${rows})`).run());
    deleted[name] += changes;
    if (changes < atOnce) left.pop();
    return true;
  }, untilQuiet);
  await eraseDeleted();
}

/** A conversation is read back from run to run, and a missing run would end it. */
function relinkParentRuns(tx: Transaction, ids: string[]): void {
  const deleted = new Set(ids);
  const children = tx
    .select({ id: AgentRun.id, parent: AgentRun.parentRunId })
    .from(AgentRun)
    .where(isOneOf(AgentRun.parentRunId, ids))
    .all();
  const parents = new Map(children.map(({ id, parent }) => [id, parent]));
  for (const { id, parent } of children.filter((child) => !deleted.has(child.id))) {
    const passed = new Set<string>();
    let ancestor = parent;
    while (deleted.has(ancestor) && !passed.has(ancestor)) {
      passed.add(ancestor);
      ancestor = parents.get(ancestor) ?? findParent(tx, ancestor);
    }
    // Deleted runs that continue each other have no ancestor that stays.
    const parentRunId = deleted.has(ancestor) ? '' : ancestor;
    tx.update(AgentRun).set({ parentRunId }).where(eq(AgentRun.id, id)).run();
  }
  tx.update(AgentRun).set({ retryOfRunId: '' }).where(isOneOf(AgentRun.retryOfRunId, ids)).run();
}

function findParent(tx: Transaction, id: string): string {
  return (
    tx.select({ parent: AgentRun.parentRunId }).from(AgentRun).where(eq(AgentRun.id, id)).get()?.parent ?? ''
  );
}
