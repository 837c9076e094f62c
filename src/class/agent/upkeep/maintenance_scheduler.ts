import {
  type AgentMaintenance,
  type AgentMaintenanceOptions,
  type AgentMaintenanceReport,
  batchLimitOf,
  emptyReport,
} from './maintenance';
import { deleteLeftRows } from './run_deletion';

/** Most passes for one request. Whatever is left after them waits. */
const MAX_BATCHES_PER_REQUEST = 20;
const REST_MS = 60_000;

/** The one way to have old records deleted: one pass at a time, and again while there is more. */
export class AgentMaintenanceScheduler {
  private running: Promise<AgentMaintenanceReport> | undefined;
  /** What has been asked for since the latest pass began. */
  private pending: AgentMaintenanceOptions | undefined;
  private later: NodeJS.Timeout | undefined;

  constructor(private readonly maintenance: AgentMaintenance) {}

  /**
   * Gives what all passes have deleted that began before or with this request, or why one has failed.
   * Requests that come meanwhile get the same answer. The active runs of all requests are protected; of the
   * other options, the latest count.
   */
  request(options: AgentMaintenanceOptions = {}): Promise<AgentMaintenanceReport> {
    this.pending = merge(this.pending, options);
    this.running ??= this.drain().finally(() => {
      this.running = undefined;
    });
    return this.running;
  }

  private async drain(): Promise<AgentMaintenanceReport> {
    clearTimeout(this.later);
    const sum = emptyReport();
    for (let passes = 0; this.pending && passes < MAX_BATCHES_PER_REQUEST; passes++) {
      const options = this.pending;
      this.pending = undefined;
      const report = await this.maintenance.run(options);
      add(sum, report);
      if (hasMore(report, batchLimitOf(options))) this.pending ??= options;
    }
    await deleteLeftRows();
    if (this.pending) this.goOnLater();
    return sum;
  }

  private goOnLater(): void {
    this.later = setTimeout(() => {
      this.request().catch((error) => console.error('agent maintenance error:', error));
    }, REST_MS).unref();
  }
}

function merge(
  earlier: AgentMaintenanceOptions | undefined,
  latest: AgentMaintenanceOptions,
): AgentMaintenanceOptions {
  const activeRunIds = [...(earlier?.activeRunIds ?? []), ...(latest.activeRunIds ?? [])];
  return { ...earlier, ...latest, activeRunIds };
}

function hasMore(report: AgentMaintenanceReport, limit: number): boolean {
  const { purgedMemories, purgedArtifacts, purgedEvents, evictedConversations } = report;
  return Math.max(purgedMemories, purgedArtifacts, purgedEvents, evictedConversations) >= limit;
}

function add(sum: AgentMaintenanceReport, report: AgentMaintenanceReport): void {
  for (const name of Object.keys(sum) as (keyof AgentMaintenanceReport)[]) sum[name] += report[name];
}
