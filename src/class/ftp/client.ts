import type { Socket } from 'node:net';
import { type ConnectionOptions, TLSSocket } from 'node:tls';
import { FTPError, type FTPResponse } from 'basic-ftp';
import { upgradeSocket } from 'basic-ftp/dist/netUtils.js';
import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { proofOf } from '../../common/tls_host';
import { untilAborted } from '../../common/until_aborted';
import { hostAndPort } from '../../rules/typed_address';
import { FtpSessionStatus } from '../../types/ftp_session';
import { type FtpAccess, FtpAddresses, FtpLogin, FtpRoute, FtpSecurity } from '../../types/saved_ftp';
import { serverPlace } from '../place';
import type { ProxyServer } from '../proxy/proxy_socket';
import { readProxy, toServer } from '../proxy/saved_proxies';
import {
  knownCertificate,
  noteAuthority,
  requireCertificate,
  requireTrust,
  UnknownCertificate,
  VOUCHED_FOR,
} from '../trust/certificate';
import { requirePlainPassword } from '../trust/plain_passwords';
import { checkAccess } from './access_checks';
import { FtpCommands } from './commands';
import { openControlStream } from './connect';
import { ControlConnection, type FtpServer, LineEnd } from './control_connection';
import { GoneLine, toLoginRefusal, toRefusal } from './refusals';
import { tidyServer } from './tidy_server';

/** The time-out in seconds for a connection that is saved without one. */
const USUAL_TIMEOUT_S = 15;
/** The password that servers expect of somebody who has none. */
const COURTESY_PASSWORD = 'guest';

const SECURITY = {
  [FtpSecurity.plain]: 'none',
  [FtpSecurity.explicitTls]: 'explicit TLS',
  [FtpSecurity.implicitTls]: 'implicit TLS',
} as const;

const FAMILIES: Record<number, 4 | 6> = { [FtpAddresses.ipv4]: 4, [FtpAddresses.ipv6]: 6 };

/** A line that has rested for so long may carry nothing any more, as after a laptop has woken in another network. */
const RESTED_MS = 20_000;
/**
 * How long the proof of a line may take. By then a slow line has brought an answer, too, also where it had to
 * send something again.
 */
const PROOF_MS = 6000;

interface FtpLoginOptions extends FtpServer {
  /** The certificate that the server is known by; empty for a server never met. */
  certificate: string;
  place: string;
  user: string;
  password: string;
  security: (typeof SECURITY)[keyof typeof SECURITY];
  timeoutMs: number;
  /** After so much silence the system asks whether the server is still there; undefined for never. */
  keepAliveMs?: number | undefined;
}

/**
 * Logs in with the fields of a connection, whether it is saved or not. The signal ends the session at any
 * time, and whatever is running over it. `waiting` is called when the person is being asked about the server,
 * before anything secret leaves, and when that is over.
 */
export async function logInToFtp(
  access: FtpAccess,
  signal = new AbortController().signal,
  waiting: (begun: boolean) => void = () => {},
): Promise<FtpClient> {
  checkAccess(access);
  const { host, port, anonymous, secure, keepAlive, keepAliveInterval, ipProtocol } = access;
  const login =
    anonymous === FtpLogin.anonymous
      ? { user: 'anonymous', password: COURTESY_PASSWORD }
      : { user: access.user, password: access.pass };
  const proxy = proxyOf(access);
  const address = { host, port, road: proxy && hostAndPort(proxy.host, proxy.port) };
  const question = async (asked: Promise<void>) => {
    waiting(true);
    await asked.finally(() => waiting(false));
  };
  if (secure === FtpSecurity.plain && anonymous !== FtpLogin.anonymous) {
    await question(requirePlainPassword(address, signal));
  }
  const options: FtpLoginOptions = {
    certificate: secure === FtpSecurity.plain ? '' : knownCertificate(address),
    ...{
      host,
      port,
      ...login,
      proxy,
      family: FAMILIES[ipProtocol],
      place: placeOfSite(access),
    },
    security: SECURITY[secure as keyof typeof SECURITY],
    timeoutMs: (access.timeout || USUAL_TIMEOUT_S) * 1000,
    keepAliveMs: keepAlive === 1 ? keepAliveInterval * 1000 : undefined,
  };
  const client = await FtpClient.open(options, signal).catch(async (error) => {
    if (!(error instanceof UnknownCertificate)) throw error;
    await question(requireTrust(address, error, signal));
    // The server may have hung up by now on a person who reads carefully.
    return FtpClient.open({ ...options, certificate: error.fingerprint }, signal);
  });
  if (client.isVouchedFor) noteAuthority(address);
  void tidyServer(client);
  return client;
}

