import { connect, Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import type { Client, ServerHostKeyAlgorithm } from 'ssh2';
import { ADDRESS_LIMIT_MS } from '../../common/address_limit';
import { say, sayAll } from '../../common/say';
import { shortLine } from '../../common/short_line';
import { reasonOf } from '../../common/tell_failure';
import { SSH_AUTH_FAILED_LEVEL } from '../../types/ssh_event';
import { ALGORITHMS } from './algorithms';
import { ssh2 } from './library';
import { type AskPerson, loginMethods } from './login_methods';
import { sendTogether } from './sent_together';

/** Whom to log in as, and where. Nothing but data, so that it can go to another thread. */
export interface Login {
  host: string;
  port: number;
  username: string;
  password?: string | undefined;
  privateKey?: string | undefined;
  passphrase?: string | undefined;
  /** Zero turns the signs of life off. */
  keepaliveIntervalMs: number;
  keepaliveCountMax: number;
}

/** `level` tells kinds of failure apart; "client-authentication" is a refused login. */
export type ConnectionError = Error & { level?: string };

const SECOND_FACTOR_LEVEL = 'second-factor';
/** Text that a server says before the login is cut at this length: nobody reads more. */
const MAX_BANNER_CHARS = 10_000;

export interface ClientEvents {
  /** The server has accepted the login. */
  ready(): void;
  /**
   * May come several times: with what went wrong, or with null when the other side has closed the connection.
   */
  ended(error: ConnectionError | null): void;
  /**
   * No secret leaves before the answer. The question comes again whenever the connection's keys are renewed.
   */
  checkHostKey(key: Buffer, accept: (valid: boolean) => void): void;
  /** The login waits for the answers. */
  askPerson: AskPerson;
  /** The server says something, and hasn't accepted the login yet. */
  heard(): void;
  trace?: ((line: string) => void) | undefined;
}

/** Begins a connection with the library, in whatever thread. Fails at once on a private key that cannot be used. */
export function startClient(
  login: Login,
  serverHostKey: ServerHostKeyAlgorithm[],
  socket: Duplex,
  events: ClientEvents,
): Client {
  const client = new (ssh2().Client)();
  let loggingIn = false;
  let isIn = false;
  let areAnswersRefused = false;
  /**
   * Tells who has answered: a network that wants a login of its own answers with a web page, whichever server
   * was called.
   */
  let answeredBy: 'nobody' | 'SSH' | 'other' = 'nobody';
  const listen = (block: Buffer) => {
    // The name of the protocol may stand in a later line: a server may say something else first.
    if (answeredBy !== 'SSH') answeredBy = /^SSH-/m.test(block.toString('latin1')) ? 'SSH' : 'other';
    events.heard();
  };
  const early = () => new Error(say(answeredBy === 'other' ? 'SSH_OTHER_ANSWERED' : 'SSH_CLOSED_EARLY'));
  const close = () => events.ended(isIn ? null : early());
  let banner = '';
  // These listeners stay for good: a socket can still fail while it winds down.
  client
    .on('ready', () => {
      loggingIn = false;
      isIn = true;
      socket.off('data', listen);
      events.ready();
    })
    .on('banner', (text) => {
      banner = (banner + text).slice(0, MAX_BANNER_CHARS);
    })
    .on('error', (error) => {
      // The message may hold text that the server has written.
      error.message = shortLine(error.message);
      if (answeredBy === 'other') events.ended(early());
      else if (areAnswersRefused) events.ended(asUnanswered(say('LOGIN_ANSWERS_REFUSED')));
      else events.ended(loggingIn ? asRefusal(error) : asUnreached(error));
    })
    .on('end', close)
    .on('close', close);
  try {
    const askPerson: AskPerson = (asked, answer) => {
      const said = [banner, ...asked.texts].map((text) => text.slice(0, MAX_BANNER_CHARS).trim());
      const texts = said.filter(Boolean);
      events.askPerson({ ...asked, texts }, answer);
    };
    const offerLogin = loginMethods(login, askPerson, () => {
      areAnswersRefused = true;
    });
    client.connect({
      sock: socket,
      username: login.username,
      password: login.password,
      // No limit here: `Connection` has its own, which stands still while a person is being asked.
      readyTimeout: 0,
      keepaliveInterval: login.keepaliveIntervalMs,
      keepaliveCountMax: login.keepaliveCountMax,
      algorithms: { ...ALGORITHMS, serverHostKey },
      hostVerifier: (key: Buffer, accept: (valid: boolean) => void) => events.checkHostKey(key, accept),
      authHandler: (accepted, partial, next) => {
        loggingIn = accepted !== null;
        offerLogin(accepted, partial, next);
      },
      debug: events.trace,
    });
    sendTogether(client);
  } catch (error) {
    socket.destroy();
    throw error;
  }
  // The library holds the socket until it listens itself, so nothing is lost to this listener.
  socket.on('data', listen).on('connect', events.heard);
  return client;
}

/** Opens a connection that sends small pieces at once, so that a person who types sees each key. */
export function openSocket(host: string, port: number): Socket {
  // The system would take an empty address for this machine.
  if (!host || !(port > 0 && port < 65_536)) {
    return new Socket().destroy(new Error(say('HOST_ADDRESS_INVALID', { host, port })));
  }
  // Passed each time, since the default for the whole program counts only in the thread that sets it.
  return connect({ host, port, noDelay: true, autoSelectFamilyAttemptTimeout: ADDRESS_LIMIT_MS });
}

function asUnreached(error: ConnectionError & { syscall?: unknown }): ConnectionError {
  // The library leaves the look-up of names to the socket, so it reports an unknown name as a failure of the
  // socket.
  if (error.syscall === 'getaddrinfo') error.level = 'client-dns';
  // A host with several addresses fails with one error for each, and an empty message for all.
  if (error instanceof AggregateError && !error.message) {
    error.message = sayAll(error.errors.map(reasonOf));
  } else error.message = error.level === 'client-timeout' ? say('HOST_SILENT') : plainReason(error);
  return error;
}

/** Replaces the library's own words for failures that are common. */
function plainReason(error: ConnectionError): string {
  if (error.message === 'Connection lost before handshake') return say('SSH_CLOSED_EARLY');
  const [, missing] = /^Handshake failed: no matching (.+)/.exec(error.message) ?? [];
  return missing ? say('SSH_NOTHING_COMMON', { missing }) : reasonOf(error);
}

/** Servers that allow few attempts hang up on a wrong login instead of refusing it. */
function asRefusal(error: ConnectionError & { code?: unknown }): ConnectionError {
  // Only errors that a server sends when it hangs up have a number for a code.
  if (typeof error.code === 'number') error.level = SSH_AUTH_FAILED_LEVEL;
  else if (error.message.startsWith('All configured')) error.message = say('LOGIN_REFUSED');
  return error;
}

/**
 * The error of a login whose questions stay unanswered. No other password would help, so the person isn't
 * asked for one.
 */
export function asUnanswered(message: string): ConnectionError {
  return Object.assign(new Error(message), { level: SECOND_FACTOR_LEVEL });
}

/** Another attempt with the same login would end the same way. */
export function isRefusedLogin(error: ConnectionError | null): boolean {
  return error?.level === SSH_AUTH_FAILED_LEVEL || error?.level === SECOND_FACTOR_LEVEL;
}
