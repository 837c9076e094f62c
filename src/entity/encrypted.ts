import { customType, type SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { encryptSecret, lockText, readColumn, readLockedText } from '../class/secrets/cipher';

/** A text column that is always encrypted in the database file. */
export const encryptedText = customType<{ data: string; driverData: string }>({
  dataType: () => 'text',
  toDriver: (value) => (value === '' ? '' : encryptSecret(value)),
  fromDriver: readColumn,
});

/**
 * A text column that is encrypted only while the lock screen is on. Otherwise the file has the plain text.
 */
export const lockedText = customType<{ data: string; driverData: string }>({
  dataType: () => 'text',
  toDriver: (value) => (value === '' ? '' : lockText(value)),
  fromDriver: readLockedText,
});

/** Whether a column uses one of the two types above. No table has a column of another custom type. */
export const isEncryptedText = (column: SQLiteColumn): boolean => column.columnType === 'SQLiteCustomColumn';
