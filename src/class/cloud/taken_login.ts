/**
 * Whoever deletes a shared login writes it into the hosts that use it. That says nothing new of their addresses, and is
 * nothing to a host that has got another login meanwhile.
 */
import { LOGIN_FIELDS, ROUTE } from '../../rules/changed_fields';
import { HostAuth, HostRoute } from '../../types/saved_host';
import { type Change, namedFields } from './change';
import { findRecord } from './synced_records';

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

interface ChangedHost {
  auType?: number;
  credentialId?: string;
  proxyType?: number;
  proxyId?: string;
  jumpId?: string;
  changed?: string[];
}

const logsInWith = ({ auType, credentialId }: ChangedHost, id: string) =>
  auType === HostAuth.credential && credentialId === id;

const leadsThrough = ({ proxyType, proxyId, jumpId }: ChangedHost, id: string) =>
  (proxyType === HostRoute.proxy && proxyId === id) || (proxyType === HostRoute.jumpHost && jumpId === id);

/** Whether the host, as this change makes it, can't do without another record. */
export function needs({ TableName, Action, Value }: Change, id: string): boolean {
  if (TableName !== 'terminal' || !['insert', 'update'].includes(Action)) return false;
  const host: ChangedHost = JSON.parse(Value);
  return logsInWith(host, id) || leadsThrough(host, id);
}

/**
 * The change of a host without what another device has deleted. Its new address keeps the login, as it was when it was
 * deleted; the way there stays as others have it. Undefined when nothing is left.
 */
export function withoutGone(host: ChangedHost, { ExtId, Value }: Change): ChangedHost | undefined {
  if (logsInWith(host, ExtId)) {
    const { login }: { login?: object } = JSON.parse(Value);
    // Earlier versions don't tell it, and the address must not meet another one.
    return login && { ...host, ...login };
  }
  if (!leadsThrough(host, ExtId)) return host;
  const changed = host.changed?.filter((name) => !ROUTE.includes(name)) ?? [];
  return changed.length > 0 ? { ...host, changed } : undefined;
}
