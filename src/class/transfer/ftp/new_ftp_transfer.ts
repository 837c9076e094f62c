import { dirname, posix } from 'node:path';
import { FtpFileType, type FtpRemoteItem } from '../../../types/ftp_session';
import { namesIn } from '../../ftp/listing';
import type { FtpLine, FtpSession } from '../../ftp/sessions';
import type { TransferOrder } from '../execution';
import { type DownloadBatch, downloadItem } from './downloads';
import { FtpTransfer } from './ftp_transfer';
import type { MovedItem } from './moved_item';
import { SentPaths } from './sent_paths';
import { type UploadBatch, uploadItem } from './uploads';

/** What the FTP screen knows of an item that it sends or fetches. A retry from the list of transfers knows none of it. */
export interface FtpItemOptions extends Partial<UploadBatch & DownloadBatch> {
  /** The kind of a downloaded item. The task's record only tells whether it is a folder. */
  type?: FtpRemoteItem['type'];
  /**
   * The end of an earlier transfer whose name may be the same to the disk that both go to: only once the first is there
   * does the second one find out.
   */
  earlier?: Promise<void> | undefined;
}

/** Builds one attempt at sending or fetching a file or folder over FTP. */
export function newFtpTransfer(
  order: TransferOrder,
  session: FtpSession,
  { type, earlier, ...batch }: FtpItemOptions = {},
): FtpTransfer {
  const { task, allowOverwrite: mayReplace } = order;
  const { direction, sourcePath, targetPath, isDirectory } = task;
  const line = session.newTransferLine();
  let item: MovedItem;
  if (direction === 'upload') {
    const taken = (way: FtpLine) => namesIn(way, posix.dirname(targetPath));
    const options = { taken, sentPaths: new SentPaths(), mayReplace, ...batch };
    item = uploadItem(line, sourcePath, targetPath, options);
  } else {
    const recorded = isDirectory ? FtpFileType.directory : FtpFileType.file;
    const remote = { path: sourcePath, type: type ?? recorded };
    item = downloadItem(line, remote, dirname(targetPath), { made: new Map(), mayReplace, ...batch });
  }
  return new FtpTransfer(order, session, line, earlier ? after(earlier, item) : item);
}

const after = (earlier: Promise<void>, item: MovedItem): MovedItem => ({
  ...item,
  async prepare(...given) {
    await earlier;
    return item.prepare(...given);
  },
});
