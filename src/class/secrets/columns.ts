import type { Database } from 'better-sqlite3';
import { getTableConfig, type SQLiteTable } from 'drizzle-orm/sqlite-core';
import { isEncryptedText } from '../../entity/encrypted';
import { decryptSecret, isOutdated, isTextLocked, renewSecret } from './cipher';

/** Every column of these tables that is encrypted, by the names in the file. */
export const encryptedColumns = (entities: SQLiteTable[]) =>
  entities.flatMap((entity) => {
    const { name, columns } = getTableConfig(entity);
    return columns.filter(isEncryptedText).map((column) => ({
      table: name,
      column: column.name,
      /** The file may hold its texts as they stand, at least for now. */
      isOpen: () => column.mapToDriverValue('x') === 'x',
    }));
  });

/** Writes everything anew that has another key, or was saved before its column was encrypted. Belongs in a transaction. */
export function renewColumns(client: Database, entities: SQLiteTable[]): void {
  client.function('is_outdated', (stored) => Number(isOutdated(stored)));
  client.function('renewed', (stored) => renewSecret(String(stored)));
  client.function('is_locked', (stored) => Number(isTextLocked(stored)));
  client.function('opened', (stored) => decryptSecret(stored) ?? stored);
  for (const { table, column, isOpen } of encryptedColumns(entities)) {
    const [renewed, isOld] = isOpen() ? ['opened', 'is_locked'] : ['renewed', 'is_outdated'];
    client.exec(`UPDATE "${table}" SET "${column}" = ${renewed}("${column}") WHERE ${isOld}("${column}")`);
  }
}
