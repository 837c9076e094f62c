import { sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { type SshStatus, type SshStatusEvent, sshStatus } from '../../types/ssh_event';
import type { ConnectionError } from './client';
import type { Connection, ConnectionKind } from './connection';
import type { SshConnectOptions } from './options';

/** The page hears of each kind of session on a channel of its own. */
type SessionChannel = 'ssh' | 'sftp' | 'monitoring';

/**
 * A person's session with a server: a connection, and the shell, files or readings that it is for. A session
 * is used once. After its end nothing that arrives late from the network sends an event or leaves a channel
 * open.
 */
export abstract class ServerSession<C extends { end(): void }> {
  private connection: Connection<C> | undefined;
  private readonly over = new AbortController();

  constructor(
    readonly id: string,
    private readonly channel: SessionChannel,
    private readonly Connection: ConnectionKind<C>,
  ) {}

  /** Aborted when the session ends, whoever ends it. */
  get ended(): AbortSignal {
    return this.over.signal;
  }

  /** Runs commands beside the session's own channel. */
  get client(): C | undefined {
    return this.connection?.client;
  }

  /** The session goes over another connection's login. */
  protected get isCarried(): boolean {
    return this.connection?.isCarried ?? false;
  }

  protected get lineEnded(): AbortSignal | undefined {
    return this.connection?.ended;
  }

  /** Another login at this server would ask the person something. */
  protected get needsPerson(): boolean {
    return this.connection?.needsPerson ?? false;
  }

  protected get hostKey(): Buffer | undefined {
    return this.connection?.hostKey;
  }

  /** Begins to connect and returns at once. What becomes of the session arrives as events. */
  begin(options: SshConnectOptions): void {
    const connection: Connection<C> = new this.Connection(options, {
      ready: () => this.open(connection.client),
      ended: (error) => connection === this.connection && this.lose(error),
    });
    this.connection = connection;
    this.sendStatus(sshStatus.CONNECTING, 'Connecting...');
  }

  /** Puts another connection to the same server in the place of this one, and gives the old one back. */
  protected replaceConnection(connection: Connection<C>): Connection<C> | undefined {
    const old = this.connection;
    this.connection = connection;
    connection.ended.addEventListener('abort', () => {
      const { reason } = connection.ended;
      const isOurs = connection === this.connection && !this.ended.aborted;
      if (isOurs) this.lose((reason instanceof Error ? reason.cause : null) as ConnectionError | null);
    });
    return old;
  }

  /** Closes everything at once and without an event. Closing twice is harmless. */
  disconnect(): void {
    // Ended first, so that everything that is called back while the rest closes finds the session ended.
    this.over.abort(new Refusal(say('CONNECTION_CLOSED')));
    this.cutConnection();
  }

  protected cutConnection(): void {
    this.connection?.destroy();
  }

  /** The person has answered what the server asked at the login. */
  protected get hasAnswered(): boolean {
    return this.connection?.hasAnswered ?? false;
  }

  /** The login is accepted: opens what the session is for, then says `opened`. */
  protected abstract open(client: C): void;

  protected opened(): void {
    this.sendStatus(sshStatus.CONNECTED, 'Connected');
  }

  /** The connection has gone: with an error, or with null when the server has closed it. */
  protected lose(error: ConnectionError | null): void {
    if (error) this.finish(sshStatus.ERROR, error.message, error.level);
    else this.finish(sshStatus.DISCONNECTED, say('CONNECTION_CLOSED'));
  }

  /** The session ends by itself, and the page is told why. */
  protected finish(status: SshStatus, message: string, level?: string): void {
    this.sendStatus(status, message, level);
    this.disconnect();
  }

  protected sendStatus(status: SshStatus, message: string, level?: string): void {
    if (this.ended.aborted) return;
    const event: SshStatusEvent = { termId: this.id, type: 'status', status, message: `${message}\r\n` };
    if (level !== undefined) event.level = level;
    this.tell(event);
  }

  protected tell(event: SshStatusEvent): void {
    sendToPage(this.channel, event);
  }
}
