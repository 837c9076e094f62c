import { say } from '../../common/say';
import type { PlainTextCode } from '../../rules/texts';
import type { DiskCapacity, MonitorErrorCode, MonitorSample } from '../../types/server_monitor';
import { CommandError, type CommandErrorCode, runCommand } from '../server/command';
import type { FileClient } from '../server/connection';
import { parseCapacity, SSH_MONITOR_CAPACITY_COMMAND } from './capacity';
import { type Counters, parseCounters, SSH_MONITOR_SAMPLE_COMMAND } from './counters';
import { lost, SshMonitorError } from './errors';
import { ratesBetween } from './rates';
import { SharedReading } from './shared_reading';
import { parseStatic, SSH_MONITOR_STATIC_COMMAND, type StaticInfo } from './static_info';

/** However often anybody asks, a server is looked at no more often than this. */
const SAMPLE_INTERVAL_MS = 10_000;
const CAPACITY_INTERVAL_MS = 60_000;
const SECONDS_A_DAY = 86_400;

const COMMAND_LIMITS = {
  timeoutMs: 8000,
  // A real server's are some ten kilobytes.
  maxOutputChars: 1024 * 1024,
  endsAtOutputLimit: true,
};

/** What a command's failure means for whoever watches the server. */
const FAILURES: Partial<Record<CommandErrorCode, [text: PlainTextCode, code: MonitorErrorCode]>> = {
  COMMAND_NOT_RUN: ['MONITOR_NOT_STARTED', 'MONITOR_COMMAND_FAILED'],
  COMMAND_TIMEOUT: ['MONITOR_TIMEOUT', 'MONITOR_TIMEOUT'],
  COMMAND_OUTPUT_LIMIT: ['MONITOR_TOO_MUCH_DATA', 'MONITOR_OUTPUT_LIMIT'],
};

const stopped = () => new SshMonitorError(say('MONITOR_STOPPED'), 'MONITOR_DISCONNECTED');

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

  /** `onStuck` must close the connection: a server on which a command hangs is asked nothing more. */
  constructor(
    private readonly client: FileClient,
    private readonly onStuck: () => void,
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
    if (!capacity) throw new SshMonitorError(say('MONITOR_NO_DISKS'), 'MONITOR_COMMAND_FAILED');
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

  /** Gives what a command prints. `lastGoodCode` is the highest exit code that counts as a success. */
  private async run(command: string, lastGoodCode = 0): Promise<string> {
    const { signal } = this.over;
    const ending = runCommand(this.client, command, { ...COMMAND_LIMITS, signal });
    const { stdout, exitCode } = await ending.catch((error) => this.fail(error));
    signal.throwIfAborted();
    if (exitCode === null || exitCode > lastGoodCode) {
      throw new SshMonitorError(say('MONITOR_COMMAND_FAILED'), 'MONITOR_COMMAND_FAILED');
    }
    return stdout.trim();
  }

  private fail(error: unknown): never {
    this.over.signal.throwIfAborted();
    if (!(error instanceof CommandError)) throw error;
    const failure = FAILURES[error.code];
    const told = failure ? new SshMonitorError(say(failure[0]), failure[1]) : lost();
    if (error.code !== 'COMMAND_NOT_RUN') {
      this.dispose(told);
      this.onStuck();
    }
    throw told;
  }
}
