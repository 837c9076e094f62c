/**
 * This thread unlocks one private key and ends. That takes seconds where the key's owner has made guessing
 * its passphrase slow.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { messageOf } from '../../common/errors';
import { LockedKeyError, readPrivateKey } from './private_key';
import type { LockedKey, UnlockedKey } from './unlocked_keys';

const { privateKey, passphrase } = workerData as LockedKey;
parentPort?.postMessage(unlock());

function unlock(): UnlockedKey {
  try {
    return { privateKey: readPrivateKey(privateKey, passphrase).getPrivatePEM() };
  } catch (error) {
    return { refusal: messageOf(error), isLocked: error instanceof LockedKeyError };
  }
}
