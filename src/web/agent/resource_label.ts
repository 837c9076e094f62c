import { agentResourceRefKey } from '../../rules/agent_resources';
import type { AgentResourceRef } from '../../types/agent_resource';
import { t } from '../locales';
import { useAgentSession } from '../stores/agent_session/agent_session';

/** The name that the person knows a resource by. */
export const resourceLabel = (ref: AgentResourceRef): string =>
  labelIn(ref, useAgentSession().activeRun?.id ?? '');

/** One that isn't offered, such as a deleted server, has the name that it had when that run began. */
function labelIn(ref: AgentResourceRef, runId: string): string {
  const key = agentResourceRefKey(ref);
  const resource = useAgentSession().availableResources.find((one) => agentResourceRefKey(one) === key);
  const name = resource?.label || findRun(runId)?.boundNames?.[placeIn(runId, ref)];
  if (ref.kind !== 'local') return name || ref.connectionId;
  // A shell's name alone doesn't say whose it is.
  return name ? t('aiAgentPanel.scope.onThisComputer', { name }) : t('aiAgentPanel.scope.localResources');
}

/** With who logged in where when the run began: two hosts may have one name, and one may lead elsewhere by now. */
export function machineLabel(ref: AgentResourceRef, runId: string): string {
  const machine = findRun(runId)?.boundMachines?.[placeIn(runId, ref)];
  const way = machine?.way && t('aiAgentPanel.scope.through', { way: machine.way });
  return [labelIn(ref, runId), machine?.login, way].filter(Boolean).join(' · ');
}

/** Of a run that names its machines in full elsewhere: the name alone, unless several have it. */
export function briefMachineLabel(ref: AgentResourceRef, runId: string): string {
  const name = labelIn(ref, runId);
  const names = findRun(runId)?.boundTargets.map((one) => labelIn(one, runId)) ?? [];
  return names.filter((one) => one === name).length > 1 ? machineLabel(ref, runId) : name;
}

function placeIn(runId: string, ref: AgentResourceRef): number {
  const key = agentResourceRefKey(ref);
  return findRun(runId)?.boundTargets.findIndex((one) => agentResourceRefKey(one) === key) ?? -1;
}

const findRun = (id: string) => useAgentSession().state.runsById.get(id);
