import { asUuid } from '../../../local/checks';
import { normalizeLocalFilePath } from '../../../local/path';
import { hasExactKeys } from '../../../rules/records';
import type { AgentLocalResourceRef, AgentResourceRef } from '../../../types/agent_resource';
import type { LocalPathStyle } from '../../../types/local_agent_session';

export const isLocalTarget = (ref: AgentResourceRef): ref is AgentLocalResourceRef => ref.kind === 'local';

/**
 * The target in the form in which two can be compared as text. Undefined for a value that is no target on
 * this machine.
 */
export function asLocalTarget(value: unknown): AgentLocalResourceRef | undefined {
  if (!hasExactKeys(value, ['kind', 'deviceId', 'environmentId']) || value.kind !== 'local') return undefined;
  const deviceId = asUuid(value.deviceId);
  const environmentId = asUuid(value.environmentId);
  return deviceId && environmentId ? { kind: 'local', deviceId, environmentId } : undefined;
}

/**
 * Whether the value is the one spelling of an absolute path, so that what was approved is what gets touched.
 */
export function isLocalAgentPath(value: unknown, style: LocalPathStyle): value is string {
  const isPosix = style === 'posix';
  // A path that was written for Windows would be one long name here.
  if (typeof value !== 'string' || (isPosix && value.includes('\\'))) return false;
  try {
    return normalizeLocalFilePath(value, isPosix ? 'linux' : 'win32') === value;
  } catch {
    return false;
  }
}
