import { NO_ANSWER } from '../types/service_result';
import { CodedError } from './errors';

export const TRANSFER_ERROR_CODES = [
  'SFTP_TRANSFER_INVALID',
  'SFTP_TRANSFER_NOT_FOUND',
  'SFTP_TRANSFER_SOURCE_MISMATCH',
  'SFTP_TRANSFER_DISCONNECTED',
  'SFTP_TRANSFER_STALE_ATTEMPT',
  'SFTP_TRANSFER_UNSUPPORTED',
  'SFTP_TRANSFER_BUSY',
  'SFTP_TRANSFER_LIMIT',
  'SFTP_TRANSFER_STATE_INVALID',
  /** What this device remembers can't be read, and earlier versions kept their transfers there. */
  'SFTP_TRANSFER_DEVICE_STATE_INVALID',
  'SFTP_TRANSFER_WRITE_FAILED',
  'SFTP_TRANSFER_UNKNOWN',
  'SFTP_TRANSFER_FAILED',
  'SFTP_TRANSFER_CANCELED',
  'SFTP_TRANSFER_TIMEOUT',
  'SFTP_TRANSFER_PATH_MISSING',
  'SFTP_TRANSFER_PERMISSION',
  'SFTP_TRANSFER_NO_SPACE',
  'SFTP_TRANSFER_CONFLICT',
  'SFTP_TRANSFER_TARGET_CHANGED',
  'SFTP_TRANSFER_TYPE_MISMATCH',
  'SFTP_TRANSFER_RETRY_EXPIRED',
  'SFTP_TRANSFER_ARCHIVE_UNSAFE',
  /** The source file was changed while it waited for its turn or was being sent. */
  'SFTP_TRANSFER_SOURCE_CHANGED',
  /**
   * The disk has no room for the new content beside the old one, only in its place. A retry asks the person
   * whether to risk that.
   */
  'SFTP_TRANSFER_NO_ROOM_BESIDE',
  /** Only a part of the new content is at the target. */
  'SFTP_TRANSFER_INCOMPLETE',
  /** The connection or the program ended before the transfer's turn had come. */
  'SFTP_TRANSFER_NOT_BEGUN',
  /** The server refused a step, and the protocol has no code for the reason. */
  'SFTP_TRANSFER_REFUSED',
  /** The name is too long for the target's file system, or has characters that it doesn't accept. */
  'SFTP_TRANSFER_NAME_REFUSED',
  'SFTP_TRANSFER_READ_ONLY_DISK',
  'SFTP_TRANSFER_DISK_FAILED',
  /** The server accepted everything, but the file there is smaller. */
  'SFTP_TRANSFER_NOT_STORED',
  /** The server could not pack or unpack a folder. */
  'SFTP_TRANSFER_ARCHIVE_FAILED',
  /**
   * The item is a socket, a pipe or a device. In a folder that is transferred by FTP, it may also be a link.
   */
  'SFTP_TRANSFER_NO_FILE',
  /** The target's disk doesn't distinguish the name from that of another item of the same transfer. */
  'SFTP_TRANSFER_NAMES_ALIKE',
  /** The target's disk can't store links. */
  'SFTP_TRANSFER_LINK_REFUSED',
  /** The target's disk can't store a file of this size. */
  'SFTP_TRANSFER_FILE_TOO_LARGE',
  /** A single link can't be transferred. Links are transferred only within their folder. */
  'SFTP_TRANSFER_LINK_ALONE',
] as const;

export type TransferErrorCode = (typeof TRANSFER_ERROR_CODES)[number];

/** An error of a file transfer. Only its code is passed on: no path, no host and no text of the system. */
export class TransferError extends CodedError<TransferErrorCode> {
  constructor(
    code: TransferErrorCode,
    options?: ErrorOptions,
    /**
     * The file that caused the error, when there are several. For one inside a folder, the path begins with
     * that folder.
     */
    readonly file?: string,
  ) {
    super(code, code, options);
  }
}

/**
 * The transfer's code for each error code of the system, each status number of the SFTP protocol, and each
 * code for a failed write, a failed piece of a file or a failed command.
 */
