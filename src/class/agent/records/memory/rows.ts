/** Reads and writes the memories, in the thread for long texts. */

import { and, asc, count, desc, eq, inArray, lte, ne, sql } from 'drizzle-orm';
import { say } from '../../../../common/say';
import { AgentMemory } from '../../../../entity/agent_memory';
import { MEMORY_STATUSES } from '../../../../rules/agent_memories';
import { findRow, saveRow, updateRow } from '../../../database/rows';
import { redactStoredText } from '../../policy/stored_redaction';
import { AgentRefusal } from '../../refusal';
import { boundedCount, countToSkip } from '../bounded_count';
import { agentDatabase, withAgentTransaction } from '../database';
import { isUpTo } from '../old_rows';
import { type AgentMemoryInput, normalizeMemory, oneOf, requireKind, requireScope } from './input';
import { normalizeText } from './terms';
import { type AgentMemoryRow, type AgentMemoryView, memoryView, storedTags } from './view';

/**
 * Task and answer together can take 11,800 characters, to which `say` adds its own words.
 * `normalizeMemory` refuses content above `MAX_MEMORY_CONTENT_CHARS` instead of cutting it, so
 * raising these limits can make `recordEpisode` throw.
 */
const MAX_TASK_CHARS = 4000;
const MAX_ANSWER_CHARS = 7800;
const EPISODE_DAYS = 180;
const DAY_MS = 24 * 60 * 60 * 1000;

export interface AgentMemoryListOptions {
  status?: unknown;
  scope?: unknown;
  terminalId?: unknown;
  kind?: unknown;
  offset?: unknown;
  limit?: unknown;
}

export interface AgentMemoryPage {
  items: AgentMemoryView[];
  total: number;
  offset: number;
  limit: number;
}

/** A run whose end is to be remembered. */
export interface EpisodeRun {
  id: string;
  task: string;
  terminalId: string;
}

export interface DetachedMemories {
  deletedEpisodic: number;
  detachedMemories: number;
}

/**
 * Also gives a memory that has expired; only a deleted or unknown one is refused.
 */
export function getMemory(id: string): AgentMemoryView {
  return memoryView(requireMemory(id));
}

/**
 * Adds a memory. If there is the same one already, that stays as it is. If the same one was deleted, it comes
 * back.
 */
export function addMemory(id: string, input: AgentMemoryInput): AgentMemoryView {
  const fields = normalizeMemory(input);
  // Comes before the search, so that a memory whose time is over isn't taken for an active one and
  // returned unchanged.
  expireMemories();
  const same = findSame(fields.fingerprint);
  if (same?.status === 'active') return memoryView(same);
  // An expired or deleted twin is overwritten under its old id, and the given `id` goes unused.
  // Callers have to go on with the id in the returned view.
  return save({ id: same?.id ?? id, ...fields });
}

export function updateMemory(id: string, input: AgentMemoryInput): AgentMemoryView {
  const memory = requireMemory(id);
  // A field passed as undefined would otherwise overwrite the stored value in the spread below.
  const given = Object.fromEntries(Object.entries(input).filter(([, value]) => value !== undefined));
  const { sourceRunId, source } = memory;
  // Later entries win: stored values, then the given ones, then the origin, which no update can
  // change. The tags are unpacked first, as they are stored as JSON text and `normalizeMemory`
  // wants an array. Since the status is worked out anew, a later expiry makes an expired memory
  // active again.
  const fields = normalizeMemory({
    ...memory,
    tags: storedTags(memory),
    ...given,
    kind: input.kind ?? memory.kind,
    scope: input.scope ?? memory.scope,
    sourceRunId,
    source,
  });
  // Unchanged words find the memory itself and new words find nothing; both pass. Another row with
  // the same fingerprint refuses the update, even if that row is marked as deleted.
  if ((findSame(fields.fingerprint)?.id ?? id) !== id)
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_MEMORY_TWICE'));
  return save({ id, ...fields });
}

/** Marks a memory as deleted. Adding the same words can still bring it back, until the upkeep removes it. */
export function deleteMemory(id: string): AgentMemoryView {
  // The row stays, but `requireMemory` no longer finds it, so deleting it a second time is
  // refused.
  return save({ ...requireMemory(id), status: 'deleted' });
}

export function listMemories(options: AgentMemoryListOptions = {}): AgentMemoryPage {
  const terminalId = normalizeText(options.terminalId);
  // Conditions that are undefined drop out of `and`. An empty status, scope or kind counts as not
  // given, and without a status only active memories are listed.
  const filter = and(
    eq(AgentMemory.status, oneOf(MEMORY_STATUSES, options.status || 'active', 'Agent 记忆状态不合法')),
    options.scope ? eq(AgentMemory.scope, requireScope(options.scope)) : undefined,
    terminalId ? eq(AgentMemory.terminalId, terminalId) : undefined,
    options.kind ? eq(AgentMemory.kind, requireKind(options.kind)) : undefined,
  );
  const offset = countToSkip(options.offset);
  const limit = boundedCount(options.limit, 50, 200);
  // Without this, memories whose time has passed would still be listed and counted as active.
  expireMemories();
  const database = agentDatabase();
  // The row number settles the order of memories with the same time, so that none is repeated or
  // skipped between two pages.
  const newestFirst = [desc(AgentMemory.updatedTime), desc(sql`${AgentMemory}.rowid`)];
  // The page is found first and then its texts, as sorting would take all texts along.
  const page = database
    .select({ id: AgentMemory.id })
    .from(AgentMemory)
    .where(filter)
    .orderBy(...newestFirst)
    .limit(limit)
    .offset(offset);
  // Sorted once more, because `IN` doesn't keep the order of the subquery.
  const items = database
    .select()
    .from(AgentMemory)
    .where(inArray(AgentMemory.id, page))
    .orderBy(...newestFirst)
    .all();
  const total = database.select({ total: count() }).from(AgentMemory).where(filter).get()?.total ?? 0;
  return { items: items.map(memoryView), total, offset, limit };
}

