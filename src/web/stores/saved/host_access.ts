import { type HostAccess, HostAuth, type SavedHost } from '../../../types/saved_host';

/** What a saved host and a form have in common that is enough to open a server. */
export type OpenableHost = Pick<SavedHost, 'id' | 'name' | 'iconName'> & HostAccess;

/** What an open server takes from its record. */
export function detailsOf({ name, iconName, ...record }: OpenableHost) {
  return { name, iconName: iconName || 'server', params: accessOf(record) };
}

const SAVED = 'terminal:';

/** By which an open server is known that is saved. */
export const savedServerKey = (hostId: string) => SAVED + hostId;

/** The saved host behind an open server; empty for a server that isn't saved. */
export function savedHostId(serverKey: string): string {
  return serverKey.startsWith(SAVED) ? serverKey.slice(SAVED.length) : '';
}

/** What a connection is made from, without the rest of a host's record. */
export function accessOf(record: HostAccess): HostAccess {
  const { host, port, auType, user, pass, privateKey, passphrase, credentialId, ...route } = record;
  const { proxyType, proxyId, jumpId } = route;
  return {
    ...{ host, port, auType, user, pass, privateKey, passphrase, credentialId },
    ...{ proxyType, proxyId, jumpId },
  };
}

/** A stored login brings its own user. */
export function addressOf({ auType, user, host, port }: HostAccess): string {
  return auType === HostAuth.credential ? `${host}:${port}` : `${user}@${host}:${port}`;
}
