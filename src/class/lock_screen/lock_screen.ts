import { randomBytes } from 'node:crypto';
import { eq } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { messageOf, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { Account } from '../../entity/account';
import { forgetLeft } from '../cloud/history';
import type { Transaction } from '../database/open';
import { insertRow, updateRow } from '../database/rows';
import { isLocked, requireKeys, useKeys } from '../secrets/keys';
import { changeKeys, readFormerKeys, readyFor } from './changed_keys';
import { ACCOUNT_ID, keepLockCopy, type LeftLock, readLeftLocks } from './lock_copy';
import { hashPassword, isPassword, isWrappedKey, unwrapKey, wrapKey, wrapKeyByHash } from './password_hash';

/** What the page may know of the lock: whether there is a password, but never its hash. */
export interface LockAccount {
  id: string;
  createdTime: string;
  updatedTime: string;
  status: number;
  password: boolean;
}

const KEY_BYTES = 32;

/** Gives the account, and creates it if there is none. */
export function getLockAccount(): LockAccount {
  return requireHandle('dataSource').transaction((tx) => {
    if (!findAccount(tx)) insertRow(tx, Account, { id: ACCOUNT_ID });
    return describeAccount(tx);
  });
}

/** Reads the lock without creating an account. */
export function readLock(): { isOn: boolean; hasPassword: boolean } {
  const account = requireHandle('dataSource').transaction(findAccount);
  const hasPassword = (account?.password ?? '') !== '';
  return { isOn: hasPassword && account?.status === 1, hasPassword };
}

/**
 * Call this right after the database was opened. If the lock is on, no secret can be read before the password
 * is given.
 */
export function takeKeys(): void {
  const account = requireHandle('dataSource').transaction(findAccount);
  useKeys(readLock().isOn ? undefined : { former: readFormerKeys(account?.formerKeys) });
}

/** Switches the lock on or off. `password` is the one that the person has just entered. */
export async function setLockStatus(status: number, password: string): Promise<void> {
  if (status !== 0 && status !== 1) throw new Refusal(say('LOCK_SWITCH_INVALID'));
  const account = requireHandle('dataSource').transaction(requireAccount);
  if (account.password === '') throw new Refusal(say('LOCK_NEEDS_PASSWORD'));
  if (status === account.status) return;
  if (status === 1) await lockWithNewKey(password);
  else await unlockForGood({ status, password: await hashPassword(password) });
}

async function unlockForGood(lock: { status: number; password: string }): Promise<void> {
  const ahead = await readyFor();
  await changeKeys({ former: allKeys() }, lock, ahead);
}

/** Sets the password. An empty text removes it, and switches the lock off. */
export async function setLockPassword(password: string): Promise<LockAccount> {
  const database = requireHandle('dataSource');
  const { status, forgotten } = database.transaction(requireAccount);
  const { current } = requireKeys();
  if (password === '') await unlockForGood({ password, status: 0 });
  else if (status === 1 && current) {
    const wrapped = await wrapKey(current, password);
    database.transaction((tx) => updateRow(tx, Account, ACCOUNT_ID, { password: wrapped }));
    keepLockCopy();
  } else {
    const hash = await hashPassword(password);
    const { keys, left } = await openForgotten(forgotten, password);
    if (keys.length > 0)
      await changeKeys({ former: [...allKeys(), ...keys] }, { password: hash, forgotten: left });
    else database.transaction((tx) => updateRow(tx, Account, ACCOUNT_ID, { password: hash }));
  }
  return database.transaction(describeAccount);
}

/** Checks the password. The first right one also makes the program's secrets readable. */
export async function unlock(password: string): Promise<void> {
  if (!password) throw new Refusal(say('PASSPHRASE_MISSING'));
  const account = requireHandle('dataSource').transaction(requireAccount);
  if (isWrappedKey(account.password)) {
    const current = await unwrapKey(account.password, password);
    if (!current) throw new Refusal(say('PASSWORD_WRONG'));
    if (isLocked()) useKeys({ current, former: readFormerKeys(account.formerKeys, current) });
    return;
  }
  if (!(await isPassword(password, account.password))) throw new Refusal(say('PASSWORD_WRONG'));
  if (isLocked()) useKeys({ former: readFormerKeys(account.formerKeys) });
  if (account.status === 1) await lockAsEarlier(password);
}

/** Adds a key to a lock that an earlier release has switched on, and that didn't protect the file. */
async function lockAsEarlier(password: string): Promise<void> {
  try {
    await lockWithNewKey(password);
  } catch (error) {
    // If the disk is full, everything stays as it is until the next login.
    console.error('lock:', messageOf(error));
  }
}

async function lockWithNewKey(password: string): Promise<void> {
  const current = randomBytes(KEY_BYTES);
  const wrapped = await wrapKey(current, password);
  const ahead = await readyFor(current);
  await changeKeys({ current, former: allKeys() }, { status: 1, password: wrapped }, ahead);
}

/**
 * For people who have forgotten the password: the program goes on without its secrets and without the cloud
 * account. The secrets stay in the file, and can be read again if the same password is set once more.
 */
export async function goOnWithoutSecrets(): Promise<void> {
  const { cloudAccount } = await import('../cloud/account');
  const database = requireHandle('dataSource');
  const { password, formerKeys } = database.transaction(requireAccount);
  if (!readLock().isOn) return;
  // Here only this window is locked. Behind it are open shells and readable secrets, which belong to the
  // person who knows the password.
  if (!isLocked()) throw new Refusal(say('LOCK_QUIT_FIRST'));
  if (!isWrappedKey(password)) {
    // A lock from an earlier release has no key, so the file's secrets are encrypted first.
    const current = randomBytes(KEY_BYTES);
    const wrapped = await wrapKeyByHash(current, password);
    await changeKeys({ current, former: readFormerKeys(formerKeys) }, { password: wrapped });
  }
  database.transaction((tx) => {
    const { password, formerKeys, forgotten } = requireAccount(tx);
    const all = [...readLeftLocks(forgotten), { password, formerKeys }];
    const changes = { status: 0, password: '', formerKeys: '', forgotten: JSON.stringify(all) };
    updateRow(tx, Account, ACCOUNT_ID, changes);
  });
  useKeys({ former: [] });
  keepLockCopy();
  cloudAccount().logout();
  // The cloud has the secrets too, so after the next sign-in its history is read from the beginning.
  forgetLeft();
}

/** Gives the keys of all forgotten locks that this password opens, and the locks that are left. */
async function openForgotten(forgotten: string, password: string) {
  const keys: Uint8Array[] = [];
  const left: LeftLock[] = [];
  for (const lock of readLeftLocks(forgotten)) {
    const key = await unwrapKey(lock.password, password);
    if (key) keys.push(key, ...readFormerKeys(lock.formerKeys, key));
    else left.push(lock);
  }
  return { keys, left: left.length > 0 ? JSON.stringify(left) : '' };
}

function allKeys(): Uint8Array[] {
  const { current, former } = requireKeys();
  return current ? [current, ...former] : [...former];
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
  const { id, createdTime, updatedTime, status, password } = requireAccount(tx);
  return { id, createdTime, updatedTime, status, password: password !== '' };
}
