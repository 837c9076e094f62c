import { customType } from 'drizzle-orm/sqlite-core';
import { Aes, isEncrypted } from '../class/aes';

/**
 * A text column whose file never holds the text itself. Values that are not in the cipher's form
 * come from before the column was encrypted and are read as they stand.
 */
export const encryptedText = customType<{ data: string; driverData: string }>({
  dataType: () => 'text',
  toDriver: (value) => (value === '' ? '' : Aes.encrypt(value)),
  fromDriver: (value) => (isEncrypted(value) ? (Aes.decrypt(value) ?? '') : value),
});
