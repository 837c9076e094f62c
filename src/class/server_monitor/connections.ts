import { sendToPage } from '../../common/common';
import { CodedError, MissingRecord, Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { say } from '../../common/say';
import type { HostAccess } from '../../types/saved_host';
import type { MonitorSample } from '../../types/server_monitor';
import { type SshStatusEvent, sshStatus } from '../../types/ssh_event';
import { onLocalIpcInvalidated } from '../page_document/caller';
import { runCommand } from '../server/command';
import type { ServerClient } from '../server/connection';
import { LastingSession } from '../server/lasting_session';
import type { ConnectionError } from '../ssh/client';
import { HostMistake } from '../ssh/prepare';
import { LockedKeyError } from '../ssh/private_key';
import { SessionList } from '../ssh/session_list';
import { lost, SshMonitorError } from './errors';
import { SshMonitorSession } from './sampler';

/**
 * A page asks for figures as soon as it has opened a connection. One that is not asked for so long was
 * forgotten, and is closed.
 */
const CLAIM_LIMIT_MS = 30_000;

const invalid = (message: string) => new SshMonitorError(message, 'MONITOR_INVALID_PARAMS');

/** A connection beside the person's own ones, through which a server is watched. */
class MonitorConnection extends LastingSession {
  private sampler: SshMonitorSession | undefined;
  private claimLimit: NodeJS.Timeout | undefined;

  constructor(id: string) {
    super(id, 'monitoring');
  }

  async sample(): Promise<MonitorSample> {
    if (!this.sampler) throw new SshMonitorError(say('MONITOR_NOT_READY'), 'MONITOR_NOT_READY');
    clearTimeout(this.claimLimit);
    const { sampler } = this;
    try {
      return await sampler.get();
    } catch (error) {
      const isLost = this.client?.isLost || (this.sampler && this.sampler !== sampler);
      if (!isLost) throw error;
      // Figures are only read, so they can be asked for again over the next line.
      const client = await this.awake().catch(() => {
        throw error;
      });
      if (this.sampler === sampler) this.goOver(client);
      return this.sampler.get();
    }
  }

  /** Ends the commands first, while the server can still hear of it. */
  override disconnect(): void {
    clearTimeout(this.claimLimit);
    this.sampler?.dispose();
    super.disconnect();
  }

  protected override open(client: ServerClient): void {
    this.watchLine(client);
    this.goOver(client);
    this.claimLimit = setTimeout(() => this.expire(), CLAIM_LIMIT_MS).unref();
    this.opened();
  }

  /** Runs an empty command: a new line that gives no answer either is no better than the last one. */
  protected override async enter(client: ServerClient): Promise<void> {
    await runCommand(client, ':', { signal: this.ended });
  }

  /**
   * Called at the start, and when a silent line answers again. If its figures were given up meanwhile, they
   * begin anew.
   */
  protected override opened(): void {
    if (this.client && this.sampler?.isOver) this.goOver(this.client);
    super.opened();
  }

  protected override goOver(client: ServerClient): void {
    const { sampler } = this;
    this.sampler = new SshMonitorSession(client, () => client.isLost || this.disconnect());
    sampler?.dispose(lost());
  }

  protected override lose(error: ConnectionError | null): void {
    this.sampler?.dispose(lost());
    // A server that hangs up before it has accepted the login is reported as an error, not as the end of a
    // connection.
    if (!error && !this.sampler) this.finish(sshStatus.ERROR, say('CONNECTION_CLOSED'));
    else super.lose(error);
  }

  private expire(): void {
    this.disconnect();
    const message = say('MONITOR_NEVER_STARTED');
    const event: SshStatusEvent = { termId: this.id, type: 'status', status: sshStatus.ERROR, message };
    sendToPage('monitoring', event);
  }
}

const connections = lazy(() => {
  const list = new SessionList(MonitorConnection);
  onLocalIpcInvalidated(() => list.closeAll());
  onQuit('server monitors', () => list.closeAll());
  return list;
});

/** Gives the connection's id as soon as its handshake has begun. The outcome arrives as events. */
export async function openMonitor(host: HostAccess): Promise<string> {
  if (!isAddress(host)) throw invalid(say('MONITOR_ADDRESS_INVALID'));
  return idOf(connections().open(host));
}

export function openSavedMonitor(hostId: string): Promise<string> {
  return idOf(connections().openSaved(hostId));
}

export async function sampleMonitor(id: string): Promise<MonitorSample> {
  const connection = connections().get(requireId(id));
  if (!connection) throw lost();
  return connection.sample();
}

/** Closes a connection in any phase. Closing twice is harmless. */
export function closeMonitor(id: string): void {
  connections().get(requireId(id))?.disconnect();
}

function isAddress(host: Partial<HostAccess> | null | undefined): boolean {
  const { host: name, port } = host ?? {};
  const isPort = Number.isInteger(port) && Number(port) > 0 && Number(port) < 65_536;
  return typeof name === 'string' && name.trim() !== '' && isPort;
}

function requireId(id: unknown): string {
  if (typeof id !== 'string' || !id) throw invalid(say('MONITOR_HOST_MISSING'));
  return id;
}

/**
 * Gives the connection's id. A failure says no more than that there is no connection: the person's own
 * connection tells why.
 */
async function idOf(opening: Promise<MonitorConnection>): Promise<string> {
  try {
    return (await opening).id;
  } catch (error) {
    if (error instanceof HostMistake) throw invalid(error.message);
    // The page offers to correct the login after this error, which brings this connection back as well.
    if (error instanceof LockedKeyError) throw error;
    const isCoded = error instanceof CodedError;
    if (isCoded && error.code === 'SSH_CONNECTION_CANCELLED')
      throw new SshMonitorError(say('MONITOR_STOPPED'), 'MONITOR_DISCONNECTED');
    // A code may also come from the system, as when a proxy can't be reached.
    if (isCoded || (error instanceof Refusal && !(error instanceof MissingRecord))) {
      throw new SshMonitorError(say('MONITOR_NOT_CONNECTED'), 'MONITOR_CONNECTION_FAILED');
    }
    throw error;
  }
}
