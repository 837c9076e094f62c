import { isMainThread } from 'node:worker_threads';
import { CodedError } from '../../common/errors';
import { say } from '../../common/say';

/** What this machine's secrets are encrypted with, beside the key that every copy of the program has. */
export interface SecretKeys {
  /** The lock's, while that is on. */
  readonly current?: Uint8Array;
  /** Of earlier locks. What lies outside of `app.db` may not have been written anew since. */
  readonly former: readonly Uint8Array[];
}

/** Undefined until the passphrase has been given; a thread gets them with its work. */
let keys: SecretKeys | undefined = isMainThread ? { former: [] } : undefined;
let waiting: (() => void)[] = [];

/** Nobody takes a missing key for a missing secret. */
export function requireKeys(): SecretKeys {
  if (!keys) throw new CodedError(say('APP_LOCKED'), 'APP_LOCKED');
  return keys;
}

/** Undefined for a program whose passphrase hasn't been given yet. Gives those from before. */
export function useKeys(next: SecretKeys | undefined): SecretKeys | undefined {
  const before = keys;
  keys = next;
  const due = next ? waiting : [];
  waiting = waiting.filter((one) => !due.includes(one));
  for (const look of due) look();
  return before;
}

export const isLocked = (): boolean => keys === undefined;

/** For whatever begins by itself and needs a secret. */
export async function whenUnlocked(): Promise<void> {
  // Keys that find no place on the disk are taken back at once.
  while (isLocked()) await new Promise<void>((look) => waiting.push(look));
}
