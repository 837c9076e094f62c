/** The open connections that transfers can go over. Another protocol joins here and in `saved_servers.ts`. */

import { TransferError } from '../../common/transfer_error';
import { FTP_KEY, ftpSessions, openSavedFtp } from '../ftp/sessions';
import { THIS_MACHINE } from '../place';
import { sftpSessions } from '../sftp/sessions';
import { dropParts } from '../storage/files_beside';
import { tidyHere } from '../storage/tidy_here';
import type { TransferConnection } from './connection';
import { ftpConnection } from './ftp/ftp_connection';
import { transferText } from './requests';
import { isSavedFtp } from './saved_servers';
import { sftpConnection } from './sftp/sftp_connection';

export const openConnections = (): TransferConnection[] => [
  ...sftpSessions().all().map(sftpConnection),
  ...ftpSessions().all().map(ftpConnection),
];

export function findConnection(termId: string): TransferConnection | undefined {
  const session = sftpSessions().get(termId);
  if (session) return sftpConnection(session);
  const ftpSession = ftpSessions().find(termId);
  return ftpSession && ftpConnection(ftpSession);
}

/** Connects by the id of a saved host, or by the key of a saved FTP connection. */
export async function connectTo(hostId: string): Promise<TransferConnection> {
  if (isSavedFtp(hostId)) {
    return ftpConnection(ftpSessions().get(await openSavedFtp(hostId.slice(FTP_KEY.length))));
  }
  const session = await sftpSessions().openSaved(hostId);
  await session.reachable.catch(() => {
    throw new TransferError('SFTP_TRANSFER_DISCONNECTED');
  });
  return sftpConnection(session);
}

export const isClosing = (termId: string): boolean => sftpSessions().isClosing(termId);

/**
 * No attempt of these tasks follows: the parts of large files that they have left are removed, here at once,
 * and on a server over the next connection at the latest.
 */
export function forgetParts(isOver: (taskId: string) => boolean): void {
  const places = dropParts(isOver);
  if (places.size === 0) return;
  if (places.has(THIS_MACHINE)) void tidyHere();
  for (const connection of openConnections()) if (places.has(connection.place)) void connection.tidy();
}

export function requireLiveConnection(termId: unknown): TransferConnection {
  const connection = findConnection(transferText(termId, 256));
  if (!connection) throw new TransferError('SFTP_TRANSFER_DISCONNECTED');
  return connection;
}

/**
 * Call this after every wait: a connection is used once, and nothing that was found over it holds for another
 * one.
 */
export function assertLive(connection: TransferConnection): void {
  if (!connection.isOpen) throw new TransferError('SFTP_TRANSFER_DISCONNECTED');
}
