/** Looks at files that a call would take away or replace. */

import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { AgentFindings } from '../../../types/agent_findings';
import { requireTarget } from './server/server_tool';
import type { AgentToolContext } from './tool';

interface SeenFile {
  /** Type, size and time as one text. While it stays the same, so does the file. */
  state: string;
  sizeBytes: unknown;
  modifiedAt: unknown;
}

/** Servers write times in different ways, but each always in its own, so they can be compared as text. */
export async function lookAtFile(context: AgentToolContext, path: string): Promise<SeenFile> {
  const [capability] = context.requiredCapabilities;
  if (!capability) throw new Error('A tool without a capability sees no files');
  const found = await context.executionRouter.stat(context, requireTarget(context), capability, path);
  const { type, mode, sizeBytes, rawModifiedAt, mtime } = found;
  const modifiedAt = typeof mtime === 'number' ? new Date(mtime * 1000).toISOString() : rawModifiedAt;
  return { state: [type ?? mode, sizeBytes, modifiedAt].join(' '), sizeBytes, modifiedAt };
}

/**
 * Looks at the file that a call would replace; empty if there is none. If the call may not overwrite it, it
 * is refused at once. No copy is kept of a file above `keptBytes`, which the findings say.
 */
export async function lookAtReplaced(
  context: AgentToolContext,
  path: string,
  overwrite: boolean,
  keptBytes = 0,
): Promise<AgentFindings> {
  // A file that can't be looked at is missing, or the call itself will fail with the reason.
  const replaced = await lookAtFile(context, path).catch(() => undefined);
  if (!replaced) return {};
  if (!overwrite) throw new Refusal(say('AGENT_TARGET_TAKEN'));
  const { state, sizeBytes, modifiedAt } = replaced;
  const seen = { replaced: state, replacedBytes: sizeBytes, replacedAt: modifiedAt };
  return Number(sizeBytes) > keptBytes ? { ...seen, lostForGood: path } : seen;
}
