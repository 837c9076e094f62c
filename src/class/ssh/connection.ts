import type { Duplex } from 'node:stream';
import type { Client, ServerHostKeyAlgorithm } from 'ssh2';
import { dropLine } from '../../common/drop_line';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { SilenceLimit } from '../../common/silence_limit';
import {
  ChangedHostKeyError,
  hostKeyAlgorithms,
  hostKeyProof,
  isKnownHostKey,
  shownKey,
  UntrustedHostKeyError,
} from '../trust/host_keys';
import { askLoginQuestions, askToTrust, reportChange } from '../trust/notices';
import {
  asUnanswered,
  type ClientEvents,
  type ConnectionError,
  isRefusedLogin,
  openSocket,
  startClient,
} from './client';
import type { AskPerson } from './login_methods';
import { LoginTurn } from './login_turn';
import { placeOf, type SshConnectOptions } from './options';
import { readInTurns } from './read_in_turns';
import { findSharedLogin } from './shared_login';
import { withOpenKey } from './unlocked_keys';

export interface ConnectionEvents {
  /** The server has accepted the login. */
  ready(): void;
  /**
   * The connection has ended: with what went wrong, or with null when the other side has closed it. Called at
   * most once, and never after `destroy` or `close`.
   */
  ended?(error: ConnectionError | null): void;
  /**
   * A person is being asked about the server's key or by the server, or the same login is being tried by another
   * connection; time limits of the owner stand still meanwhile.
   */
  waiting?(begun: boolean): void;
}

/** After a polite end the server gets this long to close its side. */
const CLOSE_GRACE_MS = 2000;
/** The message that nobody has answered a server's question shows so much of the question. */
const TOLD_QUESTION_CHARS = 200;

/** The server in this process that passes a shared login on has a key of this kind. */
const OWN_KEY: ServerHostKeyAlgorithm[] = ['ssh-ed25519'];

/** The client that speaks with the server, in this thread or in another, and the way to cut it off. */
export interface StartedClient<C> {
  client: C;
  destroy(): void;
}

export type ConnectionKind<C extends { end(): void }, K = Connection<C>> = new (
  options: SshConnectOptions,
  events: ConnectionEvents,
) => K;

/** An SSH connection to one server, whose key is checked before any secret leaves. */
export abstract class Connection<C extends { end(): void }> {
  private readonly turn: LoginTurn;
  private started: StartedClient<C>;
  /** Counts the attempts to connect: the end of an earlier one is ignored. */
  private attempt = 0;
  private limit: SilenceLimit | undefined;
  private answers = 0;
  /** The server has accepted the login. */
  private isIn = false;
  private readonly over = new AbortController();
  /** Aborted when the connection ends, whoever ends it; the reason says why it ended by itself. */
  readonly ended = this.over.signal;
  /** Kept, because the server shows its key again whenever the session's keys are renewed. */
  private acceptedKey: Buffer | undefined;
  /**
   * The question to the person about an unknown key: "trusted" from their yes until the login is accepted.
   */
  private question: 'none' | 'open' | 'trusted' = 'none';
  private hungUp = false;
  /** The person has answered what the server asks at the login. */
  private answered = false;
  /** This connection goes over another one's login, which has already proved the server. */
  isCarried = false;
  /** Closes the questions that the server asks the person, since nobody waits for the answers any more. */
  private withdraw = () => {};

  /** Whether this kind of connection can go over another connection's login. */
  protected get canBeCarried(): boolean {
    return false;
  }

  /**
   * Events come later, never from inside the constructor, which fails at once on a private key that cannot be
   * used.
   */
  constructor(
    protected readonly options: SshConnectOptions,
    private readonly events: ConnectionEvents,
  ) {
    this.started = this.connect(options.transport);
    this.turn = new LoginTurn(options);
    this.limitSilence(options.handshakeLimitMs);
  }

  /** Another client may take its place before the login is accepted, and none afterwards. */
  get client(): C {
    return this.started.client;
  }

  /** The key by which the server has proved who it is. */
  get hostKey(): Buffer | undefined {
    return this.acceptedKey;
  }

  get hasAnswered(): boolean {
    return this.answered;
  }

