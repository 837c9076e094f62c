/**
 * For lists of long encrypted texts. Decrypting hundreds at once would hold up the keys of every terminal, so
 * each text is decrypted when it is read. Select `storedTexts(Entity)`, and pass each row through
 * `readLater(Entity)`.
 */
import { getTableColumns, type SQL, sql } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { isEncryptedText } from '../../entity/encrypted';

type Columns = Record<string, SQLiteColumn>;

/** In an SQL expression, a column isn't decrypted. */
export const storedTexts = (
  entity: SQLiteTable,
  columns: Columns = getTableColumns(entity),
): Record<string, SQLiteColumn | SQL> =>
  Object.fromEntries(
    Object.entries(columns).map(([name, column]) => [
      name,
      isEncryptedText(column) ? sql`${column}` : column,
    ]),
  );

export function readLater<T extends SQLiteTable>(
  entity: T,
  columns: Columns = getTableColumns(entity),
): (row: object) => T['$inferSelect'] {
  const encrypted = Object.entries(columns).filter(([, column]) => isEncryptedText(column));
  return (row) => {
    const record: Record<string, unknown> = { ...row };
    for (const [name, column] of encrypted) {
      const stored = record[name];
      if (stored === '') continue;
      const get = () => column.mapFromDriverValue(stored);
      Object.defineProperty(record, name, { enumerable: true, get });
    }
    return record as T['$inferSelect'];
  };
}
