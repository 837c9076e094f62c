/**
 * Lists of long texts: decrypting hundreds at once would hold up every terminal's keys, so each is decrypted when it is
 * read. Select `storedTexts(Entity)`, and pass each row through `readLater(Entity)`.
 */
import { getTableColumns, type SQL, sql } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { isEncryptedText } from '../../entity/encrypted';
import { readColumn } from './cipher';

const columnsOf = (entity: SQLiteTable) => Object.entries<SQLiteColumn>(getTableColumns(entity));

/** Within an expression a column gives what the file holds. */
export const storedTexts = (entity: SQLiteTable): Record<string, SQLiteColumn | SQL> =>
  Object.fromEntries(
    columnsOf(entity).map(([name, column]) => [name, isEncryptedText(column) ? sql`${column}` : column]),
  );

export function readLater<T extends SQLiteTable>(entity: T): (row: object) => T['$inferSelect'] {
  const names = columnsOf(entity).flatMap(([name, column]) => (isEncryptedText(column) ? name : []));
  return (row) => {
    const late = Object.entries(row).filter(([name]) => names.includes(name));
    const getters = late.map(([name, stored]) => [name, { enumerable: true, get: () => readColumn(stored) }]);
    return Object.defineProperties({ ...row }, Object.fromEntries(getters)) as T['$inferSelect'];
  };
}
