import { promisify } from 'node:util';
import type { buildConnector, Dispatcher } from 'undici';
import { requireHandle } from '../../common/common';
import { CodedError, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { portOf } from '../../common/url_target';
import type { AiProviderRow } from '../../types/ai_provider';
import type { Transaction } from '../database/open';
import { ANY_SUCCESS, createProxySocket, type ProxyServer } from '../proxy/proxy_socket';
import { readProxy, toServer } from '../proxy/saved_proxies';
import { undici } from './http_library';
import { createAiLookup, createCloudflareDohResolver, isGuarded, nameServiceTls } from './name_lookup';

export type AiRoute = Pick<AiProviderRow, 'source' | 'vendor' | 'proxyType' | 'proxyId'>;

/** The time limit for the name lookup, the way through a proxy and TLS together. */
const REACH_LIMIT_MS = 10_000;

/** The way on which requests to a provider go out. The caller has to close it. */
export function createAiNetworkConfig(provider: AiRoute, reachLimitMs = REACH_LIMIT_MS): Dispatcher {
  const { Agent, buildConnector } = undici();
  const proxy = findAiProxy(requireHandle('dataSource'), provider.proxyType, provider.proxyId);
  const connect = proxy
    ? proxyConnector(proxy, addressFinder(provider, proxy))
    : buildConnector({ lookup: createAiLookup(provider) });
  return new Agent({ connect: within(reachLimitMs, connect) });
}

/**
 * Gives the address that a proxy is asked for. The proxy may know more names than this machine, so most are
 * left for it to find.
 */
function addressFinder(provider: AiRoute, proxy: ProxyServer): (host: string) => Promise<string> {
  if (proxy.type !== 'socks5') return async (host) => host;
  const toResolver = proxyConnector(proxy, async (host) => host, nameServiceTls());
  // Each question has a connection of its own, since nobody closes this way.
  const resolver = createCloudflareDohResolver(new (undici().Agent)({ connect: toResolver, pipelining: 0 }));
  const lookup = promisify(createAiLookup(provider, resolver));
  return async (host) => (isGuarded(provider, host) ? String(await lookup(host, {})) : host);
}

/**
 * Limits the time of a connector, since each step on the way can be silent. What still opens afterwards is
 * closed.
 */
function within(limitMs: number, connect: buildConnector.connector): buildConnector.connector {
  return (options, callback) => {
    let isLate = false;
    const limit = setTimeout(() => {
      isLate = true;
      callback(new CodedError(`${options.hostname} doesn't answer`, 'ETIMEDOUT'), null);
    }, limitMs).unref();
    connect(options, (...[error, socket]) => {
      clearTimeout(limit);
      if (isLate) socket?.destroy();
      else if (error) callback(error, null);
      else callback(null, socket);
    });
  };
}

/** The proxy that a provider's settings name; undefined for a direct connection. */
export function findAiProxy(tx: Transaction, proxyType: number, proxyId: string): ProxyServer | undefined {
  if (proxyType === 0) return undefined;
  if (proxyType !== 1) throw new Refusal(say('CHOOSE_PROXY_KIND'));
  if (!proxyId) throw new Refusal(say('CHOOSE_PROXY'));
  return toServer(readProxy(tx, proxyId));
}

const PROXY_MANNERS = { limitMs: REACH_LIMIT_MS, success: ANY_SUCCESS, takesNameAlone: true };

function proxyConnector(
  proxy: ProxyServer,
  addressFor: (host: string) => Promise<string>,
  tls: buildConnector.BuildOptions = {},
): buildConnector.connector {
  const secure = undici().buildConnector(tls);
  const open = async (target: buildConnector.Options) =>
    createProxySocket(proxy, await addressFor(target.hostname), portOf(target), PROXY_MANNERS);
  return (options, callback) => {
    open(options).then(
      (httpSocket) => {
        if (options.protocol === 'https:') secure({ ...options, httpSocket }, callback);
        else callback(null, httpSocket);
      },
      (error) => callback(error, null),
    );
  };
}
