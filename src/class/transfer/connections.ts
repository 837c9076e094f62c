/** The open connections that transfers can go over. Another protocol joins here. */
import { THIS_MACHINE } from '../place';
import { sftpSessions } from '../sftp/sessions';
import { dropParts } from '../storage/files_beside';
import { tidyHere } from '../storage/tidy_here';
import type { TransferConnection } from './connection';
import { SftpTransferError } from './errors';
import { transferText } from './requests';
import { sftpConnection } from './sftp_connection';

export const openConnections = (): TransferConnection[] => sftpSessions().all().map(sftpConnection);

export function findConnection(termId: string): TransferConnection | undefined {
  const session = sftpSessions().get(termId);
  return session && sftpConnection(session);
}

/** By a saved host. */
export async function connectTo(hostId: string): Promise<TransferConnection> {
  const session = await sftpSessions().openSaved(hostId);
  await session.reachable.catch(() => {
    throw new SftpTransferError('SFTP_TRANSFER_DISCONNECTED');
  });
  return sftpConnection(session);
}

export const isClosing = (termId: string): boolean => sftpSessions().isClosing(termId);

/**
 * No attempt of these tasks follows: what they have left of large files goes, here at once, and on a server over the next
 * connection at the latest.
 */
export function forgetParts(isOver: (taskId: string) => boolean): void {
  const places = dropParts(isOver);
  if (places.size === 0) return;
  if (places.has(THIS_MACHINE)) void tidyHere();
  for (const connection of openConnections()) if (places.has(connection.place)) void connection.tidy();
}

export function requireLiveConnection(termId: unknown): TransferConnection {
  const connection = findConnection(transferText(termId, 256));
  if (!connection) throw new SftpTransferError('SFTP_TRANSFER_DISCONNECTED');
  return connection;
}

/** Belongs after every wait: a connection serves once, and nothing that was found over it holds for another one. */
export function assertLive(connection: TransferConnection): void {
  if (!connection.isOpen) throw new SftpTransferError('SFTP_TRANSFER_DISCONNECTED');
}
