import { holdBackPrograms } from '../policy/programs';
import { refuseNameOfPart } from './server/part_names';
import { refusePublicPlace, refuseShownSecrets } from './server/shown_folders';
import type { AgentToolContext } from './tool';

interface Arrival {
  path: string;
  /** Absent for what isn't known to be a text. */
  text?: string | undefined;
  /** The text in its place. */
  before?: string | undefined;
  /** Its place on the same server until now, or the root for what comes from elsewhere. Absent for what the model writes. */
  from?: string | undefined;
  /** Nobody can have run it yet. */
  isDraft?: boolean;
}

/**
 * Belongs right before a file or folder comes to a server. Where nobody was asked, it refuses what does harm there, as only
 * the text or the server itself can tell; the model can have the person asked then.
 */
export async function holdBackHarm(
  context: AgentToolContext,
  { path, text, before, from, isDraft = false }: Arrival,
): Promise<void> {
  if (!context.isUnasked) return;
  if (text !== undefined) holdBackPrograms(path, text, before, isDraft);
  if (context.targetRef?.kind !== 'terminal') return;
  if (text !== undefined) await refuseShownSecrets(context, path, text, before);
  if (before === undefined) await refuseNameOfPart(context, path, from);
  if (from !== undefined) await refusePublicPlace(context, from, path);
}
