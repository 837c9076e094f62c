/**
 * Where this machine keeps something encrypted. The columns of `app.db` get a new key in the transaction that brings it
 * into force, see `columns`; all other places are named here and follow.
 */
import { requireHandle } from '../../common/common';
import { isOutdated, renewSecret } from './cipher';

/** In `config.json`: with these, the cloud gives out everything. */
export const ENCRYPTED_SETTINGS = { token: 'cloud.token', refreshToken: 'cloud.refreshToken' };

const PLACES: [name: string, renew: () => unknown][] = [
  ['settings', renewSettings],
  ['texts of servers', async () => (await import('../storage/server_drafts')).renewServerDrafts()],
  ['texts of this machine', async () => (await import('../local_file/texts/texts')).renewLocalDrafts()],
  ['records of the agent', async () => (await import('../agent/records/renewed_texts')).renewAgentRecords()],
];

/** Writes anew what still has another key. Whatever breaks off goes on at the next start. */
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
