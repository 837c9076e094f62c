import { eq, type InferInsertModel } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { localTime } from '../../entity/base';
import type { Transaction } from './open';

type Entity = SQLiteTable & { id: SQLiteColumn; createdTime: SQLiteColumn; updatedTime: SQLiteColumn };
type Times = 'createdTime' | 'updatedTime';

/** Saves a new row with both its times. Plain statements leave the times alone, on purpose. */
export function insertRow<T extends Entity>(
  tx: Transaction,
  entity: T,
  row: Omit<InferInsertModel<T>, Times>,
): void {
  const now = localTime();
  tx.insert(entity)
    .values({ ...row, createdTime: now, updatedTime: now } as never)
    .run();
}

/** Changes the given fields of one row and its time of change. */
export function updateRow<T extends Entity>(
  tx: Transaction,
  entity: T,
  id: string,
  fields: Partial<Omit<InferInsertModel<T>, Times | 'id'>>,
): void {
  tx.update(entity)
    .set({ ...fields, updatedTime: localTime() } as never)
    .where(eq(entity.id, id))
    .run();
}
