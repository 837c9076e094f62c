import type { SavedFtpConnection } from '../../types/saved_ftp';
import { answerOf } from '../calls';
import { reopenLost } from '../reconnect_groups';
import { RecentConnectionsClient } from '../saved/recent_connections';
import { useFtpStore } from '../stores/ftp';
import { detailsOf } from '../stores/saved/ftp_access';
import { resourceKeyOf } from './close_connection';

/** Opens a saved connection in a new tab. If one of its tabs has lost the server, that one comes back instead. */
export function openConnection(record: SavedFtpConnection): void {
  // This only affects the order of recent connections, so opening doesn't wait for it.
  void RecentConnectionsClient.record('ftp', record.id);
  const { id } = record;
  const store = useFtpStore();
  const open = store.findConnection(id);
  if (open) Object.assign(open, detailsOf(record));
  const lost = reopenLost(resourceKeyOf(id), String(open?.activeKey));
  if (!lost) {
    store.setFtpDataConnect({ id, ...detailsOf(record) });
    return;
  }
  store.showTab(id, Number(lost.tabId));
  store.showConnection(id);
}

/** Opens a saved connection with its record as it is now. */
export async function openConnectionById(id: string): Promise<void> {
  const record = await answerOf(window.ftp.get(id));
  if (record) openConnection(record);
}
