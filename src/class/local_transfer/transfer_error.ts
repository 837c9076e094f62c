/** Every code with which a transfer, one of its items or a call about it can fail. */
export const LOCAL_TRANSFER_ERROR_CODES = [
  'LOCAL_REQUEST_INVALID',
  'LOCAL_REQUEST_CONFLICT',
  'LOCAL_CALLER_FORBIDDEN',
  'LOCAL_STATE_INVALID',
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
  'LOCAL_TRANSFER_LINK_UNSUPPORTED',
  'LOCAL_TRANSFER_CLIPBOARD_EXPIRED',
] as const;

export type LocalTransferErrorCode = (typeof LOCAL_TRANSFER_ERROR_CODES)[number];

/** Carries a code and nothing else: no path and no text of the system. */
export class LocalTransferError extends Error {
  override readonly name = 'LocalTransferError';

  constructor(readonly code: LocalTransferErrorCode) {
    super(code);
  }
}
