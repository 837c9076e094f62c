import { shallowReactive, shallowRef } from 'vue';
import type { ServerTextDraftInfo } from '../../../types/server_text';
import { answerOf } from '../../calls';
import { codeOf } from '../../failure';
import { DRAFT_AFTER, TRY_AGAIN_AFTER } from './draft_delays';
import { discardOldDrafts } from './old_drafts';
import { type RemoteDocument, withPlainLines } from './remote_document';

/** All stored drafts, newest first, as they were when last looked up. */
const kept = shallowRef<ServerTextDraftInfo[]>([]);

/**
 * Ids of the drafts that open texts write or offer. Each belongs to one text, even where several texts have
 * one path.
 */
const taken = shallowReactive(new Set<string>());

export async function lookForDrafts(): Promise<void> {
  kept.value = (await answerOf(window.serverText.listDrafts())) ?? [];
}

/** Drafts that a crash has left and that nobody has open. */
export const leftDrafts = (): ServerTextDraftInfo[] =>
  kept.value.filter(({ draftId }) => !taken.has(draftId));

async function discard(draftId: string) {
  const answer = await window.serverText.discardDraft(draftId);
  if (answer.ok) kept.value = kept.value.filter((draft) => draft.draftId !== draftId);
  return answer;
}

export async function discardOldServerDrafts(): Promise<boolean> {
  await lookForDrafts();
  const named = leftDrafts().map(({ draftId, host, path }) => ({ draftId, path: `${host}: ${path}` }));
  return discardOldDrafts(named, discard);
}

async function versionOf(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/**
 * Stores on this machine what is typed into a server's file until it is saved there, even without a
 * connection. `left` is the id of an older draft that the text was opened for.
 */
export function keepRemoteDraft(document: RemoteDocument, left: string | undefined) {
  let draftId: string = crypto.randomUUID();
  taken.add(draftId);
  /** The id of the older draft that the text offers to restore. */
  let offered: string | undefined;
  offer(left);
  /** The version of the file that the text is based on. */
  let baseVersion = '';
  let stored: string | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let last: Promise<unknown> = Promise.resolve();

  /** Makes changes one after the other, so that an old text never replaces a newer one. */
  function inTurn<T>(change: () => Promise<T>): Promise<T> {
    const turn = last.then(change);
    last = turn;
    return turn;
  }

  function offer(id: string | undefined): void {
    if (offered !== undefined) taken.delete(offered);
    offered = id;
    if (id !== undefined) taken.add(id);
  }

  async function remove(id: string): Promise<boolean> {
    const answer = await discard(id);
    document.draftError = answer.ok ? '' : codeOf(answer, 'LOCAL_DRAFT_WRITE_FAILED');
    return answer.ok;
  }

  async function forget(): Promise<void> {
    if (stored !== undefined && (await remove(draftId))) stored = undefined;
  }

  /** Stores the text as it is now, or deletes the draft once the file holds the text. */
  function keep(): Promise<void> {
    clearTimeout(timer);
    return inTurn(async () => {
      const { dirty, text, encoding, place: server, path, recovery } = document;
      if (!dirty) return forget();
      if (recovery || !server || text === stored) return;
      const draft = { draftId, server, path, text, encoding, baseVersion };
      const answer = await window.serverText.saveDraft(draft);
      if (answer.ok) stored = text;
      document.draftError = answer.ok ? '' : codeOf(answer, 'LOCAL_DRAFT_WRITE_FAILED');
      // What was typed meanwhile is stored by its own call, and a closed text isn't stored any more.
      if (!answer.ok && text === document.text && taken.has(draftId))
        timer = setTimeout(keep, TRY_AGAIN_AFTER);
    });
  }

  return {
    keep,
    keepSoon(): void {
      clearTimeout(timer);
      timer = setTimeout(keep, DRAFT_AFTER);
    },

    /** Notes that the file holds this text. */
    async startFrom(text: string): Promise<void> {
      baseVersion = await versionOf(text);
      await keep();
    },

    /**
     * Looks for a draft of the same file on the same server, and offers it if it differs from `text`, which
     * is what the file holds. `text` is null where the file can't be read.
     */
    async find(server: string, text: string | null): Promise<RemoteDocument['recovery']> {
      await lookForDrafts();
      const drafts = kept.value.filter((draft) => draft.server === server && draft.path === document.path);
      const isOffered = (draft: ServerTextDraftInfo) => draft.draftId === offered;
      const found = drafts.find(isOffered) ?? drafts.find((draft) => !taken.has(draft.draftId));
      offer(found?.draftId);
      if (!found) return null;
      const answer = await window.serverText.readDraft(found.draftId);
      if (!answer.ok || !answer.data) return null;
      if (answer.data.text !== text) return answer.data;
      await remove(found.draftId);
      return null;
    },

    /** Puts the offered draft into the text, so that the person can go on with it. */
    restore(): void {
      const { recovery } = document;
      if (!recovery) return;
      taken.delete(draftId);
      draftId = recovery.draftId;
      offered = undefined;
      stored = recovery.text;
      // The file has changed since the draft. Without a known text, the next save asks before it replaces the
      // file.
      if (recovery.baseVersion !== baseVersion) document.loaded = [];
      baseVersion = recovery.baseVersion;
      document.content = withPlainLines(recovery.text);
      document.recovery = null;
    },

    async giveUpRecovery(): Promise<void> {
      if (document.recovery && (await remove(document.recovery.draftId))) document.recovery = null;
    },

    /** Deletes the draft, because the text was saved or given up. */
    async forget(): Promise<void> {
      clearTimeout(timer);
      await inTurn(forget);
    },

    /**
     * Stops writing. Stored drafts stay for the next time, and so does one that the person hasn't decided on.
     */
    close(): void {
      clearTimeout(timer);
      taken.delete(draftId);
      offer(undefined);
    },
  };
}
