import type { Database } from 'better-sqlite3';
import { getTableConfig, type SQLiteColumn, type SQLiteTable } from 'drizzle-orm/sqlite-core';
import { Aes } from '../aes';

/** How the cipher's form begins. */
const ENCRYPTED = `${'[0-9a-f]'.repeat(32)}:*`;

/**
 * Encrypts what has been saved since before its column was. The file remembers how many columns that was done for,
 * so that it happens once, and again when a version encrypts more of them.
 */
export function encryptOldValues(client: Database, entities: SQLiteTable[]): void {
  const columns = entities.flatMap((entity) => {
    const { name, columns } = getTableConfig(entity);
    return columns.filter(isEncrypted).map((column) => ({ table: name, column: column.name }));
  });
  if (client.pragma('user_version', { simple: true }) === columns.length) return;
  client.function('encrypted', Aes.encrypt);
  // Otherwise the old text would stand in the file until its place is used again.
  client.pragma('secure_delete = ON');
  client.transaction(() => {
    for (const { table, column } of columns) {
      const old = `"${column}" <> '' AND "${column}" NOT GLOB '${ENCRYPTED}'`;
      client.exec(`UPDATE "${table}" SET "${column}" = encrypted("${column}") WHERE ${old}`);
    }
    client.pragma(`user_version = ${columns.length}`);
  })();
  client.pragma('secure_delete = OFF');
}

const isEncrypted = (column: SQLiteColumn) => column.mapToDriverValue('text') !== 'text';
