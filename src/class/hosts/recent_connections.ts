/** The last connections of this device, the newest first. Both scopes share one list, whose order decides. */

import { isRecentTargetId, MAX_RECENT_CONNECTIONS, type RecentScope } from '../../rules/recent_connections';
import { isPlainRecord } from '../../rules/records';
import type { JsonStore } from '../storage/json_store';

export interface RecentConnection {
  scope: RecentScope;
  /** The id of the saved record. */
  targetId: string;
  /** Only shown; it never decides the order. */
  connectedAt: number;
}

type DeviceStore = Pick<JsonStore, 'get' | 'set'>;

export function listRecentConnectionIds(store: DeviceStore, scope: RecentScope): string[] {
  return idsOf(readRecords(store), scope);
}

/** Gives false if the target already is the newest, with exactly this time. */
export function recordRecentConnection(
  store: DeviceStore,
  scope: RecentScope,
  targetId: string,
  connectedAt = Date.now(),
): boolean {
  const record = { scope, targetId, connectedAt };
  if (!isRecentConnectionRecord(record)) return false;
  const records = readRecords(store);
  const newest = records.find((one) => one.scope === scope);
  if (newest?.targetId === targetId && newest.connectedAt === connectedAt) return false;
  writeRecords(store, [record, ...records]);
  return true;
}

/** Gives false if none of the targets was in the list. */
export function removeRecentConnections(
  store: DeviceStore,
  scope: RecentScope,
  targetIds: string[],
): boolean {
  const removed = new Set(targetIds);
  const records = readRecords(store);
  const kept = records.filter((one) => one.scope !== scope || !removed.has(one.targetId));
  if (kept.length === records.length) return false;
  writeRecords(store, kept);
  return true;
}

export function removeRecentConnection(store: DeviceStore, scope: RecentScope, targetId: string): boolean {
  return removeRecentConnections(store, scope, [targetId]);
}

/** Adds an earlier version's list at the end, as far as there is room. */
export function migrateRecentConnections(
  store: DeviceStore,
  scope: RecentScope,
  targetIdsNewestFirst: string[],
  connectedAt = Date.now(),
): { ids: string[]; changed: boolean } {
  const records = readRecords(store);
  const present = records.filter((one) => one.scope === scope);
  const known = new Set(present.map((one) => one.targetId));
  const added = [...new Set(targetIdsNewestFirst.filter(isRecentTargetId))]
    .slice(0, MAX_RECENT_CONNECTIONS)
    .filter((id) => !known.has(id))
    .slice(0, MAX_RECENT_CONNECTIONS - present.length)
    .map((targetId) => ({ scope, targetId, connectedAt }))
    .filter(isRecentConnectionRecord);
  if (added.length === 0) return { ids: idsOf(records, scope), changed: false };
  const next = [...present, ...added, ...records.filter((one) => one.scope !== scope)];
  writeRecords(store, next);
  return { ids: idsOf(next, scope), changed: true };
}

export const isRecentScope = (value: unknown): value is RecentScope =>
  value === 'terminal' || value === 'ftp';

function isRecentConnectionRecord(value: unknown): value is RecentConnection {
  return (
    isPlainRecord(value) &&
    isRecentScope(value.scope) &&
    isRecentTargetId(value.targetId) &&
    Number.isFinite(value.connectedAt) &&
    Number(value.connectedAt) >= 0
  );
}

const idsOf = (records: RecentConnection[], scope: RecentScope) =>
  records.filter((one) => one.scope === scope).map((one) => one.targetId);

const readRecords = (store: DeviceStore) => normalizeRecords(store.get('recentConnections'));

const writeRecords = (store: DeviceStore, records: RecentConnection[]) =>
  store.set('recentConnections', normalizeRecords(records));

/** Keeps the first record of each target, and the newest ones of each scope. Damaged records are dropped. */
function normalizeRecords(value: unknown): RecentConnection[] {
  const kept: RecentConnection[] = [];
  for (const record of Array.isArray(value) ? value.filter(isRecentConnectionRecord) : []) {
    const ids = idsOf(kept, record.scope);
    if (ids.length === MAX_RECENT_CONNECTIONS || ids.includes(record.targetId)) continue;
    kept.push(record);
  }
  return kept;
}
