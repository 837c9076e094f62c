import { createHash } from 'node:crypto';
import { Refusal } from '../../common/errors';
import { startThread } from '../../common/thread';
import type { Login } from './client';
import { LockedKeyError } from './private_key';

export interface LockedKey {
  privateKey: string;
  passphrase: string;
}

export type UnlockedKey = { privateKey: string } | { refusal: string; isLocked: boolean };

/** Unlocked keys stay in memory until the program ends, as in a key agent. */
const unlocked = new Map<string, UnlockedKey>();

/**
 * Call this before each connection: unlocking a key takes a quarter of a second or more, in which no terminal
 * would move.
 */
export async function unlockKey({ privateKey, passphrase }: Login): Promise<void> {
  if (!privateKey || !passphrase) return;
  const id = idOf({ privateKey, passphrase });
  if (unlocked.has(id)) return;
  const thread = startThread('key_thread', { privateKey, passphrase } satisfies LockedKey);
  const outcome = await new Promise<UnlockedKey>((resolve, reject) => {
    thread.once('message', resolve).once('error', reject);
  });
  unlocked.set(id, outcome);
}

/**
 * Gives the login with its key unlocked, if `unlockKey` has done so. Fails when the passphrase was refused.
 */
export function withOpenKey<L extends Login>(login: L): L {
  const { privateKey, passphrase } = login;
  const outcome = privateKey && passphrase && unlocked.get(idOf({ privateKey, passphrase }));
  if (!outcome) return login;
  if ('refusal' in outcome) {
    throw outcome.isLocked ? new LockedKeyError(outcome.refusal) : new Refusal(outcome.refusal);
  }
  return { ...login, privateKey: outcome.privateKey, passphrase: undefined };
}

function idOf({ privateKey, passphrase }: LockedKey): string {
  return createHash('sha256')
    .update(JSON.stringify([privateKey, passphrase]))
    .digest('base64');
}
