/** Decides which page document may use the program while the lock is on, and which may change the lock. */
import pLimit from 'p-limit';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import {
  goOnWithoutSecrets,
  type LockAccount,
  readLock,
  setLockPassword,
  setLockStatus,
  unlock,
} from './lock_screen';

/**
 * The lock can only be changed this soon after a login. Whoever finds an unlocked program later can't change
 * it.
 */
const CHANGE_WITHIN_MS = 30_000;

/** The document that has logged in, or was there before the lock was set. A reload makes another document. */
let admitted = '';
let lastLogin: { document: string; at: number; password: string } | undefined;

/**
 * Changes run one after the other. With many servers a change takes long, and could otherwise replace a newer
 * password by its own.
 */
const oneByOne = pLimit(1);

/** This runs before every call, so it reads the lock only until the document is admitted. */
export function isUnlockedFor(document: LocalIpcContext | null): boolean {
  if (document?.rendererGenerationId === admitted) return true;
  if (readLock().isOn) return false;
  if (document) admitted = document.rendererGenerationId;
  return true;
}

export async function logIn({ rendererGenerationId }: LocalIpcContext, password: string): Promise<void> {
  await unlock(password);
  admitted = rendererGenerationId;
  lastLogin = { document: rendererGenerationId, at: performance.now(), password };
}

export async function goOnWithoutPassword({ rendererGenerationId }: LocalIpcContext): Promise<void> {
  await goOnWithoutSecrets();
  admitted = rendererGenerationId;
}

export function changeLockStatus(document: LocalIpcContext, status: number): Promise<void> {
  const password = requireLogin(document);
  return oneByOne(async () => {
    // The password is checked again, since another one may have been set after the login.
    if (password) await unlock(password);
    await setLockStatus(status, password);
  });
}

/** The first password can be set without a login, since there is nothing to log in with. */
export function changeLockPassword(document: LocalIpcContext, password: string): Promise<LockAccount> {
  requireLogin(document);
  return oneByOne(() => setLockPassword(password));
}

/**
 * Uses up the last login, which serves for one change, and gives its password. Throws if there was none in
 * time.
 */
function requireLogin({ rendererGenerationId }: LocalIpcContext): string {
  if (!readLock().hasPassword) return '';
  const login = lastLogin;
  lastLogin = undefined;
  if (login?.document !== rendererGenerationId || performance.now() - login.at > CHANGE_WITHIN_MS)
    throw new Refusal(say('UNLOCK_FIRST'));
  return login.password;
}
