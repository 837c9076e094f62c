/*
 * Keeps the order of a tree in one table, where a row holds an entry's type, id, parent and number
 * among its siblings. A change looks up a row or the highest number in a group, then shifts part
 * of a group by one to open or close a gap. Moves and removals take a row read earlier and rely on
 * its parent and number, so it must be fresh. One change takes several statements, which belong in
 * one transaction.
 */
import { and, eq, getTableName, gt, gte, inArray, max, ne, or, type SQL, sql } from 'drizzle-orm';
import { newId } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { positionTable } from '../../entity/positions';
import { madeOnce } from '../database/made_once';
import type { Transaction } from '../database/open';
import { insertRow, updateRow } from '../database/rows';

type PositionTable = ReturnType<typeof positionTable<string>>;
export type Position = PositionTable['$inferSelect'];

/**
 * The positions in one tree. After every change, the entries below each parent are numbered from 1 without
 * gaps.
 */
export class Positions {
  constructor(private readonly table: PositionTable) {}

  /**
   * Sorted by number alone, so entries of different parents are mixed, while those of one parent
   * follow each other in order.
   */
  all(tx: Transaction): Position[] {
    return tx.select().from(this.table).orderBy(this.table.sort).all();
  }

  get(tx: Transaction, type: string, entityId: string): Position {
    const position = this.find(tx, type, entityId);
    if (!position) throw new Refusal(say('POSITION_GONE'));
    return position;
  }

  /** Puts a record at the end of its group, unless it is in that group already. */
  settle(tx: Transaction, type: string, entityId: string, parentId: string): void {
    const position = this.find(tx, type, entityId);
    if (position?.parentId === parentId) return;
    const last = this.last(tx, parentId) + 1;
    if (position) this.move(tx, position, parentId, last);
    else insertRow(tx, this.table, { id: newId(), type, entityId, parentId, sort: last });
  }

  /**
   * Moves an entry as near to the wanted place as possible. Gives its new place, or undefined if it hasn't
   * moved.
   */
  move(tx: Transaction, position: Position, parentId: string, wanted: number): number | undefined {
    const staysInGroup = position.parentId === parentId;
    // An entry that stays adds no place to its group; one that arrives adds one. With three
    // entries there, the last place is 3 or 4.
    const last = this.last(tx, parentId) + (staysInGroup ? 0 : 1);
    const sort = Math.min(Math.max(wanted, 1), last);
    if (staysInGroup && sort === position.sort) return undefined;
    // The old gap closes before the new one opens, as `sort` counts places without the entry.
    // Moving B to 3 in A1 B2 C3 D4 gives C2 D3, then D4, and B takes 3.
    this.closeGap(tx, position);
    this.shift(tx, parentId, and(gte(this.table.sort, sort), ne(this.table.id, position.id)), 1);
    updateRow(tx, this.table, position.id, { parentId, sort });
    return sort;
  }

  remove(tx: Transaction, position: Position): void {
    tx.delete(this.table).where(eq(this.table.id, position.id)).run();
    this.closeGap(tx, position);
  }

  /** Removes everything in these groups, and the groups themselves. */
  removeGroups(tx: Transaction, top: Position, groupIds: string[]): void {
    const { parentId, entityId, type } = this.table;
    const isGroup = and(eq(type, 'group'), inArray(entityId, groupIds));
    tx.delete(this.table)
      .where(or(inArray(parentId, groupIds), isGroup))
      .run();
    // Only the siblings of `top` need new numbers, since the lists further down are gone, provided
    // that `groupIds` names the whole subtree.
    this.closeGap(tx, top);
  }

  private find(tx: Transaction, type: string, entityId: string): Position | undefined {
    const { table } = this;
    const find = madeOnce(tx, `place in ${getTableName(table)}`, () =>
      tx
        .select()
        .from(table)
        .where(and(eq(table.type, sql.placeholder('type')), eq(table.entityId, sql.placeholder('entityId'))))
        .prepare(),
    );
    return find.get({ type, entityId });
  }

  private last(tx: Transaction, parentId: string): number {
    const { table } = this;
    const find = madeOnce(tx, `last place in ${getTableName(table)}`, () =>
      tx
        .select({ sort: max(table.sort) })
        .from(table)
        .where(eq(table.parentId, sql.placeholder('parentId')))
        .prepare(),
    );
    // The maximum of an empty group is null, which counts as 0, so its first entry gets 1.
    return find.get({ parentId })?.sort ?? 0;
  }

  private closeGap(tx: Transaction, { parentId, sort }: Position): void {
    this.shift(tx, parentId ?? '', gt(this.table.sort, sort), -1);
  }

  private shift(tx: Transaction, parentId: string, which: SQL | undefined, by: number): void {
    const { table } = this;
    tx.update(table)
      .set({ sort: sql`${table.sort} + ${by}` })
      .where(and(eq(table.parentId, parentId), which))
      .run();
  }
}
