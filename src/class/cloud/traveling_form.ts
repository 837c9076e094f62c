/** How a record looks on its way: other devices may run an earlier release. */
import { sharedCipher } from '../secrets/cipher';
import type { SyncedTable } from './synced_records';

/** Earlier releases store these as they arrive, and read them only when they are encrypted. */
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
 * Also for fields that travel in clear: a release from before a column was encrypted shows its ciphertext, and sends that
 * when something else of the record is changed.
 */
export const fromCloud = (record: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(record).map(([name, value]) => [name, sharedCipher.decrypt(value) ?? value]),
  );
