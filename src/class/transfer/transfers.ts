import { lazy } from '../../common/lazy';
import { SftpTransferError } from './errors';
import type { Transfers } from './types';

/** The file transfers over SSH. */
export const transfers = lazy<Transfers>(() => {
  throw new SftpTransferError('SFTP_TRANSFER_UNSUPPORTED');
});
