import type { Database } from 'better-sqlite3';
import { getTableConfig, type SQLiteTable } from 'drizzle-orm/sqlite-core';
import { isEncryptedText } from '../../entity/encrypted';
import { raiseVersion } from '../database/data_version';
import { encryptSecret } from './cipher';

/** How the cipher's form begins. */
const ENCRYPTED = `${'[0-9a-f]'.repeat(32)}:*`;

/** Every column of these tables that is encrypted, by the names in the file. */
export const encryptedColumns = (entities: SQLiteTable[]): { table: string; column: string }[] =>
  entities.flatMap((entity) => {
    const { name, columns } = getTableConfig(entity);
    return columns.filter(isEncryptedText).map((column) => ({ table: name, column: column.name }));
  });

/**
 * Encrypts what has been saved since before its column was. Until then it is read as it stands, so this can wait until
 * the program works: a release that has to give way to the one before it has changed nothing.
 */
export function encryptOldValues(client: Database, entities: SQLiteTable[]): void {
  client.function('encrypted', encryptSecret);
  raiseVersion(client, () => {
    for (const { table, column } of encryptedColumns(entities)) {
      const old = `"${column}" <> '' AND "${column}" NOT GLOB '${ENCRYPTED}'`;
      client.exec(`UPDATE "${table}" SET "${column}" = encrypted("${column}") WHERE ${old}`);
    }
  });
}
