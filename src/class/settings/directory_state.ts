/** The folder that a file browser last showed for each saved host or site. It is kept on this device only. */
import { isPlainRecord } from '../../rules/records';
import type { JsonStore } from '../storage/json_store';

export type DirectoryScope = 'sftp' | 'ftp' | 'local';

export interface DirectoryRecord {
  scope: DirectoryScope;
  /** The id of the saved record that the folder belongs to, never that of a session. */
  targetId: string;
  path: string;
  visitedAt: number;
}

/** Above this number the oldest records are dropped. Nobody misses the folder of a host from so long ago. */
export const MAX_DIRECTORY_STATE_RECORDS = 500;

type DirectoryIndex = Map<string, DirectoryRecord>;

/** An index of each store's list, since the folder is looked up whenever a file browser opens. */
const indexes = new WeakMap<JsonStore, DirectoryIndex>();

export function getLastDirectory(store: JsonStore, scope: DirectoryScope, targetId: string): string | null {
  return directoryIndex(store).get(directoryKey(scope, targetId))?.path ?? null;
}

/** Gives false if there was nothing to write. */
export function rememberDirectory(
  store: JsonStore,
  scope: DirectoryScope,
  targetId: string,
  path: string,
  visitedAt = Date.now(),
): boolean {
  const record = { scope, targetId, path, visitedAt };
  if (!isDirectoryRecord(record)) return false;
  const key = directoryKey(scope, targetId);
  const index = directoryIndex(store);
  if (index.get(key)?.path === path) return false;
  writeDirectories(store, new Map(index).set(key, record));
  return true;
}

/** Gives false if no folder was stored for any of the targets. */
export function forgetDirectories(store: JsonStore, scope: DirectoryScope, targetIds: string[]): boolean {
  const index = new Map(directoryIndex(store));
  const removed = targetIds.filter((id) => index.delete(directoryKey(scope, id)));
  if (removed.length > 0) writeDirectories(store, index);
  return removed.length > 0;
}

export function forgetDirectory(store: JsonStore, scope: DirectoryScope, targetId: string): boolean {
  return forgetDirectories(store, scope, [targetId]);
}

function directoryIndex(store: JsonStore): DirectoryIndex {
  let index = indexes.get(store);
  if (!index) {
    const stored = store.get('directories');
    index = indexDirectories(Array.isArray(stored) ? stored.filter(isDirectoryRecord) : []);
    indexes.set(store, index);
  }
  return index;
}

/** The index is only replaced after the write, so that it stays right if that fails. */
function writeDirectories(store: JsonStore, index: DirectoryIndex): void {
  const newest = [...index.values()].sort((a, b) => b.visitedAt - a.visitedAt);
  const kept = newest.slice(0, MAX_DIRECTORY_STATE_RECORDS);
  store.set('directories', kept);
  indexes.set(store, indexDirectories(kept));
}

function indexDirectories(records: DirectoryRecord[]): DirectoryIndex {
  const index: DirectoryIndex = new Map();
  for (const record of records) {
    const key = directoryKey(record.scope, record.targetId);
    const present = index.get(key);
    if (!present || record.visitedAt > present.visitedAt) index.set(key, record);
  }
  return index;
}

const directoryKey = (scope: string, targetId: string) => `${scope}\0${targetId}`;

function isDirectoryRecord(value: unknown): value is DirectoryRecord {
  if (!isPlainRecord(value)) return false;
  const { scope, targetId, path, visitedAt } = value;
  return (
    (scope === 'sftp' || scope === 'ftp' || scope === 'local') &&
    typeof targetId === 'string' &&
    targetId !== '' &&
    typeof path === 'string' &&
    path !== '' &&
    Number.isFinite(visitedAt)
  );
}
