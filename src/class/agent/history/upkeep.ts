import { versioned } from '../records/page_records';
import { agentRuns } from '../runs/runs';
import type { AgentMaintenanceOptions } from '../upkeep/maintenance';
import { agentMaintenance } from '../upkeep/upkeep';

/**
 * Deletes now what the person doesn't want to keep for longer. A run that is being carried out stays whole.
 */
export async function maintainHistory(options?: Omit<AgentMaintenanceOptions, 'activeRunIds'>) {
  const activeRunIds = agentRuns().live;
  return versioned(await agentMaintenance().request({ ...options, activeRunIds }));
}
