/** Every code with which a transfer, one of its items or a call about it can fail. */
export const LOCAL_TRANSFER_ERROR_CODES = [
  'LOCAL_REQUEST_INVALID',
  'LOCAL_REQUEST_CONFLICT',
  'LOCAL_CALLER_FORBIDDEN',
  'LOCAL_STATE_INVALID',
  'LOCAL_DEVICE_STATE_INVALID',
  'LOCAL_STATE_WRITE_FAILED',
  'LOCAL_OPERATION_CANCELED',
  'LOCAL_OPERATION_TIMEOUT',
  'LOCAL_INTERNAL_ERROR',
  'LOCAL_PATH_INVALID',
  'LOCAL_FILE_NOT_FOUND',
  'LOCAL_FILE_PERMISSION_DENIED',
  'LOCAL_PLATFORM_UNSUPPORTED',
  'LOCAL_TRANSFER_NOT_FOUND',
  'LOCAL_TRANSFER_INVALID_TRANSITION',
  'LOCAL_TRANSFER_STALE_ATTEMPT',
  'LOCAL_TRANSFER_NOT_RESUMABLE',
  'LOCAL_TRANSFER_UNSUPPORTED',
  'LOCAL_TRANSFER_STATE_UNKNOWN',
  'LOCAL_TRANSFER_CONFLICT',
  'LOCAL_TRANSFER_SAME_FILE',
  'LOCAL_TRANSFER_LIMIT',
  'LOCAL_TRANSFER_BUSY',
  'LOCAL_TRANSFER_NO_SPACE',
  'LOCAL_TRANSFER_SOURCE_CHANGED',
  /** Somebody has changed what was to be replaced, after the person had agreed to that. */
  'LOCAL_TRANSFER_TARGET_CHANGED',
  'LOCAL_TRANSFER_LINK_UNSUPPORTED',
  'LOCAL_TRANSFER_CLIPBOARD_EXPIRED',
  /** The source is a socket, a pipe or a device. */
  'LOCAL_TRANSFER_NO_FILE',
  /** The target's disk takes no such name. */
  'LOCAL_TRANSFER_NAME_REFUSED',
  /** The target's disk reads its name like that of something else that goes there. */
  'LOCAL_TRANSFER_NAMES_ALIKE',
  /** The target's disk holds no links. */
  'LOCAL_TRANSFER_LINK_REFUSED',
  /** The target's disk holds no file of this size. */
  'LOCAL_TRANSFER_FILE_TOO_LARGE',
] as const;

export type LocalTransferErrorCode = (typeof LOCAL_TRANSFER_ERROR_CODES)[number];

/** Carries a code and nothing else: no path and no text of the system. */
export class LocalTransferError extends Error {
  override readonly name = 'LocalTransferError';

  constructor(readonly code: LocalTransferErrorCode) {
    super(code);
  }
}

const CODES: { readonly [code: string]: LocalTransferErrorCode } = {
  ENOSPC: 'LOCAL_TRANSFER_NO_SPACE',
  EDQUOT: 'LOCAL_TRANSFER_NO_SPACE',
  EFBIG: 'LOCAL_TRANSFER_FILE_TOO_LARGE',
  ENOENT: 'LOCAL_FILE_NOT_FOUND',
  ENODEV: 'LOCAL_FILE_NOT_FOUND',
  EEXIST: 'LOCAL_TRANSFER_CONFLICT',
  ENOTEMPTY: 'LOCAL_TRANSFER_CONFLICT',
  LOCAL_FILE_EXISTS: 'LOCAL_TRANSFER_CONFLICT',
  EACCES: 'LOCAL_FILE_PERMISSION_DENIED',
  EPERM: 'LOCAL_FILE_PERMISSION_DENIED',
  EROFS: 'LOCAL_FILE_PERMISSION_DENIED',
  ESHARE: 'LOCAL_FILE_PERMISSION_DENIED',
  LOCAL_FILE_READ_ONLY: 'LOCAL_FILE_PERMISSION_DENIED',
  ELOOP: 'LOCAL_TRANSFER_LINK_UNSUPPORTED',
  LOCAL_SYMLINK_LOOP: 'LOCAL_TRANSFER_LINK_UNSUPPORTED',
  LOCAL_FILE_CHANGED: 'LOCAL_TRANSFER_SOURCE_CHANGED',
  LOCAL_OPERATION_OUTCOME_UNKNOWN: 'LOCAL_TRANSFER_STATE_UNKNOWN',
  EINVAL: 'LOCAL_PATH_INVALID',
  ENAMETOOLONG: 'LOCAL_PATH_INVALID',
  ENOTDIR: 'LOCAL_TRANSFER_UNSUPPORTED',
  EXDEV: 'LOCAL_TRANSFER_UNSUPPORTED',
  ENOSYS: 'LOCAL_TRANSFER_UNSUPPORTED',
  EOPNOTSUPP: 'LOCAL_TRANSFER_UNSUPPORTED',
  ENOTSUP: 'LOCAL_TRANSFER_UNSUPPORTED',
  ETIMEDOUT: 'LOCAL_OPERATION_TIMEOUT',
};

/** What a transfer reports of any failure; of the file system's own words nothing is kept. */
export function localTransferErrorCode(error: unknown): LocalTransferErrorCode {
  const code = error instanceof Error && 'code' in error ? String(error.code) : '';
  const known = CODES[code] ?? LOCAL_TRANSFER_ERROR_CODES.find((own) => own === code);
  return known ?? (code.startsWith('LOCAL_') ? 'LOCAL_TRANSFER_UNSUPPORTED' : 'LOCAL_INTERNAL_ERROR');
}

/** How a transfer ends that stops with this code. */
export function endStateOf(code: LocalTransferErrorCode): 'canceled' | 'unknown' | 'failed' {
  if (code === 'LOCAL_OPERATION_CANCELED') return 'canceled';
  return code === 'LOCAL_TRANSFER_STATE_UNKNOWN' ? 'unknown' : 'failed';
}
