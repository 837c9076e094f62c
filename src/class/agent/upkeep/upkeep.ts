import { Cron } from 'croner';
import { lazy } from '../../../common/lazy';
import { AGENT_HISTORY_SETTING } from '../../../rules/agent_history';
import { onSettingChange } from '../../settings/app_settings';
import { hasAgentDatabase } from '../records/database';
import { AgentMaintenance } from './maintenance';
import { AgentMaintenanceScheduler } from './maintenance_scheduler';

/**
 * How long a changed policy has to rest before it is applied. It is saved field by field, by the page and
 * when it comes from another device, and half of a new policy must delete nothing.
 */
const QUIET_MS = 1000;
/** Tried every hour, because a computer may sleep through any of them. */
const EVERY_HOUR = '0 * * * *';
const DAY_MS = 24 * 60 * 60 * 1000;

export const agentMaintenance = lazy(() => new AgentMaintenanceScheduler(new AgentMaintenance()));

/** Begins the regular clean-up of the agent's records when the program starts. Nobody waits for it. */
export function startAgentUpkeep(): void {
  let soon: NodeJS.Timeout | undefined;
  onSettingChange((key) => {
    if (!key.startsWith(AGENT_HISTORY_SETTING)) return;
    clearTimeout(soon);
    soon = setTimeout(() => void attempt(maintain), QUIET_MS).unref();
  });
  new Cron(EVERY_HOUR, { unref: true }, () => {
    if (Date.now() - latest >= DAY_MS) void attempt(maintain);
  });
  void attempt(maintain);
}

/** When the clean-up ran last. */
let latest = 0;

async function maintain(): Promise<void> {
  latest = Date.now();
  const report = await agentMaintenance().request();
  if (Object.values(report).some((count) => count > 0)) console.log('agent maintenance:', report);
}

/** A person who has never used the agent gets no database. */
async function attempt(work: () => Promise<unknown>): Promise<void> {
  try {
    if (hasAgentDatabase()) await work();
  } catch (error) {
    console.error('agent maintenance error:', error);
  }
}
