/** Encrypts everything with another key. */
import { requireHandle } from '../../common/common';
import { APP_ENTITIES } from '../../entity';
import { Account } from '../../entity/account';
import { saveCopy } from '../database/copy_in_memory';
import { updateRow } from '../database/rows';
import { parseJson } from '../parse_json';
import { encryptSecret, keyCipher, sharedCipher } from '../secrets/cipher';
import { encryptAhead, renewColumns } from '../secrets/columns';
import { type SecretKeys, useKeys } from '../secrets/keys';
import { renewOtherPlaces } from '../secrets/places';
import { ACCOUNT_ID, keepLockCopy, readAccount } from './lock_copy';

type LockState = Partial<Pick<typeof Account.$inferInsert, 'status' | 'password' | 'forgotten'>>;

type Ahead = Map<string, string>;

/**
 * Prepares `changeKeys` by encrypting ahead. Await this before reading which keys there are, since another
 * change of keys may come in between. Without `current` there is nothing to encrypt.
 */
export const readyFor = (current?: Uint8Array): Promise<Ahead> =>
  encryptAhead(requireHandle('dataSource').$client, APP_ENTITIES, current);

/**
 * Puts new keys into force. In one transaction all of `app.db` is encrypted with them and they are stored, so
 * that a killed program leaves either the old state or the new one. Everything outside of the database
 * follows.
 */
export async function changeKeys(keys: SecretKeys, lock: LockState, ahead?: Ahead): Promise<void> {
  const { status, password, forgotten } = readAccount() ?? {};
  const before = renewWith(keys, lock, ahead);
  try {
    // If the new state can't be stored, the old one is put back, so that nothing on the disk is locked with a
    // key that isn't there.
    await saveCopy(requireHandle('dataSource').$client);
  } catch (error) {
    // The new key is kept among the former ones, since something may have been encrypted with it meanwhile.
    const former = [...keys.former, ...(keys.current ? [keys.current] : [])];
    renewWith({ current: before?.current, former }, { status, password, forgotten });
    if (!before) useKeys(before);
    throw error;
  }
  keepLockCopy();
  void renewOtherPlaces();
}

/** Gives the keys that were used before. */
function renewWith(keys: SecretKeys, lock: LockState, ahead?: Ahead): SecretKeys | undefined {
  const database = requireHandle('dataSource');
  const before = useKeys(keys);
  try {
    database.transaction((tx) => {
      renewColumns(database.$client, APP_ENTITIES, ahead);
      updateRow(tx, Account, ACCOUNT_ID, { ...lock, formerKeys: writeFormerKeys(keys.former) });
    });
  } catch (error) {
    useKeys(before);
    throw error;
  }
  return before;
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
