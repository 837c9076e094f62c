/*
 * Describes the calls by which files are changed for a page, each taking the IPC context of its
 * owner first, and exports a lazy provider of them.
 */
import { lazy } from '../../common/lazy';
import type {
  LocalFileAttributesRequest,
  LocalFileCreateRequest,
  LocalFileDeleteConfirmation,
  LocalFileDeleteMode,
  LocalFileDeleteResult,
  LocalFileMutationContext,
  LocalFileRenameRequest,
} from '../../types/local_file_editing';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import { LocalFileError } from '../local/path';

export interface LocalFileMutations {
  getMutationContext(owner: LocalIpcContext, path: string): Promise<LocalFileMutationContext>;
  create(owner: LocalIpcContext, request: LocalFileCreateRequest): Promise<{ path: string }>;
  rename(owner: LocalIpcContext, request: LocalFileRenameRequest): Promise<{ path: string }>;
  /**
   * Deleting takes two steps: the paths and the mode are named only here, while `delete` gets just
   * a request id and a confirmation id, so the confirmation has to stand for what was chosen.
   */
  prepareDelete(
    owner: LocalIpcContext,
    request: { paths: string[]; mode: LocalFileDeleteMode },
  ): Promise<LocalFileDeleteConfirmation>;
  delete(
    owner: LocalIpcContext,
    request: { requestId: string; confirmationId: string },
  ): Promise<LocalFileDeleteResult>;
  updateAttributes(owner: LocalIpcContext, request: LocalFileAttributesRequest): Promise<{ path: string }>;
}

/** Not built yet: each call is refused as one that this machine can't do. */
export const localFileMutations = lazy<LocalFileMutations>(() => {
  throw new LocalFileError('LOCAL_FILE_UNSUPPORTED');
});
