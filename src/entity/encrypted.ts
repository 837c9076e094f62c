import { customType, type SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { decryptSecret, encryptSecret, isEncrypted } from '../class/secrets/cipher';

/**
 * A text column whose file never holds the text itself. Values that are not in the cipher's form
 * come from before the column was encrypted and are read as they stand.
 */
export const encryptedText = customType<{ data: string; driverData: string }>({
  dataType: () => 'text',
  toDriver: (value) => (value === '' ? '' : encryptSecret(value)),
  fromDriver: (value) => (isEncrypted(value) ? (decryptSecret(value) ?? '') : value),
});

/** No table has a column of another type of our own. */
export const isEncryptedText = (column: SQLiteColumn): boolean => column.columnType === 'SQLiteCustomColumn';
