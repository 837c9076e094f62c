import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import type { Transaction } from '../database/open';
import type { Entity } from '../database/rows';
import { parentsFirst } from '../parents_first';
import type { SyncAction } from './queue';

/** How the records of one kind travel between a person's installations. */
export interface SyncedKind {
  /** Missing for what is no row of the database. */
  entity?: Entity;
  /** All that is saved, as a new account gets it. */
  list?(tx: Transaction): { id: string }[];
  /**
   * Makes a change from another installation here, through the same functions that the page's changes take,
   * told not to send it back. An action that is missing is passed over.
   */
  restore: Partial<Record<SyncAction, Restore>>;
  /** Runs once all changes of a sync are in place. */
  settle?(): void;
}

/** The value has come from one of our own programs; each function checks what it stores. */
type Restore = (id: string, value: never) => void;

/** For records that don't refer to each other. */
export const oldestFirst = (entity: Entity) => (tx: Transaction) =>
  tx.select().from(entity).orderBy(entity.updatedTime).all() as { id: string }[];

export const parentGroupsFirst = (groups: Entity & { parentId: SQLiteColumn }) => (tx: Transaction) => {
  const rows = tx.select().from(groups).all() as { id: string; parentId: string | null }[];
  return parentsFirst(
    rows,
    (group) => group.id,
    (group) => group.parentId,
    'cut rings',
  );
};