/** Remembers in short what a run did, unless it had no task or no answer. */
export function recordEpisode(id: string, run: EpisodeRun, answer: string): AgentMemoryView | undefined {
  // Secrets are taken out before the cut. A cut through the middle of one could leave a piece that
  // is no longer recognised.
  const task = redactStoredText(normalizeText(run.task)).slice(0, MAX_TASK_CHARS);
  const result = redactStoredText(normalizeText(answer)).slice(0, MAX_ANSWER_CHARS);
  if (!task || !result) return undefined;
  // If an active episode has the same scope, terminal and words, `addMemory` returns that one,
  // with the run and expiry it already had.
  return addMemory(id, {
    kind: 'episodic',
    scope: run.terminalId ? 'terminal' : 'global',
    terminalId: run.terminalId,
    content: say('AGENT_MEMORY_OF_RUN', { task, result }),
    tags: ['agent-run', 'episode'],
    sourceRunId: run.id,
    source: 'run_completed',
    confidence: 0.8,
    expiresAt: new Date(Date.now() + EPISODE_DAYS * DAY_MS).toISOString(),
  });
}

/** Marks the memories that have expired since the last time, and gives their number. */
export function expireMemories(): number {
  // An empty expiry sorts before every date, so without the `ne` condition memories without an end
  // would expire at once.
  const isDue = and(
    eq(AgentMemory.status, 'active'),
    ne(AgentMemory.expiresAt, ''),
    lte(AgentMemory.expiresAt, new Date().toISOString()),
  );
  const due = agentDatabase().select({ id: AgentMemory.id }).from(AgentMemory).where(isDue).all();
  // Each memory has its own transaction. If one fails, those before it stay marked, and the next
  // call finds the rest.
  for (const { id } of due) {
    withAgentTransaction((tx) => updateRow(tx, AgentMemory, id, { status: 'expired' }));
  }
  return due.length;
}

/** Removes deleted and expired memories for good, the oldest first. */
export function purgeMemories(changedUpTo: string, most: number): number {
  const { id, status, updatedTime } = AgentMemory;
  // Not run by itself: it becomes a subquery of the delete, so choosing and deleting are one
  // statement.
  const old = agentDatabase()
    .select({ id })
    .from(AgentMemory)
    .where(and(ne(status, 'active'), isUpTo(updatedTime, changedUpTo)))
    .orderBy(asc(updatedTime), asc(id))
    .limit(most);
  return withAgentTransaction((tx) => tx.delete(AgentMemory).where(inArray(id, old)).run().changes);
}

/** Forgets what deleted runs did. What was learnt from them stays, but no longer names its run. */
export function detachMemories(runIds: string[]): DetachedMemories {
  const counts = { deletedEpisodic: 0, detachedMemories: 0 };
  // Memories without a run have an empty `sourceRunId`. An empty id in the list would match them
  // all and delete the episodes among them.
  for (const runId of new Set(runIds.filter(Boolean))) {
    const { id, kind, sourceRunId } = AgentMemory;
    // Asks for no status, so expired and deleted memories are also detached and counted.
    const memories = agentDatabase()
      .select({ id, kind })
      .from(AgentMemory)
      .where(eq(sourceRunId, runId))
      .all();
    for (const memory of memories) {
      const isEpisode = memory.kind === 'episodic';
      withAgentTransaction((tx) => {
        if (isEpisode) tx.delete(AgentMemory).where(eq(id, memory.id)).run();
        else updateRow(tx, AgentMemory, memory.id, { sourceRunId: '' });
      });
      counts[isEpisode ? 'deletedEpisodic' : 'detachedMemories'] += 1;
    }
  }
  return counts;
}

/**
 * Expired memories pass, which is what lets `updateMemory` give them a new expiry.
 */
export function requireMemory(id: string): AgentMemoryRow {
  const memory = findRow(agentDatabase(), AgentMemory, id);
  if (!memory || memory.status === 'deleted')
    throw new AgentRefusal('AGENT_NOT_FOUND', say('AGENT_MEMORY_MISSING'));
  return memory;
}

/**
 * Looks at rows of every status; `addMemory` and `updateMemory` rely on this to notice deleted
 * twins.
 */
function findSame(fingerprint: string): AgentMemoryRow | undefined {
  return agentDatabase().select().from(AgentMemory).where(eq(AgentMemory.fingerprint, fingerprint)).get();
}

/**
 * Reads the row back within the same transaction, so the view shows what was stored, with its
 * times, and no other write can come between.
 */
function save({ id, ...fields }: Omit<AgentMemoryRow, 'createdTime' | 'updatedTime'>): AgentMemoryView {
  const memory = withAgentTransaction((tx) => {
    saveRow(tx, AgentMemory, { id, ...fields });
    return findRow(tx, AgentMemory, id) as AgentMemoryRow;
  });
  return memoryView(memory);
}
