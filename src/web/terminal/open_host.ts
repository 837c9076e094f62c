import { answerOf } from '../calls';
import { RecentConnectionsClient } from '../saved/recent_connections';
import { useHostsStore } from '../stores/hosts';
import { detailsOf, type OpenableHost, savedServerKey } from '../stores/saved/host_access';
import { TabType, useTerminalStore } from '../stores/terminal';
import { holdKeys } from './pane/early_keys';

/**
 * Opens a saved host in a new tab, with its current record. If the list has that already, the tab opens at
 * once: the person's next key is meant for it.
 */
export async function openHost(id: string, tabType: number = TabType.terminal): Promise<void> {
  const host = useHostsStore().findCurrent(id) ?? (await answerOf(window.terminal.get(id)));
  if (!host) return;
  // This only orders the list of recent connections, so the connection doesn't wait for it.
  void RecentConnectionsClient.record('terminal', id);
  openServer(savedServerKey(id), host, tabType);
}

/** Shows the server with one more tab, whether it was open or not. */
export function openServer(key: string, host: OpenableHost, tabType: number = TabType.terminal): void {
  if (tabType !== TabType.files) holdKeys();
  const store = useTerminalStore();
  store.setServerKey(key);
  store.setServerList({ key, id: host.id, ...detailsOf(host) }, tabType);
}
