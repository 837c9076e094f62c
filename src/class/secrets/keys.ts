import { isMainThread } from 'node:worker_threads';
import { CodedError } from '../../common/errors';
import { say } from '../../common/say';

/**
 * The keys that encrypt this machine's secrets. Values without one use the key that every copy of the program
 * has.
 */
export interface SecretKeys {
  /** The key of the lock, while that is on. */
  readonly current?: Uint8Array;
  /** The keys of earlier locks, since values outside of `app.db` may still be encrypted with them. */
  readonly former: readonly Uint8Array[];
}

/** Undefined until the passphrase has been given. A thread gets the keys together with its work. */
let keys: SecretKeys | undefined = isMainThread ? { former: [] } : undefined;
let waiting: (() => void)[] = [];

/** Throws while the program is locked, so that a missing key is never taken for a missing secret. */
export function requireKeys(): SecretKeys {
  if (!keys) throw new CodedError(say('APP_LOCKED'), 'APP_LOCKED');
  return keys;
}

/** Sets the keys, and gives those from before. Undefined locks the program until the passphrase is given. */
export function useKeys(next: SecretKeys | undefined): SecretKeys | undefined {
  const before = keys;
  keys = next;
  const due = next ? waiting : [];
  waiting = waiting.filter((one) => !due.includes(one));
  for (const look of due) look();
  return before;
}

export const isLocked = (): boolean => keys === undefined;

/** For work that begins by itself and needs a secret. */
export async function whenUnlocked(): Promise<void> {
  // Checked again each time, since keys that couldn't be stored on the disk are taken back at once.
  while (isLocked()) await new Promise<void>((look) => waiting.push(look));
}
