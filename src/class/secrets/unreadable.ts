import { eq, getTableColumns, getTableName, sql } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { isEncryptedText } from '../../entity/encrypted';
import { madeOnce } from '../database/made_once';
import type { Transaction } from '../database/open';
import { decryptSecret, isEncrypted } from './cipher';

/**
 * The fields of a row whose secrets can't be decrypted. They read as empty, but may become readable again
 * with the right key or a copy of the file. So they must not be taken for empty when the row is saved or
 * sent.
 */
export function unreadableFields(
  tx: Transaction,
  entity: SQLiteTable & { id: SQLiteColumn },
  id: string,
): string[] {
  const find = madeOnce(tx, `stored secrets of ${getTableName(entity)}`, () => {
    const encrypted = Object.entries(getTableColumns(entity)).filter(([, column]) => isEncryptedText(column));
    // In an SQL expression, a column isn't decrypted.
    const stored = encrypted.map(([name, column]) => [name, sql<string>`${column}`] as const);
    return tx
      .select({ id: entity.id, ...Object.fromEntries(stored) })
      .from(entity)
      .where(eq(entity.id, sql.placeholder('id')))
      .prepare();
  });
  return Object.entries(find.get({ id }) ?? {}).flatMap(([name, stored]) =>
    isEncrypted(stored) && decryptSecret(stored) === null ? name : [],
  );
}
