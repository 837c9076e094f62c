import {
  discardServerDraft,
  listServerDrafts,
  readServerDraft,
  saveServerDraft,
} from '../class/storage/server_drafts';
import type { ServerTextDraft } from '../types/server_text';
import { answer, ServiceBase } from './base';

/**
 * Texts that were typed into files on servers and aren't saved there yet. A server is named by the answer of
 * `serverOf` in its session.
 */
export class ServerText extends ServiceBase {
  /** Null if the draft no longer exists. */
  static readDraft(draftId: string) {
    return answer(() => readServerDraft(draftId));
  }

  /** Sorted with the newest first. */
  static listDrafts() {
    return answer(() => listServerDrafts());
  }

  /** Replaces an older draft with the same id. */
  static saveDraft(draft: ServerTextDraft) {
    return answer(() => saveServerDraft(draft));
  }

  static discardDraft(draftId: string) {
    return answer(() => discardServerDraft(draftId));
  }
}
