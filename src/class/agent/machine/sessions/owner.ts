import type { LocalIpcContext } from '../../../../types/local_ipc_context';
import { assertLocalIpcContext, callerSignal } from '../../../page_document/caller';

/** The page document that has the agent work on this machine. What it has begun ends with it. */
export interface LocalAgentOwner {
  ownerKey: string;
  context: LocalIpcContext;
  /** Aborted when the document goes. */
  signal: AbortSignal;
  /** Throws once the document has gone. */
  assertCurrent(): void;
}

/** Fails for a document that has gone already. */
export function localAgentOwner(context: LocalIpcContext): LocalAgentOwner {
  return {
    ownerKey: localAgentOwnerKey(context),
    context,
    signal: callerSignal(context),
    assertCurrent: () => assertLocalIpcContext(context),
  };
}

export const localAgentOwnerKey = ({ webContentsId, rendererGenerationId }: LocalIpcContext): string =>
  JSON.stringify([webContentsId, rendererGenerationId]);
