/**
 * The full-text index of the memories. It only helps to find them: whatever happens to it, they are stored, and found
 * by their first words. Each entry has the row number of its memory, since no other column can be looked up.
 */
import { type SQL, sql } from 'drizzle-orm';
import { messageOf } from '../../../../common/errors';
import { AgentMemory } from '../../../../entity/agent_memory';
import { agentDatabase, withAgentTransaction } from '../database';
import { buildAgentMemoryMatchQuery, buildAgentMemorySearchText } from './terms';
import { type AgentMemoryRow, storedTags } from './view';

const INDEX = sql.identifier('agent_memories_fts');
/** An index of another form belongs to an earlier version. */
const FORM = ['using fts5', 'memory_id unindexed', 'search_text'];

/** Other writers wait while the entries of so many memories are put right: some milliseconds. */
const CHECKED_AT_ONCE = 10;

/** Why the index of a database can't be used; empty while it works. */
const failures = new WeakMap<object, string>();

export interface MemoryIndexReport {
  available: boolean;
  error: string;
}

export function memoryIndexReport(): MemoryIndexReport {
  const available = isIndexReady();
  return { available, error: failures.get(agentDatabase()) ?? '' };
}

/**
 * Belongs after the transaction that changes the memory, and not into it: a damaged index says so only at the end of
 * a transaction, and would take the memory along.
 */
export function updateIndexEntry(memory: AgentMemoryRow): void {
  const text = memory.status === 'active' ? searchTextOf(memory) : undefined;
  useIndex(() => replaceEntries([{ id: memory.id, text }]));
}

/** Before the memory itself is deleted. */
export function removeIndexEntry(id: string): void {
  useIndex(() => replaceEntries([{ id }]));
}

/** The row numbers, from the given one on, of the memories that hold any word of the text. */
export function findInIndex(text: string, from: number): Set<number> {
  const query = buildAgentMemoryMatchQuery(text);
  if (!query) return new Set();
  // As a real number, which is what it would be given as, it would be no bound for the index.
  const find = sql`SELECT rowid FROM ${INDEX} WHERE ${INDEX} MATCH ${query} AND rowid >= CAST(${from} AS INTEGER)`;
  return new Set(useIndex(() => agentDatabase().values<[number]>(find).flat()));
}

/**
 * Puts right what is missing or wrong for the next memories after a row number, and gives the number to go on from;
 * undefined at the end, and without an index.
 */
export function checkMemoryIndex(after: number): number | undefined {
  return useIndex(() => {
    const checked = agentDatabase().all<CheckedMemory>(
      sql`SELECT memory.rowid, memory.id, content, tags, status, memory_id AS indexedId, search_text AS indexedText
          FROM ${AgentMemory} AS memory LEFT JOIN ${INDEX} AS entry ON entry.rowid = memory.rowid
          WHERE memory.rowid > ${after} ORDER BY memory.rowid LIMIT ${CHECKED_AT_ONCE}`,
    );
    const wrong = checked
      .map((memory) => ({ ...memory, text: memory.status === 'active' ? searchTextOf(memory) : undefined }))
      .filter(({ id, text, indexedId, indexedText }) =>
        text === undefined ? indexedText !== null : text !== indexedText || id !== indexedId,
      );
    if (wrong.length > 0) replaceEntries(wrong);
    if (checked.length === 0) removeLostEntries();
    return checked.at(-1)?.rowid;
  });
}

interface CheckedMemory extends Pick<AgentMemoryRow, 'id' | 'content' | 'tags' | 'status'> {
  rowid: number;
  indexedId: string | null;
  indexedText: string | null;
}

/** Begins anew after a failure. */
export function resetMemoryIndex(): void {
  failures.delete(agentDatabase());
  dropIndex();
}

function searchTextOf(memory: Pick<AgentMemoryRow, 'content' | 'tags'>): string {
  return buildAgentMemorySearchText(memory.content, storedTags(memory));
}

const rowOf = (id: string): SQL => sql`SELECT rowid FROM ${AgentMemory} WHERE ${AgentMemory.id} = ${id}`;

/** Those without a text go. */
function replaceEntries(entries: { id: string; text?: string | undefined }[]): void {
  withAgentTransaction((tx) => {
    for (const { id, text } of entries) {
      tx.run(sql`DELETE FROM ${INDEX} WHERE rowid = (${rowOf(id)})`);
      if (text === undefined) continue;
      tx.run(
        sql`INSERT INTO ${INDEX} (rowid, memory_id, search_text) VALUES ((${rowOf(id)}), ${id}, ${text})`,
      );
    }
  });
}

/** Of memories that somebody has deleted without it. */
function removeLostEntries(): void {
  const lost = sql`FROM ${INDEX} WHERE rowid NOT IN (SELECT rowid FROM ${AgentMemory})`;
  if (agentDatabase().values(sql`SELECT rowid ${lost} LIMIT 1`).length === 0) return;
  withAgentTransaction((tx) => tx.run(sql`DELETE ${lost}`));
}

function isIndexReady(): boolean {
  const database = agentDatabase();
  if (!failures.has(database)) {
    failures.set(database, '');
    useIndex(createIndex);
  }
  return failures.get(database) === '';
}

/** Undefined without an index. After a failure nobody tries again before the next start. */
function useIndex<T>(work: () => T): T | undefined {
  if (!isIndexReady()) return undefined;
  try {
    return work();
  } catch (error) {
    // Around the database's own words stands the whole statement.
    failures.set(agentDatabase(), messageOf(error instanceof Error ? (error.cause ?? error) : error));
    dropIndex();
    return undefined;
  }
}

function createIndex(): void {
  const definition = sql`SELECT lower(sql) FROM sqlite_master WHERE type = 'table' AND name = 'agent_memories_fts'`;
  const [found] = agentDatabase().values<[string]>(definition).flat();
  if (found && !FORM.every((part) => found.includes(part))) agentDatabase().run(sql`DROP TABLE ${INDEX}`);
  agentDatabase().run(
    sql`CREATE VIRTUAL TABLE IF NOT EXISTS ${INDEX} USING fts5(memory_id UNINDEXED, search_text, tokenize = 'unicode61')`,
  );
}

/** The next start makes a new one, since nobody knows what is wrong with this. */
function dropIndex(): void {
  try {
    agentDatabase().run(sql`DROP TABLE IF EXISTS ${INDEX}`);
  } catch {
    // Where the program has no full-text search there is nothing to drop either.
  }
}
