import { and, desc, eq, inArray, or, type SQL, sql } from 'drizzle-orm';
import { AgentMemory } from '../../../../entity/agent_memory';
import type { AgentMemoryKind, AgentMemoryScope } from '../../../../rules/agent_memories';
import { AgentRefusal } from '../../refusal';
import { boundedCount } from '../bounded_count';
import { agentDatabase } from '../database';
import { requireKind, requireScope } from './input';
import { expireMemories, requireMemory } from './rows';
import { agentMemorySearchTerms, firstTerms, holdsAnyTerm, normalizeText } from './terms';
import { type AgentMemoryRow, type FoundAgentMemory, memoryView, storedTags } from './view';

const MAX_QUERY_CHARS = 20_000;
/** So many of the newest memories are searched. Older ones are mostly out of date. */
const MAX_CANDIDATES = 300;
/** After so long a memory has lost about two thirds of what its age can add. */
const FADES_IN_MS = 90 * 24 * 60 * 60 * 1000;

/** What each sign of a good memory adds to its score; together they make 1. */
const WEIGHT = { words: 0.55, anyWord: 0.2, confidence: 0.15, recency: 0.08, sameHost: 0.02 };

export interface AgentMemorySearchOptions {
  query: unknown;
  scope?: unknown;
  terminalId?: unknown;
  kinds?: unknown[];
  limit?: unknown;
}

/** Finds memories for a query, the best first. A memory that has no word in common with it is never found. */
export function searchMemories(options: AgentMemorySearchOptions): FoundAgentMemory[] {
  const query = normalizeText(options.query);
  if (!query) return [];
  if (query.length > MAX_QUERY_CHARS) throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 记忆搜索内容过长');
  const terminalId = normalizeText(options.terminalId);
  const scope = options.scope ? requireScope(options.scope) : undefined;
  const kinds = (options.kinds ?? []).map(requireKind);
  const limit = boundedCount(options.limit, 8, 50);
  expireMemories();

  const terms = agentMemorySearchTerms(query);
  const found: { id: string; score: number; updatedTime: string }[] = [];
  // The texts are read one after the other: hundreds of long ones at once would be moved about in memory
  // again and again.
  for (const id of newestIds(placeOf(scope, terminalId), kinds)) {
    const memory = requireMemory(id);
    const text = textOf(memory);
    const words = wordsInCommon(terms, text);
    if (words === 0 && !holdsAnyTerm(text, terms)) continue;
    const score =
      WEIGHT.words * words +
      WEIGHT.anyWord +
      WEIGHT.confidence * memory.confidence +
      WEIGHT.recency * recencyOf(memory) +
      (terminalId && memory.scope === 'terminal' ? WEIGHT.sameHost : 0);
    found.push({ id, score, updatedTime: memory.updatedTime });
  }
  return found
    .sort((a, b) => b.score - a.score || b.updatedTime.localeCompare(a.updatedTime))
    .slice(0, limit)
    .map(({ id, score }) => ({ ...memoryView(requireMemory(id)), score }));
}

/** A memory of one host is only found for that host. */
function placeOf(scope: AgentMemoryScope | undefined, terminalId: string): SQL | undefined {
  const global = and(eq(AgentMemory.scope, 'global'), eq(AgentMemory.terminalId, ''));
  const ofHost = and(
    eq(AgentMemory.scope, 'terminal'),
    terminalId ? eq(AgentMemory.terminalId, terminalId) : undefined,
  );
  if (scope) return scope === 'global' ? global : ofHost;
  return terminalId ? or(global, ofHost) : global;
}

function newestIds(place: SQL | undefined, kinds: AgentMemoryKind[]): string[] {
  const isKind = kinds.length > 0 ? inArray(AgentMemory.kind, kinds) : undefined;
  const newest = agentDatabase()
    .select({ id: AgentMemory.id })
    .from(AgentMemory)
    .where(and(eq(AgentMemory.status, 'active'), place, isKind))
    .orderBy(desc(AgentMemory.updatedTime), desc(sql`rowid`))
    .limit(MAX_CANDIDATES);
  return newest.all().map(({ id }) => id);
}

const textOf = (memory: AgentMemoryRow): string => `${memory.content}\n${storedTags(memory).join(' ')}`;

/** How many of the terms the text begins with, too, as a part of all terms. */
function wordsInCommon(terms: string[], text: string): number {
  if (terms.length === 0) return 0;
  const own = firstTerms(text);
  return terms.filter((term) => own.has(term)).length / terms.length;
}

function recencyOf({ createdTime }: AgentMemoryRow): number {
  const created = Date.parse(createdTime.replace(' ', 'T')) || 0;
  return Math.exp(-Math.max(Date.now() - created, 0) / FADES_IN_MS);
}
