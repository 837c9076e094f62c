import { setTimeout as wait } from 'node:timers/promises';
import pLimit from 'p-limit';
import { say } from '../../common/say';
import type { PlainTextCode } from '../../rules/texts';
import type {
  DiskFigures,
  InterfaceFigures,
  MonitorErrorCode,
  MonitorSample,
} from '../../types/server_monitor';
import {
  CommandError,
  type CommandErrorCode,
  type CommandLimits,
  type CommandResult,
  runCommand,
} from '../server/command';
import type { ServerClient } from '../server/connection';
import { hasNoRoom, ROOM_LIMIT_MS, ROOM_PAUSE_MS } from '../ssh/channel_room';
import { type Counters, parseCounters, SSH_MONITOR_SAMPLE_COMMAND } from './counters';
import { disksCommand, disksIn, MOUNTS_COMMAND, parseDisks } from './disks';
import { lost, SshMonitorError } from './errors';
import { ratesBetween } from './rates';
import { SharedReading } from './shared_reading';
import { parseStatic, SSH_MONITOR_STATIC_COMMAND, type StaticInfo } from './static_info';

/**
 * A server is looked at no more often than this, however often somebody asks. A page asks every ten seconds.
 */
const SAMPLE_INTERVAL_MS = 9900;
/** The second look may come sooner, since the first one gives no rates: a page asks again after a second. */
const SECOND_LOOK_MS = 900;
const DISKS_INTERVAL_MS = 60_000;
/** Figures are too old to show once the next look has been due for so long. */
const OLD_AFTER_MS = 10_000;
const SECONDS_AN_HOUR = 3600;

const COMMAND_LIMITS = {
  timeoutMs: 8000,
  // A real server prints some ten kilobytes.
  maxOutputChars: 1024 * 1024,
  endsAtOutputLimit: true,
};

/** What the page is told when a command fails. */
const FAILURES: Partial<Record<CommandErrorCode, [text: PlainTextCode, code: MonitorErrorCode]>> = {
  COMMAND_NOT_RUN: ['MONITOR_NOT_STARTED', 'MONITOR_COMMAND_FAILED'],
  COMMAND_TIMEOUT: ['MONITOR_TIMEOUT', 'MONITOR_TIMEOUT'],
  COMMAND_OUTPUT_LIMIT: ['MONITOR_TOO_MUCH_DATA', 'MONITOR_OUTPUT_LIMIT'],
};

const stopped = () => new SshMonitorError(say('MONITOR_STOPPED'), 'MONITOR_DISCONNECTED');

/**
 * Watches a server through a connection that serves nothing else, and looks at it only when somebody asks.
 */
export class SshMonitorSession {
  private readonly over = new AbortController();
  private staticInfo: StaticInfo | undefined;
  private last: { counters: Counters; readAt: number } | undefined;
  private disks: { figures: DiskFigures[]; readAt: number } | undefined;
  /**
   * `df` hangs, and not even a kill has ended it. It isn't started again, since each further one would hang
   * beside it.
   */
  private disksHang = false;
  private hasRates = false;
  /**
   * Two commands at once, so that the disks are looked at beside all else; one where the server allows no
   * more.
   */
  private readonly inTurn = pLimit(2);
  private readonly figures = new SharedReading(
    () => this.readFigures(),
    () => (this.hasRates ? SAMPLE_INTERVAL_MS : SECOND_LOOK_MS),
  );
  private readonly diskFigures = new SharedReading(
    () => this.readDisks(),
    () => DISKS_INTERVAL_MS,
  );

  /** `onStuck` must close the connection: a server on which a command hangs is asked nothing more. */
  constructor(
    private readonly client: ServerClient,
    private readonly onStuck: () => void,
  ) {}

  get isOver(): boolean {
    return this.over.signal.aborted;
  }

