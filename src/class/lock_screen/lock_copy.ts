import { eq } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { Account } from '../../entity/account';
import { isPlainRecord } from '../../rules/records';
import { updateRow } from '../database/rows';
import { keyMark } from '../secrets/cipher';
import { requireKeys } from '../secrets/keys';

export const ACCOUNT_ID = '1';

/**
 * A lock whose password nobody has given: either `app.db` was replaced by an older copy, or the person has
 * gone on without the password. The fields are those of the account.
 */
export interface LeftLock {
  password: string;
  formerKeys: string;
}

/**
 * Copies of the locks in `config.json`. People sometimes replace `app.db` alone by an older copy. Without
 * these, drafts, tokens and records of the agent that were encrypted since would have lost their key. The
 * copies tell no more than the account, which only the password opens.
 */
const COPY = 'lock.copy';

function readCopies(): Record<string, unknown>[] {
  const copy = requireHandle('store').get<unknown>(COPY, null);
  // Earlier versions stored a single copy.
  return (Array.isArray(copy) ? copy : [copy]).filter(isPlainRecord);
}

/** Call this after every change of the lock. */
export function keepLockCopy(): void {
  const { current } = requireKeys();
  const { password = '', formerKeys = '', forgotten = '' } = readAccount() ?? {};
  const own = current ? [{ password, formerKeys, key: keyMark(current) }] : [];
  // The mark of a lock's key is only known once it was opened, so it is taken from the stored copies.
  const marks = new Map(readCopies().map(({ password, key }) => [password, key]));
  const left = readLeftLocks(forgotten).map((lock) => ({ ...lock, key: marks.get(lock.password) }));
  requireHandle('store').set(COPY, [...own, ...left]);
}

/**
 * True if `app.db` is older than one of the locks. That lock is added to those that open again with their
 * password.
 */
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
