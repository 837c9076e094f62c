/** The arguments of the queries, as a model writes them: each is wholly right, or refused. */
import { isPlainRecord } from '../../../../rules/records';
import { LocalAgentContextError } from '../../policy/local_errors';

export type Fields = Readonly<Record<string, unknown>>;

/** A getter is refused unread: it could answer otherwise the next time. */
export function readFields(request: unknown, allowed: readonly string[]): Fields {
  if (!isPlainRecord(request)) throw invalidInput();
  const fields = Reflect.ownKeys(request).map((key) => {
    const member = Object.getOwnPropertyDescriptor(request, key);
    const isAllowed = typeof key === 'string' && allowed.includes(key);
    if (!isAllowed || !member?.enumerable || !('value' in member)) throw invalidInput();
    return [key, member.value];
  });
  return Object.fromEntries(fields);
}

export function requireInteger(value: unknown, least: number, most: number): number {
  if (!Number.isSafeInteger(value) || Number(value) < least || Number(value) > most) throw invalidInput();
  return Number(value);
}

export const invalidInput = () => new LocalAgentContextError('LOCAL_AGENT_INVALID_INPUT');

export const PAGE_FIELDS = ['offset', 'limit'];
const MAX_OFFSET = 10_000;
const MAX_LIMIT = 100;
const USUAL_LIMIT = 50;

export interface PageRequest {
  offset: number;
  limit: number;
}

export function requirePage({ offset = 0, limit = USUAL_LIMIT }: Fields): PageRequest {
  return { offset: requireInteger(offset, 0, MAX_OFFSET), limit: requireInteger(limit, 1, MAX_LIMIT) };
}

export function pageOf<T>(rows: readonly T[], { offset, limit }: PageRequest) {
  const items = rows.slice(offset, offset + limit);
  const next = offset + items.length;
  return {
    items,
    offset,
    limit,
    total: rows.length,
    nextOffset: next < rows.length ? next : null,
    /** Only what the person's account may see. */
    visibility: 'accessible',
    /** Each page is read anew. */
    snapshot: 'current_query',
  };
}
