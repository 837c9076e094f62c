import { eq } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { requireHandle } from '../../common/common';
import type { Transaction } from '../database/open';
import type { Entity } from '../database/rows';
import type { Places } from '../ordered_tree/places';
import { parentsFirst } from '../parents_first';
import type { SyncAction } from './queue';

/** How the records of one kind travel between a person's installations. */
export interface SyncedKind {
  /** Missing for what is no row of the database. */
  entity?: Entity;
  /** The ids of all that a new account gets, in the order in which it does. */
  list?(tx: Transaction): string[];
  /**
   * Makes a change from another installation here, through the same functions that the page's changes take,
   * told not to send it back. An action that is missing is passed over.
   */
  restore: Partial<Record<SyncAction, Restore>>;
  /** Missing for what nobody puts in order. */
  places?: Places;
  /** How one machine's record is known to be another's that was saved apart. Missing where that doesn't matter. */
  doubles?: {
    /** What both have in common, secrets included. */
    identity(record: never): unknown[];
    /** Whatever refers to the first record refers to the second one from now on. */
    replace?(id: string, by: string): void;
  };
  /** What a deletion from here has taken, if records have come that refer to it. */
  findDeleted?(id: string, deletion: never): object | undefined;
  /** Runs once all changes of a sync are in place. */
  settle?(): void;
}

/** The value has come from one of our own programs; each function checks what it stores. */
type Restore = (id: string, value: never) => void;

/** A reference that names nothing is written in several ways. */
export const namedId = (id: string | null | undefined) => (id && id !== '0' ? id : '');

/** Lets all rows that name one record in this column name another one. */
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

/** For records that don't refer to each other. */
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