  /** Another login at this server would ask the person something, or send them a code. */
  get needsPerson(): boolean {
    return this.answered || this.isCarried;
  }

  /** Cuts the connection at once, without a word to the server. */
  destroy(reason?: unknown): void {
    this.over.abort(reason);
    this.withdraw();
    this.limit?.stop();
    this.turn.end();
    this.started.destroy();
  }

  /** Tells the server that the connection ends, and then cuts it. */
  close(): void {
    this.over.abort();
    this.withdraw();
    this.limit?.stop();
    this.turn.end();
    this.client.end();
    setTimeout(() => this.started.destroy(), CLOSE_GRACE_MS).unref();
  }

  /** Fails at once on a private key that cannot be used. */
  protected abstract start(
    options: SshConnectOptions,
    serverHostKey: ServerHostKeyAlgorithm[],
    events: ClientEvents,
  ): StartedClient<C>;

  private limitSilence(limitMs: number): void {
    this.limit?.stop();
    const fail = () => {
      const error = new Error(say('HOST_SILENT'));
      this.fail(Object.assign(error, { level: 'client-timeout' }));
    };
    this.limit = new SilenceLimit(limitMs, () => this.answers, fail);
  }

  private connect(transport: Duplex | undefined): StartedClient<C> {
    const { options } = this;
    this.attempt += 1;
    const { attempt } = this;
    try {
      const hostKeys = this.isCarried ? OWN_KEY : hostKeyAlgorithms(options);
      return this.start({ ...withOpenKey(options), transport }, hostKeys, {
        ready: () => this.loggedIn(),
        ended: (error) => {
          if (attempt === this.attempt) this.end(error);
        },
        checkHostKey: (key, accept) => void this.checkHostKey(key, accept),
        askPerson: (questions, answer) => void this.askPerson(questions, answer),
        heard: () => {
          this.answers += 1;
        },
        trace: options.trace,
      });
    } catch (error) {
      transport?.destroy();
      throw error;
    }
  }

  private loggedIn(): void {
    if (this.ended.aborted) return;
    this.isIn = true;
    this.limit?.stop();
    this.question = 'none';
    this.turn.accept();
    this.events.ready();
  }

  private end(error: ConnectionError | null): void {
    this.withdraw();
    // Servers hang up on a person who reads the question about the key carefully. That costs a new attempt,
    // not the session.
    if (this.question === 'open') this.hungUp = true;
    else if (this.question === 'trusted' && !isRefusedLogin(error)) void this.connectAgain();
    else this.fail(error);
  }

  private fail(error: ConnectionError | null): void {
    if (this.ended.aborted) return;
    this.turn.end(error);
    // The message is fit for a person, since those who wait for the connection show it as it is.
    this.destroy(new Refusal(error?.message ?? say('CONNECTION_CLOSED'), { cause: error }));
    this.events.ended?.(error);
  }

  private async connectAgain(): Promise<void> {
    this.question = 'none';
    this.hungUp = false;
    this.attempt += 1;
    this.started.destroy();
    try {
      const transport = await this.options.reopenTransport?.(this.ended);
      if (this.ended.aborted) transport?.destroy();
      else this.started = this.connect(transport);
    } catch (error) {
      this.fail(error as Error);
    }
  }

  private async checkHostKey(key: Buffer, accept: (valid: boolean) => void): Promise<void> {
    if (this.isCarried) return accept(true);
    try {
      if (!this.acceptedKey?.equals(key) && !isKnownHostKey(this.options, key)) await this.askToTrust(key);
      this.acceptedKey = key;
      await this.comeToTurn();
      if (this.ended.aborted) return;
      if (await this.joinSharedLogin()) return;
      if (this.hungUp) await this.connectAgain();
      else {
        if (!this.isIn) this.limitSilence(this.options.loginLimitMs);
        accept(true);
      }
    } catch (error) {
      if (error instanceof ChangedHostKeyError && !this.options.isQuiet) {
        reportChange(this.options, hostKeyProof(key), error.known.map(shownKey));
      }
      this.fail(error as Error);
    }
  }

