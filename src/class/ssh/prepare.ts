import type { Duplex } from 'node:stream';
import { requireHandle } from '../../common/common';
import { MissingRecord, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { Terminal } from '../../entity/terminal';
import { TerminalCredential } from '../../entity/terminal_credential';
import { hostAndPort } from '../../rules/typed_address';
import { type HostAccess, HostAuth, HostRoute, HostSystem } from '../../types/saved_host';
import { ProxyProtocol } from '../../types/saved_proxy';
import { findRow } from '../database/rows';
import { createProxySocket } from '../proxy/proxy_socket';
import { readProxy, toServer } from '../proxy/saved_proxies';
import { lookUpHostKeys } from '../trust/host_keys';
import { createJumpStream, findJumpLogin, isJumpHostUnreached } from './jump';
import { baseOptions, placeOf, quietly, type SshConnectOptions } from './options';
import { unlockKey } from './unlocked_keys';

/** What differs between the parts of the program that open connections. */
export interface Caller {
  /** Whether an address that can't be used is refused here. Otherwise the connection itself fails. */
  checksAddress: boolean;
  keepsAlive: boolean;
  /** The longest time between two signs of life, also where the person has turned them off for terminals. */
  longestHeartbeatMs?: number;
  /** Signs of life that stay unanswered end no connection, neither to the server nor to the jump host. */
  outlastsSilence?: boolean;
  /** Offers the password that a credential may hold beside its key. */
  offersSparePassword: boolean;
  /** These three are options of the connection, see `SshConnectOptions`. */
  waiting?: SshConnectOptions['waiting'];
  asksFor?: SshConnectOptions['asksFor'];
  goesFirst?: boolean;
  missingCredential: 'RECORD_GONE' | 'HOST_CREDENTIAL_GONE';
}

/** A person works with the server, perhaps without looking at this session. */
export const PERSON: Caller = {
  checksAddress: false,
  keepsAlive: true,
  offersSparePassword: true,
  missingCredential: 'RECORD_GONE',
};

/**
 * A person's terminal, with a command in it that nobody may end unasked. It goes first, since opening a
 * server opens its terminal first.
 */
export const TERMINAL: Caller = { ...PERSON, outlastsSilence: true, asksFor: 'terminal', goesFirst: true };

/** Nobody watches the line of an agent's task: a dead one would keep the task waiting for good. */
const AGENT: Caller = {
  checksAddress: true,
  keepsAlive: true,
  longestHeartbeatMs: 15_000,
  offersSparePassword: false,
  missingCredential: 'HOST_CREDENTIAL_GONE',
};

/** The host's own settings are wrong, so that no network could connect with them. */
export class HostMistake extends Refusal {}

interface AgentLogin {
  signal?: AbortSignal;
  waiting?: Caller['waiting'];
}

/** The options of a connection that the agent opens. */
export function buildSshConnectConfig(
  fields: HostAccess,
  { signal, waiting }: AgentLogin = {},
): Promise<SshConnectOptions> {
  return prepareConnection(fields, { ...AGENT, waiting }, signal);
}

/** Where a connection with these fields would lead now, see `class/place`. Fails as that connection would. */
export function placeOfHost(fields: HostAccess): string {
  return placeOf({ ...loginOptions(fields, AGENT), road: wayTo(fields, AGENT)?.road });
}

/**
 * Makes the options for a connection. Checks everything first and opens the way to the server last, so that a
 * mistake costs no network. The way belongs to the connection that the options are for; without one, destroy
 * the transport.
 */
export async function prepareConnection(
  fields: HostAccess,
  caller: Caller,
  signal?: AbortSignal,
): Promise<SshConnectOptions> {
  const options = loginOptions(fields, caller);
  const way = wayTo(fields, caller);
  await makeReady({ ...options, road: way?.road });
  if (!way) return options;
  return { ...options, road: way.road, transport: await way.open(signal), reopenTransport: way.open };
}

/** Makes the options for another login in the same way, which nobody has asked for. */
export async function prepareAgain(
  options: SshConnectOptions,
  signal?: AbortSignal,
): Promise<SshConnectOptions> {
  await makeReady(options);
  return { ...quietly(options), transport: await options.reopenTransport?.(signal, true) };
}

/**
 * Unlocks the private key and looks up known host keys in threads. The connection would do both itself, and
 * all terminals would stand still meanwhile.
 */
async function makeReady(options: SshConnectOptions): Promise<void> {
  await Promise.all([unlockKey(options), lookUpHostKeys(options)]);
}

function loginOptions(fields: HostAccess, caller: Caller): SshConnectOptions {
  const { host, port, auType, user, pass, privateKey, passphrase, credentialId } = fields;
  if (caller.checksAddress) requireAddress(fields);
  if (!Object.values<number>(HostAuth).includes(auType)) throw new HostMistake(say('AUTH_INVALID'));
  const options = baseOptions(host, port);
  if (caller.waiting) options.waiting = caller.waiting;
  options.asksFor = caller.asksFor;
  options.goesFirst = caller.goesFirst ?? false;
  if (!caller.keepsAlive) options.keepaliveIntervalMs = 0;
  const { longestHeartbeatMs = 0 } = caller;
  if (longestHeartbeatMs > 0)
    options.keepaliveIntervalMs = Math.min(
      options.keepaliveIntervalMs || longestHeartbeatMs,
      longestHeartbeatMs,
    );
  if (caller.outlastsSilence) options.keepaliveCountMax = Number.POSITIVE_INFINITY;
  if (auType !== HostAuth.credential) {
    if (!user) throw new HostMistake(say('USER_MISSING'));
    const key = auType === HostAuth.privateKey ? { privateKey, passphrase } : {};
    return { ...options, username: user, password: pass, ...key };
  }
  if (!credentialId) throw new HostMistake(say('CHOOSE_CREDENTIAL'));
  const credential = findRow(requireHandle('dataSource'), TerminalCredential, credentialId);
  if (!credential) throw new MissingRecord(say(caller.missingCredential));
  const login = { ...options, username: credential.user, password: credential.pass };
  if (credential.auType !== HostAuth.privateKey) return login;
  if (!caller.offersSparePassword) login.password = '';
  return { ...login, privateKey: credential.privateKey, passphrase: credential.passphrase };
}

export function requireAddress({ host, port }: HostAccess): void {
  if (!host) throw new HostMistake(say('HOST_ADDRESS_MISSING'));
  if (!port) throw new HostMistake(say('HOST_PORT_MISSING'));
}

interface Way {
  road: string;
  open(signal?: AbortSignal, isQuiet?: boolean): Promise<Duplex>;
}

/** The way through a proxy or jump host; undefined for a direct connection. */
function wayTo(fields: HostAccess, caller: Caller): Way | undefined {
  const { host, port } = fields;
  switch (fields.proxyType) {
    case HostRoute.direct:
      return undefined;
    case HostRoute.proxy: {
      if (!fields.proxyId) throw new HostMistake(say('CHOOSE_PROXY'));
      const proxy = readProxy(requireHandle('dataSource'), fields.proxyId);
      if (proxy.protocol !== ProxyProtocol.socks5) throw new HostMistake(say('SSH_NEEDS_SOCKS5'));
      return {
        road: hostAndPort(proxy.host, proxy.port),
        open: () => createProxySocket(toServer(proxy), host, port),
      };
    }
    case HostRoute.jumpHost: {
      if (!fields.jumpId) throw new HostMistake(say('CHOOSE_JUMP_HOST'));
      const jump = findRow(requireHandle('dataSource'), Terminal, fields.jumpId);
      if (!jump) throw new MissingRecord(say('JUMP_HOST_GONE'));
      if (jump.osType !== HostSystem.linux) throw new HostMistake(say('JUMP_HOST_NOT_SSH'));
      // The jump host's own proxy or jump host isn't used: the way is one hop. A person who counts on more is
      // told.
      const explain = (error: Error) => {
        if (jump.proxyType === HostRoute.direct || !isJumpHostUnreached(error)) throw error;
        throw new Refusal(say('JUMP_NEEDS_DIRECT_WAY', { reason: error.message }), { cause: error.cause });
      };
      let needsPerson = false;
      const answered = () => {
        needsPerson = true;
      };
      const options = { ...loginOptions(jump, caller), answered };
      return {
        road: hostAndPort(jump.host, jump.port),
        async open(signal, isQuiet = false) {
          if (isQuiet && needsPerson && !findJumpLogin(options)) throw new Refusal(say('LOGIN_NOT_ANSWERED'));
          await makeReady(options);
          return createJumpStream(isQuiet ? quietly(options) : options, host, port, signal).catch(explain);
        },
      };
    }
    default:
      throw new HostMistake(say('ROUTE_INVALID'));
  }
}
