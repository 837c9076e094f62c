import { lazy } from '../../common/lazy';
import type { LocalFileSearchParams, LocalFileSearchStarted } from '../../types/local_file_search';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import { LocalFileError } from '../local/path';

export interface LocalFileSearches {
  search(owner: LocalIpcContext, params: LocalFileSearchParams): LocalFileSearchStarted;
  cancelSearch(owner: LocalIpcContext, params: unknown): void;
}

/** Not built yet: each call is refused as one that this machine can't do. */
export const localFileSearches = lazy<LocalFileSearches>(() => {
  throw new LocalFileError('LOCAL_FILE_UNSUPPORTED');
});
