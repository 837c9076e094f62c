import { customType, type SQLiteColumn } from 'drizzle-orm/sqlite-core';
import { encryptSecret, readColumn } from '../class/secrets/cipher';

/**
 * A text column whose file never holds the text itself.
 */
export const encryptedText = customType<{ data: string; driverData: string }>({
  dataType: () => 'text',
  toDriver: (value) => (value === '' ? '' : encryptSecret(value)),
  fromDriver: readColumn,
});

/** No table has a column of another type of our own. */
export const isEncryptedText = (column: SQLiteColumn): boolean => column.columnType === 'SQLiteCustomColumn';
