import { sql } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { Transaction } from '../database/open';
import type { Position } from './positions';

/**
 * The nodes below a group, in their order. `makeNode` gives the node for a position, or undefined if its
 * record is gone.
 */
export function buildTree<Node>(
  positions: Position[],
  makeNode: (position: Position, children: () => Node[]) => Node | undefined,
  parentId = '',
): Node[] {
  const byParent = new Map<string | null, Position[]>();
  for (const position of positions) {
    const siblings = byParent.get(position.parentId);
    if (siblings) siblings.push(position);
    else byParent.set(position.parentId, [position]);
  }
  const nodesOf = (id: string): Node[] =>
    (byParent.get(id) ?? []).flatMap(
      (position) => makeNode(position, () => nodesOf(position.entityId)) ?? [],
    );
  return nodesOf(parentId);
}

type GroupTable = SQLiteTable & { id: SQLiteColumn; parentId: SQLiteColumn };

/** A group and all groups below it. */
export function subtreeIds(tx: Transaction, groups: GroupTable, id: string): string[] {
  const rows = tx.all<{ id: string }>(sql`
    WITH RECURSIVE subtree (id) AS (
      SELECT ${id} UNION SELECT ${groups.id} FROM ${groups}, subtree WHERE ${groups.parentId} = subtree.id
    ) SELECT id FROM subtree`);
  return rows.map((row) => row.id);
}

/** Means "at the end" in a move. Other devices get it as it is. */
export const LAST_POSITION = Number.MAX_SAFE_INTEGER;

/**
 * Two devices may each have put one group below the other. Every device then opens the ring at the same
 * group, which goes to the top level. Gives the new parent of the moved group.
 */
export function openRing(
  tx: Transaction,
  groups: GroupTable,
  id: string,
  parentId: string | null | undefined,
  moveToTop: (group: string) => void,
): string | null | undefined {
  const [first] = ringOf(tx, groups, id, parentId ?? '').toSorted();
  if (first === id) return '';
  if (first !== undefined) moveToTop(first);
  return parentId;
}

/** The groups that would form a ring if the group went below this parent; usually there are none. */
function ringOf(tx: Transaction, groups: GroupTable, id: string, parentId: string): string[] {
  const below = subtreeIds(tx, groups, id);
  if (!below.includes(parentId)) return [];
  return below.filter((group) => subtreeIds(tx, groups, group).includes(parentId));
}

/** Throws if the group would end up below itself. */
export function requireOutside(tx: Transaction, groups: GroupTable, id: string, parentId: string): void {
  if (subtreeIds(tx, groups, id).includes(parentId)) throw new Refusal(say('GROUP_INTO_ITSELF'));
}
