/*
 * Presents an FTP session as the connection that transfers work with. The map keeps one connection
 * for each session, so callers who ask twice share one inTurn limit. Most calls pass on to the
 * session, and send and fetch both go to newFtpTransfer.
 */
import pLimit from 'p-limit';
import type { FtpSession } from '../../ftp/sessions';
import { tidyServer } from '../../ftp/tidy_server';
import { FILES_AT_ONCE } from '../../ftp/transfer_lines';
import { isTidy } from '../../storage/files_beside';
import type { TransferConnection } from '../connection';
import { FtpSide } from './ftp_side';
import { newFtpTransfer } from './new_ftp_transfer';

const connections = new WeakMap<FtpSession, TransferConnection>();

/** Gives the same connection for a session each time. */
export function ftpConnection(session: FtpSession): TransferConnection {
  const known = connections.get(session);
  if (known) return known;
  const { id, connectionKey, place, ended } = session;
  const connection: TransferConnection = {
    ...{ id, connectionKey, place, ended },
    // A getter asks the session each time; a copy, like the fields spread above, would keep the
    // state from when the connection was made.
    get isOpen() {
      return session.isOpen;
    },
    inTurn: pLimit(FILES_AT_ONCE),
    get isSilent() {
      return session.isSilent;
    },
    async untilReached() {
      await session.isThere();
      await session.untilReached();
    },
    // Unlike tidy below, this leaves a place alone that isTidy already holds for.
    async settle() {
      if (!isTidy(place)) await session.tidy(tidyServer);
    },
    tidy: () => session.tidy(tidyServer),
    startWork: (stop) => session.startWork(stop),
    abandon: () => session.abandon(),
    side: (assertCurrent) => new FtpSide(session, assertCurrent),
    send: (order) => newFtpTransfer(order, session),
    fetch: (order) => newFtpTransfer(order, session),
  };
  connections.set(session, connection);
  return connection;
}
