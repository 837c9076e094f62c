import type { Database } from 'better-sqlite3';
import { getTableConfig, type SQLiteTable } from 'drizzle-orm/sqlite-core';
import { inSlices } from '../../common/slices';
import { isEncryptedText } from '../../entity/encrypted';
import {
  decryptSecret,
  isEncrypted,
  isOutdated,
  isTextLocked,
  keyCipher,
  renewSecret,
  sharedCipher,
} from './cipher';

/** All encrypted columns of these tables, with their names in the file. */
export const encryptedColumns = (entities: SQLiteTable[]) =>
  entities.flatMap((entity) => {
    const { name, columns } = getTableConfig(entity);
    return columns.filter(isEncryptedText).map((column) => ({
      table: name,
      column: column.name,
      /** Whether the column is stored as plain text at present, as remarks are without a lock. */
      isOpen: () => column.mapToDriverValue('x') === 'x',
    }));
  });

const READ_AT_ONCE = 50;

/**
 * Encrypts all encrypted values with the key that is about to come into force, and gives the new values by
 * the old ones. Thousands of texts would hold up the keys of every terminal, so this is done ahead in small
 * parts. Nothing is written until all of it is ready.
 */
export async function encryptAhead(
  client: Database,
  entities: SQLiteTable[],
  next: Uint8Array | undefined,
): Promise<Map<string, string>> {
  const ahead = new Map<string, string>();
  for (const { table, column } of encryptedColumns(entities)) {
    const read = client.prepare<[number], { at: number; stored: string }>(
      `SELECT rowid AS at, "${column}" AS stored FROM "${table}" WHERE rowid > ? AND "${column}" <> ''
       ORDER BY rowid LIMIT ${READ_AT_ONCE}`,
    );
    let last = 0;
    await inSlices(() => {
      const rows = read.all(last);
      for (const { at, stored } of rows) {
        last = at;
        // Some values are stored as plain text, such as a remark while there is no lock.
        const text = isEncrypted(stored) ? decryptSecret(stored) : stored;
        if (text !== null)
          ahead.set(stored, next ? keyCipher.encrypt(next, text) : sharedCipher.encrypt(text));
      }
      return rows.length === READ_AT_ONCE;
    });
  }
  return ahead;
}

/**
 * Encrypts all values again that have another key, or were saved before their column was encrypted. Call this
 * within a transaction.
 */
export function renewColumns(client: Database, entities: SQLiteTable[], ahead?: Map<string, string>): void {
  client.function('is_outdated', (stored) => Number(isOutdated(stored)));
  client.function('renewed', (stored) => {
    const renewed = ahead?.get(String(stored));
    // Each new value is used only once, so that equal remarks don't get equal ciphertexts.
    ahead?.delete(String(stored));
    return renewed ?? renewSecret(String(stored));
  });
  client.function('is_locked', (stored) => Number(isTextLocked(stored)));
  client.function('opened', (stored) => decryptSecret(stored) ?? stored);
  for (const { table, column, isOpen } of encryptedColumns(entities)) {
    const [renewed, isOld] = isOpen() ? ['opened', 'is_locked'] : ['renewed', 'is_outdated'];
    // Changes that have been sent over the years only leave empty texts, which SQLite skips by itself.
    client.exec(
      `UPDATE "${table}" SET "${column}" = ${renewed}("${column}") WHERE "${column}" <> '' AND ${isOld}("${column}")`,
    );
  }
}
