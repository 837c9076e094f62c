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
  /** A file was rewritten while it waited for its turn or was being sent. */
  'SFTP_TRANSFER_SOURCE_CHANGED',
  /** There is room for the new content only in the place of the old one. A retry asks whether to risk that. */
  'SFTP_TRANSFER_NO_ROOM_BESIDE',
  /** A part of the new content stands at the target. */
  'SFTP_TRANSFER_INCOMPLETE',
  /** The connection or the program ended before its turn had come. */
  'SFTP_TRANSFER_NOT_BEGUN',
  /** The server said no to a step, and the protocol has no word for why. */
  'SFTP_TRANSFER_REFUSED',
  /** It is too long for the target's file system, or has characters that this doesn't take. */
  'SFTP_TRANSFER_NAME_REFUSED',
  'SFTP_TRANSFER_READ_ONLY_DISK',
  'SFTP_TRANSFER_DISK_FAILED',
  /** The server took everything and kept less. */
  'SFTP_TRANSFER_NOT_STORED',
  /** The server could not pack or unpack a folder. */
  'SFTP_TRANSFER_ARCHIVE_FAILED',
  /** A socket, a pipe or a device; in a folder that goes over FTP also a link. */
  'SFTP_TRANSFER_NO_FILE',
  /** The target's disk reads its name like that of something else that goes there. */
  'SFTP_TRANSFER_NAMES_ALIKE',
  /** The target's disk holds no links. */
  'SFTP_TRANSFER_LINK_REFUSED',
  /** The target's disk holds no file of this size. */
  'SFTP_TRANSFER_FILE_TOO_LARGE',
  /** Links go along with the folder that they are in. */
  'SFTP_TRANSFER_LINK_ALONE',
] as const;

export type TransferErrorCode = (typeof TRANSFER_ERROR_CODES)[number];

/** Carries its code alone: no path, no host and no text of the system leaves the file transfers. */
export class TransferError extends CodedError<TransferErrorCode> {
  constructor(
    code: TransferErrorCode,
    options?: ErrorOptions,
    /** The one that was the reason: of several, or in a folder and from that on. */
    readonly file?: string,
  ) {
    super(code, code, options);
  }
}

/**
 * The system's codes, the numbers of the SFTP protocol, and what putting a file, moving a piece of it and running a
 * command fail with.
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
  // Also what the helper program fails with, of which only the code comes over.
  const own = TRANSFER_ERROR_CODES.find((one) => one === code);
  return own ?? CODES.get(code) ?? 'SFTP_TRANSFER_FAILED';
}

/** Runs some work whose every failure leaves it as one of the transfers' own. */
export async function withTransferCode<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof TransferError) throw error;
    throw new TransferError(transferErrorCode(error), { cause: error });
  }
}

/** A path that may not be looked at is no missing one. */
export function nullWhenMissing(error: unknown): null {
  if (transferErrorCode(error) === 'SFTP_TRANSFER_PATH_MISSING') return null;
  throw error;
}

/** The history can't be stored, and has said so itself. */
export function isToldByHistory(error: unknown): boolean {
  return ['SFTP_TRANSFER_WRITE_FAILED', 'SFTP_TRANSFER_STATE_INVALID'].includes(transferErrorCode(error));
}

/** What something was to replace is no longer what the person has agreed to replace. */
export const isTargetChanged = (error: unknown): boolean =>
  error instanceof TransferError && error.code === 'SFTP_TRANSFER_TARGET_CHANGED';
