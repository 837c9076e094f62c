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

const READ_AT_ONCE = 50;

/**
 * What is encrypted by now, and how it reads with the key that is about to come into force. Thousands of texts would hold
 * up every terminal's keys, so they are encrypted ahead, little by little; nothing is written until all of it is.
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
        // Some stand as they are, such as a remark while there is no lock.
        const text = isEncrypted(stored) ? decryptSecret(stored) : stored;
        if (text !== null)
          ahead.set(stored, next ? keyCipher.encrypt(next, text) : sharedCipher.encrypt(text));
      }
      return rows.length === READ_AT_ONCE;
    });
  }
  return ahead;
}

/** Writes everything anew that has another key, or was saved before its column was encrypted. Belongs in a transaction. */
export function renewColumns(client: Database, entities: SQLiteTable[], ahead?: Map<string, string>): void {
  client.function('is_outdated', (stored) => Number(isOutdated(stored)));
  client.function('renewed', (stored) => {
    const renewed = ahead?.get(String(stored));
    // For one place only: nobody is to see which remarks are the same.
    ahead?.delete(String(stored));
    return renewed ?? renewSecret(String(stored));
  });
  client.function('is_locked', (stored) => Number(isTextLocked(stored)));
  client.function('opened', (stored) => decryptSecret(stored) ?? stored);
  for (const { table, column, isOpen } of encryptedColumns(entities)) {
    const [renewed, isOld] = isOpen() ? ['opened', 'is_locked'] : ['renewed', 'is_outdated'];
    // Of years of changes that have been sent, only empty texts are left: SQLite passes over them by itself.
    client.exec(
      `UPDATE "${table}" SET "${column}" = ${renewed}("${column}") WHERE "${column}" <> '' AND ${isOld}("${column}")`,
    );
  }
}
