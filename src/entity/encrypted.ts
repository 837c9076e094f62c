import { customType, type SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { encryptSecret, lockText, readColumn, readLockedText } from '../class/secrets/cipher';

/**
 * A text column whose file never holds the text itself.
 */
export const encryptedText = customType<{ data: string; driverData: string }>({
  dataType: () => 'text',
  toDriver: (value) => (value === '' ? '' : encryptSecret(value)),
  fromDriver: readColumn,
});

/** The same while the lock is on; without it the file holds the text as it stands. */
export const lockedText = customType<{ data: string; driverData: string }>({
  dataType: () => 'text',
  toDriver: (value) => (value === '' ? '' : lockText(value)),
  fromDriver: readLockedText,
});

/** Also now and then. No table has a column of another type of our own. */
export const isEncryptedText = (column: SQLiteColumn): boolean => column.columnType === 'SQLiteCustomColumn';
