import type { Database } from 'better-sqlite3';
import { getTableConfig, type SQLiteTable } from 'drizzle-orm/sqlite-core';
import { isEncryptedText } from '../../entity/encrypted';
import { isOutdated, renewSecret } from './cipher';

/** Every column of these tables that is encrypted, by the names in the file. */
export const encryptedColumns = (entities: SQLiteTable[]): { table: string; column: string }[] =>
  entities.flatMap((entity) => {
    const { name, columns } = getTableConfig(entity);
    return columns.filter(isEncryptedText).map((column) => ({ table: name, column: column.name }));
  });

/** Writes everything anew that has another key, or was saved before its column was encrypted. Belongs in a transaction. */
export function renewColumns(client: Database, entities: SQLiteTable[]): void {
  client.function('is_outdated', (stored) => Number(isOutdated(stored)));
  client.function('renewed', (stored) => renewSecret(String(stored)));
  for (const { table, column } of encryptedColumns(entities)) {
    client.exec(`UPDATE "${table}" SET "${column}" = renewed("${column}") WHERE is_outdated("${column}")`);
  }
}
