import { and, eq, inArray, notInArray, sql } from 'drizzle-orm';
import { TermGroup, TermGroupClosure } from '../../entity/term_group';
import type { Transaction } from '../database/open';
import { requireOutside } from '../ordered_tree/tree';

/** The ids of a group and of all groups below it. */
export function subtreeIds(tx: Transaction, id: string): string[] {
  const { ancestorId, descendantId } = TermGroupClosure;
  const pairs = tx.select({ id: descendantId }).from(TermGroupClosure).where(eq(ancestorId, id));
  return pairs.all().map((pair) => pair.id);
}

/**
 * Puts a group, with everything below it, under a parent or at the top level. This is the only function that
 * sets a parent, so the tree can't become a ring, whose hosts would be in no list.
 */
export function hangGroup(tx: Transaction, id: string, parentId: string | null): void {
  if (parentId !== null) requireOutside(tx, TermGroup, id, parentId);
  const { ancestorId, descendantId } = TermGroupClosure;
  tx.insert(TermGroupClosure).values({ ancestorId: id, descendantId: id }).onConflictDoNothing().run();
  const subtree = subtreeIds(tx, id);
  tx.update(TermGroup).set({ parentId }).where(eq(TermGroup.id, id)).run();
  tx.delete(TermGroupClosure)
    .where(and(inArray(descendantId, subtree), notInArray(ancestorId, subtree)))
    .run();
  if (parentId === null) return;
  tx.run(sql`
    INSERT INTO ${TermGroupClosure} (id_ancestor, id_descendant)
    SELECT above.id_ancestor, below.id_descendant
    FROM ${TermGroupClosure} AS above, ${TermGroupClosure} AS below
    WHERE above.id_descendant = ${parentId} AND below.id_ancestor = ${id}`);
}
