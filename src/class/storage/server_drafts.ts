/*
 * Keeps unsaved texts of files on servers in one TextDrafts store below the user data folder. The
 * store's records name the server `place` while the page's drafts name it `server`, so reading and
 * saving translate between the two. Ids go through requireUuid before the store sees them.
 */
import { join } from 'node:path';
import { requireHandle, sendToPage } from '../../common/common';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { requireUuid } from '../../local/checks';
import type { ServerTextDraft, ServerTextDraftInfo } from '../../types/server_text';
import { hostOf } from '../place';
import { parseEncoding } from './encoded_text';
import { TextDrafts } from './text_drafts';

/**
 * Asks for the shell handle when the store is first needed, not on import, and registers the quit
 * step along with the store that it settles.
 */
const drafts = lazy(() => {
  const store = new TextDrafts(join(requireHandle('shell').facts.userData, 'server-file-drafts'));
  onQuit('texts of servers', () => store.settle());
  return store;
});

export async function readServerDraft(id: string): Promise<ServerTextDraft | null> {
  const draft = await drafts().read(requireUuid(id));
  if (!draft) return null;
  const { draftId, place: server, path, text, encoding, baseVersion } = draft;
  return { draftId, server, path, text, encoding, baseVersion };
}

export const renewServerDrafts = (): Promise<void> => drafts().renewSecrets();

/** Lists the newest drafts first. */
export async function listServerDrafts(): Promise<ServerTextDraftInfo[]> {
  const newestFirst = (await drafts().list()).toSorted((one, other) => other.updatedAt - one.updatedAt);
  // The texts stay out of the list; readServerDraft gets one by its id. A place without a host
  // gives ''.
  return newestFirst.map(({ draftId, place, path }) => ({
    draftId,
    server: place,
    host: hostOf(place) ?? '',
    path,
  }));
}

export function saveServerDraft(draft: ServerTextDraft): Promise<void> {
  const { server: place, path, text, baseVersion } = draft;
  const encoding = parseEncoding(draft.encoding);
  const draftId = requireUuid(draft.draftId);
  // The time is set anew at each save, so a draft saved again moves to the front of the list.
  return drafts().save({ draftId, place, path, text, encoding, baseVersion, updatedAt: Date.now() });
}

export const discardServerDraft = (draftId: string): Promise<void> => drafts().discard(requireUuid(draftId));

/** Call this when a file or folder on a server gets another path: open and unsaved texts go along. */
export async function followOnServer(place: string, from: string, to: string): Promise<void> {
  try {
    await drafts().follow(place, from, to);
  } catch (error) {
    // The file has its new path all the same.
    console.error('texts of servers:', error);
  }
  // Sent after the store is done, even if following failed, so that the page learns the new path.
  sendToPage('moved_files', { place, from, to });
}
