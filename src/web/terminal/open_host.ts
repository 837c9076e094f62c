import { HostAuth, type SavedHost } from '../../types/saved_host';
import { answerOf } from '../calls';
import { failedResult } from '../failure';
import { type ServerConnection, TabType, useTerminalStore } from '../stores/terminal';

type HostRecord = Pick<SavedHost, 'id' | 'name' | 'iconName'> & ServerConnection['params'];

/** Opens a saved host in a new tab, with its record as it is now. */
export async function openHost(id: string, tabType: number = TabType.terminal): Promise<void> {
  const host = await answerOf(window.terminal.get(id));
  if (!host) return;
  // Only the order of a list hangs on this; the connection doesn't wait for it.
  void window.recentConnections.record('terminal', id).catch(console.error);
  openServer(`terminal:${id}`, host, tabType);
}

/** Shows the server with one more tab, whether it was open or not. */
export function openServer(key: string, host: HostRecord, tabType: number = TabType.terminal): void {
  const store = useTerminalStore();
  store.setServerKey(key);
  store.setServerList({ key, id: host.id, ...detailsOf(host) }, tabType);
}

/**
 * For after a change of saved hosts, or of what they use: the open tabs stay as they are, and what connects
 * in them from now on does so by the new records.
 */
export async function renewOpenServers(): Promise<void> {
  await Promise.all(
    useTerminalStore().serverList.map(async (server) => {
      // A server that isn't saved, or no longer, keeps what it was opened with.
      const host = await window.terminal.get(server.id).catch(failedResult);
      if (host.ok) Object.assign(server, detailsOf(host.data));
    }),
  );
}

function detailsOf({ name, iconName, ...record }: HostRecord) {
  return { name, iconName: iconName || 'server', params: accessOf(record) };
}

/** A stored login brings its own user. */
export function addressOf({ auType, user, host, port }: ServerConnection['params']): string {
  return auType === HostAuth.credential ? `${host}:${port}` : `${user}@${host}:${port}`;
}

/** What a connection is made from, without the rest of a host's record. */
export function accessOf(record: ServerConnection['params']): ServerConnection['params'] {
  const { host, port, auType, user, pass, privateKey, passphrase, credentialId, ...route } = record;
  const { proxyType, proxyId, jumpId } = route;
  return {
    ...{ host, port, auType, user, pass, privateKey, passphrase, credentialId },
    ...{ proxyType, proxyId, jumpId },
  };
}
