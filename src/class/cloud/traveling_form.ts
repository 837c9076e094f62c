/** The form in which records are sent to other devices, which may run an earlier release. */
import { sharedCipher } from '../secrets/cipher';
import type { SyncedTable } from './synced_records';

/**
 * Fields that are sent encrypted: earlier releases store them as they arrive, and can only read them
 * encrypted.
 */
const ENCRYPTED_FIELDS: { [Table in SyncedTable]?: string[] } = { ai_provider: ['apiKey'] };

export function toCloud<T extends object>(table: string, record: T): T {
  const fields = ENCRYPTED_FIELDS[table as SyncedTable] ?? [];
  const encrypted = Object.entries(record).filter(
    ([name, value]) => fields.includes(name) && typeof value === 'string' && value !== '',
  );
  return {
    ...record,
    ...Object.fromEntries(encrypted.map(([name, value]) => [name, sharedCipher.encrypt(value)])),
  };
}

/**
 * Decrypts all fields, even those that are normally sent in clear. A release from before a column was
 * encrypted shows its ciphertext, and sends that along when another field of the record is changed.
 */
export const fromCloud = (record: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(record).map(([name, value]) => [name, sharedCipher.decrypt(value) ?? value]),
  );
