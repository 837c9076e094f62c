import { eq } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { requireHandle } from '../../common/common';
import type { Transaction } from '../database/open';
import type { Entity } from '../database/rows';
import type { ListPositions } from '../ordered_tree/list_positions';
import { parentsFirst } from '../parents_first';
import type { SyncAction } from './queue';

/** How the records of one kind travel between a person's installations. */
export interface SyncedKind {
  /** Missing for settings, which aren't in the database. */
  entity?: Entity;
  /** The ids of all records, in the order in which a new account gets them. */
  list?(tx: Transaction): string[];
  /**
   * For each action, the function that makes a change from another installation here. These are the functions
   * that the page's changes use too, told not to send the change back. A missing action is skipped.
   */
  restore: Partial<Record<SyncAction, Restore>>;
  /** Missing for records that people don't put in order. */
  places?: ListPositions;
  /**
   * How to tell that two records, saved on two machines before they were synced, are the same. Missing where
   * doubles don't matter.
   */
  doubles?: {
    /** The values that must be equal in both records, secrets included. */
    identity(record: never): unknown[];
    /** Lets everything that refers to the first record refer to the second one. */
    replace?(id: string, by: string): void;
  };
  /** The record as it was before a deletion made here, if records that refer to it have arrived since. */
  findDeleted?(id: string, deletion: never): object | undefined;
  /** Runs after all changes of a sync are in place. */
  settle?(): void;
}

/**
 * The value comes from one of our own programs, so its type isn't checked here; each function checks what it
 * stores.
 */
type Restore = (id: string, value: never) => void;

/** The id in a reference, or an empty text. A reference to nothing is stored as null, '' or '0'. */
export const namedId = (id: string | null | undefined) => (id && id !== '0' ? id : '');

/** Changes all references to one record in this column into references to another one. */
export function refer<T extends Entity>(
  entity: T,
  column: SQLiteColumn,
  id: string,
  change: Partial<T['$inferInsert']>,
): void {
  requireHandle('dataSource')
    .update(entity)
    .set(change as never)
    .where(eq(column, id))
    .run();
}

/** Lists ids by age, for records that don't refer to each other. */
export const oldestFirst = (entity: Entity) => (tx: Transaction) => {
  const rows = tx.select({ id: entity.id }).from(entity).orderBy(entity.updatedTime).all();
  return rows.map(({ id }) => String(id));
};

export const parentGroupsFirst = (groups: Entity & { parentId: SQLiteColumn }) => (tx: Transaction) => {
  const rows = tx.select({ id: groups.id, parentId: groups.parentId }).from(groups).all();
  const ordered = parentsFirst(
    rows,
    (group) => group.id,
    (group) => group.parentId,
    'cut rings',
  );
  return ordered.map(({ id }) => String(id));
};
