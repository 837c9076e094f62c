import type { MoveRequest } from '../../native/operations';
import type { LocalPlatform } from '../../types/local_profile';
import { nativeHelper } from '../local/native_helper';
import { LocalFileError } from '../local/path';
import { requireOwnPlatform, throughDescriptor } from '../local_file/native_calls';
import { LocalTransferError, type LocalTransferErrorCode } from './transfer_error';

const CODES: { readonly [error: string]: LocalTransferErrorCode } = {
  LOCAL_FILE_CHANGED: 'LOCAL_TRANSFER_SOURCE_CHANGED',
  EEXIST: 'LOCAL_TRANSFER_CONFLICT',
  ENOTEMPTY: 'LOCAL_TRANSFER_CONFLICT',
  EPERM: 'LOCAL_FILE_PERMISSION_DENIED',
  EACCES: 'LOCAL_FILE_PERMISSION_DENIED',
  EROFS: 'LOCAL_FILE_PERMISSION_DENIED',
  ESHARE: 'LOCAL_FILE_PERMISSION_DENIED',
  ENOENT: 'LOCAL_FILE_NOT_FOUND',
  ENOSPC: 'LOCAL_TRANSFER_NO_SPACE',
  EDQUOT: 'LOCAL_TRANSFER_NO_SPACE',
};

/**
 * Gives exactly the node that was looked at a new name, in any folder of its volume. Nothing is replaced.
 * Another volume is the raw error "EXDEV", since only the caller can decide to copy; an outcome that
 * nobody can tell is a `LocalFileError`.
 */
export async function renameLocalTransferNoReplace(
  input: MoveRequest,
  platform: LocalPlatform,
  signal: AbortSignal,
): Promise<void> {
  requireOwnPlatform(platform);
  const source = throughDescriptor(input.source, input.expected.parentDescriptor);
  await withTransferCodes(nativeHelper.change('move', { ...input, source }, { signal }));
}

async function withTransferCodes(call: Promise<void>): Promise<void> {
  try {
    await call;
  } catch (error) {
    const code = error instanceof Error && 'code' in error ? String(error.code) : '';
    if (CODES[code]) throw new LocalTransferError(CODES[code]);
    if (error instanceof LocalFileError || code === 'EXDEV') throw error;
    throw new LocalTransferError('LOCAL_TRANSFER_UNSUPPORTED');
  }
}
