/*
 * Describes what a page document may ask about local files. Each call names its owner, and a
 * preview is called off by its request id or given back by its resource id.
 */
import { lazy } from '../../common/lazy';
import type { LocalFileOpenRequest, LocalFilePreviewResult } from '../../types/local_file_editing';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import { LocalFileError } from '../local/path';

export interface LocalFilePreviews {
  preview(owner: LocalIpcContext, request: LocalFileOpenRequest): Promise<LocalFilePreviewResult>;
  /**
   * Takes the request's own id, which the caller knows before there is any result.
   */
  cancel(owner: LocalIpcContext, requestId: string): Promise<void>;
  release(owner: LocalIpcContext, resourceId: string): Promise<void>;
  openWithSystem(owner: LocalIpcContext, path: string): Promise<void>;
  revealInFolder(owner: LocalIpcContext, path: string): Promise<void>;
}

/** Not built yet: each call is refused as one that this machine can't do. */
export const localFilePreviews = lazy<LocalFilePreviews>(() => {
  throw new LocalFileError('LOCAL_FILE_UNSUPPORTED');
});