/**
 * The place where a connection with these fields would lead now, see `class/place`. Fails when its proxy has
 * gone.
 */
export function placeOfSite(access: FtpAccess): string {
  const { host, port, user, anonymous } = access;
  const proxy = proxyOf(access);
  const way = proxy ? hostAndPort(proxy.host, proxy.port) : '';
  return serverPlace('ftp', way, host, port, anonymous === FtpLogin.anonymous ? '' : user);
}

function proxyOf({ proxyType, proxyId }: FtpAccess): ProxyServer | undefined {
  if (proxyType !== FtpRoute.proxy) return undefined;
  return toServer(readProxy(requireHandle('dataSource'), proxyId ?? ''));
}

/** A session with an FTP server, which does one thing at a time. */
export class FtpClient {
  private readonly commands: FtpCommands;
  private lastTurn: Promise<unknown> = Promise.resolve();
  private isProving = false;
  private isBusy = false;
  private end: LineEnd | undefined;
  /** The server has ended the connection while nothing was asked, as most do after some minutes. */
  isDismissed = false;
  private readonly over = new AbortController();
  /** An authority has signed the server's certificate. */
  isVouchedFor = false;
  /** The directory in which the login has landed; later commands may lead away from there. */
  home = Promise.resolve('/');

  private constructor(
    private readonly control: ControlConnection,
    /** Names the server, the login and the way that leads there, see `class/place`. */
    readonly place: string,
  ) {
    this.commands = new FtpCommands(control, place);
    this.onEnd = () => {};
  }

  static async open(options: FtpLoginOptions, signal: AbortSignal): Promise<FtpClient> {
    signal.throwIfAborted();
    const client = new FtpClient(new ControlConnection(options, options.timeoutMs), options.place);
    // The listener goes with the connection, since a session outlives many of them.
    signal.addEventListener('abort', () => client.close(), { signal: client.over.signal });
    await untilAborted(signal, client.logIn(options));
    client.home = client.inTurn((commands) => commands.workingDirectory()).catch(() => '/');
    return client;
  }

  get hasEnded(): boolean {
    return this.control.hasEnded;
  }

  /**
   * Neither side has ended the connection: it only carries nothing any more, as after a laptop has changed its network.
   */
  get isSilent(): boolean {
    return this.hasEnded && (this.isProving || this.end?.status === FtpSessionStatus.timeout);
  }

  get lineEnd(): LineEnd {
    return this.end ?? new LineEnd(FtpSessionStatus.timeout, say('FTP_TIMEOUT'));
  }

  /** Called with the reason when the connection has ended, also after `close`. */
  set onEnd(listener: (end: LineEnd) => void) {
    this.control.onEnd = (end) => {
      this.end = end;
      this.isDismissed = end.isByOthers && !this.isBusy;
      this.over.abort();
      listener(end);
    };
  }

  /**
   * Runs `work` when all that was asked for before is done, and nothing else until it has finished. Fails with a
   * `GoneLine` where another line could do it.
   */
  inTurn<T>(work: (commands: FtpCommands) => Promise<T>): Promise<T> {
    const turn = this.lastTurn.then(async () => {
      await this.prove();
      if (this.hasEnded) throw new GoneLine(this.lineEnd.message);
      this.isBusy = true;
      try {
        return await work(this.commands);
      } catch (error) {
        throw toRefusal(error);
      } finally {
        this.isBusy = false;
      }
    });
    this.lastTurn = turn.catch(() => {});
    return turn;
  }

  /** Ends the connection. Whatever is running over it fails. */
  close(): void {
    this.control.close();
  }

