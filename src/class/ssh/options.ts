import type { Duplex } from 'node:stream';
import { requireHandle } from '../../common/common';
import { getSshKeepAliveIntervalMs } from '../../rules/keepalive';
import type { LoginPurpose } from '../../types/trust';
import { serverPlace } from '../place';
import type { Login } from './client';

/** All that one SSH connection needs. The options are made anew for each connection and never stored. */
export interface SshConnectOptions extends Login {
  /** The proxy or jump host that the transport goes through, as "host:port". */
  road?: string | undefined;
  /** The server may be silent for so long, until it has shown its key. */
  handshakeLimitMs: number;
  /** The server may be silent for so long from then on, until it has accepted the login. */
  loginLimitMs: number;
  /**
   * Like `waiting` of `ConnectionEvents`, and called for the jump host's connection, too: a caller that
   * limits the time for both stops its clock meanwhile.
   */
  waiting?: ((begun: boolean) => void) | undefined;
  /** What the login is for. Set where a person can answer the questions that the server asks at the login. */
  asksFor?: LoginPurpose | undefined;
  /** Nobody has asked for this login: it fails where a person would have to be asked or told something. */
  isQuiet?: boolean;
  /** Called when a person has answered what the server asks. */
  answered?: (() => void) | undefined;
  /** Other connections that log in alike wait for this one from its start on. */
  goesFirst?: boolean;
  /** Carries the connection in place of a TCP connection of its own, and ends with it. */
  transport?: Duplex | undefined;
  /** Opens such a transport once more, for when the server hung up while a person was being asked. */
  reopenTransport?: ((signal?: AbortSignal, isQuiet?: boolean) => Promise<Duplex>) | undefined;
  trace?: ((line: string) => void) | undefined;
  /** Called whenever the server sends something. */
  heard?: (() => void) | undefined;
  /**
   * True when the connection's owner has given up on the line: what has not left yet must not arrive any
   * more.
   */
  isSilent?: (() => boolean) | undefined;
}

const HANDSHAKE_LIMIT_MS = 10_000;
/**
 * A server can hang while it checks a login: when its name server or directory is gone, that takes half a
 * minute and more.
 */
const LOGIN_LIMIT_MS = 60_000;
/**
 * The limit from an accepted login to the shell or the files. Where a service of the server hangs, a login
 * can wait two minutes for it before it goes on.
 */
export const OPENING_LIMIT_MS = 150_000;
/**
 * So many signs of life in a row may stay unanswered before the connection ends. A person's terminals have no
 * such limit.
 */
const KEEPALIVE_COUNT_MAX = 3;

/** Where a connection with these options leads, see `class/place`. */
export function placeOf(options: Pick<SshConnectOptions, 'host' | 'port' | 'username' | 'road'>): string {
  const { road = '', host, port, username } = options;
  return serverPlace('ssh', road, host, port, username);
}

/**
 * Gives the options for the same login where nobody has asked for it. The limits are short, since it is tried
 * again.
 */
export const quietly = (options: SshConnectOptions): SshConnectOptions => ({
  ...options,
  loginLimitMs: options.handshakeLimitMs,
  asksFor: undefined,
  isQuiet: true,
});

/**
 * The options that all connections share. The keepalive setting is read each time, so a change counts from
 * the next connection on.
 */
export function baseOptions(host: string, port: number): SshConnectOptions {
  const keepAlive = requireHandle('store').get<{ enabled?: unknown; interval?: unknown }>(
    'app.terminal.keepAlive',
    {},
  );
  return {
    host,
    port,
    username: '',
    handshakeLimitMs: HANDSHAKE_LIMIT_MS,
    loginLimitMs: LOGIN_LIMIT_MS,
    keepaliveIntervalMs: getSshKeepAliveIntervalMs(keepAlive?.enabled, keepAlive?.interval),
    keepaliveCountMax: KEEPALIVE_COUNT_MAX,
  };
}
