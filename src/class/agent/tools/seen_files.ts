/** What lies where a call would take a file away, or put another one. */

import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { AgentFindings } from '../../../types/agent_findings';
import { requireTarget } from './server/server_tool';
import type { AgentToolContext } from './tool';

interface SeenFile {
  /** By which it is known to be the same. */
  state: string;
  sizeBytes: unknown;
  modifiedAt: unknown;
}

/** Servers tell a time as they like, but always alike. */
export async function lookAtFile(context: AgentToolContext, path: string): Promise<SeenFile> {
  const [capability] = context.requiredCapabilities;
  if (!capability) throw new Error('A tool without a capability sees no files');
  const found = await context.executionRouter.stat(context, requireTarget(context), capability, path);
  const { type, mode, sizeBytes, rawModifiedAt, mtime } = found;
  const modifiedAt = typeof mtime === 'number' ? new Date(mtime * 1000).toISOString() : rawModifiedAt;
  return { state: [type ?? mode, sizeBytes, modifiedAt].join(' '), sizeBytes, modifiedAt };
}

/**
 * Of what would be replaced; empty where nothing is. A call that could only fail is refused at once. Of a file above
 * `keptBytes` no copy stays.
 */
export async function lookAtReplaced(
  context: AgentToolContext,
  path: string,
  overwrite: boolean,
  keptBytes = 0,
): Promise<AgentFindings> {
  // What can't be seen is missing, or the call itself will say why not.
  const replaced = await lookAtFile(context, path).catch(() => undefined);
  if (!replaced) return {};
  if (!overwrite) throw new Refusal(say('AGENT_TARGET_TAKEN'));
  const { state, sizeBytes, modifiedAt } = replaced;
  const seen = { replaced: state, replacedBytes: sizeBytes, replacedAt: modifiedAt };
  return Number(sizeBytes) > keptBytes ? { ...seen, lostForGood: path } : seen;
}
