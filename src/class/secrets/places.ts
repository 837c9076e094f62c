/**
 * The places where this machine stores encrypted values. The columns of `app.db` are encrypted again in the
 * transaction that changes the key, see `columns`. All other places are listed here and follow afterwards.
 */
import { requireHandle } from '../../common/common';
import { isOutdated, renewSecret } from './cipher';

/**
 * Settings in `config.json` that are encrypted. With these tokens, anybody could read everything in the
 * cloud.
 */
export const ENCRYPTED_SETTINGS = { token: 'cloud.token', refreshToken: 'cloud.refreshToken' };

const PLACES: [name: string, renew: () => unknown][] = [
  ['settings', renewSettings],
  ['texts of servers', async () => (await import('../storage/server_drafts')).renewServerDrafts()],
  ['texts of this machine', async () => (await import('../local_file/texts/texts')).renewLocalDrafts()],
  ['records of the agent', async () => (await import('../agent/records/renewed_texts')).renewAgentRecords()],
];

/**
 * Encrypts all values again that still have another key. If this is interrupted, the next start continues.
 */
export async function renewOtherPlaces(): Promise<void> {
  for (const [name, renew] of PLACES) {
    try {
      await renew();
    } catch (error) {
      console.error(`secrets in ${name}:`, error);
    }
  }
}

function renewSettings(): void {
  const store = requireHandle('store');
  const outdated = Object.values(ENCRYPTED_SETTINGS).filter((key) => isOutdated(store.get(key)));
  if (outdated.length === 0) return;
  store.batch(() => {
    for (const key of outdated) store.set(key, renewSecret(store.get(key)));
  });
}
