import type { SavedHost } from '../../types/saved_host';
import { answerOf } from '../calls';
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
  const { id, name, iconName, ...rest } = host;
  const store = useTerminalStore();
  store.setServerKey(key);
  store.setServerList({ key, id, name, iconName: iconName || 'server', params: accessOf(rest) }, tabType);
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
