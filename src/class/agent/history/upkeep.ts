import { versioned } from '../contract/records';
import type { AgentMaintenanceOptions } from '../records/maintenance';
import { agentMaintenance } from '../records/upkeep';
import { agentRuns } from '../runs/runs';

/** Deletes now what the person doesn't keep for longer. A run that is being carried out stays whole. */
export async function maintainHistory(options?: Omit<AgentMaintenanceOptions, 'activeRunIds'>) {
  const activeRunIds = agentRuns().live;
  return versioned(await agentMaintenance().request({ ...options, activeRunIds }));
}