const CODES = new Map<unknown, TransferErrorCode>([
  ['ENOENT', 'SFTP_TRANSFER_PATH_MISSING'],
  [2, 'SFTP_TRANSFER_PATH_MISSING'],
  ['EACCES', 'SFTP_TRANSFER_PERMISSION'],
  ['EPERM', 'SFTP_TRANSFER_PERMISSION'],
  [3, 'SFTP_TRANSFER_PERMISSION'],
  ['ENOSPC', 'SFTP_TRANSFER_NO_SPACE'],
  ['EDQUOT', 'SFTP_TRANSFER_NO_SPACE'],
  ['EEXIST', 'SFTP_TRANSFER_TARGET_CHANGED'],
  ['ENOTEMPTY', 'SFTP_TRANSFER_TARGET_CHANGED'],
  ['ENOTDIR', 'SFTP_TRANSFER_TYPE_MISMATCH'],
  ['EISDIR', 'SFTP_TRANSFER_TYPE_MISMATCH'],
  ['ENAMETOOLONG', 'SFTP_TRANSFER_NAME_REFUSED'],
  [5, 'SFTP_TRANSFER_NAME_REFUSED'],
  ['EROFS', 'SFTP_TRANSFER_READ_ONLY_DISK'],
  ['EIO', 'SFTP_TRANSFER_DISK_FAILED'],
  ['ESTALE', 'SFTP_TRANSFER_DISK_FAILED'],
  [4, 'SFTP_TRANSFER_REFUSED'],
  [8, 'SFTP_TRANSFER_REFUSED'],
  ['FILE_EXISTS', 'SFTP_TRANSFER_TARGET_CHANGED'],
  ['NO_FILE', 'SFTP_TRANSFER_TYPE_MISMATCH'],
  ['OTHER_KIND', 'SFTP_TRANSFER_TYPE_MISMATCH'],
  ['FILE_REFUSED', 'SFTP_TRANSFER_PERMISSION'],
  ['FILE_NOT_STORED', 'SFTP_TRANSFER_NOT_STORED'],
  ['FILE_NO_SPACE', 'SFTP_TRANSFER_NO_SPACE'],
  ['FILE_NO_ROOM_BESIDE', 'SFTP_TRANSFER_NO_ROOM_BESIDE'],
  ['FILE_INCOMPLETE', 'SFTP_TRANSFER_INCOMPLETE'],
  ['PIECE_MISSING', 'SFTP_TRANSFER_SOURCE_CHANGED'],
  ['PIECE_NOT_WRITTEN', 'SFTP_TRANSFER_NO_SPACE'],
  ['COMMAND_UNKNOWN', 'SFTP_TRANSFER_UNKNOWN'],
  [NO_ANSWER, 'SFTP_TRANSFER_TIMEOUT'],
]);

export function transferErrorCode(error: unknown): TransferErrorCode {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  // Errors from the helper program arrive with only their code, so the error's class isn't checked.
  const own = TRANSFER_ERROR_CODES.find((one) => one === code);
  return own ?? CODES.get(code) ?? 'SFTP_TRANSFER_FAILED';
}

/** Runs some work, and turns every error into one with a code of the transfers. */
export async function withTransferCode<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof TransferError) throw error;
    throw new TransferError(transferErrorCode(error), { cause: error });
  }
}

/**
 * Returns null if an error means that the path doesn't exist, and throws any other error. A path without
 * permission to look at it doesn't count as missing.
 */
export function nullWhenMissing(error: unknown): null {
  if (transferErrorCode(error) === 'SFTP_TRANSFER_PATH_MISSING') return null;
  throw error;
}

/** Whether the error is about the history, which has already told the person that it can't be stored. */
export function isToldByHistory(error: unknown): boolean {
  return ['SFTP_TRANSFER_WRITE_FAILED', 'SFTP_TRANSFER_STATE_INVALID'].includes(transferErrorCode(error));
}

/** Whether a file that was to be replaced is no longer the one that the person has agreed to replace. */
export const isTargetChanged = (error: unknown): boolean =>
  error instanceof TransferError && error.code === 'SFTP_TRANSFER_TARGET_CHANGED';
