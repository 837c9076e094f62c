import { type Fields, requireInteger } from '../calls/request';

export const PAGE_FIELDS = ['offset', 'limit'];
const MAX_OFFSET = 10_000;
const MAX_LIMIT = 100;
const USUAL_LIMIT = 50;

interface PageRequest {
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
    /** The rows are only those that the person's account may see. */
    visibility: 'accessible',
    /** Each page is read anew, so rows may change between pages. */
    snapshot: 'current_query',
  };
}
