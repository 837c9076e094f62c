/**
 * Whoever deletes a shared login writes it into the hosts that use it. That says nothing new of their addresses, and is
 * nothing to a host that has got another login meanwhile.
 */
import { type Change, namedFields } from './changes';
import { findRecord } from './synced_records';

export const LOGIN_FIELDS = ['auType', 'user', 'pass', 'privateKey', 'passphrase', 'credentialId'];

/** A person's own change of a host's login always names the address that it is for. */
const isTakenLogin = (change: Change): boolean => {
  const isUpdate = change.TableName === 'terminal' && change.Action === 'update';
  const changed = isUpdate ? namedFields(change) : undefined;
  return changed?.includes('auType') === true && !changed.includes('host');
};

/** The fields of the change that don't count for the host, as it is here or as another change makes it. */
export function strayLogin(change: Change, host?: object): string[] {
  if (!isTakenLogin(change)) return [];
  // It stays there until a person enters another login.
  const { credentialId } = (host ?? findRecord(change.ExtId)?.value ?? {}) as { credentialId?: string };
  return credentialId === JSON.parse(change.Value).credentialId ? [] : LOGIN_FIELDS;
}
