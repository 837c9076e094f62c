import type { SavedFtpConnection } from '../../types/saved_ftp';
import { answerOf } from '../calls';
import { RecentConnectionsClient } from '../saved/recent_connections';
import { useFtpStore } from '../stores/ftp';
import { detailsOf } from '../stores/saved/ftp_access';

/** Opens a saved connection in a new tab. */
export function openConnection(record: SavedFtpConnection): void {
  // This only affects the order of recent connections, so opening doesn't wait for it.
  void RecentConnectionsClient.record('ftp', record.id);
  useFtpStore().setFtpDataConnect({ id: record.id, ...detailsOf(record) });
}

/** Opens a saved connection with its record as it is now. */
export async function openConnectionById(id: string): Promise<void> {
  const record = await answerOf(window.ftp.get(id));
  if (record) openConnection(record);
}
