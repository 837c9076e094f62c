import { localFileDeletions } from '../class/local_file/changes/deletions';
import { localFileMutations } from '../class/local_file/changes/mutations';
import { localFileState } from '../class/local_file/device_state';
import { localFileLayout } from '../class/local_file/layout';
import { localFiles } from '../class/local_file/listing';
import { localFilePreviews } from '../class/local_file/previews/previews';
import { localFileSearches } from '../class/local_file/search';
import { localFilePrograms } from '../class/local_file/system_programs';
import { localFileTexts } from '../class/local_file/texts/texts';
import { isDiskFull } from '../common/errors';
import { localErrorLog } from '../local/error_log';
import { localFileErrorCode } from '../local/path';
import type {
  LocalFileLayoutPreferences,
  LocalFileListRequest,
  LocalFilePreferences,
  LocalFileView,
} from '../types/local_file';
import type {
  LocalFileAttributesRequest,
  LocalFileCreateRequest,
  LocalFileDeleteMode,
  LocalFileOpenRequest,
  LocalFileRenameRequest,
  LocalTextDraftRequest,
  LocalTextOpenRequest,
  LocalTextSaveRequest,
} from '../types/local_file_editing';
import type { LocalFileSearchParams } from '../types/local_file_search';
import type { LocalIpcContext } from '../types/local_ipc_context';
import { answerLocal, type Surplus } from './answer_local';
import { ServiceBase } from './base';

/** The files of this machine. Results of a search arrive on `local_file_search_callbacks`. */
export class LocalFile extends ServiceBase {
  static override readonly requiresIpcContext = true;

  static getLayoutPreferences(context: LocalIpcContext, ...surplus: Surplus) {
    return run(context, surplus, () => localFileLayout().get());
  }

  static setLayoutPreferences(
    context: LocalIpcContext,
    params: LocalFileLayoutPreferences,
    ...surplus: Surplus
  ) {
    return run(context, surplus, () => localFileLayout().set(params));
  }

  /** The places to start browsing from: the home folder, drives, mounted disks and network shares. */
  static getLocations(context: LocalIpcContext, ...surplus: Surplus) {
    return run(context, surplus, () => localFiles().getLocations(context));
  }

  static getState(context: LocalIpcContext, ...surplus: Surplus) {
    return run(context, surplus, () => localFileState().get());
  }

  static updatePreferences(context: LocalIpcContext, params: LocalFilePreferences, ...surplus: Surplus) {
    return run(context, surplus, () => localFileState().updatePreferences(params));
  }

  static setDirectoryView(
    context: LocalIpcContext,
    params: { path: string; view: LocalFileView },
    ...surplus: Surplus
  ) {
    return run(context, surplus, () => localFileState().setDirectoryView(params));
  }

  /** The next entries of a folder. Call this again with the cursor from the answer until it is done. */
  static list(context: LocalIpcContext, params: LocalFileListRequest, ...surplus: Surplus) {
    return run(context, surplus, () => localFiles().list(context, params));
  }

  static cancelList(context: LocalIpcContext, requestId: string, ...surplus: Surplus) {
    return run(context, surplus, () => localFiles().cancelList(context, requestId));
  }

  /** Starts a search, and answers as soon as it is accepted. */
  static search(context: LocalIpcContext, params: LocalFileSearchParams, ...surplus: Surplus) {
    return run(context, surplus, () => localFileSearches().search(context, params));
  }

  static cancelSearch(
    context: LocalIpcContext,
    params: { requestId: string } | { taskId: string },
    ...surplus: Surplus
  ) {
    return run(context, surplus, () => localFileSearches().cancelSearch(context, params));
  }

  static stat(context: LocalIpcContext, path: string, ...surplus: Surplus) {
    return run(context, surplus, () => localFiles().stat(context, path));
  }

  static preview(context: LocalIpcContext, params: LocalFileOpenRequest, ...surplus: Surplus) {
    return run(context, surplus, () => localFilePreviews().preview(context, params));
  }

  static cancelPreview(context: LocalIpcContext, requestId: string, ...surplus: Surplus) {
    return run(context, surplus, () => localFilePreviews().cancel(context, requestId));
  }

  static releasePreview(context: LocalIpcContext, resourceId: string, ...surplus: Surplus) {
    return run(context, surplus, () => localFilePreviews().release(context, resourceId));
  }

  static openWithSystem(context: LocalIpcContext, path: string, ...surplus: Surplus) {
    return run(context, surplus, () => localFilePrograms().open(context, path));
  }

  static revealInFolder(context: LocalIpcContext, path: string, ...surplus: Surplus) {
    return run(context, surplus, () => localFilePrograms().show(context, path));
  }

