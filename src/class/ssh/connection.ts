import { connect, Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import ssh2, { type Client } from 'ssh2';
import { Refusal } from '../../common/errors';
import { SSH_AUTH_FAILED_LEVEL } from '../../types/ssh_event';
import { askToTrust, reportChangedKey } from '../host_key/notices';
import {
  ChangedHostKeyError,
  hostKeyAlgorithms,
  isKnownHostKey,
  UntrustedHostKeyError,
} from '../host_key/verify';
import { Countdown } from './countdown';
import { loginMethods } from './login_methods';
import type { SshConnectOptions } from './options';
import { readInTurns } from './read_in_turns';

export interface ConnectionEvents {
  /** The server has accepted the login. */
  ready(): void;
  /**
   * Comes at most once and never after `destroy` or `close`: with what went wrong, or with null when the
   * other side has closed the connection.
   */
  ended?(error: ConnectionError | null): void;
  /** A person is being asked about the server's key; time limits of the owner stand still meanwhile. */
  asking?(open: boolean): void;
}

/** `level` tells kinds of failure apart; "client-authentication" is a refused login. */
export type ConnectionError = Error & { level?: string };

/** After a polite end the server gets this long to close its side. */
const CLOSE_GRACE_MS = 2000;

/** An SSH connection to one server, whose key is checked before any secret leaves. */
export class SshConnection {
  /** The library's connection; the one that is there once the login is accepted stays. */
  client: Client = new ssh2.Client();
  private socket: Duplex | undefined;
  private readonly limit: Countdown | undefined;
  private readonly over = new AbortController();
  /** Aborted when the connection ends, whoever ends it; the reason says why it ended by itself. */
  readonly ended = this.over.signal;
  /** The server shows its key again whenever the session's keys are renewed. */
  private acceptedKey: Buffer | undefined;
  /** About an unknown key: "trusted" from the person's yes until the login is accepted. */
  private question: 'none' | 'open' | 'trusted' = 'none';
  private hungUp = false;

  /** Events come later, never from inside. Fails at once on a private key that cannot be used. */
  constructor(
    private readonly options: SshConnectOptions,
    private readonly events: ConnectionEvents,
  ) {
    this.connect(options.transport);
    if (options.handshakeLimitMs > 0) {
      this.limit = new Countdown(options.handshakeLimitMs, () => {
        const error = new Error('Timed out while waiting for handshake');
        this.fail(Object.assign(error, { level: 'client-timeout' }));
      });
    }
  }

  /** Cuts the connection at once, without a word to the server. */
  destroy(reason?: unknown): void {
    this.over.abort(reason);
    this.limit?.stop();
    this.socket?.destroy();
  }

  /** Takes leave of the server first. */
  close(): void {
    this.over.abort();
    this.limit?.stop();
    this.client.end();
    setTimeout(() => this.socket?.destroy(), CLOSE_GRACE_MS).unref();
  }

  private connect(transport: Duplex | undefined): void {
    const { client, options } = this;
    // These listeners stay for good: a socket can still fail while it winds down.
    const end = (error: ConnectionError | null) => {
      if (client === this.client) this.end(error);
    };
    let loggingIn = false;
    client
      .on('ready', () => {
        loggingIn = false;
        this.loggedIn();
      })
      .on('error', (error) => end(loggingIn ? asRefusal(error) : withMessage(error)))
      .on('end', () => end(null))
      .on('close', () => end(null));
    this.socket = transport ?? openSocket(options.host, options.port);
    try {
      const offerLogin = loginMethods(options);
      client.connect({
        sock: this.socket,
        username: options.username,
        password: options.password,
        // Ours stands still while a person is being asked.
        readyTimeout: 0,
        keepaliveInterval: options.keepaliveIntervalMs,
        keepaliveCountMax: options.keepaliveCountMax,
        algorithms: { serverHostKey: hostKeyAlgorithms(options) },
        hostVerifier: (key: Buffer, accept: (valid: boolean) => void) => void this.checkHostKey(key, accept),
        authHandler: (accepted, partial, next) => {
          loggingIn = accepted !== null;
          offerLogin(accepted, partial, next);
        },
        debug: options.trace,
      });
      // The library holds the socket until it listens itself, so nothing is lost to this listener.
      readInTurns(this.socket);
    } catch (error) {
      this.socket.destroy();
      throw error;
    }
  }

  private loggedIn(): void {
    if (this.ended.aborted) return;
    this.limit?.stop();
    this.question = 'none';
    this.events.ready();
  }

  private end(error: ConnectionError | null): void {
    // Servers hang up on a person who reads carefully. That costs a new attempt, not the session.
    if (this.question === 'open') this.hungUp = true;
    else if (this.question === 'trusted' && error?.level !== SSH_AUTH_FAILED_LEVEL) void this.connectAgain();
    else this.fail(error);
  }

  private fail(error: ConnectionError | null): void {
    if (this.ended.aborted) return;
    // Whoever waits for the connection passes this on to a person.
    this.destroy(new Refusal(error?.message ?? 'Connection closed', { cause: error }));
    this.events.ended?.(error);
  }

  private async connectAgain(): Promise<void> {
    this.question = 'none';
    this.hungUp = false;
    this.client = new ssh2.Client();
    this.socket?.destroy();
    try {
      const transport = await this.options.reopenTransport?.(this.ended);
      if (this.ended.aborted) transport?.destroy();
      else this.connect(transport);
    } catch (error) {
      this.fail(error as Error);
    }
  }

  private async checkHostKey(key: Buffer, accept: (valid: boolean) => void): Promise<void> {
    try {
      if (!this.acceptedKey?.equals(key) && !isKnownHostKey(this.options, key)) await this.askToTrust(key);
      this.acceptedKey = key;
      if (this.hungUp) await this.connectAgain();
      else accept(true);
    } catch (error) {
      if (error instanceof ChangedHostKeyError && this.options.unknownHostKey === 'ask') {
        reportChangedKey(this.options, key, error.known);
      }
      this.fail(error as Error);
    }
  }

  private async askToTrust(key: Buffer): Promise<void> {
    if (this.options.unknownHostKey === 'refuse') throw new UntrustedHostKeyError(key);
    this.question = 'open';
    this.limit?.pause();
    this.events.asking?.(true);
    const trusted = await askToTrust(this.options, key, this.ended);
    this.question = trusted ? 'trusted' : 'none';
    if (!trusted) throw new UntrustedHostKeyError(key);
    this.limit?.resume();
    this.events.asking?.(false);
  }
}

/**
 * Gives a connection once the server has accepted the login. The signal ends it, then and later; its own
 * `ended` tells of every end.
 */
export function logIn(options: SshConnectOptions, signal?: AbortSignal): Promise<SshConnection> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) {
      // No connection takes it over any more.
      options.transport?.destroy();
      throw signal.reason;
    }
    const connection = new SshConnection(options, { ready: () => resolve(connection) });
    const { ended } = connection;
    ended.addEventListener('abort', () => reject(ended.reason));
    signal?.addEventListener('abort', () => connection.destroy(signal.reason), { signal: ended });
  });
}

/** Small pieces leave at once: whoever types sees each key. */
function openSocket(host: string, port: number): Socket {
  // Left to itself, an empty address would mean this machine.
  if (!host || !(port > 0 && port < 65_536)) {
    return new Socket().destroy(new Error(`无效的服务器地址：${host}:${port}`));
  }
  return connect({ host, port, noDelay: true });
}

/** A host with several addresses fails with one error for each, and an empty message for all. */
function withMessage(error: ConnectionError): ConnectionError {
  if (!(error instanceof AggregateError) || error.message) return error;
  error.message = error.errors.map((one: Error) => one.message).join('；');
  return error;
}

/** Servers that allow few attempts hang up on a wrong login instead of refusing it. */
function asRefusal(error: ConnectionError & { code?: unknown }): ConnectionError {
  // Only what a server says when it hangs up has a number for a code.
  if (typeof error.code === 'number') error.level = SSH_AUTH_FAILED_LEVEL;
  return error;
}
