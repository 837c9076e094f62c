import { resolveBoundAgentResourceSnapshots } from '../../src/class/agent/resources/bound_resources';
import type { ResourceScope } from '../../src/class/agent/resources/operations';
import { AGENT_CAPABILITIES } from '../../src/rules/agent_capabilities';
import type { AgentResourceRef } from '../../src/types/agent_resource';

/** A tool call of a run that was given these saved connections. The tool may do with them whatever they can. */
export async function startAgentCall(
  refs: AgentResourceRef[],
  signal = new AbortController().signal,
): Promise<ResourceScope> {
  const boundResources = await resolveBoundAgentResourceSnapshots(refs);
  return { boundResources, requiredCapabilities: AGENT_CAPABILITIES, signal };
}
