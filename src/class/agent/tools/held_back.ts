import { HeldBack, holdBackPrograms } from '../policy/programs';
import { refusePublicPlace, refuseShownSecrets } from './server/shown_folders';
import type { AgentToolContext } from './tool';

interface Arrival {
  path: string;
  /** Absent unless the file is known to be text. */
  text?: string | undefined;
  /** The old text of a file that gets a new one. */
  before?: string | undefined;
  /**
   * The old path of a file that is moved or copied on the same server, or `/` for what comes from elsewhere.
   * Absent for a text that the model writes.
   */
  from?: string | undefined;
}

/**
 * Call this right before a file or folder is put on a server. If nobody was asked about the call, it refuses
 * what could do harm there, which only the text or the server can show. The model can have the person asked
 * then.
 */
export async function holdBackHarm(
  context: AgentToolContext,
  { path, text, before, from }: Arrival,
): Promise<void> {
  if (!context.isUnasked) return;
  if (text !== undefined) holdBackPrograms(path, text, before);
  if (context.targetRef?.kind !== 'terminal') return;
  if (text !== undefined) await refuseShownSecrets(context, path, text, before);
  if (from !== undefined) await refusePublicPlace(context, from, path);
}

/**
 * Finds out ahead of the question whether the call would be held back. The card says why, and a yes is then only
 * to this call.
 */
export async function findHarm(context: AgentToolContext, arrival: Arrival): Promise<{ harm?: string }> {
  try {
    await holdBackHarm(context, arrival);
    return {};
  } catch (error) {
    if (error instanceof HeldBack) return { harm: error.reason };
    throw error;
  }
}
