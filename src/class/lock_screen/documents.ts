/** Which document of the page may use the program while the lock is on, and who may change the lock. */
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

/** Whoever comes to an unlocked program later than this after its login must not be able to change the lock. */
const CHANGE_WITHIN_MS = 30_000;

/** The document that has logged in, or was there before the lock; a reload is another one. */
let admitted = '';
let lastLogin: { document: string; at: number; password: string } | undefined;

/** With many servers a change takes long, and would write its own password over a newer one. */
const oneByOne = pLimit(1);

/** Asked ahead of every call, so it looks at the lock only until the document is known. */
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
    // Another one may have been set since the login.
    if (password) await unlock(password);
    await setLockStatus(status, password);
  });
}

/** The first password needs no login: there is nothing yet to log in with. */
export function changeLockPassword(document: LocalIpcContext, password: string): Promise<LockAccount> {
  requireLogin(document);
  return oneByOne(() => setLockPassword(password));
}

/** Each login serves for one change. Gives its password. */
function requireLogin({ rendererGenerationId }: LocalIpcContext): string {
  if (!readLock().hasPassword) return '';
  const login = lastLogin;
  lastLogin = undefined;
  if (login?.document !== rendererGenerationId || performance.now() - login.at > CHANGE_WITHIN_MS)
    throw new Refusal(say('UNLOCK_FIRST'));
  return login.password;
}
