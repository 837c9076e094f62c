import { createHash } from 'node:crypto';
import { Refusal } from '../../common/errors';
import { startThread } from '../../common/thread';
import type { Login } from './client';
import { isLockedKey, LockedKeyError } from './private_key';
import { savedPassphrases } from './saved_passphrases';

export interface LockedKey {
  privateKey: string;
  passphrase: string;
}

export type UnlockedKey = { privateKey: string } | { refusal: string; isLocked: boolean };

/** Unlocked keys stay in memory until the program ends, as in a key agent. */
const unlocked = new Map<string, UnlockedKey>();

/**
 * Call this before each connection: unlocking a key takes a quarter of a second or more, in which no terminal
 * would move. A key without its passphrase takes one that is saved with the same key elsewhere, since many
 * servers share a key.
 */
export async function unlockKey({ privateKey, passphrase = '' }: Login): Promise<void> {
  if (!privateKey) return;
  if (passphrase) {
    await unlock({ privateKey, passphrase });
    return;
  }
  const id = idOf({ privateKey, passphrase });
  if (unlocked.has(id) || !isLockedKey(privateKey)) return;
  for (const saved of savedPassphrases(privateKey)) {
    const outcome = await unlock({ privateKey, passphrase: saved });
    if ('refusal' in outcome) continue;
    unlocked.set(id, outcome);
    return;
  }
}

async function unlock(key: LockedKey): Promise<UnlockedKey> {
  const id = idOf(key);
  const known = unlocked.get(id);
  if (known) return known;
  const thread = startThread('key_thread', key);
  const outcome = await new Promise<UnlockedKey>((resolve, reject) => {
    thread.once('message', resolve).once('error', reject);
  });
  unlocked.set(id, outcome);
  return outcome;
}

/**
 * Gives the login with its key unlocked, if `unlockKey` has done so. Fails when the passphrase was refused.
 */
export function withOpenKey<L extends Login>(login: L): L {
  const { privateKey, passphrase = '' } = login;
  const outcome = privateKey && unlocked.get(idOf({ privateKey, passphrase }));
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
