/*
 * Presents an SFTP session as the connection that transfers work with. A session keeps one
 * connection object, and the sides, uploads and downloads made from it all act on that same
 * session.
 */
import { TransferError } from '../../../common/transfer_error';
import type { SftpSession } from '../../sftp/session';
import { tidyServer } from '../../sftp/tidy_server';
import type { TransferConnection } from '../connection';
import { filesInTime } from './bounded_wait';
import { SftpDownload } from './sftp_download';
import { SftpSide } from './sftp_side';
import { SftpUpload } from './sftp_upload';

/**
 * Weak keys let an entry go together with its session, so nothing has to be removed by hand.
 */
const connections = new WeakMap<SftpSession, TransferConnection>();

/** Gives the same connection for a session each time. */
export function sftpConnection(session: SftpSession): TransferConnection {
  const known = connections.get(session);
  if (known) return known;
  const { id, connectionKey, ended } = session;
  const connection: TransferConnection = {
    id,
    connectionKey,
    ended,
    // Read from the session at each use, like the two getters below, since a value copied here
    // would go stale.
    get place() {
      return session.place;
    },
    get isOpen() {
      return session.files !== undefined;
    },
    get isSilent() {
      return session.client?.isLost ?? false;
    },
    untilReached: () => session.untilReached(),
    settle: () => session.settle(),
    async tidy() {
      // Without open files this does nothing, whereas `side` fails.
      if (session.files) await tidyServer(session.files, session);
    },
    startWork: (stop) => session.startMoving(stop),
    abandon: () => session.abandon(),
    side(assertCurrent) {
      if (!session.files) throw new TransferError('SFTP_TRANSFER_DISCONNECTED');
      return new SftpSide(filesInTime(session.steady), assertCurrent);
    },
    send: (order) => new SftpUpload(order, session),
    fetch: (order) => new SftpDownload(order, session),
  };
  connections.set(session, connection);
  return connection;
}
