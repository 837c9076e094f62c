import {
  discardServerDraft,
  listServerDrafts,
  readServerDraft,
  saveServerDraft,
} from '../class/storage/server_drafts';
import type { ServerTextDraft } from '../types/server_text';
import { answer, ServiceBase } from './base';

/** What is typed into files of servers, until it is saved there. A server is named by `serverOf` of its session. */
export class ServerText extends ServiceBase {
  /** Null when it has gone. */
  static readDraft(draftId: string) {
    return answer(() => readServerDraft(draftId));
  }

  /** The newest first. */
  static listDrafts() {
    return answer(() => listServerDrafts());
  }

  /** Takes the place of an older draft of the same id. */
  static saveDraft(draft: ServerTextDraft) {
    return answer(() => saveServerDraft(draft));
  }

  static discardDraft(draftId: string) {
    return answer(() => discardServerDraft(draftId));
  }
}
