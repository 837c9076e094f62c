import type { Duplex } from 'node:stream';
import { requireHandle } from '../../common/common';
import { getSshKeepAliveIntervalMs } from '../../rules/keepalive';
import type { LoginPurpose } from '../../types/trust';
import { serverPlace } from '../place';
import type { Login } from './client';

/** All that one SSH connection needs; made anew for each, never stored. */
export interface SshConnectOptions extends Login {
  /** The proxy or jump host that the transport goes through, as "host:port". */
  road?: string | undefined;
  /** The server may say nothing for so long, until it has shown its key. */
  handshakeLimitMs: number;
  /** The same from then on, until it has accepted the login. */
  loginLimitMs: number;
  /** Like the event of that name, also of the jump host's connection: whoever waits for both stops the clock by it. */
  waiting?: ((begun: boolean) => void) | undefined;
  /** There is a person who can answer what the server asks at the login, and what it is for. */
  asksFor?: LoginPurpose | undefined;
  /** Nobody has asked for this login: it fails where a person would have to be asked or told something. */
  isQuiet?: boolean;
  /** Called when a person has answered what the server asks. */
  answered?: (() => void) | undefined;
  /** Others that log in alike wait for this one from its start on. */
  goesFirst?: boolean;
  /** Carries the connection in place of a TCP connection of its own, and belongs to it. */
  transport?: Duplex | undefined;
  /** Opens the same way again when the server hung up while a person was being asked. */
  reopenTransport?: ((signal?: AbortSignal, isQuiet?: boolean) => Promise<Duplex>) | undefined;
  trace?: ((line: string) => void) | undefined;
  /** Called with whatever the server sends. */
  heard?: (() => void) | undefined;
  /** Its owner has given up on the line: what has not left yet must not arrive any more. */
  isSilent?: (() => boolean) | undefined;
}

const HANDSHAKE_LIMIT_MS = 10_000;
/** What a login is checked by can hang: with a name server or a directory gone, that takes half a minute and more. */
const LOGIN_LIMIT_MS = 60_000;
/**
 * From an accepted login to the shell or the files. Where a service of the server hangs, a login can wait two minutes for
 * that before it goes on.
 */
export const OPENING_LIMIT_MS = 150_000;
/** So many keepalive requests in a row may stay unanswered, but for a person's terminals. */
const KEEPALIVE_COUNT_MAX = 3;

/** Where a connection with these options leads, see `class/place`. */
export function placeOf(options: Pick<SshConnectOptions, 'host' | 'port' | 'username' | 'road'>): string {
  const { road = '', host, port, username } = options;
  return serverPlace('ssh', road, host, port, username);
}

/** The same for a login that nobody has asked for, which is tried again where it takes long. */
export const quietly = (options: SshConnectOptions): SshConnectOptions => ({
  ...options,
  loginLimitMs: options.handshakeLimitMs,
  asksFor: undefined,
  isQuiet: true,
});

/** The keepalive setting is read each time, so a change counts from the next connection on. */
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
