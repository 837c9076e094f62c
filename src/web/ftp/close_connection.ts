import { closeParts } from '../open_parts';
import { useFtpStore } from '../stores/ftp';

/** The key by which a connection's texts are registered in `open_parts.ts`. */
export const resourceKeyOf = (connectionId: string) => `ftp:${connectionId}`;

const error = 'sftpFiles.closeError';

/** Asks about unsaved texts, and about transfers that would end. */
const mayClose = (connectionId: string, tabIds?: string[]) =>
  closeParts(
    { resourceKey: resourceKeyOf(connectionId), tabIds },
    { errors: { failed: error, held: error } },
  );

export async function closeConnection(id: string): Promise<void> {
  if (await mayClose(id)) useFtpStore().removeFtpConnection(id);
}

export async function closeTabs(id: string, keys: number[]): Promise<void> {
  const connection = useFtpStore().findConnection(id);
  if (connection && (await mayClose(id, keys.map(String))))
    connection.tabList = connection.tabList.filter(({ key }) => !keys.includes(key));
}