  static readText(context: LocalIpcContext, params: LocalTextOpenRequest, ...surplus: Surplus) {
    return run(context, surplus, () => localFileTexts().readText(context, params));
  }

  static cancelReadText(context: LocalIpcContext, requestId: string, ...surplus: Surplus) {
    return run(context, surplus, () => localFileTexts().cancelRead(context, requestId));
  }

  static saveText(context: LocalIpcContext, params: LocalTextSaveRequest, ...surplus: Surplus) {
    return run(context, surplus, () => localFileTexts().saveText(context, params));
  }

  /** Asks for the new name, and saves the text there. Null if the person has chosen none. */
  static saveTextAs(context: LocalIpcContext, params: LocalTextSaveRequest, ...surplus: Surplus) {
    return run(context, surplus, () => localFileTexts().saveTextAs(context, params));
  }

  static saveDraft(context: LocalIpcContext, params: LocalTextDraftRequest, ...surplus: Surplus) {
    return run(context, surplus, () => localFileTexts().saveDraft(context, params));
  }

  static discardDraft(context: LocalIpcContext, draftId: string, ...surplus: Surplus) {
    return run(context, surplus, () => localFileTexts().discardDraft(context, draftId));
  }

  /** All texts that were typed and never saved. If there are too many, no new ones can be stored. */
  static listDrafts(context: LocalIpcContext, ...surplus: Surplus) {
    return run(context, surplus, () => localFileTexts().listDrafts(context));
  }

  static closeText(context: LocalIpcContext, documentId: string, ...surplus: Surplus) {
    return run(context, surplus, () => localFileTexts().closeText(context, documentId));
  }

  /** Tells what can be done to a file or folder, and the version that each change of it has to name. */
  static getMutationContext(context: LocalIpcContext, path: string, ...surplus: Surplus) {
    return run(context, surplus, () => localFileMutations().getMutationContext(context, path));
  }

  static create(context: LocalIpcContext, params: LocalFileCreateRequest, ...surplus: Surplus) {
    return run(context, surplus, () => localFileMutations().create(context, params));
  }

  static rename(context: LocalIpcContext, params: LocalFileRenameRequest, ...surplus: Surplus) {
    return run(context, surplus, () => localFileMutations().rename(context, params));
  }

  /** Prepares a deletion, and gives what the person has to confirm. Nothing is deleted yet. */
  static prepareDelete(
    context: LocalIpcContext,
    params: { paths: string[]; mode: LocalFileDeleteMode },
    ...surplus: Surplus
  ) {
    return run(context, surplus, () => localFileDeletions().prepare(context, params));
  }

  static delete(
    context: LocalIpcContext,
    params: { requestId: string; confirmationId: string },
    ...surplus: Surplus
  ) {
    return run(context, surplus, () => localFileDeletions().delete(context, params));
  }

  static updateAttributes(context: LocalIpcContext, params: LocalFileAttributesRequest, ...surplus: Surplus) {
    return run(context, surplus, () => localFileMutations().updateAttributes(context, params));
  }

  static addFavorite(context: LocalIpcContext, params: { path: string; name?: string }, ...surplus: Surplus) {
    return run(context, surplus, () => localFiles().addFavorite(context, params));
  }

  static renameFavorite(context: LocalIpcContext, params: { id: string; name: string }, ...surplus: Surplus) {
    return run(context, surplus, () => localFileState().renameFavorite(params));
  }

  /** Moves a favorite one place up (-1) or down (1). */
  static moveFavorite(context: LocalIpcContext, params: { id: string; offset: -1 | 1 }, ...surplus: Surplus) {
    return run(context, surplus, () => localFileState().moveFavorite(params));
  }

  static removeFavorite(context: LocalIpcContext, id: string, ...surplus: Surplus) {
    return run(context, surplus, () => localFileState().removeFavorite(id));
  }
}

const FAILED = '本机文件操作未完成';

const FAILURES = {
  failed: FAILED,
  gone: '本机文件调用者已失效',
  codeOf: (error: unknown) => (isDiskFull(error) ? 'LOCAL_FILE_NO_SPACE' : localFileErrorCode(error)),
  /** All other codes are ordinary answers, and no faults of the program. */
  log(error: unknown, code: string) {
    if (code === 'LOCAL_INTERNAL_ERROR')
      localErrorLog.write({ operation: '本机文件', code, summary: FAILED, error });
  },
};

function run<T>(context: LocalIpcContext, surplus: Surplus, work: () => T | Promise<T>) {
  return answerLocal(context, surplus, FAILURES, work);
}
