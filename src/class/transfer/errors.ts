import { CodedError } from '../../common/errors';
import type { TransferErrorCode } from './types';

/** Carries its code alone: no path, no host and no text of the system leaves the file transfers. */
export class SftpTransferError extends CodedError<TransferErrorCode> {
  constructor(code: TransferErrorCode, options?: ErrorOptions) {
    super(code, code, options);
  }
}

/** The system's codes and the numbers of the SFTP protocol. */
const CODES = new Map<unknown, TransferErrorCode>([
  ['ENOENT', 'SFTP_TRANSFER_PATH_MISSING'],
  [2, 'SFTP_TRANSFER_PATH_MISSING'],
  ['EACCES', 'SFTP_TRANSFER_PERMISSION'],
  ['EPERM', 'SFTP_TRANSFER_PERMISSION'],
  [3, 'SFTP_TRANSFER_PERMISSION'],
  ['ENOSPC', 'SFTP_TRANSFER_NO_SPACE'],
]);

export function transferErrorCode(error: unknown): TransferErrorCode {
  if (error instanceof SftpTransferError) return error.code;
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  return CODES.get(code) ?? 'SFTP_TRANSFER_FAILED';
}
