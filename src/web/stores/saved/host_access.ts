import { hostAndPort } from '../../../rules/typed_address';
import { type HostAccess, HostAuth, type ListedHost, type SavedHost } from '../../../types/saved_host';
import type { ServerConnection } from '../terminal';

/**
 * The data with which a server can be opened: from a form, or of a saved host, whose secrets are read when it
 * is connected to.
 */
export type OpenableHost = (Pick<SavedHost, 'id' | 'name' | 'iconName'> & HostAccess) | ListedHost;

const NO_SECRETS = { pass: '', privateKey: '', passphrase: '' };

/** The name, icon and access data that an open server takes from its record. */
export function detailsOf({ name, iconName, ...record }: OpenableHost) {
  return { name, iconName: iconName || 'server', params: accessOf({ ...NO_SECRETS, ...record }) };
}

const SAVED = 'terminal:';

/** The key of an open server that is a saved host. */
export const savedServerKey = (hostId: string) => SAVED + hostId;

/** The saved host behind an open server; empty for a server that isn't saved. */
export function savedHostId(serverKey: string): string {
  return serverKey.startsWith(SAVED) ? serverKey.slice(SAVED.length) : '';
}

/**
 * The access data for the next connection of an open server, from its record as it is now. A server that
 * isn't saved, or no longer, keeps what it was opened with.
 */
export async function currentAccess(server: ServerConnection): Promise<HostAccess> {
  const id = savedHostId(server.key);
  const saved = id ? await window.terminal.get(id) : undefined;
  if (saved?.ok) Object.assign(server, detailsOf(saved.data));
  return { ...server.params };
}

/** The fields of a host's record with which a connection is made. */
export function accessOf(record: HostAccess): HostAccess {
  const { host, port, auType, user, pass, privateKey, passphrase, credentialId, ...route } = record;
  const { proxyType, proxyId, jumpId } = route;
  return {
    ...{ host, port, auType, user, pass, privateKey, passphrase, credentialId },
    ...{ proxyType, proxyId, jumpId },
  };
}

/** The address with the user, unless a stored login brings its own user. */
export function addressOf({ auType, user, host, port }: HostAccess | ListedHost): string {
  const address = hostAndPort(host, port);
  return auType === HostAuth.credential ? address : `${user}@${address}`;
}
