/*
 * Declares the calls for reading and saving local texts and for keeping drafts of them, and
 * exports a lazy value of that type whose factory only throws.
 */
import { lazy } from '../../common/lazy';
import type {
  LocalFileOpenRequest,
  LocalTextDocument,
  LocalTextDraftInfo,
  LocalTextDraftReceipt,
  LocalTextDraftRequest,
  LocalTextSaveRequest,
  LocalTextSaveResult,
} from '../../types/local_file_editing';
import type { LocalIpcContext } from '../../types/local_ipc_context';
import { LocalFileError } from '../local/path';

export interface LocalFileTexts {
  readText(owner: LocalIpcContext, request: LocalFileOpenRequest): Promise<LocalTextDocument>;
  cancelRead(owner: LocalIpcContext, requestId: string): Promise<void>;
  saveText(owner: LocalIpcContext, request: LocalTextSaveRequest): Promise<LocalTextSaveResult>;
  /** Null when the person has chosen no name. */
  saveTextAs(owner: LocalIpcContext, request: LocalTextSaveRequest): Promise<LocalTextSaveResult | null>;
  saveDraft(owner: LocalIpcContext, request: LocalTextDraftRequest): Promise<LocalTextDraftReceipt>;
  discardDraft(owner: LocalIpcContext, draftId: string): Promise<void>;
  listDrafts(owner: LocalIpcContext): Promise<LocalTextDraftInfo[]>;
  closeText(owner: LocalIpcContext, documentId: string): Promise<void>;
}

/** Not built yet: each call is refused as one that this machine can't do. */
export const localFileTexts = lazy<LocalFileTexts>(() => {
  // Thrown while the value is being made, so no object with these methods comes into being and no
  // argument is looked at. The declared return type of the factory still lets callers be checked
  // against the whole interface.
  throw new LocalFileError('LOCAL_FILE_UNSUPPORTED');
});
