/** How everything that is encrypted gets another key. */
import { requireHandle } from '../../common/common';
import { CodedError } from '../../common/errors';
import { say } from '../../common/say';
import { APP_ENTITIES } from '../../entity';
import { Account } from '../../entity/account';
import { updateRow } from '../database/rows';
import { parseJson } from '../parse_json';
import { encryptSecret, keyCipher, sharedCipher } from '../secrets/cipher';
import { renewColumns } from '../secrets/columns';
import { type SecretKeys, useKeys } from '../secrets/keys';
import { renewOtherPlaces } from '../secrets/places';
import { ACCOUNT_ID, keepLockCopy } from './lock_copy';

/**
 * Brings keys into force. All of `app.db` is written anew with them in the transaction that keeps them, so that a kill
 * leaves one state or the other; what lies elsewhere follows.
 */
export function changeKeys(
  keys: SecretKeys,
  account: Partial<Pick<typeof Account.$inferInsert, 'status' | 'password' | 'forgotten'>>,
): void {
  const database = requireHandle('dataSource');
  // A key that the disk has no room for must not lock what is on it.
  if (database.$client.memory) throw new CodedError(say('DISK_FULL'), 'SQLITE_FULL');
  const before = useKeys(keys);
  try {
    database.transaction((tx) => {
      renewColumns(database.$client, APP_ENTITIES);
      updateRow(tx, Account, ACCOUNT_ID, { ...account, formerKeys: writeFormerKeys(keys.former) });
    });
  } catch (error) {
    useKeys(before);
    throw error;
  }
  keepLockCopy();
  void renewOtherPlaces();
}

const writeFormerKeys = (keys: readonly Uint8Array[]): string =>
  keys.length > 0
    ? encryptSecret(JSON.stringify(keys.map((key) => Buffer.from(key).toString('base64'))))
    : '';

export function readFormerKeys(stored = '', current?: Uint8Array): Uint8Array[] {
  const text = current ? keyCipher.decrypt(current, stored) : sharedCipher.decrypt(stored);
  const keys = parseJson(text ?? '[]');
  return Array.isArray(keys) ? keys.map((key) => Buffer.from(String(key), 'base64')) : [];
}
