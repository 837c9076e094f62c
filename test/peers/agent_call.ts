import { resolveBoundAgentResourceSnapshots } from '../../src/class/agent/resources/bound_resources';
import type { ResourceScope } from '../../src/class/agent/resources/operations';
import { addHost } from '../../src/class/hosts/hosts';
import { newId } from '../../src/common/common';
import { AGENT_CAPABILITIES } from '../../src/rules/agent_capabilities';
import type { AgentResourceRef } from '../../src/types/agent_resource';
import type { HostFields } from '../../src/types/saved_host';
import { accessByKey, type SshServer } from './sshd';

/** Also where another saved host has the same address. */
export function saveHost(server: SshServer, changes: Partial<HostFields> = {}): AgentResourceRef {
  const fields = { ...accessByKey(server), name: 'Saved', osType: 0, ...changes };
  return { kind: 'terminal', connectionId: addHost(fields, newId(), true).id };
}

/** A tool call of a run that was given these saved connections. The tool may do with them whatever they can. */
export async function startAgentCall(
  refs: AgentResourceRef[],
  signal = new AbortController().signal,
): Promise<ResourceScope> {
  const boundResources = await resolveBoundAgentResourceSnapshots(refs);
  return { boundResources, requiredCapabilities: AGENT_CAPABILITIES, signal };
}
