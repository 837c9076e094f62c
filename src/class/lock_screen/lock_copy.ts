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
 * In `config.json`, since people bring `app.db` alone back from a copy, and another copy after that: drafts, tokens and
 * records of the agent that were encrypted since would have lost their key. It tells no more than the account, which
 * opens by the password alone.
 */
const COPY = 'lock.copy';

function readCopies(): Record<string, unknown>[] {
  const copy = requireHandle('store').get<unknown>(COPY, null);
  // Earlier versions kept one.
  return (Array.isArray(copy) ? copy : [copy]).filter(isPlainRecord);
}

/** Belongs behind every change of the lock. */
export function keepLockCopy(): void {
  const { current } = requireKeys();
  const { password = '', formerKeys = '', forgotten = '' } = readAccount() ?? {};
  const own = current ? [{ password, formerKeys, key: keyMark(current) }] : [];
  // A lock that nobody has opened doesn't tell its key.
  const marks = new Map(readCopies().map(({ password, key }) => [password, key]));
  const left = readLeftLocks(forgotten).map((lock) => ({ ...lock, key: marks.get(lock.password) }));
  requireHandle('store').set(COPY, [...own, ...left]);
}

/** True when `app.db` is older than a lock. That one is then among those that come back with their password. */
export function adoptLostLock(): boolean {
  const { current, former } = requireKeys();
  const isKnown = (key: unknown) => [current, ...former].some((one) => one && keyMark(one) === key);
  const account = readAccount();
  const left = readLeftLocks(account?.forgotten);
  const lost = readCopies()
    .filter(({ key, password }) => !isKnown(key) && !left.some((lock) => lock.password === password))
    .map(({ password, formerKeys }) => ({ password: String(password), formerKeys: String(formerKeys) }));
  const isLost = account !== undefined && lost.length > 0;
  if (isLost) {
    const forgotten = JSON.stringify([...left, ...lost]);
    requireHandle('dataSource').transaction((tx) => updateRow(tx, Account, ACCOUNT_ID, { forgotten }));
  }
  if (isLost || requireHandle('store').get(COPY, null) === null) keepLockCopy();
  return isLost;
}

export const readLeftLocks = (stored = ''): LeftLock[] => (stored ? JSON.parse(stored) : []);

export const readAccount = () =>
  requireHandle('dataSource').select().from(Account).where(eq(Account.id, ACCOUNT_ID)).get();
