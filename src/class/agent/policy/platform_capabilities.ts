/** What a run may use of the program itself. The order is the person's, and is compared. */

import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { AGENT_PLATFORM_CAPABILITIES, type AgentPlatformCapability } from '../../../rules/agent_capabilities';
import { AgentRefusal } from '../refusal';

/** A missing list is an empty one; null is refused. */
export function parseAgentPlatformCapabilities(
  value: unknown,
  field = 'platformCapabilities',
): AgentPlatformCapability[] {
  if (value === undefined) return [];
  if (!Array.isArray(value))
    throw new AgentRefusal('AGENT_INVALID_INPUT', say('AGENT_REFS_NO_LIST', { field }));
  const capabilities = value.map((item, at) => {
    const capability = AGENT_PLATFORM_CAPABILITIES.find((known) => known === item);
    if (!capability) throw new AgentRefusal('AGENT_INVALID_INPUT', `${field}[${at}]无效`);
    return capability;
  });
  if (new Set(capabilities).size < capabilities.length)
    throw new AgentRefusal('AGENT_INVALID_INPUT', `${field}包含重复能力`);
  return capabilities;
}

/** A damaged row is never read as one that allows nothing. */
export function parseStoredAgentPlatformCapabilities(stored: string | null | undefined) {
  if (!stored?.trim()) return [];
  try {
    return parseAgentPlatformCapabilities(JSON.parse(stored), 'stored platformCapabilities');
  } catch {
    throw new Refusal('Agent Run 平台能力数据损坏');
  }
}

/** A checkpoint must agree with the run that it belongs to. */
export function normalizeCheckpointPlatformCapabilities(
  value: unknown,
  stored: readonly AgentPlatformCapability[],
): AgentPlatformCapability[] {
  if (value === undefined && stored.length > 0)
    throw new Refusal('checkpoint is missing platform capabilities');
  const capabilities = parseAgentPlatformCapabilities(value, 'checkpoint.platformCapabilities');
  if (JSON.stringify(capabilities) !== JSON.stringify(stored))
    throw new Refusal('checkpoint platform capabilities do not match Agent Run');
  return capabilities;
}
