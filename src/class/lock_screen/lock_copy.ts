import { eq } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { Account } from '../../entity/account';
import { isPlainRecord } from '../../rules/records';
import { updateRow } from '../database/rows';
import { keyMark } from '../secrets/cipher';
import { requireKeys } from '../secrets/keys';

export const ACCOUNT_ID = '1';

/** A lock that `app.db` doesn't have any more, or that somebody has gone on without, as it stood in the account. */
export interface LeftLock {
  password: string;
  formerKeys: string;
}

/**
 * In `config.json`, since people bring `app.db` alone back from a copy: drafts, tokens and records of the agent that were
 * encrypted since would have lost their key. It tells no more than the account, which opens by the password alone.
 */
const COPY = 'lock.copy';

/** Belongs behind every change of the lock. */
export function keepLockCopy(): void {
  const { current } = requireKeys();
  const { password = '', formerKeys = '' } = readAccount() ?? {};
  requireHandle('store').set(COPY, current ? { password, formerKeys, key: keyMark(current) } : null);
}

/** True when `app.db` is older than the lock. That one is then among those that come back with their password. */
export function adoptLostLock(): boolean {
  const copy = requireHandle('store').get<unknown>(COPY, null);
  const { current, former } = requireKeys();
  const isKnown = (key: unknown) => [current, ...former].some((one) => one && keyMark(one) === key);
  const account = readAccount();
  const isLost = isPlainRecord(copy) && !isKnown(copy.key) && account !== undefined;
  if (isLost) {
    const lost = { password: String(copy.password), formerKeys: String(copy.formerKeys) };
    const forgotten = JSON.stringify([...readLeftLocks(account.forgotten), lost]);
    requireHandle('dataSource').transaction((tx) => updateRow(tx, Account, ACCOUNT_ID, { forgotten }));
  }
  if (isLost || copy === null) keepLockCopy();
  return isLost;
}

export const readLeftLocks = (stored: string): LeftLock[] => (stored ? JSON.parse(stored) : []);

export const readAccount = () =>
  requireHandle('dataSource').select().from(Account).where(eq(Account.id, ACCOUNT_ID)).get();
