import { agentResourceRefKey } from '../../rules/agent_resources';
import type { AgentResourceRef } from '../../types/agent_resource';
import { t } from '../locales';
import { useAgentSession } from '../stores/agent_session/agent_session';

/** The name that the person knows a resource by; of one that is gone, what is left of it. */
export function resourceLabel(ref: AgentResourceRef): string {
  const key = agentResourceRefKey(ref);
  const resource = useAgentSession().availableResources.find((one) => agentResourceRefKey(one) === key);
  if (ref.kind !== 'local') return resource?.label ?? ref.connectionId;
  // A shell's name alone doesn't say whose it is.
  return resource
    ? t('aiAgentPanel.scope.onThisComputer', { name: resource.label })
    : t('aiAgentPanel.scope.localResources');
}

/** With who logged in where when the run began: two hosts may have one name, and one may lead elsewhere by now. */
export function machineLabel(ref: AgentResourceRef, runId: string): string {
  const { boundTargets = [], boundMachines = [] } = findRun(runId) ?? {};
  const key = agentResourceRefKey(ref);
  const machine = boundMachines[boundTargets.findIndex((one) => agentResourceRefKey(one) === key)];
  const way = machine?.way && t('aiAgentPanel.scope.through', { way: machine.way });
  return [resourceLabel(ref), machine?.login, way].filter(Boolean).join(' · ');
}

/** Of a run that names its machines in full elsewhere: the name alone, unless several have it. */
export function briefMachineLabel(ref: AgentResourceRef, runId: string): string {
  const name = resourceLabel(ref);
  const names = findRun(runId)?.boundTargets.map(resourceLabel) ?? [];
  return names.filter((one) => one === name).length > 1 ? machineLabel(ref, runId) : name;
}

const findRun = (id: string) => useAgentSession().state.runsById.get(id);
