/**
 * When a shared login is deleted, it is written into the hosts that use it. That change says nothing new
 * about the hosts' addresses, and doesn't count for a host that has got another login meanwhile.
 */
import { LOGIN_FIELDS, ROUTE } from '../../rules/changed_fields';
import { HostAuth, HostRoute } from '../../types/saved_host';
import { type Change, namedFields } from './change';
import { findRecord } from './synced_records';

/**
 * Whether a change only writes a deleted shared login into a host. When a person changes a host's login, the
 * change always names the address too.
 */
const isTakenLogin = (change: Change): boolean => {
  const isUpdate = change.TableName === 'terminal' && change.Action === 'update';
  const changed = isUpdate ? namedFields(change) : undefined;
  return changed?.includes('auType') === true && !changed.includes('host');
};

/** The fields of the change that don't count for the host, either as it is here or as `host` describes it. */
export function strayLogin(change: Change, host?: object): string[] {
  if (!isTakenLogin(change)) return [];
  // A host that uses another login keeps that until a person enters a new one.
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

/** Whether the host, as this change makes it, needs the record with this id. */
export function needs({ TableName, Action, Value }: Change, id: string): boolean {
  if (TableName !== 'terminal' || !['insert', 'update'].includes(Action)) return false;
  const host: ChangedHost = JSON.parse(Value);
  return logsInWith(host, id) || leadsThrough(host, id);
}

/**
 * Takes a record that another device has deleted out of a host's change. A host that used the deleted login
 * gets a copy of it; a deleted proxy or jump host is left out, so that the host's route stays as the others
 * have it. Undefined when nothing of the change is left.
 */
export function withoutGone(host: ChangedHost, { ExtId, Value }: Change): ChangedHost | undefined {
  if (logsInWith(host, ExtId)) {
    const { login }: { login?: object } = JSON.parse(Value);
    // Deletions from earlier versions lack the login. The change is then dropped, since its new address must
    // not be combined with another login.
    return login && { ...host, ...login };
  }
  if (!leadsThrough(host, ExtId)) return host;
  const changed = host.changed?.filter((name) => !ROUTE.includes(name)) ?? [];
  return changed.length > 0 ? { ...host, changed } : undefined;
}
