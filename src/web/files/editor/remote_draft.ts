import type { ServerTextDraftInfo } from '../../../types/server_text';
import { answerOf } from '../../calls';
import { codeOf } from '../../failure';
import { discardOldDrafts } from './old_drafts';
import { type RemoteDocument, withPlainLines } from './remote_document';

/** Milliseconds without a key until what was typed is kept. */
const DRAFT_AFTER = 750;

/** Ids of the drafts that open texts write, so that none of them is taken for one that a crash has left. */
const written = new Set<string>();

/** What a crash has left. */
async function oldDrafts(): Promise<ServerTextDraftInfo[]> {
  const drafts = (await answerOf(window.serverText.listDrafts())) ?? [];
  return drafts.filter(({ draftId }) => !written.has(draftId));
}

/** Of the files of a server that such texts belong to. */
export async function pathsOfOldDrafts(server: string): Promise<string[]> {
  const drafts = await oldDrafts();
  return [...new Set(drafts.filter((draft) => draft.server === server).map(({ path }) => path))];
}

export async function discardOldServerDrafts(): Promise<boolean> {
  const named = (await oldDrafts()).map(({ draftId, host, path }) => ({ draftId, path: `${host}: ${path}` }));
  return discardOldDrafts(named, window.serverText.discardDraft);
}

async function versionOf(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

export type RemoteDraft = ReturnType<typeof keepRemoteDraft>;

/** Keeps on this machine what is typed into a server's file until it is saved there, also while the line is lost. */
export function keepRemoteDraft(document: RemoteDocument) {
  let draftId: string = crypto.randomUUID();
  written.add(draftId);
  /** What the text is based on. */
  let baseVersion = '';
  let kept: string | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let last: Promise<unknown> = Promise.resolve();

  /** So that an old text never comes after a newer one. */
  function inTurn<T>(change: () => Promise<T>): Promise<T> {
    const turn = last.then(change);
    last = turn;
    return turn;
  }

  async function discard(id: string): Promise<boolean> {
    const answer = await window.serverText.discardDraft(id);
    document.draftError = answer.ok ? '' : codeOf(answer, 'LOCAL_DRAFT_WRITE_FAILED');
    return answer.ok;
  }

  async function forget(): Promise<void> {
    if (kept !== undefined && (await discard(draftId))) kept = undefined;
  }

  /** The text as it is now; nothing once the file holds it. */
  function keep(): Promise<void> {
    clearTimeout(timer);
    return inTurn(async () => {
      const { dirty, text, server, path, recovery } = document;
      if (!dirty) return forget();
      if (recovery || !server || text === kept) return;
      const answer = await window.serverText.saveDraft({ draftId, server, path, text, baseVersion });
      if (answer.ok) kept = text;
      document.draftError = answer.ok ? '' : codeOf(answer, 'LOCAL_DRAFT_WRITE_FAILED');
    });
  }

  return {
    keep,
    keepSoon(): void {
      clearTimeout(timer);
      timer = setTimeout(keep, DRAFT_AFTER);
    },

    /** The file holds this text. */
    async startFrom(text: string): Promise<void> {
      baseVersion = await versionOf(text);
      await keep();
    },

    /**
     * Offers what was typed into the same file of the same server before, if that is something else than it holds. The
     * text is null where the file can't be read.
     */
    async find(server: string, text: string | null): Promise<RemoteDocument['recovery']> {
      const answer = await window.serverText.latestDraft(server, document.path);
      if (!answer.ok || !answer.data || written.has(answer.data.draftId)) return null;
      if (answer.data.text !== text) return answer.data;
      await discard(answer.data.draftId);
      return null;
    },

    /** Goes on where the person was. */
    restore(): void {
      const { recovery } = document;
      if (!recovery) return;
      // Another tab may have taken it over already, and writes it.
      if (!written.has(recovery.draftId)) {
        written.delete(draftId);
        draftId = recovery.draftId;
        written.add(draftId);
        kept = recovery.text;
      }
      // A save then asks what is to become of the other text.
      if (recovery.baseVersion !== baseVersion) document.loaded = [];
      baseVersion = recovery.baseVersion;
      document.content = withPlainLines(recovery.text);
      document.recovery = null;
    },

    async giveUpRecovery(): Promise<void> {
      const { recovery } = document;
      if (!recovery) return;
      const isFree = written.has(recovery.draftId) || (await discard(recovery.draftId));
      if (isFree) document.recovery = null;
    },

    /** Its text was saved or given up. What nobody has decided on stays for the next time. */
    async close(): Promise<void> {
      clearTimeout(timer);
      await inTurn(forget);
      written.delete(draftId);
    },
  };
}