  /**
   * Goes over another connection's login where a person has answered questions for that one, so that nobody
   * is asked again.
   */
  protected async joinSharedLogin(): Promise<boolean> {
    const transport = this.canBeCarried && (await findSharedLogin(placeOf(this.options))?.open());
    if (!transport) return false;
    if (this.ended.aborted) {
      transport.destroy();
      return true;
    }
    this.isCarried = true;
    this.attempt += 1;
    this.started.destroy();
    this.started = this.connect(transport);
    return true;
  }

  private async comeToTurn(): Promise<void> {
    if (this.turn.take()) return;
    this.limit?.stop();
    this.tellWaiting(true);
    await this.turn.wait();
    if (this.ended.aborted) return;
    this.limit?.resume();
    this.tellWaiting(false);
  }

  private tellWaiting(begun: boolean): void {
    this.events.waiting?.(begun);
    this.options.waiting?.(begun);
  }

  /** A login that no person waits for ends here: an empty answer would count as a failed attempt. */
  private async askPerson(...[questions, answer]: Parameters<AskPerson>): Promise<void> {
    const { options } = this;
    const { asksFor } = options;
    if (!asksFor) {
      const question = questions.questions
        .map(({ text }) => text)
        .join(' ')
        .slice(0, TOLD_QUESTION_CHARS);
      // Other connections with the same login can ask a person, and still have their turn.
      this.turn.end();
      return this.fail(asUnanswered(say('LOGIN_ASKS_PERSON', { question })));
    }
    const asking = new AbortController();
    this.withdraw = () => asking.abort();
    this.limit?.stop();
    this.tellWaiting(true);
    const answers = await askLoginQuestions(options, asksFor, questions, asking.signal);
    if (this.ended.aborted) return;
    this.limit?.resume();
    this.tellWaiting(false);
    this.answered = answers !== undefined;
    if (answers) {
      options.answered?.();
      answer(answers);
    } else if (!asking.signal.aborted) this.fail(asUnanswered(say('LOGIN_NOT_ANSWERED')));
  }

  private async askToTrust(key: Buffer): Promise<void> {
    if (this.options.isQuiet) throw new UntrustedHostKeyError(key);
    this.question = 'open';
    this.limit?.stop();
    this.tellWaiting(true);
    const trusted = await askToTrust(this.options, hostKeyProof(key), this.ended);
    this.question = trusted ? 'trusted' : 'none';
    if (!trusted) throw new UntrustedHostKeyError(key);
    this.limit?.resume();
    this.tellWaiting(false);
  }
}

/**
 * A connection whose library works in this thread, which suits those who send little and want each answer at
 * once.
 */
export class SshConnection extends Connection<Client> {
  protected override start(
    options: SshConnectOptions,
    serverHostKey: ServerHostKeyAlgorithm[],
    events: ClientEvents,
  ): StartedClient<Client> {
    const socket = options.transport ?? openSocket(options.host, options.port);
    const client = startClient(options, serverHostKey, socket, events);
    // The library holds the socket until it listens itself, so nothing is lost to these listeners.
    readInTurns(socket);
    // Called ahead of the library, because what the library does on some messages relies on hearing only of
    // later ones.
    if (options.heard) socket.prependListener('data', options.heard);
    return { client, destroy: () => (options.isSilent?.() ? dropLine(socket) : socket.destroy()) };
  }
}

/**
 * Gives a connection once the server has accepted the login. The signal ends the connection at any time; the
 * connection's own `ended` tells of every end.
 */
export function logIn(options: SshConnectOptions, signal?: AbortSignal): Promise<SshConnection> {
  return logInBy(SshConnection, options, signal);
}

/** Like `logIn`, for any kind of connection. */
export function logInBy<K extends Connection<{ end(): void }>>(
  Kind: ConnectionKind<{ end(): void }, K>,
  options: SshConnectOptions,
  signal?: AbortSignal,
): Promise<K> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) {
      // No connection takes the transport over any more.
      options.transport?.destroy();
      throw signal.reason;
    }
    const connection = new Kind(options, { ready: () => resolve(connection) });
    const { ended } = connection;
    ended.addEventListener('abort', () => reject(ended.reason));
    signal?.addEventListener('abort', () => connection.destroy(signal.reason), { signal: ended });
  });
}
