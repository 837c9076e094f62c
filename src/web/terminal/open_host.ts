import { answerOf } from '../calls';
import { holdKeys } from '../focus/early_keys';
import { reopenLost } from '../reconnect_groups';
import { RecentConnectionsClient } from '../saved/recent_connections';
import { useHostsStore } from '../stores/hosts';
import { usePaneLayoutTree } from '../stores/pane_layout_tree';
import { detailsOf, type OpenableHost, savedServerKey } from '../stores/saved/host_access';
import { TabType, useTerminalStore } from '../stores/terminal';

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

/**
 * Shows the server with one more tab, whether it was open or not. If a tab of this type has lost its
 * connection, that one comes back instead.
 */
export function openServer(key: string, host: OpenableHost, tabType: number = TabType.terminal): void {
  if (showLost(key, tabType)) return;
  if (tabType !== TabType.files) holdKeys('terminal');
  const store = useTerminalStore();
  store.setServerKey(key);
  store.setServerList({ key, id: host.id, ...detailsOf(host) }, tabType);
}

function showLost(key: string, tabType: number): boolean {
  const store = useTerminalStore();
  const server = store.findServer(key);
  if (!server) return false;
  const filesTabs = server.tabList.filter(({ type }) => type === TabType.files).map(({ id }) => id);
  const shown = reopenLost(key, server.activeTabId, ({ tabId, paneId }) =>
    tabType === TabType.files ? filesTabs.includes(tabId) : paneId !== undefined,
  );
  if (!shown) return false;
  server.activeTabId = shown.tabId;
  if (shown.paneId) usePaneLayoutTree().setFocusedPane(shown.tabId, shown.paneId);
  store.showServer(server);
  return true;
}
