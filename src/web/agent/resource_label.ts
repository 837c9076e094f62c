import { agentResourceRefKey } from '../../rules/agent_resources';
import type { AgentResourceRef } from '../../types/agent_resource';
import { t } from '../locales';
import { useAgentSession } from '../stores/agent_session/agent_session';

/** The name by which the person knows a machine. */
export const resourceLabel = (ref: AgentResourceRef): string =>
  labelIn(ref, useAgentSession().activeRun?.id ?? '');

/**
 * The name of a machine in a run. A machine that is no longer offered, such as a deleted server, keeps the
 * name that it had when the run began.
 */
function labelIn(ref: AgentResourceRef, runId: string): string {
  const key = agentResourceRefKey(ref);
  const resource = useAgentSession().availableResources.find((one) => agentResourceRefKey(one) === key);
  const name = resource?.label || findRun(runId)?.boundNames?.[placeIn(runId, ref)];
  if (ref.kind !== 'local') return name || ref.connectionId;
  // The name of a shell alone doesn't say that it is on this machine.
  return name ? t('aiAgentPanel.scope.onThisComputer', { name }) : t('aiAgentPanel.scope.localResources');
}

/**
 * A machine's name with the login and the way there at the beginning of the run: two hosts may have the same
 * name, and a host's address may have changed since.
 */
export function machineLabel(ref: AgentResourceRef, runId: string): string {
  const machine = findRun(runId)?.boundMachines?.[placeIn(runId, ref)];
  const way = machine?.way && t('aiAgentPanel.scope.through', { way: machine.way });
  return [labelIn(ref, runId), machine?.login, way].filter(Boolean).join(' · ');
}

/**
 * A machine's name alone, unless several machines of the run have the same. For places where the run's
 * machines are named in full nearby.
 */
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