  /**
   * Takes over what another connection of the same login has found out about the server, so that it isn't
   * asked again.
   */
  learnFrom(other: FtpClient): void {
    this.commands.learnFrom(other.commands);
    this.control.passiveCommand = other.control.passiveCommand;
  }

  /**
   * Lets another connection tell whether the server is there while this one waits for an answer. The other
   * one has to be as old: over a newer one the server answers, too, when this one has long been silent.
   */
  askBeside(other: FtpClient): void {
    this.control.isServerThere = () => other.isThere();
  }

  /** Tells whether the server still answers over this connection. */
  async isThere(): Promise<boolean> {
    // A refusal is an answer, too.
    await this.inTurn((commands) => commands.send('NOOP')).catch(() => {});
    return !this.isSilent;
  }

  /**
   * Asks at once whether this connection still carries anything, because another one on the same way has
   * fallen silent.
   */
  doubt(): void {
    this.control.heardAt = Number.NEGATIVE_INFINITY;
    void this.isThere();
  }

  private async prove(): Promise<void> {
    const { control } = this;
    if (control.hasEnded || performance.now() - control.heardAt < RESTED_MS) return;
    this.isProving = true;
    const limit = setTimeout(
      () => control.closeWithError(new Error('Timeout (proof)')),
      Math.min(PROOF_MS, control.timeout),
    );
    // A refusal is an answer, too.
    await this.commands.send('NOOP').catch(() => {});
    clearTimeout(limit);
    this.isProving = control.hasEnded;
  }

  private async logIn(options: FtpLoginOptions): Promise<void> {
    try {
      await this.connect(options);
      await this.commands.logIn(options.user, options.password);
      this.control.socket.setKeepAlive(options.keepAliveMs !== undefined, options.keepAliveMs);
    } catch (error) {
      this.close();
      throw toLoginRefusal(error, options.security !== 'none');
    }
  }

  private async connect(options: FtpLoginOptions): Promise<void> {
    const { host, security, timeoutMs } = options;
    const stream = await openControlStream(options, timeoutMs);
    const { control } = this;
    control.line = stream;
    // If the login was given up while the stream was being opened, nobody else would close the stream.
    if (control.hasEnded) stream.destroy();
    // The certificate is looked at below. If TLS did that itself, it would refuse every server that signs its own.
    const proof = { ...proofOf(host), rejectUnauthorized: false };
    if (security === 'implicit TLS') await this.encrypt(stream, proof);
    else control.socket = stream;
    const greeting = this.greeting();
    // A stream through a proxy arrives paused.
    control.socket.resume();
    await greeting;
    if (security === 'explicit TLS') {
      await this.askForTls();
      await this.encrypt(stream, proof);
    }
    control.isSecure = security !== 'none';
    if (control.socket instanceof TLSSocket) {
      this.isVouchedFor = requireCertificate(control.socket, options.certificate) === VOUCHED_FOR;
    }
  }

  private async askForTls(): Promise<void> {
    try {
      await this.commands.send('AUTH TLS');
    } catch (error) {
      const isUnknown = error instanceof FTPError && error.code >= 500;
      throw isUnknown ? new Refusal(say('FTP_ENCRYPTION_MISSING')) : error;
    }
  }

  private async encrypt(stream: Socket, options: ConnectionOptions): Promise<void> {
    const { control, over } = this;
    try {
      // A stream that is closed already never tells of an error.
      control.socket = await untilAborted(over.signal, upgradeSocket(stream, options, control.timeout));
      control.tlsOptions = options;
    } catch (error) {
      const isPlain = (error as NodeJS.ErrnoException).code === 'ERR_SSL_WRONG_VERSION_NUMBER';
      control.closeWithError(isPlain ? new Error(say('FTP_PORT_WITHOUT_TLS')) : (error as Error));
      throw this.lineEnd;
    }
  }

  private greeting(): Promise<FTPResponse> {
    return this.control.handle(undefined, (reply, task) => {
      if (reply instanceof Error) task.reject(reply);
      // A reply such as "ready in some minutes" is no greeting.
      else if (reply.code < 200) task.reject(new FTPError(reply));
      else task.resolve(reply);
    });
  }
}
