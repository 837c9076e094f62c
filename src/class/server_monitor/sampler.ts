import type { Client } from 'ssh2';
import type { DiskCapacity, MonitorSample } from '../../types/server_monitor';
import { parseCapacity, SSH_MONITOR_CAPACITY_COMMAND } from './capacity';
import { type Counters, parseCounters, SSH_MONITOR_SAMPLE_COMMAND } from './counters';
import { SshMonitorError } from './errors';
import { executeMonitorCommand } from './monitor_command';
import { ratesBetween } from './rates';
import { SharedReading } from './shared_reading';
import { parseStatic, SSH_MONITOR_STATIC_COMMAND, type StaticInfo } from './static_info';

/** However often anybody asks, a server is looked at no more often than this. */
const SAMPLE_INTERVAL_MS = 10_000;
const CAPACITY_INTERVAL_MS = 60_000;
const SECONDS_A_DAY = 86_400;

const stopped = () => new SshMonitorError('监控已停止', 'MONITOR_DISCONNECTED');

/** Looks at a server through a connection that serves nothing else, and only when somebody asks. */
export class SshMonitorSession {
  private readonly over = new AbortController();
  private staticInfo: StaticInfo | undefined;
  private counters: Counters | undefined;
  /** The last that the server has told. */
  private capacity: (DiskCapacity & { capacitySampledAt: number }) | undefined;
  private capacityStatus: 'ready' | 'error' = 'error';
  private readonly figures = new SharedReading(() => this.readFigures(), SAMPLE_INTERVAL_MS);
  private readonly capacities = new SharedReading(() => this.readCapacity(), CAPACITY_INTERVAL_MS);

  /** `onUnsafeStop` must close the connection: a command that could not be ended may still run there. */
  constructor(
    private readonly client: Client,
    private readonly onUnsafeStop: () => void,
  ) {}

  async get(): Promise<MonitorSample> {
    const { signal } = this.over;
    signal.throwIfAborted();
    const capacityRead = this.capacities.get();
    const figures = await this.figures.get();
    if (!this.capacity) await capacityRead;
    signal.throwIfAborted();
    const { capacity, capacityStatus } = this;
    // Without a size everything else would look as if it were nothing.
    if (!capacity) throw new SshMonitorError('无法获取服务器磁盘容量', 'MONITOR_COMMAND_FAILED');
    return { ...figures, disk: { ...figures.disk, ...capacity, capacityStatus } };
  }

  /** Ends every command; whoever waits for one, or asks later, gets the reason. */
  dispose(reason = stopped()): void {
    this.over.abort(reason);
  }

  private async readFigures() {
    this.staticInfo ??= parseStatic(await this.run(SSH_MONITOR_STATIC_COMMAND));
    const counters = parseCounters(await this.run(SSH_MONITOR_SAMPLE_COMMAND));
    const { name, version, modelName } = this.staticInfo;
    const { cpu, net, disk } = ratesBetween(this.counters, counters);
    this.counters = counters;
    return {
      sampledAt: Date.now(),
      os: { name, version, uptimeDays: Math.floor(counters.uptime / SECONDS_A_DAY) },
      cpu: { modelName, ...cpu },
      mem: counters.mem,
      net,
      disk,
    };
  }

  /** Never fails: an earlier capacity is still worth showing. */
  private async readCapacity(): Promise<void> {
    try {
      // A mount that this login may not read makes it end with 1, after all the others.
      const capacity = parseCapacity(await this.run(SSH_MONITOR_CAPACITY_COMMAND, 1));
      this.capacity = { ...capacity, capacitySampledAt: Date.now() };
      this.capacityStatus = 'ready';
    } catch {
      this.capacityStatus = 'error';
    }
  }

  private run(command: string, lastGoodCode?: number): Promise<string> {
    const onUnsafeStop = (error: SshMonitorError) => {
      this.dispose(error);
      this.onUnsafeStop();
    };
    return executeMonitorCommand(this.client, command, this.over.signal, onUnsafeStop, lastGoodCode);
  }
}