  /** Gives the figures without waiting for the disks. What is known of the disks by now is added. */
  async get(): Promise<MonitorSample> {
    const { signal } = this.over;
    signal.throwIfAborted();
    void this.diskFigures.get();
    const figures = await this.figures.get();
    signal.throwIfAborted();
    const isKnown = isFresh(this.disks, DISKS_INTERVAL_MS);
    return isKnown ? { ...figures, disks: this.disks?.figures } : figures;
  }

  /** Ends every command. Those who wait for one, or ask later, get the reason as an error. */
  dispose(reason = stopped()): void {
    this.over.abort(reason);
  }

  private async readFigures(): Promise<MonitorSample> {
    this.staticInfo ??= parseStatic(await this.run(SSH_MONITOR_STATIC_COMMAND));
    const counters = parseCounters(await this.run(SSH_MONITOR_SAMPLE_COMMAND));
    const { name, version, modelName, routeInterface } = this.staticInfo;
    const before = isFresh(this.last, SAMPLE_INTERVAL_MS) ? this.last?.counters : undefined;
    const { cpu, net, diskTraffic } = ratesBetween(before, counters);
    this.hasRates = before !== undefined;
    this.last = { counters, readAt: performance.now() };
    const uptimeHours = counters.uptime && Math.floor(counters.uptime / SECONDS_AN_HOUR);
    const uptimeDays = uptimeHours && Math.floor(uptimeHours / 24);
    return {
      sampledAt: Date.now(),
      os: { name, version, uptimeDays, uptimeHours },
      cpu: { modelName, ...cpu },
      mem: counters.mem,
      net,
      mainInterface: mainInterface(net, routeInterface),
      diskTraffic,
    };
  }

  /** Never fails, and never closes the connection: the other figures can be shown without the disks. */
  private async readDisks(): Promise<void> {
    if (this.disksHang) return;
    this.disks = await this.askForDisks().catch((error) => {
      // On a silent line nobody could have heard that the kill worked, so `df` isn't taken to hang.
      const isUnknown = error instanceof CommandError && error.code === 'COMMAND_UNKNOWN';
      this.disksHang = isUnknown && !this.client.isLost;
      return undefined;
    });
  }

  private async askForDisks() {
    const mounts = await this.ask(MOUNTS_COMMAND);
    const disks = disksIn(mounts.stdout);
    if (disks.length === 0) return undefined;
    const { stdout } = await this.ask(disksCommand(disks));
    const figures = parseDisks(stdout, disks);
    return figures.length > 0 ? { figures, readAt: performance.now() } : undefined;
  }

  /** Gives what a command prints, whatever its exit code. What it couldn't read is missing in the text. */
  private async run(command: string): Promise<string> {
    const { signal } = this.over;
    const { stdout } = await this.ask(command).catch((error) => this.fail(error));
    signal.throwIfAborted();
    return stdout.trim();
  }

  private async ask(command: string): Promise<CommandResult> {
    const { client, inTurn } = this;
    const limits: CommandLimits = { ...COMMAND_LIMITS, signal: this.over.signal };
    const patience = performance.now() + ROOM_LIMIT_MS;
    for (;;) {
      try {
        return await inTurn(() => runCommand(client, command, limits));
      } catch (error) {
        if (!hasNoRoom(error) || performance.now() > patience) throw error;
        inTurn.concurrency = 1;
        await wait(ROOM_PAUSE_MS);
      }
    }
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

/** Tells whether a reading still counts, since nobody may have asked for a while. */
function isFresh(reading: { readAt: number } | undefined, intervalMs: number): boolean {
  return reading !== undefined && performance.now() - reading.readAt < intervalMs + OLD_AFTER_MS;
}

function mainInterface(net: InterfaceFigures[], routeInterface: string): string | undefined {
  const traffic = ({ rxBytes, txBytes, iface }: InterfaceFigures) =>
    iface === 'lo' ? -1 : rxBytes + txBytes;
  const [busiest] = [...net].sort((one, other) => traffic(other) - traffic(one));
  return net.find(({ iface }) => iface === routeInterface)?.iface ?? busiest?.iface;
}
