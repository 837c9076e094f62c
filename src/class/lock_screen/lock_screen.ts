import { eq } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { Account } from '../../entity/account';
import type { Transaction } from '../database/open';
import { insertRow, updateRow } from '../database/rows';
import { hashPassword, isPassword } from './password_hash';

/** What the page may know: whether there is a password, never its hash. */
export interface LockAccount {
  id: string;
  createdTime: string;
  updatedTime: string;
  status: number;
  password: boolean;
}

const ACCOUNT_ID = '1';

/** Makes the account at the first look at it. */
export function getLockAccount(): LockAccount {
  return requireHandle('dataSource').transaction((tx) => {
    if (!findAccount(tx)) insertRow(tx, Account, { id: ACCOUNT_ID });
    return describeAccount(tx);
  });
}

/** Writes nothing. */
export function readLock(): { isOn: boolean; hasPassword: boolean } {
  const account = requireHandle('dataSource').transaction(findAccount);
  const hasPassword = (account?.password ?? '') !== '';
  return { isOn: hasPassword && account?.status === 1, hasPassword };
}

export function setLockStatus(status: number): void {
  if (status !== 0 && status !== 1) throw new Refusal(say('LOCK_SWITCH_INVALID'));
  requireHandle('dataSource').transaction((tx) => {
    if (requireAccount(tx).password === '') throw new Refusal(say('LOCK_NEEDS_PASSWORD'));
    updateRow(tx, Account, ACCOUNT_ID, { status });
  });
}

/** The empty text takes the password away, and the lock with it. */
export async function setLockPassword(password: string): Promise<LockAccount> {
  const change = password === '' ? { password, status: 0 } : { password: await hashPassword(password) };
  return requireHandle('dataSource').transaction((tx) => {
    requireAccount(tx);
    updateRow(tx, Account, ACCOUNT_ID, change);
    return describeAccount(tx);
  });
}

export async function unlock(password: string): Promise<void> {
  if (!password) throw new Refusal(say('PASSWORD_MISSING'));
  const account = requireHandle('dataSource').transaction(requireAccount);
  if (!(await isPassword(password, account.password))) throw new Refusal(say('PASSWORD_WRONG'));
}

function findAccount(tx: Transaction) {
  return tx.select().from(Account).where(eq(Account.id, ACCOUNT_ID)).get();
}

function requireAccount(tx: Transaction) {
  const account = findAccount(tx);
  if (!account) throw new Refusal(say('USER_GONE'));
  return account;
}

function describeAccount(tx: Transaction): LockAccount {
  const account = requireAccount(tx);
  return { ...account, password: account.password !== '' };
}
