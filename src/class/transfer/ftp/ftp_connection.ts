import { posix } from 'node:path';
import pLimit from 'p-limit';
import { FtpFileType } from '../../../types/ftp_session';
import { namesIn } from '../../ftp/listing';
import type { FtpSession } from '../../ftp/sessions';
import { tidyServer } from '../../ftp/tidy_server';
import { FILES_AT_ONCE, type TransferLine } from '../../ftp/transfer_lines';
import { isTidy } from '../../storage/files_beside';
import type { TransferConnection } from '../connection';
import type { TransferOrder } from '../execution';
import { localPaths } from '../targets';
import { downloadItem } from './downloads';
import { FtpSide } from './ftp_side';
import { FtpTransfer } from './ftp_transfer';
import type { MovedItem } from './moved_item';
import { SentPaths } from './sent_paths';
import { uploadItem } from './uploads';

const connections = new WeakMap<FtpSession, TransferConnection>();

/** Gives the same connection for a session each time. */
export function ftpConnection(session: FtpSession): TransferConnection {
  const known = connections.get(session);
  if (known) return known;
  const { id, connectionKey, place, ended } = session;
  const begin =
    (itemOf: (order: TransferOrder, line: TransferLine) => MovedItem) => (order: TransferOrder) => {
      const line = session.newTransferLine();
      return new FtpTransfer(order, session, line, itemOf(order, line));
    };
  const connection: TransferConnection = {
    ...{ id, connectionKey, place, ended },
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
    async settle() {
      if (!isTidy(place)) await session.tidy(tidyServer);
    },
    tidy: () => session.tidy(tidyServer),
    startWork: (stop) => session.startWork(stop),
    abandon: () => session.abandon(),
    side: (assertCurrent) => new FtpSide(session, assertCurrent),
    send: begin(({ task: { sourcePath, targetPath }, allowOverwrite: mayReplace }, line) => {
      const taken = () => namesIn(line, posix.dirname(targetPath));
      const batch = { taken, sentPaths: new SentPaths(), mayReplace };
      return uploadItem(line, sourcePath, targetPath, batch);
    }),
    fetch: begin(({ task: { sourcePath, targetPath, isDirectory }, allowOverwrite: mayReplace }, line) => {
      const item = { path: sourcePath, type: isDirectory ? FtpFileType.directory : FtpFileType.file };
      const folder = localPaths(process.platform).dirname(targetPath);
      return downloadItem(line, item, folder, { made: new Map(), mayReplace });
    }),
  };
  connections.set(session, connection);
  return connection;
}
